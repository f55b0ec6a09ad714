/*
 * Turns a failed read of a picture's follow-up actions into a code and a sentence for the user.
 * The failure's code, or its name when it has no code, is tested against an ordered table in which
 * a row may be limited to one phase. The last row matches any text in any phase, so the search
 * always finds a rule.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import type { Feedback } from '../feedback.ts'

/** Reading the saved canvas, asking the service, or matching the model pool. */
export type ReadPhase = 'source' | 'remote' | 'model'

type Rule = readonly [pattern: RegExp, code: string, sentence: string, onlyInPhase?: ReadPhase]

/**
 * An empty group matches every string, so a row with this pattern catches whatever the rows above
 * it let through.
 */
const ANY = /(?:)/

/** The first rule whose pattern is found in the failure's code holds. */
const RULES: readonly Rule[] = [
  [/ACCOUNT/, 'MJ_ACTION_ACCOUNT_CHANGED', '当前账号与原图片不一致，请切回原账号。'],
  [/SOURCE_EXPIRED/, 'MJ_ACTION_SOURCE_EXPIRED', '此结果已超过 MJ 后续操作期限，本地图片仍可使用。'],
  [/SOURCE_REVOKED/, 'MJ_ACTION_SOURCE_REVOKED', '原结果的后续操作已撤销，本地图片仍可使用。'],
  [/SOURCE_STOPPED/, 'MJ_ACTION_SOURCE_STOPPED', '原任务已停止，不能继续执行 MJ 操作。'],
  [/SOURCE_UNSETTLED/, 'MJ_ACTION_SOURCE_UNSETTLED', '原任务费用仍在核对，请稍后重试。'],
  [/ACTION_CANDIDATE_REQUIRED/, 'MJ_ACTION_CANDIDATE_REQUIRED', '请先切换到一张候选图片，再选择 MJ 操作。'],
  [/ACTION_SOURCE_NOT_FOUND/, 'MJ_ACTION_SOURCE_NOT_FOUND', '未找到这张图片的原生成记录，本地图片仍可使用。'],
  [/ACTION_ACCESS_DENIED/, 'MJ_ACTION_ACCESS_DENIED', '当前账号暂不可使用这些 MJ 操作。'],
  [/ACTION_RATE_LIMITED/, 'MJ_ACTION_RATE_LIMITED', '操作查询较频繁，请稍后重试。'],
  [/ACTION_NOT_OPEN|ACTION_MODEL_UNAVAILABLE/, 'MJ_ACTION_NOT_AVAILABLE', '当前模型暂未开放这些 MJ 操作。'],
  [
    /ACTION_SOURCE_CHANGED|ACTION_CANVAS_CHANGED|MANUAL_GENERATION_TARGET_CHANGED/,
    'MJ_ACTION_SOURCE_CHANGED',
    '图片来源或当前画布已变化，请重新选择图片。',
  ],
  [ANY, 'MJ_ACTION_LOCAL_SOURCE_UNAVAILABLE', '暂时无法读取这张图片的原生成记录，请保存画布后重试。', 'source'],
  [
    /TimeoutError|AbortError|HTTP|UNCONFIRMED|ECONN|ETIMEDOUT|ENOTFOUND|EAI_AGAIN/,
    'MJ_ACTION_CONNECTION_UNAVAILABLE',
    '暂时无法连接 MJ 操作服务，请稍后重试。',
  ],
  [ANY, 'MJ_ACTION_READ_UNAVAILABLE', '暂时无法核对这张图片的 MJ 操作，请稍后重试。'],
]

export function mjActionReadFeedback(failure: unknown, phase: ReadPhase): Feedback {
  const named = errorCode(failure) ?? asText(asRecord(failure).name)
  // A row without a phase takes the current one as its default and so passes the phase check.
  // ECONNRESET in 'source' stops at the local-source row, while in 'remote' that row is skipped
  // and the connection row answers.
  const [, code, error] = RULES.find(([pattern, , , onlyIn = phase]) => onlyIn === phase && pattern.test(named))!
  return { errorCode: code, error }
}
