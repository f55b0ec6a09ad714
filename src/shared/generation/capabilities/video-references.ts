/*
 * Judges whether the media linked to a video node suit its model, route and input mode. The kinds
 * of the linked items are compared with a reference policy built for the selected route, with the
 * features the model declares and with its constraints on features that exclude each other. The
 * single checks return a message, or an empty string when they have no objection.
 * checkVideoReferenceAdmission runs them in a fixed order and turns the first message into a
 * frozen rejection with a reason.
 */
import {
  referencePolicyOf,
  type ReferenceModel,
  type VideoReferenceSelection,
} from '#shared/canvas/connections/model-needs.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { modelHasFeature, specOfRoute } from '#shared/canvas/nodes/model-options.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { ReferenceItem } from '#shared/canvas/resources/reference-items.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import { unique } from '#shared/kit/values.ts'
import {
  mutuallyExclusiveReferenceConflict,
  referenceKindsSatisfyCapacityPools,
  type ReferenceFeatures,
} from '#shared/models/references/reference-fit.ts'
import type { ModelReferencePolicy } from '#shared/models/references/reference-policy.ts'

// Whether the references of a video node suit its model.

export type LinkedReference = Pick<ReferenceItem, 'kind' | 'issue'>
export type OptionalModel = ReferenceModel | null | undefined

/** Each input mode with the feature that a model must declare for it. */
export const VIDEO_INPUT_MODES = [
  { mode: 'first_last_frame', feature: 'first_last_frame', undeclared: '当前模型没有声明首尾帧能力。' },
  { mode: 'extend_video', feature: 'extend_video', undeclared: '当前模型没有声明视频续写能力。' },
  { mode: 'multi_shot', feature: 'smart_storyboard', undeclared: '当前模型没有声明自动分镜能力。' },
] as const

/**
 * Derived from the table above, so a new row there also widens this union.
 */
export type VideoInputMode = (typeof VIDEO_INPUT_MODES)[number]['mode']

const FRAMES_WITH_AUDIO = '首尾帧模式下不能同时使用音频参考。'
const SOUND_WITH_VIDEO = '视频参考模式下不能同时开启生成声音。'

/**
 * Repeats are kept, since the limits count them: two linked images give two "image" entries. Items
 * that are not media are dropped.
 */
export const mediaKindsOf = (items: readonly LinkedReference[]): MediaKind[] =>
  items.map(({ kind }) => kind).filter(isMediaKind)

const declares = (model: OptionalModel, feature: string) => modelHasFeature(model ?? undefined, feature)
const countOf = (kinds: readonly MediaKind[], kind: MediaKind) => kinds.filter((each) => each === kind).length

/**
 * Checks and narrows in one step: an unknown mode and a mode whose feature the model lacks both
 * give undefined.
 */
export function supportedVideoInputMode(model: OptionalModel, inputMode: unknown): VideoInputMode | undefined {
  return VIDEO_INPUT_MODES.find(({ mode, feature }) => mode === inputMode && declares(model, feature))?.mode
}

/**
 * The same model can have different limits on another route or in another input mode, so the
 * policy has to be built again when the selection changes.
 */
export function videoReferencePolicy(model: ReferenceModel, selection: VideoReferenceSelection): ModelReferencePolicy {
  return referencePolicyOf(
    'video',
    model,
    specOfRoute(resolveModelRouteSelection(model, selection)),
    selection.inputMode,
  )
}

/**
 * Returns the names of the features that clash, which the two tests below search for known pairs.
 */
function conflictOf(model: OptionalModel, features: ReferenceFeatures): string[] {
  return mutuallyExclusiveReferenceConflict({ ...features, constraints: model?.capabilityProfile?.constraints })
}

const setsFramesAgainstAudio = (conflict: readonly string[]) =>
  conflict.includes('first_last_frame') && conflict.includes('audio_reference')
const setsSoundAgainstVideo = (conflict: readonly string[]) =>
  conflict.includes('video_reference') && conflict.includes('audio_output')

export function describeVideoCapabilityConflict(conflict: readonly string[]): string {
  if (setsFramesAgainstAudio(conflict)) return FRAMES_WITH_AUDIO
  return setsSoundAgainstVideo(conflict)
    ? SOUND_WITH_VIDEO
    : '当前模型不允许同时使用这些视频能力，请调整模式或参考素材。'
}

/**
 * Assumes that sound is switched on and asks whether the linked media would forbid it. A model
 * that does not declare sound output gets no message here.
 */
export function checkAudioOutputConflict(model: OptionalModel, items: readonly LinkedReference[]): string {
  const conflict = conflictOf(model, { generateAudio: true, referenceKinds: mediaKindsOf(items) })
  return declares(model, 'audio_output') && setsSoundAgainstVideo(conflict) ? SOUND_WITH_VIDEO : ''
}

/**
 * Tells what is still missing before a run. The test for two frame images comes before the one for
 * a model, so it also holds while no model is chosen.
 */
export function checkRequiredReferenceSlots(
  model: OptionalModel,
  inputMode: string | undefined,
  items: readonly LinkedReference[],
  selection: VideoReferenceSelection = {},
): string {
  const referenceKinds = mediaKindsOf(items)
  if (inputMode === 'first_last_frame' && countOf(referenceKinds, 'image') < 2)
    return '首尾帧需要 2 张图片：首帧和尾帧。'
  if (setsFramesAgainstAudio(conflictOf(model, { inputMode, referenceKinds }))) return FRAMES_WITH_AUDIO
  if (!model) return ''
  // The inputMode argument replaces the one in the selection, so both the policy and the fit test
  // below use the same mode.
  const policy = videoReferencePolicy(model, { ...selection, inputMode })
  const required = policy.capacityPools.filter((pool) => pool.required)
  if (required.length === 0 || referenceKindsSatisfyCapacityPools(referenceKinds, policy, inputMode)) return ''
  const kindWords = unique(required.flatMap((pool) => [...pool.acceptedKinds])).map((kind) => CONTENT_KIND_LABELS[kind])
  // The short wording fits only one required pool with one kind, such as a single image slot. Two
  // pools, or one pool that takes images and videos, get the wording that lists the kinds.
  return required.length === 1 && kindWords.length === 1
    ? `当前模型需要至少 1 个${kindWords.join('')}参考素材。`
    : `当前模型需要分别满足每个必需参考槽，请补充${kindWords.join('、')}参考素材。`
}

type RejectionReason = 'unsupported-source' | 'unsupported-capability' | 'reference-limit' | 'capability-conflict'

export type VideoReferenceAdmission =
  | { readonly status: 'allowed' }
  | { readonly status: 'rejected'; readonly reason: RejectionReason; readonly message: string }

export interface VideoAdmissionRequest {
  readonly model: OptionalModel
  readonly referenceItems: readonly LinkedReference[]
  readonly selection: VideoReferenceSelection
  /** Also asks that every required slot is filled, as a run does. */
  readonly requireComplete?: boolean
}

/**
 * One shared object for all approvals, frozen so that a caller cannot change it for the others.
 */
const ALLOWED: VideoReferenceAdmission = Object.freeze({ status: 'allowed' })

/** Nothing for an empty message. */
function rejection(reason: RejectionReason, message: string): VideoReferenceAdmission | undefined {
  // Giving undefined rather than an empty rejection lets callers chain checks with ??, where a
  // later check runs only if the earlier ones found nothing.
  return message ? Object.freeze({ status: 'rejected', reason, message }) : undefined
}

function undeclaredFeatureMessage(
  model: ReferenceModel,
  { inputMode, generateAudio }: VideoReferenceSelection,
): string {
  // A mode that is not in the table raises no message here; only a known mode with an undeclared
  // feature does.
  const lacking = VIDEO_INPUT_MODES.find(({ mode, feature }) => mode === inputMode && !declares(model, feature))
  if (lacking) return lacking.undeclared
  return generateAudio && !declares(model, 'audio_output') ? '当前模型没有声明声音输出能力。' : ''
}

/**
 * Goes from narrow to wide: the limit of a single kind, then the total, then whether the pools can
 * hold the whole set together. With an image limit of 2, three images stop at the first test.
 */
function limitMessage(
  kinds: readonly MediaKind[],
  policy: ModelReferencePolicy,
  inputMode: string | undefined,
): string {
  const usesFrames = inputMode === 'first_last_frame'
  const overfull = kinds.find((kind) => countOf(kinds, kind) > policy.limits[kind])
  if (overfull === 'image' && usesFrames) return '首尾帧最多只能使用 2 张图片。'
  if (overfull) return `当前模型的${CONTENT_KIND_LABELS[overfull]}参考数量已达上限。`
  if (kinds.length > policy.totalLimit) return `当前模型的参考素材总数最多为 ${policy.totalLimit} 项。`
  // Required marks are removed because this check is about too many references, not too few.
  // Otherwise a half-filled set would be refused while the user is still linking;
  // checkRequiredReferenceSlots handles the gaps.
  const capacityPools = policy.capacityPools.map((pool) => ({ ...pool, required: false }))
  if (referenceKindsSatisfyCapacityPools(kinds, { capacityPools }, inputMode)) return ''
  return usesFrames ? '首尾帧只能按首帧、尾帧各接入 1 张图片。' : '当前参考素材组合超过了模型公开槽位的联合容量。'
}

/**
 * Expects at least one kind. With an empty list, a model that takes no references would be refused
 * even for a plain prompt.
 */
function rejectionOfKinds(
  model: OptionalModel,
  referenceKinds: readonly MediaKind[],
  selection: VideoReferenceSelection,
) {
  const policy = model && videoReferencePolicy(model, selection)
  if (!model || !policy || policy.acceptedKinds.size === 0) {
    return rejection('unsupported-capability', '当前模型没有声明视频参考能力，请移除参考素材后生成。')
  }
  if (referenceKinds.some((kind) => !policy.acceptedKinds.has(kind))) {
    return rejection('unsupported-capability', '当前参考素材不符合这个模型声明的视频能力。')
  }
  const conflict = conflictOf(model, { ...selection, referenceKinds })
  // Undeclared features come before limits, and limits before conflicts, so the user sees the most
  // basic obstacle first.
  return (
    rejection('unsupported-capability', undeclaredFeatureMessage(model, selection)) ??
    rejection('reference-limit', limitMessage(referenceKinds, policy, selection.inputMode)) ??
    rejection('capability-conflict', conflict.length > 1 ? describeVideoCapabilityConflict(conflict) : '')
  )
}

export function checkVideoReferenceAdmission(request: VideoAdmissionRequest): VideoReferenceAdmission {
  const { model, referenceItems, selection, requireComplete = false } = request
  const kinds = mediaKindsOf(referenceItems)
  // Looks at all items rather than at the media kinds, so a lost asset blocks the node whatever
  // its kind.
  const hasLostSource = referenceItems.some(({ issue }) => issue === 'missing-asset')
  const unfilled = requireComplete
    ? checkRequiredReferenceSlots(model, selection.inputMode, referenceItems, selection)
    : ''
  // Lost sources come first, and empty slots last. A node without linked media skips the kind
  // checks and is judged on lost sources and, if asked, on required slots.
  return (
    rejection('unsupported-source', hasLostSource ? '参考素材已经失效，请移除后重新选择。' : '') ??
    (kinds.length > 0 ? rejectionOfKinds(model, kinds, selection) : undefined) ??
    rejection('unsupported-capability', unfilled) ??
    ALLOWED
  )
}
