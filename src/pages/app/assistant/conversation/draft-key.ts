import type { Conversation } from './conversation.ts'
import { type Drafts, EMPTY_DRAFT, joinDrafts } from './drafts.ts'

/** Nobody knows yet which thread a canvas opens with. */
const OPENING = 'opening'
/** A thread without a message is known to this page alone, and has another id after a restart. */
const NEW = 'new'

/** Under which key the text in the field is kept. */
export function createDraftKey(conversation: Conversation, drafts: Drafts): () => string {
  function read() {
    const { canvas, phase, place, thread, threadId } = conversation.getSnapshot()
    const isKnown = thread !== null || canvas?.threads.some((each) => each.threadId === threadId)
    const name = phase !== 'ready' ? OPENING : isKnown ? threadId : NEW
    // The rest of a canvas's scope changes when its project's folder gets another name.
    return { key: `${place?.scope.canvasId ?? ''}:${name}`, name, place, threadId }
  }

  let last = read()
  // What is typed while the canvas opens, or while a new thread gets its first message, stays in the field.
  conversation.subscribe(() => {
    const before = last
    last = read()
    const goesOn = before.name === OPENING || (before.name === NEW && before.threadId === last.threadId)
    if (last.key === before.key || last.place !== before.place || !goesOn) return
    const typed = drafts.get(before.key)
    if (typed.text === '' && typed.attachments.length === 0) return
    drafts.change(before.key, EMPTY_DRAFT)
    drafts.change(last.key, joinDrafts(drafts.get(last.key), typed))
  })
  return () => read().key
}
