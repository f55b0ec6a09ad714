/*
 * Turns a vision model's free-text answer into the bounded record that a node keeps, and a failure
 * into a sentence the user can act on. The JSON object is dug out of the answer, its fields are
 * shortened, and an answer without valid JSON or without a summary throws. summarizeVisualAsset
 * catches that error and words it through readableVisionError.
 */
import { asList, asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'

// What the model says of a picture, as a node keeps it.

interface SummaryHead {
  readonly model: string
  readonly sourceAssetIds: readonly unknown[]
  readonly updatedAt: number
}

export interface VisualSummary extends SummaryHead {
  readonly status: 'ready'
  readonly summary: string
  readonly subjects?: readonly string[]
  readonly scene?: string
  readonly style?: string
  readonly composition?: string
  readonly lighting?: string
  readonly color?: string
  readonly motion?: string
}

export interface FailedVisualSummary extends SummaryHead {
  readonly status: 'failed'
  readonly error: string
}

const MAX_SUBJECTS = 8

function brief(value: unknown, limit: number): string {
  const text = asText(value).replace(/\s+/g, ' ').trim()
  if (text.length <= limit) return text
  // Three places are held back for the dots, so a limit of 24 keeps 21 characters and adds "...".
  // The cut can split a surrogate pair; the half left at the end is dropped, or the text would end
  // in a broken character.
  const start = text.slice(0, Math.max(16, limit - 3)).replace(/\p{Surrogate}$/u, '')
  return `${start.trimEnd()}...`
}

const briefOrNone = (value: unknown, limit: number) => brief(value, limit) || undefined

/** Models like to wrap the object in a code block or in a sentence. */
function parseObject(answer: string): unknown {
  const text = answer.trim()
  if (!text) throw new Error('视觉模型返回为空。')
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1]?.trim()
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')]
  // A fenced block wins, then the span from the first opening brace to the last closing one, then
  // the whole text, on which JSON.parse throws if it is no JSON.
  return JSON.parse(fenced || (start >= 0 && end > start ? text.slice(start, end + 1) : text))
}

export function readVisualSummary(answer: string, head: SummaryHead): VisualSummary {
  const fields = asRecord(parseObject(answer))
  const summary = brief(fields.summary, 240)
  if (!summary) throw new Error('视觉模型没有返回摘要。')
  const subjects = asList(fields.subjects)
    .map((subject) => brief(subject, 24))
    .filter(Boolean)
  return withoutAbsent<VisualSummary>({
    status: 'ready',
    ...head,
    summary,
    subjects: Array.isArray(fields.subjects) ? subjects.slice(0, MAX_SUBJECTS) : undefined,
    scene: briefOrNone(fields.scene, 120),
    style: briefOrNone(fields.style, 120),
    composition: briefOrNone(fields.composition, 120),
    lighting: briefOrNone(fields.lighting, 90),
    color: briefOrNone(fields.color, 90),
    motion: briefOrNone(fields.motion, 120),
  })
}

const READABLE: readonly (readonly [RegExp, string])[] = [
  [
    /image input|vision|multimodal/i,
    '当前助手模型或中转站不支持图片输入。请在模型配置里把语言模型换成支持看图的多模态模型后再识别。',
  ],
  [/API key/i, '视觉识别模型 API Key 无效或没有权限。请检查模型配置。'],
  [/Rate limit|too many requests/i, '视觉识别触发了速率限制，请稍后再试。'],
]

export function readableVisionError(error: unknown): string {
  const message = asText(asRecord(error).message).trim()
  // The first matching pattern decides, so the order of READABLE matters; an unmatched message is
  // shown as it came.
  return READABLE.find(([pattern]) => pattern.test(message))?.[1] ?? (message || '视觉识别失败。')
}
