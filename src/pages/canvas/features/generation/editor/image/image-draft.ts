/*
 * Reads the fields an image run depends on out of a node's data and checks them against a model's
 * input profile. Both checks answer with the first sentence that applies, or "" when nothing
 * blocks, so the order of the tests decides what the user reads. The labels and the clearing patch
 * serve the parameter controls.
 */
import { normalizeAspectRatioAuthority } from '#shared/canvas/nodes/aspect-ratio.ts'
import type { ImageNodeData } from '#shared/canvas/types.ts'
import type { ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import { parameterFits } from '#shared/models/inputs/parameter-values.ts'
import {
  FIELDS,
  pickValues,
  promptIssue,
  type ControlField,
  type ControlValues,
} from '#shared/models/midjourney/image-controls.ts'

export type ImageComposerDraft = ControlValues &
  Pick<
    ImageNodeData,
    | 'aspectRatio'
    | 'aspectRatioAuthority'
    | 'generationPreset'
    | 'lineId'
    | 'modelId'
    | 'prompt'
    | 'specId'
    | 'mjActionJson'
  >

/** In the order in which the controls show them. */
export const CONTROL_LABELS: Readonly<Record<ControlField, string>> = {
  stylize: '风格化',
  chaos: '多样性',
  weird: '怪异化',
  imageWeight: '参考强度',
  raw: '原始模式',
  seed: '种子',
}

/** As a patch it takes every saved parameter away. */
export const NO_CONTROL_VALUES: ControlValues = Object.fromEntries(FIELDS.map((field) => [field, undefined]))

/**
 * A node without a specId falls back to its resolution, which the choices in the editor write with
 * the same value. mjActionJson gets a key only when it is set, so spreading the draft over other
 * data does not blank it.
 */
export function readImageComposerDraft(data: ImageNodeData): ImageComposerDraft {
  const { aspectRatio, generationPreset, lineId, modelId, prompt, mjActionJson } = data
  return Object.freeze({
    ...pickValues(data),
    ...(mjActionJson !== undefined && { mjActionJson }),
    aspectRatio,
    aspectRatioAuthority: normalizeAspectRatioAuthority(data.aspectRatioAuthority),
    generationPreset,
    lineId,
    modelId,
    prompt,
    specId: data.specId || data.resolution,
  })
}

export const EMPTY_PROMPT = '请填写图片描述后再生成。'

/**
 * Only saved values are checked, so a node without parameters passes even with no profile at all.
 */
export function checkSavedParameters(
  profile: Pick<ProfileInputs, 'parameterSchema'> | undefined,
  values: ControlValues,
) {
  for (const field of FIELDS.filter((each) => values[each] !== undefined)) {
    const rule = profile?.parameterSchema[field]
    // A missing imageWeight rule gets its own sentence, because adding a reference image can bring
    // the rule back. Without a profile the general sentence below is used instead.
    if (!rule && profile && field === 'imageWeight') return '参考强度需要参考图；请添加参考图或恢复默认参数。'
    if (!rule) return '当前模型尚未开放已保存的 MJ 参数，请重新选择模型或恢复默认参数。'
    if (!parameterFits(values[field], rule)) return '参数超出当前模型允许范围，请调整后生成。'
  }
  return ''
}

/** `profile` is one with image controls. Answers the sentence that blocks the run, or "". */
export function checkImageComposerSettings(
  profile: Pick<ProfileInputs, 'imageControls' | 'parameterSchema'> | undefined,
  draft: ImageComposerDraft,
  prompt: string,
): string {
  // A blank prompt answers with the exact EMPTY_PROMPT constant, which planImageRun compares
  // against to keep it out of the blocking issues.
  if (profile && promptIssue(prompt, profile.imageControls?.protocol))
    return prompt.trim()
      ? '请在参数区设置 MJ 参数，并通过参考素材添加图片。提示词中不支持原生命令或图片链接。'
      : EMPTY_PROMPT
  const ratios = profile?.parameterSchema.aspectRatio
  // A ratio is checked only against an enum rule; an empty ratio, or a profile without such a
  // rule, passes.
  if (draft.aspectRatio && ratios?.type === 'enum' && !ratios.values.includes(draft.aspectRatio))
    return '当前参考方式不支持已保存的比例，请重新选择。'
  return checkSavedParameters(profile, draft)
}
