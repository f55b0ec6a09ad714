/*
 * Turns the assistant's choice ids into the raw fields that a media node stores, with a digest by
 * which that configuration can be recognised later. The exported entry at the end builds the
 * bundle from the page's model lists, then works out the usual start when there is no request or
 * hands the request to the resolver of its kind. Those resolvers share one lookup of model and
 * spec and differ in the callback that makes the patch. Each callback runs the choice through the
 * selection rules for its kind and gives null when the outcome differs from what was asked.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { normalizeAspectRatioAuthority } from '#shared/canvas/nodes/aspect-ratio.ts'
import { preferredModel, preferredRoute } from '#shared/canvas/nodes/model-options.ts'
import type { CanvasDraftNode, MediaKind } from '#shared/canvas/types.ts'
import { normalizeTranscriptionLanguage, snapToRangeStep } from '#shared/generation/capabilities/audio-rules.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { resolveAudioNodeSelection, type AudioSelection } from '#shared/generation/selection/audio-selection.ts'
import { resolveImageNodeSelection } from '#shared/generation/selection/image-selection.ts'
import { resolveVideoNodeSelection, type VideoSelection } from '#shared/generation/selection/video-selection.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, codePointLength, isFiniteNumber, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { pickValues } from '#shared/models/midjourney/image-controls.ts'
import { buildMediaConfigurationBundle } from './bundle.ts'
import { choiceIdsOf } from './choice-ids.ts'
import { values as checkedImageControls } from './image-controls.ts'
import { PICTURE_START, VIDEO_START } from './picture-kinds.ts'
import type {
  AudioField,
  MediaCatalogFacts,
  MediaConfigurationBundle,
  NodeConfigurationRequest,
  NodeConfigurationResolution,
  PrivateModel,
  ResolvedNodeConfiguration,
} from './types.ts'

// The assistant's choice for a media node becomes the fields that the user's own choice would have left there. What the
// editor's rules would change or could not run is refused.

const INVALID = 'assistant-create-node-configuration-invalid'
/**
 * Kept apart from the general refusal so that a caller can tell an outdated or unavailable
 * snapshot from a choice that the current one does not allow.
 */
const STALE = 'assistant-create-node-configuration-stale'
/**
 * Spread into a patch only when the request itself names an aspect ratio. A ratio filled in from
 * the spec's starting settings carries no such mark.
 */
const EXPLICIT = { aspectRatioAuthority: 'explicit' } as const
const MAX_VOICE_DESCRIPTION_LENGTH = 500
/**
 * These names are at once keys of the request, of the spec's defaults and of the `ranges` record
 * below, which lets one loop check all three.
 */
const VALUE_FIELDS = ['speed', 'pitch', 'volume'] as const
/**
 * The audio resolver refuses a listed field that the chosen spec does not offer. A new audio field
 * must be added here too, or that check will pass over it.
 */
const AUDIO_FIELDS: readonly AudioField[] = [
  'formatChoiceId',
  'language',
  'voiceChoiceId',
  'voiceDescription',
  ...VALUE_FIELDS,
]

/**
 * Null and undefined become one value here, so a field that is absent and one that is null give
 * the same digest. `??` leaves 0, false and '' alone: a pitch of 0 stays 0 and differs from no
 * pitch.
 */
const orMissing = (value: unknown) => value ?? null
const orEmpty = (value: unknown) => value ?? ''

/** The settings by which a node is recognised as configured; everything else may differ. */
function configurationFacts(type: string, data: UnknownRecord): UnknownRecord {
  // A missing line counts as null but a missing model or spec as an empty string. Changing either
  // fallback changes the facts of nodes that lack the field.
  const route = { lineId: orMissing(data.lineId), modelId: orEmpty(data.modelId), specId: orEmpty(data.specId) }
  // A function, so that the ratio fields are read only for images and videos.
  const picture = () => ({
    aspectRatio: orEmpty(data.aspectRatio),
    aspectRatioAuthority: normalizeAspectRatioAuthority(data.aspectRatioAuthority),
  })
  switch (type) {
    case NODE_TYPES.image:
      return { ...route, ...picture(), resolution: orEmpty(data.resolution), ...pickValues(data) }
    case NODE_TYPES.video:
      // Comparing with true makes an absent flag and a false one the same fact.
      return {
        ...route,
        ...picture(),
        audioEnabled: data.audioEnabled === true,
        generateAudio: data.generateAudio === true,
        durationId: orEmpty(data.durationId),
        qualityId: orEmpty(data.qualityId),
      }
    case NODE_TYPES.audio:
      return {
        ...route,
        audioFormat: orMissing(data.audioFormat),
        audioLanguage: orMissing(data.audioLanguage),
        audioPitch: orMissing(data.audioPitch),
        audioSpeed: orMissing(data.audioSpeed),
        audioVoice: orMissing(data.audioVoice),
        audioVolume: orMissing(data.audioVolume),
        voiceDescription: orMissing(data.voiceDescription),
      }
    // Nodes of all other types share these facts, so edits to their data leave the digest as it
    // was. Their types still tell them apart, because the type is hashed next to the facts.
    default:
      return { kind: 'text' }
  }
}

/**
 * Serves a finished patch and a node's stored data alike, which makes the two comparable. Both the
 * label and the set of facts are part of the input, so a change to either breaks the match with
 * digests computed earlier.
 */
export function canvasV3AssistantNodeConfigurationDigestFromNodeV1({
  data,
  type,
}: Pick<CanvasDraftNode, 'type' | 'data'>): string {
  return digest('canvas-v3-assistant-node-configuration-v1', { type, facts: configurationFacts(type, asRecord(data)) })
}

/**
 * Absent fields are dropped before the patch is frozen and hashed. The cast is enough because the
 * digest reads only the type and the data, so no full node is needed. The freeze is shallow.
 */
function configured(kind: MediaKind, fields: UnknownRecord): ResolvedNodeConfiguration {
  const patch = Object.freeze(withoutAbsent(fields))
  const node = { type: NODE_TYPES[kind], data: patch } as unknown as CanvasDraftNode
  return Object.freeze({ configurationDigest: canvasV3AssistantNodeConfigurationDigestFromNodeV1(node), kind, patch })
}

/**
 * Null means refusal. The spec type is inferred from the model type, so a callback sees the
 * private spec that belongs to its kind.
 */
type Choose<Model> = (
  model: Model,
  spec: Model extends PrivateModel<infer Spec> ? Spec : never,
  request: NodeConfigurationRequest,
) => UnknownRecord | null

/** Finds the chosen model and spec, or those that a new node would take, and lets `choose` make the patch. */
function resolveWith<Spec extends { readonly publicSpec: { readonly choiceId: string } }>(
  { snapshot }: MediaConfigurationBundle,
  kind: MediaKind,
  models: readonly PrivateModel<Spec>[],
  request: NodeConfigurationRequest,
  choose: Choose<PrivateModel<Spec>>,
): NodeConfigurationResolution {
  // A refusal carries the current snapshot too, so a caller whose digest was stale gets the
  // choices that hold now.
  const reject = (reason: string) => Object.freeze({ status: 'rejected', reason, snapshot } as const)
  // Must come first: an unavailable snapshot has no kinds to read, and choice ids count only
  // within the snapshot they were taken from.
  if (!snapshot.available || snapshot.snapshotDigest !== request.snapshotDigest) return reject(STALE)
  const { defaultSelection } = snapshot.kinds[kind]
  // With no model named, the default model is taken. If there is no default either, the lookup
  // finds nothing and the request is refused as invalid.
  const modelChoiceId = request.modelChoiceId ?? defaultSelection?.modelChoiceId
  const model = models.find(({ choiceId }) => choiceId === modelChoiceId)
  // The default selection's spec applies only to its own model. If the default is model A with
  // spec A2, a request for model B alone takes B's default spec, and a request for A alone takes
  // A2. A model without a default spec needs the request to name one.
  const usual =
    modelChoiceId === defaultSelection?.modelChoiceId ? defaultSelection?.specChoiceId : model?.defaultSpecChoiceId
  const specChoiceId = request.specChoiceId ?? usual
  // The search stays within the chosen model, so a spec id of another model is not found and the
  // request is refused.
  const spec = model?.specs.find(({ publicSpec }) => publicSpec.choiceId === specChoiceId)
  const fields = model && spec ? orNull(() => choose(model, spec as never, request)) : null
  // Only null refuses; an empty record would still count as a configuration.
  return fields
    ? Object.freeze({ status: 'resolved', snapshot, configuration: configured(kind, fields) })
    : reject(INVALID)
}

/**
 * The selection rules get the bundle's own model objects, not copies. The audio resolver relies on
 * this when it compares models by identity.
 */
const rawModelsOf = (models: readonly { readonly rawModel: PageCatalogModel }[]) =>
  models.map(({ rawModel }) => rawModel)

export function resolveImageConfiguration(
  bundle: MediaConfigurationBundle,
  configuration: NodeConfigurationRequest,
): NodeConfigurationResolution {
  const { imageModels } = bundle
  return resolveWith(bundle, 'image', imageModels, configuration, ({ lineId, rawModel }, spec, request) => {
    const { publicSpec, rawSpecId: specId, resolved } = spec
    // Without a requested ratio, the one with which this spec resolved while the bundle was built
    // is used.
    const aspectRatio = request.aspectRatio ?? resolved.selection.aspectRatio
    const controls = checkedImageControls(publicSpec.imageControls, request)
    if (!publicSpec.aspectRatios.includes(aspectRatio)) return null
    const stored = withoutAbsent({ aspectRatio, lineId, modelId: rawModel.id, specId })
    const { hasRunnableSpec, selection } = resolveImageNodeSelection(rawModelsOf(imageModels), stored)
    // The selection rules may answer with something other than what was stored. If 16:9 goes in
    // and 1:1 comes out, the request is refused instead of quietly changed.
    const isKept =
      selection.modelId === rawModel.id && selection.specId === specId && selection.aspectRatio === aspectRatio
    if (!hasRunnableSpec || !isKept) return null
    const authority = request.aspectRatio === undefined ? {} : EXPLICIT
    // Later spreads win, so the checked controls override the selection. An image node holds its
    // spec id twice, as `specId` and as `resolution`.
    return { ...selection, ...controls, ...authority, resolution: specId }
  })
}

export function resolveVideoConfiguration(
  bundle: MediaConfigurationBundle,
  configuration: NodeConfigurationRequest,
): NodeConfigurationResolution {
  const { videoModels } = bundle
  return resolveWith(bundle, 'video', videoModels, configuration, ({ lineId, rawModel }, spec, request) => {
    const { publicSpec, rawSpecId: specId, resolved } = spec
    // These defaults replace only undefined, so a request for `generateAudio: false` stays false
    // even where the spec starts with sound.
    const {
      aspectRatio = resolved.selection.aspectRatio,
      durationId = resolved.selection.durationId,
      generateAudio = resolved.selection.generateAudio,
    } = request
    // Turning sound off passes here for every spec. Where the selection rules then turn it on
    // again, the comparison below refuses the request.
    const isOffered =
      publicSpec.aspectRatios.includes(aspectRatio) &&
      publicSpec.durationIds.includes(durationId) &&
      (!generateAudio || publicSpec.canGenerateAudio)
    if (!isOffered) return null
    // The line is left out of the wanted fields because it need not survive: the patch takes
    // whichever line the selection ends up with. All five fields listed here must come back
    // unchanged.
    const wanted = { aspectRatio, durationId, generateAudio, modelId: rawModel.id, specId }
    const stored = withoutAbsent({ ...wanted, lineId })
    const { hasRunnableSpec, selection } = resolveVideoNodeSelection(rawModelsOf(videoModels), stored)
    const isKept = Object.entries(wanted).every(([field, value]) => selection[field as keyof typeof wanted] === value)
    if (!hasRunnableSpec || !isKept) return null
    const authority = request.aspectRatio === undefined ? {} : EXPLICIT
    // Sound and spec are each stored under two names, as in the default configuration below. The
    // digest reads both names, so the pairs must stay in step.
    return { ...wanted, lineId: selection.lineId, audioEnabled: generateAudio, qualityId: specId, ...authority }
  })
}

/**
 * Text is refused rather than tidied: ' warm' fails for its leading space, and a tab or line break
 * fails as a control character. Length counts code points, so an emoji made of one code point
 * counts as 1 although it takes two string units.
 */
const isVoiceDescription = (text: string) =>
  text !== '' &&
  text === text.trim() &&
  codePointLength(text) <= MAX_VOICE_DESCRIPTION_LENGTH &&
  !/[\u0000-\u001f\u007f]/.test(text)

/** The fields that an audio choice leaves on its node. */
export function audioSelectionFields({ audioLanguage, ...selection }: AudioSelection): UnknownRecord {
  // An absent language stays absent instead of going through normalisation. Requests and defaults
  // both pass through here, so their fields take the same form.
  const language = audioLanguage === undefined ? undefined : normalizeTranscriptionLanguage(audioLanguage)
  return Object.freeze(withoutAbsent({ ...selection, audioLanguage: language }))
}

export function resolveAudioConfiguration(
  bundle: MediaConfigurationBundle,
  configuration: NodeConfigurationRequest,
): NodeConfigurationResolution {
  const { audioModels } = bundle
  return resolveWith(bundle, 'audio', audioModels, configuration, ({ lineId, rawModel }, spec, request) => {
    const { controls, publicSpec, rawSpec } = spec
    // A list that the spec lacks becomes empty, so any choice from it is refused.
    const { defaults, fields, formats = [], languages = [], voices = [] } = publicSpec
    if (AUDIO_FIELDS.some((field) => request[field] !== undefined && !fields.includes(field))) return null
    // Absent values must be dropped before the merge. Otherwise a request with `speed: undefined`
    // would wipe out a default speed of 1.
    const chosen = { ...defaults, ...withoutAbsent(request) }
    const { formatChoiceId, language, voiceChoiceId, voiceDescription } = chosen
    // Choice ids are not turned back into raw values. The id of each raw option is computed and
    // compared with the requested one, so model, line and spec must be those with which the
    // offered ids were made.
    const ids = choiceIdsOf('audio', rawModel.id, lineId)
    /** The raw value of a choice; null when the spec does not offer it. */
    const valueOf = (kind: 'voice' | 'format', choiceId: string | undefined) => {
      // Undefined means that nothing was chosen, which is allowed; null means refusal. The callers
      // depend on the difference.
      if (choiceId === undefined) return undefined
      const [offered, options] = kind === 'voice' ? [voices, controls.voiceOptions] : [formats, controls.formatOptions]
      const option = options?.find(({ value }) => ids.value(kind, rawSpec.id, value) === choiceId)
      // The id must be in the public list as well as match a raw option. An option that exists but
      // was not offered is refused.
      return offered.some((choice) => choice.choiceId === choiceId) ? (option?.value ?? null) : null
    }
    const [voice, format] = [valueOf('voice', voiceChoiceId), valueOf('format', formatChoiceId)]
    if (voice === null || format === null) return null
    if (language !== undefined && !languages.some((offered) => offered === language)) return null
    if (voiceDescription !== undefined && !isVoiceDescription(voiceDescription)) return null
    const ranges = { speed: controls.speedRange, pitch: controls.pitchRange, volume: controls.volumeRange }
    for (const name of VALUE_FIELDS) {
      const value = chosen[name]
      // A value that is off the step or out of range is refused, not rounded: if snapping turns
      // 1.13 into 1.1, the two differ and the request fails. Defaults are merged in by now and are
      // checked the same way.
      if (value !== undefined && (!isFiniteNumber(value) || snapToRangeStep(ranges[name], value) !== value)) return null
    }
    const stored = withoutAbsent<AudioSelection>({
      audioFormat: format,
      audioLanguage: language,
      audioPitch: chosen.pitch,
      audioSpeed: chosen.speed,
      audioVoice: voice,
      audioVolume: chosen.volume,
      lineId,
      modelId: rawModel.id,
      specId: rawSpec.id,
      voiceDescription,
    })
    const resolved = resolveAudioNodeSelection(rawModelsOf(audioModels), stored)
    // The model must be the very object that was chosen, with the same spec and the same
    // capability, on a line that is available.
    const isKept =
      resolved.route.available &&
      resolved.catalogModel === rawModel &&
      resolved.selectedSpecId === rawSpec.id &&
      resolved.capabilityKind === publicSpec.capabilityKind
    // The requested values are stored, not those of the resolved selection; only the line is taken
    // from there.
    return isKept ? audioSelectionFields({ ...stored, lineId: resolved.selection.lineId }) : null
  })
}

/** With what a new node of the kind starts when the assistant chooses nothing; undefined when nothing could run. */
function defaultConfiguration(kind: MediaKind, facts: MediaCatalogFacts): ResolvedNodeConfiguration | undefined {
  // The key is composed from the kind, so the names in `MediaCatalogFacts` must keep the pattern
  // of `imageModelOptions`.
  const options = facts[`${kind}ModelOptions`]
  const model = preferredModel(options)
  if (!model) return undefined
  const { lineId, specId } = preferredRoute(model)
  // A null line is left out altogether, while a null spec becomes an empty string, as the starting
  // values have it.
  const choice = withoutAbsent({ modelId: model.id, lineId: lineId ?? undefined, specId: specId ?? '' })
  if (kind === 'audio') {
    const { catalogModel, route, selectedSpec, selection } = resolveAudioNodeSelection(options, choice)
    // The identity check refuses a fallback to another model, even one that could run.
    const isUsable = route.available && catalogModel === model && selectedSpec !== null
    return isUsable ? configured(kind, audioSelectionFields(selection)) : undefined
  }
  const resolved =
    kind === 'image'
      ? resolveImageNodeSelection(options, { ...PICTURE_START, ...choice })
      : resolveVideoNodeSelection(options, { ...VIDEO_START, ...choice })
  const { hasRunnableSpec, routeAvailable, selection } = resolved
  // Only the model has to be the preferred one. The spec is whatever the selection settled on.
  if (!hasRunnableSpec || !routeAvailable || selection.modelId !== model.id) return undefined
  if (kind === 'image') return configured(kind, { ...selection, resolution: selection.specId })
  // The fields are picked by name so that nothing else in the selection reaches the node. No ratio
  // authority is set, since nobody chose the ratio.
  const { aspectRatio, durationId, generateAudio, ...route } = selection as VideoSelection
  const shown = { aspectRatio, durationId, generateAudio, audioEnabled: generateAudio }
  return configured(kind, {
    ...shown,
    lineId: route.lineId,
    modelId: route.modelId,
    specId: route.specId,
    qualityId: route.specId,
  })
}

export function resolveCanvasV3AssistantNodeConfigurationV1({
  configuration,
  kind,
  ...facts
}: MediaCatalogFacts & {
  readonly kind: MediaKind | 'text'
  readonly configuration?: NodeConfigurationRequest
}): NodeConfigurationResolution {
  const bundle = buildMediaConfigurationBundle(facts)
  const { snapshot } = bundle
  // Without a request no digest is compared. The result counts as resolved even when it has no
  // configuration, as for text or when the preferred model cannot run, so callers must allow for
  // its absence.
  if (!configuration) {
    const usual = kind === 'text' ? undefined : defaultConfiguration(kind, facts)
    return Object.freeze(withoutAbsent({ status: 'resolved' as const, snapshot, configuration: usual }))
  }
  switch (kind) {
    case 'image':
      return resolveImageConfiguration(bundle, configuration)
    case 'video':
      return resolveVideoConfiguration(bundle, configuration)
    case 'audio':
      return resolveAudioConfiguration(bundle, configuration)
    // A text node has no model or spec to choose, so any request for one is refused.
    case 'text':
      return Object.freeze({ status: 'rejected', reason: INVALID, snapshot })
  }
}
