/*
 * Builds the coded errors of the layout runtime. failLayout throws a fault under the layout
 * prefix, and asLayoutFailure renames an error that carries the shared task prefix, so both reach
 * the failure classifier under one family of codes.
 */
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { TASK_CODE } from '../task/failure-classes.ts'

export const LAYOUT_CODE = 'ASSISTANT_SELECTED_LAYOUT_RUNTIME_'

export type LayoutFault =
  | 'INVALID'
  | 'CLOCK_INVALID'
  | 'STREAM_INVALID'
  | 'CANCELED'
  | 'PROVIDER_RECOVERY_REQUIRED'
  | 'PROVIDER_FAILED'
  | 'RECOVERY_PREFLIGHT_FAILED'
  | 'CONTEXT_MODEL_CHANGED'
  | 'PROMPT_ASSEMBLY_CHANGED'
  | 'PLAN_INVALID'

export function failLayout(fault: LayoutFault, text: string, cause?: unknown): never {
  throw codedError(`${LAYOUT_CODE}${fault}`, text, cause === undefined ? undefined : { cause })
}

/** What fails in the steps that every task takes has a name of its own here. */
export function asLayoutFailure(error: unknown): unknown {
  const code = errorCode(error)
  // An error without a code, or with a code of another family, passes through unchanged.
  if (!code?.startsWith(TASK_CODE)) return error
  return codedError(`${LAYOUT_CODE}${code.slice(TASK_CODE.length)}`, errorMessage(error), { cause: error })
}
