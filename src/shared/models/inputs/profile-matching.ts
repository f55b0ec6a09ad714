/*
 * Finds the one profile that fits a request and checks a request's text against a profile.
 * Candidates are filtered from normalized hints by spec, line, operation, parameters and reference
 * roles, then narrowed by preferredProfiles; selection succeeds only if exactly one remains.
 * generationInputTextIssue stands apart from that path and works on a profile the caller already
 * holds.
 */
import { utf8Length } from '#primitives'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { preferredProfiles, promptIssue } from '../midjourney/image-controls.ts'
import { promptConstraintIssue } from './input-constraints.ts'
import { normalizeGenerationInputHints, type GenerationInputProfile } from './input-hints.ts'
import type { ProfileInputs } from './input-profile.ts'
import { parameterFits } from './parameter-values.ts'

export interface InputSelection {
  readonly specId: string
  /** Absent or empty for a model that the service routes itself. */
  readonly lineId?: string | null
  readonly operation: string
  /** One entry for each reference of the request. */
  readonly referenceRoles: readonly string[]
  readonly parameters?: UnknownRecord
  readonly ignoreParameters?: readonly string[]
}

export type SelectedInputHints =
  | { readonly status: 'known'; readonly profile: GenerationInputProfile }
  | { readonly status: 'unknown' }
  | { readonly status: 'unavailable'; readonly reason: 'ambiguous' | 'unsupported' }

/** A value that is absent or empty never settles a choice between profiles. */
export function generationProfileParametersMatch(
  { parameterSchema }: Pick<ProfileInputs, 'parameterSchema'>,
  parameters: UnknownRecord = {},
  ignoredNames: readonly string[] = [],
): boolean {
  // Without parameters this is true for any schema, so an empty request rules out no profile.
  return Object.entries(parameters).every(([name, value]) => {
    if (ignoredNames.includes(name) || value === undefined || value === '') return true
    // The own-property test keeps inherited names such as `constructor` from being taken for a
    // descriptor.
    const descriptor = Object.hasOwn(parameterSchema, name) ? parameterSchema[name] : undefined
    if (!descriptor) return false
    // 'source' passes wherever the schema has an aspectRatio at all, even if its descriptor does
    // not list that value.
    return (name === 'aspectRatio' && value === 'source') || parameterFits(value, descriptor)
  })
}

export function profileAcceptsRoles(
  { referenceRules, inputLimits }: Pick<ProfileInputs, 'referenceRules' | 'inputLimits'>,
  roles: readonly string[],
): boolean {
  // The total and the per-role counts are separate limits: two rules with a max of 2 each still
  // refuse four references when maxReferences is 3. The last test walks the rules, not the roles,
  // so a rule with a min of 1 fails when its role is missing from the request.
  return (
    roles.length <= inputLimits.maxReferences &&
    roles.every((role) => referenceRules.some((rule) => rule.role === role)) &&
    referenceRules.every((rule) => {
      const count = roles.filter((role) => role === rule.role).length
      return count >= rule.min && count <= rule.max
    })
  )
}

export function generationInputHintCandidates(hints: unknown, selection: InputSelection): GenerationInputProfile[] {
  // Absent and unavailable hints both end up as an empty list here; a caller that must tell them
  // apart has to look at the hints first.
  const profiles = normalizeGenerationInputHints(hints)?.profiles ?? []
  // A request whose roles are not an array matches nothing, instead of throwing in the role
  // checks.
  if (!Array.isArray(selection.referenceRoles)) return []
  const candidates = profiles.filter(
    (profile) =>
      profile.specId === selection.specId &&
      profile.lineId === (selection.lineId || null) &&
      profile.operation === selection.operation &&
      generationProfileParametersMatch(profile, selection.parameters, selection.ignoreParameters) &&
      profileAcceptsRoles(profile, selection.referenceRoles),
  )
  return preferredProfiles(candidates)
}

export function selectGenerationInputHints(hints: unknown, selection: InputSelection): SelectedInputHints {
  // Only undefined is unknown. The unavailable record has no profiles, so it runs on and ends as
  // unsupported.
  if (hints === undefined) return { status: 'unknown' }
  const [profile, ...others] = generationInputHintCandidates(hints, selection)
  if (!profile) return { status: 'unavailable', reason: 'unsupported' }
  return others.length > 0 ? { status: 'unavailable', reason: 'ambiguous' } : { status: 'known', profile }
}

/** Names the first text input that does not fit: `prompt`, `image-prompt-controls` or a text parameter. */
export function generationInputTextIssue(
  { imageControls, inputLimits, parameterSchema }: ProfileInputs,
  prompt: unknown,
  parameters: UnknownRecord = {},
): string | undefined {
  if (typeof prompt !== 'string') return 'prompt'
  // Comes before the length checks, so a prompt that breaks both rules is reported under its
  // controls.
  if (imageControls && promptIssue(prompt, imageControls.protocol)) return 'image-prompt-controls'
  // An empty prompt is judged by allowEmptyPrompt alone, any other by its bytes.
  if (prompt === '' ? !inputLimits.allowEmptyPrompt : utf8Length(prompt) > inputLimits.maxPromptUtf8Bytes) {
    return 'prompt'
  }
  if (inputLimits.promptCharacters && promptConstraintIssue(prompt, inputLimits)) return 'prompt'
  return Object.entries(parameterSchema).find(([name, descriptor]) => {
    // The default stands in for undefined only. An explicit empty string is judged as given and
    // fails where allowEmpty is false.
    const value = parameters[name] === undefined ? descriptor.default : parameters[name]
    return descriptor.type === 'text' && !parameterFits(value, descriptor)
  })?.[0]
}
