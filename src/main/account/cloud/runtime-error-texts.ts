/*
 * Turns a failure of a cloud run into the one sentence that the user reads. The failure is first
 * brought into a common form by `normalizeErrorValue`, then tried from the most exact source to
 * the loosest: code, service hint, HTTP status, wording of the message, and at last a generic
 * text. Service text that is shown goes through `sanitizeMessage`, except for sentences recognised
 * as this system's own.
 */
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import { GENERIC_RUN_FAILURE, normalizeErrorValue } from './runtime-errors.ts'

/**
 * Counts UTF-16 units without the three dots, so a cut message is 223 long.
 */
const MAX_MESSAGE_LENGTH = 220
/**
 * Each match is replaced up to the next separator: `token=abc&x=1` becomes `[已隐藏]&x=1`. Because of
 * the `g` flag, use it with `replace` only; `test` would remember its position between calls.
 */
const SECRET =
  /\bbearer\s+[\w.~+/=-]+|\bsk-[\w-]{8,}|\beyJ[\w.-]{16,}|\b(?:api[_-]?key|token|secret|password)\s*[:=]\s*[^\s&,;]+/gi

const UNAVAILABLE = '生成服务暂时不可用，请稍后重试。'
const OUT_OF_POINTS = '余额或额度不足，请充值或让管理员调整额度后再运行。'
const TOO_FREQUENT = '请求太频繁或并发已满，请稍后重试。'
const CONTENT_REFUSED = '提示词或参考素材未通过内容审核，请调整后再生成。'
const MAY_HAVE_STARTED = '云端可能已经开始处理这次图片生成，已停止自动重提。请沿用本次请求重试确认。'

/**
 * Compared with codes that `normalizeErrorValue` has put in upper case, so entries here must be in
 * upper case too.
 */
const CONTENT_POLICY_CODES = ['CONTENT_POLICY_VIOLATION', 'CONTENT_FILTERED', 'SENSITIVE_CONTENT']

/** These win over the service's hint. */
const TEXT_OF_CODE = new Map([
  ['RUNTIME_CLIENT_RUN_ID_CONFLICT', '这次请求与先前的提交冲突，已停止重复提交。请重新发起生成。'],
  ['RUNTIME_CONCURRENCY_LIMIT', '同时进行的生成任务已达上限，请等待其它任务完成后再试。'],
  ['MODEL_LINE_NOT_FOUND', '所选线路已停用或不存在，请刷新模型目录后重新选择。'],
  ['MODEL_LINE_NOT_AVAILABLE', '当前模型暂时没有可用线路，请刷新模型目录后重新选择。'],
  ['MODEL_LINE_SPEC_NOT_AVAILABLE', '所选线路不支持当前规格，请重新选择规格。'],
])

/**
 * A status not listed falls through to the message rules: a 500 with the message `HTTP 500` still
 * ends at `UNAVAILABLE`.
 */
const TEXT_OF_STATUS: Readonly<Record<number, string>> = {
  401: '登录状态已失效，请重新登录Nimbrel后再运行。',
  402: OUT_OF_POINTS,
  403: '当前账号没有调用这个模型的权限，请换一个已开放模型，或让管理员调整权限。',
  404: '这个模型、规格或任务记录暂时不可用，请刷新模型广场后重新选择。',
  408: 'Nimbrel请求等待超时，请稍后重试。',
  409: '当前模型正在处理其它任务，请稍后重试。',
  413: '输入内容或参考素材太大，请缩短提示词或减少参考素材后再运行。',
  429: TOO_FREQUENT,
  502: UNAVAILABLE,
  503: UNAVAILABLE,
  504: UNAVAILABLE,
}

/** The first rule that matches wins. */
const TEXT_OF_MESSAGE: readonly (readonly [RegExp, string])[] = [
  [/timeout|timed out|请求超过 ?\d+ ?秒未完成/i, '生成等待超时，请稍后重试。'],
  [/上游|通道|渠道|模型绑定|channel|provider key|upstream/i, UNAVAILABLE],
  [
    /runtime_adapter|未接执行器|暂未接通|not implemented/i,
    '这个模型能力Nimbrel暂未接通执行器，请换一个已接通模型，或等管理员配置完成。',
  ],
  [/insufficient|balance|quota|额度不足|余额不足|额度已用完/i, OUT_OF_POINTS],
  [/concurrency|rate limit|too many|rpm|限流|频繁|并发已满|请求数已达到上限/i, TOO_FREQUENT],
  [
    /model not found|model_spec|规格不可用|模型规格不可用|模型不存在/i,
    '这个模型或规格暂时不可用，请刷新模型广场后重新选择。',
  ],
  [/content[ _]policy|moderation|safety system|内容审核|敏感内容|违规/i, CONTENT_REFUSED],
  [/no available|没有可用|找不到可调度|key 不存在|bad gateway|service unavailable/i, UNAVAILABLE],
  [/^HTTP 5\d\d$/, UNAVAILABLE],
  [/^(?:fetch failed|terminated)$/, '与Nimbrel的连接中断，请检查网络后重试。'],
]

/**
 * Both halves count: the map also holds `RUNTIME_` codes, and a `MODEL_LINE_` code without a text
 * is not accepted.
 */
export const isModelLineCode = (code: string): boolean => code.startsWith('MODEL_LINE_') && TEXT_OF_CODE.has(code)

export function sanitizeMessage(message: string): string {
  // Secrets are hidden before the cut. The other way round, a key cut after `sk-` and seven
  // characters would be too short for the pattern and would stay visible.
  const cleaned = message
    .replace(/\s+/g, ' ')
    .trim()
    .replace(SECRET, (secret) => (/^bearer/i.test(secret) ? 'Bearer [已隐藏]' : '[已隐藏]'))
  return cleaned.length > MAX_MESSAGE_LENGTH ? `${cleaned.slice(0, MAX_MESSAGE_LENGTH)}...` : cleaned
}

/**
 * Without a matching rule the message comes back as it is, so an empty one stays empty and the
 * caller moves on to the generic text. For `upstream timeout` the timeout rule wins, as it stands
 * first.
 */
const friendlyByMessage = (message: string) => TEXT_OF_MESSAGE.find(([rule]) => rule.test(message))?.[1] ?? message

/** The sentence for the user, from an error, a reply of the service or a text. Never empty. */
export function friendlyCloudRuntimeError(failure: unknown): string {
  const { code, failureHint, message, statusCode = 0, upstreamCalled } = normalizeErrorValue(failure)
  // Must come before the lookup by code, whose text for the same code invites the user to try
  // again, although the run may already be under way.
  if (code === 'RUNTIME_CONCURRENCY_LIMIT' && upstreamCalled) return MAY_HAVE_STARTED
  if (CONTENT_POLICY_CODES.includes(code)) return CONTENT_REFUSED
  // This system's own sentences say more than the text of a status.
  if (knownGenerationFailureCopy(message)) return message
  // This system's own route errors have no status, and say more than the text of their code.
  if (isModelLineCode(code) && statusCode === 0 && /\p{Script=Han}/u.test(message)) return sanitizeMessage(message)
  // `||` and not `??`, since an absent code, hint or message is an empty string here and must fall
  // through. An unknown code without a hint and with status 429 gives `TOO_FREQUENT`.
  return (
    TEXT_OF_CODE.get(code) ||
    sanitizeMessage(failureHint) ||
    TEXT_OF_STATUS[statusCode] ||
    friendlyByMessage(sanitizeMessage(message)) ||
    GENERIC_RUN_FAILURE
  )
}
