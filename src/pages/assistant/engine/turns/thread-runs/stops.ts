/*
 * Carries out a user's request to stop a run. The request is matched to one run by scope and
 * request id, and the run is then canceled, or marked for recovery if its action may have reached
 * the canvas. The handler applies this to the ledger in the draft, commits the result and reads
 * the ledger again, so success is reported only for a stop that is really stored.
 */
import { runStoreId, settleRun, timeOfChange } from '#shared/canvas/assistant/thread-runs/run-changes.ts'
import { RUN_ID_PATTERN } from '#shared/canvas/assistant/thread-runs/run-fields.ts'
import { hasEnded, isWithin } from '#shared/canvas/assistant/thread-runs/run-rules.ts'
import { normalizeRunStore, upsertStoredRun } from '#shared/canvas/assistant/thread-runs/run-store.ts'
import type { AssistantRunStoreV2, ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { RUN_KEYS, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantCanvasHost } from '../../../gateway/types.ts'
import { runsEquivalent } from '../../targets/action-context.ts'
import type { LedgerWrites } from '../../types.ts'
import { expireConfirmation, isSameCanvas, isWaitingForWord, type StoreChange } from './confirmations.ts'

export interface StopRequest {
  readonly runScope: unknown
  /** The request that started the run. */
  readonly requestId: string
  readonly stopRequestId?: string
  readonly reason: string
  readonly now?: number
}

/** Once an action may be on its way, only a look at the canvas tells what became of it. */
function mayHaveReachedCanvas({ action, status }: ThreadKernelRun): boolean {
  // Either sign is enough. A 'prepared' action in a waiting run has not gone out, but a
  // 'dispatching' one counts whatever the run's status says. A run without an action can't have
  // touched the canvas.
  const isUnderWay = status === 'executing' || status === 'verifying'
  return action !== undefined && (isUnderWay || isOneOf(action.state, ['dispatching', 'committed', 'verified']))
}

type StopStatus =
  | 'scope-mismatch'
  | 'run-not-found'
  | 'request-mismatch'
  | 'terminal'
  | 'canceled'
  | 'recovery-required'

export function applyStopRequest(
  kernel: AssistantRunStoreV2,
  { now, reason, requestId, runScope: given, stopRequestId = requestId }: StopRequest,
): StoreChange<StopStatus> {
  const scope = orNull(() => runScope(given))
  if (!scope || !isWithin(scope, kernel.scope)) return { status: 'scope-mismatch', kernel }
  // Object.hasOwn keeps a run id such as 'constructor' from finding an inherited property.
  const run = Object.hasOwn(kernel.runsById, scope.runId) ? kernel.runsById[scope.runId] : undefined
  if (!run) return { status: 'run-not-found', kernel }
  // The run was found by its id alone, so the rest of its scope, such as the thread, still has to
  // agree.
  if (RUN_KEYS.some((key) => run.scope[key] !== scope[key])) return { status: 'scope-mismatch', kernel, run }
  const areIds = [requestId, stopRequestId].every((id) => matches(id, RUN_ID_PATTERN))
  // The request id must be the one that started the run, and 'user-stop' is the only reason
  // accepted: 'deadline' is refused as 'request-mismatch'.
  if (!areIds || requestId !== run.sourceRequestId || reason !== 'user-stop') {
    return { status: 'request-mismatch', kernel, run }
  }
  if (hasEnded(run.status)) return { status: 'terminal', kernel, run }

  const requestedAt = timeOfChange(run, now)
  const { canvasId, projectId, runId, threadId, workspaceId } = scope
  const stopId = runStoreId('stop', [
    workspaceId,
    projectId,
    canvasId,
    threadId,
    runId,
    requestId,
    stopRequestId,
    requestedAt,
  ])
  const stopIntent = { reason: 'user-stop', requestedAt, stopId }
  // An open question expires along with the run, so it can't be answered after the stop.
  const open = isWaitingForWord(run) ? expireConfirmation(run, requestedAt, 'user-stop') : run
  const { action } = open
  // Canceling claims that nothing happened, so it is chosen only while the action can't have gone
  // out; the action is then marked 'blocked'. Otherwise the outcome is left to recovery.
  const settled = mayHaveReachedCanvas(open)
    ? settleRun(open, 'recovery-required', { now: requestedAt, reasonCode: 'user-stop-after-dispatch', stopIntent })
    : settleRun({ ...open, ...(action && { action: { ...action, state: 'blocked' } }) }, 'canceled', {
        now: requestedAt,
        reasonCode: 'user-stop',
        stopIntent,
      })
  return {
    status: settled.status === 'canceled' ? 'canceled' : 'recovery-required',
    kernel: upsertStoredRun(kernel, settled),
    run: settled,
  }
}

export type StopRunHandler = (request: StopRequest) => {
  /** "not-ready" when the stop could not be written. */
  readonly status: StopStatus | 'not-ready'
  readonly run?: ThreadKernelRun
}

/** Stops a run in the ledger of the shown canvas, and reads back that it is stopped there. */
export function createStopRunHandler({
  commitLedger,
  getAssistantCanvasScope,
  getDraft,
}: Pick<AssistantCanvasHost, 'getAssistantCanvasScope' | 'getDraft'> &
  Pick<LedgerWrites, 'commitLedger'>): StopRunHandler {
  return (request) => {
    const canvasScope = getAssistantCanvasScope?.()
    const asked = orNull(() => runScope(request.runScope))
    if (!canvasScope || !asked || !isSameCanvas(canvasScope, asked)) return { status: 'scope-mismatch' }
    // Each call reads the draft anew. The second call below therefore sees what the commit left,
    // not the kernel held in memory.
    const kernelOf = (now?: number) =>
      normalizeRunStore(getDraft().assistantTaskLedger?.threadKernel, { canvasScope, ...(now && { now }) })

    const { kernel, run, status } = applyStopRequest(kernelOf(request.now), request)
    // Every refusal returns here, before the commit, and leaves the ledger untouched.
    if (!run || (status !== 'canceled' && status !== 'recovery-required')) return { status, ...(run && { run }) }
    const draft = getDraft()
    const ledger = draft.assistantTaskLedger
    // A draft without a ledger gets an idle one around the kernel. The later of the two times
    // wins, so updatedAt never runs backwards: 50 in the ledger and 40 in the kernel stay 50.
    commitLedger(draft, {
      ...(ledger ?? { status: 'idle', version: 1 }),
      threadKernel: kernel,
      updatedAt: Math.max(ledger?.updatedAt ?? 0, kernel.updatedAt),
    })
    // Reading with the run's own time keeps the clock out of the comparison. A run that is gone or
    // differs from the one written means that the stop did not hold, hence 'not-ready'.
    const stored = kernelOf(run.updatedAt).runsById[run.runId]
    return stored && runsEquivalent(stored, run) ? { status, run: stored } : { status: 'not-ready' }
  }
}
