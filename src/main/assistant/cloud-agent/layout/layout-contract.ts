/*
 * Decides whether a message asks for the selected nodes to be arranged, and guards what goes to
 * the model and what comes back. A canvas summary is checked field by field and against its
 * digest, and becomes a frozen context. From that context come the instructions and the marked
 * text for the prompt. The model's answer is later parsed against the same context, and the digest
 * it repeats ties the plan to that selection.
 */
import type { SafeCanvasSummary, SummaryEdge, SummaryNode } from '#shared/assistant/formats/safe-canvas-summary.ts'
import {
  digestText,
  exactFields,
  identifier,
  isCount,
  plainArray,
  type Refusal,
} from '#shared/assistant/undo/contract-rules.ts'
import { cleanAssistantSelectedLayoutPlanV1, layoutRefusalOf } from '#shared/assistant/undo/selected-layout.ts'
import type { SelectedLayoutPlan } from '#shared/assistant/undo/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { codePointLength, isFiniteNumber } from '#shared/kit/values.ts'

// The wish to have the selected nodes arranged: what the model is told of them, and what it may answer.

const SCHEMA = 'assistant-selected-layout-context-v1'
const PLAN_SCHEMA = 'assistant-selected-layout-plan-v1'
const MAX_OUTPUT = 100_000
const MAX_EDGES = 32
const WORDS = ['排版', '排布', '布局', '排列', '对齐', '分布', '摆放', '整理', '重新摆', '重新排']
/**
 * These win over the words above: a body with both 排列 and 不要移动 is not a layout request, nor is one
 * with 只给建议.
 */
const READ_ONLY = [/(?:不要|无需|不用)(?:修改|移动|调整|执行)/, /[只仅](?:给|做|需要)?(?:建议|分析|说明)/]
/**
 * Anchored at both ends, so text around the block is refused. Two blocks in a row match as one,
 * but the tags between them then make the content fail as JSON.
 */
const BLOCK = /^<tessary-actions>\s*([\s\S]*?)\s*<\/tessary-actions>$/

type OnInvalid = (text: string) => unknown

type LayoutNode = Omit<SummaryNode, 'locked'>

export interface SelectedLayoutContext {
  readonly schema: typeof SCHEMA
  readonly sceneRevision: number
  readonly selectedNodeRefs: readonly string[]
  readonly nodes: readonly LayoutNode[]
  readonly visibleEdges: readonly SummaryEdge[]
  readonly viewport: { readonly x: number; readonly y: number; readonly scale: number }
  readonly contextDigest: string
}

function shortId(value: unknown, label: string, fail: Refusal): string {
  const id = identifier(value, label, fail)
  return codePointLength(id) <= 128 ? id : fail(`${label} is invalid`)
}

/**
 * NaN and the infinities are refused whatever `min` is. The bound is inclusive: a width of 0
 * passes, while a scale, whose `min` is the smallest positive number, must be above 0.
 */
function number(value: unknown, label: string, fail: Refusal, min = -Infinity): number {
  return isFiniteNumber(value) && value >= min ? value : fail(`${label} is invalid`)
}

/**
 * Compares the number of different keys with the number of items: for a, b, a that is 2 against 3,
 * which is refused.
 */
function distinct<Item>(items: readonly Item[], keyOf: (item: Item) => string, label: string, fail: Refusal) {
  return new Set(items.map(keyOf)).size === items.length ? items : fail(`${label} are not distinct`)
}

/**
 * Builds a new object from the checked values, so the later freeze touches no node of the
 * caller's.
 */
function readNode(value: unknown, fail: Refusal): LayoutNode {
  const label = 'selected layout node'
  const node = exactFields(value, ['nodeRef', 'type', 'x', 'y', 'width', 'height'], label, fail)
  return {
    nodeRef: shortId(node.nodeRef, label, fail),
    type: shortId(node.type, label, fail),
    x: number(node.x, label, fail),
    y: number(node.y, label, fail),
    width: number(node.width, label, fail, 0),
    height: number(node.height, label, fail, 0),
  }
}

function readEdge(value: unknown, fail: Refusal): SummaryEdge {
  const label = 'selected layout edge'
  const edge = exactFields(value, ['id', 'source', 'target', 'type', 'sourceHandle', 'targetHandle'], label, fail)
  const handle = (given: unknown) => (given === null ? null : shortId(given, label, fail))
  return {
    id: shortId(edge.id, label, fail),
    source: shortId(edge.source, label, fail),
    sourceHandle: handle(edge.sourceHandle),
    target: shortId(edge.target, label, fail),
    targetHandle: handle(edge.targetHandle),
    type: shortId(edge.type, label, fail),
  }
}

/**
 * `summary` only has to be a string and `selectedNodeCount` only has to agree with the references;
 * neither enters the context or its digest.
 */
const SUMMARY_KEYS = [
  'schema',
  'sceneRevision',
  'selectedNodeCount',
  'selectedNodeRefs',
  'nodes',
  'visibleEdges',
  'viewport',
  'contextDigest',
  'summary',
] as const

/** Of a summary that holds the selection and nothing else. */
export function cleanAssistantSelectedLayoutContextV1(value: unknown, onInvalid: OnInvalid): SelectedLayoutContext {
  // Checks below call `fail` as a plain statement and count on it not returning.
  const fail = layoutRefusalOf(onInvalid)
  const label = 'selected layout Canvas summary'
  const summary = exactFields(value, SUMMARY_KEYS, label, fail)
  const schema: SafeCanvasSummary['schema'] = 'assistant-safe-canvas-summary-v1'
  if (summary.schema !== schema || typeof summary.summary !== 'string') fail(`${label} is invalid`)

  const refsLabel = 'selected node references'
  const refs = plainArray(summary.selectedNodeRefs, fail, refsLabel, 2, 6).map((ref) => shortId(ref, refsLabel, fail))
  const selectedNodeRefs = distinct(refs, (ref) => ref, refsLabel, fail)
  const isSelected = (ref: string) => selectedNodeRefs.includes(ref)
  if (summary.selectedNodeCount !== selectedNodeRefs.length) fail(`${refsLabel} are miscounted`)

  const nodesLabel = 'selected layout nodes'
  const nodes = plainArray(summary.nodes, fail, nodesLabel, 2, 6).map((node) => readNode(node, fail))
  distinct(nodes, ({ nodeRef }) => nodeRef, nodesLabel, fail)
  // Both lists are distinct by now, so equal lengths and membership prove them to be the same set.
  // The order may differ: references a, b with nodes b, a pass, but nodes a, c do not.
  if (nodes.length !== selectedNodeRefs.length || !nodes.every(({ nodeRef }) => isSelected(nodeRef))) {
    fail(`${nodesLabel} do not match the selection`)
  }

  const edgesLabel = 'selected layout edges'
  const edges = plainArray(summary.visibleEdges, fail, edgesLabel, 0, MAX_EDGES).map((edge) => readEdge(edge, fail))
  const visibleEdges = distinct(edges, ({ id }) => id, edgesLabel, fail)
  // Both ends must be selected; an edge to a node outside would tell the model of something it may
  // not move.
  if (!visibleEdges.every(({ source, target }) => isSelected(source) && isSelected(target))) {
    fail(`${edgesLabel} leave the selection`)
  }

  const viewLabel = 'selected layout viewport'
  const view = exactFields(summary.viewport, ['x', 'y', 'scale'], viewLabel, fail)
  const viewport = {
    x: number(view.x, viewLabel, fail),
    y: number(view.y, viewLabel, fail),
    scale: number(view.scale, viewLabel, fail, Number.MIN_VALUE),
  }
  const { sceneRevision } = summary
  if (!isCount(sceneRevision)) return fail(`${label} has no scene revision`)
  // Exactly these fields are digested, without the digest itself. Adding, dropping or renaming one
  // changes the result, and summaries whose digest was made the earlier way would be refused.
  const context = { schema: SCHEMA, sceneRevision, selectedNodeRefs, nodes, visibleEdges, viewport } as const
  const contextDigest = digestText(summary.contextDigest, `${label} digest`, fail)
  if (contextDigest !== digest(SCHEMA, context)) fail(`${label} does not match its digest`)
  return deepFreeze({ ...context, contextDigest })
}

/** Null for a message that asks for anything else. */
export function tryAssistantSelectedLayoutRequestV1(
  body: unknown,
  attachmentRefs: unknown,
  safeCanvasSummary: unknown,
): SelectedLayoutContext | null {
  const asksForLayout =
    typeof body === 'string' &&
    WORDS.some((word) => body.includes(word)) &&
    !READ_ONLY.some((phrase) => phrase.test(body)) &&
    Array.isArray(attachmentRefs) &&
    attachmentRefs.length === 0
  // A summary that breaks a rule gives null just as an unrelated message does, and the empty
  // callback keeps the refusal unreported.
  return asksForLayout ? orNull(() => cleanAssistantSelectedLayoutContextV1(safeCanvasSummary, () => {})) : null
}

/**
 * The revisions must be the ones the model was told.
 * `buildAssistantSelectedLayoutActionContractV1` writes plan revision 1, which matches the default
 * here.
 */
export function parseAssistantSelectedLayoutModelOutputV1(
  output: unknown,
  context: SelectedLayoutContext,
  onInvalid: OnInvalid,
  goalRevision = 1,
  planRevision = 1,
): SelectedLayoutPlan {
  const fail = layoutRefusalOf(onInvalid)
  const label = 'selected layout model output'
  // Measured in code points and before trimming, so surrounding blanks count towards the limit.
  if (typeof output !== 'string' || codePointLength(output) > MAX_OUTPUT) return fail(`${label} is invalid`)
  const content = BLOCK.exec(output.trim())?.[1] ?? fail(`${label} must contain exactly one action block`)
  // An empty block reaches this line as an empty string and fails to parse. The JSON text `null`
  // is refused here too, because it cannot be told from a failed parse.
  const value: unknown = orNull(() => JSON.parse(content)) ?? fail(`${label} is not valid JSON`)
  const plan = cleanAssistantSelectedLayoutPlanV1(value, onInvalid)
  const { contextDigest, selectedNodeRefs } = context
  // A well-formed plan may still belong to another request. The digest and revisions must agree,
  // there must be as many moves as selected nodes, and each move must name one of them.
  const isOfRequest =
    plan.contextDigest === contextDigest &&
    plan.goalRevision === goalRevision &&
    plan.planRevision === planRevision &&
    plan.moves.length === selectedNodeRefs.length &&
    plan.moves.every(({ node }) => selectedNodeRefs.includes(node))
  return isOfRequest ? plan : fail('selected layout model plan does not match the frozen target set')
}

export function buildAssistantSelectedLayoutActionContractV1(
  { contextDigest, selectedNodeRefs }: SelectedLayoutContext,
  goalRevision: number,
): string {
  // The zeros are placeholders that the instructions tell the model to replace. The node ids and
  // the digest are the real ones, so the model can copy them unchanged.
  const moves = selectedNodeRefs.map((node) => ({ type: 'v2_move_node', node, deltaX: 0, deltaY: 0 }))
  const example = JSON.stringify({ schema: PLAN_SCHEMA, contextDigest, goalRevision, planRevision: 1, moves })
  return [
    'phase=plan',
    'allowedActionTypes=v2_move_node',
    'This request is planning only. Never claim execution, confirmation, success, or Canvas mutation.',
    `Return exactly one block and no other answer text: <tessary-actions>${example}</tessary-actions>`,
    "Replace every deltaX/deltaY with non-zero integer offsets that satisfy the user's layout goal.",
    'Return exactly one v2_move_node for every selected node, no missing/duplicate/extra targets.',
    'Do not change schema, contextDigest, goalRevision, planRevision, node ids, or action type.',
  ].join('\n')
}

/** Between marks by which the prompt can tell whether it was delivered whole. */
export function buildAssistantSelectedLayoutProtectedContextV1(context: SelectedLayoutContext): string {
  // Both marks carry the first 24 characters of the digest, so the pair belongs to this context
  // and the same context gives the same marks.
  const mark = (end: 'begin' | 'end') =>
    `[AssistantSourceDeliveryProof:selected-layout-${context.contextDigest.slice(0, 24)}:${end}]`
  return [mark('begin'), JSON.stringify(context), mark('end')].join('\n')
}
