import { orNull } from '#shared/kit/records.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { Attachment } from './attachments.ts'

export interface MessageDraft {
  readonly text: string
  readonly attachments: readonly Attachment[]
}

/** What is typed and not sent, for each thread. It survives a change of thread or canvas, and the texts a restart. */
export interface Drafts extends ReadableStore<Readonly<Record<string, MessageDraft>>> {
  readonly get: (key: string) => MessageDraft
  readonly change: (key: string, change: Partial<MessageDraft>) => void
}

export const EMPTY_DRAFT: MessageDraft = Object.freeze({ text: '', attachments: Object.freeze([]) })
const STORAGE_KEY = 'tessary.assistant.drafts.v1'
const WRITE_DELAY_MS = 500

/** The later text stands below the earlier one, and a node is attached once. */
export function joinDrafts(earlier: MessageDraft, later: MessageDraft): MessageDraft {
  const added = later.attachments.filter(
    ({ targetId }) => !earlier.attachments.some((each) => each.targetId === targetId),
  )
  return {
    text: [earlier.text, later.text].filter(Boolean).join('\n\n'),
    attachments: [...earlier.attachments, ...added],
  }
}

export function createDrafts(storage: Pick<Storage, 'getItem' | 'setItem'>): Drafts {
  const stored = asRecord(orNull(() => JSON.parse(storage.getItem(STORAGE_KEY) ?? '{}')))
  const texts = Object.entries(stored).map(([key, text]) => [key, { ...EMPTY_DRAFT, text: asText(text) }])
  const { getSnapshot, subscribe, set } = createStore<Readonly<Record<string, MessageDraft>>>(Object.fromEntries(texts))
  let isWaiting = false

  function write(): void {
    isWaiting = false
    const kept = Object.entries(getSnapshot()).filter(([, { text }]) => text !== '')
    // Without room it lives as long as the page.
    orNull(() =>
      storage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(kept.map(([key, { text }]) => [key, text])))),
    )
  }

  const get = (key: string) => getSnapshot()[key] ?? EMPTY_DRAFT
  return Object.freeze<Drafts>({
    getSnapshot,
    subscribe,
    get,
    change(key, change) {
      set({ ...getSnapshot(), [key]: { ...get(key), ...change } })
      if (!isWaiting) setTimeout(write, WRITE_DELAY_MS)
      isWaiting = true
    },
  })
}
