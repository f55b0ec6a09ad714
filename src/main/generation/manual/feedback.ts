import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'

// What the user is told when a price cannot be had, or a run is refused before it is sent. Only these sentences are shown.

export interface Feedback {
  readonly errorCode: string
  readonly error: string
}

export const CANCELED: Feedback = {
  errorCode: 'CLIENT_GENERATION_PREPARATION_CANCELED',
  error: '已取消准备，本次没有提交生成。',
}

/** The first rule whose pattern is found in the failure's code holds. */
const RULES: readonly (readonly [pattern: RegExp, code: string, sentence: string])[] = [
  [/AUTH_REQUIRED|ACCOUNT_UNAVAILABLE|HTTP_AUTH/, 'AUTH_REQUIRED', '登录已失效，请重新登录后再生成。'],
  [/ACCESS_DENIED|HTTP_PERMISSION/, 'PERMISSION_DENIED', '当前账号没有使用此模型的权限。'],
  [/CHARGE_LIMIT_EXCEEDED/, 'POINTS_INSUFFICIENT', '点数不足或费用超出授权上限，本次没有扣除点数。'],
  // A quote holds for minutes: one that has just arrived has expired only by a clock that is wrong.
  [/V2_QUOTE$/, 'QUOTE_EXPIRED', '报价已过期，本次没有提交生成。请检查电脑的日期和时间，再重新生成。'],
  [/QUOTE_EXPIRED|QUOTE_STALE/, 'QUOTE_EXPIRED', '报价已过期，本次没有提交生成。请重新生成。'],
  [/FILE_LIMIT/, 'FILE_UNAVAILABLE', '画布文件已超过 8 MB，请精简或拆分画布后再生成。'],
  [/VOICE_CONSENT/, 'VOICE_CONSENT_REQUIRED', '声音克隆需要确认授权，请通过助手发起。'],
  [
    /REFERENCE_UPLOAD_UNKNOWN|MEDIA_UPLOAD/,
    'REFERENCE_UPLOAD_UNCONFIRMED',
    '参考素材的上传没有完成，请新建节点或重新导入素材后再试。',
  ],
  [
    /REFERENCE_(EXPIRED|UNAVAILABLE|REUPLOAD|MISMATCH|METADATA|ACCOUNT|ORIGIN)|MEDIA_ORIGIN/,
    'REFERENCE_UNAVAILABLE',
    '参考素材的云端副本已不可用，请将素材另存后重新导入。',
  ],
  [
    /REFERENCE_(LIMIT|ROLE|GEOMETRY|MIME)|V2_INPUT_LIMIT|SOURCE_DIMENSIONS/,
    'REFERENCE_UNSUPPORTED',
    '参考素材的数量、格式、大小或尺寸不符合当前模型的要求，请调整后再试。',
  ],
  [
    /REFERENCE_(CHANGED|IMAGE)|IMAGE_DECODE|ORIGINAL_BYTES|REMOTE_MEDIA/,
    'FILE_UNAVAILABLE',
    '参考素材已变化或无法读取，请检查素材后再试。',
  ],
  [
    /INPUT_CHANGED|PREVIEW_CHANGED|ACCOUNT_CHANGED|OWNER_CHANGED/,
    'INPUT_CHANGED',
    '参数或账号已变化，本次没有提交生成。请重新生成。',
  ],
  [/INPUT_INVALID|INPUT_LIMIT_EXCEEDED/, 'INPUT_INVALID', '提示词或参数不符合当前模型的要求，请调整后再试。'],
  [
    /SELECTION|PROFILE_(AMBIGUOUS|UNSUPPORTED)|UNMAPPED_PARAMETER|DELIVERY_UNSUPPORTED/,
    'CONFIGURATION_UNAVAILABLE',
    '当前模型不支持这组规格、参数或参考素材，请调整后再试。',
  ],
  [/MODEL_CHANGED|CAPABILITY_UNAVAILABLE|NEGOTIATION/, 'MODEL_UNAVAILABLE', '模型信息暂不可用，请刷新模型或重新选择。'],
  [/CATALOG_UNAVAILABLE/, 'CATALOG_UNAVAILABLE', '模型价目读取失败，请稍后再试。'],
  [
    /TARGET_CHANGED|NODE_MISSING|STORAGE_(BUSY|CHANGED)/,
    'CONTEXT_NOT_READY',
    '画布状态尚未就绪或节点已锁定，请稍后再试。',
  ],
  [/HTTP_(TIMEOUT|ABORTED)|PRICE_BOUND_ABORTED/, 'CONNECTION_TIMEOUT', '云端连接超时，请检查网络后再试。'],
  [
    /HTTP_UNCONFIRMED|PRICE_BOUND_UNCONFIRMED|RUN_UNAVAILABLE|RATE_LIMITED/,
    'CONNECTION_UNAVAILABLE',
    '暂时无法连接云端，请稍后再试。',
  ],
]

const clientCode = (code: string) => `CLIENT_GENERATION_${code}`

export const PRICE_FAILURE_CODES: readonly string[] = Object.freeze([
  ...new Set([CANCELED.errorCode, ...RULES.map(([, code]) => clientCode(code))]),
])

/** The checks of a request body and of an offer carry their code as their message. */
export function failureCodeOf(failure: unknown): string {
  const message = errorMessage(failure)
  return errorCode(failure) ?? (matches(message, /^[A-Z0-9_]+$/) ? message : '')
}

export function quoteFeedback(code: string, wasAborted = false): Feedback | undefined {
  if (wasAborted) return CANCELED
  const rule = RULES.find(([pattern]) => pattern.test(code))
  return rule && { errorCode: clientCode(rule[1]), error: rule[2] }
}
