/*
 * Reduces the two voice consent events of a generation call to one row in `state.voiceConsents`,
 * and checks later that an intent carries that same row. `applyVoiceConsent` applies the gates
 * that both events share, then lets `offered` or `decided` build the row that it stores. The offer
 * has to come first, because a decision is checked against the offered row. Neither event is taken
 * once the call has an operation or a submission.
 */
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'
import * as consents from '#main/generation/runs/v2/input/voice-consent.ts'
import { cleanMainGenerationPlan } from '../plan-record.ts'
import type { GenerationRunIntentV2 } from '../run-v2.ts'
import type { GenerationDraftState, GenerationEvent, GenerationReduction, VoiceConsentRow } from '../types.ts'
import { awaitsVoiceConsent, verifySource } from './call-evidence.ts'
import { mediaFundingParent } from './funding-parent.ts'
import { checkSnapshot, expected, review } from './voice-binding.ts'

// The consent is asked for before the recording leaves the machine, and is settled before the generation has a price.

type ConsentEvent = Extract<GenerationEvent, { readonly type: 'voice-consent' }>
type Context = GenerationReduction<ConsentEvent>

/**
 * The plan must equal that of the call's reference preparation, and the binding and the review are
 * worked out again from it, so the frame cannot bring its own version of either.
 */
function offered({ state, event, derived, kernel, now }: Context, given: unknown): VoiceConsentRow {
  const { callId } = event
  const fields = exact(given, ['type', 'plan', 'modelBinding', 'catalogModel', 'record']) as unknown as VoiceConsentRow
  // `applyVoiceConsent` has already refused a call without a reference preparation, which is why
  // the assertion holds.
  const reference = state.referencePreparations![callId]!
  const plan = cleanMainGenerationPlan(fields.plan)
  const { manifest, entries } = reference.preparation
  // One entry in any other phase refuses the offer; an empty list passes.
  const isUnsent = entries.every(({ phase }) => phase === 'captured' || phase === 'acknowledged')
  // A second offer for the same call is refused, so a decision that is already recorded cannot be
  // replaced by a fresh, undecided row.
  if (state.voiceConsents?.[callId] || !sameJson(reference.plan, plan) || !isUnsent) fail('VOICE_CONSENT_OWNER')
  verifySource({ derived, kernel, callId, plan })
  mediaFundingParent(derived.modelSession, { ...manifest, now, newCharge: true })
  const { modelBinding, catalogModel } = fields
  const record = consents.clean(fields.record)
  const { binding, decision, revokedAt, createdAt, expiresAt, review: titles } = record
  // `terms` is left out of the comparison with `review(plan)`; all other fields must match.
  const { terms: _terms, ...shown } = titles
  // The time window is half open: with `createdAt` 100 and `expiresAt` 200, an offer passes at 100
  // and at 199 but not at 200.
  const isOwn =
    decision === null &&
    revokedAt === null &&
    createdAt <= now &&
    now < expiresAt &&
    sameJson(binding, expected(plan, modelBinding, catalogModel, manifest)) &&
    sameJson(shown, review(plan))
  return isOwn ? { plan, modelBinding, catalogModel, record } : fail('VOICE_CONSENT_CHANGED')
}

function decided({ state, event, derived, kernel, now }: Context, given: unknown): VoiceConsentRow {
  const { callId } = event
  const fields = exact(given, ['type', 'consentId', 'decision', 'accountDigest', 'at'])
  const row = state.voiceConsents?.[callId] ?? fail('VOICE_CONSENT_OWNER')
  const { plan, record } = row
  const { source } = plan
  const call = kernel.toolCalls[callId]
  // The consent must belong to the goal and scope that the run has now, so a changed goal revision
  // refuses the decision. A call that the kernel does not know yet passes the last two tests.
  const isOwn =
    fields.consentId === record.id &&
    fields.accountDigest === record.binding.accountDigest &&
    source.goalRevision === derived.record.goal.revision &&
    sameJson(source.scope, derived.record.scope) &&
    !call?.started &&
    !call?.result
  if (!isOwn) fail('VOICE_CONSENT_OWNER')
  const facts = { derived, kernel, callId, plan }
  // Before the call is prepared its source is verified as for an offer; afterwards the call must
  // be one that waits for this consent.
  if (!call?.prepared) verifySource(facts)
  else if (!awaitsVoiceConsent(facts, false)) fail('VOICE_CONSENT_OWNER')
  const { decision, at } = fields as { readonly decision: 'approve' | 'reject'; readonly at: number }
  // Written as a negated range so that a missing or NaN `at` fails too, since each comparison with
  // it is false.
  if (!(at >= record.createdAt && at <= now)) fail('VOICE_CONSENT_OWNER')
  // Funding is checked again only for an approval; a rejection passes without it.
  if (decision === 'approve') mediaFundingParent(derived.modelSession, { ...record.binding, now, newCharge: true })
  return { ...row, record: consents.advance(record, { type: decision, consentId: record.id, source: 'user', at }) }
}

export function applyVoiceConsent(context: Context): void {
  const { state, event, derived, live } = context
  live()
  exact(event, ['type', 'callId', 'event'])
  const { callId, event: given } = event
  const isOpen = state.referencePreparations?.[callId] && !state.operations[callId] && !state.submissions?.[callId]
  if (!isOpen) fail('VOICE_CONSENT_FROZEN')
  const { requests = [], applications = [] } = derived.mainGoalInputs ?? {}
  // More requests than applications means that a user message still waits to become the goal, for
  // example two requests and one application. Consent is not taken for a goal that is about to be
  // replaced.
  if (requests.length > applications.length) fail('VOICE_CONSENT_CHANGED')
  const row = (given.type === 'offered' ? offered : decided)(context, given)
  state.voiceConsents = { ...state.voiceConsents, [callId]: row }
}

/** An intent with a consent carries the one that was recorded for its call. */
export function assertIntentConsent(
  { voiceConsents }: Pick<GenerationDraftState, 'voiceConsents'>,
  { plan, modelBinding, catalogModel, referencePreparation, voiceConsent }: GenerationRunIntentV2,
): void {
  // An intent without a consent passes here; whether its plan needs one is not decided in this
  // function.
  if (!voiceConsent) return
  const row = voiceConsents?.[plan.source.toolCallId]
  if (!row || !sameJson(row.record, voiceConsent) || !sameJson(row.plan, plan)) fail('VOICE_CONSENT_OWNER')
  checkSnapshot(plan, modelBinding, catalogModel, referencePreparation, voiceConsent)
}
