/*
 * Sorts a short reply into a kind by matching it whole against sets of Chinese phrases. The
 * message is first stripped to letters and digits, then passes checks for emptiness, question and
 * length before controlKindOf tries the phrase sets in a fixed order. Thanks and praise count as
 * the kind only when no phrase set matches.
 */
import { readsAsQuestion } from './phrases.ts'

// A short message that answers a proposal. Each set describes the whole message: "取消图片1的收藏" is a new order and
// cancels nothing.

export type MessageIntentKind = 'question' | 'cancel' | 'defer' | 'confirm' | 'acknowledge' | 'none'

export interface MessageIntent {
  readonly kind: MessageIntentKind
  readonly acknowledgesResult: boolean
  /** It confirms, and work may start. */
  readonly executionDirective: boolean
  /**
   * The stripped form, not the user's text: "ＯＫ！" becomes "ok".
   */
  readonly normalizedMessage: string
}

/**
 * Measured after stripping, so punctuation and blanks do not count.
 */
const MAX_LENGTH = 24

const OPENING =
  '(?:好的?|好吧|嗯+|行|可以|ok|那就?|就|请|麻烦|帮我|你|这个|该|当前|上面的?|刚才的?|计划|方案|操作|这一?步)*'
const CLOSING =
  '(?:了|吧|啊|呀|啦|掉|哦|这个|该|当前|上面的?|刚才的?|计划|方案|操作|动作|任务|步骤|这一?步|做|弄|执行|继续|推进|动手|它|谢谢你?)*'
/**
 * Anchored at both ends, so whatever surrounds the key word must come from the two lists.
 * "好吧，那就算了" passes as 好吧, 那就, 算了.
 */
const whole = (...words: readonly string[]) => new RegExp(`^${OPENING}(?:${words.join('|')})${CLOSING}$`)

/**
 * A bare "不" is allowed only with the few endings of the last pattern; that keeps "不对" from
 * cancelling.
 */
const CANCELLATIONS = [
  whole('算了', '取消', '停止', '停下来?', '停', '放弃', '终止', '中止', '作废', '撤销', '拒绝', '不同意'),
  whole('(?:不用|不要|不必|不需要|无需|不想|别)再?'),
  /^(?:不|不了|不行|不可以|不好|不(?:再|做|弄|执行|继续|推进|确认)了?|no|cancel|stop)(?:吧|谢谢你?)?$/,
]
const LATER = '(?:再说|再做|再弄|再继续|再执行|再看|继续)?'
/**
 * The word of time decides: "不用" cancels, while "先不用" puts off.
 */
const DEFERRALS = [
  whole(
    '(?:先|暂时|暂且|目前|现在|今天)(?:不用|不要|不必|不|别|放着|放一?放|搁置|搁着|停一下|停|等一?等|等一下|缓一?缓)急?',
  ),
  whole(`(?:等等|等一?下|等会儿?|稍等|稍后|晚点|晚些|待会儿?|一会儿?|过会儿?|回头|以后|下次|改天|明天)${LATER}`),
  whole('暂停|暂缓|不急|不着急|(?:我|让我)?再?(?:想想|想一想|考虑考虑|考虑一?下|看看)'),
]

const YES = '好的?|好吧|我同意|行|可以|可以了|嗯+|是|是的|对|对的|没问题|没错|同意|当然|要|ok|okay|yes|go'
const GO_ON = '继续|下一步|确认|开始|执行|动手|推进|照做|照办|就这样|就这么|来吧|做吧|干吧'
const AS_PLANNED = '(?:按照?|照着?|就按)(?:这个|上面|上面的|计划|方案|这样|你说的|你的|原)(?:计划|方案|步骤)?'
const FILLERS =
  '请|那|那就|就|你|我|现在|马上|直接|帮我|下一步|当前步骤|这一?步|计划|方案|下去|来|做|办|吧|啊|呀|哦|谢谢你?'
/** "好", "行，就这样". */
const AGREEMENT = new RegExp(
  `^(?:${YES})(?:${YES}|${GO_ON}|${AS_PLANNED}|吧|啊|呀|哦|谢谢你?|就|那就?|请|直接|现在|马上|做|来|办)*$`,
)
/** "继续", "请按这个来吧". */
const GO_AHEAD = new RegExp(`^(?:${FILLERS})*(?:${GO_ON}|${AS_PLANNED})(?:${GO_ON}|${AS_PLANNED}|${FILLERS})*$`)
/** Agreement to what was said, not to start it: "可以，不执行". */
const WITHOUT_EXECUTION = /(?:不|别|不要|不用|无需)(?:急着)?(?:执行|动手|开始|运行|生成)/
/**
 * Built from the source of WITHOUT_EXECUTION, so both recognise the same refusals.
 */
const HOLDING_BACK = new RegExp(`^(?:${YES}|确认)+(?:但是?|只是|就是)?先?${WITHOUT_EXECUTION.source}$`)

const ACKNOWLEDGEMENT =
  /^(?:好的?|嗯+|ok)?(?:收到|知道了?|明白了?|了解了?|懂了|谢谢|多谢|感谢|辛苦了?|不错|很好|真好|太好了|太棒了|真棒|完美|漂亮|好看|喜欢|满意|厉害|thanks|thankyou|nice|great)(?:收到|知道了|明白|了解|谢谢|感谢|辛苦了|不错|很好|你|了|啊|呀|哦)*$/

/** Letters and digits only. */
const compact = (message: string): string =>
  message
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')

/**
 * The order matters. "好的，不要执行" also fits the cancellations, so agreement that holds back is tested
 * before them.
 */
function controlKindOf(text: string): MessageIntentKind | undefined {
  if (HOLDING_BACK.test(text)) return 'confirm'
  if (CANCELLATIONS.some((phrases) => phrases.test(text))) return 'cancel'
  if (DEFERRALS.some((phrases) => phrases.test(text))) return 'defer'
  return AGREEMENT.test(text) || GO_AHEAD.test(text) ? 'confirm' : undefined
}

export function classifyUserMessageIntent(message: string): MessageIntent {
  const normalizedMessage = compact(message)
  const isShort = normalizedMessage.length <= MAX_LENGTH
  const acknowledgesResult = isShort && ACKNOWLEDGEMENT.test(normalizedMessage)
  // Reads acknowledgesResult apart from the kind: "好的，谢谢" is a confirm and has the flag set too.
  const intent = (kind: MessageIntentKind): MessageIntent => ({
    kind,
    acknowledgesResult,
    executionDirective: kind === 'confirm' && !WITHOUT_EXECUTION.test(normalizedMessage),
    normalizedMessage,
  })
  // Comes before the question check, so a lone "？" is none.
  if (normalizedMessage === '') return intent('none')
  // Takes the raw message, because stripping has removed the question mark. A long question still
  // counts as one.
  if (readsAsQuestion(message)) return intent('question')
  if (!isShort) return intent('none')
  return intent(controlKindOf(normalizedMessage) ?? (acknowledgesResult ? 'acknowledge' : 'none'))
}
