/*
 * Decides whether a plan still belongs to the current call. verifySource checks the call's origin,
 * the last turn, the goal revision and that no result exists. A call that was prepared already
 * passes only if awaitsVoiceConsent or awaitsSpending finds that it waits for the user. Those two
 * read the journals and answer true or false, while verifySource throws.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { assertApproved } from '#main/generation/runs/v2/input/voice-consent.ts'
import type { HarnessJournalState } from '../../journal/types.ts'
import { assertCallOrigin } from '../../media/native-read.ts'
import type { DerivedRunState } from '../../runs/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { policyOf } from '../plan-identity.ts'
import { enabled as asksVoiceConsent } from './voice-binding.ts'

// Whether a plan still answers the call that the model made last. A call that waits for the user was prepared already,
// and may be prepared again with what the user allowed.

export const VOICE_PREPARATION = 'main-voice-consent-preparation-v1'
export const PAUSE_PREPARATION = 'main-material-limit-preparation-v1'

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

export interface CallFacts {
  readonly derived: DerivedRunState
  readonly kernel: HarnessJournalState
  readonly callId: string
  readonly plan: MainGenerationPlan
}

/** The call waits for the consent to this plan's voice, or has it. */
export function awaitsVoiceConsent({ derived, kernel, callId, plan }: CallFacts, approved = true): boolean {
  const row = derived.mainGenerations?.voiceConsents?.[callId]
  const prepared = kernel.toolCalls[callId]?.prepared
  // The consent must be for exactly this plan, compared as canonical JSON, so one given to an
  // earlier plan of the same call does not carry over.
  if (!row || !asksVoiceConsent(plan) || !same(row.plan, plan) || prepared?.status !== 'confirmation-required') {
    return false
  }
  const { schema, generationPlanDigest, consentId } = asRecord(prepared.plan)
  const { record } = row
  const isOfConsent =
    prepared.confirmationRef === record.id &&
    schema === VOICE_PREPARATION &&
    generationPlanDigest === plan.planDigest &&
    consentId === record.id
  // With approved false it is enough that the call waits. Otherwise assertApproved must accept the
  // record, and its throw is read as no consent.
  if (!isOfConsent || !approved) return isOfConsent
  try {
    return assertApproved(record, record.binding) === record || true
  } catch {
    return false
  }
}

/** The call waits for its price to be taken, or for a higher limit. */
export function awaitsSpending({ derived, kernel, callId, plan }: CallFacts): boolean {
  const { operations = {}, submissions, spendingPauses = {}, preparationHistory = {} } = derived.mainGenerations ?? {}
  const call = kernel.toolCalls[callId]
  const { prepared } = call ?? {}
  // The plan must be the one kept with the submission. Once the call has started or has a result,
  // its price is no longer open.
  const retained = submissions?.[callId]?.intent.plan
  if (
    policyOf(plan).taskSpending !== true ||
    !prepared ||
    call?.started ||
    call?.result ||
    !same(retained ?? null, plan)
  ) {
    return false
  }
  const { planDigest, schema, nodeId, source, pauseId } = asRecord(prepared.plan)
  const operation = operations[callId]
  // A price that was taken may lapse before anything began, and is then asked for again.
  const isOffered =
    prepared.status === 'confirmation-required' &&
    operation &&
    operation.decision?.decision !== 'reject' &&
    !operation.stage &&
    operation.plan.planDigest === planDigest &&
    nodeId === plan.nodeId &&
    same(source ?? null, plan.source)
  if (isOffered) return true
  // A pause lets the call go on only after the user amended it, and only for the goal revision it
  // was made under.
  if (schema === PAUSE_PREPARATION) {
    const row = spendingPauses[asText(pauseId)]
    return (
      row?.callId === callId &&
      row.amendment?.source === 'user' &&
      row.pause.goalRevision === plan.source.goalRevision &&
      pauseId === prepared.confirmationRef
    )
  }
  // The call may still show the plan of an earlier preparation. That counts if the history holds
  // that plan with the same source.
  return (preparationHistory[callId] ?? []).some(
    ({ operation: earlier }) => earlier.plan.planDigest === planDigest && same(earlier.plan.source, plan.source),
  )
}

function fail(): never {
  throw codedError('GENERATION_RUN_INTENT_SOURCE')
}

export function verifySource(facts: CallFacts): void {
  const { derived, kernel, callId, plan } = facts
  const { source } = plan
  const { record } = derived
  assertCallOrigin(derived, source, record.runDigest, false, fail)
  const call = kernel.toolCalls[callId]
  const isCurrent =
    source.toolCallId === callId &&
    kernel.turns.at(-1)?.id === source.localTurnId &&
    !call?.result &&
    record.goal.revision === source.goalRevision
  // A call not yet prepared needs no proof that it waits; a prepared one without it fails, so its
  // plan cannot be swapped afterwards.
  if (!isCurrent || (call?.prepared && !awaitsVoiceConsent(facts) && !awaitsSpending(facts))) fail()
}
