/**
 * The one switch of the assistant panel. Until it answers true for everybody, the panel shows only where this was set
 * in the page's own storage. Once on, it appears as soon as the main process answers for the assistant.
 */
export const isAssistantShown = (storage: Pick<Storage, 'getItem'>): boolean =>
  storage.getItem('tessary.assistant.preview') === 'on'
