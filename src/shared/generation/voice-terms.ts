/** What the user agrees to before a voice is cloned: that they hold its rights, for this one generation. */
export const VOICE_CONSENT_TERMS = 'voice-rights-this-generation-v1'
