/*
 * Decides whether the canvas changes of an ended run can be taken back as a whole, and whether a
 * later run of the thread was already given that task. The path runs from readUndo through
 * readUndoable to readEvidence, which gets the order of the changes and any open work from the
 * run's events, or from a separate reader for harness runs. Any doubt on the way ends in an empty
 * list, which readUndo reports as 'none'. No result is cached, so each call reads the stores
 * again.
 */
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { undoTargetIds } from '#shared/assistant/undo/net-changes.ts'
import { MAX_TASK_STEPS } from '#shared/assistant/undo/recovery-proofs.ts'
import { ACTION_REFERENCE_SCHEMA } from '#shared/assistant/undo/canvas-action-references.ts'
import type { ActionIntent, StepRecovery } from '#shared/assistant/undo/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { AssistantRun, ExecutionReference, RuntimeEvent } from '../../records/runs/types.ts'
import type { AssistantThread } from '../../records/threads/types.ts'
import { readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { hasUnresolvedAssistantExecutionV1 } from '../../tasks/unresolved-executions.ts'
import type { VersionedCanvasOwner } from './provider-canvas.ts'

/**
 * Caps how many runs have their events read at the same time in the search for an earlier request.
 */
const READERS = 8
const ACTION_KEYS = ['scope', 'actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const
/**
 * Intents with these schemas name their action by actionId; those with an actionRef are recognised
 * by that field instead.
 */
const MOVE_INTENTS = ['assistant-deterministic-move-intent-v1', 'assistant-selected-layout-intent-v1'] as const

type ReadEvents = (scope: RunScope) => Promise<readonly RuntimeEvent[]>

export interface UndoEvidence {
  /** The run's verified canvas changes, oldest first; null when their order cannot be proven. */
  readonly ordered: readonly ExecutionReference[] | null
  /** Something that the run started on the canvas may still be under way. */
  readonly unresolved: boolean
}

export interface UndoEvidenceNeeds {
  readonly runtimeStore: {
    readonly runStore: Pick<RuntimeStore['runStore'], 'readEvents'>
    readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread'>
  }
  /** Runs of the agent loop prove their changes from their own journal. */
  readonly readHarnessUndo?: (run: AssistantRun) => Promise<UndoEvidence | null>
  /** Knows what became of each action that it was given. */
  readonly versionedCanvas?: Pick<VersionedCanvasOwner, 'recover'>
}

/**
 * Gives the action id and execution key under which an event's intent can be matched to a
 * reference. An actionRef stands in the place of the action id, so both kinds are looked up in the
 * same map.
 */
function identityOf(intent: ActionIntent | undefined): readonly [string, string] | null {
  if (intent && 'actionRef' in intent) return [intent.actionRef, intent.executionKey]
  return intent && isOneOf(intent.schema, MOVE_INTENTS) && 'actionId' in intent
    ? [intent.actionId, intent.executionKey]
    : null
}

/** Null when the events do not prove in which order the changes were made. */
export function assistantVerifiedCanvasReferencesInExecutionOrderV1(
  references: unknown,
  events: unknown,
): readonly ExecutionReference[] | null {
  if (!Array.isArray(references) || !Array.isArray(events)) return null
  const given: readonly ExecutionReference[] = references
  // None or one change has a single possible order, so the events are not consulted and the ids
  // are not checked.
  if (given.length <= 1) return Object.freeze([...given])
  // Repeated ids collapse in the map and the set, which the size comparison below detects: ids a,
  // b, a leave 2 entries for 3 references, and the result is null.
  const open = new Map(given.map((reference) => [reference.actionId, reference]))
  const keys = new Set(given.map(({ executionKey }) => executionKey))
  const areDistinct = open.size === given.length && keys.size === given.length
  if (!areDistinct || given.some(({ actionId, executionKey }) => !actionId || !executionKey)) return null
  // A set keeps the place of the first insertion, so later events of the same action do not move
  // it: events for b, a, b give b, a.
  const ordered = new Set<ExecutionReference>()
  for (const { actionIntent } of events as readonly RuntimeEvent[]) {
    const [actionId, executionKey] = identityOf(actionIntent) ?? []
    const reference = open.get(actionId)
    if (!actionId || !reference) continue
    // The same action under another execution key contradicts the reference, so the whole order is
    // given up, not just this entry.
    if (reference.executionKey !== executionKey) return null
    ordered.add(reference)
  }
  // A change that no event names leaves the set short, and a partial order counts as no proof.
  return ordered.size === given.length ? Object.freeze([...ordered]) : null
}

/** Whether another run of the thread has been given the undo of this one, whatever became of that. */
export async function assistantUndoAlreadyRequestedV1(
  { scope, runIds }: Pick<AssistantThread, 'scope' | 'runIds'>,
  sourceRunId: string,
  readEvents: ReadEvents,
): Promise<boolean> {
  const others = runIds.filter((runId) => runId !== sourceRunId)
  // Both values are shared by all the readers below: the cursor hands out runs, and the flag stops
  // the loops once one has a match.
  let [next, isFound] = [0, false]
  async function read(): Promise<void> {
    while (!isFound && next < others.length) {
      // The cursor moves before the await, so no two readers take the same run. With 3 runs, three
      // readers get one each and the other five return at once.
      const events = await readEvents({ ...scope, runId: others[next++]! })
      if (events.some(({ undoAction }) => undoAction?.sourceRunId === sourceRunId)) isFound = true
    }
  }
  await Promise.all(Array.from({ length: READERS }, read))
  return isFound
}

const isVerifiedChange = ({ owner, state }: ExecutionReference) => owner === 'canvas-action' && state === 'verified'

/**
 * Needs the recovery data and both transaction ids; readUndoable drops the whole run if one change
 * lacks any of them.
 */
const canBeUndone = ({ undoRecovery, canvasTransactionId, undoTransactionId }: ExecutionReference) =>
  undoRecovery !== undefined && canvasTransactionId !== undefined && undoTransactionId !== undefined

/** Steps may already have taken each other back. */
const areChanged = (changes: readonly ExecutionReference[]) =>
  undoTargetIds(changes.map(({ undoRecovery }) => undoRecovery as StepRecovery).toReversed()).length > 0

/**
 * These starts are kept out of the general check for unresolved executions, because hasOpenAction
 * asks the canvas owner about the actions themselves.
 */
const isVersionedStart = ({ kind, reasonCode }: RuntimeEvent) =>
  kind === 'execution-started' && reasonCode === 'provider-canvas-v2-execution-started'

/**
 * Both optional needs fail towards no undo: without readHarnessUndo a harness run has no evidence,
 * and without versionedCanvas any event with an action reference counts as open.
 */
export function createUndoEvidence({ runtimeStore, readHarnessUndo, versionedCanvas }: UndoEvidenceNeeds) {
  const { runStore, threadStore } = runtimeStore
  const readEvents: ReadEvents = (scope) => readAllAssistantRuntimeEventsV1(runStore, scope)

  /** An action may end without a change, and so without a reference. What nobody knows of counts as under way. */
  async function hasOpenAction(events: readonly RuntimeEvent[]): Promise<boolean> {
    for (const { actionIntent } of events) {
      if (actionIntent?.schema !== ACTION_REFERENCE_SCHEMA) continue
      const action = pickMembers(actionIntent, ACTION_KEYS)
      // A missing owner and a failed recover both leave the answer undefined, which is neither of
      // the two accepted statuses, so the action counts as open.
      const answer = await versionedCanvas?.recover(action).catch(() => undefined)
      if (!isOneOf(answer?.status, ['prepared', 'reported'])) return true
    }
    return false
  }

  async function readEvidence(run: AssistantRun): Promise<UndoEvidence | null> {
    // Harness runs leave here, before any events are read; null means that there is no proof.
    if (run.runtimeProtocol === MAIN_HARNESS_PROTOCOL) return (await readHarnessUndo?.(run)) ?? null
    const events = await readEvents(run.scope)
    // Only verified canvas changes are put in order, while the check for unresolved work below
    // gets all references of the run.
    const changes = run.executionTruthRefs.filter(isVerifiedChange)
    return {
      ordered: assistantVerifiedCanvasReferencesInExecutionOrderV1(changes, events),
      unresolved:
        hasUnresolvedAssistantExecutionV1(
          events.filter((event) => !isVersionedStart(event)),
          run.executionTruthRefs,
        ) || (await hasOpenAction(events)),
    }
  }

  /** The changes of an ended run, oldest first; empty when they cannot be taken back as a whole. */
  async function readUndoable(run: AssistantRun): Promise<readonly ExecutionReference[]> {
    // Comes first so that a run still going, or one without a verified change, costs no reads.
    if (!run.terminal || !run.executionTruthRefs.some(isVerifiedChange)) return []
    // Null evidence becomes an empty object, whose undefined order then fails the test below.
    const { ordered, unresolved } = (await readEvidence(run)) ?? {}
    const isWhole = ordered && !unresolved && ordered.length <= MAX_TASK_STEPS && ordered.every(canBeUndone)
    // The check of every change has to come first, since areChanged casts undoRecovery to a
    // present value. It passes the recoveries newest first.
    return isWhole && areChanged(ordered) ? ordered : []
  }

  // A run missing from the thread's list has index -1, so the slice starts at 0 and all runs are
  // searched. In a, b, c the search for b reads c alone. Without a thread the answer is false.
  async function isRequested({ scope }: AssistantRun): Promise<boolean> {
    const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
    if (!thread) return false
    // An undo is a later run than the one that it takes back.
    const runIds = thread.runIds.slice(thread.runIds.indexOf(scope.runId) + 1)
    return assistantUndoAlreadyRequestedV1({ scope: thread.scope, runIds }, scope.runId, readEvents)
  }

  return Object.freeze({
    readUndoable,
    isRequested,
    // The later runs are searched only when there is something to take back.
    async readUndo(run: AssistantRun): Promise<RunProjection['undo']> {
      if ((await readUndoable(run)).length === 0) return 'none'
      return (await isRequested(run)) ? 'requested' : 'available'
    },
  })
}

export type UndoEvidenceReader = ReturnType<typeof createUndoEvidence>
