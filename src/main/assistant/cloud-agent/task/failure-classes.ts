/*
 * Turns an error into the status and reason a run is ended with, once for model tasks and once for
 * selected layouts. Both read the error's code, test it against their own prefix and the shared
 * context failures, and build the result in one place. The order of the tests decides when a code
 * and an aborted signal point to different classes.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import type { TerminalStatus } from '#shared/assistant/runtime/run-terms.ts'

// What a failure means for the run that it ends: the user has stopped it, has to look at the canvas, or can simply try
// again.

export interface FailureClass {
  readonly aborted: boolean
  /** Nobody can tell what was done: the user has to look. */
  readonly recoveryRequired: boolean
  readonly reasonCode: string
  readonly status: Exclude<TerminalStatus, 'succeeded'>
}

export const TASK_CODE = 'ASSISTANT_MODEL_TASK_RUNTIME_'
const LAYOUT_CODE = 'ASSISTANT_SELECTED_LAYOUT_RUNTIME_'
const CONTEXT_CODE = 'ASSISTANT_CONTEXT_RUNTIME_'

const FINAL_READBACK = [
  'ASSISTANT_RUNTIME_FINAL_ANSWER_READBACK_MISMATCH',
  'ASSISTANT_RUNTIME_FINAL_ANSWER_EXECUTION_EVIDENCE_MISSING',
  'ASSISTANT_RUNTIME_FINAL_ANSWER_EXECUTION_EVIDENCE_UNEXPECTED',
]

/** Null for a failure that has nothing to do with the context. An overflow also begins like an invalid context. */
function contextReasonOf(code: string, family: string): string | null {
  // The family is the caller's prefix, so one list serves both classifiers. With TASK_CODE, the
  // code ASSISTANT_MODEL_TASK_RUNTIME_PROMPT_ASSEMBLY_FAILED gives assistant-context-too-large.
  const tooLarge = [
    `${CONTEXT_CODE}PROTECTED_OVERFLOW`,
    `${CONTEXT_CODE}FINAL_CONTEXT_OVERFLOW`,
    'ASSISTANT_CONTEXT_PROMPT_PREFLIGHT_FAILED',
    `${family}CONTEXT_COMPACTION_INSUFFICIENT`,
    `${family}PROMPT_ASSEMBLY_FAILED`,
  ]
  if (tooLarge.includes(code)) return 'assistant-context-too-large'
  const changed = [`${family}CONTEXT_MODEL_CHANGED`, `${family}PROMPT_ASSEMBLY_CHANGED`]
  if (changed.includes(code)) return 'assistant-context-changed'
  return code.startsWith(CONTEXT_CODE) || code === `${family}CONTEXT_INVALID` ? 'assistant-context-invalid' : null
}

function classOf(aborted: boolean, recoveryRequired: boolean, reasonCode: string): FailureClass {
  // Aborted wins over recovery when both are set. The two flags are still passed on as given.
  const status = aborted ? 'canceled' : recoveryRequired ? 'recovery-required' : 'failed'
  return deepFreeze({ aborted, recoveryRequired, reasonCode, status })
}

/**
 * The codes here all lead to recovery-required, so a code added to this map changes the status and
 * not just the reason.
 */
const TASK_REASONS = new Map([
  [`${TASK_CODE}RECOVERY_PREFLIGHT_FAILED`, 'model-task-recovery-preflight-failed'],
  ...FINAL_READBACK.map((code) => [code, 'model-task-final-readback-mismatch'] as const),
  [`${TASK_CODE}PROVIDER_RECOVERY_REQUIRED`, 'model-task-provider-recovery-required'],
])

export function classifyAssistantModelTaskFailureV1(
  error: unknown,
  isSignalAborted: boolean,
  providerReasonCode = '',
): FailureClass {
  // An error without a code becomes an empty text, which matches none of the tests and ends at the
  // fallback.
  const code = errorCode(error) ?? ''
  // A change that may have been made outranks the stop that came after it.
  if (code === `${TASK_CODE}PROVIDER_TOOL_RECOVERY_REQUIRED`) {
    return classOf(false, true, 'PROVIDER_TOOL_RECOVERY_REQUIRED')
  }
  // An aborted signal decides for whatever code is left, even one from the map below.
  if (isSignalAborted || code === `${TASK_CODE}CANCELED`) return classOf(true, false, 'model-task-canceled')
  const uncertain = TASK_REASONS.get(code)
  if (uncertain) return classOf(false, true, uncertain)
  if (code === `${TASK_CODE}PROVIDER_DISABLED`) return classOf(false, false, 'model-task-provider-disabled')
  // A context failure is named before the provider's reason. With an unknown code and the provider
  // reason X the result is X, and with an empty reason it is model-task-provider-failed. Both have
  // the status failed.
  const reason = contextReasonOf(code, TASK_CODE) ?? (providerReasonCode || 'model-task-provider-failed')
  return classOf(false, false, reason)
}

const LAYOUT_REASONS = new Map([
  [`${LAYOUT_CODE}PROVIDER_RECOVERY_REQUIRED`, 'selected-layout-provider-recovery-required'],
  [`${LAYOUT_CODE}PROVIDER_DISABLED`, 'selected-layout-provider-disabled'],
  [`${LAYOUT_CODE}RECOVERY_PREFLIGHT_FAILED`, 'selected-layout-recovery-preflight-failed'],
])

export function classifyAssistantSelectedLayoutFailureV1(error: unknown, isSignalAborted: boolean): FailureClass {
  const code = errorCode(error) ?? ''
  const aborted = isSignalAborted || code === `${LAYOUT_CODE}CANCELED`
  // The map above also holds PROVIDER_DISABLED, which is no uncertain end, so the uncertain codes
  // are listed apart.
  const uncertain = [`${LAYOUT_CODE}RECOVERY_PREFLIGHT_FAILED`, `${LAYOUT_CODE}PROVIDER_RECOVERY_REQUIRED`]
  const fallback =
    code === `${LAYOUT_CODE}PLAN_INVALID` ? 'selected-layout-plan-invalid' : 'selected-layout-model-failed'
  const reason = aborted
    ? 'selected-layout-canceled'
    : (LAYOUT_REASONS.get(code) ?? contextReasonOf(code, LAYOUT_CODE) ?? fallback)
  // Both flags can be true here: an aborted signal with PROVIDER_RECOVERY_REQUIRED gives the
  // status canceled and keeps recoveryRequired.
  return classOf(aborted, uncertain.includes(code), reason)
}
