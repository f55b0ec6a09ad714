/*
 * Keeps the journal of reference uploads for a call, from the captured manifest through the steps
 * of its preparation. Capture binds the manifest to one unquoted plan; later events advance that
 * row, and a request to upload is checked again against the call, its funding and, where asked
 * for, the voice consent. Once the call has an operation or a submission, the row is frozen. The
 * intent is then compared with the row, so that it uses the very references that were recorded.
 */
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  cleanManifest,
  type ReferenceManifest,
  sameSources,
} from '#main/generation/records/references/reference-manifest.ts'
import * as preparations from '#main/generation/records/references/reference-record.ts'
import { profileOf, sameJson } from '#main/generation/records/run-v2/request.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { isUnquoted, takesReferences } from '../plan-identity.ts'
import { cleanMainGenerationPlan } from '../plan-record.ts'
import type { GenerationRunIntentV2 } from '../run-v2.ts'
import type { GenerationDraftState, GenerationEvent, GenerationReduction } from '../types.ts'
import { verifySource } from './call-evidence.ts'
import { mediaFundingParent } from './funding-parent.ts'
import { contextDigest, pinnedReferences } from './references.ts'
import { checkSnapshot, enabled as asksVoiceConsent } from './voice-binding.ts'

// An upload is written down before it is sent. What the service then says is taken also after a stop; it allows
// nothing new.

type ReferenceEvent = Extract<GenerationEvent, { readonly type: 'generation-reference' }>

const SECOND_MS = 1_000

/**
 * The prefix is optional: 'content-node.audio.voice-clone' and 'audio.voice-clone' both count.
 */
const isVoiceClone = ({ request }: MainGenerationPlan): boolean =>
  request.node.generationSettings?.taskType?.replace(/^content-node\./, '') === 'audio.voice-clone'

function assertUploadAllowed(
  { state, derived, kernel, now, live }: GenerationReduction,
  callId: string,
  plan: MainGenerationPlan,
  preparation: preparations.ReferencePreparation,
): void {
  live()
  verifySource({ derived, kernel, callId, plan })
  const { manifest } = preparation
  // A voice sample may leave only with a consent recorded for this same plan. The snapshot check
  // then holds that record against the manifest about to be uploaded.
  if (asksVoiceConsent(plan) && isVoiceClone(plan)) {
    const row = state.voiceConsents?.[callId]
    if (!row || !sameJson(row.plan, plan)) return fail('VOICE_CONSENT_OWNER')
    checkSnapshot(plan, row.modelBinding, row.catalogModel, preparation, row.record)
  }
  mediaFundingParent(derived.modelSession, { ...manifest, now, newCharge: true })
}

function captured(context: GenerationReduction<ReferenceEvent>, given: unknown): void {
  const { state, event, derived, kernel, now, live } = context
  const { callId } = event
  live()
  const { plan: givenPlan, manifest: givenManifest } = exact(given, ['type', 'plan', 'manifest'])
  // One capture per call. A second would swap the sources under steps that are already recorded.
  if (state.referencePreparations?.[callId]) fail('REFERENCE_CHANGED')
  const plan = cleanMainGenerationPlan(givenPlan)
  const manifest: ReferenceManifest = cleanManifest(givenManifest)
  // The plan must take references, have some and carry no price yet. The context digest ties the
  // manifest to the plan's source, node and input signature, so a manifest made for another node
  // is refused.
  const isOwn =
    takesReferences(plan) &&
    plan.request.referenceAssets.length > 0 &&
    isUnquoted(plan) &&
    manifest.contextDigest === contextDigest(plan)
  if (!isOwn) fail('REFERENCE_OWNER')
  // The digest does not compare the media themselves, so the sources are matched with the
  // request's assets separately.
  sameSources(manifest, plan.request)
  verifySource({ derived, kernel, callId, plan })
  mediaFundingParent(derived.modelSession, { ...manifest, now, newCharge: true })
  const row = { plan, preparation: preparations.initial(manifest) }
  state.referencePreparations = { ...state.referencePreparations, [callId]: row }
}

export function applyReferences(context: GenerationReduction<ReferenceEvent>): void {
  const { state, event } = context
  exact(event, ['type', 'callId', 'event'])
  const { callId, event: given } = event
  if (state.operations[callId] || state.submissions?.[callId]) fail('REFERENCE_FROZEN')
  if (given.type === 'captured') return captured(context, given)
  const { type, version, event: step } = exact(given, ['type', 'version', 'event'])
  const row = state.referencePreparations?.[callId]
  // The event names the version it was written against. If the row is at version 4, an event for
  // version 3 is refused instead of being applied on top of a newer step.
  if (type !== 'advanced' || !row || row.preparation.version !== version) return fail('REFERENCE_STATE')
  // Only a step that asks for an upload needs permission; other steps go straight to the
  // preparation's own rules.
  if (asRecord(step).type === 'requested') assertUploadAllowed(context, callId, row.plan, row.preparation)
  const preparation = preparations.advance(row.preparation, step)
  state.referencePreparations = { ...state.referencePreparations, [callId]: { ...row, preparation } }
}

/** The intent's references are those that were recorded for its call, and outlast the whole run. */
export function assertIntentReferences(
  { referencePreparations }: Pick<GenerationDraftState, 'referencePreparations'>,
  { plan, referencePreparation, accountDigest, prepared }: GenerationRunIntentV2,
  now: number,
): void {
  if (plan.request.referenceAssets.length === 0) {
    // Without assets the intent must not mention a preparation at all.
    return referencePreparation === undefined ? undefined : fail('REFERENCE_CHANGED')
  }
  const row = referencePreparations?.[plan.source.toolCallId]
  // A missing preparation is compared as null, which cannot equal the recorded one.
  const isOwn = row && sameJson(row.plan, plan) && sameJson(row.preparation, referencePreparation ?? null)
  if (!isOwn) return fail('REFERENCE_OWNER')
  const { queueSeconds, pollDeadlineSeconds } = profileOf(prepared).limits
  // The references must last through the longest wait in the queue plus the longest polling. With
  // limits of 60 and 600 seconds that is now + 660000 ms.
  const minimumExpiresAt = now + SECOND_MS * (queueSeconds + pollDeadlineSeconds)
  pinnedReferences(plan, row.preparation, { accountDigest, minimumExpiresAt })
}
