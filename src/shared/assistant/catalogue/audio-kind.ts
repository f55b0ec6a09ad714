/*
 * Turns the page's audio models into two matching views: private entries that keep the raw model,
 * spec and resolution, and public ones with labels, choice ids and the controls on offer. Work
 * starts in buildAudioCatalogKind, which hands each model with a usable title to buildAudioModel.
 * That settles a default through resolveAudioCatalogDefault, keeps the line it selected, and
 * resolves each capability option again on that line. buildAudioPublicSpec then words each
 * resolution for the public side. A model or spec that does not resolve to exactly what was asked
 * for is dropped, not replaced by another.
 */
import { preferredRoute } from '#shared/canvas/nodes/model-options.ts'
import {
  isSpeechLike,
  snapToRangeStep,
  TRANSCRIPTION_LANGUAGE_OPTIONS,
} from '#shared/generation/capabilities/audio-rules.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { resolveAudioNodeSelection, type AudioResolution } from '#shared/generation/selection/audio-selection.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import type { AudioControlOption, AudioControlRange } from '#shared/models/cloud/model-specs.ts'
import { hasExplicitDefaults } from '#shared/models/cloud/model-route-selection.ts'
import { choiceIdsOf, safeLabel } from './choice-ids.ts'
import { AUDIO_LANGUAGES } from './node-choice.ts'
import { defaultOf, publicModelOf, type CatalogKind } from './picture-kinds.ts'
import type {
  AudioDefaultSelection,
  AudioDefaults,
  AudioField,
  AudioRange,
  MediaConfigurationBundle,
  PrivateAudioSpec,
  PublicAudioSpec,
} from './types.ts'

type PrivateAudioModel = MediaConfigurationBundle['audioModels'][number]

const RANGES = ['speed', 'pitch', 'volume'] as const
/**
 * Keeps the order of the transcription options, but offers just the languages that a stored node
 * may name.
 */
const LANGUAGES = TRANSCRIPTION_LANGUAGE_OPTIONS.map(({ value }) => value).filter((value) =>
  isOneOf(value, AUDIO_LANGUAGES),
)

function publicRange(range: AudioControlRange | undefined): AudioRange | undefined {
  if (!range) return undefined
  const { defaultValue, max, min, step } = range
  // A default that cannot be snapped to the range becomes `min`, and a step of zero or less is
  // left out.
  return withoutAbsent({
    defaultValue: snapToRangeStep(range, defaultValue) ?? min,
    max,
    min,
    step: step && step > 0 ? step : undefined,
  })
}

/** What the assistant may set, and the values that it gets without a choice. */
function offeredControls(
  { capabilityKind, controls }: AudioResolution,
  idOf: (kind: 'voice' | 'format', value: string) => string,
): Pick<PublicAudioSpec, 'fields' | 'defaults' | 'voices' | 'formats' | 'languages' | 'ranges'> {
  // Transcription ignores the resolved controls: language is its one field, and 'auto' its start.
  if (capabilityKind === 'transcribe') {
    return { fields: ['language'], defaults: { language: 'auto' }, languages: LANGUAGES }
  }
  // Of the remaining kinds without speech controls, voice design alone has a field, and it gets no
  // default text.
  if (!isSpeechLike(capabilityKind)) {
    return { fields: capabilityKind === 'voice-design' ? ['voiceDescription'] : [], defaults: {} }
  }
  // Options without a usable label vanish. An empty result becomes undefined, so that the list,
  // its field and its default disappear together.
  const choices = (kind: 'voice' | 'format', options: readonly AudioControlOption[] = []) => {
    const listed = options.flatMap(({ label: rawLabel, value }) => {
      const label = safeLabel(rawLabel)
      return label ? { choiceId: idOf(kind, value), label } : []
    })
    return listed.length > 0 ? listed : undefined
  }
  const voices = choices('voice', controls.voiceOptions)
  const formats = choices('format', controls.formatOptions)
  const ranges = withoutAbsent({
    speed: publicRange(controls.speedRange),
    pitch: publicRange(controls.pitchRange),
    volume: publicRange(controls.volumeRange),
  })
  const offered = RANGES.filter((name) => ranges[name])
  const fields: AudioField[] = [
    ...(voices ? (['voiceChoiceId'] as const) : []),
    ...(formats ? (['formatChoiceId'] as const) : []),
    ...offered,
  ]
  // The default is the first option that kept its label, which need not be the first of the model:
  // with labels '' and 'Anna', the default is Anna's id.
  const defaults: AudioDefaults = withoutAbsent({
    voiceChoiceId: voices?.[0]!.choiceId,
    formatChoiceId: formats?.[0]!.choiceId,
    speed: ranges.speed?.defaultValue,
    pitch: ranges.pitch?.defaultValue,
    volume: ranges.volume?.defaultValue,
  })
  // `ranges` is an object even with nothing in it, so `offered` decides whether it is published.
  return withoutAbsent({ fields, defaults, voices, formats, ranges: offered.length > 0 ? ranges : undefined })
}

export function buildAudioPublicSpec(
  resolved: AudioResolution,
  rawLabel: string,
  ids: ReturnType<typeof choiceIdsOf>,
): PublicAudioSpec | undefined {
  const { capabilityKind, selectedSpec } = resolved
  // A resolution without a spec is an error of the caller and throws; an unusable label merely
  // leaves the spec out.
  if (!selectedSpec) throw codedError('assistant-audio-spec-unavailable')
  const label = safeLabel(rawLabel)
  if (!label) return undefined
  // The spec id goes into each value id, so one voice offered by two specs has two choice ids.
  const idOf = (kind: 'voice' | 'format', value: string) => ids.value(kind, selectedSpec.id, value)
  return Object.freeze({
    choiceId: ids.spec(selectedSpec.id),
    label,
    capabilityKind,
    ...offeredControls(resolved, idOf),
  })
}

interface CatalogDefault {
  readonly resolved: AudioResolution
  /** Empty for a model whose purpose always has to be named. */
  readonly defaultSpecId: string
}

/**
 * Tries the preferred route first and keeps it when it is available, or when the model has no
 * explicit defaults to fall back on.
 */
export function resolveAudioCatalogDefault(
  options: readonly PageCatalogModel[],
  model: PageCatalogModel,
): CatalogDefault {
  const resolve = (specId: string, lineId?: string) =>
    resolveAudioNodeSelection(options, withoutAbsent({ modelId: model.id, lineId, specId }))
  const { lineId, specId } = preferredRoute(model)
  const first = resolve(specId ?? '', lineId ?? undefined)
  if (first.route.available || !hasExplicitDefaults(model))
    return { resolved: first, defaultSpecId: first.selectedSpecId }
  // Probes the specs in route order on the line already selected. The first usable one proves that
  // the model can run there, but the empty default id still makes the purpose a required choice.
  // With none usable, the unavailable first attempt is returned and buildAudioModel drops the
  // model.
  const usable = first.route.specs
    .map(({ id }) => resolve(id, first.selectedLineId))
    .find(({ route, selectedSpec }) => route.available && selectedSpec)
  return { resolved: usable ?? first, defaultSpecId: '' }
}

function buildAudioModel(
  options: readonly PageCatalogModel[],
  rawModel: PageCatalogModel,
): PrivateAudioModel | undefined {
  const { defaultSpecId, resolved: initial } = resolveAudioCatalogDefault(options, rawModel)
  const { capabilityOptions, catalogModel, route, selectedLineId: lineId } = initial
  // Models are compared by reference: if the id leads to another entry of the list, this one is
  // left out.
  if (!route.available || catalogModel !== rawModel || capabilityOptions.length === 0) return undefined
  const ids = choiceIdsOf('audio', rawModel.id, lineId)
  const specs = capabilityOptions.flatMap(({ label, value: specId }): PrivateAudioSpec[] => {
    const resolved = resolveAudioNodeSelection(options, withoutAbsent({ modelId: rawModel.id, lineId, specId }))
    const { selectedSpec: rawSpec } = resolved
    // The resolver may settle on another spec than the one asked for; listing that would put a
    // wrong label on it.
    if (resolved.catalogModel !== rawModel || rawSpec?.id !== specId) return []
    const publicSpec = buildAudioPublicSpec(resolved, label, ids)
    const controls = isSpeechLike(resolved.capabilityKind) ? resolved.controls : {}
    return publicSpec ? [{ publicSpec, rawSpec, resolved, controls }] : []
  })
  // No spec matches when the default id is empty or its spec was dropped above. The model then
  // stays only if it has explicit defaults, and is marked as needing a named spec.
  const defaultSpec = specs.find(({ rawSpec }) => rawSpec.id === defaultSpecId)
  if (specs.length === 0 || !(defaultSpec || hasExplicitDefaults(rawModel))) return undefined
  return withoutAbsent<PrivateAudioModel>({
    choiceId: ids.model,
    defaultSpecChoiceId: defaultSpec?.publicSpec.choiceId,
    defaultSpecPolicy: defaultSpec ? undefined : 'explicit-spec-v1',
    lineId,
    rawModel,
    specs,
  })
}

export function buildAudioCatalogKind(
  options: readonly PageCatalogModel[],
): CatalogKind<PrivateAudioModel, PublicAudioSpec, AudioDefaultSelection> {
  const models = options.flatMap((model) => (safeLabel(model.title) ? (buildAudioModel(options, model) ?? []) : []))
  const found = defaultOf(options, models)
  // The ids are spread last, so they win over a default of the same name. Without a default the
  // kind still lists its models, but the bundle does not count it as usable.
  const defaultSelection = found ? { ...found.spec.publicSpec.defaults, ...found.ids } : undefined
  return { models, publicKind: withoutAbsent({ defaultSelection, models: models.map(publicModelOf) }) }
}
