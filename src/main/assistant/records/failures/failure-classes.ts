/*
 * Holds what the user is shown for a failure: a message, whether a retry makes sense, and a
 * disposition. Classes with fixed wording sit in one frozen table, whose keys also form the
 * `FailureClass` type. An uncertain tool result is the one class outside it, because its wording
 * depends on the evidence of the tool call, from which `toolFailureText` picks it.
 */
import type { ToolFailureEvidence } from '../runs/types.ts'

// What the user reads when a run could not do its work: what has happened and what was kept. An internal code never
// reaches the page.

export type FailureDisposition = 'terminal' | 'user-review' | 'retry-same-run'

/**
 * `retryable` and `disposition` are set independently: `context-too-large` can be retried and
 * still asks for the user's review.
 */
export interface FailureText {
  readonly message: string
  readonly retryable: boolean
  readonly disposition: FailureDisposition
}

/**
 * Without a third argument the disposition is `terminal`, even for a retryable entry such as
 * `rate-limited`. Each entry is frozen here because freezing the table does not reach into its
 * entries.
 */
const text = (message: string, retryable: boolean, disposition: FailureDisposition = 'terminal'): FailureText =>
  Object.freeze({ message, retryable, disposition })

/**
 * A key added here joins `FailureClass` by itself. Many texts also state what happened to the
 * canvas or to the model call, so mapping a code to a class makes that statement to the user.
 */
export const FAILURE_TEXTS = Object.freeze({
  'no-progress': text(
    '这一步操作未能完成，助手已停止继续尝试。已保存的内容和素材仍然保留，请检查当前画布后再继续。',
    false,
    'user-review',
  ),
  'preparation-failed': text('助手准备未完成，本轮没有调用模型，也没有修改画布。消息已保留。', false, 'user-review'),
  'funding-review-required': text(
    '本任务的费用状态待服务端核对，后续模型调用已停止。已完成的内容和画布操作仍保留，系统不会重复执行或重复扣费。',
    false,
  ),
  'funding-insufficient': text(
    '继续处理所需的费用预留超过本任务的剩余额度，尚未发起下一次模型调用。已完成的内容和操作仍保留，系统没有追加额度。',
    false,
  ),
  'wallet-insufficient': text('钱包余额不足以开始下一步，尚未发起这次模型调用。已完成的内容和素材仍保留。', false),
  'billing-protocol-required': text(
    '账号计费规则已更新，本任务已暂停。原对话、内容和费用记录仍保留，请开始新的任务继续。',
    false,
  ),
  'wallet-unavailable': text('暂时无法核对钱包，尚未发起这次模型调用。已完成的内容和素材仍保留，请稍后重试。', true),
  'model-response-incomplete': text('本轮模型调用已结束，但没有形成可用的完整回复。已完成的画布操作仍保留。', false),
  'input-rejected': text(
    '这一步的输入检查未通过，尚未发起本次模型调用。任务已停止，原对话和已完成的操作仍保留。',
    false,
  ),
  'authentication-required': text('登录状态已失效，本轮没有继续执行。请重新登录后再试。', false, 'user-review'),
  'access-denied': text('当前账号暂时没有使用这个模型的权限，本轮没有继续执行。', false, 'user-review'),
  'rate-limited': text('模型服务当前请求较多，本轮没有继续执行。请稍后再试。', true),
  'context-too-large': text(
    '当前任务需要的上下文超过了这个模型的安全容量。原对话仍已保存；可以精简本次资料，或切换到上下文更大的模型后重试。',
    true,
    'user-review',
  ),
  'context-changed': text(
    '本轮准备期间模型或上下文发生了变化，系统已在发送前停止。请直接重试，系统会按最新状态重新装配。',
    true,
  ),
  'context-invalid': text(
    '已保存的上下文检查没有通过一致性校验，本轮没有发送给模型。原对话仍保留，请重试或新建对话。',
    true,
    'user-review',
  ),
  'input-limit': text('本次输入超过当前模型允许的输入上限。原对话和输入仍已保留，请删减后再试。', false, 'user-review'),
  'local-storage-temporary': text(
    '本地助手数据暂时没有保存完成，任务身份仍保留。可以继续接回本轮任务。',
    true,
    'retry-same-run',
  ),
  'network-detached': text('连接暂时中断，任务身份仍保留。可以从已保存的位置继续接回。', true, 'retry-same-run'),
  'provider-unavailable': text('模型服务当前未开放或暂时不可用，本轮没有继续执行。请稍后重试。', true),
  'protocol-invalid': text('模型返回的数据顺序或格式无法安全采用，本轮已停止，且没有继续执行画布操作。', false),
  'user-cancelled': text('本轮任务已经取消，不会继续等待或执行新的工具动作。', false),
  'execution-unknown': text(
    '上次画布动作的结果无法确认，系统不会自动重试。请先核对画布，再决定是否重新执行。',
    false,
    'user-review',
  ),
  connection: text('连接中断，本轮没有继续执行画布操作。可以直接重试。', true),
  'service-unavailable': text('模型服务暂时不可用，本轮没有继续执行画布操作。请稍后重试。', true),
  interrupted: text('本轮任务已中断，没有继续执行画布操作。可以重新发送。', true),
  'invalid-response': text('模型返回内容无法安全采用，本轮没有执行画布操作。可以调整要求后重试。', true),
  unknown: text('本轮未能完成，也没有继续执行画布操作。可以直接重试。', true),
})

/**
 * Since the last member has no entry in the table, `FAILURE_TEXTS` can be indexed by a class only
 * after that member has been ruled out.
 */
export type FailureClass = keyof typeof FAILURE_TEXTS | 'tool-result-uncertain'

/**
 * `satisfies` demands a text for each stage, so a new stage without one does not compile.
 */
const READ_ONLY_TEXTS = {
  execute: '画布未被修改。读取画布时中断，本轮已停止；可以从原任务继续。',
  'persist-result': '画布未被修改。只读结果保存时中断，本轮已停止；系统不会重复读取。',
  'submit-result': '画布未被修改。只读结果交给模型时未能确认，本轮已停止；系统不会重复读取或提交结果。',
  continuation: '画布未被修改。只读结果续接模型时未能确认，本轮已停止；系统不会重复读取或提交结果。',
} satisfies Record<ToolFailureEvidence['stage'], string>

/**
 * The risk class is tested first, and the boundary flag counts only for the class left at the end,
 * `reversible-canvas`. Evidence of `metadata` with a crossed boundary therefore still gets the
 * metadata text.
 */
function toolMessage({ riskClass, stage, sideEffectBoundaryCrossed }: ToolFailureEvidence): string {
  if (riskClass === 'read-only') return READ_ONLY_TEXTS[stage]
  if (riskClass === 'metadata') return '对话或展示信息的处理结果未能确认。本轮已停止，系统不会自动重做。'
  if (riskClass === 'unknown') {
    return '工具处理停在无法确认的阶段。本轮已停止，系统不会自动重做；请从原任务继续，不要重复提交结果。'
  }
  // Even without a crossed boundary the text does not promise an unchanged canvas, only that the
  // final state is unconfirmed.
  return sideEffectBoundaryCrossed
    ? '画布操作已经越过可能产生修改的执行边界，但结果无法确认。系统不会自动重做；请先核对项目，再决定下一步。'
    : '画布操作的最终执行状态尚未确认，本轮已停止。请先核对已有结果，再决定下一步；系统不会自动重做。'
}

/** Of a tool whose result nobody could confirm. */
export const toolFailureText = (evidence: ToolFailureEvidence): FailureText =>
  text(toolMessage(evidence), false, 'user-review')
