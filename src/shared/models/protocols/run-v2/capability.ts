/*
 * Validates the capability that lists which input profiles can be run, and on which terms.
 * cleanCapability checks the fixed fields and then hands each entry to checkProfile, with one set
 * of seen identities for the whole list so that duplicates are caught. From a cleaned capability,
 * inputProfile picks the entry that a request body names, and outputKind turns an operation into
 * the kind of its result.
 */
import { orNull } from '#shared/kit/records.ts'
import { MAX_PROFILES } from '../../inputs/input-profile.ts'
import {
  createTermChecks,
  POLL_LIMIT_KEYS,
  RUN_IDENTITY,
  type DELIVERY,
  type PollLimits,
  type Retention,
} from '../../run-terms.ts'
import { canonical, clone, exact, fail, id, integer, oneOf, PROTOCOL } from './core.ts'
import { profile, PROFILE_KEYS, PROFILE_MARKS, publicProfile, type PublicInputProfile } from './profile.ts'
import { FUNDING_PROTOCOLS, namesProfile, type FundingContext, type ProfileName } from './request-body.ts'
import type { ResultKind } from './result-rules.ts'

export interface RunInputProfile extends PublicInputProfile {
  readonly capabilityRevision: string
  readonly fundingContexts: readonly FundingContext['protocol'][]
  readonly limits: PollLimits
  readonly retention: Retention
}

export interface GenerationRunCapability {
  readonly protocol: typeof PROTOCOL
  readonly revision: string
  readonly identity: typeof RUN_IDENTITY
  readonly quoteRequired: true
  readonly delivery: typeof DELIVERY
  readonly inputProfiles: readonly RunInputProfile[]
}

const RUN_KEYS = ['capabilityRevision', 'fundingContexts', 'limits', 'retention'] as const

const { checkDelivery, checkPollLimits, checkRetention } = createTermChecks({ exact, integer, fail })

/**
 * The set is as large as the array only when no entry repeats. With a max of 2, one or two
 * different values pass, while an empty list, a repeat or a third entry fails.
 */
function distinctEntries(value: unknown, max: number): readonly unknown[] {
  const fits = Array.isArray(value) && value.length >= 1 && value.length <= max
  return fits && new Set(value).size === value.length ? value : fail('CAPABILITY')
}

function checkProfile(value: unknown, seenIdentities: Set<string>): void {
  const record = exact(value, [...PROFILE_KEYS, ...RUN_KEYS], PROFILE_MARKS)
  // The run fields are stripped first because profile accepts no keys but its own; a null outcome
  // is reported under the PROFILE code.
  const offer = orNull(() => profile(publicProfile(record))) ?? fail('PROFILE')
  id(record.capabilityRevision)
  // The operation is not part of the identity, so two entries that differ in nothing else are
  // ambiguous.
  const identity = canonical([offer.id, offer.modelId, offer.specId, offer.selection])
  if (seenIdentities.has(identity)) fail('PROFILE_AMBIGUOUS')
  seenIdentities.add(identity)
  for (const funding of distinctEntries(record.fundingContexts, 2)) oneOf(funding, FUNDING_PROTOCOLS)
  checkPollLimits(exact(record.limits, POLL_LIMIT_KEYS))
  checkRetention(record.retention)
}

export function cleanCapability(value: unknown): GenerationRunCapability {
  const record = exact(clone(value), ['protocol', 'revision', 'identity', 'quoteRequired', 'delivery', 'inputProfiles'])
  if (record.protocol !== PROTOCOL || record.identity !== RUN_IDENTITY || record.quoteRequired !== true)
    fail('CAPABILITY')
  id(record.revision)
  checkDelivery(record.delivery)
  const profiles = record.inputProfiles
  if (!Array.isArray(profiles) || profiles.length === 0 || profiles.length > MAX_PROFILES) fail('CAPABILITY')
  const seenIdentities = new Set<string>()
  for (const entry of profiles) checkProfile(entry, seenIdentities)
  return record as GenerationRunCapability
}

/** The one profile that a prepared body names. */
export function inputProfile(
  capability: GenerationRunCapability,
  body: ProfileName & { readonly capabilityRevision: string },
): RunInputProfile {
  // A second match is as bad as none, since the choice would then depend on the order of the list.
  const [named, ...others] = capability.inputProfiles.filter((offer) => namesProfile(body, offer))
  // The body's revision is held against that of the profile, not against the revision of the whole
  // capability.
  return named && others.length === 0 && named.capabilityRevision === body.capabilityRevision
    ? named
    : fail('CAPABILITY')
}

export function outputKind({ operation }: Pick<PublicInputProfile, 'operation'>): ResultKind {
  // 'image.edit' gives 'image' and 'audio.music' gives 'audio'; a transcription yields text in
  // spite of its prefix.
  return operation === 'audio.transcribe' ? 'text' : (operation.split('.')[0] as ResultKind)
}
