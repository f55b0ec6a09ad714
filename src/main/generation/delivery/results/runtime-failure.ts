/** What a lifecycle event says about a failure. A match fact is only ever set to false. */
export interface FailureFacts {
  readonly reasonCode: string
  readonly requestMatched?: false
  readonly attemptMatched?: false
  readonly taskMatched?: false
  readonly orderedAssetsMatched?: false
}

/**
 * When a leased run is abandoned, errorCode decides whether it is recorded as rejected or failed,
 * and diagnosticEvent supplies the facts of that record.
 */
export interface RuntimeFailure extends Error {
  readonly errorCode: string
  readonly diagnosticEvent: FailureFacts
}

export const IDENTITY_MISMATCH = 'CLIENT_EXECUTION_IDENTITY_MISMATCH'
export const SYNC_FAILED = 'CLIENT_GENERATION_RESULT_SYNC_FAILED'

/**
 * A wrong request and a wrong attempt share a reason code, so only the false member tells them
 * apart.
 */
export const MISMATCHES = Object.freeze({
  request: { reasonCode: 'EXECUTION_IDENTITY_MISMATCH', requestMatched: false },
  attempt: { reasonCode: 'EXECUTION_IDENTITY_MISMATCH', attemptMatched: false },
  task: { reasonCode: 'TASK_IDENTITY_MISMATCH', taskMatched: false },
  assets: { reasonCode: 'ORDERED_ASSET_IDENTITY_MISMATCH', orderedAssetsMatched: false },
} satisfies Record<string, FailureFacts>)

/**
 * The facts are copied before the freeze, so each error has an object of its own and the shared
 * table entries are not passed around.
 */
export function runtimeFailure(message: string, errorCode: string, facts: FailureFacts): RuntimeFailure {
  return Object.assign(new Error(message), { errorCode, diagnosticEvent: Object.freeze({ ...facts }) })
}

export const identityFailure = (message: string, of: keyof typeof MISMATCHES): RuntimeFailure =>
  runtimeFailure(message, IDENTITY_MISMATCH, MISMATCHES[of])

export function operationalFailure(
  message: string,
  reasonCode: 'ASSET_MATERIALIZATION_FAILED' | 'ASSET_STAGING_FAILED',
): RuntimeFailure {
  // No match fact is set, since this kind of failure says nothing about whose result it was.
  return runtimeFailure(message, SYNC_FAILED, { reasonCode })
}
