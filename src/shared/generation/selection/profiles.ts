/*
 * Finds the input profiles that apply to a spec and line, and derives roles, parameter values and
 * hint texts from them. Raw hints are normalised before they are read, so missing hints lead to
 * empty results rather than errors. findUniqueKindProfile gives references their roles separately
 * for every operation of the requested kind and accepts an answer only when a single profile
 * remains; describeProfileInputHints turns that profile into text.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { unique, type UnknownRecord } from '#shared/kit/values.ts'
import { mediaKindsOf, type LinkedReference } from '../capabilities/video-references.ts'
import { normalizeGenerationInputHints, type GenerationInputProfile } from '#shared/models/inputs/input-hints.ts'
import type { ProfileInputs, ReferenceRole, ReferenceRule } from '#shared/models/inputs/input-profile.ts'
import { selectGenerationInputHints } from '#shared/models/inputs/profile-matching.ts'

export type HintedModel = { readonly generationInputHints?: unknown } | null | undefined

export interface ProfileQuery {
  readonly model: HintedModel
  readonly kind: MediaKind
  readonly specId: string
  readonly lineId?: string | null
  readonly parameters?: UnknownRecord
  readonly references?: readonly LinkedReference[]
  readonly inputMode?: string
}

const ROLE_LABELS: Partial<Record<ReferenceRole, string>> = { first_frame: '首帧', last_frame: '尾帧' }

export function profilesOfSpec(hints: unknown, specId: string, lineId?: string | null): GenerationInputProfile[] {
  const profiles = normalizeGenerationInputHints(hints)?.profiles ?? []
  // Line matching is exact. An undefined or empty lineId becomes null and finds the profiles
  // without a line, and those profiles are not returned for a named line.
  return profiles.filter((profile) => profile.specId === specId && profile.lineId === (lineId || null))
}

/** The distinct text values that the profiles list for a parameter. */
export function enumTextsOf(profiles: readonly ProfileInputs[], name: string): string[] {
  const values = profiles.flatMap(({ parameterSchema: { [name]: descriptor } }) =>
    descriptor?.type === 'enum' ? descriptor.values : [],
  )
  // Numeric and boolean values are dropped, so an enum holding just the number 5 yields an empty
  // list.
  return unique(values.filter((value) => typeof value === 'string'))
}

export function referenceRolesOf(
  references: readonly LinkedReference[],
  operation: string,
  inputMode?: string,
): ReferenceRole[] {
  // Built anew on every call because shift consumes it. In first_last_frame mode three images
  // become first_frame, last_frame and image_reference, so the order of the references matters.
  const freeFrames: ReferenceRole[] = inputMode === 'first_last_frame' ? ['first_frame', 'last_frame'] : []
  return mediaKindsOf(references).map((kind): ReferenceRole => {
    if (kind === 'image') return freeFrames.shift() ?? 'image_reference'
    // An audio reference serves as the voice sample only when cloning a voice; for other
    // operations it is an audio_reference.
    return operation === 'audio.voice-clone' && kind === 'audio' ? 'voice_sample' : `${kind}_reference`
  })
}

export function findUniqueKindProfile(query: ProfileQuery): GenerationInputProfile | undefined {
  const { model, kind, specId, lineId, parameters, references = [], inputMode } = query
  const hints = model?.generationInputHints
  const operations = unique(profilesOfSpec(hints, specId, lineId).map(({ operation }) => operation))
  const fitting = operations
    .filter((operation) => operation.startsWith(`${kind}.`))
    .flatMap((operation) => {
      // Roles depend on the operation, so they have to be worked out inside this loop and not once
      // for the query.
      const referenceRoles = referenceRolesOf(references, operation, inputMode)
      const selected = selectGenerationInputHints(hints, { specId, lineId, operation, parameters, referenceRoles })
      return selected.status === 'known' ? selected.profile : []
    })
  // No match and several matches both give undefined; callers cannot tell the two apart.
  return fitting.length === 1 ? fitting[0] : undefined
}

function geometryHint({ role, imageGeometry }: ReferenceRule): string {
  if (!imageGeometry) return ''
  const { minWidth, minHeight, aspectRatio } = imageGeometry
  // Roles without a label of their own are described as a general reference picture.
  const size = `${ROLE_LABELS[role] ?? '参考图'}显示尺寸至少 ${minWidth}×${minHeight} px`
  if (!aspectRatio) return size
  const { min, max } = aspectRatio
  return `${size}，宽高比 ${min.numerator}:${min.denominator} 至 ${max.numerator}:${max.denominator}`
}

export function describeProfileInputHints(query: ProfileQuery): string {
  const profile = findUniqueKindProfile(query)
  if (!profile) return ''
  // Only an explicit maximum of 0 means that no prompt is needed; an absent limit does not.
  const needsNoPrompt = profile.inputLimits.promptCharacters?.max === 0
  return [needsNoPrompt && '只需参考素材，无需正文', ...profile.referenceRules.map(geometryHint)]
    .filter(Boolean)
    .join('；')
}
