/*
 * Rebuilds a media snapshot field by field and accepts it only if the rebuilt copy equals what was
 * given. The readers settle the shape first, going from kind to models to specs and then to the
 * default selection. After that checkKind compares the parts with one another, such as a default
 * with the choices it must come from. Readers pick the fields they know and drop the rest, so it
 * is the comparison at the end that refuses an unknown one. A new public field must therefore be
 * added to its reader, or snapshots that carry it are refused.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf, unique, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { clean as cleanImageControls } from '../catalogue/image-controls.ts'
import { AUDIO_LANGUAGES, type ChoiceKind } from '../catalogue/node-choice.ts'
import { MEDIA_SNAPSHOT_SCHEMA, type AudioCapabilityKind, type SafeMediaCatalogSnapshot } from '../catalogue/types.ts'
import { createLabelledReaders } from './labelled-values.ts'

// The page makes the list of models that the assistant may choose from; the main process believes none of it. A field
// that the public form does not know refuses the whole list.

export const SNAPSHOT_INVALID = 'ASSISTANT_NODE_CAPABILITY_VIEW_SNAPSHOT_INVALID'
export const UNAVAILABLE_REASONS = ['catalog-unavailable', 'no-safe-default-route', 'safe-summary-limit'] as const
/**
 * The satisfies clause checks that each entry is a known kind, not that the list is complete. A
 * kind added to the type must be added here by hand.
 */
const CAPABILITY_KINDS = [
  'generate',
  'speech',
  'transcribe',
  'voice-clone',
  'voice-design',
] as const satisfies readonly AudioCapabilityKind[]
/**
 * A spec may list voiceDescription among its fields, but it has no reader for a default, a range
 * or choices here.
 */
const AUDIO_FIELDS = ['language', 'voiceChoiceId', 'formatChoiceId', 'speed', 'pitch', 'volume', 'voiceDescription']
const RANGES = ['speed', 'pitch', 'volume'] as const
const MAX_MODELS = 128
const MAX_SPECS = 128
const MAX_CHOICES = 128

const fail = (text: string): never => {
  throw codedError(SNAPSHOT_INVALID, text)
}
const read = createLabelledReaders(fail)

/**
 * The prefix is part of the id, so a spec's id cannot pass where a model's is wanted.
 */
const CHOICE_PATTERNS: Readonly<Record<ChoiceKind, RegExp>> = {
  model: /^model-[a-f0-9]{48}$/,
  spec: /^spec-[a-f0-9]{48}$/,
  voice: /^voice-[a-f0-9]{48}$/,
  format: /^format-[a-f0-9]{48}$/,
}
export const isChoiceId = (value: unknown, kind: ChoiceKind): value is string => matches(value, CHOICE_PATTERNS[kind])

interface Choice {
  readonly choiceId: string
  readonly label: string
}

/**
 * Returns the id and label alone. The caller reads what else belongs to the item and adds it to
 * the result.
 */
function readChoice({ choiceId, label }: UnknownRecord, kind: ChoiceKind, name: string): Choice {
  if (!isChoiceId(choiceId, kind)) return fail(`${name} choice is invalid`)
  return { choiceId, label: read.text(label, `${name} label`, 80) }
}

function readChoices(value: unknown, kind: ChoiceKind, name: string): readonly Choice[] | undefined {
  // An absent list stays absent: an empty one in its place would differ from the original in the
  // final comparison.
  if (value === undefined) return undefined
  const choices = read.list(value, name, MAX_CHOICES, (item, index) =>
    readChoice(read.record(item, `${name} ${index}`), kind, `${name} ${index}`),
  )
  // Only ids must differ; two choices may share a label.
  const isDistinct = unique(choices.map(({ choiceId }) => choiceId)).length === choices.length
  return isDistinct ? choices : fail(`${name} contains duplicate choices`)
}

function readRange(value: unknown, name: string): UnknownRecord | undefined {
  if (value === undefined) return undefined
  const range = read.record(value, name)
  const [min, max] = [read.number(range.min, `${name} min`), read.number(range.max, `${name} max`)]
  const defaultValue = read.number(range.defaultValue, `${name} default`)
  // Both bounds are included, and min may equal max. With 0.5 to 2, a default of 2 passes and 2.1
  // fails.
  if (min > max || defaultValue < min || defaultValue > max) fail(`${name} bounds are invalid`)
  const step = range.step === undefined ? undefined : read.number(range.step, `${name} step`)
  // A chosen value is later counted in steps by dividing by this number, so zero must not get
  // through.
  if (step !== undefined && step <= 0) fail(`${name} step is invalid`)
  return withoutAbsent({ defaultValue, max, min, step })
}

/** What an audio spec and the kind's default selection may both set. */
function readAudioDefaults(value: UnknownRecord, name: string, of: string): UnknownRecord {
  const { formatChoiceId, language, voiceChoiceId } = value
  if (language !== undefined && !isOneOf(language, AUDIO_LANGUAGES)) fail(`${name} default language is invalid`)
  if (voiceChoiceId !== undefined && !isChoiceId(voiceChoiceId, 'voice')) fail(`${name} default voice is invalid`)
  if (formatChoiceId !== undefined && !isChoiceId(formatChoiceId, 'format')) fail(`${name} default format is invalid`)
  // Only the general limit for numbers applies here, since the ranges are not at hand. Whether a
  // default fits its range is checked in checkAudioSpec.
  const numbers = RANGES.map((field) => [
    field,
    value[field] === undefined ? undefined : read.number(value[field], `${of} ${field}`),
  ])
  return withoutAbsent({ language, voiceChoiceId, formatChoiceId, ...Object.fromEntries(numbers) })
}

function readAudioSpec(spec: UnknownRecord, name: string): UnknownRecord {
  const capabilityKind = read.text(spec.capabilityKind, `${name} capability kind`, 40)
  if (!isOneOf(capabilityKind, CAPABILITY_KINDS)) fail(`${name} capability kind is unsupported`)
  const ranges = spec.ranges === undefined ? {} : read.record(spec.ranges, `${name} ranges`)
  const cleanRanges = withoutAbsent(
    Object.fromEntries(RANGES.map((field) => [field, readRange(ranges[field], `${name} ${field} range`)])),
  )
  const defaults = spec.defaults === undefined ? {} : read.record(spec.defaults, `${name} defaults`)
  // Empty ranges are left out, so a snapshot that spells out an empty ranges object is refused in
  // the end. Defaults work the other way round: they are written even when empty, so a snapshot
  // must carry them for each audio spec.
  return withoutAbsent({
    capabilityKind,
    fields: read.texts(spec.fields, `${name} fields`, 16),
    defaults: readAudioDefaults(defaults, name, `${name} default`),
    languages: spec.languages === undefined ? undefined : read.texts(spec.languages, `${name} languages`, 3),
    voices: readChoices(spec.voices, 'voice', `${name} voices`),
    formats: readChoices(spec.formats, 'format', `${name} formats`),
    ranges: Object.keys(cleanRanges).length > 0 ? cleanRanges : undefined,
  })
}

/**
 * Keyed by MediaKind, so a kind added to that type does not compile until it has a reader.
 */
const SPEC_READERS: Readonly<Record<MediaKind, (spec: UnknownRecord, name: string) => UnknownRecord>> = {
  image: ({ aspectRatios, imageControls }, name) =>
    withoutAbsent({
      aspectRatios: read.texts(aspectRatios, `${name} aspect ratios`),
      imageControls: imageControls === undefined ? undefined : cleanImageControls(imageControls),
    }),
  video: ({ aspectRatios, canGenerateAudio, durationIds }, name) => ({
    aspectRatios: read.texts(aspectRatios, `${name} aspect ratios`),
    durationIds: read.texts(durationIds, `${name} durations`),
    canGenerateAudio:
      typeof canGenerateAudio === 'boolean' ? canGenerateAudio : fail(`${name} audio capability is invalid`),
  }),
  audio: readAudioSpec,
}

function readModel(value: unknown, kind: MediaKind, name: string) {
  const model = read.record(value, name)
  const choice = readChoice(model, 'model', name)
  const specs = read.list(model.specs, `${kind} model specs`, MAX_SPECS, (item, index) => {
    const specName = `${kind} spec ${index}`
    const spec = read.record(item, specName)
    return { ...readChoice(spec, 'spec', specName), ...SPEC_READERS[kind](spec, specName) }
  })
  const specIds = specs.map(({ choiceId }) => choiceId)
  // Spec ids need to differ only within their own model. Lookups take the first match, so a second
  // spec with the same id could never be reached.
  if (unique(specIds).length < specIds.length) fail(`${kind} model has duplicate specs`)
  const { defaultSpecChoiceId, defaultSpecPolicy } = model
  // Only an audio model may leave its default spec open, and it must say so with this policy.
  // Having both the policy and a default is refused below, as is having neither.
  if (kind === 'audio' && defaultSpecPolicy === 'explicit-spec-v1' && defaultSpecChoiceId === undefined) {
    return { ...choice, defaultSpecPolicy, specs }
  }
  // A model without specs fails here as well, since no default can belong to it.
  if (defaultSpecPolicy !== undefined || !specIds.includes(defaultSpecChoiceId as string)) {
    fail(`${kind} model default spec does not belong to that model`)
  }
  return { ...choice, defaultSpecChoiceId, specs }
}

function readDefaultSelection(value: unknown, kind: MediaKind): UnknownRecord | undefined {
  if (value === undefined) return undefined
  const selection = read.record(value, `${kind} default selection`)
  const { generateAudio, modelChoiceId, specChoiceId } = selection
  if (!isChoiceId(modelChoiceId, 'model') || !isChoiceId(specChoiceId, 'spec')) {
    fail(`${kind} default selection choices are invalid`)
  }
  const ids = { modelChoiceId, specChoiceId }
  // The audio defaults lie beside the ids here, while a spec keeps them under defaults. That is
  // why checkKind separates them again before it compares the two.
  if (kind === 'audio') return { ...ids, ...readAudioDefaults(selection, 'audio', 'audio default') }
  const aspectRatio = read.text(selection.aspectRatio, `${kind} default aspect ratio`, 24)
  if (kind === 'image') return { aspectRatio, ...ids }
  const durationId = read.text(selection.durationId, 'video default duration', 24)
  return typeof generateAudio === 'boolean'
    ? { aspectRatio, durationId, generateAudio, ...ids }
    : fail('video default audio choice is invalid')
}

export interface PublicKindProjection {
  readonly models: readonly (ReturnType<typeof readModel> & UnknownRecord)[]
  readonly defaultSelection?: UnknownRecord
}

/** What of one kind is public. Unknown fields are left out. */
export function projectKind(value: unknown, kind: MediaKind, name: string): PublicKindProjection {
  // Only the shape is settled here. Whether the default selection names a model and spec from this
  // list is left to checkKind, which has to be run separately.
  const entry = read.record(value, name)
  const models = read.list(entry.models, `${kind} models`, MAX_MODELS, (item, index) =>
    readModel(item, kind, `${kind} model ${index}`),
  )
  if (unique(models.map(({ choiceId }) => choiceId)).length < models.length) {
    fail(`${kind} models contain duplicate choices`)
  }
  return withoutAbsent({ models, defaultSelection: readDefaultSelection(entry.defaultSelection, kind) })
}

function checkAudioSpec(spec: UnknownRecord): void {
  // Expects a spec that readAudioSpec has made. The cast only repeats to the compiler what was
  // checked there, and the fallbacks stand for the parts that were left out.
  const {
    defaults,
    fields,
    formats = [],
    languages = [],
    ranges = {},
    voices = [],
  } = spec as {
    readonly defaults: Readonly<Record<string, string | number>>
    readonly fields: readonly string[]
    readonly languages?: readonly string[]
    readonly voices?: readonly Choice[]
    readonly formats?: readonly Choice[]
    readonly ranges?: Readonly<Record<string, { readonly min: number; readonly max: number }>>
  }
  if (!fields.every((field) => AUDIO_FIELDS.includes(field))) fail('audio has an unsupported field')
  // No default passes with any choices. A default voice in a spec that lists no voices is refused,
  // because the missing list counts as empty.
  const isOffered = (choices: readonly Choice[], id: unknown) =>
    id === undefined || choices.some(({ choiceId }) => choiceId === id)
  if (!isOffered(voices, defaults['voiceChoiceId']) || !isOffered(formats, defaults['formatChoiceId'])) {
    fail('audio default is outside its choices')
  }
  const language: unknown = defaults['language']
  // The whole list must be known languages, even if no default is set; a default must also be in
  // the list.
  const isKnown = languages.every((each) => isOneOf(each, AUDIO_LANGUAGES))
  if (!isKnown || (language !== undefined && !(languages as readonly unknown[]).includes(language))) {
    fail('audio language is outside its choices')
  }
  for (const field of RANGES) {
    const [value, range] = [defaults[field], ranges[field]]
    // A default needs a range to lie in: speed 1 passes with 0.5 to 2 and fails when the spec has
    // no range for speed.
    const isWithin = typeof value === 'number' && range && value >= range.min && value <= range.max
    if (value !== undefined && !isWithin) fail('audio default is outside its range')
  }
}

function checkKind(kind: MediaKind, { defaultSelection, models }: PublicKindProjection): void {
  // Runs before the early return below, so audio specs are checked even if the kind has no default
  // selection.
  if (kind === 'audio') for (const { specs } of models) for (const spec of specs) checkAudioSpec(spec)
  if (!defaultSelection) return
  // With the ids and the picture fields taken out, the rest holds just the audio defaults.
  const { aspectRatio, durationId, generateAudio, modelChoiceId, specChoiceId, ...audio } = defaultSelection
  const spec: UnknownRecord | undefined = models
    .find(({ choiceId }) => choiceId === modelChoiceId)
    ?.specs.find(({ choiceId }) => choiceId === specChoiceId)
  if (!spec) return fail(`${kind} default selection is outside the catalog`)
  if (kind === 'audio') {
    // The kind's default must repeat the defaults of its spec in full. If the spec sets speed 1, a
    // selection that leaves speed out is refused, just as one with speed 1.2 is.
    if (canonicalJson(audio) !== canonicalJson(spec.defaults))
      fail('audio kind default does not match its default spec')
    return
  }
  const offers = (list: unknown, value: unknown) => (list as readonly unknown[]).includes(value)
  if (!offers(spec.aspectRatios, aspectRatio)) fail(`${kind} default aspect is outside the catalog`)
  // Sound that is off passes with any spec; sound that is on needs one that can generate it.
  if (kind === 'video' && (!offers(spec.durationIds, durationId) || (generateAudio && !spec.canGenerateAudio))) {
    fail('video defaults are outside the catalog')
  }
}

function projectSnapshot(snapshot: UnknownRecord): UnknownRecord {
  const { available, reason, schema, snapshotDigest } = snapshot
  if (schema !== MEDIA_SNAPSHOT_SCHEMA || typeof available !== 'boolean' || !matches(snapshotDigest, HEX64_PATTERN)) {
    return fail('media snapshot header is invalid')
  }
  // The given kinds are not read here but replaced by an empty object, so an unavailable snapshot
  // that still lists models fails the final comparison. In the same way an available one must not
  // carry a reason, as the branch below drops it.
  if (!available) {
    if (!isOneOf(reason, UNAVAILABLE_REASONS)) fail('media snapshot unavailable reason is invalid')
    return { available, schema, snapshotDigest, kinds: {}, reason }
  }
  const entries = read.record(snapshot.kinds, 'media snapshot kinds')
  // Goes through the known kinds and not the keys of the record: each of them needs an entry, and
  // an additional one is dropped here and refused later.
  const kinds = MEDIA_KINDS.map((kind) => {
    const projection = projectKind(entries[kind], kind, `${kind} capabilities`)
    checkKind(kind, projection)
    return [kind, projection] as const
  })
  // One kind with both models and a default selection is enough; the others may come without a
  // default.
  const isUsable = kinds.some(([, { defaultSelection, models }]) => models.length > 0 && defaultSelection)
  if (!isUsable) fail('no usable media kind is present')
  return { available, schema, snapshotDigest, kinds: Object.fromEntries(kinds) }
}

export function cleanAssistantNodeConfigurationSnapshotV1(value: unknown): SafeMediaCatalogSnapshot {
  const snapshot = read.record(value, 'media snapshot')
  const projection = projectSnapshot(snapshot)
  // For example, a model with an additional price field is rebuilt without it, so the two texts
  // differ and the whole snapshot is refused, not just that model.
  if (canonicalJson(projection) !== canonicalJson(snapshot)) {
    fail('media snapshot contains non-public or unexpected fields')
  }
  // The result is the rebuilt projection, frozen throughout, and not the object that was passed
  // in.
  return deepFreeze(projection) as unknown as SafeMediaCatalogSnapshot
}
