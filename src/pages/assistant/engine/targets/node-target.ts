/*
 * Turns the text by which a model names a node into one node, or into a result that says it is
 * missing or ambiguous. `resolveNodeTarget` tries words for the current node, then for a side,
 * then for recent work, and last the selectors and titles. Marks on the nodes go before the
 * `current` that is passed, and the action log helps where neither gives a node. `withNodeIds` and
 * `findUnresolvedActionTarget` use the same lookup for whole batches. No state is kept, so the
 * nodes passed in must already carry the right marks.
 */
import { canvasNodeAliases } from '#shared/assistant/nodes/node-outline.ts'
import { normalizedSelector, resolveNodeSelector, type SelectorResult } from '#shared/assistant/nodes/node-selector.ts'
import type { ActionLogEntry, AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { draftNodeTitle } from '#shared/canvas/nodes/display-names.ts'
import { measureDraftNodeFrame } from '#shared/canvas/nodes/size-policies.ts'
import type { CanvasDraftNode, Point } from '#shared/canvas/types.ts'
import { cleanSelector } from './selector-words.ts'

/** The node that the page regards as current. */
export type CurrentTarget = { readonly nodeId: string } | undefined

type Nodes = readonly CanvasDraftNode[]
type ActionLog = readonly ActionLogEntry[] | undefined
type Direction = 'right' | 'left' | 'down' | 'up'

/**
 * Compared with a selector that has been normalized, so new words must be written in their
 * normalized form.
 */
const CURRENT_WORDS: readonly string[] = [
  'selected',
  '当前',
  '当前节点',
  '选中',
  '选中节点',
  '这个',
  '这个节点',
  '它',
  '该节点',
]
const RECENT_WORDS: readonly string[] = [
  '刚才那个',
  '刚刚那个',
  '刚才的',
  '刚刚的',
  '上一个',
  '前一个',
  '上一步那个',
  '刚新建的',
  '刚改的',
  '刚连接的',
  '刚才选的',
  '刚刚选的',
]
const SIDES: readonly (readonly [Direction, readonly string[]])[] = [
  ['right', ['右边', '右侧']],
  ['left', ['左边', '左侧']],
  ['up', ['上面', '上方']],
  ['down', ['下面', '下方']],
]
/**
 * Each word for a side is joined with four endings, so "右边", "右边那个", "右边节点" and "右边那个节点" all mean
 * 'right'.
 */
const DIRECTION_WORDS: ReadonlyMap<string, Direction> = new Map(
  SIDES.flatMap(([direction, sides]) =>
    sides.flatMap((side) => ['', '那个', '节点', '那个节点'].map((rest) => [side + rest, direction] as const)),
  ),
)

const CURRENT_SELECTION = '当前选中'
/** Nodes that are nearly aligned with the anchor are on neither side of it. */
const MIN_OFFSET = 16
/**
 * Makes distance across the direction dearer than distance along it. To the right, a node 100 away
 * and level scores 100, while one 60 away and 40 lower scores 60 + 54 = 114 and loses.
 */
const ACROSS_WEIGHT = 1.35

function oneOf(candidates: Nodes, selector: string): SelectorResult {
  const [node, ...others] = candidates
  if (!node) return { status: 'missing', selector }
  return others.length > 0 ? { status: 'ambiguous', candidates, selector } : { status: 'resolved', node }
}

export function resolveSelectedNode(nodes: Nodes, current: CurrentTarget): SelectorResult {
  const selected = nodes.filter((node) => node.selected === true)
  // A mark on any node shuts out `current`. Several marks are ambiguous, even if `current` is one
  // of them.
  const candidates = selected.length > 0 ? selected : nodes.filter(({ id }) => id === current?.nodeId)
  return oneOf(candidates, CURRENT_SELECTION)
}

/** What the newest action with targets was about. */
export function resolveRecentActionTarget(nodes: Nodes, log: ActionLog, selector: string): SelectorResult {
  // Entries without targets are passed over, so an older entry may answer. If the one found names
  // several nodes that still exist, the result is ambiguous.
  const targets = log?.findLast((entry) => entry.targets?.length)?.targets?.map(normalizedSelector) ?? []
  const aliases = canvasNodeAliases(nodes)
  return oneOf(
    nodes.filter(({ id }) => targets.includes(normalizedSelector(aliases.get(id)!))),
    selector,
  )
}

function centreOf(node: CanvasDraftNode): Point {
  const { x, y, width, height } = measureDraftNodeFrame(node)
  return { x: x + width / 2, y: y + height / 2 }
}

/** The nearest node on one side of the current one. Undefined when the selector is no word for a side. */
export function resolveSpatialTarget(
  nodes: Nodes,
  selector: string,
  current: CurrentTarget,
  log: ActionLog,
): SelectorResult | undefined {
  const direction = DIRECTION_WORDS.get(normalizedSelector(selector))
  if (!direction) return undefined
  const selected = resolveSelectedNode(nodes, current)
  // The log is asked only if nothing is selected. Several selected nodes stay ambiguous, and a
  // side of them cannot be told.
  const anchor = selected.status === 'missing' ? resolveRecentActionTarget(nodes, log, selector) : selected
  if (anchor.status !== 'resolved') return { status: 'missing', selector }

  const from = centreOf(anchor.node)
  const scored = nodes.flatMap((node) => {
    if (node === anchor.node) return []
    const centre = centreOf(node)
    const [dx, dy] = [centre.x - from.x, centre.y - from.y]
    // Swaps the axes for up and down, so that `along` runs in the asked direction and `across`
    // beside it. As y grows downwards, a centre 50 above the anchor has dy -50, which the next
    // line turns into an offset of 50 for 'up'.
    const [along, across] = direction === 'left' || direction === 'right' ? [dx, dy] : [dy, dx]
    const offset = direction === 'left' || direction === 'up' ? -along : along
    // Measured between centres, and exactly 16 is not enough. Nodes on the opposite side have a
    // negative offset and drop out here too.
    return offset > MIN_OFFSET ? [{ node, score: offset + ACROSS_WEIGHT * Math.abs(across) }] : []
  })
  const [first, ...others] = scored
  if (!first) return { status: 'missing', selector }
  // Only a lower score replaces the best, so among equals the first in the list wins and the
  // result is never ambiguous.
  const { node } = others.reduce((best, each) => (each.score < best.score ? each : best), first)
  return { status: 'resolved', node }
}

/** The node that a model means by a text: an alias, a title, a kind, the current node, or one beside it. */
export function resolveNodeTarget(
  nodes: Nodes,
  text: string,
  current?: CurrentTarget,
  log?: ActionLog,
): SelectorResult {
  const selector = cleanSelector(text)
  if (!selector) return { status: 'missing', selector }
  const word = normalizedSelector(selector)
  const selected = () => resolveSelectedNode(nodes, current)
  const recent = () => resolveRecentActionTarget(nodes, log, selector)
  // An ambiguous result counts as an answer and is kept, so that the user can be asked. The second
  // lookup runs only when the first finds nothing.
  const either = (first: SelectorResult, second: () => SelectorResult) =>
    first.status === 'missing' ? second() : first

  if (CURRENT_WORDS.includes(word)) return either(selected(), recent)
  // Decides before titles are looked at: a word for a side with no node there ends as missing,
  // even if a node has that word as its title.
  const beside = resolveSpatialTarget(nodes, selector, current, log)
  if (beside) return beside
  if (RECENT_WORDS.includes(word)) return either(recent(), selected)
  // The title must match as a whole here, and two nodes with the same title are ambiguous.
  return either(resolveNodeSelector(nodes, selector), () =>
    oneOf(
      nodes.filter((node) => normalizedSelector(draftNodeTitle(node)) === word),
      selector,
    ),
  )
}

/** The texts by which an action names nodes, in the order in which they are resolved. */
export function nodeSelectorsOf(action: AssistantCanvasAction): readonly string[] {
  switch (action.type) {
    case 'v2_duplicate_node':
    case 'v2_move_node':
    case 'v2_run_node':
    case 'v2_select_node':
    case 'v2_update_node':
      return [action.node]
    case 'v2_update_table_rows':
    case 'v2_create_asset_group_from_table_row':
      return [action.table]
    case 'v2_transfer_node_text':
      return action.to ? [action.from, action.to] : [action.from]
    case 'v2_create_node':
      return action.connectFrom ? [action.connectFrom] : []
    case 'v2_connect_nodes':
    case 'v2_disconnect_nodes':
      return [action.from, action.to]
    // Other actions name no node, so they can never be the unresolved target of a batch.
    default:
      return []
  }
}

/**
 * Has to cover each field that `nodeSelectorsOf` reads. A field left out would keep its name while
 * the action waits for the answer.
 */
const NODE_FIELDS = ['node', 'table', 'from', 'to', 'connectFrom'] as const

/** With ids in place of names: by the time the user has answered, a name may mean another node. */
export const withNodeIds = (
  actions: readonly AssistantCanvasAction[],
  nodes: Nodes,
  log?: ActionLog,
): readonly AssistantCanvasAction[] =>
  actions.map((action, index) => {
    // Lets each field be read from any type of action. One that the action lacks is undefined and
    // is skipped.
    const names = action as Partial<Record<(typeof NODE_FIELDS)[number], string>>
    const ids = NODE_FIELDS.flatMap((field) => {
      const name = names[field]
      // "刚才那个" may mean what an earlier action of the batch makes.
      const isOfBatch = index > 0 && RECENT_WORDS.includes(normalizedSelector(name ?? ''))
      // A name that is not resolved stays as it is, so that the answer can still take its place.
      // With `current` undefined, the marks on the nodes and the log decide what the current node
      // is.
      const target = name && !isOfBatch ? resolveNodeTarget(nodes, name, undefined, log) : undefined
      return target?.status === 'resolved' ? [[field, target.node.id] as const] : []
    })
    // The ids are spread last and so overwrite the names. An action without any is returned as the
    // same object.
    return ids.length > 0 ? ({ ...action, ...Object.fromEntries(ids) } as AssistantCanvasAction) : action
  })

export type UnresolvedTarget = Exclude<SelectorResult, { readonly status: 'resolved' }>

/** With the text by which the action names the target: the user's answer takes its place. */
export type UnresolvedActionTarget = UnresolvedTarget & { readonly named: string }

export function findUnresolvedActionTarget(
  actions: readonly AssistantCanvasAction[],
  nodes: Nodes,
  current?: CurrentTarget,
  log?: ActionLog,
): UnresolvedActionTarget | undefined {
  // Goes through the batch in order and stops at the first doubt, so the user is asked about one
  // target at a time.
  for (const selector of actions.flatMap(nodeSelectorsOf)) {
    const result = resolveNodeTarget(nodes, selector, current, log)
    if (result.status !== 'resolved') return { ...result, named: selector }
  }
  return undefined
}
