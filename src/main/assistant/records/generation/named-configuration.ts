/*
 * Turns the names and settings given for an image, video or audio node into catalogue choices, and
 * back into words for the reply. The arguments are checked for shape, then a model is chosen, then
 * one of its specs, then the settings that the spec lists. The shared resolver has the last word
 * on the combination. Starting values come from the node, the user's default or the catalogue, in
 * that order. Each refusal throws one code with a message in the user's language.
 */
import type { PublicDescriptor } from '#shared/assistant/capabilities/descriptor.ts'
import {
  type ExpectedBasicConfiguration,
  type ExpectedSelection,
  resolveExpectedBasicConfigurationV2,
} from '#shared/assistant/capabilities/expected-configuration.ts'
import type { NodeConfigurationRequest } from '#shared/assistant/catalogue/types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { isFiniteNumber, isOneOf, isRecord, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { FIELDS, pickValues, V1_FIELDS } from '#shared/models/midjourney/image-controls.ts'
import type { ImageCatalogChoices } from './images/catalog.ts'
import { assertQualifiedImageSelection } from './images/choices.ts'

// The model names settings as the user reads them. Here they become the choices of the catalogue.

/** Which image parameters a run knows: none, the first ones, or all. */
export interface ImageControlSupport {
  readonly first: boolean
  readonly all: boolean
}
export const NO_IMAGE_CONTROLS: ImageControlSupport = Object.freeze({ first: false, all: false })
/**
 * When both flags are set, the full list wins. With neither there are no controls, and such a key
 * is refused as unknown.
 */
const controlsOf = ({ first, all }: ImageControlSupport): readonly string[] => (all ? FIELDS : first ? V1_FIELDS : [])

/**
 * Used for text without a length of its own, which here is only the kind.
 */
const MAX_TEXT = 128
/**
 * Numbers carry no range here, and the shape check asks only that they are finite. Whether a value
 * suits the spec is settled by the resolver later.
 */
const PROPERTIES = {
  kind: { type: 'string', enum: MEDIA_KINDS },
  model: { type: 'string', minLength: 1, maxLength: 128, description: '界面显示的模型名称。不填采用当前默认模型。' },
  spec: {
    type: 'string',
    minLength: 1,
    maxLength: 128,
    description: '界面显示的规格名称。不填采用所选模型的默认规格。',
  },
  aspectRatio: { type: 'string', maxLength: 16 },
  duration: { type: 'string', maxLength: 24 },
  generateAudio: { type: 'boolean' },
  voice: { type: 'string', maxLength: 128 },
  format: { type: 'string', maxLength: 32 },
  language: { type: 'string', maxLength: 32 },
  speed: { type: 'number' },
  pitch: { type: 'number' },
  volume: { type: 'number' },
} as const
/**
 * The schema lists the settings of all kinds together; this table narrows them to those that fit
 * the chosen kind.
 */
const SETTINGS_OF: Readonly<Record<MediaKind, readonly string[]>> = {
  image: ['aspectRatio'],
  video: ['aspectRatio', 'duration', 'generateAudio'],
  audio: ['voice', 'format', 'language', 'speed', 'pitch', 'volume'],
}

/**
 * The validity check reads its properties from this same schema, so a setting added here is
 * described and accepted at once.
 */
export function parametersFor(support: ImageControlSupport) {
  const controls = controlsOf(support).map((key) => [key, { type: key === 'raw' ? 'boolean' : 'number' }])
  return {
    type: 'object',
    additionalProperties: false,
    required: ['kind'],
    properties: { ...PROPERTIES, ...(Object.fromEntries(controls) as Readonly<Record<string, object>>) },
  }
}

function isSetting(schema: { readonly type: string; readonly maxLength?: number }, value: unknown): boolean {
  if (schema.type === 'number') return isFiniteNumber(value)
  if (schema.type === 'boolean') return typeof value === 'boolean'
  // Text with blanks at either end is refused, not trimmed, and so are empty text and control
  // characters.
  const isText = typeof value === 'string' && value !== '' && value === value.trim()
  return isText && value.length <= (schema.maxLength ?? MAX_TEXT) && !/[\u0000-\u001f\u007f]/.test(value)
}

/**
 * Checks form only: a voice for an image passes here and is refused later, once the kind is known
 * to matter.
 */
export function valid(value: unknown, support: ImageControlSupport): boolean {
  const args = orNull(() => frozenJsonClone(value))
  if (!isRecord(args) || !isOneOf(args.kind, MEDIA_KINDS)) return false
  const properties = parametersFor(support).properties as Readonly<Record<string, { readonly type: string }>>
  return Object.entries(args).every(([key, setting]) => {
    // Only own keys count, so an inherited name such as 'constructor' is not taken for a setting.
    return Object.hasOwn(properties, key) && isSetting(properties[key]!, setting)
  })
}

export interface NamedConfiguration {
  readonly expected: Exclude<ExpectedBasicConfiguration, { readonly kind: 'text' }>
  /** What the model is told, in the user's words. */
  readonly public: UnknownRecord & { readonly kind: MediaKind }
}

export const CONFIGURATION_UNAVAILABLE = 'HARNESS_CONFIGURATION_UNAVAILABLE'

/**
 * The error's message and code are the same fixed string, for programs to test; the words for the
 * reader travel in publicMessage.
 */
function fail(publicMessage: string): never {
  throw Object.assign(new Error(CONFIGURATION_UNAVAILABLE), { code: CONFIGURATION_UNAVAILABLE, publicMessage })
}

interface Row {
  readonly choiceId: string
  readonly label: string
}
interface SpecRow extends Row {
  readonly aspectRatios?: readonly string[]
  readonly voices?: readonly Row[]
  readonly formats?: readonly Row[]
}
interface ModelRow extends Row {
  readonly defaultSpecChoiceId?: string
  readonly specs: readonly SpecRow[]
}

const MAX_SHOWN = 32
/**
 * Labels are compared without regard to case, width, blanks, hyphens or underscores: 'Model_A 1'
 * and 'model-a1' both become 'modela1'. Two labels that differ only in these cannot be told apart
 * by name.
 */
const normalized = (label: string) =>
  label
    .normalize('NFKC')
    .toLocaleLowerCase('en')
    .replaceAll(/[\s_-]+/g, '')

/**
 * Finds exactly one row or throws. With no name given, the default id must be among the rows;
 * another row is never put in its place.
 */
function choose<Option extends Row>(
  rows: readonly Option[],
  query: unknown,
  defaultId: string | undefined,
  word: string,
): Option {
  if (rows.length === 0) return fail(`当前没有可用的${word}。`)
  if (typeof query !== 'string') {
    return rows.find(({ choiceId }) => choiceId === defaultId) ?? fail(`当前默认${word}不可用，请明确选择。`)
  }
  const wanted = normalized(query)
  const equal = rows.filter(({ label }) => normalized(label) === wanted)
  // Part of a label is tried only when no whole label is equal. With 'Pro' and 'Pro Max', 'pro'
  // gives the first, 'max' gives the second, and 'p' fits both and is refused.
  const candidates = equal.length > 0 ? equal : rows.filter(({ label }) => normalized(label).includes(wanted))
  if (candidates.length === 1) return candidates[0]!
  const found = candidates.length > 0 ? '匹配不唯一' : '未找到匹配'
  // The message lists at most 32 labels, in catalogue order, so that the caller can name one of
  // them.
  const offered = rows.slice(0, MAX_SHOWN).map(({ label }) => label)
  return fail(`${found}${word}。可选${word}：${offered.join('、')}。`)
}

interface Selections {
  readonly models: readonly ModelRow[]
  readonly defaultSelection?: Partial<ExpectedSelection>
}

/**
 * Brings both sources to one shape, so that the choosing code need not know which was used. The
 * descriptor must offer the kind even when separate image choices are given.
 */
function selectionsOf(
  kind: MediaKind,
  { mediaConfiguration }: Pick<PublicDescriptor, 'mediaConfiguration'>,
  imageChoices: ImageCatalogChoices | undefined,
): Selections {
  if (!mediaConfiguration.available || !mediaConfiguration.kinds[kind]) return fail('当前没有可用的生成模型设置。')
  if (!imageChoices) return mediaConfiguration.kinds[kind] as Selections
  const { models, defaultSelection } = imageChoices
  // These choices name their ids modelChoiceId and specChoiceId; both become choiceId, the key
  // that every row is found by.
  return {
    models: models.map(({ modelChoiceId: choiceId, specs, ...model }) => ({
      ...model,
      choiceId,
      specs: specs.map(({ specChoiceId, ...spec }) => ({ ...spec, choiceId: specChoiceId })),
    })),
    ...(defaultSelection && { defaultSelection }),
  }
}

export interface NamedChoice {
  readonly args: UnknownRecord
  readonly descriptor: Pick<PublicDescriptor, 'mediaConfiguration' | 'mediaSpecDefaultsV1'>
  readonly imageChoices?: ImageCatalogChoices
  /** The settings to start from, when they are a node's own. */
  readonly current?: Omit<NodeConfigurationRequest, 'snapshotDigest'>
  /** The user's own for this kind. */
  readonly defaultConfiguration?: { readonly kind: string; readonly status: string; readonly selection?: UnknownRecord }
  readonly support: ImageControlSupport
}

/** The shape of a picture whose model or spec has changed, among those that the service offers. */
function qualifiedRatio({ descriptor }: NamedChoice, model: Row, { choiceId, aspectRatios = [] }: SpecRow) {
  // The usual shape of this model and spec is taken only if the spec still offers it. If 1:1 is
  // usual but 16:9 and 9:16 are offered, the result is 16:9, the first; with none offered it is
  // undefined.
  const usual = descriptor.mediaSpecDefaultsV1?.image.find(
    ({ modelChoiceId, specChoiceId }) => modelChoiceId === model.choiceId && specChoiceId === choiceId,
  )?.aspectRatio
  return usual !== undefined && aspectRatios.includes(usual) ? usual : aspectRatios[0]
}

/**
 * Full-width digits and blanks are evened out and a final 秒 becomes s, so '１０ 秒' gives '10s'. The
 * resolver decides whether such a duration exists.
 */
const durationIdOf = (duration: string) => duration.normalize('NFKC').replaceAll(/\s/g, '').replace(/秒$/, 's')

/** Names to choices: what is not named stays as it is, or becomes the default. */
export function prepareConfiguration(choice: NamedChoice): NamedConfiguration {
  const { args, descriptor, imageChoices, current, defaultConfiguration, support } = choice
  if (!valid(args, support)) return fail('配置参数无效。')
  const kind = args.kind as MediaKind
  const { models, defaultSelection } = selectionsOf(kind, descriptor, imageChoices)
  // A default that was saved for another kind is refused, since its ids would be looked up among
  // the wrong models.
  if (defaultConfiguration && defaultConfiguration.kind !== kind) return fail('默认设置的素材类型已变化。')
  const usersOwn = defaultConfiguration?.status === 'configured' ? defaultConfiguration.selection : undefined
  // The node's own settings come first. A user default that is present but not configured leaves
  // no start at all, and does not fall back to the catalogue's default, so the model must then be
  // named.
  const start: Partial<ExpectedSelection> | undefined = current ?? (defaultConfiguration ? usersOwn : defaultSelection)

  const model = choose(models, args.model, start?.modelChoiceId, '模型')
  // A spec id is carried over only with its own model. When the model changes, the new model's
  // default spec is used.
  const usualSpec = model.choiceId === start?.modelChoiceId ? start?.specChoiceId : model.defaultSpecChoiceId
  const spec = choose(model.specs, args.spec, usualSpec, '规格')
  // Both must be unchanged for the node's other settings to be kept; a ratio or voice of one spec
  // may not exist in another.
  const isCurrent = current?.modelChoiceId === model.choiceId && current.specChoiceId === spec.choiceId
  // Image choices qualify nothing but images. Another kind passes only if it keeps the model and
  // spec that the node already has.
  if (imageChoices && !isCurrent && kind !== 'image') return fail('此资格只支持图片。')
  const allowed = ['kind', 'model', 'spec', ...SETTINGS_OF[kind], ...(kind === 'image' ? controlsOf(support) : [])]
  if (!Object.keys(args).every((key) => allowed.includes(key))) return fail('此节点类型不支持所填的设置。')

  const { aspectRatio, duration, generateAudio, voice, format, language, speed, pitch, volume } = args
  // A setting that was not named stays undefined and gets no default. Naming a voice or format for
  // a spec that lists none is refused.
  const valueOf = (rows: readonly Row[] = [], query: unknown, word: string) =>
    query === undefined ? undefined : choose(rows, query, undefined, word).choiceId
  // Settings that were not named must be left out and not set to undefined, or the spread below
  // would wipe the node's own values.
  const named = withoutAbsent({
    aspectRatio: typeof aspectRatio === 'string' ? aspectRatio.normalize('NFKC') : undefined,
    durationId: typeof duration === 'string' ? durationIdOf(duration) : undefined,
    generateAudio,
    voiceChoiceId: valueOf(spec.voices, voice, '声线'),
    formatChoiceId: valueOf(spec.formats, format, '格式'),
    language,
    speed,
    pitch,
    volume,
  })
  const { snapshotDigest } = descriptor.mediaConfiguration
  // Later entries win: the node's settings first, then the present snapshot and ids, then what was
  // named. A node at '1:1' with only a duration named thus keeps its ratio. After a change of
  // model or spec nothing old is kept, and a ratio is filled in only when image choices are in
  // use.
  const configuration = withoutAbsent({
    ...(isCurrent ? current : { aspectRatio: imageChoices && qualifiedRatio(choice, model, spec) }),
    snapshotDigest,
    modelChoiceId: model.choiceId,
    specChoiceId: spec.choiceId,
    ...named,
    ...(kind === 'image' && pickValues(args)),
  }) as unknown as NodeConfigurationRequest

  // The names may each be valid while their combination is not, so the whole is resolved against
  // the descriptor and, where image choices are given, against those too.
  const expected = orNull(() => {
    const resolved = resolveExpectedBasicConfigurationV2({ kind, configuration }, descriptor)
    if (imageChoices) assertQualifiedImageSelection(imageChoices, resolved)
    return resolved
  })
  if (!expected || expected.kind === 'text') {
    return fail('所选规格不支持这些参数，请选择界面允许的比例、时长或音频设置。')
  }
  const { selection } = expected
  const labelOf = (rows: readonly Row[] = [], id: string | undefined) =>
    rows.find(({ choiceId }) => choiceId === id)?.label
  // Read from the resolved selection and not from the arguments, so the reply tells what will be
  // used, including settings that were not named. Voice and format ids are turned back into
  // labels.
  const settings = withoutAbsent({
    aspectRatio: selection.aspectRatio,
    generateAudio: selection.generateAudio,
    language: selection.language,
    speed: selection.speed,
    pitch: selection.pitch,
    volume: selection.volume,
    ...(kind === 'image' && pickValues(selection)),
    duration: selection.durationId,
    voice: labelOf(spec.voices, selection.voiceChoiceId),
    format: labelOf(spec.formats, selection.formatChoiceId),
  })
  // Both halves are copied and frozen together, so what was told and what is expected cannot drift
  // apart afterwards.
  return frozenJsonClone({
    expected: expected as never,
    public: { kind, model: model.label, spec: spec.label, settings: settings as never },
  }) as unknown as NamedConfiguration
}
