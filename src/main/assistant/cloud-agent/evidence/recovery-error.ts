import { codedError } from '#shared/kit/errors.ts'

/** An error that says: the canvas may have been changed. It is never told to the model as a failure. */
export const recoveryError = (code: string, reason?: string, cause?: unknown) =>
  Object.assign(codedError(code, reason, cause === undefined ? undefined : { cause }), {
    toolExecutionRecoveryRequired: true as const,
  })
