/*
 * Ties a user's approval to one admitted model turn at one maximum price, and checks that tie
 * again before the turn counts as approved. An approval moves through events: an offer is
 * recorded, then decided, or marked for refresh once it has expired, after which only an offer for
 * a different admission can follow. The state lives in the turn's approval field, and
 * applyApproval returns a new turn without altering the old one. Nothing in an offer is taken on
 * its word, since matches rebuilds it from the session and the request whenever it is used.
 */
import {
  clean as cleanConfirmation,
  type ModelTurnConfirmation,
  SCHEMA,
  summary,
} from '#shared/assistant/formats/model-turn-confirmation.ts'
import type { TurnAdmission, TurnAdmissionGrant } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord } from '#shared/kit/records.ts'
import type { HarnessModelSession, HarnessModelTurnRequest, ModelSessionEvent, SessionTurn } from '../model/types.ts'
import { harnessRegistryPolicy, harnessUsesExecutionModes } from '../registry/revisions.ts'
import type { AssistantRun } from '../runs/types.ts'
import { planAuthorization } from './execution-policy.ts'
import type { ModelTurnApprovalOffer } from './types.ts'

// Where the user wants to see each charge, a turn that may cost anything waits until he has approved exactly the price
// at which the service admitted it.

const DOMAIN = 'assistant-model-turn-approval-v1'
const LIFETIME_MS = 600_000

function fail(): never {
  throw codedError('HARNESS_MODEL_APPROVAL_UNCONFIRMED')
}
const demand = (holds: unknown): void => (holds ? undefined : fail())

/** Whether runs of this revision let the user approve each turn that costs something. */
export const approvesCharges = (revision: string | undefined): boolean =>
  revision !== undefined &&
  harnessUsesExecutionModes(revision) &&
  harnessRegistryPolicy(revision).confirmModelCharges === true

export const enabled = (session: Pick<HarnessModelSession, 'budgetOffer'> | undefined): boolean =>
  approvesCharges(session?.budgetOffer?.registryRevision)

export const admissionDigest = (admission: TurnAdmission): string =>
  digest('assistant-model-turn-admission-v1', admission)

/**
 * A turn not yet admitted, or admitted without a grant, has no price to approve, so this throws
 * and gives no default.
 */
const grantOf = ({ admission }: SessionTurn): TurnAdmissionGrant => admission?.turnAdmission ?? fail()

/** Once a charge was offered, its turn stays under approval. */
export function required(session: HarnessModelSession, turn: SessionTurn | undefined): boolean {
  // Only a revision without charge approval gets a plain false. Past this line a missing policy,
  // turn or task protocol throws, so incomplete state cannot pass for "no approval needed".
  if (!enabled(session)) return false
  const policy = session.budgetOffer?.executionPolicy
  const isWallet = session.authorization?.capability.taskProtocol !== undefined
  if (!isWallet || !policy || !turn) return fail()
  const { quote } = grantOf(turn)
  // An existing approval is looked at before the price, so a turn offered at 2 points and admitted
  // again at 0 still needs its approval.
  return turn.approval !== undefined || planAuthorization(policy, 'model', quote.maxTurnChargePoints) === 'user'
}

/**
 * Depends only on its arguments and reads no clock. That lets matches call it again later and
 * expect the identical offer.
 */
export function offerFor(
  session: HarnessModelSession,
  request: HarnessModelTurnRequest,
  createdAt: number,
): ModelTurnApprovalOffer {
  const { authorization, budgetOffer, ack } = session
  const policy = budgetOffer?.executionPolicy
  const turn = session.turns[request.localTurnId]
  if (!enabled(session) || !authorization || !policy || !ack || !turn) return fail()
  const { id, expiresAt, quote } = grantOf(turn)
  // The offer ends at the earliest of the grant's expiry, the task's expiry and createdAt plus ten
  // minutes. Created at 1,000 with a task that ends at 400,000, it expires at 400,000 and not at
  // 601,000. An unreadable date gives NaN, which Math.min passes on and no time check accepts.
  const facts = {
    runDigest: request.runDigest,
    goalRevision: request.goalRevision,
    accountDigest: authorization.accountDigest,
    policyDigest: policy.policyDigest,
    localTurnId: request.localTurnId,
    taskId: ack.taskId,
    clientTurnId: request.input.clientTurnId,
    requestDigest: request.requestDigest,
    capabilityRevision: request.capability.revision,
    admissionDigest: admissionDigest(turn.admission!),
    admissionId: id,
    maxChargePoints: quote.maxTurnChargePoints,
    turnIndex: request.input.turnIndex,
    createdAt,
    expiresAt: Math.min(Date.parse(expiresAt), Date.parse(ack.expiresAt), createdAt + LIFETIME_MS),
  }
  // The id is derived from the facts, so the same facts give the same id, and a new price or
  // admission gives another.
  return Object.freeze({ ...facts, confirmationId: `model-turn-${digest(DOMAIN, facts).slice(0, 48)}` })
}

/** Names the whole offer in the run's events. */
export const offerDigest = (offer: ModelTurnApprovalOffer): string => digest(DOMAIN, offer)

/** What the user sees of it. */
export function publicOffer(offer: ModelTurnApprovalOffer): ModelTurnConfirmation {
  // Only these fields and the summary leave the record. The account, policy, request and admission
  // digests stay behind.
  const { confirmationId, goalRevision, maxChargePoints, turnIndex, createdAt, expiresAt } = offer
  const shown = { confirmationId, goalRevision, maxChargePoints, turnIndex, createdAt, expiresAt }
  return cleanConfirmation({ schema: SCHEMA, ...shown, summary: summary(offer) })
}

/** Any change of the admission, the policy, the account, the task or the request since makes the offer void. */
export function matches(
  session: HarnessModelSession,
  request: HarnessModelTurnRequest,
  offer: ModelTurnApprovalOffer,
): void {
  // The offer's own createdAt goes into the rebuild, because it is the one fact that session and
  // request do not hold. Callers must therefore check the time themselves.
  demand(canonicalJson(offer) === canonicalJson(offerFor(session, request, offer.createdAt)))
  // Called for the checks of cleanConfirmation: an offer that cannot be shown to the user does not
  // match either. The result is dropped.
  publicOffer(offer)
}

export function assertApproved(
  session: HarnessModelSession,
  turn: SessionTurn,
  request: HarnessModelTurnRequest,
  now: number,
): void {
  if (!required(session, turn)) return
  // From here on approval is required, so a turn that has none fails.
  const { offer, decision, refreshRequested } = turn.approval ?? fail()
  matches(session, request, offer)
  demand(decision?.decision === 'approve' && decision.source === 'user' && !refreshRequested)
  // Approval in time is not enough: the offer must still be running when this is called. The end
  // is exclusive, so at expiresAt itself it has lapsed.
  demand(now >= offer.createdAt && now < offer.expiresAt)
}

export interface ApprovalContext {
  readonly session: HarnessModelSession
  readonly request: HarnessModelTurnRequest
  readonly run: Pick<AssistantRun, 'goal'>
  readonly assertActive: () => void
  readonly now: number
}

type ApprovalEventType = 'turn-approval-offered' | 'turn-approval-refresh-requested' | 'turn-approval-decided'
export type ApprovalEvent = ModelSessionEvent<ApprovalEventType>

function offered(
  turn: SessionTurn,
  event: ModelSessionEvent<'turn-approval-offered'>,
  { session, request, now }: ApprovalContext,
): SessionTurn['approval'] {
  const { offer } = exactRecord(event, ['type', 'localTurnId', 'offer'], fail) as typeof event
  // A second offer for the same admission is refused, which keeps a decision from being wiped by
  // offering again. A new admission gives another digest, and its offer replaces the old one
  // together with its decision and refresh mark.
  const isNew = turn.approval?.offer.admissionDigest !== admissionDigest(turn.admission!)
  demand(required(session, turn) && isNew && Number.isSafeInteger(offer.createdAt))
  demand(offer.createdAt <= now && now < offer.expiresAt)
  matches(session, request, offer)
  return { offer, decision: null }
}

/** The turn after an event of its approval. */
export function applyApproval(turn: SessionTurn, event: ApprovalEvent, context: ApprovalContext): SessionTurn {
  const { session, request, run, assertActive, now } = context
  assertActive()
  // Once a turn is dispatched or rejected, its approval can no longer change.
  const isOpen = !turn.dispatched && !turn.rejection && !turn.billingPolicyRejection && turn.admission !== undefined
  demand(enabled(session) && isOpen && request.goalRevision === run.goal.revision)
  // An offer is handled before the lines below, which need an approval to exist already.
  if (event.type === 'turn-approval-offered') return { ...turn, approval: offered(turn, event, context) }

  const { offer, decision, refreshRequested } = turn.approval ?? fail()
  // The event must name the current offer, so a late answer to a replaced one fails. After a
  // refresh request, neither a decision nor a second request is taken.
  demand(offer.confirmationId === event.confirmationId && !refreshRequested)
  matches(session, request, offer)
  if (event.type === 'turn-approval-refresh-requested') {
    exactRecord(event, ['type', 'localTurnId', 'confirmationId'], fail)
    // A refresh needs an expired offer that the user has not rejected; one that is undecided or
    // was approved before it expired qualifies.
    demand(now >= offer.expiresAt && decision?.decision !== 'reject')
    return { ...turn, approval: { offer, decision, refreshRequested: true } }
  }
  exactRecord(event, ['type', 'localTurnId', 'confirmationId', 'decision', 'source'], fail)
  const { confirmationId, source } = event
  // A rejection is accepted even after expiry, an approval is not. For an offer running from 0 to
  // 600,000, at 700,000 "reject" is recorded and "approve" fails.
  const isInTime = now >= offer.createdAt && (event.decision === 'reject' || now < offer.expiresAt)
  // The first decision is final for its offer, and only the user can make it: a source of
  // "task-mode" is refused here.
  demand(!decision && source === 'user' && ['approve', 'reject'].includes(event.decision) && isInTime)
  return {
    ...turn,
    approval: { offer, decision: { confirmationId, decision: event.decision, source, decidedAt: now } },
  }
}
