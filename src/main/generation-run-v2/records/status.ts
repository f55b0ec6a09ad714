/*
 * Decides whether a status reported for a run can be believed, and whether it may follow the
 * status held before. check first revalidates the request, handle and accepted quote, then tests
 * the status for identity, times, request counts, billing and result, with STATE_RULES saying
 * which counts and billing states fit each run state. assertStatusAdvance puts both the held and
 * the new status through that check before it compares them, so the comparison can rely on
 * well-formed values. runtimeStatus takes its progress stage from the same table.
 */
import type { MediaKind } from '../../../shared/canvas/types.ts'
import type { Retention } from '../../../shared/generation/run-terms.ts'
import {
  clone,
  exact,
  fail,
  integer,
  oneOf,
  points,
  type RunState,
  terminal,
  utc,
} from '../../../shared/generation/run-v2/core.ts'
import {
  type GenerationRunQuote,
  type GenerationRunStatus,
  type GenerationTaskHandle,
  type OverviewProtocol,
  QUOTED_BILLING_KEYS,
  type QuoteTerms,
  type RunBilling,
  type RunRequests,
} from '../../../shared/generation/run-v2/replies.ts'
import { HEX64_PATTERN, matches } from '../../../shared/records.ts'
import {
  ACK_KEYS,
  ackFields,
  assertPrepared,
  cleanAcceptedQuote,
  cleanHandle,
  type PreparedRequest,
  profileOf,
  sameJson,
} from './request.ts'

const STATUS_KEYS = [
  ...ACK_KEYS,
  'revision',
  'observedAt',
  'stopRequested',
  'completedAt',
  'requests',
  'billing',
  'resultReady',
  'resultDigest',
  'resultExpiresAt',
  'statusExpiresAt',
] as const
const REQUEST_KEYS = ['createLimit', 'createClaims', 'createResponses', 'createUncertain', 'pollLimit', 'pollClaims']
const BILLING_KEYS = [
  ...QUOTED_BILLING_KEYS,
  'maxUserChargePoints',
  'reservedPoints',
  'chargedPoints',
  'releasedPoints',
  'heldPoints',
  'state',
]
/**
 * Fixed once a run is terminal. Billing is compared separately because it may still settle, and
 * observedAt and resultReady are left out because they move with the time of reading.
 */
const FINAL_KEYS = ['state', 'completedAt', 'resultDigest', 'resultExpiresAt', 'statusExpiresAt'] as const

/** Under the independent rule a terminal run's status and result may expire before their full retention. */
type TimeRule = 'strict' | 'independent'

const TIME_RULES: Readonly<Record<OverviewProtocol, TimeRule>> = {
  'generation-overview-v2': 'strict',
  'generation-overview-v3': 'independent',
  'generation-overview-v4': 'independent',
}

export type ProgressStage = 'queued' | 'dispatching' | 'processing' | 'materializing' | 'reconciling'

/**
 * What a run state demands of the rest of its status; a null stage means there is no progress to
 * show.
 */
interface StateRule {
  readonly requests: (requests: RunRequests) => boolean
  readonly billing: readonly RunBilling['state'][]
  readonly stage: ProgressStage | null
}

/**
 * The single create got its response and nothing about it is in doubt; checkRequests also demands
 * this before any poll may be counted.
 */
const isAnswered = ({ createResponses, createUncertain }: RunRequests) => createResponses === 1 && createUncertain === 0

/**
 * Keyed by RunState, so a state added to that type does not compile until it has a rule here.
 * These tests look at a few counts each and rely on checkRequests for the ranges.
 */
const STATE_RULES: Readonly<Record<RunState, StateRule>> = {
  queued: { requests: ({ createClaims }) => createClaims === 0, billing: ['reserved'], stage: 'queued' },
  dispatching: {
    requests: ({ createClaims, pollClaims }) => createClaims === 1 && pollClaims === 0,
    billing: ['reserved'],
    stage: 'dispatching',
  },
  running: { requests: isAnswered, billing: ['reserved'], stage: 'processing' },
  delivering: { requests: isAnswered, billing: ['reserved'], stage: 'materializing' },
  review_required: {
    // Either an answered create or an uncertain one can lead here, and the reservation stays held
    // meanwhile.
    requests: ({ createResponses, createUncertain }) => createResponses === 1 || createUncertain === 1,
    billing: ['review_required'],
    stage: 'reconciling',
  },
  succeeded: { requests: isAnswered, billing: ['captured', 'review_required'], stage: 'materializing' },
  failed: { requests: ({ createUncertain }) => createUncertain === 0, billing: ['released'], stage: null },
  canceled: {
    // Claims are not looked at: a create that was claimed but has neither a response nor an
    // uncertain outcome still fits a canceled run.
    requests: ({ createResponses, createUncertain }) => createResponses === 0 && createUncertain === 0,
    billing: ['released'],
    stage: null,
  },
}

/** What every status of a task is held against. */
export type KnownTask = readonly [prepared: PreparedRequest, quote: GenerationRunQuote, handle: GenerationTaskHandle]

const within = (value: number, min: number, max: number) => value >= min && value <= max

/**
 * Worked example in seconds, with status retention 100, result retention 60, creation at 0 and
 * completion at 30. The strict rule wants the status to end at exactly 130 and the result at
 * exactly 90. The independent rule takes a status end from 100 to 130 and a result end from 30 to
 * 90. Under both, observation lies at 30 or later and before the status end.
 */
function timesAgree(status: GenerationRunStatus, retention: Retention, rule: TimeRule): boolean {
  const created = utc(status.createdAt)
  const observed = utc(status.observedAt)
  const statusEnd = utc(status.statusExpiresAt)
  const statusMs = retention.statusSeconds * 1000
  const resultMs = retention.resultSeconds * 1000
  if (created > observed || observed >= statusEnd) return false
  // Before completion the status lifetime counts from creation; a terminal run measures it from
  // completedAt below.
  if (!terminal(status.state)) return status.completedAt === null && statusEnd === created + statusMs

  const completed = utc(status.completedAt)
  const resultEnd = utc(status.resultExpiresAt)
  // Both ends are inclusive, so a run may complete at the moment it was created or observed. A
  // result may not outlive the status that describes it.
  if (!within(completed, created, observed) || resultEnd > statusEnd) return false
  return rule === 'strict'
    ? completed - created < statusMs && statusEnd === completed + statusMs && resultEnd === completed + resultMs
    : within(statusEnd, created + statusMs, completed + statusMs) && within(resultEnd, completed, completed + resultMs)
}

function checkRequests(requests: RunRequests, terms: QuoteTerms): void {
  exact(requests, REQUEST_KEYS)
  if (requests.createLimit !== 1 || requests.pollLimit !== terms.maxPollRequests) fail('REQUESTS')
  // The claim count is the upper bound for the next two: with no claim, neither a response nor an
  // uncertain create can be reported.
  const claims = integer(requests.createClaims, 0, 1)
  integer(requests.createResponses, 0, claims)
  integer(requests.createUncertain, 0, claims)
  if (integer(requests.pollClaims, 0, requests.pollLimit) > 0 && !isAnswered(requests)) fail('REQUESTS')
}

/**
 * The reservation equals the quote's user limit and has to be fully accounted for. With 100
 * reserved, a released run shows 0 charged and 100 released; an open one shows a null charge and
 * 100 held; a captured upper-bound quote may show 70 charged and 30 released. A captured exact
 * quote must charge its exact amount.
 */
function billingAgrees(billing: RunBilling, terms: QuoteTerms, { body }: PreparedRequest): boolean {
  exact(billing, BILLING_KEYS)
  const state = oneOf(billing.state, ['reserved', 'review_required', 'captured', 'released'])
  const reserved = points(billing.reservedPoints)
  const released = points(billing.releasedPoints)
  const held = points(billing.heldPoints)
  const isAsApproved =
    QUOTED_BILLING_KEYS.every((key) => billing[key] === terms[key]) &&
    billing.maxUserChargePoints === body.budget.maxUserChargePoints &&
    reserved === points(terms.userChargeLimitPoints)
  if (!isAsApproved) return false
  if (state === 'released') return billing.chargedPoints === '0' && released === reserved && held === 0n
  // Reserved and review_required share this line: a null charge means that no amount is settled,
  // which differs from the '0' of a release.
  if (state !== 'captured') return billing.chargedPoints === null && released === 0n && held === reserved
  const charged = points(billing.chargedPoints)
  const isQuotedCharge = terms.quoteKind !== 'exact' || charged === points(terms.exactUserChargePoints)
  return charged + released === reserved && held === 0n && isQuotedCharge
}

function resultAgrees({ state, resultDigest, resultReady, observedAt, resultExpiresAt }: GenerationRunStatus): boolean {
  if (state !== 'succeeded') return resultDigest === null && !resultReady
  // The comparison with < binds tighter than ===, so resultReady must equal the answer to
  // "observed before expiry". At the very moment of expiry it has to be false.
  return matches(resultDigest, HEX64_PATTERN) && resultReady === utc(observedAt) < utc(resultExpiresAt)
}

function check(value: unknown, [request, quote, givenHandle]: KnownTask, timeRule: TimeRule): GenerationRunStatus {
  const prepared = assertPrepared(request)
  const handle = cleanHandle(givenHandle)
  // The quote may have expired since the task was created, so it is checked as accepted terms and
  // not against the current time.
  const terms = cleanAcceptedQuote(quote, prepared).quote
  const status = exact(clone(value), STATUS_KEYS) as GenerationRunStatus
  // This also proves that state is a known one, which the terminal test and the STATE_RULES lookup
  // below depend on.
  ackFields(status, prepared)
  integer(status.revision, 1)
  const isOfTask = (['taskId', 'clientRunId', 'outputKind'] as const).every((key) => status[key] === handle[key])
  if (!isOfTask || typeof status.stopRequested !== 'boolean' || typeof status.resultReady !== 'boolean')
    fail('IDENTITY')
  if (!timesAgree(status, profileOf(prepared).retention, timeRule)) fail('STATUS_TIME')
  if (!terminal(status.state) && (status.resultExpiresAt !== null || !resultAgrees(status))) fail('STATUS')
  checkRequests(status.requests, terms)
  if (!billingAgrees(status.billing, terms, prepared)) fail('BILLING')
  const rule = STATE_RULES[status.state]
  if (!resultAgrees(status) || !rule.billing.includes(status.billing.state)) fail('STATUS')
  return rule.requests(status.requests) ? status : fail('REQUESTS')
}

export const cleanStatus = (value: unknown, ...task: KnownTask): GenerationRunStatus => check(value, task, 'strict')

/**
 * Looks for an own key, so an inherited name such as 'toString' fails with CONTRACT and cannot
 * pick a time rule.
 */
export function cleanObservationStatus(
  value: unknown,
  ...[prepared, quote, handle, protocol]: [...KnownTask, protocol: OverviewProtocol]
): GenerationRunStatus {
  return check(
    value,
    [prepared, quote, handle],
    Object.hasOwn(TIME_RULES, protocol) ? TIME_RULES[protocol] : fail('CONTRACT'),
  )
}

/**
 * An equal revision is not a step back; assertStatusAdvance then compares the contents.
 * createUncertain is missing from counts because it may fall from 1 to 0 once the create is
 * settled, but after running, delivering or succeeded it must stay 0.
 */
function movesBack(previous: GenerationRunStatus, next: GenerationRunStatus): boolean {
  const counts = ['createClaims', 'createResponses', 'pollClaims'] as const
  return (
    next.revision < previous.revision ||
    next.createdAt !== previous.createdAt ||
    (previous.stopRequested && !next.stopRequested) ||
    counts.some((count) => next.requests[count] < previous.requests[count]) ||
    (['running', 'delivering', 'succeeded'].includes(previous.state) && next.requests.createUncertain !== 0)
  )
}

/** A read may cross the result's expiry without a new revision. */
const ofRevision = ({ observedAt: _observedAt, resultReady: _resultReady, ...rest }: GenerationRunStatus) => rest

/**
 * A side left out is read as v2, hence under the strict rule. The two are separate because the
 * held status may have come through another protocol than the new one.
 */
export interface AdvanceProtocols {
  readonly previous?: OverviewProtocol
  readonly next?: OverviewProtocol
}

export function assertStatusAdvance(
  held: GenerationRunStatus | null | undefined,
  value: unknown,
  ...[prepared, quote, handle, protocols = {}]: [...KnownTask, protocols?: AdvanceProtocols]
): GenerationRunStatus {
  const checked = (status: unknown, protocol: OverviewProtocol = 'generation-overview-v2') =>
    cleanObservationStatus(status, prepared, quote, handle, protocol)
  const previous = held && checked(held, protocols.previous)
  const next = checked(value, protocols.next)
  // With nothing held there is no order to keep, and a status that passed its own check is
  // accepted at any revision.
  if (!previous) return next
  if (movesBack(previous, next)) fail('STATUS_REGRESSION')
  if (terminal(previous.state)) {
    if (FINAL_KEYS.some((key) => next[key] !== previous[key])) fail('TERMINAL_CHANGED')
    // Billing under review is the one part of a finished run that may still change. For a
    // succeeded run the state table then allows captured or a further review, not a release.
    if (previous.billing.state !== 'review_required' && !sameJson(previous.billing, next.billing))
      fail('BILLING_CHANGED')
  }
  // One revision stands for one content: apart from the two fields that ofRevision drops, a change
  // without a higher revision is refused.
  if (next.revision === previous.revision && !sameJson(ofRevision(previous), ofRevision(next))) fail('STATUS_REVISION')
  return next
}

export interface RunProgress {
  readonly nodeId: string
  readonly kind: MediaKind
  readonly taskId: string
  readonly stage: ProgressStage
}

/** The progress message of the running node; none for a run that ended without a result. */
export function runtimeStatus(
  { state, taskId }: Pick<GenerationRunStatus, 'state' | 'taskId'>,
  { nodeId, nodeType }: { readonly nodeId: string; readonly nodeType: MediaKind },
): RunProgress | null {
  const { stage } = STATE_RULES[state]
  // A null stage falls through as the null result. A succeeded run still reports 'materializing'.
  return stage && Object.freeze({ nodeId, kind: nodeType, taskId, stage })
}
