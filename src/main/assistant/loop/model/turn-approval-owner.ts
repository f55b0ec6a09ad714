/*
 * Holds a priced turn back until the user has agreed to its charge. `gate` makes an offer from the
 * turn's admission, publishes it and says whether an answer is still awaited; `decide` takes that
 * answer, after which the caller asks the gate again. Both work from the session in the records
 * and keep nothing between calls. Each decision is written before it is published.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { ModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { TurnDecisionAnswer, TurnDecisionInput } from '../../records/model/port.ts'
import {
  admissionDigest,
  assertApproved,
  matches,
  offerDigest,
  offerFor,
  publicOffer,
  required,
} from '../../records/policy/turn-approval.ts'
import type { ModelTurnApproval } from '../../records/policy/types.ts'
import type { ModelPortState } from './port-state.ts'

// Stands between a turn's price and its start. The price is offered only to the account that was asked for it.

export interface ModelTurnApprovalOwner {
  /** True when the turn waits for the user. */
  readonly gate: (localTurnId: string, signal?: AbortSignal) => Promise<boolean>
  /**
   * Answers `handled: false` when no turn has this confirmation id. `refresh` means the offer had
   * expired and the turn needs a new price; `stopTask` is true for a rejection.
   */
  readonly decide: (input: TurnDecisionInput) => Promise<TurnDecisionAnswer>
}

function fail(): never {
  throw codedError('HARNESS_MODEL_APPROVAL_UNCONFIRMED')
}

export function createModelTurnApprovalOwner(
  state: ModelPortState,
  http: Pick<ModelTurnHttp, 'assertAccount'>,
  notice: () => void,
): ModelTurnApprovalOwner {
  async function assertAccount(): Promise<void> {
    // A client without this check is refused, so that a missing method can't pass for a confirmed
    // account.
    if (typeof http.assertAccount !== 'function') fail()
    await http.assertAccount()
  }

  // Derives the event from the recorded approval, with the recorded times and not the clock. Since
  // `gate` calls it again for an approved turn, an event lost after the decision was written gets
  // another chance.
  async function publish(approval: ModelTurnApproval): Promise<void> {
    const { offer, decision } = approval
    const { confirmationId } = offer
    await state.publish({
      confirmationId,
      refuse: fail,
      ...(decision
        ? {
            kind: decision.decision === 'approve' ? 'confirmation-approved' : 'confirmation-rejected',
            at: decision.decidedAt,
          }
        : {
            kind: 'confirmation-required',
            at: offer.createdAt,
            actionIntent: publicOffer(offer),
            evidenceDigest: offerDigest(offer),
          }),
    })
    notice()
  }

  async function gate(localTurnId: string, signal?: AbortSignal): Promise<boolean> {
    await state.active(signal)
    let session = await state.session()
    const turn = session.turns[localTurnId]
    // Turns that need no approval leave here, before the account is asked about and before
    // anything is written.
    if (!required(session, turn)) return false
    await assertAccount()
    const { request } = (await state.turn(localTurnId)) ?? fail()
    // True when there is no offer yet, and also when the turn was priced anew: an offer for 0.5
    // does not cover an admission at 0.6. An unchanged admission keeps its offer and its
    // confirmation id.
    if (turn!.approval?.offer.admissionDigest !== admissionDigest(turn!.admission!)) {
      const offer = offerFor(session, request, state.clock())
      ;({ session } = await state.write({ type: 'turn-approval-offered', localTurnId, offer }))
    }
    // Read from the session that the write returned; `turn` above may still hold the old offer.
    const offered = session.turns[localTurnId]!
    const approval = offered.approval ?? fail()
    matches(session, request, approval.offer)
    // A rejection is final for the turn, however often the gate is asked.
    if (approval.decision?.decision === 'reject') return fail()
    if (approval.decision) assertApproved(session, offered, request, state.clock())
    await publish(approval)
    return approval.decision === null
  }

  async function decide({ confirmationId, decision, source }: TurnDecisionInput): Promise<TurnDecisionAnswer> {
    const { turns } = await state.session()
    const found = Object.entries(turns).find(([, { approval }]) => approval?.offer.confirmationId === confirmationId)
    if (!found) return { handled: false }
    if (source !== 'user' || !['approve', 'reject'].includes(decision)) return fail()
    const [localTurnId, { approval }] = found
    const answer = { handled: true, stopTask: decision === 'reject' } as const
    // Comes before the expiry check, so repeating a recorded approval still succeeds after the
    // offer has run out. The opposite answer fails.
    if (approval!.decision) return approval!.decision.decision === decision ? answer : fail()
    await state.active()
    await assertAccount()
    // Expiry matters for approvals alone: agreeing to an old price could charge something else,
    // while a refusal is valid at any time.
    if (decision === 'approve' && state.clock() >= approval!.offer.expiresAt) {
      await state.write({ type: 'turn-approval-refresh-requested', localTurnId, confirmationId })
      return { handled: true, refresh: true }
    }
    // Written first, so that no approval is announced which the records don't hold.
    const written = await state.write({ type: 'turn-approval-decided', localTurnId, confirmationId, decision, source })
    await publish(written.session.turns[localTurnId]!.approval!)
    return answer
  }

  return Object.freeze<ModelTurnApprovalOwner>({ gate, decide })
}
