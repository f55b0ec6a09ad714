/*
 * Turns the answer to a quote request into what is shown: a status, a label and, when a quote
 * exists, its details. Failures go through one table that supplies the label and tells whether the
 * failure is transient. Nothing is stored here, so the same answer gives the same display.
 */
import type { ManualQuoteOffer } from '#shared/generation/manual/manual-quote.ts'
import type { NodeQuote, NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import { exactDecimal, pointsText, roundPoints } from '#shared/kit/points.ts'
import { withoutAbsent } from '#shared/kit/values.ts'

export interface QuoteDisplayState {
  /**
   * The functions below produce only `ready` and `unavailable`; the other states have to be set by
   * the code that uses this type.
   */
  readonly status: 'idle' | 'loading' | 'ready' | 'expired' | 'unavailable'
  readonly label: string
  readonly quote?: NodeQuote
  readonly authorizationLabel?: string
  readonly calculation?: string
  readonly priceUnitLabel?: string
  readonly manualGenerationOffer?: ManualQuoteOffer
  readonly needsConfirmation?: boolean
  readonly cancelable?: boolean
}

/**
 * The key type admits undefined, so a failure without a code can be looked up directly and gets
 * the general label.
 */
const FAILURES = new Map<string | undefined, { readonly label: string; readonly transient?: true }>([
  ['CLIENT_GENERATION_CONNECTION_TIMEOUT', { label: '云端连接超时', transient: true }],
  ['CLIENT_GENERATION_CONNECTION_UNAVAILABLE', { label: '暂时无法连接云端', transient: true }],
  ['CLIENT_GENERATION_AUTH_REQUIRED', { label: '请重新登录' }],
  ['CLIENT_GENERATION_PERMISSION_DENIED', { label: '当前账号无此权限' }],
  ['CLIENT_GENERATION_PREPARATION_CANCELED', { label: '已取消准备', transient: true }],
  ['CLIENT_GENERATION_RESULT_PENDING', { label: '上一份结果待保存' }],
  ['MJ_ACTION_SOURCE_EXPIRED', { label: '原图操作期限已结束' }],
  ['MJ_ACTION_SOURCE_REVOKED', { label: '原图操作已撤销' }],
  ['MJ_ACTION_SOURCE_STOPPED', { label: '原任务已停止' }],
  ['MJ_ACTION_SOURCE_UNSETTLED', { label: '原任务费用待核对' }],
  ['CLIENT_GENERATION_CONTEXT_NOT_READY', { label: '画布状态尚未就绪', transient: true }],
  ['CLIENT_GENERATION_CATALOG_UNAVAILABLE', { label: '模型价目读取失败', transient: true }],
  ['CLIENT_GENERATION_MODEL_UNAVAILABLE', { label: '模型信息暂不可用', transient: true }],
  ['CLIENT_GENERATION_CONFIGURATION_UNAVAILABLE', { label: '当前配置无法报价', transient: true }],
  ['CLIENT_GENERATION_INPUT_CHANGED', { label: '参数已变化', transient: true }],
  ['CLIENT_GENERATION_FILE_UNAVAILABLE', { label: '项目或素材无法读取' }],
])
/**
 * These codes are transient but have no label of their own, so they are shown with the general
 * text.
 */
const OTHER_TRANSIENT_CODES = [
  'CLIENT_PRICE_PREVIEW_UNAVAILABLE',
  'CLIENT_GENERATION_QUOTE_UNAVAILABLE',
  'CLIENT_QUOTE_MISMATCH',
]

/**
 * An amount formatted as 12 reads `12 点` when exact and `最多 12 点` as an upper bound.
 */
const AMOUNT_PREFIXES: Record<NodeQuote['quoteKind'], string> = {
  exact: '',
  minimum: '最低 ',
  estimated: '约 ',
  upper_bound: '最多 ',
}

/**
 * Labels and authorization text both format through here, so one quote cannot appear with two
 * different roundings.
 */
const formatPoints = (points: number): string => pointsText(roundPoints(exactDecimal(points)))

export const quoteAmountLabel = ({ quoteKind, costPoints }: NodeQuote): string =>
  `${AMOUNT_PREFIXES[quoteKind]}${formatPoints(costPoints)} 点`

/**
 * A missing code counts as transient, but a code found in neither list does not.
 * `CLIENT_QUOTE_MISMATCH` gives true and `CLIENT_GENERATION_AUTH_REQUIRED` false.
 */
export function isTransientQuoteFailure(errorCode: string | undefined): boolean {
  return !errorCode || OTHER_TRANSIENT_CODES.includes(errorCode) || FAILURES.get(errorCode)?.transient === true
}

export function unavailableQuote(errorCode?: string): QuoteDisplayState {
  return { status: 'unavailable', label: FAILURES.get(errorCode)?.label ?? '费用暂不可用' }
}

export function toQuoteDisplayState(answer: NodeQuoteResult): QuoteDisplayState {
  if (!answer.ok) return unavailableQuote(answer.errorCode)
  const { quote, pricePreview, manualGenerationOffer } = answer
  // A successful answer without a quote is shown as unavailable, and a price preview or manual
  // offer that came with it is not passed on.
  if (!quote) return unavailableQuote()
  const priceUnitLabel = pricePreview?.unitLabel
  // With a unit the label reads like `12 点 / unit` and leaves out the prefix of the quote kind.
  // For an upper bound the authorization label still says it, as `授权最多 12 点`.
  return withoutAbsent<QuoteDisplayState>({
    status: 'ready',
    label: priceUnitLabel ? `${formatPoints(quote.costPoints)} 点 / ${priceUnitLabel}` : quoteAmountLabel(quote),
    quote,
    authorizationLabel: quote.quoteKind === 'upper_bound' ? `授权${quoteAmountLabel(quote)}` : undefined,
    calculation: pricePreview?.calculation,
    priceUnitLabel,
    manualGenerationOffer,
  })
}
