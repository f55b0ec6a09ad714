/*
 * Works out which configuration a node must show once it is saved, and checks the form of such an
 * expectation. Resolving takes a request and the frozen descriptor and settles the model first,
 * then the spec, then the choices within that spec, filling gaps from defaults on the way. Values
 * are compared with what the descriptor offers, and the error code tells whether the request or
 * the catalogue is to blame. A resolved media selection ends in the same check that an expectation
 * from elsewhere goes through, so both keep one form.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, plainRecord } from '#shared/kit/records.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { values as imageControlValues } from '../catalogue/image-controls.ts'
import { MEDIA_SPEC_DEFAULTS_V1_SCHEMA } from '../catalogue/media-spec-defaults.ts'
import type {
  AudioRange,
  AvailableMediaCatalog,
  NodeConfigurationRequest,
  PublicAudioSpec,
  PublicImageSpec,
  PublicVideoSpec,
} from '../catalogue/types.ts'
import { assertBoundedTablePlanData } from '../formats/bounded-plan-data.ts'
import type { PublicDescriptor } from './descriptor.ts'
import { cleanNodeConfigurationRequest } from './requested-configuration.ts'

/** The choices that a created or changed media node must show once it is saved. */
export type ExpectedSelection = Omit<NodeConfigurationRequest, 'snapshotDigest'> & {
  readonly modelChoiceId: string
  readonly specChoiceId: string
}

/**
 * A text node has nothing to select, so it carries neither digest nor selection.
 */
export type ExpectedBasicConfiguration =
  | { readonly kind: 'text' }
  | { readonly kind: MediaKind; readonly mediaSnapshotDigest: string; readonly selection: ExpectedSelection }

const CODE = 'ASSISTANT_PROVIDER_CANVAS_BASIC_CONFIGURATION_V2'
/** The caller chose what is not offered. */
export const CONFIGURATION_ARGUMENTS_INVALID = `${CODE}_ARGUMENTS_INVALID`
/** The catalogue itself offers nothing that would do. */
export const CONFIGURATION_INVALID = `${CODE}_INVALID`

const badChoice: Fail = () => {
  throw codedError(CONFIGURATION_ARGUMENTS_INVALID)
}
const badCatalogue: Fail = () => {
  throw codedError(CONFIGURATION_INVALID)
}

const MEDIA_KINDS = ['image', 'video', 'audio'] as const
const CONTROLS = ['imageWeight', 'stylize', 'chaos', 'raw', 'seed', 'weird']
const AUDIO_CHOICES = ['voiceChoiceId', 'formatChoiceId', 'language', 'speed', 'pitch', 'volume'] as const
/**
 * The selection built by audioSelection or pictureSelection is checked against these keys at the
 * end of resolving. A choice added there must be added here too, or the resolved value is refused
 * as the catalogue's fault.
 */
const SELECTION_KEYS: Readonly<Record<MediaKind, readonly [required: readonly string[], optional: readonly string[]]>> =
  {
    image: [['modelChoiceId', 'specChoiceId', 'aspectRatio'], CONTROLS],
    video: [['modelChoiceId', 'specChoiceId', 'aspectRatio', 'durationId', 'generateAudio'], []],
    audio: [['modelChoiceId', 'specChoiceId'], AUDIO_CHOICES],
  }
const MAX_BYTES = 8_192

export function cleanExpectedBasicConfigurationV2(value: unknown): ExpectedBasicConfiguration {
  const copy = assertBoundedTablePlanData(value, MAX_BYTES)
  // The kind is read before the exact keys are checked, because it decides which keys are allowed.
  const { kind } = plainRecord(copy, badCatalogue)
  if (kind === 'text') {
    exactRecord(copy, ['kind'], badCatalogue)
    return Object.freeze({ kind })
  }
  if (!isOneOf(kind, MEDIA_KINDS)) return badCatalogue()
  const { mediaSnapshotDigest: snapshotDigest, selection } = exactRecord(
    copy,
    ['kind', 'mediaSnapshotDigest', 'selection'],
    badCatalogue,
  )
  const [required, optional] = SELECTION_KEYS[kind]
  const choices = exactRecord(selection, required, badCatalogue, optional) as unknown as ExpectedSelection
  // The request form calls the digest snapshotDigest, so it goes in under that name and is taken
  // out again. Only the choices are left to compare.
  const { snapshotDigest: mediaSnapshotDigest, ...normalized } = cleanNodeConfigurationRequest(kind, {
    ...choices,
    snapshotDigest,
  })
  // A difference between the given choices and their normal form is refused, not quietly repaired,
  // so what is returned needs no further normalizing.
  if (canonicalJson(normalized) !== canonicalJson(choices)) badCatalogue()
  return Object.freeze({ kind, mediaSnapshotDigest, selection: choices })
}

export interface ConfigurationChoice {
  readonly kind: MediaKind | 'text'
  readonly configuration?: NodeConfigurationRequest
}

/** Takes a value that is offered; otherwise whoever chose it is to blame. */
type Offered = (name: keyof NodeConfigurationRequest, isOffered: boolean) => void

function isInRange(value: unknown, range: AudioRange | undefined): boolean {
  // The comparison is negated as a whole so that NaN, for which both halves are false, is refused
  // too. A field without a range is not offered at all.
  if (typeof value !== 'number' || !range || !(value >= range.min && value <= range.max)) return false
  // Counts the steps from min and allows a tiny error, since decimal steps are not exact in
  // binary. With min 0.5 and step 0.1, 0.7 gives about 2 and passes, while 1.35 gives about 8.5
  // and fails. Without a step, each value within the bounds passes.
  const steps = range.step === undefined ? 0 : (value - range.min) / range.step
  return Math.abs(steps - Math.round(steps)) <= 1e-7
}

function audioSelection(request: NodeConfigurationRequest, spec: PublicAudioSpec, offered: Offered) {
  const { snapshotDigest: _digest, modelChoiceId: _model, specChoiceId: _spec, ...chosen } = request
  const { fields, voices, formats, languages, ranges, defaults } = spec
  // Catches a field such as aspectRatio, which the loop over the audio choices below would never
  // look at. Only the request can name such a field, so the caller is blamed directly.
  if (!Object.keys(chosen).every((field) => isOneOf(field, fields))) badChoice()
  const isOffered = (name: (typeof AUDIO_CHOICES)[number], value: unknown): boolean => {
    if (name === 'voiceChoiceId') return voices?.some(({ choiceId }) => choiceId === value) ?? false
    if (name === 'formatChoiceId') return formats?.some(({ choiceId }) => choiceId === value) ?? false
    if (name === 'language') return languages?.some((language) => language === value) ?? false
    return isInRange(value, ranges?.[name])
  }
  const entries = AUDIO_CHOICES.map((name) => {
    // The request wins over the spec's default, and the default is checked as well. A field with
    // neither stays undefined and is dropped at the end.
    const value = request[name] ?? defaults[name]
    if (value !== undefined) offered(name, isOffered(name, value))
    return [name, value]
  })
  return withoutAbsent(Object.fromEntries(entries) as Partial<ExpectedSelection>)
}

interface PictureBase {
  readonly aspectRatio: string
  readonly durationId?: string
  readonly generateAudio?: boolean
}

function pictureSelection(
  kind: 'image' | 'video',
  request: NodeConfigurationRequest,
  spec: PublicImageSpec | PublicVideoSpec,
  base: PictureBase,
  offered: Offered,
) {
  const aspectRatio = request.aspectRatio ?? base.aspectRatio
  offered('aspectRatio', spec.aspectRatios.includes(aspectRatio))
  // The base holds no image controls, so these come from the spec's controls and the request
  // alone.
  if (kind === 'image') return { aspectRatio, ...imageControlValues((spec as PublicImageSpec).imageControls, request) }
  const { durationIds, canGenerateAudio } = spec as PublicVideoSpec
  // These defaults replace only undefined, so an explicit false for generateAudio is kept.
  const { durationId = base.durationId!, generateAudio = base.generateAudio! } = request
  offered('durationId', durationIds.includes(durationId))
  // A silent video needs nothing from the spec; only a wish for sound does.
  offered('generateAudio', !generateAudio || canGenerateAudio)
  return { aspectRatio, durationId, generateAudio }
}

/**
 * What a new node must be saved with, from the catalogue as it was frozen for the run. An explicit choice that is not
 * offered is the caller's fault; a default that does not hold is the catalogue's.
 */
export function resolveExpectedBasicConfigurationV2(
  { kind, configuration }: ConfigurationChoice,
  {
    mediaConfiguration,
    mediaSpecDefaultsV1: specDefaults,
  }: Pick<PublicDescriptor, 'mediaConfiguration' | 'mediaSpecDefaultsV1'>,
): ExpectedBasicConfiguration {
  if (kind === 'text') return Object.freeze({ kind })
  if (!mediaConfiguration.available) return badCatalogue()
  const { snapshotDigest, kinds } = mediaConfiguration
  // A missing configuration becomes a request with nothing but the digest, so each lookup below
  // falls through to a default.
  const request = configuration ?? { snapshotDigest }
  // A request made against another snapshot is refused before any of its ids is looked up.
  if (request.snapshotDigest !== snapshotDigest) badChoice()
  // Blame depends on whether the request named the field. Both functions throw, so nothing after a
  // failed check runs, and the non-null assertions on model and spec below rest on that.
  const offered: Offered = (name, isOffered) => {
    if (!isOffered) (request[name] === undefined ? badCatalogue : badChoice)()
  }

  const { models, defaultSelection: usual } = kinds[kind] as AvailableMediaCatalog['kinds']['image']
  const modelChoiceId = request.modelChoiceId ?? usual?.modelChoiceId
  const model = models.find(({ choiceId }) => choiceId === modelChoiceId)
  offered('modelChoiceId', model !== undefined)
  // The kind's usual spec goes only with its usual model; another model brings its own default. An
  // audio model may have none, and if the request does not name a spec then, the check below
  // blames the catalogue.
  const usualSpec = modelChoiceId === usual?.modelChoiceId ? usual?.specChoiceId : model!.defaultSpecChoiceId
  const specChoiceId = request.specChoiceId ?? usualSpec
  const spec = model!.specs.find(({ choiceId }) => choiceId === specChoiceId)
  offered('specChoiceId', spec !== undefined)
  const ids = { modelChoiceId: modelChoiceId!, specChoiceId: specChoiceId! }

  function choices(): object {
    if (kind === 'audio') return audioSelection(request, spec as unknown as PublicAudioSpec, offered)
    // Picture defaults come from a separate table, which counts only if its schema and digest both
    // fit this snapshot. An entry for this very pair of model and spec is needed even when the
    // request names all the values itself.
    const areOwn =
      specDefaults?.schema === MEDIA_SPEC_DEFAULTS_V1_SCHEMA && specDefaults.mediaSnapshotDigest === snapshotDigest
    const base =
      areOwn &&
      specDefaults[kind as 'image' | 'video'].find(
        (entry) => entry.modelChoiceId === ids.modelChoiceId && entry.specChoiceId === ids.specChoiceId,
      )
    return pictureSelection(kind as 'image' | 'video', request, spec!, base || badCatalogue(), offered)
  }
  return cleanExpectedBasicConfigurationV2({
    kind,
    mediaSnapshotDigest: snapshotDigest,
    selection: { ...ids, ...choices() },
  })
}
