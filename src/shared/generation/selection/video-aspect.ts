/*
 * Works out which aspect ratios a video spec offers and which of them fit the present references
 * and settings. checkVideoAspectOptions matches the full request against the input profiles, then
 * asks again without the ratio to learn which ratios would fit. Options that do not fit are
 * disabled rather than removed, and a stored ratio that is missing from the list is added, so the
 * user's setting stays visible. The blocking message is returned beside the options.
 */
import { ADAPTIVE_ASPECT_RATIO } from '#shared/canvas/constants.ts'
import { aspectRatioOptions } from '#shared/canvas/nodes/model-options.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { unique } from '#shared/kit/values.ts'
import type { LinkedReference } from '../capabilities/video-references.ts'
import type { RoutedCatalogModel } from '../catalog/routed-model.ts'
import { generationInputHintCandidates, selectGenerationInputHints } from '#shared/models/inputs/profile-matching.ts'
import { offers, type SelectionOption } from './options.ts'
import { enumTextsOf, profilesOfSpec, referenceRolesOf, type HintedModel } from './profiles.ts'

export interface VideoAspectQuery {
  readonly model: HintedModel
  readonly specId: string
  readonly lineId?: string
  readonly inputMode?: string
  readonly durationSeconds?: number
  readonly generateAudio: boolean
  readonly references: readonly LinkedReference[]
  readonly options: readonly SelectionOption[]
  readonly aspectRatio: string
}

const OPERATION = 'video.generate'

/** The ratios of the spec, with those that only its profiles list. */
export function videoAspectRatios(model: RoutedCatalogModel, spec: CloudModelSpec | undefined): readonly string[] {
  // A missing spec is looked up under an empty id, and the active line narrows the profiles
  // further.
  const ofProfiles = enumTextsOf(
    profilesOfSpec(model.generationInputHints, spec?.id ?? '', model.activeLine?.id),
    'aspectRatio',
  )
  // Spec ratios come first and profile ratios are appended without repeats; with no profile ratios
  // the spec alone decides.
  return ofProfiles.length > 0
    ? unique([...(spec?.supportedAspectRatios ?? []), ...ofProfiles])
    : aspectRatioOptions('video', spec)
}

function annotated(option: SelectionOption, accepted: readonly string[]): SelectionOption {
  const adaptive = option.value === ADAPTIVE_ASPECT_RATIO && {
    label: '自动适配',
    meta: '按参考图自动适配，最终画幅以生成结果为准',
  }
  const refused = !accepted.includes(option.value) && { disabled: true, meta: '当前输入方式不支持这个比例' }
  // The order of the spreads matters: a refused adaptive option keeps its friendly label, but its
  // meta becomes the reason for the refusal.
  return { ...option, ...adaptive, ...refused }
}

function mismatchMessage(accepted: readonly string[], reason: string): string {
  // The joined text equals the constant only if adaptive is the sole accepted ratio; with adaptive
  // and 16:9 the result contains a comma and the general messages apply.
  if (accepted.join() === ADAPTIVE_ASPECT_RATIO) return '接入参考图后需选择“自动适配”；已保留你原来设置的比例。'
  return reason === 'ambiguous'
    ? '当前能力配置存在重叠，暂时无法报价，请刷新模型目录。'
    : '当前参数与参考素材没有匹配的能力配置，请检查画幅、输入方式和时长。'
}

export function checkVideoAspectOptions(query: VideoAspectQuery): {
  options: readonly SelectionOption[]
  blockedMessage: string
} {
  const { specId, lineId, inputMode, durationSeconds, aspectRatio } = query
  const hints = query.model?.generationInputHints
  const selection = {
    specId,
    lineId,
    operation: OPERATION,
    referenceRoles: referenceRolesOf(query.references, OPERATION, inputMode),
    parameters: { aspectRatio, videoInputMode: inputMode, durationSeconds, audioEnabled: query.generateAudio },
  }
  const selected = selectGenerationInputHints(hints, selection)
  // With nothing to judge by, the options go back unmarked and nothing is blocked.
  if (selected.status === 'unknown') return { options: query.options, blockedMessage: '' }
  // The ratio is left out of this match because an unsuitable one would rule out the profiles
  // whose ratios are wanted here.
  const accepted = enumTextsOf(
    generationInputHintCandidates(hints, { ...selection, ignoreParameters: ['aspectRatio'] }),
    'aspectRatio',
  )
  const options = query.options.map((option) => annotated(option, accepted))
  // An empty ratio means none was chosen and adds no entry. The push touches the new array made by
  // map, not the caller's options.
  if (aspectRatio && !offers(options, aspectRatio)) {
    options.push({ value: aspectRatio, label: aspectRatio, disabled: true, meta: '保留的比例当前不可用，请重新选择' })
  }
  return { options, blockedMessage: selected.status === 'known' ? '' : mismatchMessage(accepted, selected.reason) }
}
