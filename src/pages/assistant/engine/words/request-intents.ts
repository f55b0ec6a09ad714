/*
 * Decides which kinds of canvas change a message asks for, with one yes-or-no detector per kind.
 * Each message is normalized first, and an empty one gets a no. The order detectors then look for
 * their wordings in what withoutRefusals returns, while isOrder judges the whole text, so that a
 * question passes only if it holds a request word. Generation follows stricter rules, clause by
 * clause. isCanvasChangeRequest builds on the specific detectors and adds broader wordings of its
 * own.
 */
import {
  anyOf,
  clausesOf,
  holdsAny,
  maskHarmless,
  normalizeMessage,
  pattern,
  readsAsQuestion,
  STOP,
  withoutRefusals,
} from './phrases.ts'

// The assistant changes the canvas only when the user's own words ask for that kind of change. Each function answers
// for one kind.

const REQUEST = ['帮我', '请', '给我', '直接', '马上', '现在', '立刻', '开始']
const GENERATION_REQUEST = [...REQUEST, '继续', '重新', '重跑', '再跑', '并', '然后', '顺手', '跑一下', '生成一下']
/**
 * Words of consent count here, so a question that holds 可以 or 确认 can still order a table write.
 */
const TABLE_REQUEST = [...REQUEST, '继续', '动手', '确认', '可以', '好的', '就这样', '按这个', '按上面']

/** "请问" only opens a question. */
const asksWith = (text: string, words: readonly string[]) => holdsAny(text.replaceAll('请问', ''), words)
/** An order, or a question that is a polite one. */
const isOrder = (text: string, words: readonly string[]) => !readsAsQuestion(text) || asksWith(text, words)

type Detector = (message: string) => boolean
/**
 * Detectors call one another with text that is already normalized, so normalizeMessage must not
 * change the meaning of its own result on a second pass.
 */
const detector =
  (detect: (text: string) => boolean): Detector =>
  (message) => {
    const text = normalizeMessage(message)
    return text !== '' && detect(text)
  }

// Planning

const PLAN_WORDS = ['规划', '计划', '执行计划', '生产链', '工作流', '流程', '方案']
const CANVAS_READING = [
  '根据当前画布',
  '阅读当前画布',
  '读取当前画布',
  '看看当前画布',
  '画布里的节点',
  '引用素材',
  '已有提示词',
  '编组',
]
const PREPARATION = [
  pattern('先', 12, anyOf('阅读', '读取', '检查', '判断', '分析')),
  pattern('判断', 12, '缺'),
  pattern('执行前', 12, anyOf('说明', '告诉')),
  pattern('按', 12, '连接成', 12, '链路'),
  /缺哪些|不要省略步骤|如果需要|准备新建/,
]
const PRODUCTION = ['故事梗概', '分镜脚本', '主视觉', '视频镜头', '配乐', '字幕说明', '短片生产链']
const ACTION_VERBS = ['新建', '创建', '新增', '添加', '生成', '运行', '连接', '连线']

/**
 * A plan word such as 方案 is not enough by itself: the text must also read the canvas, prepare
 * something or name a production part. Without a plan word, an action verb needs both canvas
 * reading and preparation.
 */
export const isPlanningRequest = detector((text) => {
  const [readsCanvas, prepares] = [holdsAny(text, CANVAS_READING), PREPARATION.some((each) => each.test(text))]
  const wantsPlan = holdsAny(text, PLAN_WORDS) && (readsCanvas || prepares || holdsAny(text, PRODUCTION))
  return wantsPlan || (holdsAny(text, ACTION_VERBS) && readsCanvas && prepares)
})

// Generation costs points: what is not clearly an order is none.

const STARTS = '(?:启动|开始)?'
const RUNS = ['生成', '运行', '开跑', '跑']
/**
 * These are refusals that stand by themselves, as in "先别生成，只建节点", or that follow an order for
 * drafts, as in "只新建图片节点草稿，先不要运行". "请不要生成图片1" is no match here; WITHHOLDS keeps it from counting
 * as an order.
 */
const DO_NOT_GENERATE = [
  pattern(anyOf('别', '不要', '不用', '不必', '无需'), STARTS, anyOf(...RUNS, '出图', '出视频', '出音频'), STOP),
  pattern('不', STARTS, anyOf(...RUNS), STOP),
  pattern(
    '只',
    anyOf('新建', '创建', '建立', '建', '放', '写'),
    24,
    anyOf('草稿', '节点'),
    12,
    anyOf('不', '别', '不要', '无需'),
    6,
    anyOf(...RUNS),
  ),
]

export const isDoNotGenerateRequest = detector((text) => DO_NOT_GENERATE.some((each) => each.test(text)))

const GENERATION_WORDS = ['生成', '运行', '开跑', '跑一下', '出图', '出视频', '出音频', '重跑']
/**
 * Meant for matchAll, which works on a copy. Calling test on this global pattern would carry
 * lastIndex over from one message to the next.
 */
const GENERATION = new RegExp(anyOf(...GENERATION_WORDS), 'g')
const OPENING = /^(?:生成|运行|开跑)/
const CLOSING = /(?:生成|运行|开跑|出图|出视频|出音频)$/
/** In front of a generation word, in the same clause: it is refused, ended, or asked about. */
const WITHHOLDS =
  /[别不勿]|无需|无须|停止|暂停|停下|中止|终止|取消|禁止|避免|怎么|怎样|如何|为什么|为何|什么时候|是否|有没有/
const NOT_DONE = /(?:没有?|未)能?$/
/** Behind it: it speaks of what was generated. */
const IS_PAST =
  /^(?:的(?!时候)|了|过[的吗没]|中(?:[的吗呢了]|$)|到哪|失败|结果|记录|参数|(?:好|完|完成|成功)(?:[了没的吗]|之?后?(?:再|就)?(?:告诉|通知|叫|提醒)))/

/** "图片1的生成设置" names a thing. */
const IS_THING = /的$/
const THING = /^(?:模型|设置|时间|效果|质量|方式|进度|费用|价格|顺序|提示词)/
/** "生成一首诗" wants an answer, and no node to run. */
const IS_WRITING =
  /(?:故事|诗|剧本|脚本|文案|大纲|提纲|梗概|简介|提示词|标题|名字|台词|对白|歌词|介绍|描述|总结|说明|清单|列表|方案|报告|文章|建议)(?:吧|出来|给我|看看)*$/
/**
 * IS_WRITING is anchored at the end of the clause, so this many closing characters are all it gets
 * to see. "生成一首诗" ends in 诗 and is no order to run a node.
 */
const MAX_CLOSING = 16
/** "请告诉我生成要多久" wants words, "请检查画布然后生成" both. */
const WANTS_WORDS =
  /^(?:请|麻烦|帮我|给我|你|先)*(?:分析|解释|说明|说说|讲讲|介绍|评价|总结|比较|对比|告诉我|看看|看一下|查看|检查|列出|统计)/
const THEN = /然后|接着|之后|完|再|并|就/

/** "生成图片1之前先问我", "等我确认再生成", "如果不贵就生成": not yet. What is quoted holds no condition. */
const WAITS =
  /(?:生成|运行|开跑|出图|出视频|出音频).{0,12}?(?:(?:之前|以前)(?![的那])|(?<!当)前[，,先要得必])|先(?:问|让我|告诉|报价)|等我|等.{1,12}再|(?:确认|同意|决定|看过|检查)(?:好|完)?(?:之?后|了)?才?再|如果(?!(?:可以|方便|行|没问题)(?:的话)?(?:[，,]|$))|要是|假如|除非/
const QUOTED = /[“"「][^“”"「」]*[”"」]/g
/**
 * Looks at the whole message rather than one clause, so a condition anywhere holds back an order
 * that stands elsewhere.
 */
const mustWait = (text: string): boolean => WAITS.test(text.replace(QUOTED, ''))

/**
 * One generation word that passes all checks is enough. In "生成失败了，请重新生成" the first is ruled out by
 * the 失败 behind it, and the second still gives the order.
 */
const ordersGeneration = (text: string): boolean =>
  clausesOf(maskHarmless(text)).some((clause) => {
    const withheldFrom = clause.search(WITHHOLDS)
    // In "请检查画布然后生成" the connector stands at 5 and 生成 at 7, so the order counts. "请告诉我生成要多久" has
    // no connector, the search gives -1, and the clause is dropped.
    const ordersFrom = WANTS_WORDS.test(clause) ? clause.search(THEN) : 0
    if (ordersFrom < 0 || IS_WRITING.test(clause.slice(-MAX_CLOSING))) return false
    return [...clause.matchAll(GENERATION)].some(({ 0: word, index }) => {
      // Three characters are enough for the longest form of NOT_DONE, "没有能". For "图片1没有生成" the
      // slice is "1没有", which marks the word as a report.
      const [before, end] = [clause.slice(Math.max(0, index - 3), index), index + word.length]
      const after = clause.slice(end, end + 4)
      // WITHHOLDS matters only in front of the word: a 不要 behind it, as in a wish for no
      // watermark, does not take the order back.
      const isWithheld = (withheldFrom >= 0 && withheldFrom < index) || NOT_DONE.test(before)
      const isThing = IS_PAST.test(after) || (IS_THING.test(before) && THING.test(after))
      return index >= ordersFrom && !isWithheld && !isThing
    })
  })

const AGAIN = /再(?:生成|跑)一[次遍张个下]/

/**
 * The first line can only refuse, and it must run before any yes. After it a request word or AGAIN
 * suffices, even in a question. Without either, the message must be no question and must open or
 * close with a generation word: "分别生成三张图" fails this, while "请分别生成三张特别安静的夜景" passes through 请.
 */
export const isExplicitGenerationRequest = detector((text) => {
  if (isDoNotGenerateRequest(text) || !ordersGeneration(text) || mustWait(text)) return false
  if (asksWith(text, GENERATION_REQUEST) || AGAIN.test(text)) return true
  // Closing marks are cut off first, since CLOSING matches only at the very end.
  return !readsAsQuestion(text) && (OPENING.test(text) || CLOSING.test(text.replace(/[。!~]+$/, '')))
})

// Changes of the canvas. A change that the message forbids is none that it asks for.

const INTO_CANVAS = [
  '导入画布',
  '导入到画布',
  '放到画布',
  '放进画布',
  '拖入画布',
  '加入画布',
  '添加到画布',
  '插入画布',
  '导入资源',
  '导入素材',
]
const PLACES = ['导入', '放入', '放到', '放进', '拖入', '加入', '添加', '插入']
const RESOURCE = /资源\d|素材|文件|图片|图像|照片|视频|音频|文本|文档/

export const isResourceImportRequest = detector((text) => {
  const asked = withoutRefusals(text)
  // A phrase that names the canvas is enough alone. A bare verb such as 放到 also fits moving a
  // node, so it needs a resource word beside it.
  const imports = holdsAny(asked, INTO_CANVAS) || (holdsAny(asked, PLACES) && RESOURCE.test(asked))
  return imports && isOrder(text, REQUEST)
})

const ROW_WRITING = ['写入', '填入', '填写', '追加', '更新', '替换', '覆盖']
const MAKES = ['新建', '创建', '建立']
const ASSET_TABLES = ['表格', '资产表', '资产准备表', '人物资产', '场景资产', '分镜表']
/**
 * Strings given to pattern are regular expression source, hence classes such as [从按] and the
 * doubled backslashes. Turning a row into a group counts as a table order too: "从表格1第三行创建资产组".
 */
const TABLE_WRITES = [
  pattern(anyOf(...MAKES, '生成', '做', ...ROW_WRITING, '落成', '落到'), 24, anyOf(...ASSET_TABLES, '表')),
  pattern(anyOf(...ASSET_TABLES), 24, anyOf(...MAKES, ...ROW_WRITING)),
  pattern(
    '[从按]',
    18,
    '(?:第?(?:\\d+|[一二三四五六七八九十两]+)行|这一行|当前行|选中行)',
    24,
    anyOf('创建', '建立', '生成', '做'),
    12,
    '组',
  ),
  // "写进分镜表", "给表格加两行"
  pattern('[写填加补放]', 24, '[进到]', 8, anyOf(...ASSET_TABLES, '表(?=\\d|里|中|$)')),
  pattern(anyOf(...ASSET_TABLES), 12, '[加添补增]', 4, '行'),
]
/**
 * Anchored at both ends, so the confirmation must be the whole message: "好的确认吧" matches,
 * "确认一下表格里的内容？" does not.
 */
const BARE_CONFIRMATION = /^(?:好的?)?(?:确认|继续|开始|动手|就这样|按这个|按上面)吧?$/

export const isTableWriteRequest = detector((text) => {
  const asked = withoutRefusals(text)
  // Once a table wording is found, isOrder has the last word. A bare confirmation counts without
  // naming a table, and through SPECIFIC_CHANGES it counts as a canvas change as well.
  if (TABLE_WRITES.some((each) => each.test(asked))) return isOrder(text, TABLE_REQUEST)
  return BARE_CONFIRMATION.test(text)
})

/** An order of one kind, in any of the given wordings. */
const orderDetector = (...wordings: readonly RegExp[]): Detector =>
  detector((text) => {
    // Without this step "别断开连线，也不要移动节点" would count as an order to cut, because 断开 stands in it.
    const asked = withoutRefusals(text)
    return wordings.some((each) => each.test(asked)) && isOrder(text, REQUEST)
  })

const LINK = anyOf('连线', '连接', '链接', '关联')
const CUTS = anyOf('断开', '取消', '解除', '删除', '删掉', '去掉', '移除', '拆掉', '剪断')
/**
 * The verb may stand before or behind the link word. 断开 needs no link word at all, unlike 删除 or
 * 取消, which could be about anything.
 */
export const isDisconnectRequest = orderDetector(pattern(CUTS, 40, LINK), pattern(LINK, 8, CUTS), /断开/)

const TEXT = anyOf('文字', '文本', '文案', '内容', '正文', '提示词')
const TRANSFERS = anyOf('转', '移', '复制', '拷贝', '搬', '写', '填', '放', '追加', '粘贴', '存')
const INTO_TEXT = anyOf('文字', '文本', '文案')
/** "文本1移到文本2右边" moves the node. */
const PLACES_BESIDE = /[移放挪搬]到.{1,12}(?:旁边|[左右][边侧]|[上下][面方边])/
const transfersText = orderDetector(
  pattern(anyOf('资料', '文档'), 6, TRANSFERS, '[到进入成为]', 12, INTO_TEXT),
  pattern(TEXT, 12, TRANSFERS, '[到进入成为]', 24, anyOf('文字', '文本', '节点', '文案')),
  pattern(anyOf('复制', '拷贝', '转移', '搬'), 24, TEXT, 4, '[到进入]'),
  /转(?:成|为|到)?(?:文字|文本)/,
)
/**
 * The test for a move is needed because "把文本1移到文本2右边" fits a transfer wording as well: 文本, then
 * 移到, then 文本 again.
 */
export const isTextTransferRequest = detector((text) => !PLACES_BESIDE.test(text) && transfersText(text))

const FILE = anyOf('资源', '素材', '文件', '图片', '图像', '照片', '视频', '音频', '文档')
const STAR = anyOf('收藏', '标星', '加星', '星标')
export const isResourceFavoriteRequest = orderDetector(pattern(STAR, 24, FILE), pattern(FILE, 24, STAR))

const DETAIL = anyOf('分类', '类别', '标签', '备注')
const SETS = anyOf('改', '设', '加', '添', '打', '写', '标', '换', '归', '删', '清', '更新', '整理')
/**
 * The wordings cover the different orders of resource, verb and detail. "给资源2加上标签夜景" has them as
 * 资源, 加, 标签. The last wording needs no detail word, since 归为 or 标为 already implies one.
 */
export const isResourceMetadataRequest = orderDetector(
  pattern(anyOf('资源', '素材', '文件'), 24, DETAIL, 8, SETS),
  pattern(anyOf('资源', '素材', '文件'), 24, SETS, 12, DETAIL),
  pattern(SETS, 24, anyOf('资源', '素材', '文件'), 24, DETAIL),
  pattern(anyOf('资源', '素材', '文件'), 24, '(?:归[类到为]|[分标][类记]为)'),
)

const GROUP = anyOf('编组', '分组', '组')
const CATEGORY = anyOf('分类', '类别', '归类', '归为', '归到', '标记', '标为', '类型')
/**
 * The last wording does without a category word: in "把编组1设为角色" the category itself is named.
 */
export const isGroupCategoryRequest = orderDetector(
  pattern(GROUP, 24, CATEGORY),
  pattern(anyOf('设', '改', '标'), 24, GROUP, 12, anyOf('分类', '类别', '类型')),
  pattern(
    GROUP,
    12,
    anyOf('设为', '设成', '改为', '改成'),
    4,
    anyOf('角色', '人物', '场景', '风格', '分镜', '参考', '成片', '资产'),
  ),
)

/**
 * Planning and holding back are left out, since neither asks for a change. A new detector for a
 * kind of change belongs in this list, or isCanvasChangeRequest may miss its messages.
 */
const SPECIFIC_CHANGES: readonly Detector[] = [
  isExplicitGenerationRequest,
  isDisconnectRequest,
  isTextTransferRequest,
  isResourceImportRequest,
  isResourceFavoriteRequest,
  isResourceMetadataRequest,
  isGroupCategoryRequest,
  isTableWriteRequest,
]
/**
 * Shared by two lists: these words name a change, and through ORDER_WORDS they also make an order
 * of a question.
 */
const CHANGES = [
  '新建',
  '创建',
  '建立',
  '复制',
  '连接',
  '连线',
  '导入',
  '拖入',
  '收藏',
  '标星',
  '放到',
  '放进',
  '写入',
  '填入',
  '转文字',
  '改成',
  '修改',
  '设置',
  '调成',
  '整理',
  '排布',
  '资产表',
  '资产组',
]
/** These make an order even of a sentence that is worded as a question. */
const ORDER_WORDS = [...CHANGES, '帮我', '请', '给我', '直接', '马上', '现在', '立刻', '建个', '建一个', '表格']
/**
 * The words added here name a change in a plain sentence, but they do not turn a question into an
 * order.
 */
const CHANGE_WORDS = [
  ...CHANGES,
  '新增',
  '添加',
  '加一个',
  '做一个',
  '插入',
  '选中',
  '选择',
  '定位',
  '聚焦',
  '改一下',
  '改一改',
  '替换',
  '开启音频',
  '关闭音频',
]
const BUILDS = /建(?:个|一个|一条|一段|图片|图像|视频|音频|声音|文字框|文本框|文字|文本|文案|节点|表格|表)/
/** "把图片1往右移", "将标题换成…": an object and what is to be done with it. */
const OBJECT_ORDER = pattern(
  '[把将]',
  60,
  anyOf(
    '移动',
    '移到',
    '移',
    '挪',
    '换成',
    '改为',
    '改到',
    '设为',
    '设成',
    '调到',
    '调整',
    '加上',
    '加到',
    '接到',
    '连(?:起来|接|一下|上|到|在|好)',
    '断开',
    '命名',
    '排成',
    '排好',
    '对齐',
    '追加',
    '分到',
    '归到',
  ),
)
/** No action deletes or groups, but a reply that only says so must not pass for an answer. */
const REMOVES = anyOf('删除', '删掉', '去掉', '放大', '缩小', '编组')
const CANVAS_THING = anyOf('节点', '图片', '视频', '音频', '文本', '表格', '素材', '资料', '连线')
const THING_ORDERS = [pattern(REMOVES, 8, CANVAS_THING), pattern(CANVAS_THING, 12, REMOVES)]
/**
 * Short verbs are tied to what surrounds them: "改亮一点" matches, whereas the 改 of "改天" is excluded,
 * and 连上 needs a digit right in front.
 */
const OTHER_ORDER =
  /移动|移到|挪[到动一]|[往向][左右上下][边面侧方]?(?:移|挪|\d)|[左右上下]移|重命名|改名|改为|换成|换个|换一[个张段下]|再[来加]一[个张段条]|加一?[个张段条]|对齐|断开|建(?:[两二三四五六七八九十几]|\d+)[个张段条]|连(?:起来|一[下次]|到|在一起)|(?<=\d)连上|接上(?=[图视音文])|放[到在]?[左右上下][边面侧方]|改(?![天日变])[^，,。]{1,3}[点些]|标题叫/
/** "不要声音" orders it off. */
const SOUND_ORDER = /(?:不要|别|不用|去掉|关掉|关闭|打开|开启|带上?|加上?)有?(?:声音|有声|音频|配音|声)/

/** "怎么连接两个节点？" and "给我讲讲连接的规则" want an explanation. What a message orders besides still counts. */
const ASKS_HOW = /怎么(?!样)|怎样|如何|为什么|为何|为啥|是什么|什么是|什么意思/
const EXPLAIN = /^(?:请|麻烦|帮我|给我|你|先)*(?:分析|解释|说说|讲讲|介绍|评价|告诉我)/
const ORDERS_AFTER = /然后|接着|之后|再|并|写[入进]|填[入进]|放[到进]|[整做]理?成/
/**
 * Works clause by clause. One that asks how is dropped, and one that wants an explanation is kept
 * from its first connector on: "介绍图片1再新建视频" leaves "再新建视频". The separators are not matched and
 * stay, so a question mark is still there for later checks.
 */
const withoutQuestions = (text: string): string =>
  text.replace(/[^，,。；;！!？?\n]+/g, (clause) => {
    if (ASKS_HOW.test(clause)) return ''
    const ordersFrom = EXPLAIN.test(clause) ? clause.search(ORDERS_AFTER) : 0
    return ordersFrom < 0 ? '' : clause.slice(ordersFrom)
  })

export const isCanvasChangeRequest = detector((message) => {
  const text = withoutQuestions(message)
  if (SPECIFIC_CHANGES.some((asksFor) => asksFor(text))) return true
  const asked = withoutRefusals(text)
  // Sound is looked for in the text with its refusals, because "不要声音" is itself the order. Objects
  // are looked for without them.
  const ordersObject = OBJECT_ORDER.test(asked) || SOUND_ORDER.test(text)
  // "可以把图片1移到视频1旁边吗？" gets past this line through 把 and 移到, although it is worded as a question.
  if (readsAsQuestion(text) && !asksWith(asked, ORDER_WORDS) && !ordersObject) return false
  const patterns = [OTHER_ORDER, BUILDS, ...THING_ORDERS]
  return ordersObject || holdsAny(asked, CHANGE_WORDS) || patterns.some((each) => each.test(asked))
})
