/*
 * Accepts the status of an image run only if it agrees with the request, the approved quote and
 * the task handle. Those three are validated first, then the record's identity, times, counts and
 * billing. The last step compares these parts with the reported state and relies on the earlier
 * checks having passed.
 */
import { nullable } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { BILLING_STATES, checkRequests, PROGRESS_KEYS, type RunProgressRecord, STATE_RULES } from '../run-checks.ts'
import { terminal } from '../value-rules.ts'
import { fail, type ImageCore } from './core.ts'
import {
  ACK_KEYS,
  ackFields,
  cleanHandle,
  cleanQuote,
  type ImageQuoteTerms,
  type ImageRunAck,
  type ImageRunHandle,
  type ImageRunQuote,
  QUOTED_BILLING_KEYS,
} from './replies.ts'
import { assertPrepared, type PreparedImageRun } from './request.ts'

export interface ImageRunStatus extends ImageRunAck, Omit<RunProgressRecord, 'observedAt' | 'billing'> {
  readonly billing: Pick<ImageQuoteTerms, (typeof QUOTED_BILLING_KEYS)[number]> & {
    readonly maxUserChargePoints: string
    readonly state: (typeof BILLING_STATES)[number]
  }
}

/**
 * The status is kept for a fixed time from completion, or from creation while the run is open.
 * With 60 seconds and creation at second 0, an open run's status ends at 60, and one completed at
 * 30 ends at 90. Completion at second 60 or later is refused, since the open status would have
 * ended by then.
 */
function checkTimes({ utc }: ImageCore, status: ImageRunStatus, statusSeconds: number): void {
  const [created, statusEnd] = [utc(status.createdAt), utc(status.statusExpiresAt)]
  if (statusEnd < created) fail('STATUS')
  const kept = statusSeconds * 1000
  const keptFrom = nullable(status.completedAt, utc) ?? created
  if (!Number.isSafeInteger(kept) || statusEnd !== keptFrom + kept || keptFrom >= created + kept)
    fail('STATUS_RETENTION')
  // A missing result expiry counts as the status end and so passes; a given one may not outlive
  // the status.
  if (keptFrom < created || (nullable(status.resultExpiresAt, utc) ?? statusEnd) > statusEnd) fail('STATUS')
}

function checkBilling(
  { exact }: ImageCore,
  { billing }: ImageRunStatus,
  terms: ImageQuoteTerms,
  { body }: PreparedImageRun,
): void {
  exact(billing, [...QUOTED_BILLING_KEYS, 'maxUserChargePoints', 'state'])
  const isAsApproved =
    QUOTED_BILLING_KEYS.every((key) => billing[key] === terms[key]) &&
    billing.maxUserChargePoints === body.budget.maxUserChargePoints
  // The amounts repeat what was approved; the state is merely a known one here, and fitsItsState
  // decides whether it suits the run.
  if (!isAsApproved || !isOneOf(billing.state, BILLING_STATES)) fail('BILLING')
}

/** Unlike the other protocols: a review needs only its claim, and a success is always captured. */
function fitsItsState({ utc }: ImageCore, status: ImageRunStatus): boolean {
  const { state, requests, completedAt, resultExpiresAt, resultDigest } = status
  const rule = STATE_RULES[state]
  const countsFit = state === 'review_required' ? requests.createClaims === 1 : rule.requests(requests)
  // A poll needs the task that a create response names, so polls without a response are refused.
  const pollsFit = requests.pollClaims === 0 || requests.createResponses === 1
  const timesFit = terminal(state)
    ? completedAt !== null && resultExpiresAt !== null && utc(completedAt) < utc(resultExpiresAt)
    : completedAt === null && resultExpiresAt === null
  // A success needs its digest but may report resultReady as false; other states may have neither
  // a digest nor a ready result.
  const resultFits = state === 'succeeded' ? resultDigest !== null : resultDigest === null && !status.resultReady
  // Only the first billing state of the shared rule counts, which for a success is captured.
  // Reordering that list would change this check.
  return countsFit && pollsFit && timesFit && resultFits && status.billing.state === rule.billing[0]
}

export function cleanStatus(
  core: ImageCore,
  value: unknown,
  request: PreparedImageRun,
  quote: ImageRunQuote,
  givenHandle: ImageRunHandle,
  { now = Date.now() } = {},
): ImageRunStatus {
  const prepared = assertPrepared(core, request)
  const handle = cleanHandle(core, givenHandle)
  // An expired quote still vouches for the terms of the task that it created.
  const terms = cleanQuote(core, quote, prepared, core.utc(quote?.quote?.expiresAt) - 1).quote
  const record = core.exact(core.clone(value), [...ACK_KEYS, ...PROGRESS_KEYS])
  ackFields(core, record, prepared)
  // The client's run id was already compared with the request, but the task id is known only from
  // the handle.
  const isOfTask = record.taskId === handle.taskId && record.clientRunId === handle.clientRunId
  if (!isOfTask || typeof record.stopRequested !== 'boolean' || typeof record.resultReady !== 'boolean')
    fail('IDENTITY')
  core.integer(now)
  core.integer(record.revision, 1)
  const status = record as ImageRunStatus
  checkTimes(core, status, prepared.selection.capability.retention.statusSeconds)
  nullable(status.resultDigest, core.sha)
  // Has to run before fitsItsState, whose rules assume that the counts are within their limits.
  checkRequests(core, status.requests, terms.maxPollRequests, 'LIMIT')
  checkBilling(core, status, terms, prepared)
  return fitsItsState(core, status) ? status : fail('STATUS')
}
