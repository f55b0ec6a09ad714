/*
 * Recognises image profiles that yield exactly four candidates and derives from this how their
 * pictures are grouped, which rules are displayed and whether a node can take them. Two shapes
 * count: a grid with its candidates, or the candidates alone under an accepted protocol. The
 * functions keep no state and read the shape from the profile they are given, so marks and
 * displayed rules agree only when both come from the same profile.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { MediaAsset } from '#shared/canvas/types.ts'
import { IMAGE_PROTOCOL } from '#shared/models/midjourney/image-controls.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { PublicInputProfile } from '#shared/models/protocols/run-v2/profile.ts'
import type { ResultRole, ResultRule } from '#shared/models/protocols/run-v2/result-rules.ts'
import { isOneOf } from '#shared/kit/values.ts'

// How the pictures of a Midjourney result are shown. These marks grant no action: actions are discovered anew.

type Profile = Pick<PublicInputProfile, 'resultProfile' | 'imageControls' | 'imageActions'>
export type SemanticFields = Pick<MediaAsset, 'semanticGroupId' | 'semanticRole' | 'candidateIndex'>

const CANDIDATE_SET_ACTIONS = ['mj-actions-v3', 'mj-actions-v4']

/**
 * Both bounds must equal the count: a rule for 1 to 4 candidates is no set of four.
 */
function hasImages({ resultProfile }: Profile, wanted: ResultRole, count: number): boolean {
  return resultProfile.some(
    ({ role, kind, min, max }) => role === wanted && kind === 'image' && min === count && max === count,
  )
}

export function hasGridCandidates(profile: Profile): boolean {
  return profile.resultProfile.length === 2 && hasImages(profile, 'grid', 1) && hasImages(profile, 'candidate', 4)
}

/**
 * The shape alone is not enough. Without an accepted control or action protocol, four candidates
 * are not treated as a set.
 */
export function hasCandidateSet(profile: Profile): boolean {
  const isCurrent =
    profile.imageControls?.protocol === IMAGE_PROTOCOL || isOneOf(profile.imageActions?.protocol, CANDIDATE_SET_ACTIONS)
  return isCurrent && profile.resultProfile.length === 1 && hasImages(profile, 'candidate', 4)
}

const hasCandidates = (profile: Profile) => hasGridCandidates(profile) || hasCandidateSet(profile)

/** A result counts its candidates from 0, an asset from 1. */
export function fields(
  { kind, generationAttemptId: attempt }: { readonly kind: string; readonly generationAttemptId: string },
  taskId: string,
  profile: Profile,
  { role, index }: { readonly role: ResultRole; readonly index: number },
): SemanticFields {
  if (kind !== 'image' || !hasCandidates(profile)) return {}
  // The group id is derived from attempt and task, so repeated calls for one task give the same
  // group without anything being stored.
  const semanticGroupId = `mj-grid-${digest('generation-v2-image-group', { attempt, taskId })}`
  if (role === 'grid') return { semanticGroupId, semanticRole: 'mj-grid' }
  return role === 'candidate' ? { semanticGroupId, semanticRole: 'mj-candidate', candidateIndex: index + 1 } : {}
}

/**
 * The grid is hidden only when its candidates come with it. Otherwise all image rules stay and
 * other kinds drop out.
 */
export function displayedRules(profile: Profile): ResultRule[] {
  const hidesGrid = hasGridCandidates(profile)
  return profile.resultProfile.filter(({ kind, role }) => (hidesGrid ? role === 'candidate' : kind === 'image'))
}

export function assertSupported(profile: Profile, nodeKind: string): void {
  // A profile without rules counts as plain, since every is true for an empty list.
  const isPlain = profile.resultProfile.every(({ kind, role }) => kind === 'image' && role === 'main')
  if (nodeKind === 'image' && !isPlain && !hasCandidates(profile)) fail('RESULT_OWNER_UNAVAILABLE')
}

/** For a new run only: a task that already exists keeps the shape it was created with. */
export function assertCandidateBirth({ imageControls, imageActions }: Profile): void {
  // Absent controls or actions pass; only those present must name an accepted protocol.
  if (imageControls && imageControls.protocol !== IMAGE_PROTOCOL) fail('CAPABILITY_UNAVAILABLE')
  if (imageActions && !isOneOf(imageActions.protocol, CANDIDATE_SET_ACTIONS)) fail('CAPABILITY_UNAVAILABLE')
}
