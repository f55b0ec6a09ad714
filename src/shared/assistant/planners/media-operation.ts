/*
 * Works out the new data of one generation node, either from a changed prompt or configuration or
 * from a follow-up of another node's picture. Both entry points make their checks and then build a
 * fresh node, so a refusal leaves the given one as it was. A configuration goes through
 * configuredData, which holds the request against the catalogue snapshot, merges it with the
 * current settings and lets the resolver of the media kind turn the result into a patch.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasDraftEdge, CanvasDraftNode, DraftNodeOf, MediaAsset, MediaKind } from '#shared/canvas/types.ts'
import { exactRecord, orNull } from '#shared/kit/records.ts'
import { asRecord, isFiniteNumber, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { decode, editedPrompt, type MjActionOrigin } from '#shared/models/midjourney/action-draft.ts'
import { cleanOperation } from '#shared/models/midjourney/assistant-action-settings.ts'
import { FIELDS } from '#shared/models/midjourney/image-controls.ts'
import type { MediaConfigurationBundle, NodeConfigurationRequest } from '../catalogue/types.ts'
import { readCurrentMediaConfiguration, RESOLVERS } from './current-configuration.ts'
import { changedNode, readContent, type NodeOperationResult } from './node-operation.ts'
import { because, invalid, rejectUpdate } from './update-rejection.ts'

const CHOICES = ['modelChoiceId', 'specChoiceId'] as const
/**
 * These keys may stand beside the required snapshotDigest. A video request with a voiceChoiceId
 * fails as configuration-invalid, because the video list lacks that key.
 */
const CONFIGURATION_KEYS: Readonly<Record<MediaKind, readonly string[]>> = {
  image: [...CHOICES, 'aspectRatio', ...FIELDS],
  video: [...CHOICES, 'aspectRatio', 'durationId', 'generateAudio'],
  audio: [...CHOICES, 'formatChoiceId', 'language', 'pitch', 'speed', 'voiceChoiceId', 'voiceDescription', 'volume'],
}
const FLAGS = ['generateAudio', 'raw']
const NUMBERS = ['speed', 'pitch', 'volume', 'imageWeight', 'stylize', 'chaos', 'seed', 'weird']
/** What a node keeps from its last model or spec only where the new one has it too. */
const CONTROL_FIELDS: Readonly<Record<MediaKind, readonly string[]>> = {
  image: FIELDS,
  video: [],
  audio: ['audioFormat', 'audioLanguage', 'audioPitch', 'audioSpeed', 'audioVoice', 'audioVolume', 'voiceDescription'],
}

const badConfiguration = because('configuration-invalid')

function readConfiguration(value: unknown, kind: MediaKind): NodeConfigurationRequest {
  const configuration = exactRecord(value, ['snapshotDigest'], badConfiguration, CONFIGURATION_KEYS[kind])
  // A key outside FLAGS and NUMBERS must hold text that is not blank: raw takes a boolean, speed a
  // finite number, and a specChoiceId of spaces fails.
  const isSound = Object.entries(configuration).every(([key, member]) => {
    if (FLAGS.includes(key)) return typeof member === 'boolean'
    return NUMBERS.includes(key) ? isFiniteNumber(member) : trimmedText(member) !== ''
  })
  return isSound ? (configuration as unknown as NodeConfigurationRequest) : badConfiguration()
}

const without = (data: object, keys: readonly string[]): UnknownRecord =>
  Object.fromEntries(Object.entries(data).filter(([key]) => !keys.includes(key)))

function configuredData(
  data: DraftNodeOf<MediaKind>['data'],
  value: unknown,
  bundle: MediaConfigurationBundle | undefined,
): UnknownRecord {
  const { kind } = data
  const wanted = readConfiguration(value, kind)
  if (!bundle?.snapshot.available || bundle.snapshot.snapshotDigest !== wanted.snapshotDigest) {
    return rejectUpdate('configuration-stale')
  }
  const { current } = readCurrentMediaConfiguration(kind, data, bundle)
  if (current.status !== 'resolved') return rejectUpdate('current-settings-unavailable')
  const { values } = current
  const changes = (key: (typeof CHOICES)[number]) => wanted[key] !== undefined && wanted[key] !== values[key]
  const [changesModel, changesSpec] = [changes('modelChoiceId'), changes('specChoiceId')]
  // Values of the old model need not exist under a new one, so a new model starts from the request
  // alone, and a new spec keeps just the model. With neither changed, or the current choice named
  // again, all current values stay. The request is spread last and wins: going from hd to uhd, the
  // resolver gets the current modelChoiceId and the wanted specChoiceId.
  const kept = changesModel ? {} : changesSpec ? { modelChoiceId: values.modelChoiceId } : values
  const resolution = RESOLVERS[kind](bundle, { ...kept, ...wanted })
  const patch = resolution.status === 'resolved' ? resolution.configuration?.patch : undefined
  if (!patch) return badConfiguration()

  // Old control fields are taken out before the patch is laid over the data, so after a change of
  // model or spec they return only if the patch sets them.
  const dropped = [
    ...(changesModel || changesSpec ? CONTROL_FIELDS[kind] : []),
    ...('lineId' in patch ? [] : ['lineId']),
  ]
  // When the request names no ratio, the patch loses its aspectRatioAuthority, and a value the
  // node already has stays in place.
  return {
    ...without(data, dropped),
    ...without(patch, wanted.aspectRatio === undefined ? ['aspectRatioAuthority'] : []),
  }
}

export function applyMediaUpdate(
  node: CanvasDraftNode,
  operation: UnknownRecord,
  bundle: MediaConfigurationBundle | undefined,
): NodeOperationResult {
  if (operation.type !== 'media-update') invalid()
  const { configuration, prompt } = exactRecord(operation, ['type'], invalid, ['prompt', 'configuration'])
  if (!isGenerationNode(node)) return rejectUpdate('wrong-node-kind')
  if (prompt === undefined && configuration === undefined) invalid()
  const { mjActionJson } = asRecord(node.data)
  if (mjActionJson && configuration !== undefined) rejectUpdate('mj-action-inherited-configuration')

  let data: UnknownRecord = { ...node.data }
  if (prompt !== undefined) {
    const text = readContent(prompt)
    data = { ...data, prompt: text }
    // The stored action is rewritten from the old prompt to the new one, so that it and the prompt
    // field change together.
    if (typeof mjActionJson === 'string') {
      data = { ...data, mjActionJson: editedPrompt(mjActionJson, node.data.prompt, text) }
    }
  }
  if (configuration !== undefined) data = configuredData(data as never, configuration, bundle)
  return changedNode({ ...node, data } as unknown as CanvasDraftNode)
}

const ORIGIN_KEYS = ['accountDigest', 'appId', 'taskId', 'assetId', 'sha256'] as const

function isFrom({ cloudMediaOriginJson }: MediaAsset, origin: MjActionOrigin): boolean {
  // An origin that is missing or is not JSON fails the schema comparison and gives false instead
  // of an error.
  const stored = asRecord(orNull((): unknown => JSON.parse(cloudMediaOriginJson ?? '')))
  return (
    stored.schema === 'runtime-generation-media-origin-v1' && ORIGIN_KEYS.every((key) => stored[key] === origin[key])
  )
}

/** Makes an empty image node ready to run a follow-up of another one's picture. */
export function applyMjActionConfigure(
  node: CanvasDraftNode,
  value: unknown,
  nodes: readonly CanvasDraftNode[],
  edges: readonly CanvasDraftEdge[],
): NodeOperationResult {
  const { intentJson, modelItemId, prompt, sourceNodeId } = cleanOperation(value)
  const { origin, sourceParameters, sourceSpecId } = decode(intentJson)
  const source = nodes.find(({ id }) => id === sourceNodeId)
  if (node.type !== NODE_TYPES.image || source?.type !== NODE_TYPES.image || source.id === node.id) {
    return rejectUpdate('mj-action-target-unavailable')
  }
  const { data } = node
  // The pending artifact counts by its key alone, whatever its value.
  const isBusy =
    data.runStatus === 'running' || data.runExecutionKey || data.runAsyncTaskId || 'pendingGeneratedArtifact' in data
  if (isBusy || edges.some(({ target }) => target === node.id)) rejectUpdate('mj-action-target-unavailable')

  const { generatedAsset, generatedAssets = [] } = source.data
  const assets = generatedAsset ? [generatedAsset, ...generatedAssets] : generatedAssets
  // The source's picture may have been replaced since the action was drafted, so one of its
  // present assets must match on every origin key.
  if (!assets.some((asset) => isFrom(asset, origin))) rejectUpdate('mj-action-source-changed')

  // A repeat of the same action passes although the node is no longer empty, which tells it apart
  // from an attempt to overwrite other content.
  const isSame = data.mjActionJson === intentJson && data.prompt === prompt && data.modelId === modelItemId
  const isEmpty =
    !data.mjActionJson &&
    !data.prompt.trim() &&
    !data.generatedAsset &&
    !data.generatedAssets?.length &&
    !data.artifactVersions?.length
  if (!isSame && !isEmpty) rejectUpdate('mj-action-empty-draft-required')
  // Settings of the earlier model go. The source's spec then fills both specId and resolution, so
  // the two agree.
  const configured = {
    ...without(data, [...FIELDS, 'lineId', 'generationPreset']),
    modelId: modelItemId,
    specId: sourceSpecId,
    resolution: sourceSpecId,
    aspectRatio: sourceParameters.aspectRatio,
    prompt,
    mjActionJson: intentJson,
  }
  return changedNode({ ...node, data: configured } as unknown as CanvasDraftNode)
}
