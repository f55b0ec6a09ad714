/*
 * Holds the reducers that each turn one kind of journal record into changes of a run draft. Within
 * the draft, the run record is replaced, the item map is written in place, and events go through
 * `installEvent`, which appends to the log and derives the status. Once a terminal is set, an
 * event no longer moves the status, so the order of setting and installing matters. A goal
 * revision builds its event from the transition itself.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { ItemCompletion } from '#shared/assistant/runtime/run-terms.ts'
import { transitionDigestOf } from './clean-run.ts'
import { runStoreError } from './fields.ts'
import { assistantRunStatusForEventV1, makeRuntimeEvent } from './run-event.ts'
import type {
  AssistantRun,
  DerivedItem,
  ExecutionReference,
  GoalRevisionTransition,
  RunDraft,
  RunItem,
  RunStopIntent,
  RunTerminal,
  RuntimeEvent,
} from './types.ts'

// What each record of the store's own does to a run. Records are cleaned before they are written, and their chain of
// digests proves that they were not changed since.

interface WithEvent {
  readonly event: RuntimeEvent
}

/**
 * The keys here set the record kinds, and `Reducers` asks for a reducer per key, so a kind added
 * here won't compile until it has one.
 */
export interface RunRecordPayloads {
  readonly 'thread-bound': WithEvent & { readonly bindingDigest: string; readonly now: number }
  readonly 'runtime-event': WithEvent
  readonly 'goal-revised': WithEvent & { readonly transition: GoalRevisionTransition }
  readonly 'item-started': WithEvent & { readonly item: RunItem }
  readonly 'item-delta': WithEvent & {
    readonly itemId: string
    readonly deltaIndex: number
    readonly delta: string
    readonly now: number
  }
  readonly 'item-completed': WithEvent & {
    readonly itemId: string
    readonly finalDigest: string
    readonly completion: ItemCompletion
  }
  readonly 'stop-requested': WithEvent & { readonly stop: RunStopIntent }
  readonly 'execution-reference-added': WithEvent & { readonly reference: ExecutionReference; readonly now: number }
  readonly 'terminal-execution-reference-added': WithEvent & {
    readonly reference: ExecutionReference
    readonly now: number
  }
  readonly 'terminal-settled': WithEvent & { readonly terminal: RunTerminal }
  readonly 'late-event-isolated': WithEvent
}

export type RunRecordKind = keyof RunRecordPayloads

/**
 * Makes a new record instead of writing into the old one, so a record that was read out before
 * doesn't change.
 */
const change = (draft: RunDraft, members: Partial<AssistantRun>) => (draft.record = { ...draft.record, ...members })

const without = (ids: readonly string[], gone: readonly string[]) =>
  Object.freeze(ids.filter((id) => !gone.includes(id)))

export function installEvent(draft: RunDraft, event: RuntimeEvent): void {
  const known = draft.events.get(event.eventId)
  if (known) {
    // The same event again is ignored; canonical JSON keeps the order of keys from counting as a
    // difference. Other content under a known id stops the fold.
    if (canonicalJson(known) === canonicalJson(event)) return
    throw runStoreError('TAIL_INVALID', 'runtime event id conflicts')
  }
  draft.events = draft.events.append(event)
  // Events after the end are logged but leave the settled status alone.
  if (!draft.record.terminal) change(draft, { status: assistantRunStatusForEventV1(draft.record.status, event) })
}

export function goalRevisedEvent(transition: GoalRevisionTransition): RuntimeEvent {
  const { scope, nextGoal, transitionedAt } = transition
  // The id follows from the revision, `goal-revised-4` for revision 4, so the same transition
  // gives the same event and `installEvent` can tell a repeat.
  return makeRuntimeEvent(scope, `goal-revised-${nextGoal.revision}`, 'goal-revised', transitionedAt, {
    goalRevision: nextGoal.revision,
    evidenceDigest: transitionDigestOf(transition),
    sourceMessageId: nextGoal.sourceMessageId,
  })
}

/** Puts a run onto its next goal, whether the user steered it or the agent loop applied an accepted message. */
export function applyGoalRevision(draft: RunDraft, transition: GoalRevisionTransition): void {
  // The open question and the plan count go with the old goal. With the count gone, the next
  // `plan-revised` gives 1, even if it stood at 3.
  const { clarificationRef: _question, planRevision: _plan, ...record } = draft.record
  // References are replaced, not merged: the transition decides which ones survive.
  draft.record = {
    ...record,
    goal: transition.nextGoal,
    executionTruthRefs: transition.preservedExecutionTruthRefs,
    activeItemIds: without(record.activeItemIds, transition.invalidated.itemIds),
  }
  installEvent(draft, goalRevisedEvent(transition))
}

function applyRuntimeEvent(draft: RunDraft, event: RuntimeEvent): void {
  installEvent(draft, event)
  if (event.kind === 'clarification-required') change(draft, { clarificationRef: event.itemId })
  if (event.kind === 'plan-revised') change(draft, { planRevision: (draft.record.planRevision ?? 0) + 1 })
  if (event.kind === 'clarification-answered') {
    // Takes the key off the record rather than setting it to undefined.
    const { clarificationRef: _answered, ...record } = draft.record
    draft.record = record
  }
}

function putItem(draft: RunDraft, item: RunItem, goalRevision: number): void {
  // The working copy owns this map: replacing it for every delta would copy all items each time.
  const items = draft.items as Map<string, DerivedItem>
  // The goal revision is that of the event which started the item; deltas and completion pass it
  // on unchanged.
  items.set(item.itemId, Object.freeze({ item: Object.freeze(item), goalRevision }))
}

function itemOf(draft: RunDraft, itemId: string): DerivedItem {
  const known = draft.items.get(itemId)
  if (!known) throw runStoreError('TAIL_INVALID', 'run journal names an unknown item')
  return known
}

function addReference(draft: RunDraft, reference: ExecutionReference): void {
  change(draft, { executionTruthRefs: Object.freeze([...draft.record.executionTruthRefs, reference]) })
}

type Reducers = { readonly [Kind in RunRecordKind]: (draft: RunDraft, payload: RunRecordPayloads[Kind]) => void }

export const RUN_REDUCERS: Reducers = Object.freeze<Reducers>({
  'thread-bound'(draft, { bindingDigest, event }) {
    draft.bindingDigest = bindingDigest
    installEvent(draft, event)
    // Checked after the event has been installed, so a run that is already further on keeps its
    // status.
    if (draft.record.status === 'created') change(draft, { status: 'preparing-context' })
  },
  'runtime-event': (draft, { event }) => applyRuntimeEvent(draft, event),
  'goal-revised': (draft, { transition }) => applyGoalRevision(draft, transition),
  'item-started'(draft, { item, event }) {
    putItem(draft, item, event.goalRevision)
    change(draft, { activeItemIds: Object.freeze([...draft.record.activeItemIds, item.itemId]) })
    installEvent(draft, event)
  },
  /** The digest of the content is taken once, when the working copy is done. */
  'item-delta'(draft, { itemId, deltaIndex, delta, now, event }) {
    const { item, goalRevision } = itemOf(draft, itemId)
    const content = item.content + delta
    // `deltaIndex` is stored as the count, not added to it. The digest is cleared because it
    // belonged to the content before this piece; `withContentDigests` fills it in when the fold
    // ends.
    putItem(
      draft,
      { ...item, content, contentDigest: '', acceptedDeltaCount: deltaIndex, updatedAt: now },
      goalRevision,
    )
    installEvent(draft, event)
  },
  'item-completed'(draft, { itemId, completion, event }) {
    const { item, goalRevision } = itemOf(draft, itemId)
    putItem(draft, { ...item, state: 'completed', completion, updatedAt: completion.completedAt }, goalRevision)
    change(draft, { activeItemIds: without(draft.record.activeItemIds, [itemId]) })
    installEvent(draft, event)
  },
  'stop-requested'(draft, { stop, event }) {
    // Stores the intent alone; whether the status moves is left to the event.
    change(draft, { stopIntent: stop })
    installEvent(draft, event)
  },
  'execution-reference-added'(draft, { reference, event }) {
    addReference(draft, reference)
    installEvent(draft, event)
  },
  'terminal-execution-reference-added'(draft, { reference, event }) {
    // Does the same as the kind above, but with a terminal set the status stays. Its separate name
    // is what `validReplayedTerminalTail` looks for.
    addReference(draft, reference)
    installEvent(draft, event)
  },
  'terminal-settled'(draft, { terminal, event }) {
    // The terminal goes in first, so that `installEvent` logs the event without deriving a status
    // over `terminal.status`.
    change(draft, { terminal, status: terminal.status })
    installEvent(draft, event)
  },
  'late-event-isolated': (draft, { event }) => installEvent(draft, event),
})
