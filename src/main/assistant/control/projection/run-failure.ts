/*
 * Builds the public account of a run that ended without success. The terminal reason code, in
 * upper case, is matched against ordered patterns to find the stage, and the run's events supply
 * what the code alone does not show. Stage, raw code and evidence go through the normalizer, and
 * the input limit and execution evidence are then laid over its answer. The label function takes
 * the finished failure together with the same run.
 */
import type { InputLimitFailure, PublicFailure } from '#shared/bridge/assistant-projection.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { assistantInputLimitFailureFromRunEventV1, INPUT_LIMIT_CODE } from '../../records/failures/input-limit.ts'
import { type FailureStage, normalizeAssistantRuntimeFailureV1 } from '../../records/failures/public-failures.ts'
import type { AssistantRun, RuntimeEvent } from '../../records/runs/types.ts'

// Why a run ended without success, as far as the user may know. The reason code itself stays here.

const RECOVERY_WAITS = ['provider-recovery-waiting', 'provider-start-confirmation-waiting']

const reasonOf = ({ terminal }: Pick<AssistantRun, 'terminal'>): string => (terminal?.reasonCode ?? '').toUpperCase()

/**
 * The first match wins, so the order of the tests carries meaning. TOOL_TIMEOUT is a tool failure
 * although TIMEOUT also stands in the stream pattern, and PROVIDER_DISABLED stops at start before
 * PROVIDER can make it a stream failure.
 */
function stageOf(run: AssistantRun, events: readonly RuntimeEvent[], inputLimit?: InputLimitFailure): FailureStage {
  const reason = reasonOf(run)
  const has = (pattern: RegExp) => pattern.test(reason)
  if (inputLimit) return inputLimit.stage === 'tool-continuation' ? 'tool' : 'start'
  if (run.terminal?.status === 'canceled' || has(/CANCEL/)) return 'cancel'
  if (has(/TOOL|EXECUTION.*(UNKNOWN|RECOVERY_REQUIRED)/)) return 'tool'
  if (has(/OWNER_BUSY|STORAGE|PERSIST|JOURNAL|CURSOR/)) return 'persist'
  if (has(/CONTEXT|CHECKPOINT|FACT_SNAPSHOT/)) return 'context'
  if (has(/PROJECTION|PROJECT_INVALID/)) return 'project'
  // START counts only at the end or before an underscore: PROVIDER_START_FAILED matches, STARTED
  // does not.
  if (has(/OWNER_DISABLED|PROVIDER_DISABLED|SETTINGS_INVALID|NOT_CONFIGURED|START(_|$)/)) return 'start'
  if (has(/RECOVER|RESUME|DETACH/) || events.some(({ kind }) => RECOVERY_WAITS.includes(kind))) return 'recovery'
  const wasAsked = events.some(({ kind }) => kind.startsWith('model-request-'))
  // With no telling word in the code, a run that never reached a model request is put down to its
  // context.
  return wasAsked || has(/PROVIDER|STREAM|NETWORK|CONNECT|TIMEOUT|SOCKET|FETCH/) ? 'stream' : 'context'
}

function hasProviderRun(run: AssistantRun, events: readonly RuntimeEvent[]): boolean {
  const wasStarted = events.some(
    ({ kind }) => kind === 'provider-recovery-waiting' || kind === 'model-request-completed',
  )
  return wasStarted || /DETACH|SEQUENCE_CONFLICT|SEQUENCE_GAP|TOOL_RESULT|PROVIDER_RUN_BOUND/.test(reasonOf(run))
}

function findInputLimit(run: AssistantRun, events: readonly RuntimeEvent[]): InputLimitFailure | undefined {
  if (reasonOf(run) !== INPUT_LIMIT_CODE) return undefined
  // The newest event of the current goal revision wins; a limit that an earlier goal ran into is
  // passed over.
  for (const event of events.toReversed()) {
    const failure = event.goalRevision === run.goal.revision ? assistantInputLimitFailureFromRunEventV1(event) : null
    if (failure) return failure
  }
  return undefined
}

export function assistantRuntimePublicFailureV1(
  run: AssistantRun,
  events: readonly RuntimeEvent[],
): PublicFailure | null {
  const { terminal, goal, executionTruthRefs } = run
  if (!terminal || terminal.status === 'succeeded') return null
  const inputLimit = findInputLimit(run, events)
  // The code is compared here as it was stored, case included, unlike in the pattern tests.
  const evidence = events.findLast(
    (event) =>
      event.kind === 'model-request-failed' &&
      event.goalRevision === goal.revision &&
      event.reasonCode === terminal.reasonCode &&
      event.toolFailureEvidence !== undefined,
  )?.toolFailureEvidence
  const failure = normalizeAssistantRuntimeFailureV1({
    stage: stageOf(run, events, inputLimit),
    reasonCode: terminal.reasonCode,
    hasProviderRun: hasProviderRun(run, events),
    ...(evidence && { toolFailureEvidence: evidence }),
  })
  // "never-executed" is not passed on: it does not prove that the task may be repeated.
  const wasExecuted = terminal.executionEvidence === 'executed-unknown' || executionTruthRefs.length > 0
  // The later spreads replace fields of the same name from the normalizer, so their order matters.
  return deepFreeze({
    ...failure,
    ...(inputLimit && { inputLimit }),
    ...(wasExecuted && { executionEvidence: 'executed-unknown' as const }),
  })
}

export function assistantRuntimeFailedModelLabelV1(run: AssistantRun, failure: PublicFailure | null): string {
  // Decided by the code before the failure class is looked at, so this label holds even for a
  // connection failure.
  if (reasonOf(run) === 'PROVIDER_STREAM_HTTP_ERROR') return '模型请求未能启动'
  const isConnection = failure?.failureClass === 'connection' || failure?.failureClass === 'network-detached'
  return isConnection ? '模型连接中断' : '模型响应未完成'
}
