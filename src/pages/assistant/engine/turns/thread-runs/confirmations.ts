/*
 * Decides whether a run that waits for the user's confirmation may go on waiting, and ends it when
 * it may not. The run of a thread is picked from the store, its captured target is compared with
 * the live canvas, and a lapse expires the confirmation, then cancels the run and writes it to a
 * new store. The smaller helpers also serve the code that reconciles moves and stops runs.
 */
import {
  settleRun,
  appendRunEvent,
  runStoreId,
  timeOfChange,
} from '#shared/canvas/assistant/thread-runs/run-changes.ts'
import { hasEnded } from '#shared/canvas/assistant/thread-runs/run-rules.ts'
import { type LiveCanvasContext, upsertStoredRun } from '#shared/canvas/assistant/thread-runs/run-store.ts'
import type { AssistantRunStoreV2, ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import { CANVAS_KEYS, type CanvasScope } from '#shared/kit/runtime-scopes.ts'

// A question about one exact state of the canvas. It lapses as soon as that state is gone.

export type StaleReason =
  | 'scope-left'
  | 'target-deleted'
  | 'target-type-mismatch'
  | 'position-stale'
  | 'selection-stale'

/** Null while the target of a move stands, alone selected, as it was captured. */
export function targetStaleReason({ context, scope }: ThreadKernelRun, live: LiveCanvasContext): StaleReason | null {
  const { target } = context
  const node = target && live.nodes.find(({ id }) => id === target.nodeId)
  // The first difference found gives the reason, from the widest to the narrowest. A node captured
  // at 10, 20 that now stands at 11, 20 yields 'position-stale' whatever is selected. A run
  // without a target ends as 'target-deleted', because no node is looked up for it.
  if (live.workflowScopeKey !== scope.workflowScopeKey) return 'scope-left'
  if (!node) return 'target-deleted'
  if (node.type !== target.nodeType) return 'target-type-mismatch'
  if (node.x !== target.beforeX || node.y !== target.beforeY) return 'position-stale'
  const [selected, ...others] = live.selectedNodeIds
  // An empty selection leaves selected undefined and so counts as stale, as does a second selected
  // node.
  return selected === node.id && others.length === 0 ? null : 'selection-stale'
}

export const isSameCanvas = (a: CanvasScope, b: CanvasScope): boolean => CANVAS_KEYS.every((key) => a[key] === b[key])

/** The run that a thread is about: the one that goes on, else its newest. */
function runOfThread(store: AssistantRunStoreV2, threadId: string): ThreadKernelRun | undefined {
  const runId = store.activeRunIdByThread[threadId] ?? store.runOrderByThread[threadId]?.at(-1)
  return runId === undefined ? undefined : store.runsById[runId]
}

export const isWaitingForWord = ({ confirmation, status }: ThreadKernelRun): boolean =>
  status === 'waiting-confirmation' && confirmation?.status === 'pending'

/** The run may still go on in another way: the caller settles it. */
export function expireConfirmation(run: ThreadKernelRun, now: number | undefined, reasonCode: string): ThreadKernelRun {
  // The event is appended first because its time, read from updatedAt, becomes the confirmation's
  // decidedAt.
  const expired = appendRunEvent(run, 'confirmation-expired', now, { reasonCode })
  const { confirmation } = run
  return confirmation
    ? { ...expired, confirmation: { ...confirmation, status: 'expired', decidedAt: expired.updatedAt, reasonCode } }
    : expired
}

export interface StoreChange<Status extends string> {
  readonly status: Status
  /** The very same store when nothing has changed. */
  readonly kernel: AssistantRunStoreV2
  readonly run?: ThreadKernelRun
}

export interface LapsedConfirmation {
  readonly canvasScope: CanvasScope
  readonly threadId: string
  readonly reason: 'context-changed' | 'scope-left' | 'owner-lost'
  /** Needed to tell whether a changed context matters. */
  readonly liveContext?: LiveCanvasContext | undefined
  readonly now?: number
}

export function invalidatePendingConfirmation(
  kernel: AssistantRunStoreV2,
  { canvasScope, liveContext, now, reason, threadId }: LapsedConfirmation,
): StoreChange<'scope-mismatch' | 'no-run' | 'terminal' | 'not-waiting' | 'not-ready' | 'current' | 'invalidated'> {
  if (!isSameCanvas(kernel.scope, canvasScope)) return { status: 'scope-mismatch', kernel }
  const run = runOfThread(kernel, threadId.trim())
  if (!run) return { status: 'no-run', kernel }
  if (hasEnded(run.status)) return { status: 'terminal', kernel, run }
  if (!isWaitingForWord(run)) return { status: 'not-waiting', kernel, run }
  // Without the live canvas a changed context can't be judged, so the run is kept waiting rather
  // than canceled.
  if (reason === 'context-changed' && !liveContext) return { status: 'not-ready', kernel, run }
  // Only a changed context is checked against the canvas; the other two reasons end the question
  // outright and serve as the code themselves.
  const reasonCode = reason === 'context-changed' ? targetStaleReason(run, liveContext!) : reason
  if (!reasonCode) return { status: 'current', kernel, run }

  const requestedAt = timeOfChange(run, now)
  // The stop intent knows just two reasons here, so a changed context is filed as 'owner-lost'
  // while reasonCode keeps the exact cause, such as 'position-stale'. The shared requestedAt gives
  // the expiry, the settlement and the stop id one time.
  const canceled = settleRun(expireConfirmation(run, requestedAt, reasonCode), 'canceled', {
    now: requestedAt,
    reasonCode,
    stopIntent: {
      reason: reason === 'scope-left' ? 'scope-left' : 'owner-lost',
      requestedAt,
      stopId: runStoreId('stop', [run.runId, reason, reasonCode, requestedAt]),
    },
  })
  return { status: 'invalidated', kernel: upsertStoredRun(kernel, canceled), run: canceled }
}
