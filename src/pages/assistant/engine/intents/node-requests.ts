/*
 * Reads orders about single nodes: creating one, linking or unlinking two, changing settings, and
 * carrying text from one node to another. The planners match the message against the references of
 * the nodes on the canvas and answer with actions that name nodes by alias. Text transfer can also
 * answer with a PlanChoice, whose options already hold the actions to apply once the user picks
 * one. Generation is judged in one place, ordersGeneration, which creation uses to add a run and
 * connection uses to step aside.
 */
import type { AssistantCanvasAction, PendingActionOption } from '#shared/canvas/assistant/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { ActionOf } from '../appliers/applied.ts'
import type { TurnMessage } from '../types.ts'
import { holdsAny, normalizeMessage, withoutRefusals } from '../words/phrases.ts'
import { isDisconnectRequest, isExplicitGenerationRequest, isTextTransferRequest } from '../words/request-intents.ts'
import { findEarlierPrompt, refersToEarlierPrompt } from '../words/reusable-prompt.ts'
import {
  compactMessage,
  findNodeReferences,
  type NodeReference,
  parseNodeSelector,
  targetOfOrders,
} from './canvas-references.ts'
import {
  askedIn,
  contentBehind,
  extractCreateBody,
  isCreateRequest,
  ordersIn,
  parseCreateKind,
} from './create-requests.ts'
import { asksForSeveral } from './numbered-creates.ts'

// Requests about nodes. Each step answers no actions for what it does not recognise with certainty.

type Actions = readonly AssistantCanvasAction[]
type References = readonly NodeReference[]

/** Both the whole message and its orders alone must ask for it: what is only written down starts nothing. */
export const ordersGeneration = (message: string): boolean =>
  [message, ordersIn(message)].every(isExplicitGenerationRequest)

// Creating

const LINKS = /连接|连线|连到|接到|关联|参考|基于|根据|[用从由]/
/**
 * This pattern and the next are anchored at the end because they are tested on the text in front
 * of a node's name; ORIGIN_AFTER is anchored at the start for the text behind it.
 */
const OUTWARD = /(?:连接到|连到|接到|连线到|连接至|接入)$/
const ORIGIN_BEFORE = /(?:从|自|用|由|基于|参考|根据|连接|关联)$/
const ORIGIN_AFTER = /^(?:连接|连线|连到|接到|关联|作为|做|当)/

/** The node that a new one is to be connected from; null when the message wants a link that a creation cannot make. */
export function sourceToConnect(message: string, references: References): string | null {
  const text = compactMessage(askedIn(message))
  const named = findNodeReferences(text, references)
  // Naming a node is not enough; without a linking word the answer is an empty string, which means
  // a creation without a link.
  if (named.length === 0 || !LINKS.test(text)) return ''
  // In "生成视频连到图片1" the new node would lead to the existing one. A creation carries just
  // connectFrom, so this direction gives null.
  if (named.some(({ start }) => OUTWARD.test(text.slice(0, start)))) return null
  const sources = named.filter(
    ({ end, start }) => ORIGIN_BEFORE.test(text.slice(0, start)) || ORIGIN_AFTER.test(text.slice(end)),
  )
  // connectFrom holds one alias, so two sources give null. For "用图片1生成视频" the text in front of the
  // name ends in "用", which makes 图片1 the single source.
  return sources.length > 1 ? null : (sources[0]?.alias ?? '')
}

/** The user's own words, or the prompt that was worked out before when they speak of it. */
function promptFor(
  body: string,
  message: string,
  { assistantTaskLedger }: CanvasDraft,
  recent: readonly TurnMessage[],
) {
  // An earlier prompt takes the place of the body and is not joined to it. If none is found, the
  // user's words remain.
  const earlier = refersToEarlierPrompt(message) && findEarlierPrompt(recent, assistantTaskLedger?.lastReusablePrompt)
  return earlier || body
}

/**
 * Plans one node from the message. Requests for several nodes are refused here, so that a batch
 * which could not be split does not shrink to a single node.
 */
export function planSingleCreate(
  message: string,
  references: References,
  draft: CanvasDraft,
  recentMessages: readonly TurnMessage[],
): Actions {
  const kind = isCreateRequest(message) && !asksForSeveral(message) ? parseCreateKind(ordersIn(message)) : undefined
  // Null has two causes here, no recognised kind or an impossible link, and both end in no
  // actions.
  const connectFrom = kind ? sourceToConnect(message, references) : null
  if (!kind || connectFrom === null) return []
  const body = extractCreateBody(message, kind)
  // Text nodes take the words as written; the search for an earlier prompt is made for the other
  // kinds.
  const content = kind === 'text' ? body : promptFor(body, message, draft, recentMessages)
  // An empty source is turned into undefined, the form in which withoutAbsent gets fields to leave
  // out. Empty content adds neither a text nor a prompt key.
  const create = withoutAbsent<ActionOf<'v2_create_node'>>({
    type: 'v2_create_node',
    kind,
    connectFrom: connectFrom || undefined,
    ...(content && (kind === 'text' ? { text: content } : { prompt: content })),
  })
  // The new node has no alias yet, so the run addresses "selected". This depends on the creation
  // being applied first and leaving its node selected.
  return kind !== 'text' && ordersGeneration(message) ? [create, { type: 'v2_run_node', node: 'selected' }] : [create]
}

// Connecting

const CONNECTS = /连接到|连到|接到|连线到|连起来|连接起来|连线|连接/
/**
 * Matched against everything between two names, so a single joining word must be all that stands
 * there.
 */
const PAIR = /^(?:和|跟|与|、)$/

export function planConnection(message: string, references: References): Actions {
  const text = compactMessage(askedIn(message))
  const disconnects = isDisconnectRequest(ordersIn(message))
  // A link alone would be only half of "生成视频1并连到图片1".
  if ((!disconnects && !CONNECTS.test(text)) || ordersGeneration(message)) return []
  const named = findNodeReferences(text, references)
  // With no node named, the order is taken to mean the two selected nodes.
  if (named.length === 0) return planSelectedPairConnection(references, disconnects)
  const [first, second, ...others] = named
  // Exactly two names are needed; with one or with three the ends of the link would be a guess.
  if (!second || others.length > 0) return []
  const between = text.slice(first!.end, second.start)
  const ends = { from: first!.alias, to: second.alias }
  // Unlinking needs no particular words between the names, unlike linking below.
  if (disconnects) return [{ type: 'v2_disconnect_nodes', ...ends }]
  // "图片1连到视频1" is directed, since the verb ends right in front of the second name.
  const isDirected = /(?:连接到|连到|接到|连线到)$/.test(between)
  // In "把图片1和视频1连起来" the joining word stands between the names and the verb follows within four
  // characters. The link still runs from the first name to the second.
  const isPair = PAIR.test(between) && /^.{0,4}(?:连起来|连接起来|连线|连接)/.test(text.slice(second.end))
  return isDirected || isPair ? [{ type: 'v2_connect_nodes', ...ends }] : []
}

/** Files lead to what is made of them; of two other nodes the left one leads to the right one. */
export function planSelectedPairConnection(references: References, disconnects: boolean): Actions {
  const selected = references.filter(({ node }) => node.selected === true)
  const [first, second] = selected
  // More or fewer than two selected nodes give no plan.
  if (!first || !second || selected.length > 2) return []
  const isFile = ({ node: { type } }: NodeReference) => type === NODE_TYPES.material || type === NODE_TYPES.document
  // A file wins over position; of two files the first in the list leads. Otherwise with x at 400
  // and 100 the second node is the start, and with equal x the first one is.
  const from = selected.find(isFile) ?? (second.node.position.x < first.node.position.x ? second : first)
  const to = from === first ? second : first
  return [{ type: disconnects ? 'v2_disconnect_nodes' : 'v2_connect_nodes', from: from.alias, to: to.alias }]
}

// Settings

const RATIO = /(?<!\d)(21|16|9|4|3|2|1)(?:[:：]|比)(21|16|9|4|3|2|1)(?!\d)/
const SHAPES = [
  ['16:9', /横屏|横版/],
  ['9:16', /竖屏|竖版/],
  ['1:1', /方形|正方/],
] as const
/**
 * "10秒" and "10s" give 10. The digit in front is checked so that "1080秒" is not read as 80, and
 * the letter behind so that "5shots" is no duration.
 */
const DURATION = /(?<!\d)(\d{1,3})(?:秒|s(?![a-z]))/i
const SILENT = ['无声', '不要声音', '关闭音频', '不要配音', '去掉声音']
const SOUNDING = ['有声', '开启音频', '带声音', '生成声音', '打开音频']
const CHANGES = /改|调|换|设|变|关闭|开启|打开|去掉|不要/
const SETS = '(?:修改成|改成|设成|设置为|是|为|[：:])'
/**
 * The s flag lets the value run across line breaks to the end of the message, so prompts of
 * several lines stay whole.
 */
const PROMPT = new RegExp(`(?:提示词|画面|描述)${SETS}(.+)$`, 's')
const TEXT = new RegExp(`(?:文字|文本|文案)${SETS}(.+)$`, 's')

const parseAspectRatio = (text: string): string | undefined => {
  const [ratio] = RATIO.exec(text) ?? []
  // A written ratio goes before words of shape, and "16比9" becomes "16:9". Among shape words the
  // order of SHAPES decides.
  return ratio?.replace(/[：比]/, ':') ?? SHAPES.find(([, words]) => words.test(text))?.[0]
}

/**
 * Collects all settings found in the message into one update of one node. Creation requests are
 * turned away first, because their figures and prompts belong to the new node.
 */
export function planNodeSettingsUpdate(message: string, references: References): Actions {
  if (isCreateRequest(message)) return []
  const [orders, asked] = [normalizeMessage(ordersIn(message)), askedIn(message)]
  const node = targetOfOrders(orders, asked, references)
  // Without a name only clear words make an order of a figure.
  if (!node || (!CHANGES.test(orders) && !parseNodeSelector(asked, references))) return []
  // Whether a value is asked for is tested on the asked part, but the value is read from the full
  // message. The added space gives the pattern its one required character when the asked part
  // stops right behind "提示词改成".
  const valueOf = (pattern: RegExp) => {
    const isAsked = pattern.test(`${asked} `)
    return (isAsked && contentBehind(pattern.exec(message)?.[1] ?? '')) || undefined
  }
  // Each field that was not found must be dropped here, as the count of keys below decides whether
  // there is an update. Words for silence are tested before words for sound, so silence wins when
  // both occur.
  const fields = withoutAbsent({
    aspectRatio: parseAspectRatio(asked),
    durationId: DURATION.exec(asked)?.[1],
    generateAudio: holdsAny(orders, SILENT) ? false : holdsAny(asked, SOUNDING) ? true : undefined,
    prompt: valueOf(PROMPT),
    text: valueOf(TEXT),
  })
  return Object.keys(fields).length > 0 ? [{ type: 'v2_update_node', node, ...fields }] : []
}

// Text from one node into another

export interface PlanOption extends PendingActionOption {
  readonly summary: string
}

/**
 * The empty actions let a caller read actions from any LocalIntent without applying something that
 * the user has not chosen.
 */
export interface PlanChoice {
  readonly actions: readonly []
  readonly needsConfirmation: true
  readonly question: string
  readonly options: readonly PlanOption[]
}

type TransferMode = 'append_text' | 'overwrite_text' | 'create_text'

function choiceFor(question: string, from: string, to: string, withAppending: boolean): PlanChoice {
  // The mode create_text carries no target, because its node does not exist yet.
  const option = (label: string, mode: TransferMode, summary: string): PlanOption => ({
    label,
    message: label,
    summary,
    actions: [{ type: 'v2_transfer_node_text', from, mode, ...(mode !== 'create_text' && { to }) }],
  })
  const options = [
    option('新建文字节点', 'create_text', `新建一个文字节点，写入${from}的正文。`),
    option(`覆盖${to}`, 'overwrite_text', `覆盖${to}现有内容，写入${from}的正文。`),
    option(`追加到${to}`, 'append_text', `保留${to}现有内容，把${from}正文追加到后面。`),
  ]
  // Appending has to stay last in the list, since the shorter choice is made by cutting after two
  // options.
  return { actions: [], needsConfirmation: true, question, options: withAppending ? options : options.slice(0, 2) }
}

const APPENDS = /追加|接在后面|加到后面|补充到/
const OVERWRITES = /覆盖|替换|改写/
const isText = ({ node }: NodeReference) => node.type === NODE_TYPES.text
/**
 * The type is tested first, so that data.text is read from text nodes alone.
 */
const isBlank = ({ node }: NodeReference) => node.type === NODE_TYPES.text && node.data.text.trim() === ''

export function planTextTransfer(message: string, references: References): Actions | PlanChoice {
  const orders = ordersIn(message)
  const text = withoutRefusals(compactMessage(orders))
  if (!isTextTransferRequest(orders)) return []
  const named = findNodeReferences(text, references)
  // The first named text or document node is the source; nodes of other types are passed over.
  const source = named.find((each) => isText(each) || each.node.type === NODE_TYPES.document)
  if (!source) return []
  const from = source.alias
  // Compared by id, so that a source named twice does not become its own target.
  const isOther = ({ node }: NodeReference) => node.id !== source.node.id
  const target = named.find((each) => isText(each) && isOther(each))
  const to = target?.alias
  const transfer = (mode: TransferMode, into = to): Actions => [
    withoutAbsent({ type: 'v2_transfer_node_text' as const, from, mode, to: into }),
  ]
  // Appending is tested first and wins when both sorts of words occur. With an explicit mode the
  // user is not asked, even if the target has content, and without a named target the action goes
  // out with no target.
  if (APPENDS.test(text)) return transfer('append_text')
  if (OVERWRITES.test(text)) return transfer('overwrite_text')
  // A blank target can be filled without loss. One with content leads to a question, because the
  // message did not say what should happen to it.
  if (target) {
    return isBlank(target)
      ? transfer('overwrite_text')
      : choiceFor(`我可以处理，但${to}已有内容。请选择处理方式。`, from, to!, true)
  }
  // No target was named. If exactly one other text node exists, it is used when blank, and offered
  // as a choice when the message speaks of a text node in general.
  const [only, ...others] = references.filter((each) => isText(each) && isOther(each))
  if (only && others.length === 0) {
    if (isBlank(only)) return transfer('overwrite_text', only.alias)
    if (holdsAny(text, ['文字节点', '文本节点', '现有文字', '现有文本'])) {
      return choiceFor(`我找到了${only.alias}，但它已有内容。请选择处理方式。`, from, only.alias, false)
    }
  }
  return transfer('create_text')
}
