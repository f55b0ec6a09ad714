/*
 * Reads the stored record of an MJ action and presents it in place of the usual image settings.
 * The reader turns JSON, prompt and references into one state, which the run plan uses for
 * blocking and the summary uses for display. An unreadable record still counts as present, so the
 * node does not silently turn into an ordinary image run.
 */
import { utf8Length } from '#primitives'
import type { ParameterValue } from '#shared/models/inputs/input-profile.ts'
import { decode, LABELS, type MjActionDraft } from '#shared/models/midjourney/action-draft.ts'
import { IMAGE_PROTOCOL_V2, promptIssue } from '#shared/models/midjourney/image-controls.ts'
import { orNull } from '#shared/kit/records.ts'
import { joinParts } from '../../references/reference-views.ts'
import { CONTROL_LABELS } from './image-draft.ts'
import './image-editor.css'

export interface MjActionState {
  readonly present: boolean
  readonly intent: MjActionDraft | null
  readonly error: string
  readonly readOnly: boolean
}

/**
 * Measured in UTF-8 bytes, not characters: at three bytes each, 10,922 Chinese characters still
 * fit.
 */
const MAX_PROMPT_BYTES = 32_768

export function readMjActionComposerState(
  json: string | undefined,
  prompt: string,
  hasReferences: boolean,
): MjActionState {
  // Only undefined means that there is no action; an empty string goes on to decode like any other
  // text.
  if (json === undefined) return { present: false, intent: null, error: '', readOnly: false }
  const intent = orNull(() => decode(json))
  if (!intent)
    return { present: true, intent, error: '此动作的来源记录无法读取，请重新从原结果选择操作。', readOnly: true }
  // The prompt matters only to an action that replaces it; for the others a blank or long prompt
  // is no error.
  const hasBadPrompt =
    intent.promptMode === 'replace' && (promptIssue(prompt, IMAGE_PROTOCOL_V2) || utf8Length(prompt) > MAX_PROMPT_BYTES)
  // The reference error comes first and hides a bad prompt until the references are gone.
  const error =
    (hasReferences && '此操作继承原图，不支持新增参考素材。') ||
    (hasBadPrompt && '请填写有效的重塑描述，不使用原生命令或图片链接。') ||
    ''
  return { present: true, intent, error, readOnly: !intent.replaceAllowed }
}

function valueText(key: string, value: ParameterValue): string {
  if (key === 'raw') return value ? '开启' : '关闭'
  return key === 'seed' && value === -1 ? '随机' : String(value)
}

export function MjActionSummary({
  state,
  modelTitle,
}: {
  readonly state: MjActionState
  readonly modelTitle?: string
}) {
  // Without a decoded intent there is nothing to summarise, so the error is shown alone.
  if (!state.intent) {
    return (
      <p className="canvas-v3-mj-action-summary" role="status">
        {state.error}
      </p>
    )
  }
  const { action, origin, sourceResolution = '1K', sourceParameters } = state.intent
  // The index counts from zero: index 0 is shown as 候选 1.
  const source = origin.role === 'grid' ? '原组' : `候选 ${origin.index + 1}`
  // Tests for undefined and not for falsiness, so a raw of false or a chaos of 0 is still listed.
  const settings = Object.entries(CONTROL_LABELS).flatMap(([key, caption]) =>
    sourceParameters[key] === undefined ? [] : `${caption} ${valueText(key, sourceParameters[key])}`,
  )
  return (
    <div className="canvas-v3-mj-action-summary">
      <strong>{LABELS[action]}</strong>
      <span>{joinParts(modelTitle, sourceResolution, source, sourceParameters.aspectRatio)}</span>
      <details>
        <summary>原图设置</summary>
        {joinParts(...settings)}
      </details>
      <p>{state.readOnly ? '沿用原图提示词和设置，生成到此节点。' : '可编辑提示词，最后点击生成。'}</p>
    </div>
  )
}
