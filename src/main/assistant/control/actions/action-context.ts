/*
 * Gives the operations on page-executed canvas runs one shared set of journal writes: events,
 * whole items, assistant messages and the closing of a run. Ids and times come from the injected
 * createId and clock and are checked on each use. Writes to a run first read it again, refuse it
 * once it is terminal, and pass its current cursor as the expected one. endWith ties the parts
 * together and has to come last, because a settled run accepts no more events or items from here.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ItemSource, TerminalStatus } from '#shared/assistant/runtime/run-terms.ts'
import type { AssistantRun, CallerEventKind, RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import type { StoredMessage } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { fieldId, fieldText } from '../../tasks/task-fields.ts'

// Changes of the canvas that the page carries out itself: what their runs write into the journals.

const MAX_ID = 128
const MAX_ITEM_TEXT = 4_000

export type ActionFault =
  | 'INVALID'
  | 'RUN_UNAVAILABLE'
  | 'THREAD_UNAVAILABLE'
  | 'RISK_BLOCKED'
  | 'LAYOUT_INVALID'
  | 'CONFIRMATION_INVALID'
  | 'RESULT_INVALID'
  | 'UNDO_INVALID'
  | 'UNAVAILABLE'

/**
 * Returns never, so callers can use it as the last branch of an expression and the compiler still
 * narrows the value that remains.
 */
export function failAction(fault: ActionFault, text: string): never {
  throw codedError(`ASSISTANT_RUNTIME_PRODUCT_${fault}`, text)
}

const refuse = (text: string) => failAction('INVALID', text)

export const actionText = (value: unknown, label: string, max = 2_000) => fieldText(value, label, refuse, max).trim()
/**
 * The text is trimmed before it is checked as an id, so surrounding spaces do not become part of
 * it.
 */
export const actionId = (value: unknown, label: string) =>
  fieldId(actionText(value, label, MAX_ID), label, refuse, MAX_ID)

export interface ActionNeeds {
  readonly runtimeStore: RuntimeStore
  readonly clock: () => number
  readonly createId: (kind: string) => string
}

/**
 * The omitted fields are filled in by appendEvent. It spreads the facts last, so this type is what
 * keeps a caller from replacing the event's id, scope or time.
 */
type EventFacts = Omit<RuntimeEvent, 'eventId' | 'scope' | 'goalRevision' | 'kind' | 'at'>

/**
 * Canceled is excluded because a canceled run is closed another way: a rejection requests a stop
 * and settles the run itself, without a final answer item.
 */
export interface ActionEnd {
  readonly summary: string
  readonly status: Exclude<TerminalStatus, 'canceled'>
  readonly reasonCode: string
}

/** What all operations on such runs share. */
export interface ActionContext extends Pick<RuntimeStore, 'runStore' | 'threadStore'> {
  readonly runtimeStore: RuntimeStore
  readonly now: () => number
  readonly newId: (kind: string) => string
  readonly appendEvent: (scope: RunScope, kind: CallerEventKind, facts?: EventFacts) => Promise<void>
  /** An item that is there at once, whole. */
  readonly addItem: (scope: RunScope, kind: RunItem['kind'], source: ItemSource, text: string) => Promise<RunItem>
  readonly say: (scope: RunScope, text: string) => Promise<StoredMessage>
  /** What the page says of its work stands in the run and in the thread. */
  readonly endWith: (scope: RunScope, end: ActionEnd) => Promise<void>
}

export function createActionContext({ runtimeStore, clock, createId }: ActionNeeds): ActionContext {
  // Checked at creation, so that a wrongly wired coordinator fails at once and not halfway through
  // the writes of a run.
  if (!runtimeStore?.createAndBindRun || typeof clock !== 'function' || typeof createId !== 'function') {
    refuse('coordinator options are invalid')
  }
  const { runStore, threadStore, settleRunAndThread } = runtimeStore

  function now(): number {
    const time = clock()
    // Zero is a valid time; negative, fractional and unsafe numbers are refused before they can
    // reach a journal.
    return Number.isSafeInteger(time) && time >= 0 ? time : refuse('clock is invalid')
  }
  const newId = (kind: string) => actionId(createId(kind), `${kind} id`)

  // Returns the run as it stands now. A missing run and a finished one are refused alike, with the
  // words of the calling operation.
  async function openRun(scope: RunScope, refusal: string): Promise<AssistantRun> {
    const run = await runStore.getRun({ scope })
    return run && !run.terminal ? run : failAction('RUN_UNAVAILABLE', refusal)
  }

  async function appendEvent(scope: RunScope, kind: CallerEventKind, facts: EventFacts = {}): Promise<void> {
    // The cursor and the goal's revision come from the same read, so the event is tied to the
    // state of the run that was checked.
    const { cursor: expected, goal } = await openRun(scope, 'run cannot accept an event')
    const event = { eventId: newId(`event-${kind}`), scope, goalRevision: goal.revision, kind, at: now(), ...facts }
    await runStore.appendEvent({ expected, event })
  }

  async function addItem(scope: RunScope, kind: RunItem['kind'], source: ItemSource, text: string): Promise<RunItem> {
    // Checked before the first write: a text that is empty or too long must not leave a started
    // item behind.
    const content = actionText(text, `${kind} item`, MAX_ITEM_TEXT)
    const itemId = newId(`${kind}-item`)
    // Has to be called again for each write. Starting an item and adding its text change the run,
    // so a cursor kept from the first read would be out of date at the next step.
    const atRun = async () => {
      const run = await openRun(scope, 'run cannot accept an item')
      return { expected: run.cursor, goalRevision: run.goal.revision, scope }
    }
    // The scope is taken off here because startItem gets it inside the item; the two later calls
    // take it beside the cursor.
    const { scope: _scope, ...atStart } = await atRun()
    const schema = 'assistant-realtime-item-start-v1'
    await runStore.startItem({ ...atStart, item: { schema, scope, itemId, kind, source, startedAt: now() } })
    // The whole text goes in as one delta, hence index 1.
    const delta = { itemId, deltaIndex: 1, delta: content, now: now() }
    // The digest that the store returns for the content is handed back at completion, so the item
    // is closed over exactly the text that was added.
    const { contentDigest: finalDigest } = await runStore.appendItemDelta({ ...(await atRun()), ...delta })
    const completion = { finishReason: 'atomic', usage: { status: 'unknown' }, completedAt: now() } as const
    return runStore.completeItem({ ...(await atRun()), itemId, finalDigest, completion })
  }

  async function say(scope: RunScope, text: string): Promise<StoredMessage> {
    // The message goes into the thread of the run, under the thread's own scope and cursor;
    // sourceRunId links it back to the run.
    const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
    if (!thread) return failAction('THREAD_UNAVAILABLE', 'thread does not exist')
    return threadStore.appendMessage({
      expected: thread.cursor,
      message: {
        schema: 'assistant-thread-message-v1',
        scope: thread.scope,
        messageId: newId('assistant-message'),
        role: 'assistant',
        body: actionText(text, 'assistant message', MAX_ITEM_TEXT),
        source: 'run-final-answer',
        sourceRunId: scope.runId,
        attachmentRefs: [],
        createdAt: now(),
      },
    })
  }

  async function endWith(scope: RunScope, { summary, status, reasonCode }: ActionEnd): Promise<void> {
    // The same summary is written three times: as the result, as the final answer and as a message
    // in the thread. Both items must precede settling, and the settlement names the final item and
    // the message, so their ids and the digest have to exist by then. If a write fails, the run is
    // left unsettled.
    await addItem(scope, 'result', 'canvas-execution-owner', summary)
    const { itemId: finalItemId } = await addItem(scope, 'final-answer', 'canvas-execution-owner', summary)
    const { message, messageDigest: finalMessageDigest } = await say(scope, summary)
    const answer = { finalItemId, finalMessageId: message.messageId, finalMessageDigest }
    // Read once, so that the terminal record and the settlement carry the same time.
    const settledAt = now()
    await settleRunAndThread({ scope, terminal: { status, reasonCode, ...answer, settledAt }, now: settledAt })
  }

  return Object.freeze<ActionContext>({
    runtimeStore,
    runStore,
    threadStore,
    now,
    newId,
    appendEvent,
    addItem,
    say,
    endWith,
  })
}
