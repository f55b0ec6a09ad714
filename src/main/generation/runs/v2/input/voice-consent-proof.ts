/*
 * Checks that an approved consent record fits the run that is about to use it, and throws when it
 * does not. Selection compares the record with the execution identity and pinned references of a
 * plan; capture compares it with the reference manifest and also demands a live permit. Both share
 * one comparison of model, node and sample, and neither reads storage, so they judge the record
 * exactly as it was handed to them.
 */
import { canonical, fail } from '#shared/models/protocols/run-v2/core.ts'
import type { PublicInputProfile } from '#shared/models/protocols/run-v2/profile.ts'
import type { ReferenceManifest } from '#main/generation/records/references/reference-manifest.ts'
import type { PinnedReference, RunIdentity, RunRequest } from '#main/generation/records/references/types.ts'
import { assertPermit, type VoicePermit } from './voice-consent-authority.ts'
import { assertApproved, type ConsentBinding, sampleOf, type VoiceConsent, type VoiceSample } from './voice-consent.ts'

export interface VoiceAccess {
  readonly record: VoiceConsent
  readonly permit: VoicePermit
}

interface CloneRun {
  readonly profile: PublicInputProfile
  readonly request: RunRequest
}

/**
 * The list must hold exactly one source, and it must be audio. An empty list fails on the missing
 * sample, a list of two on the second entry. Both sides of the sample comparison are narrowed to
 * four fields, so extra source facts such as an index or origin do not matter.
 */
function isAbout(
  binding: ConsentBinding,
  { profile, request }: CloneRun,
  [sample, another]: readonly (VoiceSample & { readonly kind: string })[],
): boolean {
  return (
    profile.operation === 'audio.voice-clone' &&
    binding.modelId === profile.modelId &&
    binding.specId === profile.specId &&
    binding.nodeId === request.node.id &&
    sample?.kind === 'audio' &&
    !another &&
    canonical(sampleOf(sample)) === canonical(binding.sample)
  )
}

/** Needs no live permit, so that a stored plan can be compiled again. */
export function proveConsentForSelection(
  record: VoiceConsent,
  run: CloneRun & { readonly executionIdentity: RunIdentity; readonly pinnedReferences: readonly PinnedReference[] },
): void {
  // Passing the record's own binding makes the binding comparison trivially true; the call is here
  // to validate the record and require an unrevoked approval. The comparison with the run follows
  // below.
  const { binding } = assertApproved(record, record.binding)
  const isSameRun =
    binding.generationAttemptId === run.executionIdentity.generationAttemptId &&
    binding.executionRequestId === run.executionIdentity.executionRequestId
  if (!isSameRun || !isAbout(binding, run, run.pinnedReferences)) fail('VOICE_CONSENT_CHANGED')
}

/** Before the sample leaves the machine. */
export function proveConsentForCapture(
  access: VoiceAccess | undefined,
  manifest: ReferenceManifest,
  request: RunRequest,
  profile: PublicInputProfile,
): void {
  const { record, permit } = access ?? fail('VOICE_CONSENT_NOT_CONNECTED')
  const { binding } = assertApproved(record, record.binding)
  // A well-formed approved record is not enough: the token must have been issued in this process
  // for the same binding.
  assertPermit(permit, binding)
  const isSameContext =
    manifest.accountDigest === binding.accountDigest &&
    manifest.appId === binding.appId &&
    manifest.contextDigest === binding.referenceContextDigest
  if (!isSameContext || !isAbout(binding, { profile, request }, manifest.sources)) fail('VOICE_CONSENT_CHANGED')
}
