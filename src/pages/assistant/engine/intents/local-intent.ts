/*
 * Turns a user's message into canvas actions by matching patterns and node names. planLocalIntent
 * drops empty messages, planning requests and plain questions, then tries a fixed list of planners
 * and returns the first plan that has actions or that asks the user to choose. The order of that
 * list is therefore the precedence between readings of one message. completeCreateActions runs the
 * same planning on the user's words to fill gaps in the create actions of a reply. No state is
 * kept between calls.
 */
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { TurnMessage } from '../types.ts'
import { readsAsQuestion } from '../words/phrases.ts'
import { isCanvasChangeRequest, isPlanningRequest } from '../words/request-intents.ts'
import { isNodeCreation } from '../words/result-summary.ts'
import {
  compactMessage,
  findNodeReferences,
  listNodeReferences,
  type NodeReference,
  targetOfOrders,
} from './canvas-references.ts'
import { askedIn, ordersIn } from './create-requests.ts'
import {
  ordersGeneration,
  planConnection,
  type PlanChoice,
  planNodeSettingsUpdate,
  planSingleCreate,
  planTextTransfer,
  sourceToConnect,
} from './node-requests.ts'
import { planNumberedCreates } from './numbered-creates.ts'
import {
  type ListedResource,
  planGroupCategory,
  planResourceFavorite,
  planResourceImport,
  planResourceMetadata,
} from './resource-requests.ts'

// Requests that can be read with certainty need no model. Everything else gives an empty plan.

export interface LocalIntentInput {
  readonly userMessage: string
  /** With the selection of the scene in its nodes. */
  readonly draft: CanvasDraft
  /**
   * The order matters: words such as "第二个" are counted along this list.
   */
  readonly resourceItems?: readonly ListedResource[]
  readonly recentMessages?: readonly TurnMessage[]
}

export interface ActionPlan {
  /** Empty when the request was not recognised. */
  readonly actions: readonly AssistantCanvasAction[]
  /**
   * Typed as never so that needsConfirmation tells the two members of LocalIntent apart: it is
   * true on a PlanChoice and absent here.
   */
  readonly needsConfirmation?: never
}

export type LocalIntent = ActionPlan | PlanChoice

/**
 * Covers both word orders: the verb first, as in "整理一下画布", or the object first with at most eight
 * characters in between, as in "画布上的节点排整齐".
 */
const ARRANGES =
  /(?:整理|排布|排列|排好|对齐|归整)(?:一下|好)?(?:当前|这个|整个)?(?:的)?(?:画布|节点|布局)|(?:画布|节点|布局).{0,8}(?:整理|排布|排列|排好|排整齐)/
const DUPLICATES = /复制|再来一[个份]|拷贝/
/**
 * A following "的" rules the word out, because "选中的节点" describes a node and does not order a
 * selection.
 */
const SELECTS = /(?:选中|选择|定位|聚焦)(?!的)/

/** A numbered batch hangs on the node that the message names as its source. */
function planBatch(message: string, references: readonly NodeReference[]): readonly AssistantCanvasAction[] {
  const creates = planNumberedCreates(message)
  const connectFrom = creates.length > 0 ? sourceToConnect(message, references) : ''
  // Null means that the wanted link cannot be made by a creation, so the whole batch is given up.
  // An empty string just means no link.
  if (connectFrom === null) return []
  return connectFrom ? creates.map((create) => ({ ...create, connectFrom })) : creates
}

/**
 * The keys are compared with the start of a node's name, the values are the words that users write
 * for that medium.
 */
const MEDIA = { 图片: ['图片', '图像', '图'], 视频: ['视频'], 音频: ['音频', '声音', '配音', '旁白'] }
/** "生成视频", but not "生成视频1". */
const MADE = new RegExp(
  `(?:生成|出)(?:一?[个段张条])?(${Object.values(MEDIA).flat().join('|')})(?![\\d一二两三四五六七八九十])`,
)
const RUN_WORDS =
  /帮我|请|麻烦|给我|直接|马上|现在|立刻|开始|继续|重新|重跑|再|并且?|然后|顺手|一[下次遍]|当前|选中|[这那该]个?|节点|生成|运行|开跑|跑|出图|出视频|出音频|刚才|刚刚|[左右][边侧]|[上下][面方]|图[片像]|视频|音频|[把将对的了吧啊呀它图下，,。；;！!~\s]/g

/** Whether a run of this node is all that is asked for: "把图片1生成视频" and "生成一张猫的图片" want something else. */
function isPlainRun(asked: string, node: string, references: readonly NodeReference[]): boolean {
  const made = MADE.exec(asked)?.[1]
  const label = Object.entries(MEDIA).find(([, words]) => made && words.includes(made))?.[0]
  // In "把图片1生成视频" the word made is "视频", and "图片1" does not start with it, so a new node is wanted
  // and not a run. Without such a word this check is skipped.
  if (label && !node.startsWith(label)) return false
  const text = compactMessage(asked)
  const [named] = findNodeReferences(text, references)
  // The name is cut out by its position. If the message names no node, the target string itself is
  // removed where it occurs.
  const rest = named ? text.slice(0, named.start) + text.slice(named.end) : text.replace(node, '')
  // Whatever survives the removal of filler words is a wish that a run would ignore. "请重新生成图片1"
  // leaves nothing and is plain; "图片1生成猫" leaves "猫" and is not.
  return rest.replace(RUN_WORDS, '') === ''
}

/**
 * The checks run from the most to the least consequential order: run, copy, settings, selection. A
 * message that orders a run but is not clear ends with no actions and does not fall through to the
 * later checks.
 */
function planOnNode(message: string, references: readonly NodeReference[]): readonly AssistantCanvasAction[] {
  const settings = planNodeSettingsUpdate(message, references)
  const asked = askedIn(message)
  const node = targetOfOrders(ordersIn(message), asked, references)
  if (!node) return []
  // A run with the settings of before would be paid for nothing.
  if (ordersGeneration(message)) {
    const isClear = settings.length > 0 || isPlainRun(asked, node, references)
    // Settings stand in front of the run, so that actions applied in list order change the node
    // before it is run.
    return isClear ? [...settings, { type: 'v2_run_node', node }] : []
  }
  // Settings that are meant for the copy must not reach the original.
  if (DUPLICATES.test(asked)) return settings.length > 0 ? [] : [{ type: 'v2_duplicate_node', node }]
  if (settings.length > 0) return settings
  return SELECTS.test(asked) ? [{ type: 'v2_select_node', node, focus: true }] : []
}

export function planLocalIntent({
  draft,
  recentMessages = [],
  resourceItems = [],
  userMessage,
}: LocalIntentInput): LocalIntent {
  const message = userMessage.trim()
  // A message in the form of a question still counts as an order when it asks for a canvas change.
  const isQuestion = readsAsQuestion(ordersIn(message)) && !isCanvasChangeRequest(message)
  if (!message || isPlanningRequest(message) || isQuestion) return { actions: [] }
  const references = listNodeReferences(draft.nodes)
  const orders = ordersIn(message)
  // The steps are functions, so that planners behind the first match do not run. The batch has to
  // come before the single creation: a list of themes without a stated count passes asksForSeveral
  // and could otherwise become one node.
  const steps: readonly (() => readonly AssistantCanvasAction[] | PlanChoice)[] = [
    () => planGroupCategory(orders, draft.groups),
    () => planResourceImport(orders, resourceItems),
    () => planResourceFavorite(orders, resourceItems),
    () => planResourceMetadata(orders, resourceItems),
    () => planTextTransfer(message, references),
    () => (ARRANGES.test(askedIn(message)) ? [{ type: 'v2_arrange_canvas' }] : []),
    () => planBatch(message, references),
    () => planSingleCreate(message, references, draft, recentMessages),
    () => planConnection(message, references),
    () => planOnNode(message, references),
  ]
  for (const step of steps) {
    const plan = step()
    // The planners return either an array or a choice object. The key does not exist on an array,
    // so this test separates them, and a choice ends the search although its own actions are
    // empty.
    if ('needsConfirmation' in plan) return plan
    if ((plan as readonly AssistantCanvasAction[]).length > 0)
      return { actions: plan as readonly AssistantCanvasAction[] }
  }
  return { actions: [] }
}

/** What a reply's new nodes leave out is taken from the user's own words. */
export function completeCreateActions(
  actions: readonly AssistantCanvasAction[],
  input: LocalIntentInput,
): { readonly actions: readonly AssistantCanvasAction[]; readonly replaced: boolean } {
  // When the local reading is a choice, its actions are empty and the reply stays as it is.
  const planned: readonly AssistantCanvasAction[] = planLocalIntent(input).actions
  const local = planned.filter(isNodeCreation)
  // At least one locally planned node must have a source. Without one nothing is completed, not
  // even a missing prompt.
  if (!local.some(({ connectFrom }) => connectFrom)) return { actions, replaced: false }
  let next = 0
  let replaced = false
  const completed = actions.map((action) => {
    if (!isNodeCreation(action)) return action
    // Nodes are paired by their place among the creations. The counter also moves on when the
    // kinds differ, so one mismatch does not shift the pairs behind it. A creation beyond the
    // local ones finds undefined and is kept unchanged.
    const own = local[next++]
    if (own?.kind !== action.kind) return action
    const content = action.kind === 'text' ? 'text' : 'prompt'
    // The reply's own values win: a field is taken over when the reply has none, or just blank
    // text, and the local plan has one.
    const missing = {
      ...(!action.connectFrom && own.connectFrom && { connectFrom: own.connectFrom }),
      ...(!action[content]?.trim() && own[content]?.trim() && { [content]: own[content] }),
    }
    if (Object.keys(missing).length === 0) return action
    replaced = true
    return { ...action, ...missing }
  })
  // Without a change the caller gets the very array that it passed in.
  return { actions: replaced ? completed : actions, replaced }
}
