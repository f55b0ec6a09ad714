/*
 * Opens access to a voice for one plan, on the strength of a consent that is already recorded. The
 * plan, model and captured references are reduced to one binding, the authority issues a permit
 * for it, and the permit is checked once before it is returned. The caller gets the same check as
 * a function to repeat later.
 */
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'
import type { CapturedReferences } from '#main/generation/runs/v2/input/reference-capture.ts'
import { createAuthority } from '#main/generation/runs/v2/input/voice-consent-authority.ts'
import type { VoiceAccess } from '#main/generation/runs/v2/input/voice-consent-proof.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import type { CatalogModel } from '../../records/generation/run-v2.ts'
import { expected } from '../../records/generation/submission/voice-binding.ts'
import type { VoiceConsentPort } from './run-v2-ports.ts'

export interface VoiceAccessNeeds {
  readonly plan: MainGenerationPlan
  readonly modelBinding: ModelBinding
  readonly catalogModel: CatalogModel
  readonly captured: Pick<CapturedReferences, 'manifest'>
  readonly voicePort: Pick<VoiceConsentPort, 'read'>
  readonly assertActive: () => unknown
}

/** A permit that only this process holds. What is stored can never stand in for it. */
export async function openVoiceAccess(
  needs: VoiceAccessNeeds,
): Promise<VoiceAccess & { readonly assertFresh: () => Promise<void> }> {
  const { plan, modelBinding, catalogModel, captured, voicePort, assertActive } = needs
  const binding = expected(plan, modelBinding, catalogModel, captured.manifest)
  const readRecord = async () => (await voicePort.read(plan.source))?.record
  const authority = createAuthority<never>({
    read: readRecord,
    // Consent can only be read here: an append fails and no user is authorized, so this path
    // cannot create the consent it needs.
    append: () => fail('VOICE_CONSENT_USER_REQUIRED'),
    authorizeUser: () => false,
    async assertCurrent(current) {
      // The activity check comes first and its rejection ends the comparison, so a matching
      // binding is not enough by itself.
      await assertActive()
      return sameJson(current, binding)
    },
  })
  const permit = await authority.permit(binding)
  // The record is read again after the permit was issued, and a missing one fails instead of
  // returning a permit without its record.
  const record = (await readRecord()) ?? fail('VOICE_CONSENT_REQUIRED')
  const assertFresh = () => authority.assertPermit(permit, binding)
  await assertFresh()
  return Object.freeze({ permit, record, assertFresh })
}
