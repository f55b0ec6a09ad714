/*
 * Changes the settings, text, title or preset of one existing node. A plain update passes through
 * the image, video and audio normalizers in turn, is checked for settings that did not survive
 * them, and only then reaches applyNodeUpdatePatch. An update with a preset takes its own path
 * through applyImagePresetUpdate, whose status and summary decide the outcome. On the plain path,
 * getting back the very same node object is the sign that nothing applied.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import {
  applyGenerationPreset,
  findGenerationPreset,
  normalizeAppliedGenerationPreset,
  presetAppliedPrompt,
} from '#shared/canvas/nodes/generation-presets.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import { defaultNodeFrames } from '#shared/canvas/nodes/size-policies.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { AppliedGenerationPreset, CanvasDraftNode, DraftNodeOf } from '#shared/canvas/types.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { nodeNameIn } from '../targets/node-labels.ts'
import { applied, isLocked, LOCKED, onNodes, withNode } from './applied.ts'
import {
  isPictureTarget,
  meansSpec,
  normalizeAudioUpdatePatch,
  normalizeImageUpdatePatch,
  normalizeVideoUpdatePatch,
  type NodeUpdatePatch,
  type UpdateModels,
} from './update-patches.ts'

const MAX_TITLE = 48
/**
 * Shortens only what the summary shows; the node still gets the full prompt or text. MAX_TITLE, in
 * contrast, limits the title that is stored.
 */
const MAX_QUOTE = 120

/** The patch's members by which each kind of node can be changed. */
const OWN_FIELDS = {
  image: ['modelId', 'resolution', 'specId', 'aspectRatio'],
  video: ['generateAudio', 'durationId', 'modelId', 'qualityId', 'specId', 'aspectRatio'],
  audio: ['modelId', 'specId'],
} as const satisfies Record<string, readonly (keyof NodeUpdatePatch)[]>

/**
 * Returns the same object when the patch has nothing for this kind of node, and a copy otherwise;
 * updateNode relies on that identity. Generation nodes ignore text, so a patch with text alone
 * leaves an image node as it is.
 */
export function applyNodeUpdatePatch(node: CanvasDraftNode, patch: NodeUpdatePatch): CanvasDraftNode {
  if (node.type === NODE_TYPES.text) {
    // An empty string is a valid text and clears the node; only undefined means that nothing was
    // asked.
    return patch.text === undefined ? node : { ...node, data: { ...node.data, text: patch.text } }
  }
  if (!isGenerationNode(node)) return node
  const { kind } = node.data
  const title = summarizeText(patch.title, '', MAX_TITLE)
  // Tells a lineId that is present but undefined from one that is absent: the first clears the
  // node's line, the second leaves it alone.
  const hasLine = Object.hasOwn(patch, 'lineId')
  // For these fields an empty string counts as not given, while generateAudio set to false does
  // count. An empty prompt is tested apart, on the next line, and is a change.
  const isAddressed = OWN_FIELDS[kind].some((field) => patch[field] !== undefined && patch[field] !== '')
  if (!isAddressed && !hasLine && patch.prompt === undefined && !title) return node

  // Images name their quality in resolution and videos in qualityId, and a specId beats both. The
  // outcome is written to specId and to the kind's own field, so that the two agree: an image
  // patch with only the resolution "2K" sets both to "2K".
  const quality = kind === 'image' ? patch.resolution : kind === 'video' ? patch.qualityId : undefined
  const specId = patch.specId || quality
  // Absent members must go before the spread, or an undefined would overwrite the node's own
  // value. The lineId is spread outside that step for the opposite reason: there undefined has to
  // overwrite.
  const data = {
    ...node.data,
    ...withoutAbsent({
      prompt: patch.prompt,
      modelId: patch.modelId || undefined,
      specId: specId || undefined,
      displayName: title || undefined,
      ...(kind === 'image' && { resolution: specId || undefined }),
      ...(kind === 'video' && {
        durationId: patch.durationId,
        generateAudio: patch.generateAudio,
        qualityId: specId || undefined,
      }),
      ...(kind !== 'audio' && { aspectRatio: patch.aspectRatio }),
    }),
    ...(hasLine && { lineId: patch.lineId || undefined }),
  }
  // The standard media frame is laid over the old style on any change to a picture target; style
  // members that the frame does not name are kept.
  const style = isPictureTarget(node) ? { ...node.style, ...defaultNodeFrames.media } : node.style
  return withoutAbsent({ ...node, data: withoutAbsent(data), style }) as CanvasDraftNode
}

/**
 * The first sentence that fits wins, so a patch with both a prompt and a ratio reports the prompt
 * alone. A model, a line or a title has no words here and ends in the general sentence.
 */
export function nodeUpdateSummary(label: string, patch: NodeUpdatePatch): string {
  const { aspectRatio, durationId, generateAudio, prompt, qualityId, resolution, text } = patch
  if (trimmedText(prompt)) return `已把${label}的提示词改成：${summarizeText(prompt, '', MAX_QUOTE)}`
  if (trimmedText(text)) return `已把${label}的文本改成：${summarizeText(text, '', MAX_QUOTE)}`
  // Values that were not given leave falsy entries, which the filter drops. generateAudio is
  // compared with undefined so that switching it off is still reported.
  const settings = [
    aspectRatio && `比例 ${aspectRatio}`,
    resolution && `分辨率 ${resolution}`,
    qualityId && `规格 ${qualityId}`,
    durationId && `时长 ${durationId}s`,
    generateAudio !== undefined && `音频${generateAudio ? '开启' : '关闭'}`,
  ].filter(Boolean)
  return settings.length > 0 ? `已更新${label}：${settings.join('，')}。` : `已更新${label}。`
}

// The preset of an image node

export type PresetUpdate =
  | { readonly status: 'blocked'; readonly node: CanvasDraftNode; readonly summary: string }
  | {
      /**
       * 'unchanged' comes with the node object that was passed in, 'applied' with a changed copy.
       */
      readonly status: 'applied' | 'unchanged'
      readonly node: CanvasDraftNode
      readonly summary: string
      readonly expectedPresetId: string
      readonly expectedPrompt: string
    }

/**
 * The time is levelled on both sides, so applying the same preset again later counts as no change.
 * Two absent presets are equal too, since spreading undefined adds nothing.
 */
const samePreset = (a: AppliedGenerationPreset | undefined, b: AppliedGenerationPreset | undefined) =>
  equalValues({ ...a, appliedAt: 0 }, { ...b, appliedAt: 0 })

/** The preset's record for a node, with the words that were filled in. */
export const appliedPreset = (presetId: string, values: unknown, appliedAt: number) =>
  normalizeAppliedGenerationPreset({ ...applyGenerationPreset(presetId, values), appliedAt, presetId })!

/**
 * Works out the node as it would be with the preset and leaves storing it to the caller. The two
 * successful outcomes also tell which preset id and prompt the node should then have.
 */
export function applyImagePresetUpdate(
  patch: NodeUpdatePatch,
  node: CanvasDraftNode,
  label: string,
  models: UpdateModels,
  now = Date.now(),
): PresetUpdate {
  const preset = findGenerationPreset(patch.presetId)
  if (!preset) {
    return { status: 'blocked', node, summary: '这个图片预设不在当前共享预设目录里，画布没有改动。' }
  }
  if (node.type !== NODE_TYPES.image) {
    return { status: 'blocked', node, summary: `${label}不是图片生成节点，不能应用人物角色四视图预设。` }
  }
  const { data } = node
  const current = data.generationPreset
  // Variables that were filled in survive only when the same preset is applied again; those of
  // another preset are not carried over.
  const values = current?.presetId === preset.id ? current.filledVariables : {}
  const generationPreset = appliedPreset(preset.id, values, now)
  const prompt = presetAppliedPrompt(data.prompt, generationPreset)
  const { node: selector, type } = patch
  // The recommended ratio goes through the image normalizer like a ratio that a user asks for.
  // When no ratio comes back, the default on the next line keeps the node's own.
  const wanted: NodeUpdatePatch = withoutAbsent({ type, node: selector, aspectRatio: preset.recommendedAspectRatio })
  const { aspectRatio = data.aspectRatio } = normalizeImageUpdatePatch(node, wanted, models)
  const expected = { expectedPresetId: preset.id, expectedPrompt: prompt }
  // The preset's record alone is not enough: if the prompt or the ratio was changed since,
  // applying the same preset again does alter the node.
  if (prompt === data.prompt && aspectRatio === data.aspectRatio && samePreset(current, generationPreset)) {
    return { status: 'unchanged', node, summary: `${label}已经应用了${preset.label}预设，没有改动。`, ...expected }
  }
  // The patch function does not write generationPreset, so the record is put on the copy
  // afterwards.
  const changed = applyNodeUpdatePatch(node, { type, node: selector, prompt, aspectRatio }) as DraftNodeOf<'image'>
  return {
    status: 'applied',
    node: { ...changed, data: { ...changed.data, generationPreset } },
    summary: `已为${label}应用${preset.label}预设，补充描述已保留，没有启动生成。`,
    ...expected,
  }
}

// The action

const SETTING_LABELS = {
  modelId: '模型',
  lineId: '线路',
  specId: '规格',
  resolution: '分辨率',
  qualityId: '规格',
  aspectRatio: '比例',
  durationId: '时长',
} as const

/** What was asked for and is not offered. Reported as done, it would only show after a paid run. */
function refusedSettings(asked: NodeUpdatePatch, patch: NodeUpdatePatch, models: UpdateModels): string[] {
  // Case, outer spaces and one final "s" make no difference, so a duration asked for as "5s"
  // equals "5".
  const plain = (value: string | undefined) => trimmedText(value).toLowerCase().replace(/s$/, '')
  const isKept = (key: keyof typeof SETTING_LABELS) => {
    // A model counts as kept as soon as an id came back, since that id need not be spelled like
    // the name that was asked for.
    if (key === 'modelId') return patch.modelId !== undefined
    const isSpec = key === 'specId' || key === 'resolution' || key === 'qualityId'
    // A spec may come back under another name, so for these three fields a different spelling
    // passes when meansSpec accepts it.
    return plain(patch[key]) === plain(asked[key]) || (isSpec && meansSpec(models, patch[key], asked[key]!))
  }
  // Settings that were not asked for, or asked for as an empty string, are never listed. A ratio
  // of 16:9 that came back as another or not at all gives "比例 16:9".
  return (Object.keys(SETTING_LABELS) as (keyof typeof SETTING_LABELS)[]).flatMap((key) =>
    asked[key] && !isKept(key) ? `${SETTING_LABELS[key]} ${asked[key]}` : [],
  )
}

export const updateNode = onNodes<'v2_update_node'>((action, state, { models, now }, [node]) => {
  const label = nodeNameIn(state.nodes, node!)
  const block = (text: string) => blockedActionResult(state, text, action)
  if (isLocked(node!)) return block(label + LOCKED)
  // Both ways to success end here, so this one node is replaced and named as the target.
  const finish = (changed: CanvasDraftNode, summary: string) =>
    applied(action, state, { nodes: withNode(state.nodes, changed), summary, targetIds: [node!.id] })

  // A presetId decides the whole action: the normalizers and the check for refused settings below
  // are not run.
  if (action.presetId !== undefined) {
    const update = applyImagePresetUpdate(action, node!, label, models, now)
    return update.status === 'blocked' ? block(update.summary) : finish(update.node, update.summary)
  }
  const normalizers = [normalizeImageUpdatePatch, normalizeVideoUpdatePatch, normalizeAudioUpdatePatch]
  // Each normalizer gets the patch that the one before it returned, beginning with the action
  // itself, so the order of the list matters.
  const settings = normalizers.reduce<NodeUpdatePatch>((patch, normalize) => normalize(node!, patch, models), action)
  const refused = isGenerationNode(node!) ? refusedSettings(action, settings, models) : []
  // One refused setting stops the whole update, even when the others would fit, so that the user
  // does not get half of what was asked.
  if (refused.length > 0) return block(`${label}不支持${refused.join('、')}，本次没有修改。请换一个可用的选项。`)
  const patch: NodeUpdatePatch = withTitle(settings, action)
  const changed = applyNodeUpdatePatch(node!, patch)
  // This tests identity and not values: setting a ratio that the node already has still makes a
  // copy and counts as an update.
  if (changed === node) return block(`${label}没有可以这样修改的内容，本次没有修改。`)
  // A ratio that the user has chosen is not replaced by that of a later reference.
  const chosen = isPictureTarget(changed) && action.aspectRatio ? { aspectRatioAuthority: 'explicit' } : {}
  const result = { ...changed, data: { ...changed.data, ...chosen } } as CanvasDraftNode
  // "2K" as it was asked for, and not the id of the spec that it stands for.
  const { qualityId = patch.qualityId, resolution = patch.resolution } = action
  return finish(result, nodeUpdateSummary(label, withoutAbsent({ ...patch, qualityId, resolution })))
})

/** A title concerns no model. */
function withTitle(settings: NodeUpdatePatch, { title }: NodeUpdatePatch): NodeUpdatePatch {
  // Taken from the action again, so that it does not depend on what the normalizers return.
  return title === undefined ? settings : { ...settings, title }
}
