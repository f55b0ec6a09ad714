/*
 * Derives the role of a reference from its position, its kind and the run's settings, and looks up
 * what a profile demands of that role. `sourceRole` alone decides the role; rule lookup and
 * acceptance both go through it, so they cannot disagree.
 */
import type { ProfileInputs, ReferenceRule } from '#shared/models/inputs/input-profile.ts'
import { profileAcceptsRoles } from '#shared/models/inputs/profile-matching.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'

// A reference has no role of its own: it takes one from its place in the run.

type Operation = Pick<ProfileInputs, 'operation'>

export const usesFrames = ({ node }: RunRequest): boolean =>
  node.generationSettings?.videoInputMode === 'first_last_frame'

export const areFrames = (kinds: readonly string[]): boolean =>
  kinds.length <= 2 && kinds.every((kind) => kind === 'image')

export function sourceRole({ operation }: Operation, request: RunRequest, kind: string, index: number): string {
  // Any index above 0 becomes a last frame: three images would give one first and two last frames.
  // `admitsKinds` therefore asks `areFrames` as well.
  if (usesFrames(request)) return index === 0 ? 'first_frame' : 'last_frame'
  return operation === 'audio.voice-clone' ? 'voice_sample' : `${kind}_reference`
}

export function ruleOfSource(
  profile: ProfileInputs,
  request: RunRequest,
  kind: string,
  index: number,
): ReferenceRule | undefined {
  const role = sourceRole(profile, request, kind, index)
  // Undefined when the profile has no rule for this role; callers must handle that.
  return profile.referenceRules.find((rule) => rule.role === role)
}

export function admitsKinds(profile: ProfileInputs, request: RunRequest, kinds: readonly string[]): boolean {
  const roles = kinds.map((kind, index) => sourceRole(profile, request, kind, index))
  return (!usesFrames(request) || areFrames(kinds)) && profileAcceptsRoles(profile, roles)
}

export function referencesMatch(profile: ProfileInputs, request: RunRequest): boolean {
  const kinds = (request.referenceAssets ?? []).map(({ type }) => type)
  return admitsKinds(profile, request, kinds)
}
