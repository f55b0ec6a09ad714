/*
 * Builds the list of modes that a video node can offer, with one entry per way of using its
 * references. The kinds of linked media and the model's reference policy decide which modes are
 * listed, which of those are enabled and which one is selected. Plain text comes first, then the
 * reference modes, then the input modes that the model declares. An input mode chosen by the user
 * outranks the other two groups, which then show nothing as selected.
 */
import type { VideoReferenceSelection } from '#shared/canvas/connections/model-needs.ts'
import type { MediaKind, VideoReferenceMode } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import {
  mediaKindsOf,
  supportedVideoInputMode,
  videoReferencePolicy,
  type LinkedReference,
  type OptionalModel,
  type VideoInputMode,
} from './video-references.ts'

// The picker of how a video node uses its references.

export interface VideoModeOption {
  /**
   * Equals referenceMode or inputMode when one of them is set; the text-to-video entry carries
   * neither.
   */
  readonly value: 'text_to_video' | VideoReferenceMode | VideoInputMode
  readonly label: string
  readonly summary: string
  readonly selected: boolean
  /**
   * Present only while the option is disabled.
   */
  readonly disabledReason?: string
  readonly referenceMode?: VideoReferenceMode
  readonly inputMode?: VideoInputMode
}

export interface VideoModeRequest {
  readonly model: OptionalModel
  readonly referenceItems: readonly LinkedReference[]
  readonly referenceSelection?: VideoReferenceSelection
  readonly selectedInputMode?: string
  readonly selectedReferenceMode?: string
}

const TEXTS = {
  text_to_video: {
    label: '文生视频',
    summary: '只使用提示词生成视频。',
    unmet: '当前节点已接入素材，文生视频会自动关闭。',
  },
  reference_any: {
    label: '全能参考',
    summary: '综合使用图片、视频或音频参考。',
    unmet: '接入当前模型支持的参考素材后可用。',
  },
  image_reference: { label: '图片参考', summary: '以图片作为画面参考生成视频。', unmet: '接入图片参考后可用。' },
  first_last_frame: { label: '首尾帧', summary: '用两张图片指定开头和结尾的画面。', unmet: '接入图片参考后可用。' },
  multi_shot: { label: '自动分镜', summary: '按提示词自动安排多个镜头。', unmet: '' },
  extend_video: { label: '视频续写', summary: '接着参考视频的结尾继续生成。', unmet: '接入视频参考后可用。' },
} as const

/**
 * A chosen mode that is not enabled is not shown as selected, so a stored choice loses its mark
 * once the media it needs are unlinked.
 */
function option(value: keyof typeof TEXTS, enabled: boolean, chosen: boolean): VideoModeOption {
  const { label, summary, unmet } = TEXTS[value]
  return withoutAbsent({
    value,
    label,
    summary,
    selected: enabled && chosen,
    disabledReason: enabled ? undefined : unmet,
  })
}

function referenceModeOptions(
  { selectedInputMode, selectedReferenceMode }: VideoModeRequest,
  accepted: ReadonlySet<MediaKind>,
  present: readonly MediaKind[],
): VideoModeOption[] {
  // The mixed mode is listed only for a model that takes video or audio; one that takes images
  // alone gets just the image mode.
  const isWide = accepted.has('video') || accepted.has('audio')
  const hasUsable = present.some((kind) => accepted.has(kind))
  const isOffered = selectedReferenceMode === 'reference_any' || selectedReferenceMode === 'image_reference'
  // A missing or unknown stored mode counts as the mixed one. With images and video accepted and
  // one image linked, both modes are enabled and the mixed one is selected.
  const effectiveMode = isOffered ? selectedReferenceMode : 'reference_any'
  const modes = [
    { referenceMode: 'reference_any', offered: isWide, enabled: hasUsable },
    { referenceMode: 'image_reference', offered: accepted.has('image'), enabled: present.includes('image') },
  ] as const
  return modes
    .filter(({ offered }) => offered)
    .map(({ referenceMode, enabled }) => ({
      ...option(referenceMode, enabled, !selectedInputMode && effectiveMode === referenceMode),
      referenceMode,
    }))
}

function inputModeOptions(
  { model, selectedInputMode }: VideoModeRequest,
  present: readonly MediaKind[],
): VideoModeOption[] {
  // Multi-shot works from the prompt, so it needs no linked media, unlike the other two.
  const modes = [
    { inputMode: 'first_last_frame', enabled: present.includes('image') },
    { inputMode: 'multi_shot', enabled: true },
    { inputMode: 'extend_video', enabled: present.includes('video') },
  ] as const
  // Modes whose feature the model does not declare are left out rather than shown as disabled.
  return modes
    .filter(({ inputMode }) => supportedVideoInputMode(model, inputMode))
    .map(({ inputMode, enabled }) => ({ ...option(inputMode, enabled, selectedInputMode === inputMode), inputMode }))
}

export function listVideoInputModeOptions(request: VideoModeRequest): VideoModeOption[] {
  const { model, referenceSelection = {} } = request
  const present = mediaKindsOf(request.referenceItems)
  const accepted = model ? videoReferencePolicy(model, referenceSelection).acceptedKinds : new Set<MediaKind>()
  // The input mode is cleared here because it can change the policy: the question is whether the
  // model could run from a prompt alone if no input mode were set.
  const poolsWithoutMode = model
    ? videoReferencePolicy(model, { ...referenceSelection, inputMode: undefined }).capacityPools
    : []
  // One required pool is enough to drop text-to-video from the list. Without a model there are no
  // pools, so the entry stays.
  const runsFromPrompt = !poolsWithoutMode.some((pool) => pool.required)
  return [
    ...(runsFromPrompt ? [option('text_to_video', present.length === 0, !request.selectedInputMode)] : []),
    ...referenceModeOptions(request, accepted, present),
    ...inputModeOptions(request, present),
  ]
}
