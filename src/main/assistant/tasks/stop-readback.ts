import { codedError } from '#shared/kit/errors.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'

const MAX_DEADLINE_MS = 30_000

export const STOP_UNCONFIRMED_CODE = 'PROVIDER_CANCEL_RECOVERY_REQUIRED'

/** The stop may have taken effect: only a recovery can tell. */
const UNCONFIRMED_STOP = Object.freeze({
  handled: true,
  result: Object.freeze({ ok: false, recoveryRequired: true, code: STOP_UNCONFIRMED_CODE }),
} as const)

/** The deadline only fires the signal; the call returns when the operation has settled. */
export async function withHarnessStopReadback<Result>(
  operation: (signal: AbortSignal) => Result | Promise<Result>,
  deadlineMs = MAX_DEADLINE_MS,
): Promise<Result | typeof UNCONFIRMED_STOP> {
  if (!Number.isSafeInteger(deadlineMs) || deadlineMs < 1 || deadlineMs > MAX_DEADLINE_MS) {
    throw codedError('HARNESS_STOP_DEADLINE_INVALID')
  }
  return withTimeLimit<Result | typeof UNCONFIRMED_STOP>(deadlineMs, undefined, async (signal) =>
    operation(signal),
  ).catch(() => UNCONFIRMED_STOP)
}
