import type { VideoNodeData } from '#shared/canvas/types.ts'
import type { VideoModeOption } from '#shared/generation/capabilities/video-modes.ts'
import { checkRequiredReferenceSlots, videoReferencePolicy } from '#shared/generation/capabilities/video-references.ts'
import { offers } from '#shared/generation/selection/options.ts'
import { describeProfileInputHints, findUniqueKindProfile } from '#shared/generation/selection/profiles.ts'
import {
  resolveVideoNodeSelection,
  type VideoResolution,
  type VideoSelection,
} from '#shared/generation/selection/video-selection.ts'
import type { StripLayout } from '../../references/views/reference-strip.tsx'
import { isPromptTooLong } from '../frame/capability-texts.ts'
import type { NodeEditor } from '../use-node-editor.ts'
import { NO_ROUTE, PROMPT_TOO_LONG } from '../use-run-action.ts'

type VideoInput = Pick<NodeEditor<'video'>, 'draft' | 'models' | 'references'>

export function readVideoComposerDraft(data: VideoNodeData): VideoSelection {
  const { aspectRatio, durationId, lineId, modelId } = data
  return Object.freeze({
    aspectRatio,
    durationId,
    generateAudio: data.audioEnabled ?? data.generateAudio,
    inputMode: data.videoInputMode,
    lineId,
    modelId,
    referenceMode: data.videoReferenceMode,
    specId: data.specId || data.qualityId,
  })
}

/** Twice: the references are judged with the choice as it was stored, which the first pass may have corrected. */
function settle({ models, references: referenceItems }: VideoInput, wanted: VideoSelection): VideoResolution {
  const { selection } = resolveVideoNodeSelection(models, wanted, { referenceItems })
  return resolveVideoNodeSelection(models, selection, { referenceItems })
}

/** A run is refused for a reference mode whose references are gone, so only one that can be chosen stays. */
function usableReferenceMode({ selection, capabilityOptions }: VideoResolution) {
  return capabilityOptions.find(({ value, selected }) => selected && value === selection.referenceMode)?.referenceMode
}

/** Without a chosen mode the references are used in the first way that suits them. */
function modeOptionsOf({ capabilityOptions: options }: VideoResolution): readonly VideoModeOption[] {
  if (options.some(({ selected }) => selected)) return options
  const implied = options.find(({ referenceMode, disabledReason }) => referenceMode && !disabledReason)
  return options.map((option) => (option === implied ? { ...option, selected: true } : option))
}

/** Sound and spec stand twice in a node, and the two modes never together. */
function nodeFieldsOf(resolution: VideoResolution): Partial<VideoNodeData> {
  const { selection, runtimeSpecId, hasRunnableSpec } = resolution
  const { aspectRatio, durationId, generateAudio, inputMode, lineId, modelId } = selection
  const specId = hasRunnableSpec ? runtimeSpecId : selection.specId
  return {
    aspectRatio,
    audioEnabled: generateAudio,
    generateAudio,
    durationId,
    lineId,
    modelId,
    qualityId: specId,
    specId,
    videoInputMode: inputMode,
    videoReferenceMode: usableReferenceMode(resolution),
  }
}

/** The node's fields after a choice: a spec or ratio that the new choice does not offer falls back. */
export function videoChoicePatch(input: VideoInput, change: Partial<VideoSelection>): Partial<VideoNodeData> {
  const wanted = { ...settle(input, readVideoComposerDraft(input.draft)).selection, ...change }
  const tried = settle(input, wanted)
  const resolved = tried.selectionUnavailableMessage ? settle(input, { ...wanted, specId: '' }) : tried
  const ratios = resolved.aspectOptions.filter(({ disabled }) => !disabled)
  if (!ratios[0] || offers(ratios, resolved.selection.aspectRatio)) return nodeFieldsOf(resolved)
  return nodeFieldsOf(settle(input, { ...resolved.selection, aspectRatio: ratios[0].value }))
}

/** Slots only while they can show every picture: one that is hidden could not be removed. */
function stripLayoutOf({ references }: VideoInput, { selectedModel, selection }: VideoResolution): StripLayout {
  const images = references.filter(({ kind }) => kind === 'image')
  if (!selectedModel || images.some(({ issue }) => issue)) return 'default'
  if (selection.inputMode === 'first_last_frame') return images.length <= 2 ? 'first_last_frame' : 'default'
  const { capacityPools, totalLimit } = videoReferencePolicy(selectedModel, selection)
  return totalLimit === 1 && capacityPools[0]?.role === 'first_frame' && images.length <= 1 ? 'first_frame' : 'default'
}

/** What the video node would run with now, and what stands in its way. */
export function planVideoRun(input: VideoInput) {
  const { draft, references } = input
  const resolution = settle(input, readVideoComposerDraft(draft))
  const { selectedModel: model, selection, runtimeSpecId: specId } = resolution
  const { lineId, inputMode } = selection
  const parameters = { videoInputMode: inputMode }
  const query = { model, kind: 'video', specId, lineId, references, inputMode, parameters } as const
  const profile = findUniqueKindProfile(query)
  const unrunnable =
    resolution.selectionUnavailableMessage ||
    (!resolution.hasRunnableSpec && NO_ROUTE) ||
    checkRequiredReferenceSlots(model, inputMode, references, selection) ||
    resolution.referenceCapabilityBlockedMessage
  return {
    resolution,
    profile,
    modeOptions: modeOptionsOf(resolution),
    stripLayout: stripLayoutOf(input, resolution),
    requirements: describeProfileInputHints(query),
    patch: { ...nodeFieldsOf(resolution), prompt: draft.prompt },
    canPrice: !unrunnable,
    missing: draft.prompt.trim() ? '' : '请填写视频描述后再生成。',
    issue: unrunnable || (isPromptTooLong(profile, draft.prompt) ? PROMPT_TOO_LONG : ''),
  }
}
