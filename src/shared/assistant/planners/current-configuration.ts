/*
 * Reads the settings stored on a media node back into the choices offered by the catalogue, and
 * accepts them only if those choices would store the same values again. The model and its spec are
 * matched first, then the controls of the medium are read, and the result goes through the
 * resolver of that medium. Whatever cannot be matched yields a reason instead of a guess. The
 * choices on offer are still returned when the catalogue is available but the current values are
 * not.
 */
import type { CanvasDraftNode, MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { asRecord, asText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { FIELDS, pickValues } from '#shared/models/midjourney/image-controls.ts'
import { choiceIdsOf } from '../catalogue/choice-ids.ts'
import {
  resolveAudioConfiguration,
  resolveImageConfiguration,
  resolveVideoConfiguration,
} from '../catalogue/node-configuration.ts'
import type {
  MediaConfigurationBundle,
  NodeConfigurationRequest,
  PrivateAudioSpec,
  SafeMediaCatalogSnapshot,
} from '../catalogue/types.ts'

export interface UnavailableConfiguration {
  readonly status: 'unavailable'
  readonly reason: string
}

export interface CurrentConfiguration {
  readonly status: 'resolved'
  readonly values: NodeConfigurationRequest
  readonly configurationDigest: string
}

/** With which of the choices that the assistant is offered a media node runs now. */
export interface CurrentMediaConfiguration {
  readonly availability: 'available' | 'unavailable'
  readonly reason?: 'catalog-unavailable'
  readonly choices?: UnknownRecord
  readonly current: CurrentConfiguration | UnavailableConfiguration
  readonly unsupportedFields?: readonly string[]
}

export const RESOLVERS = {
  image: resolveImageConfiguration,
  video: resolveVideoConfiguration,
  audio: resolveAudioConfiguration,
} as const

/** What a node stores must be just what its choices would store. */
const COMPARED_FIELDS: Readonly<Record<MediaKind, readonly string[]>> = {
  image: ['aspectRatio', ...FIELDS],
  video: ['aspectRatio', 'durationId'],
  audio: ['audioFormat', 'audioLanguage', 'audioPitch', 'audioSpeed', 'audioVoice', 'audioVolume'],
}

/**
 * The key 'refused' tells the two cases apart, so a request must not carry a field of that name.
 */
type Reading = NodeConfigurationRequest | { readonly refused: string; readonly unsupportedFields?: readonly string[] }

const refused = (reason: string, ...unsupportedFields: string[]) => ({
  refused: reason,
  ...(unsupportedFields.length > 0 && { unsupportedFields }),
})

function readVideo(data: UnknownRecord, chosen: NodeConfigurationRequest): Reading {
  // Either mode is enough to refuse, and both fields are named whichever of them is set.
  if (data.videoInputMode || data.videoReferenceMode) {
    return refused('reference-mode-proof-unavailable', 'videoInputMode', 'videoReferenceMode')
  }
  const { aspectRatio, audioEnabled, durationId, generateAudio } = data
  // An explicit false in audioEnabled is kept; generateAudio is asked only when the first is null
  // or undefined.
  const sound = audioEnabled ?? generateAudio
  const isComplete = asText(aspectRatio) !== '' && asText(durationId) !== '' && typeof sound === 'boolean'
  return isComplete
    ? ({ ...chosen, aspectRatio, durationId, generateAudio: sound } as NodeConfigurationRequest)
    : refused('current-values-unavailable')
}

function readAudio(
  data: UnknownRecord,
  chosen: NodeConfigurationRequest,
  spec: PrivateAudioSpec,
  ids: ReturnType<typeof choiceIdsOf>,
): Reading {
  const { formats = [], voices = [] } = spec.publicSpec
  // Three outcomes: undefined when nothing is stored, the choice id when it is on offer, and null
  // when a value is stored but not offered. Only null refuses the reading.
  const choiceOf = (kind: 'voice' | 'format', value: unknown) => {
    if (value === undefined) return undefined
    const choiceId = ids.value(kind, spec.rawSpec.id, asText(value))
    const offered = kind === 'voice' ? voices : formats
    return offered.some((choice) => choice.choiceId === choiceId) ? choiceId : null
  }
  const [voiceChoiceId, formatChoiceId] = [choiceOf('voice', data.audioVoice), choiceOf('format', data.audioFormat)]
  if (voiceChoiceId === null || formatChoiceId === null) return refused('current-control-unavailable')
  if (data.voiceDescription) return refused('voice-description-consent-unavailable', 'voiceDescription')
  const { audioLanguage: language, audioPitch: pitch, audioSpeed: speed, audioVolume: volume } = data
  const controls = { formatChoiceId, language, pitch, speed, voiceChoiceId, volume }
  return withoutAbsent({ ...chosen, ...controls }) as NodeConfigurationRequest
}

function readValues(kind: MediaKind, data: UnknownRecord, bundle: MediaConfigurationBundle): Reading {
  // The same model may be offered on several lines, so both must agree; a missing line equals an
  // empty one.
  const isOwn = (model: { readonly lineId?: string; readonly rawModel: { readonly id: string } }) =>
    model.rawModel.id === data.modelId && (model.lineId ?? '') === (data.lineId ?? '')
  // Without a specId, images fall back on their resolution, video and audio on their qualityId.
  const specId = data.specId || (kind === 'image' ? data.resolution : data.qualityId)
  const { snapshotDigest } = bundle.snapshot
  if (kind === 'audio') {
    // Exactly one model may match. Two matches are refused like none, since picking the first
    // would name a choice without proof.
    const [model, ...others] = bundle.audioModels.filter(isOwn)
    if (!model || others.length > 0) return refused('current-model-unavailable')
    const spec = model.specs.find(({ rawSpec }) => rawSpec.id === specId)
    if (!spec) return refused('current-spec-unavailable')
    const chosen = { modelChoiceId: model.choiceId, snapshotDigest, specChoiceId: spec.publicSpec.choiceId }
    return readAudio(data, chosen, spec, choiceIdsOf(kind, model.rawModel.id, model.lineId))
  }
  const models = kind === 'image' ? bundle.imageModels : bundle.videoModels
  const [model, ...others] = models.filter(isOwn)
  if (!model || others.length > 0) return refused('current-model-unavailable')
  const spec = model.specs.find(({ rawSpecId }) => rawSpecId === specId)
  if (!spec) return refused('current-spec-unavailable')
  const chosen = { modelChoiceId: model.choiceId, snapshotDigest, specChoiceId: spec.publicSpec.choiceId }
  if (kind === 'video') return readVideo(data, chosen)
  const aspectRatio = asText(data.aspectRatio)
  // The aspect ratio is required here, while the further image controls are taken over as
  // pickValues finds them.
  return aspectRatio ? { ...chosen, aspectRatio, ...pickValues(data) } : refused('current-values-unavailable')
}

export function readCurrentMediaConfiguration(
  kind: MediaKind,
  nodeData: CanvasDraftNode['data'],
  bundle: MediaConfigurationBundle | undefined,
  fallback?: SafeMediaCatalogSnapshot,
): CurrentMediaConfiguration {
  const unavailable = (reason: string) => ({ status: 'unavailable', reason }) as const
  // The fallback snapshot can still supply the choices, but it holds no raw models to match, so
  // without a bundle the current values stay unavailable.
  const snapshot = bundle?.snapshot ?? fallback
  if (!snapshot?.available) {
    const reason = 'catalog-unavailable'
    return { availability: 'unavailable', reason, current: unavailable(reason) }
  }
  const known = { availability: 'available', choices: snapshot.kinds[kind] as unknown as UnknownRecord } as const
  if (!bundle) return { ...known, current: unavailable('current-mapping-proof-unavailable') }

  const data = asRecord(nodeData)
  const values = readValues(kind, data, bundle)
  if ('refused' in values) {
    const { refused: reason, unsupportedFields } = values
    return withoutAbsent({ ...known, current: unavailable(reason), unsupportedFields })
  }
  // The way back: the values just read are resolved as if newly chosen, to see what they would
  // write to the node.
  const resolution = RESOLVERS[kind](bundle, values)
  const patch = resolution.status === 'resolved' ? resolution.configuration?.patch : undefined
  // Fields the node does not store are skipped, and a field missing from the patch compares as
  // null. A stored aspectRatio of '1:1' against a patch of '16:9' therefore rejects the whole
  // reading.
  const isStoredSo =
    patch !== undefined &&
    COMPARED_FIELDS[kind].every(
      (field) => data[field] === undefined || canonicalJson(data[field]) === canonicalJson(patch[field] ?? null),
    )
  if (!isStoredSo) return { ...known, current: unavailable('current-values-unavailable') }
  // The values include the snapshot digest, so the same settings read under a snapshot with
  // another digest are digested from different input.
  const configurationDigest = digest('canvas-detail-current-configuration-v1', { kind, configuration: values })
  return { ...known, current: { status: 'resolved', values, configurationDigest } }
}
