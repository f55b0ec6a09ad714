/*
 * Settles a run as recovery-required and keeps whatever evidence there is about its tools. The
 * failure evidence goes into the history first, because the appender from recovery-events.ts adds
 * nothing to a run that has ended. Then the provider state gets its end, run and thread are
 * settled together, and the provider state is marked finalized last. The tools of the ended state
 * decide whether the run counts as never executed.
 */
import { matches } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ToolFailureEvidence } from '../../records/runs/types.ts'
import { cleanAssistantToolFailureEvidenceV1 } from '../../records/failures/tool-failure.ts'
import { REASON_CODE } from '../schema/fields.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import { type CoordinatorOptions, failCoordinator, type RecoveryAnswer } from './coordinator-ports.ts'
import type { AppendRecoveryEvent } from './recovery-events.ts'
import { evidenceOf } from './tool-evidence.ts'
import { assistantProviderToolClaimAcceptedV1 } from './tool-ownership.ts'

// The end of a run whose outcome nobody can prove: the user is asked to look at the canvas.

const OF_TOOLS = /TOOL.*(?:RECOVERY_REQUIRED|RESULT.*UNCERTAIN)|EXECUTION.*UNKNOWN/
export const TOOL_RECOVERY = 'PROVIDER_TOOL_RECOVERY_REQUIRED'

export interface ManualRecovery {
  readonly appendRunEvent: AppendRecoveryEvent
  readonly clock: () => number
  readonly processRunStore: Pick<
    CoordinatorOptions['processRunStore'],
    'readStartDescriptor' | 'recordFinalization' | 'recordTerminal'
  >
  readonly runtimeStore: Pick<CoordinatorOptions['runtimeStore'], 'runStore' | 'settleRunAndThread'>
  readonly scope: RunScope
  readonly state: ProviderProcessRunState
  readonly reasonCode: string
  readonly providedEvidence?: unknown
}

/** Undefined for a reason that has nothing to do with a tool. */
export async function recordAssistantProviderManualRecoveryEvidenceV1(
  input: Pick<
    ManualRecovery,
    'appendRunEvent' | 'processRunStore' | 'providedEvidence' | 'reasonCode' | 'scope' | 'state'
  >,
): Promise<ToolFailureEvidence | undefined> {
  const { appendRunEvent, processRunStore, providedEvidence, reasonCode, scope, state } = input
  // PROVIDER_TOOL_RECOVERY_REQUIRED matches; PROVIDER_START_RECOVERY_REQUIRED does not, so that
  // reason leaves neither evidence nor a model-request-failed event.
  if (!OF_TOOLS.test(reasonCode)) return undefined

  async function fromState(): Promise<ToolFailureEvidence> {
    // A descriptor that cannot be read, by rejection or by status, costs just the tool names: the
    // evidence is still built from the state, with an empty list.
    const started = await processRunStore.readStartDescriptor({ scope }).catch(() => null)
    return evidenceOf(state, started?.status === 'ok' ? started.descriptor.toolNames : [])
  }
  const toolFailureEvidence = providedEvidence
    ? cleanAssistantToolFailureEvidenceV1(providedEvidence)
    : await fromState()
  const { modelCallRef } = state.identity
  if (modelCallRef) {
    // A missing line in the history must not keep the run from ending.
    const extras = { reasonCode, toolFailureEvidence }
    await appendRunEvent(scope, 'model-request-failed', modelCallRef, extras).catch(() => {})
  }
  return toolFailureEvidence
}

/**
 * An accepted claim, an owner result or a V2 claim rules a tool out at once. What remains must be
 * requested without an active owner, or prepared and not ready to submit: a prepared owner with
 * submissionState 'submitting' gives false.
 */
function wasNeverClaimed(tool: ProviderProcessToolRecord): boolean {
  const { executionState, owner, ownerExecutionV2, submissionState } = tool
  if (assistantProviderToolClaimAcceptedV1(tool) || owner?.result || ownerExecutionV2?.claim) return false
  const isUntouched = executionState === 'requested' && (!owner || owner.state === 'none')
  return isUntouched || (owner?.state === 'prepared' && submissionState === 'not-ready')
}

export async function settleAssistantProviderManualRecoveryV1(input: ManualRecovery): Promise<RecoveryAnswer> {
  const { clock, processRunStore, runtimeStore, scope, state } = input
  // A fraction, NaN or a negative time is refused here, before it can reach a stored record.
  const now = (): number => {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : failCoordinator('INVALID', 'coordinator clock is invalid')
  }
  const run = await runtimeStore.runStore.getRun({ scope })
  if (!run || run.terminal) return Object.freeze({ status: run?.terminal?.status ?? 'not-found', scope })
  // A malformed reason is replaced before the evidence is gathered, so it is then handled as a
  // tool reason.
  const reasonCode = matches(input.reasonCode, REASON_CODE) ? input.reasonCode : TOOL_RECOVERY
  const evidence = await recordAssistantProviderManualRecoveryEvidenceV1({ ...input, reasonCode })
  const { requestId } = state.identity
  // An end that is already stored keeps its own reason, which may differ from the one the run is
  // settled with.
  const ended = state.terminal
    ? state
    : await processRunStore.recordTerminal({ scope, requestId, reasonCode, now: now() })
  // One doubt is enough for 'executed-unknown'. An empty tool list passes, and so does absent
  // evidence, as undefined is not true.
  const wasUntouched =
    run.executionTruthRefs.length === 0 &&
    evidence?.sideEffectBoundaryCrossed !== true &&
    Array.isArray(ended.tools) &&
    ended.tools.every(wasNeverClaimed)
  // One clock reading serves both fields, so the terminal and the settling carry the same time.
  const settledAt = now()
  const executionEvidence = wasUntouched ? 'never-executed' : 'executed-unknown'
  await runtimeStore.settleRunAndThread({
    scope,
    terminal: { status: 'recovery-required', reasonCode, settledAt, executionEvidence },
    now: settledAt,
  })
  const isFinal = ended.finalization.phase === 'finalized'
  const providerState = isFinal
    ? ended
    : await processRunStore.recordFinalization({ scope, requestId, phase: 'finalized', now: now() })
  return Object.freeze({ status: 'recovery-required', scope, reasonCode, providerState })
}
