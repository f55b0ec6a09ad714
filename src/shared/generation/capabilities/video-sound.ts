/*
 * Handles video models that sell the same quality as separate specs with and without sound. Specs
 * whose ids match once the sound words are removed form one quality group, and a wish for sound
 * then picks a spec within that group. Two further functions tell whether a spec or its profiles
 * settle the sound by themselves.
 */
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { namedSpecs, specWithId } from '../catalog/routed-model.ts'
import { specAudioMode, type SpecAudioMode } from '../catalog/spec-texts.ts'
import { normalizeGenerationInputHints } from '#shared/models/inputs/input-hints.ts'

/** The specs of one quality, which differ in sound alone. */
export interface VideoQualityGroup {
  readonly id: string
  readonly label: string
  readonly specs: readonly CloudModelSpec[]
  readonly defaultSpec: CloudModelSpec
}

/**
 * The global flag makes replace remove repeated marks. It also gives the pattern a moving position
 * under test or exec, so keep it to replace.
 */
const SOUND_WORDS = /[-_\s·/(（]*(?:no[-_\s]?audio|(?:with[-_\s]?)?audio|silent|mute|有声|无声)[)）]?/gi

/**
 * "720p-no-audio" becomes "720p". A text made of sound words alone, such as "audio", is kept
 * whole, so the result does not become empty.
 */
const withoutSoundWords = (text: string) => text.replace(SOUND_WORDS, '').trim() || text
const firstWithMode = (specs: readonly CloudModelSpec[], mode: SpecAudioMode | undefined) =>
  specs.find((spec) => specAudioMode(spec) === mode)

export function listVideoQualityGroups(model: PageCatalogModel): VideoQualityGroup[] {
  const specsOfQuality = new Map<string, CloudModelSpec[]>()
  for (const spec of namedSpecs(model)) {
    const id = withoutSoundWords(spec.id)
    specsOfQuality.set(id, [...(specsOfQuality.get(id) ?? []), spec])
  }
  return [...specsOfQuality].map(([id, specs]) => {
    // Prefers the model's own default, then a silent spec, then one that does not mention sound.
    // The last resort exists because a group is created with its first spec.
    const defaultSpec =
      specWithId(specs, model.defaultSpecId) ??
      firstWithMode(specs, 'silent') ??
      firstWithMode(specs, undefined) ??
      specs[0]!
    return {
      id,
      label: specs.length > 1 ? withoutSoundWords(defaultSpec.label) : defaultSpec.label,
      specs,
      defaultSpec,
    }
  })
}

export function findQualityGroup(groups: readonly VideoQualityGroup[], id: unknown): VideoQualityGroup | undefined {
  // Accepts the id of a group or of a spec inside it, so a stored spec id still finds its quality.
  return groups.find((group) => group.id === trimmedText(id) || specWithId(group.specs, id))
}

export function selectVideoSpecForAudio(
  model: PageCatalogModel,
  specId: string | undefined,
  wantsSound: boolean,
): string {
  const groups = listVideoQualityGroups(model)
  const group = findQualityGroup(groups, specId) ?? groups[0]
  if (!group) return trimmedText(specId)
  const { specs, defaultSpec } = group
  // A spec with no stated sound mode is the second choice. If a group holds only a spec with sound
  // and silence is wanted, the requested spec stays, so the wish is not always met.
  const bySound = firstWithMode(specs, wantsSound ? 'audio' : 'silent') ?? firstWithMode(specs, undefined)
  return (bySound ?? specWithId(specs, specId) ?? defaultSpec).id
}

/** The sound setting that every profile of a spec fixes, when they do. */
export function findFixedVideoAudioSetting(
  hints: unknown,
  specId: string,
  lineId?: string | null,
): boolean | undefined {
  // Only profiles for this spec and line count; an empty or missing line id matches the profiles
  // whose line is null.
  const profiles = normalizeGenerationInputHints(hints)?.profiles ?? []
  const settings = profiles
    .filter(
      (profile) =>
        profile.operation === 'video.generate' && profile.specId === specId && profile.lineId === (lineId || null),
    )
    .map(({ parameterSchema: { audioEnabled } }) =>
      audioEnabled?.type === 'enum' &&
      audioEnabled.values.length === 1 &&
      audioEnabled.values[0] === audioEnabled.default
        ? audioEnabled.default
        : undefined,
    )
  const [first] = settings
  // One profile that leaves the sound open, or differs from the first, makes the answer undefined,
  // and so does an empty list.
  return typeof first === 'boolean' && settings.every((setting) => setting === first) ? first : undefined
}

/** Nothing for a spec that says nothing about sound. */
export function soundAllowedBySpec(spec: CloudModelSpec, wantsSound: boolean): boolean | undefined {
  // A spec that supports both follows the wish. Otherwise its mode is the answer, so a spec with
  // sound gives true even when silence is wanted.
  if (spec.audioSupported) return wantsSound
  const mode = specAudioMode(spec)
  return mode && mode === 'audio'
}
