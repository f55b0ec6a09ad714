/*
 * Composes failure messages from a fixed table and finds the code again from a stored message.
 * `generationFailureMessage` picks a code, takes its text and may append a diagnostic suffix;
 * `knownGenerationFailureCopy` accepts the forms that composing can produce, plus the bare code.
 * The two have to change together, or stored messages stop being recognised.
 */
import { readSuffix, suffix, type DisplayDiagnostic } from './execution-diagnostic.ts'

// Failure messages are stored in canvas files and read back by their text: changing a text here makes the stored
// messages of that code unknown.

const TITLES_AND_DETAILS = {
  CONTENT_POLICY_VIOLATION: ['内容未通过审核', '未说明是提示词还是参考素材未通过。'],
  NO_OUTPUT: ['未返回素材', '本次生成已结束，但没有返回素材。'],
  INVALID_GENERATION_INPUT: ['生成参数不符合要求', '输入参数未通过校验，具体字段未提供。'],
  GENERATION_SERVICE_UNAVAILABLE: ['生成服务暂时不可用', '请稍后再试，或选择其它可用模型。'],
  FAILURE_REASON_UNAVAILABLE: ['生成未完成', '未获得具体失败原因，可导出生成诊断包排查。'],
  GENERATION_OUTCOME_UNKNOWN: ['结果尚未确认', '原请求已保留，结果仍需核对。'],
  GENERATION_RESULT_EXPIRED: ['原结果已过期', '生成已完成，云端结果已过期，可在此节点重新生成。'],
  GENERATION_RESULT_UNAVAILABLE: ['原结果无法取回', '生成已完成，云端已找不到原结果，可在此节点重新生成。'],
  LOCAL_GENERATION_STATUS_FAILED: ['任务查询失败', '暂时无法读取任务状态，原请求已保留。'],
  LOCAL_GENERATION_RESULT_FAILED: ['结果读取失败', '生成已完成，暂时无法读取结果。'],
  LOCAL_GENERATION_RESULT_REFUSED: ['结果与约定不符', '生成已完成并计费，收到的内容与约定不符，原任务已保留。'],
  LOCAL_GENERATION_DOWNLOAD_FAILED: ['素材下载失败', '生成已完成，下载未完成。'],
  LOCAL_GENERATION_SAVE_FAILED: ['素材保存失败', '无法写入保存位置。'],
  LOCAL_GENERATION_RECORD_FAILED: ['任务记录保存失败', '无法保存任务状态，原请求已保留。'],
  LOCAL_GENERATION_RECORD_INVALID: ['任务记录校验失败', '任务记录不一致，原请求已保留。'],
  LOCAL_GENERATION_DISK_FULL: ['存储空间不足', '请腾出保存位置的空间后重试。'],
  LOCAL_GENERATION_INTEGRITY_FAILED: ['素材校验失败', '收到的素材不完整或格式异常。'],
  LOCAL_GENERATION_MATERIALIZATION_FAILED: ['素材读取失败', '无法读取或校验生成素材，原内容已保留。'],
  LOCAL_GENERATION_IDENTITY_FAILED: ['结果不匹配', '结果与当前任务不一致，原内容已保留。'],
  LOCAL_GENERATION_CONTEXT_CHANGED: ['画布状态已变化', '原任务已保留，结果尚未同步。'],
  LOCAL_GENERATION_ACCOUNT_CHANGED: ['账号状态已变化', '原任务已保留，请使用原账号重试。'],
  LOCAL_GENERATION_ACCESS_DENIED: ['任务访问受限', '当前账号无权查询这笔任务。'],
  LOCAL_GENERATION_TASK_NOT_FOUND: ['暂未找到原任务', '任务结果尚未确认，未重复提交。'],
  LOCAL_GENERATION_TASK_EXPIRED: ['任务查询已过期', '原结果无法继续查询，需核对生成记录。'],
  GENERATION_PRICE_CHANGED: ['价格有变化', '现在的价格与你同意的不符，本次没有提交，也没有扣费。'],
  GENERATION_CANCELED: ['生成已取消', '如需继续，请重新发起生成。'],
  GENERATION_RESULT_RETAINED: [
    '原结果已保留',
    '原生成结果已保留在项目资源中，当前修改未被覆盖。可按当前内容继续生成。',
  ],
} as const

export type GenerationFailureCode = keyof typeof TITLES_AND_DETAILS

export interface GenerationFailureCopy {
  readonly code: GenerationFailureCode
  readonly title: string
  readonly detail: string
  readonly message: string
  readonly diagnostic?: DisplayDiagnostic
}

/**
 * The message is the title, a full stop and the detail, where the detail already ends in its own
 * stop. `unconfirmed` passes another detail to keep the title of a code under a different
 * explanation.
 */
function copyOf(code: GenerationFailureCode, detail: string = TITLES_AND_DETAILS[code][1]): GenerationFailureCopy {
  const [title] = TITLES_AND_DETAILS[code]
  return Object.freeze({ code, title, detail, message: `${title}。${detail}` })
}

/**
 * Built once and frozen, entries included, so callers can be handed the shared objects directly.
 */
export const COPY = Object.freeze(
  Object.fromEntries((Object.keys(TITLES_AND_DETAILS) as GenerationFailureCode[]).map((code) => [code, copyOf(code)])),
) as Readonly<Record<GenerationFailureCode, GenerationFailureCopy>>

/**
 * `Object.hasOwn` keeps inherited names such as 'toString' from passing as codes.
 */
export const isGenerationFailureCode = (value: unknown): value is GenerationFailureCode =>
  typeof value === 'string' && Object.hasOwn(COPY, value)

/** The code's title with the note that the run's outcome is still open. */
const unconfirmed = (code: GenerationFailureCode) => copyOf(code, COPY.GENERATION_OUTCOME_UNKNOWN.detail)

/**
 * Used only when the given code is unknown; a state other than these two, or none, ends in the
 * general code for a missing reason.
 */
function codeOfState(state: string | undefined): GenerationFailureCode {
  if (state === 'canceled') return 'GENERATION_CANCELED'
  return state === 'review_required' ? 'GENERATION_OUTCOME_UNKNOWN' : 'FAILURE_REASON_UNAVAILABLE'
}

/** A run under review may still deliver, so its message never invites another try. */
export function generationFailureMessage(code: unknown, state?: string, diagnostic?: unknown): string {
  // A known code wins over the state: 'NO_OUTPUT' with state 'canceled' still gives the text for
  // missing output, while an unknown code with that state gives 'GENERATION_CANCELED'.
  const known = isGenerationFailureCode(code) ? code : codeOfState(state)
  // Empty when the diagnostic is missing or invalid, so the message then stands without a cause.
  const cause = suffix(diagnostic)
  return state === 'review_required' && cause === '' ? unconfirmed(known).message : COPY[known].message + cause
}

export function knownGenerationFailureCopy(value: unknown): GenerationFailureCopy | null {
  if (typeof value !== 'string') return null
  const text = value.trim()
  for (const copy of Object.values(COPY)) {
    // Also accepts the bare code, so a value that holds 'NO_OUTPUT' itself resolves to the same
    // copy.
    if (text === copy.message || text === copy.code) return copy
    // The remaining forms all begin with the title, so other codes are skipped before the costlier
    // suffix check.
    if (!text.startsWith(copy.title)) continue
    // The slice starts at the line break, since `readSuffix` compares the suffix including it.
    const diagnostic = text.startsWith(`${copy.message}\n`) && readSuffix(text.slice(copy.message.length))
    // The copy keeps the full text as its `message`, so storing it again loses no diagnostic.
    if (diagnostic) return Object.freeze({ ...copy, message: text, diagnostic })
    // Recognises the title joined to the detail of the unknown outcome, as in
    // '未返回素材。原请求已保留，结果仍需核对。' for 'NO_OUTPUT'.
    if (text === unconfirmed(copy.code).message) return unconfirmed(copy.code)
  }
  return null
}
