/*
 * Turns the plan for one audio or video node into a prepared request, or fails with a reason code.
 * The settings are first tied to the binding and the catalog model, then compared with the node
 * saved in the draft, and last fitted to the profile of the chosen spec. What comes out is merged
 * into one body, which `prepareRequest` receives together with the names and the capability it has
 * to agree with. The steps build on each other: later ones rely on the kind, model and spec that
 * earlier ones have matched.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import {
  type AudioRunInputProfile,
  cleanCapability,
  type MediaRunCapability,
  type VideoRunInputProfile,
} from '#shared/models/protocols/run-v1/capability.ts'
import type { MediaCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import { clone, fail, PROTOCOL } from '#shared/models/protocols/run-v1/core.ts'
import { type MediaRunPrepared, prepareRequest } from '#shared/models/protocols/run-v1/request.ts'
import { asRecord, asText, isOneOf, isRecord, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'

// From the assistant's plan for one node to its request. Whatever this protocol cannot carry is refused, not dropped.

const COMMON_SETTINGS = ['model', 'modelItemId', 'modelTitle', 'sizePreset', 'taskType']
/**
 * Serves twice: as the settings an audio plan may hold, and as the draft members that must agree
 * with them.
 */
const AUDIO_SETTINGS = ['audioVoice', 'audioFormat', 'audioSpeed']
const VIDEO_SETTINGS = ['aspectRatio', 'durationSeconds', 'videoAudioMode']

export interface MediaRunChoice {
  readonly plan: {
    readonly kind: string
    readonly nodeId: string
    readonly request: {
      readonly node: { readonly generationSettings?: object; readonly input: string }
      readonly referenceAssets?: readonly unknown[]
    }
    readonly originalDraft: {
      readonly nodes: readonly { readonly id: string; readonly type: string; readonly data: object }[]
    }
    readonly executionIdentity: { readonly generationAttemptId: string }
  }
  readonly binding: Readonly<Record<'modelItemId' | 'modelId' | 'appId' | 'kind', string>>
  readonly catalogModel: MediaCatalogModel
  readonly fundingContext: unknown
  readonly maxUserChargePoints: string
}

/**
 * An empty string counts as left open. 0, `false` and `null` count as supplied.
 */
const isSupplied = (value: unknown) => value !== undefined && value !== ''
/**
 * Gives nothing for an empty list and for several items, so a duplicate is not settled by its
 * position.
 */
const onlyItem = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined)
/**
 * Goes by key, not by value: a foreign setting is refused even when it is empty or `undefined`.
 */
const holdsOnly = (settings: UnknownRecord, keys: readonly string[]) =>
  Object.keys(settings).every((key) => COMMON_SETTINGS.includes(key) || keys.includes(key))

function demand(condition: unknown): asserts condition {
  if (!condition) fail('SELECTION')
}

/**
 * Plan, binding and catalog each name the model or the kind, and a request is built only if they
 * agree. The model must also be routed automatically, and reference assets are refused because the
 * body has no place for them.
 */
function boundSettings({ plan: { kind, request }, binding }: MediaRunChoice, model: MediaCatalogModel): UnknownRecord {
  const settings = request.node.generationSettings
  demand(isOneOf(kind, ['audio', 'video']) && isRecord(settings) && !request.referenceAssets?.length)
  demand(model.id === binding.modelId && model.capability === kind && model.routingMode === 'auto')
  demand(model.runtime?.modelId === binding.modelId && model.runtime.appId === binding.appId && binding.kind === kind)
  demand(settings.modelItemId === binding.modelItemId && !isSupplied(settings.lineId))
  return settings
}

/** The node as it stood in the draft when the plan was made. */
function savedNodeData({ plan, binding }: MediaRunChoice, settings: UnknownRecord): UnknownRecord {
  const isVideo = plan.kind === 'video'
  // A missing node and two nodes with the same id both give `undefined`, which the type check
  // below refuses.
  const node = onlyItem(plan.originalDraft.nodes.filter(({ id }) => id === plan.nodeId))
  const data = asRecord(node?.data)
  demand(node?.type === (isVideo ? NODE_TYPES.video : NODE_TYPES.audio) && data.kind === plan.kind)
  demand(data.modelId === binding.modelItemId && !isSupplied(data.lineId))
  // With `specId` open, a video node is held to its `qualityId`: a saved `hd` needs the preset
  // `hd`. For audio no other member stands in.
  const otherwise = isVideo ? data.qualityId : ''
  demand((isSupplied(data.specId) ? data.specId : otherwise) === settings.sizePreset)
  return data
}

/**
 * Checks the whole catalog entry, not just the chosen spec: the default spec needs a profile and
 * each profile a listed spec. The chosen spec must be listed exactly once and have a label.
 */
function chosenProfile(
  { specs, runtime, capability: kind }: MediaCatalogModel,
  capability: MediaRunCapability,
  specId: unknown,
) {
  const profiles = capability.inputProfiles
  demand(asText(onlyItem(specs.filter(({ id }) => id === specId))?.label) && capability.mediaKind === kind)
  demand(profiles.some((profile) => profile.specId === runtime.defaultSpecId))
  demand(profiles.every((profile) => specs.some(({ id }) => id === profile.specId)))
  return profiles.find((profile) => profile.specId === specId) ?? fail('SELECTION')
}

/** A choice that the settings leave open is made only where the profile allows one value. */
function audioInput(settings: UnknownRecord, data: UnknownRecord, profile: AudioRunInputProfile) {
  demand(isOneOf(settings.taskType, ['audio.generate', 'content-node.audio.generate']))
  demand(holdsOnly(settings, AUDIO_SETTINGS))
  // Compared with `undefined`, so that a saved 0 is refused too and not mistaken for an unset
  // value.
  demand([data.audioPitch, data.audioVolume, data.audioLanguage].every((value) => value === undefined))
  demand(!isSupplied(data.voiceDescription) && isOneOf(data.authorizedVoiceClone, [undefined, false]))
  // A value saved in the draft must be the one in the settings. A saved voice `warm` without a
  // voice setting is refused, since the profile's voice would otherwise replace it unnoticed.
  demand(AUDIO_SETTINGS.every((key) => !isSupplied(data[key]) || data[key] === settings[key]))
  // A speed range from 1 to 1 yields 1. A range from 0.5 to 2 yields no speed unless the settings
  // give one.
  return withoutAbsent({
    operation: profile.operation,
    voice: settings.audioVoice ?? onlyItem(profile.voiceIds),
    format: settings.audioFormat ?? onlyItem(profile.formats),
    speed: settings.audioSpeed ?? (profile.speed.min === profile.speed.max ? profile.speed.min : undefined),
  })
}

function videoInput(settings: UnknownRecord, data: UnknownRecord, profile: VideoRunInputProfile) {
  const { aspectRatio, durationSeconds, videoAudioMode, taskType } = settings
  // The tolerance is included because the finished clip may run that much longer than requested.
  // Comes before the other checks, so too long a clip is reported as such.
  if (Number(durationSeconds) * 1000 + profile.durationToleranceMs > MEDIA_LIMITS.maxVideoMs) fail('MEDIA_LIMIT')
  demand(
    holdsOnly(settings, VIDEO_SETTINGS) &&
      isOneOf(taskType, [undefined, 'video.generate', 'content-node.video.generate']),
  )
  demand(!isSupplied(data.videoInputMode) && !isSupplied(data.videoReferenceMode))
  demand(data.aspectRatio === aspectRatio && data.durationId === `${String(durationSeconds)}s`)
  const audioEnabled = videoAudioMode === 'audio'
  // `audioEnabled` wins over `generateAudio` when both are saved. If neither is `true`, the node
  // counts as silent and the mode must be `silent`.
  demand(
    isOneOf(videoAudioMode, ['audio', 'silent']) &&
      ((data.audioEnabled ?? data.generateAudio) === true) === audioEnabled,
  )
  return { aspectRatio, durationSeconds, audioEnabled }
}

export function compileGenerationRunSelection(choice: MediaRunChoice): MediaRunPrepared {
  const { plan, binding, fundingContext, maxUserChargePoints } = choice
  // Later steps read the model from this copy, so the checks and the request rest on the same
  // values.
  const model = clone(choice.catalogModel)
  const settings = boundSettings(choice, model)
  const data = savedNodeData(choice, settings)
  const capability = cleanCapability(model.generationRun)
  const profile = chosenProfile(model, capability, settings.sizePreset)
  const choices =
    profile.id === 'audio.text-v1' ? audioInput(settings, data, profile) : videoInput(settings, data, profile)
  const naming = { appId: binding.appId, modelId: binding.modelId, specId: profile.specId }
  // The run id is the id of the attempt, so compiling the same attempt again names the same run.
  const body = {
    protocol: PROTOCOL,
    ...naming,
    clientRunId: plan.executionIdentity.generationAttemptId,
    capabilityRevision: capability.revision,
    mediaKind: plan.kind,
    fundingContext,
    input: { profile: profile.id, prompt: plan.request.node.input, ...choices },
    budget: { currency: 'points', maxUserChargePoints, maxCreateRequests: 1 },
  }
  return prepareRequest(body, { ...naming, capability })
}
