/*
 * Runs, stops and recovers the service's model runs, and sees to it that two calls for one run do
 * not work against each other. A run goes through the supervisor to the process runtime, and a
 * failed outcome is written to the journal before it is returned with a recovery status. A
 * recovery is registered under the digest of its scope, and a second call joins it. A stop is
 * recorded first, then sent to the service, and is settled by whoever holds the run at that time,
 * or by a new recovery if nobody does.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { captureAssistantRunStorageV1, withCapturedAssistantRunStorageV1 } from '../../store/router/run-storage.ts'
import { createLegacyStopSupervisor, type ForegroundRun } from '../../tasks/legacy-stop-supervisor.ts'
import { requestOfStoredRun, type RunInput } from '../runtime/run-request.ts'
import type { CancelAnswer } from '../runtime/stream-cancel.ts'
import type { RunAnswer } from '../runtime/stream-runtime.ts'
import { REASON_CODE } from '../schema/fields.ts'
import type { ProviderProcessRunState } from '../types.ts'
import { createAnswerRecovery } from './answer-recovery.ts'
import { type CoordinatorOptions, createCoordinatorPorts, type RecoveryAnswer } from './coordinator-ports.ts'
import { createAssistantProviderProcessGenerationDispositionV1 } from './generation-disposition.ts'
import { settleAssistantProviderManualRecoveryV1 } from './manual-recovery.ts'
import { providerToolRecoveryReason } from './prepared-owners.ts'
import { createSerializedProgressNotifier } from './progress-notifier.ts'
import { createRecoveryEvents } from './recovery-events.ts'
import { createRunEndings } from './run-endings.ts'
import { createRunRecovery, type RecoveryOrder } from './run-recovery.ts'
import { assistantProviderToolFailureEvidenceForRecoveryV1 } from './tool-evidence.ts'

export interface RecoveryInput extends RecoveryOrder {
  readonly onProgress?: (reason: string) => unknown
}

export interface OnRun {
  readonly scope: RunScope
}

/** The service has not taken the stop. It is written down, and whoever settles the run asks again. */
const DEFERRED = Object.freeze({ ok: false, status: 'cancel-deferred' } as const)

/** The one owner of the runs that the service carries out: it starts, stops and recovers them, one at a time each. */
export function createAssistantProviderProcessRunCoordinatorV1(options: CoordinatorOptions) {
  const ports = createCoordinatorPorts(options)
  const { clock, now, processRunStore, processRuntime, readSettings, readState, runtimeStore } = ports
  // Keyed by scope digest, like the two maps below. The supervisor is handed this same map, and
  // the code here only reads it.
  const active = new Map<string, ForegroundRun>()
  const recoveries = new Map<string, Promise<RecoveryAnswer>>()
  // Holds the storage that a recovery works on, so that a stop arriving meanwhile can use the same
  // one.
  const recoveryOwners = new Map<string, RunStorageOwner>()
  const appendRunEvent = createRecoveryEvents(ports)
  const disposition = createAssistantProviderProcessGenerationDispositionV1({ clock, processRunStore, runtimeStore })
  const answerNeeds = { ...ports, appendRunEvent, disposition }

  // Shared by the recovery and the supervisor, which passes a run here when its stop stays
  // unconfirmed.
  const settleManual = (scope: RunScope, state: ProviderProcessRunState, reasonCode: string, evidence?: unknown) =>
    settleAssistantProviderManualRecoveryV1({
      appendRunEvent,
      clock,
      processRunStore,
      runtimeStore,
      scope,
      state,
      reasonCode,
      providedEvidence: evidence,
    })

  // Writes down that the stream is no longer followed, and why. The state is read anew, since it
  // may have changed while the stream ran. A missing or terminal one is returned without a write.
  async function recordRecovery(scope: RunScope, result: RunAnswer['result']): Promise<ProviderProcessRunState | null> {
    const state = await readState(scope)
    if (!state || state.terminal) return state
    // An executing tool outranks a stop: with both present the phase is waiting-tool-recovery, not
    // waiting-cancel. The stop may come from the journal or from the result itself.
    const isExecuting = state.tools.some(({ executionState }) => executionState === 'executing')
    const isCancelled = state.cancelIntent.state === 'requested' || result.cancelled === true
    const phase = isExecuting ? 'waiting-tool-recovery' : isCancelled ? 'waiting-cancel' : 'waiting-recovery'
    // A code that does not fit the pattern is replaced, so free text from a failure does not get
    // into the journal as a reason.
    const reasonCode = matches(result.code, REASON_CODE) ? result.code : 'PROVIDER_STREAM_INTERRUPTED'
    const { requestId } = state.identity
    return processRunStore.recordDetached({ scope, requestId, reasonCode, phase, now: now() })
  }

  // Follows the stream to its end and then compares the outcome with the journal. Success, a run
  // without a journal and one with a stored terminal come back unchanged. What remains is recorded
  // as detached and returned as recoverable.
  async function invoke(scope: RunScope, input: RunInput): Promise<RunAnswer> {
    const outcome = await processRuntime.run(input)
    // An outcome the runtime has not handled is passed on before the journal is touched.
    if (!outcome.handled) return outcome
    const known = await readState(scope)
    // The terminal counts even if the result is a failure, so this stands before the check of the
    // result.
    if (known?.terminal) await ports.passPhase(known, 'provider-terminal')
    const { result } = outcome
    if (result.ok === true || !known || known.terminal) return outcome
    // If the journal has gone since the first read, the state known from before is used.
    const state = (await recordRecovery(scope, result)) ?? known
    // Either the result says that a tool's effect is unknown or the journal shows it. One of them
    // is enough to require recovery.
    const isUncertain = result.toolResultUncertain === true || providerToolRecoveryReason(state) !== ''
    const { toolNames } = asRecord(input.request)
    const { afterSequence, cancelIntent, providerRunId, startAttempts } = state
    // A start was tried but no run id came back, so the service may or may not have the run. With
    // no id, one attempt gives waiting-provider-confirmation, and none gives waiting-recovery.
    const isUnconfirmed = !providerRunId && startAttempts > 0
    const waiting = isUnconfirmed ? 'waiting-provider-confirmation' : 'waiting-recovery'
    // The result is spread before the new fields, so the status and sequence worked out here
    // replace those it came with.
    return deepFreeze({
      ...outcome,
      result: {
        ...result,
        status: isUncertain ? 'recovery-required' : waiting,
        recoveryRequired: true,
        ...(isUncertain && {
          toolResultUncertain: true,
          toolFailureEvidence: assistantProviderToolFailureEvidenceForRecoveryV1(result, state, toolNames),
        }),
        ...(providerRunId && { providerRunId }),
        afterSequence: afterSequence ?? 0,
        cancelConfirmed: cancelIntent.state === 'confirmed',
      },
    })
  }

  // Asks for the stop in up to two steps: through the live stream, and if that answers with a
  // refusal, by the stored run id. Rejected cancel calls become DEFERRED, so a failing service
  // does not keep the stop from being settled.
  async function requestPersistedCancel(
    scope: RunScope,
    state: ProviderProcessRunState,
  ): Promise<CancelAnswer | typeof DEFERRED> {
    const live = await processRuntime.cancel({ scope }).catch(() => DEFERRED)
    // The comparison is by identity, which tells a rejected call from a refusal that was answered.
    // After a rejection the second way is not tried. It also needs the service's run id, because
    // without one there is nothing to name.
    if (live === DEFERRED || live.ok || !state.providerRunId || !processRuntime.cancelPersisted) return live
    const started = await processRunStore.readStartDescriptor({ scope })
    // Settings are read at the time of the stop, so the request uses the present sign-in and not
    // the one the run was started with.
    const { cloud: cloudSettings } = readSettings()
    const { accessToken, baseUrl } = asRecord(cloudSettings)
    // Without the stored start or a usable sign-in no request can be built, and the first answer
    // stands.
    if (started.status !== 'ok' || !trimmedText(accessToken) || typeof baseUrl !== 'string') return live
    const { config, request } = requestOfStoredRun(state, started.descriptor)
    return processRuntime.cancelPersisted({ config, request, cloudSettings }).catch(() => DEFERRED)
  }

  // The parts are spread into one object, so a name listed later replaces the same name from an
  // earlier part.
  const recoverOnce = createRunRecovery({
    ...answerNeeds,
    ...createRunEndings(ports),
    ...createAnswerRecovery(answerNeeds),
    settleManual,
    requestPersistedCancel,
    recordRecovery,
  })

  // Reads the run record and not the process journal. A missing run gives not-found.
  async function statusOf(scope: RunScope): Promise<RecoveryAnswer> {
    const run = await runtimeStore.runStore.getRun({ scope })
    return Object.freeze({ status: run?.status ?? 'not-found', scope })
  }

  // Not async on purpose of the shared promise: callers who come while a recovery is under way get
  // that same promise, and their own trigger and onProgress are not used.
  function recover({ onProgress, ...order }: RecoveryInput): Promise<RecoveryAnswer> {
    const scope = runScope(order.scope)
    const key = scopeDigest(scope)
    const known = recoveries.get(key)
    if (known) return known
    // A second reader of its stream would break the run off.
    if (active.has(key) && order.trigger !== 'user-stop') return statusOf(scope)
    // Only a user stop gets here while the run is active. It retains the storage of the foreground
    // run, which may otherwise be released first. Either way this call holds one claim, and the
    // block below gives it back.
    const owner = active.get(key)?.owner.retain() ?? captureAssistantRunStorageV1(runtimeStore, scope)
    const progress = createSerializedProgressNotifier(onProgress)
    const work = async () => {
      try {
        return await owner.run(() => recoverOnce({ ...order, scope }, progress))
      } finally {
        // Notices still in the queue are waited for before the run is given up, so the recovery
        // counts as under way until then.
        await progress.drain()
        // The supervisor shares this map, so an entry is removed only if it is still the one made
        // here.
        if (recoveries.get(key) === recovery) recoveries.delete(key)
        if (recoveryOwners.get(key) === owner) recoveryOwners.delete(key)
        owner.release()
      }
    }
    // Puts the work off to a microtask, so both map entries exist before its first step. Called
    // directly, the recovery could start while a nested call for the same run would not yet find
    // it.
    const recovery = Promise.resolve().then(work)
    recoveries.set(key, recovery)
    recoveryOwners.set(key, owner)
    return recovery
  }

  // Gets the same maps as the code here, so both sides see one picture of which runs are held.
  const supervisor = createLegacyStopSupervisor<ProviderProcessRunState>({
    active,
    recoveries,
    runtimeStore: {
      runStore: runtimeStore.runStore,
      captureRunStorageOwner: (scope) => captureAssistantRunStorageV1(runtimeStore, scope),
    },
    readState,
    recover,
    settleUnconfirmed: settleManual,
  })

  // Carries out a stop inside the run's storage. Its order matters: the request is in the journal
  // before the service is asked, so a break between the two leaves a trace that a recovery can act
  // on.
  async function cancelOwned(scope: RunScope) {
    const stored = await processRunStore.read({ scope })
    // A run that has ended has nothing left to stop and is answered like an unknown one.
    const isOver = stored.status === 'missing' || (stored.status === 'ok' && stored.state.terminal)
    if (isOver) return Object.freeze({ ok: false, status: 'not-found' })
    const trigger = 'user-stop'
    // With an unreadable journal there is no request id to record the stop under. The recovery has
    // to settle it, and no bound run can be claimed.
    if (stored.status !== 'ok') {
      const { status } = await recover({ scope, trigger })
      return Object.freeze({ ok: status !== 'not-found', status, providerRunBound: false })
    }
    const { requestId } = stored.state.identity
    const state = await processRunStore.recordCancelRequested({ scope, requestId, now: now() })
    const remote = asRecord(await requestPersistedCancel(scope, state))
    const providerRunBound = state.providerRunId !== ''
    // Checked after the service has answered, because a run or recovery may have begun or ended
    // during that wait.
    const key = scopeDigest(scope)
    // Whoever follows the run now also settles its stop.
    if (!active.has(key) && !recoveries.has(key)) {
      // Only a stop the service has accepted is passed on as requested. A refused or deferred one
      // leaves false here.
      const { status } = await recover({ scope, trigger, cancelAlreadyRequested: remote.ok === true })
      return Object.freeze({ ok: true, status, providerRunBound })
    }
    // The answer says only that the stop is noted. A rejected cancel shows up as cancel-deferred,
    // and an answer without a status as waiting-owner.
    const remoteRequest = remote.status ?? 'waiting-owner'
    return Object.freeze({ ok: true, status: 'cancel-requested', remoteRequest, providerRunBound })
  }

  return Object.freeze({
    run(input: RunInput): Promise<RunAnswer> {
      const scope = orNull(() => runScope(asRecord(input.request).streamScope))
      // Without a valid scope there is no key to hold the run by, so it goes straight to the
      // runtime, with no supervision and no recovery record.
      if (!scope) return processRuntime.run(input)
      const execute = () => invoke(scope, input)
      return supervisor.run(scope, input, execute) as Promise<RunAnswer>
    },
    recover,
    resume: recover,
    async cancel(input: OnRun): Promise<{ readonly ok: boolean; readonly status: string }> {
      const scope = runScope(input.scope)
      const key = scopeDigest(scope)
      // Comes before the first await, so the supervisor hears of the stop before any store is
      // read.
      supervisor.markStop(scope)
      // The foreground run's storage is preferred, then that of a recovery. Using it keeps the
      // stop on the same storage as the work it ends.
      const held = active.get(key)?.owner ?? recoveryOwners.get(key)
      return withCapturedAssistantRunStorageV1(runtimeStore, scope, () => cancelOwned(scope), held)
    },
    /** Also a run whose journal cannot be read: it may still cost. */
    async hasRun(input: OnRun): Promise<boolean> {
      const { status } = await processRunStore.read({ scope: runScope(input.scope) })
      return status !== 'missing'
    },
    // Answers at once from what is held now, where hasRun reads the journal. A stored run that
    // nobody works on gives true there but can give false here.
    ownsRun(input: OnRun): boolean {
      const scope = runScope(input.scope)
      const key = scopeDigest(scope)
      return active.has(key) || recoveries.has(key) || supervisor.owns(scope)
    },
  })
}

export type ProviderRunCoordinator = ReturnType<typeof createAssistantProviderProcessRunCoordinatorV1>
