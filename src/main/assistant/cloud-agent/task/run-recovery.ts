/*
 * Picks up a stored cloud run and takes it to an end, a waiting state or manual recovery. One pass
 * reads the run and its provider state, deals with an open question first, then with a stop, then
 * with a stored failure, and otherwise reads the provider stream on. State is read again after
 * each stretch of outside work, since the stream and the stop both change it. After the pass the
 * run is checked for a stop that arrived meanwhile, which gets a pass of its own.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { STOP_UNCONFIRMED_CODE, withHarnessStopReadback } from '../../tasks/stop-readback.ts'
import type { StreamConsumer } from '../items/stream-consumer.ts'
import { type RunInput, requestOfStoredRun } from '../runtime/run-request.ts'
import type { RunAnswer } from '../runtime/stream-runtime.ts'
import type { ProviderProcessRunState, ProviderStartDescriptor } from '../types.ts'
import type { AnswerRecovery, AnswerRecoveryNeeds } from './answer-recovery.ts'
import type { RecoveryAnswer } from './coordinator-ports.ts'
import { TOOL_RECOVERY } from './manual-recovery.ts'
import { providerToolRecoveryReason, settlePreparedStopOwners } from './prepared-owners.ts'
import type { ProgressNotifier } from './progress-notifier.ts'
import type { RunEndings } from './run-endings.ts'

// Brings a cloud run that nobody follows to its end, or to where the user can go on with it. It only reads on: no run is
// started here, and what was paid for is never asked for again.

/** "preflight": the next model call is about to be opened, after the user has answered. */
export type RecoveryTrigger = 'user-stop' | 'user-resume' | 'startup' | 'preflight'

export interface RecoveryOrder {
  readonly scope: RunScope
  readonly trigger: RecoveryTrigger
  /** The service was told to stop just now. */
  readonly cancelAlreadyRequested?: boolean
}

export interface RunRecoveryNeeds extends AnswerRecoveryNeeds, RunEndings, AnswerRecovery {
  readonly settleManual: (
    scope: RunScope,
    state: ProviderProcessRunState,
    reasonCode: string,
    evidence?: unknown,
  ) => Promise<RecoveryAnswer>
  readonly requestPersistedCancel: (scope: RunScope, state: ProviderProcessRunState) => Promise<unknown>
  readonly recordRecovery: (scope: RunScope, result: RunAnswer['result']) => Promise<ProviderProcessRunState | null>
}

export const START_UNCONFIRMED = 'PROVIDER_START_RECOVERY_REQUIRED'
const NEVER_STARTED = 'PROVIDER_START_INTERRUPTED'
const UNANSWERED = 'clarification-continuation-failed'
const UNREADABLE = 'PROVIDER_JOURNAL_RECOVERY_REQUIRED'

const answer = (status: string, scope: RunScope, more: object = {}): RecoveryAnswer =>
  Object.freeze({ status, scope, ...more })

/** Of a stopped run nothing more is shown: its store takes nothing. */
const silent: Pick<RunInput, 'onEnvelope' | 'drainEnvelopes'> = {
  onEnvelope: async () => {},
  drainEnvelopes: async () => {},
}

const followedBy = (projector: StreamConsumer) => ({
  onEnvelope: projector.consume,
  drainEnvelopes: projector.drain,
  advanceProviderContinuation: projector.advanceProviderContinuation,
})

export function createRunRecovery(needs: RunRecoveryNeeds) {
  const { appendRunEvent, disposition, now, processRunStore, processRuntime, readSettings, readState } = needs
  const { runtimeStore, settle, settleManual, settleProviderFailure, settleRecoveredStop } = needs
  const { runStore } = runtimeStore

  // Each status but 'ok' becomes null, and the caller decides what that means: a resume goes to
  // manual recovery, a stop skips the reading.
  async function readDescriptor(scope: RunScope): Promise<ProviderStartDescriptor | null> {
    const started = await processRunStore.readStartDescriptor({ scope })
    return started.status === 'ok' ? started.descriptor : null
  }

  // The request is rebuilt from what was stored at the start; the cloud settings alone are read
  // fresh.
  const readOn = (
    state: ProviderProcessRunState,
    descriptor: ProviderStartDescriptor,
    input: Omit<RunInput, 'request' | 'runtimeRequest' | 'config' | 'cloudSettings'>,
  ): Promise<RunAnswer> =>
    processRuntime.run({
      ...requestOfStoredRun(state, descriptor),
      cloudSettings: readSettings().cloud,
      ...input,
    })

  // Either mark is enough: the cancel intent of the provider state, or the stop intent of the run.
  // The run is read just when the first is absent.
  const wasStopped = async (scope: RunScope, { cancelIntent }: ProviderProcessRunState): Promise<boolean> =>
    cancelIntent.state !== 'none' || (await runStore.getRun({ scope }))?.stopIntent !== undefined

  /** A local end whose reason asks for the user was cut off before the run was told. */
  function isUncertainEnd({ terminal }: ProviderProcessRunState): boolean {
    // A local end with PROVIDER_START_RECOVERY_REQUIRED is uncertain; one with
    // PROVIDER_START_INTERRUPTED is not, nor is an end of another type.
    return terminal?.type === 'local' && terminal.reasonCode?.endsWith('RECOVERY_REQUIRED') === true
  }

  async function endStopped(scope: RunScope, state: ProviderProcessRunState): Promise<RecoveryAnswer> {
    if (isUncertainEnd(state)) return settleManual(scope, state, state.terminal!.reasonCode!)
    try {
      // The await matters: without it a rejected settling would pass by the catch below. An end of
      // type 'cancel' keeps its stored reason, while other ends are settled as
      // 'user-stop-canceled'.
      return await (state.terminal?.type === 'cancel' ? settleProviderFailure : settleRecoveredStop)(scope, state)
    } catch (error) {
      // A change that was claimed before the stop may still be made.
      if (!errorCode(error)?.endsWith('RECOVERY_REQUIRED')) throw error
      return settleManual(scope, state, STOP_UNCONFIRMED_CODE)
    }
  }

  // Stores the intent, tells the service, closes prepared changes, and then reads the stream for a
  // confirmed end. Whatever stays unproven on the way goes to manual recovery instead of being
  // called canceled.
  async function stop(scope: RunScope, given: ProviderProcessRunState, isTold: boolean): Promise<RecoveryAnswer> {
    const { requestId } = given.identity
    if (given.cancelIntent.state === 'none') {
      // The intent is stored before the service is told, so a later pass still sees the stop if
      // this one is cut off.
      await processRunStore.recordCancelRequested({ scope, requestId, now: now() })
    }
    if (!isTold) await needs.requestPersistedCancel(scope, given)
    // The cancel request may have changed the stored state, so the copy given to this method is a
    // fallback.
    const owners = await settlePreparedStopOwners(needs, (await readState(scope)) ?? given)
    const reason = owners.reasonCode || providerToolRecoveryReason(owners.state)
    if (reason) return settleManual(scope, owners.state, reason)
    const { providerRunId, startAttempts } = owners.state
    // No provider run and no attempt means there is nothing to read back, and the stop ends
    // locally. With startAttempts at 1 and no id, a run may exist at the service, so the reading
    // below is still tried.
    if (!providerRunId && startAttempts === 0) {
      const reasonCode = 'CLIENT_CANCELLED'
      return endStopped(scope, await processRunStore.recordTerminal({ scope, requestId, reasonCode, now: now() }))
    }
    const descriptor = await readDescriptor(scope)
    if (descriptor) {
      // The answer is dropped; the state read next shows whether an end was stored.
      await withHarnessStopReadback((signal) => readOn(owners.state, descriptor, { ...silent, signal }))
    }
    const state = (await readState(scope)) ?? owners.state
    return state.terminal ? endStopped(scope, state) : settleManual(scope, state, STOP_UNCONFIRMED_CODE)
  }

  /** The run stays open, and its user can go on with it or stop it. */
  async function wait(scope: RunScope, result: RunAnswer['result']): Promise<RecoveryAnswer> {
    const state = await needs.recordRecovery(scope, result)
    // One start attempt without a run id waits for confirmation of the start. A known id, or no
    // state at all, gives the plain recovery wait.
    const isUnconfirmed = !state?.providerRunId && (state?.startAttempts ?? 0) > 0
    const kind = isUnconfirmed ? 'provider-start-confirmation-waiting' : 'provider-recovery-waiting'
    await appendRunEvent(scope, kind, state?.identity.modelCallRef ?? '')
    const status = isUnconfirmed ? 'waiting-provider-confirmation' : 'waiting-recovery'
    return answer(status, scope, { providerState: state })
  }

  // Follows the stream of a run that was not stopped when the pass began and sorts what comes out.
  // The order of the tests is the rule: a stop outranks success, success outranks a stored
  // failure, and waiting is what remains.
  async function resume(
    scope: RunScope,
    state: ProviderProcessRunState,
    progress: ProgressNotifier,
  ): Promise<RecoveryAnswer> {
    const { identity, providerRunId, startAttempts, terminal } = state
    const { requestId } = identity
    // The call was recorded but no start was attempted, so the run can fail without a question to
    // the user.
    if (!terminal && !providerRunId && startAttempts === 0) {
      const end = { scope, requestId, reasonCode: NEVER_STARTED, now: now() }
      return settleProviderFailure(scope, await processRunStore.recordTerminal(end))
    }
    const descriptor = await readDescriptor(scope)
    // Without the descriptor the request cannot be rebuilt, so whether the start went through
    // stays open.
    if (!descriptor) return settleManual(scope, state, START_UNCONFIRMED)
    const call = { scope, descriptor, onProgress: progress.notify }
    const projector = needs.recoveryProjector(call)
    const { result } = await readOn(state, descriptor, { ...followedBy(projector), onProgress: progress.notify })
    const next = (await readState(scope)) ?? state
    // A stop that came in during the reading wins even over a complete answer. The service has not
    // been told on this path, hence the false.
    if (await wasStopped(scope, next)) return next.terminal ? endStopped(scope, next) : stop(scope, next, false)
    if (result.ok === true) return needs.finalizeSucceededRecovery(call, result, projector)
    // An end of type 'terminal' is not a failure by itself and falls through to the tests below.
    if (next.terminal && next.terminal.type !== 'terminal') return endFailed(scope, next)
    // Either sign is enough: the answer reports an uncertain tool result, or the stored tools show
    // one.
    if (result.toolResultUncertain === true || providerToolRecoveryReason(next)) {
      return settleManual(scope, next, TOOL_RECOVERY, result.toolFailureEvidence)
    }
    // An answer without a word cannot be read again in any other way.
    if (next.terminal && result.code === 'PROVIDER_STREAM_EMPTY_ANSWER') {
      return settle(scope, next, { status: 'failed', reasonCode: result.code })
    }
    return wait(scope, result)
  }

  const endFailed = (scope: RunScope, state: ProviderProcessRunState): Promise<RecoveryAnswer> =>
    isUncertainEnd(state)
      ? settleManual(scope, state, state.terminal!.reasonCode!)
      : settleProviderFailure(scope, state)

  // Handles a run whose provider call ended in a question. A stop comes first, a question still
  // waiting is left alone, and a preflight finds the run ready for its next call. On 'startup' or
  // 'user-resume' a run that no longer waits has lost its continuation and is settled as failed.
  async function endQuestion(
    run: AssistantRun,
    state: ProviderProcessRunState,
    trigger: RecoveryTrigger,
  ): Promise<RecoveryAnswer> {
    const { scope, status, stopIntent } = run
    if (trigger === 'user-stop' || stopIntent) return endStopped(scope, state)
    if (status === 'waiting-clarification') return answer(status, scope, { providerState: state })
    if (trigger === 'preflight') return answer('ready', scope, { providerState: state })
    return settle(scope, state, { status: 'failed', reasonCode: UNANSWERED })
  }

  /** The journal is left as it is: it may be all that tells what was paid for. */
  async function endUnreadable(scope: RunScope, isStopped: boolean): Promise<RecoveryAnswer> {
    const reasonCode = isStopped ? STOP_UNCONFIRMED_CODE : UNREADABLE
    const settledAt = now()
    // An unreadable journal cannot show that nothing was executed, so the evidence has to be
    // 'executed-unknown'.
    const end = { status: 'recovery-required', reasonCode, settledAt, executionEvidence: 'executed-unknown' } as const
    await runtimeStore.settleRunAndThread({ scope, terminal: end, now: settledAt })
    return answer(end.status, scope, { reasonCode })
  }

  async function bringOn(order: RecoveryOrder, progress: ProgressNotifier): Promise<RecoveryAnswer> {
    const { cancelAlreadyRequested = false, scope, trigger } = order
    const run = await runStore.getRun({ scope })
    const stored = await processRunStore.read({ scope })
    if (!run || stored.status === 'missing') return answer('not-found', scope)
    // This comes before the test for an unreadable journal, so a run that has ended is not settled
    // a second time.
    if (run.terminal) return answer(run.terminal.status, scope)
    const isStopped = trigger === 'user-stop' || run.stopIntent !== undefined
    if (stored.status !== 'ok') return endUnreadable(scope, isStopped)
    const { state } = stored
    // The question is looked for before the stored end is judged; otherwise a finished call that
    // asked something would be read on as an ordinary answer.
    const asked = await disposition.finalizeClarification({ scope, state })
    if (asked) return endQuestion(run, asked, trigger)
    if (isStopped) return state.terminal ? endStopped(scope, state) : stop(scope, state, cancelAlreadyRequested)
    // A stored end of type 'terminal' is not listed, so such a run goes to resume, where its
    // answer can still be read and finalized.
    const isFailed = isOneOf(state.terminal?.type, ['error', 'cancel', 'local'])
    return isFailed ? endFailed(scope, state) : resume(scope, state, progress)
  }

  return async function recoverOnce(order: RecoveryOrder, progress: ProgressNotifier): Promise<RecoveryAnswer> {
    const { scope, trigger } = order
    // A failure is held back here, because a late stop has to be looked for even when the pass
    // went wrong.
    const [outcome] = await Promise.allSettled([bringOn(order, progress)])
    const run = await runStore.getRun({ scope })
    // A stop that came in at the last moment has nobody else to settle it.
    const isLeft = trigger !== 'user-stop' && run?.stopIntent !== undefined && !run.terminal
    // The outcome of this second pass replaces the first, a held error included. It calls bringOn
    // directly, so one order leads to two passes at most.
    if (isLeft) return bringOn({ scope, trigger: 'user-stop' }, progress)
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  }
}
