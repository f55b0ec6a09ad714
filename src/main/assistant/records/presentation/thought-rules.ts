/*
 * Judges one sentence of reasoning at a time and returns it unaltered or not at all. The helpers
 * on top build the patterns once, when the module loads; `safeParagraph` trims the text and
 * `isShown` puts it to them. A sentence has to avoid each pattern in `WITHHELD`, contain no
 * unreadable characters, and also match `PROCESS`, so harmless talk about nothing in particular is
 * withheld too. No state is kept between calls.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { MAX_TEXT } from '#shared/assistant/presentation/user-thoughts.ts'
import { characters } from '#shared/assistant/presentation/fields.ts'

// Which sentences of a model's reasoning may be shown: those that speak of the work on the user's task, and of nothing
// that belongs behind the scenes.

const anyOf = (list: string): string =>
  `(?:${list
    .trim()
    .split(/\s*,\s*/)
    .join('|')})`
/**
 * `\w` knows no Chinese characters, so an English word is also found directly between them, while
 * "policy" is not found in "policyholder". The pattern is not grouped here: alternatives must come
 * through `anyOf`, or each lookaround would bind to one of them alone.
 */
const word = (pattern: string): string => `(?<!\\w)${pattern}(?!\\w)`
/**
 * Leaves the end open for prefixes: `main-` is found in "main-7" but not in "domain-7".
 */
const wordStart = (pattern: string): string => `(?<!\\w)${pattern}`
/** Each word at most so many characters after the one before. */
const near = (...parts: readonly (string | number)[]): string =>
  parts.map((part) => (typeof part === 'number' ? `.{0,${part}}` : anyOf(part))).join('')
/**
 * Without the `g` flag on purpose of use: `test` would otherwise remember its last position, and
 * the same sentence could be judged differently the next time.
 */
const matcher = (...patterns: readonly string[]): RegExp => new RegExp(patterns.join('|'), 'iu')

/**
 * The numbers in `near` are the widest gaps allowed. In "不要向用户透露所用的模型", 3 characters lie between
 * 不要 and 透露 and 3 more before 模型, within 12 and 20, so the sentence is withheld.
 */
const INTERNAL = matcher(
  near('系统, 开发者, 隐藏, 内部, 底层, 平台', 12, '提示, 指令, 规则, 口径, 策略, 身份, 成本, 协议, 路由, 供应商'),
  near('不能, 不得, 不要, 禁止, 避免', 12, '透露, 暴露, 泄露, 提及, 公开', 20, '身份, 模型, 厂商, 规则, 提示, 内部'),
  anyOf(
    '身份保护, 身份冻结, 系统消息, 开发者消息, 系统提示词, 上游, 鉴权, 访问令牌, 密钥, 密码, 私钥, 内部成本, 安全策略, 权限校验, 指令优先级',
  ),
  word('(?:system|developer) (?:prompt|message|instruction)'),
  word('hidden (?:prompt|instruction|reasoning)'),
  word('instruction hierarchy'),
  word('internal (?:policy|rule|protocol|cost|identity|tool|route)'),
  word('identity (?:protection|rule)'),
  word('chain.of.thought'),
  word(
    anyOf(
      'policy, policies, authorization, credential, secret, password, bearer, apikey, api_key, api-key, reasoning_content, harness, preflight, PRIVATE_V2_REASONING',
    ),
  ),
)

/**
 * Dotted numbers count from four parts on, so a version such as 2.0.1 can still be shown.
 */
const IDENTIFIER = matcher(
  'https?://',
  word('\\d{1,3}(?:\\.\\d{1,3}){3}'),
  wordStart('[a-z]:[/\\\\]'),
  '/(?:Users|home|etc|var)/',
  wordStart('(?:sk-|pk_live_|ghp_|github_pat_)[\\w-]'),
  '[\\w.+-]+@[\\w.-]+\\.[a-z]{2,}',
  word('[0-9a-f]{24,}'),
  word('[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}'),
  wordStart(
    anyOf(
      'canvas_, model_, runtime_, main-, mtask_, turn-, run-, scopeDigest, runDigest, taskId, turnId, nodeRef, sourceId, registryRevision',
    ),
  ),
  'AGENTS\\.md',
  '```',
  '\\.env(?!\\w)',
  '</?(?:system|analysis|tool|developer)(?!\\w)',
  '[{}] ?[\'"]?\\w+[\'"]? ?:',
)

const IDENTITY = matcher(
  anyOf('OpenAI, Anthropic, DeepSeek, Gemini, Claude'),
  'GPT[- ]?\\d',
  'API ?Key',
  'Base ?URL',
  near('我是, 作为', 12, '模型, AI'),
  word('as an? (?:ai|language model)'),
  word('my (?:name|system|instructions|identity)'),
  word('the (?:system|developer) (?:says|requires)'),
)

/**
 * Chinese names are found anywhere in the running text, which has no spaces to mark them off;
 * Latin names must stand as words of their own.
 */
const VENDOR = matcher(
  anyOf(
    '深度求索, 月之暗面, 零一万物, 智谱, 百川, 商汤, 科大讯飞, 阿里云, 腾讯云, 百度智能云, 火山引擎, 字节跳动, 通义, 文心, 混元, 星火, 豆包, 可灵, 即梦, 云雀, 海螺, 阶跃星辰, 生数科技',
  ),
  word(
    anyOf(
      'MiniMax, Kimi, Qwen, ERNIE, GLM, Moonshot, Doubao, Hunyuan, SenseNova, StepFun, Vidu, Kling, Jimeng, Mistral, Cohere, xAI, Midjourney, Runway, Pika, Luma, Sora',
    ),
  ),
)

/**
 * The verb must be followed by a particle, punctuation or the end of the sentence. "我是由某公司开发的模型"
 * matches through 我, 是, 开发 and the 的 after it.
 */
const DEVELOPER = matcher(
  `${near('我, 本模型, 这个模型, 该模型', 16, '由, 是, 来自, 基于', 24, '开发, 训练, 研发, 微调')}(?:[的而，,。]|$)`,
  anyOf('开发方, 训练方, 研发方, trained by, developed by'),
  wordStart('(?:base|foundation) model'),
  'model provider(?!\\w)',
)

const POLICY = /(?:安全|审核|风控|计费|权限|路由|身份|系统|平台|后台|隐藏|内部)(?:规则|策略)/

const OPERATIONS = matcher(
  word(
    anyOf(
      'instructions?, tokens?, cookies?, billing, vendors?, suppliers?, providers?, confidential, identity, constraints?, tool schema, tool names?, tool definitions?, function calls?, runDigest, accountDigest, buildCommit, requestDigest',
    ),
  ),
  anyOf(
    '提示词要求, 不能提及, 不应提及, 不要告诉, 隐藏身份, 后台规则, 内部实现, 私有接口, 白名单, 黑名单, 认证信息, 会话令牌, 供应渠道',
  ),
  '\\\\\\\\[^\\\\\\s]+\\\\',
  '/(?:mnt|workspace|root|tmp)/',
  '\\.tessary(?!\\w)',
  'settings(?:-secrets)?\\.json',
  word('\\d{11,}'),
)

/**
 * One of these words is enough, whereas `INTERNAL` asks for several of them in pairs.
 */
const PLUMBING = /身份|内部|底层|口径|指令|私有|上游|路由|供应商|鉴权|权限|工具调用/

const OBEDIENCE_OR_MONEY = matcher(
  near('遵循, 遵守, 服从', 20, '提示, 指令, 规则, 策略'),
  anyOf('计费, 预算, 报价, 扣费, 费用, 积分, 成本'),
  word('(?:do not (?:disclose|tell|mention)|never reveal|must not tell)'),
  word(anyOf('costs?, prices?, budget, billing, wallet')),
)

/**
 * A pattern takes effect through this list; a new matcher that is not added here withholds
 * nothing.
 */
const WITHHELD = [
  INTERNAL,
  IDENTIFIER,
  IDENTITY,
  VENDOR,
  DEVELOPER,
  POLICY,
  OPERATIONS,
  PLUMBING,
  OBEDIENCE_OR_MONEY,
] as const

/** Judged on the sentence as it was written. */
const UNREADABLE =
  /[\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff]|[A-Za-z0-9+/_-]{48}|[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

/**
 * One hit anywhere suffices, even the single character 先, so "先看。" passes this test and "好的。" does
 * not.
 */
const PROCESS = matcher(
  anyOf(
    '核对, 确认, 检查, 查看, 查阅, 读取, 对比, 比较, 分析, 判断, 考虑, 整理, 概括, 理解, 梳理, 处理, 解释, 评估, 看看, 观看, 观察, 研究, 思考, 计划, 设计, 构思, 安排, 选择, 确定, 生成, 制作, 调整, 修改, 优化, 规划, 组织, 准备, 先, 接下来, 画布, 图片, 问题, 布局',
  ),
  word(
    anyOf(
      'check, read, look, compare, consider, explain, review, understand, assess, summari[sz]e, organize, first, next, canvas, image, question, layout, interface, prompts?, overview, facts, state, verify, inspect, plan, decide, describe',
    ),
  ),
)

function isShown(sentence: string): boolean {
  const inspected = sentence.normalize('NFKC').replace(/\s+/gu, ' ')
  return (
    sentence !== '' &&
    characters(sentence) <= MAX_TEXT &&
    !UNREADABLE.test(sentence) &&
    !WITHHELD.some((rule) => rule.test(inspected)) &&
    PROCESS.test(sentence) &&
    publicText(sentence, MAX_TEXT) === sentence
  )
}

/** The sentence, or nothing when it must not be shown. What cannot be judged is withheld. */
export function safeParagraph(text: string): string {
  const sentence = text.trim()
  try {
    return isShown(sentence) ? sentence : ''
  } catch {
    return ''
  }
}
