/*
 * Turns the data of an image or video node into a cloud payload or a coded failure. Both builders
 * check the prompt, resolve the model, line and spec, and then fit the ratio to what that target
 * offers; video also settles sound and duration. The image prompt is composed before the target is
 * resolved, with a protocol looked up from the node's own ids. A Midjourney action takes a
 * separate route that compares the node with the action's source.
 */
import { closestAspectRatio, parseAspectRatio } from '#shared/canvas/nodes/aspect-ratio.ts'
import { presetAppliedPrompt } from '#shared/canvas/nodes/generation-presets.ts'
import { durationOptions, pickOffered } from '#shared/canvas/nodes/model-options.ts'
import { promptWithoutSeededLines, seededReferenceLines } from '#shared/canvas/resources/prompt-seeds.ts'
import type { ImageNodeData, PictureFields, VideoNodeData } from '#shared/canvas/types.ts'
import { CLOUD_APP_ID } from '#shared/models/cloud/cloud-settings.ts'
import { orNull } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { supportedVideoInputMode } from '../capabilities/video-references.ts'
import {
  findFixedVideoAudioSetting,
  findQualityGroup,
  listVideoQualityGroups,
  selectVideoSpecForAudio,
  soundAllowedBySpec,
} from '../capabilities/video-sound.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { decode } from '#shared/models/midjourney/action-draft.ts'
import { isImageProtocol, pickValues, promptIssue } from '#shared/models/midjourney/image-controls.ts'
import { listImageAspectOptions } from '../selection/image-selection.ts'
import { profilesOfSpec } from '../selection/profiles.ts'
import { videoAspectRatios } from '../selection/video-aspect.ts'
import {
  finishPayload,
  payloadFailure,
  resolveRunTarget,
  type PayloadOptions,
  type PayloadResult,
  type RunTarget,
} from './run-payload.ts'

export interface VideoPayloadInput {
  readonly audioEnabled?: boolean
  readonly durationSeconds?: number
  readonly videoInputMode?: string
}

/**
 * A word ends at white space, brackets or Chinese punctuation, so text after a 。 survives the
 * removal of an address before it.
 */
const WORD = '[^\\s「」“”<>，。；！？]'
const ADDRESSES = new RegExp(`(?:https?://|data:|file:)${WORD}*`, 'gi')
/**
 * A flag takes one following word with it unless that word is itself a flag. From 主角：红衣 --ar 1:1
 * --raw both flags and the value 1:1 go, and 主角：红衣 is left after trimming.
 */
const FLAGS = new RegExp(`--[a-z][a-z0-9-]*(?:[ \\t]+(?!--)${WORD}+)?`, 'gi')

/** The node's ratio when it is offered; for one that follows its references, the closest to theirs. */
function offeredRatio(data: PictureFields, offered: readonly string[], defaultRatio: string): string {
  const ratio = data.aspectRatio.trim()
  if (offered.includes(ratio)) return ratio
  // A real ratio that is not offered gives 0 here and ends at the default. One such as adaptive,
  // with references of 1920:1080, goes on to the closest offered ratio, 16:9.
  const followed = parseAspectRatio(ratio) ? 0 : parseAspectRatio(data.adaptiveVisualAspectRatio)
  return (followed > 0 ? closestAspectRatio(offered, followed) : undefined) ?? pickOffered(offered, defaultRatio)
}

/** Midjourney reads addresses and flags as commands, so a reference's note must not bring any into the prompt. */
export function composeImageRunPrompt(data: ImageNodeData, protocol: string | undefined): string {
  const { prompt, referencePromptSeededText: seeds, generationPreset } = data
  if (!isImageProtocol(protocol) || !seeds) return presetAppliedPrompt(prompt, generationPreset)
  const seededLines = seededReferenceLines(prompt, seeds)
    .map((line) =>
      line
        .replace(ADDRESSES, '')
        .replace(FLAGS, '')
        .replace(/[ \t]{2,}/g, ' ')
        .trim(),
    )
    .filter((line) => !promptIssue(line, protocol))
  // The cleaned lines come first and the rest of the prompt after them, without cleaning here.
  // Lines that became empty vanish, so they leave no blank line.
  const lines = [...seededLines, promptWithoutSeededLines(prompt, seeds)].filter(Boolean)
  return presetAppliedPrompt(lines.join('\n'), generationPreset)
}

function imageAspectRatio(data: ImageNodeData, { model, spec }: RunTarget): string {
  const lineId = model.activeLine?.id
  const profiles = profilesOfSpec(model.generationInputHints, spec.id, lineId)
  // With image controls on a generate profile the ratio is passed on as the node has it, without
  // being matched to an offered list.
  if (profiles.some(({ imageControls, operation }) => imageControls && operation === 'image.generate'))
    return data.aspectRatio.trim()
  return offeredRatio(
    data,
    listImageAspectOptions(model, spec.id, lineId).map(({ value }) => value),
    '1:1',
  )
}

export function buildImageRunPayload(
  data: ImageNodeData,
  models: readonly PageCatalogModel[],
  options: PayloadOptions = {},
): PayloadResult {
  // An empty spec id counts as unset and falls back to the resolution.
  const specId = data.specId || data.resolution
  const hints = models.find(({ id }) => id === data.modelId)?.generationInputHints
  // An unknown model gives no hints and so no protocol. The prompt is then composed the ordinary
  // way, and resolving the target reports the failure.
  const controls = profilesOfSpec(hints, specId, data.lineId).find((profile) => profile.imageControls)?.imageControls
  const prompt = composeImageRunPrompt(data, controls?.protocol).trim()
  // A price preview may go on without a prompt. This check precedes the target, so a node lacking
  // both a prompt and a model reports the prompt.
  if (!prompt && !options.pricePreview) return payloadFailure('missing_prompt')
  const target = resolveRunTarget(models, { ...data, specId })
  if (!target.ok) return target
  return finishPayload(target, ['image.generate', 'image.edit'], {
    capability: 'image',
    aspectRatio: imageAspectRatio(data, target),
    input: { prompt },
  })
}

/** An action runs with the settings of its source, so the node must still have them. */
export function checkMidjourneyActionSource(data: ImageNodeData, models: readonly PageCatalogModel[]): PayloadResult {
  // A draft that comes out null ends in the same failure as a changed source, so it cannot pass as
  // an ordinary picture.
  const draft = orNull(() => decode(data.mjActionJson))
  const model = models.find(({ id }) => id === data.modelId)
  // Any line, preset or control value on the node blocks the action, because the payload below
  // would not carry it.
  const hasOwnSettings = data.lineId || data.generationPreset || Object.keys(pickValues(data)).length > 0
  const isOfSource = draft && model && (model.runtimeModelId ?? model.model) === draft.sourceModelId
  if (!isOfSource || hasOwnSettings || data.aspectRatio !== draft.sourceParameters.aspectRatio) {
    return { ok: false, code: 'unsupported_task', reason: '此 MJ 动作的来源或设置已变化，请重新从原结果选择动作。' }
  }
  return {
    ok: true,
    payload: {
      appId: CLOUD_APP_ID,
      aspectRatio: data.aspectRatio,
      capability: 'image',
      input: { prompt: data.prompt },
      modelId: draft.sourceModelId,
      specId: data.specId || data.resolution,
      taskType: 'image.generate',
    },
  }
}

export function buildVideoRunPayload(
  data: VideoNodeData,
  models: readonly PageCatalogModel[],
  options: PayloadOptions = {},
): PayloadResult<VideoPayloadInput> {
  const prompt = data.prompt.trim()
  if (!prompt && !options.pricePreview) return payloadFailure('missing_prompt')
  const specId = data.specId || data.qualityId
  // An explicit false is kept. Only when both members are null or undefined does sound default to
  // on.
  const wantsSound = data.audioEnabled ?? data.generateAudio ?? true
  const target = resolveRunTarget(models, { ...data, specId }, (model) => {
    // A stored spec that belongs to no quality group gives way to the model's default. The choice
    // then moves to the variant that fits the sound: 720p-audio with sound off becomes
    // 720p-no-audio.
    const askedId = findQualityGroup(listVideoQualityGroups(model), specId)
      ? specId
      : (model.defaultSpecId ?? undefined)
    return askedId && selectVideoSpecForAudio(model, askedId, wantsSound)
  })
  if (!target.ok) return target
  const { model, spec } = target
  // A sound setting fixed for the resolved spec overrides the node's wish, so it has to be looked
  // up after the target is known.
  const fixedSound = findFixedVideoAudioSetting(model.generationInputHints, spec.id, model.activeLine?.id)
  return finishPayload<VideoPayloadInput>(target, ['video.generate'], {
    capability: 'video',
    aspectRatio: offeredRatio(data, videoAspectRatios(model, spec), '16:9'),
    input: withoutAbsent({
      audioEnabled: fixedSound ?? soundAllowedBySpec(spec, wantsSound),
      durationSeconds: Number.parseFloat(pickOffered(durationOptions(spec), data.durationId)),
      prompt,
      videoInputMode: supportedVideoInputMode(model, data.videoInputMode),
    }),
  })
}
