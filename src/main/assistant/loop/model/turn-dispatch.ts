/*
 * Carries a saved turn request forward to an answer for the kernel. `advance` returns what is
 * already known of a completed, refused or dispatched turn; otherwise it checks the task's
 * funding, has the turn measured and priced, passes the approval gate and starts it. Each step is
 * written to the session, and refusals are read back from there, so calling again continues from
 * the records. A turn marked as dispatched is followed and not started a second time.
 */
import type { TurnAdmission } from '#shared/assistant/model/wire-records.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { JsonAnswer } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { HarnessModelResponse, ModelRequest, NotStartedReason } from '../../records/model/port.ts'
import type {
  HarnessModelSession,
  HarnessModelTurnRequest,
  ModelTurnRecord,
  SessionTurn,
  TurnRejection,
} from '../../records/model/types.ts'
import { BILLING_CODE, matchBillingRefusal, refusalResponse } from '../../records/policy/billing-refusal.ts'
import { enabled } from '../../records/policy/turn-approval.ts'
import { harnessUsesPreflightRecovery } from '../../records/registry/revisions.ts'
import type { FollowTurn } from './follow.ts'
import { assertOfService, refuseAnswer } from './model-service.ts'
import type { PortContext } from './port-context.ts'
import { failPort } from './port-state.ts'
import type { ModelPortReadback } from './readback.ts'
import type { ModelTurnApprovalOwner } from './turn-approval-owner.ts'

/**
 * Used when the HTTP client names no timeout of its own; 30 seconds.
 */
const CONTROL_TIMEOUT_MS = 30_000
/**
 * Failures that leave open whether the service answered, as opposed to a refusal it sent.
 */
const UNANSWERED = ['MODEL_TURN_HTTP_UNCONFIRMED', 'MODEL_TURN_HTTP_TRUNCATED'] as const

type Turn = Pick<ModelRequest, 'turnId' | 'signal'>

/** Takes a saved request to its turn's outcome: price, approval, start, answer. */
export type AdvanceTurn = (
  turn: Turn,
  saved: ModelTurnRecord,
  /** As it was just now, with how the task is paid; read when absent. */
  funded?: HarnessModelSession,
) => Promise<HarnessModelResponse>

/**
 * The order decides when several signs are present. An empty wallet comes first, whether the
 * admission or the error reports it, and a funding block outranks a `funding_rejected` decision.
 * Whatever fits none of the cases is `preflight-rejected`.
 */
function reasonOf({ admission, error, fundingBlocked }: TurnRejection): NotStartedReason {
  const decision = admission && 'decision' in admission ? admission.decision : undefined
  if (decision === 'wallet_rejected' || error?.code === 'MODEL_WALLET_INSUFFICIENT') return 'wallet-insufficient'
  if (error?.code === 'MODEL_WALLET_UNAVAILABLE') return 'wallet-unavailable'
  if (fundingBlocked) return 'funding-review-required'
  return decision === 'funding_rejected' ? 'funding-insufficient' : 'preflight-rejected'
}

/** What the kernel hears of a turn that the service refused before it started; null for every other turn. */
export function refusedTurn(
  turn: SessionTurn | undefined,
  taskId: string,
  turnId: string,
): HarnessModelResponse | null {
  // A billing rejection has a response of its own and is looked at before the general one.
  if (turn?.billingPolicyRejection) return refusalResponse(turn.billingPolicyRejection, taskId, turnId)
  if (!turn?.rejection) return null
  return Object.freeze({ status: 'not-started', taskId, turnId, reason: reasonOf(turn.rejection) })
}

export function createAdvanceTurn(
  { options, state, service, codec, notify }: PortContext,
  readback: ModelPortReadback,
  approvals: ModelTurnApprovalOwner,
  follow: FollowTurn,
): AdvanceTurn {
  const { http, registry, mediaInput, clock } = options
  const { runId } = state.scope

  /** Measuring a turn changes nothing at the service, so a lost answer may be asked for once more. */
  async function measure({ input }: HarnessModelTurnRequest, signal: AbortSignal): Promise<JsonAnswer> {
    // Revisions without preflight recovery get a single attempt, with no deadline set here.
    if (!harnessUsesPreflightRecovery(registry.revision)) return service.admit(input, { signal })
    // One deadline covers both attempts. If the first uses 20 of the 30 seconds, the second is
    // given 10.
    const deadline = clock() + (http.controlTimeoutMs ?? CONTROL_TIMEOUT_MS)
    async function attempt(): Promise<JsonAnswer> {
      // Rounded up and at least 1, so a deadline that has just passed doesn't yield a timeout of
      // zero or less.
      const answer = await service.admit(input, { signal, timeoutMs: Math.max(1, Math.ceil(deadline - clock())) })
      assertOfService(codec, answer)
      return answer
    }
    // The second attempt has no handler, so its failure reaches the caller.
    return attempt().catch(async (failure: unknown) => {
      const isLost = isOneOf(errorCode(failure), UNANSWERED)
      // Anything but a lost answer is thrown as it came, and so is a loss after an abort or past
      // the deadline.
      if (!isLost || signal.aborted || clock() >= deadline) throw failure
      // Time has passed since the first attempt, so the run is checked again before the service is
      // asked.
      await state.active(signal)
      return attempt()
    })
  }

  // Tells whether an earlier price still holds, so that a turn waiting for the user isn't measured
  // again on each call. It needs approvals to be enabled and a grant that hasn't expired; an
  // existing offer must also be in time with no refresh asked for. After a late approval this
  // gives false, and the turn gets a new price.
  function isReusable(session: HarnessModelSession, turn: SessionTurn | undefined): boolean {
    const grant = turn?.admission?.turnAdmission
    if (!enabled(session) || !grant || clock() >= Date.parse(grant.expiresAt)) return false
    const { approval } = turn!
    return !approval || (!approval.refreshRequested && clock() < approval.offer.expiresAt)
  }

  /** Null once the turn is admitted, else why it is not. */
  async function admit(
    request: HarnessModelTurnRequest,
    session: HarnessModelSession,
    signal: AbortSignal,
  ): Promise<HarnessModelResponse | null> {
    const { localTurnId, input, requestDigest } = request
    // Takes the answer from the session that the write returned, so the kernel hears what was
    // recorded.
    const refused = ({ session: { turns } }: { readonly session: HarnessModelSession }) =>
      refusedTurn(turns[localTurnId], runId, localTurnId)
    const { status: httpStatus, body } = await measure(request, signal)
    // Checked before the HTTP status, so a body with this code is handled as a billing refusal
    // under any status.
    if (body?.code === BILLING_CODE) {
      const { taskId, clientTurnId } = input
      const { clientTaskId } = session.authorization!.create
      // The refusal must be about this very task, turn and operation, not merely carry the right
      // code.
      const expected = { operation: 'turn_preflight', taskId, clientTaskId, clientTurnId } as const
      const error = matchBillingRefusal(body, httpStatus, expected)
      return refused(await state.write({ type: 'turn-billing-protocol-rejected', localTurnId, httpStatus, error }))
    }
    if (httpStatus !== 200) {
      // Media errors are considered only if the port can take media and this request uses them.
      const takesMedia = mediaInput !== undefined && input.inputMediaProtocol !== undefined
      const error = codec.cleanModelInputError(body, httpStatus, takesMedia)
      return refused(
        await state.write({ type: 'turn-preflight-rejected', localTurnId, requestDigest, httpStatus, error }),
      )
    }
    const admission: TurnAdmission = codec.cleanTurnAdmissionResponse(body)
    // An admission without a `decision` field goes on to the check below; one that has it must say
    // `admissible`.
    if ('decision' in admission && admission.decision !== 'admissible') {
      return refused(await state.write({ type: 'turn-admission-refused', localTurnId, admission }))
    }
    // Checked against the request and the clock before the write, so a grant that can't be used
    // isn't recorded as the turn's admission.
    codec.assertAdmissionConsumable(admission, input, clock())
    await state.write({ type: 'turn-admission', localTurnId, admission })
    return null
  }

  async function start({ localTurnId, input }: HarnessModelTurnRequest, signal: AbortSignal) {
    // The claim is recorded before the service is called. If the process ends in between, the next
    // `advance` finds the turn dispatched and follows it, which avoids a second start and a second
    // charge.
    const claimed = await state.write({ type: 'turn-dispatched', localTurnId })
    // Another caller claimed the turn first, so this one joins it as a recovery.
    if (claimed.duplicate) return follow(localTurnId, signal, { isRecovery: true })
    await state.active(signal)
    // The id comes from the recorded admission, the one the claim was checked against.
    const { id } = claimed.session.turns[localTurnId]!.admission!.turnAdmission!
    const answer = await service.start(input, id, { signal })
    const { status: httpStatus, body } = answer
    if (httpStatus !== 200 && httpStatus !== 201) {
      const error = codec.cleanErrorEnvelope(body, httpStatus)
      // One refusal is an expected outcome: status 409 with an empty wallet, in a wallet task. It
      // is recorded and becomes `wallet-insufficient`; any other status than 200 or 201 goes to
      // `refuseAnswer`.
      const isEmptyWallet = httpStatus === 409 && error.code === 'MODEL_WALLET_INSUFFICIENT'
      if (!codec.isWalletTask || !isEmptyWallet) refuseAnswer(codec, answer)
      const { session } = await state.write({ type: 'turn-start-wallet-rejected', localTurnId, httpStatus: 409, error })
      return refusedTurn(session.turns[localTurnId], runId, localTurnId)!
    }
    const ack = codec.cleanTurnAck(body)
    // An acknowledgement that belongs to another turn must not be recorded for this one.
    codec.assertSameTurnIdentity(ack, input)
    await state.write({ type: 'turn-ack', localTurnId, ack })
    try {
      notify({ type: 'model-acknowledged', localTurnId })
    } catch {
      // The turn runs, whoever hears of it.
    }
    return follow(localTurnId, signal)
  }

  return async function advance({ turnId, signal }, saved, funded) {
    const { request } = saved
    // A finished turn is answered from its record, without asking the service.
    if (saved.completed) return readback.accepted(saved)
    // Refusals and dispatched turns are settled from the session at hand, before the task's status
    // is fetched.
    const held = funded ?? (await state.session())
    const refusal = refusedTurn(held.turns[turnId], runId, turnId)
    if (refusal) return refusal
    if (held.turns[turnId]?.dispatched) return follow(turnId, signal, { isRecovery: true })

    // A session given by the caller already says how the task is paid; otherwise the status is
    // read now, since funding may have changed.
    const session = funded ?? (await readback.taskStatusSnapshot(signal))
    await state.active(signal)
    const continuation = session.funding?.continuation
    // A required review is written down as a refusal of this turn, so that later calls give the
    // same answer. Any other value but `allowed`, a missing one included, closes the path with an
    // error.
    if (codec.isV2 && continuation === 'review_required') {
      const blocked = await state.write({ type: 'turn-funding-blocked', localTurnId: turnId })
      return refusedTurn(blocked.session.turns[turnId], runId, turnId)!
    }
    if (codec.isV2 && continuation !== 'allowed') failPort('TASK_CLOSED')

    // Null means that the turn may go on, either on its earlier price or on one just obtained.
    const notAdmitted = isReusable(session, session.turns[turnId]) ? null : await admit(request, session, signal)
    if (notAdmitted) return notAdmitted
    if (await approvals.gate(turnId, signal)) {
      // Read again because the gate may have just written a new offer, and `session` would still
      // show the old one or none.
      const { approval } = (await state.session()).turns[turnId]!
      const { confirmationId } = approval!.offer
      return Object.freeze({ status: 'confirmation-required', taskId: runId, turnId, confirmationId })
    }
    // Reached when the gate asks for nothing more: no approval was needed, or it has been given.
    return start(request, signal)
  }
}
