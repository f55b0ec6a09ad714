/*
 * Checks that the stored record of a manual run agrees with itself, and marks it as saved once its
 * sealed result fits. Values arrive as unknown, are cloned and then checked from the outside in:
 * keys, target and submission state, and under the authorised schema also preview, approval and
 * any proof that nothing was submitted. complete cleans the record before it compares the sealed
 * outcome and again after it has advanced the state. The rules object at the end offers all this
 * to the stores, with the steps of the state itself left to the submission modules.
 */
import { clone, exact, fail, id, integer, oneOf, points, sha, utc } from '#shared/models/protocols/run-v2/core.ts'
import { list, plainRecord, text } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type {
  ManualApproval,
  ManualGenerationTarget,
  ManualRecordRules,
  ManualSubmissionRecord,
} from '../results/section-types.ts'
import type { GenerationPendingEntry } from '../results/journal-types.ts'
import { sealedOutcomeDigest } from '../results/sealed-outcome.ts'
import type { RecoveryLease } from '../results/types.ts'
import { hasEndedWithoutResult } from './outcomes.ts'
import { sameJson } from './request.ts'
import * as submissionEvents from './submission-events.ts'
import * as submissionState from './submission-state.ts'
import type { SubmissionState } from './submission-state.ts'
import { assertMaterialized } from './materialized.ts'

// A user-started run as the pending journal keeps it: its node, what the user saw and approved, and its submission state.

export const SCHEMA = 'manual-generation-submission-v1'
export const AUTHORIZED_SCHEMA = 'manual-generation-authorized-submission-v1'
export const APPROVAL_SCHEMA = 'manual-generation-approval-v1'

const RECORD_KEYS = ['schema', 'target', 'createdAt', 'state'] as const
/**
 * These need only be text; the remaining target fields get stricter checks in cleanTarget.
 */
const TARGET_TEXT_KEYS = [
  'storageIdentity',
  'workflowId',
  'workflowFileName',
  'workflowScopeKey',
  'nodeId',
  'inputSignature',
] as const

export interface ManualPreview extends UnknownRecord {
  readonly offerId: string
  /** The page and the grant under which the price was shown. */
  readonly actorDigest: string
  /**
   * May not be lower than the charge limit in the request's budget.
   */
  readonly maxQuotePoints: string
  readonly display: { readonly nodeTitle: string; readonly modelTitle: string }
}

export interface ManualRunApproval extends ManualApproval {
  readonly schema: typeof APPROVAL_SCHEMA
  readonly source: 'manual-action'
  readonly offerId: string
  readonly actorDigest: string
  readonly requestDigest: string
  readonly quoteId: string
  readonly userChargeLimitPoints: string
  /**
   * One approval covers a single create request.
   */
  readonly maxCreateRequests: 1
  readonly sourceFileDigest: string
}

export interface ManualRecord extends ManualSubmissionRecord {
  readonly state: SubmissionState
  readonly preview?: ManualPreview
  readonly approval?: ManualRunApproval | null
}

const invalid = () => fail('MANUAL_RECORD')

export function cleanTarget(value: unknown): ManualGenerationTarget {
  const target = exact(clone(value), [
    ...TARGET_TEXT_KEYS,
    'kind',
    'nodeType',
    'generationAttemptId',
    'executionRequestId',
  ])
  for (const key of TARGET_TEXT_KEYS) text(target[key], {}, () => fail('MANUAL_TARGET'))
  oneOf(target.kind, ['project', 'personal'])
  oneOf(target.nodeType, ['image', 'video', 'audio'])
  id(target.generationAttemptId)
  id(target.executionRequestId, 180)
  return target as ManualGenerationTarget
}

function checkPreview(value: unknown, { prepared }: SubmissionState): void {
  const preview = plainRecord(value, invalid)
  id(preview.offerId, 180)
  sha(preview.actorDigest)
  // The user must have been shown at least what the request may spend. With a budget of 50 points,
  // a shown maximum of 40 is refused and one of 50 passes.
  if (points(preview.maxQuotePoints) < points(prepared.body.budget.maxUserChargePoints)) invalid()
  const { nodeTitle, modelTitle } = asRecord(preview.display)
  for (const title of [nodeTitle, modelTitle]) text(title, { allowEmpty: true }, invalid)
}

/** An approval names the very offer, request and quote of its record, and was given while that quote held. */
export function cleanApproval(value: unknown, { preview, state }: ManualRecord): ManualRunApproval {
  const terms = state.quote?.quote
  // Without a preview or a quote there is nothing that an approval could name.
  if (!preview || !terms) return fail('MANUAL_APPROVAL')
  const approval = asRecord(clone(value))
  // Builds the one approval that would fit this record and compares the whole of it. Only
  // sourceFileDigest and at are taken from the approval itself; every other field comes from the
  // preview, the state or a constant.
  const expected: ManualRunApproval = {
    schema: APPROVAL_SCHEMA,
    source: 'manual-action',
    offerId: preview.offerId,
    actorDigest: preview.actorDigest,
    requestDigest: state.prepared.requestDigest,
    quoteId: terms.id,
    quoteDigest: terms.quoteDigest,
    userChargeLimitPoints: terms.userChargeLimitPoints,
    maxCreateRequests: 1,
    sourceFileDigest: sha(approval.sourceFileDigest),
    at: integer(approval.at),
  }
  // The time of approval is compared with the quote's expiry, not with the clock. An approval
  // given in time therefore still holds when its record is read long afterwards, while one given
  // at the very moment of expiry is too late.
  return sameJson(approval, expected) && expected.at < utc(terms.expiresAt)
    ? Object.freeze(expected)
    : fail('MANUAL_APPROVAL')
}

function checkAuthorization(record: ManualRecord): void {
  const { preview, approval, notSubmitted, state } = record
  checkPreview(preview, state)
  // Null stands for a run that is not yet approved, and the state must then hold null as well.
  // Approval and state can thus only change together; a record in which just one of them has moved
  // is refused.
  const approvedDigest = approval === null ? null : cleanApproval(approval, record).quoteDigest
  if (approvedDigest !== state.approvedQuoteDigest) fail('MANUAL_APPROVAL')
  if (notSubmitted === undefined) return
  const proof = exact(notSubmitted, ['reason', 'evidenceDigest', 'at'])
  id(proof.reason)
  sha(proof.evidenceDigest)
  integer(proof.at)
  // An acknowledged task contradicts a proof that nothing was submitted, so a record may not hold
  // both.
  if (state.ack) fail('MANUAL_SETTLEMENT')
}

export function clean(value: unknown): ManualRecord {
  const copy = clone(value)
  // The schema decides which keys are allowed. Preview and approval belong to the authorised form,
  // where approval may be null but not absent, and they are refused in the plain one.
  const isAuthorized = oneOf(asRecord(copy).schema, [SCHEMA, AUTHORIZED_SCHEMA]) === AUTHORIZED_SCHEMA
  const record = (
    isAuthorized ? exact(copy, [...RECORD_KEYS, 'preview', 'approval'], ['notSubmitted']) : exact(copy, RECORD_KEYS)
  ) as ManualRecord
  integer(record.createdAt)
  // The attempt id doubles as the client run id of the prepared request. This ties the node to its
  // request, so a state taken from another attempt is refused.
  if (cleanTarget(record.target).generationAttemptId !== submissionState.clean(record.state).prepared.body.clientRunId)
    invalid()
  if (isAuthorized) checkAuthorization(record)
  return record
}

export function cleanList(value: unknown): readonly ManualRecord[] {
  const records = list(value, {}, clean, invalid)
  // One attempt may have only one record. A duplicate refuses the whole list, because choosing
  // between two states of the same run would be a guess.
  const attempts = new Set(records.map(({ target }) => target.generationAttemptId))
  return attempts.size === records.length ? records : fail('MANUAL_ATTEMPT_EXISTS')
}

/**
 * Workflow id and file name are compared apart from the other keys, since the lease nests them and
 * names the file differently. The task must be the one that the state has acknowledged.
 */
function isLeaseOf(lease: RecoveryLease, { target, state }: ManualRecord): boolean {
  const keys = [
    'kind',
    'storageIdentity',
    'nodeId',
    'nodeType',
    'inputSignature',
    'workflowScopeKey',
    'generationAttemptId',
  ] as const
  return (
    keys.every((key) => lease[key] === target[key]) &&
    lease.workflowIdentity.workflowId === target.workflowId &&
    lease.workflowIdentity.fileName === target.workflowFileName &&
    lease.taskId === state.ack?.taskId
  )
}

/** Only the sealed, verified outcome makes a run count as saved; a success shown in the page never does. */
export function complete(value: unknown, { phase, recoveryEnvelope: envelope }: GenerationPendingEntry): ManualRecord {
  const record = clean(value)
  const { schema, target, approval, notSubmitted, state } = record
  // A record of the plain schema comes back cleaned but otherwise as it was, without a look at the
  // entry.
  if (schema !== AUTHORIZED_SCHEMA) return record
  if (phase !== 'sealed-recoverable' || !envelope?.lease || !approval || notSubmitted) return fail('MANUAL_COMPLETION')
  const { lease, normalizedOutcome: outcome, outcomeDigest } = envelope
  // The digest is worked out again from the lease and outcome at hand, so a change to either after
  // sealing is refused.
  if (!isLeaseOf(lease, record) || outcomeDigest !== sealedOutcomeDigest(lease, outcome)) fail('MANUAL_COMPLETION')
  assertMaterialized(target, { ...outcome, assets: outcome.assets.map(({ asset }) => asset) }, state)
  // Completing twice is harmless: the same digest returns the record as it stands. A different
  // digest means a second result for the same run and is refused.
  if (state.savedOutcomeDigest !== null)
    return state.savedOutcomeDigest === outcomeDigest ? record : fail('MANUAL_COMPLETION')
  // The guard lets everything pass because the checks above have already been made. The advanced
  // record is cleaned once more, so a state that does not fit it is never returned.
  return clean({
    ...record,
    state: submissionEvents.advance(state, { type: 'saved', outcomeDigest }, { now: Date.now(), guard: () => true }),
  })
}

export const MANUAL_RECORD_RULES = Object.freeze<ManualRecordRules>({
  SCHEMA,
  AUTHORIZED_SCHEMA,
  clean,
  cleanList,
  cleanTarget,
  cleanApproval,
  initial: submissionState.initial,
  // Turns the positional arguments of the rules into the options that the submission module takes.
  advance: (state, event, now, guard) => submissionEvents.advance(state, event, { now, guard }),
  complete,
  // Recovery counts even where the dispatched flag is not set.
  isDispatchedOrInRecovery: ({ dispatched, recovery }: SubmissionState) => dispatched || recovery !== null,
  isResolved: (state: SubmissionState) => state.savedOutcomeDigest !== null || hasEndedWithoutResult(state),
})
