/*
 * Reads the canvas summary that a run starts with and derives two contexts from it: the selection,
 * for moving and arranging, and the creation context, for new nodes. Each is checked against the
 * summary, and the selection's digest is computed anew. The visibility reader turns failures into
 * missing abilities, whereas the binding functions throw a coded error and also compare the
 * contexts with the run's scope. Sorting before hashing makes the selection's digest independent
 * of the order in which the summary lists things.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import {
  cleanAssistantProviderCanvasCreationContextRecordV1,
  REVISIONS,
  SELECTED_LAYOUT_CONTEXT_SCHEMA,
  type CanvasRevision,
  type CreationContext,
} from '#shared/assistant/formats/creation-context.ts'
import { CANVAS_SCOPE_BINDING_SCHEMA, canvasScopeBindingDigest } from '#shared/assistant/formats/provider-canvas.ts'
import {
  SAFE_CANVAS_SUMMARY_SCHEMA,
  type SafeCanvasSummary,
  type SummaryEdge,
  type SummaryNode,
} from '#shared/assistant/formats/safe-canvas-summary.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import {
  boolean,
  exactRecord,
  finiteNumber,
  hex64,
  list,
  literal,
  nullable,
  orNull,
  safeInteger,
  text,
  type Fail,
} from '#shared/kit/records.ts'
import { runScope, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { compareTexts, pickMembers } from '#shared/kit/values.ts'

// What a run knows of the canvas at its start: what was selected, and where a new node would go. The page took both
// digests over its lists in the same orders.

const CONTRACT_INVALID = 'ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID'
const MAX_SELECTED = 6
/**
 * Applies separately to the selected edges, the selected groups and the visible edges.
 */
const MAX_OTHERS = 32

/**
 * Gives failures of this contract one code to be recognised by. The options are left out when
 * there is no cause, so the error does not claim one.
 */
export function failCanvasContract(message: string, cause?: unknown): never {
  throw codedError(CONTRACT_INVALID, message, cause === undefined ? undefined : { cause })
}

const fail: Fail = (reason) => failCanvasContract(`safe Canvas context is invalid (${reason})`)

/**
 * Everything here except `viewport` and the digest itself is covered by `contextDigest`.
 */
export interface SelectedCanvasContext {
  readonly schema: typeof SELECTED_LAYOUT_CONTEXT_SCHEMA
  readonly scopeDigest: string
  readonly interactionKind: string
  readonly revisions: CanvasRevision
  readonly selectedNodeRefs: readonly string[]
  readonly selectedEdgeRefs: readonly string[]
  readonly selectedGroupRefs: readonly string[]
  /** One for each selected node, in the same order. */
  readonly nodes: readonly SummaryNode[]
  readonly visibleEdges: readonly SummaryEdge[]
  readonly viewport: NonNullable<SafeCanvasSummary['viewport']>
  readonly contextDigest: string
}

const identifier = (value: unknown) => text(value, { maxCodePoints: 128 }, fail)
const number = (value: unknown) => finiteNumber(value, {}, fail)
/**
 * The minimum is the smallest positive double, so 0 and negative sizes are refused while 0.5
 * passes. The viewport's scale follows the same rule.
 */
const length = (value: unknown) => finiteNumber(value, { min: Number.MIN_VALUE }, fail)

function cleanNode(value: unknown): SummaryNode {
  const node = exactRecord(value, ['nodeRef', 'type', 'x', 'y', 'width', 'height', 'locked'], fail)
  return {
    nodeRef: identifier(node.nodeRef),
    type: identifier(node.type),
    x: number(node.x),
    y: number(node.y),
    width: length(node.width),
    height: length(node.height),
    locked: boolean(node.locked, fail),
  }
}

function cleanEdge(value: unknown): SummaryEdge {
  const edge = exactRecord(value, ['id', 'source', 'target', 'type', 'sourceHandle', 'targetHandle'], fail)
  // An empty handle is kept as it is and stays distinct from null; only other values are checked
  // as identifiers.
  const handle = (given: unknown) => nullable(given, (present) => (present === '' ? '' : identifier(present)))
  return {
    id: identifier(edge.id),
    source: identifier(edge.source),
    target: identifier(edge.target),
    type: identifier(edge.type),
    sourceHandle: handle(edge.sourceHandle),
    targetHandle: handle(edge.targetHandle),
  }
}

function cleanRefs(value: unknown, count: unknown, min: number, max: number): readonly string[] {
  const refs = list(value, { min, max, distinct: true }, (ref) => text(ref, {}, fail), fail)
  // The summary states the count separately, and the two must agree: three references with a count
  // of 4 are refused.
  literal(count, refs.length, fail)
  // Sorted, so that the digest and the comparison with the nodes do not depend on the order of
  // selection.
  return refs.toSorted((a, b) => compareTexts(a, b))
}

function cleanViewport(value: unknown): SelectedCanvasContext['viewport'] {
  const viewport = exactRecord(value, ['x', 'y', 'scale'], fail)
  return { x: number(viewport.x), y: number(viewport.y), scale: length(viewport.scale) }
}

function cleanSummary(value: unknown): SafeCanvasSummary {
  let summary
  try {
    summary = cleanAssistantSafeCanvasSummaryV1(value)
  } catch (cause) {
    // Keeps the cleaner's own error as the cause, while callers see just the contract's code.
    return failCanvasContract('safe Canvas summary is invalid', cause)
  }
  literal(summary.schema, SAFE_CANVAS_SUMMARY_SCHEMA, fail)
  return summary
}

function selectedContextOf(summary: SafeCanvasSummary): SelectedCanvasContext {
  // The minimum of 1 is what refuses a summary without a selected node. Edges and groups further
  // down may be empty.
  const selectedNodeRefs = cleanRefs(summary.selectedNodeRefs, summary.selectedNodeCount, 1, MAX_SELECTED)
  const nodes = list(summary.nodes, { min: 1, max: MAX_SELECTED }, cleanNode, fail).toSorted((a, b) =>
    compareTexts(a.nodeRef, b.nodeRef),
  )
  // Both lists are sorted by the same comparison, so going through them by index is enough:
  // references [a, b] with nodes [a, c] fail at the second place. As the references are distinct,
  // a node listed twice cannot match either.
  const areSelected =
    nodes.length === selectedNodeRefs.length && nodes.every(({ nodeRef }, index) => nodeRef === selectedNodeRefs[index])
  if (!areSelected) fail('nodes are not the selected ones')
  // The canonical text of an edge serves as its sort key, so edges that share an id still have a
  // fixed order.
  const visibleEdges = list(summary.visibleEdges, { max: MAX_OTHERS }, cleanEdge, fail)
    .map((edge) => ({ edge, order: canonicalJson(edge) }))
    .toSorted((a, b) => compareTexts(a.order, b.order))
    .map(({ edge }) => edge)
  // Catches two edges with one id even when their other fields differ: three edges with ids e1,
  // e2, e1 leave a set of 2.
  if (new Set(visibleEdges.map(({ id }) => id)).size < visibleEdges.length) fail('repeated edge')
  const revision = (key: keyof CanvasRevision) => safeInteger(summary[key], { min: 0 }, fail)
  // Exactly what the digest covers. Adding, removing or renaming a field here changes the digest,
  // and summaries hashed the former way would then be refused.
  const context = {
    schema: SELECTED_LAYOUT_CONTEXT_SCHEMA,
    scopeDigest: hex64(summary.scopeDigest, fail),
    interactionKind: text(summary.interactionKind, { maxCodePoints: 64 }, fail),
    revisions: {
      contentRevision: revision('contentRevision'),
      geometryRevision: revision('geometryRevision'),
      sceneRevision: revision('sceneRevision'),
      selectionRevision: revision('selectionRevision'),
    },
    selectedNodeRefs,
    selectedEdgeRefs: cleanRefs(summary.selectedEdgeRefs, summary.selectedEdgeCount, 0, MAX_OTHERS),
    selectedGroupRefs: cleanRefs(summary.selectedGroupRefs, summary.selectedGroupCount, 0, MAX_OTHERS),
    nodes,
    visibleEdges,
  } as const
  // Kept out of the hashed context, so panning or zooming alone does not change the digest.
  const viewport = cleanViewport(summary.viewport)
  // The digest is recomputed and must equal the summary's, so contents altered after hashing are
  // refused.
  const contextDigest = literal(summary.contextDigest, digest(SELECTED_LAYOUT_CONTEXT_SCHEMA, context), fail)
  return deepFreeze({ ...context, viewport, contextDigest })
}

function creationContextOf(summary: SafeCanvasSummary): CreationContext {
  const context = cleanAssistantProviderCanvasCreationContextRecordV1(summary.creationContext)
  // Called only for its check; the creation context does not carry the result.
  cleanViewport(summary.viewport)
  // The creation context repeats these values, and a copy that differs from the summary around it
  // is refused.
  for (const key of ['scopeDigest', 'interactionKind', ...REVISIONS] as const) literal(context[key], summary[key], fail)
  return context
}

/** The selection of a summary. One without a selected node is refused. */
export const cleanAssistantProviderCanvasContextV2 = (value: unknown): SelectedCanvasContext =>
  selectedContextOf(cleanSummary(value))

/** Where a summary would have a new node go. */
export const cleanAssistantProviderCanvasCreationContextV1 = (value: unknown): CreationContext =>
  creationContextOf(cleanSummary(value))

/**
 * The flags say what may be offered. The digests are null where the matching context could not be
 * read, even if the other one could.
 */
export interface CanvasCapabilityVisibility {
  readonly createNode: boolean
  readonly moveSelected: boolean
  readonly arrangeSelected: boolean
  readonly selectedNodeCount: number
  readonly scopeDigest: string | null
  readonly contextDigest: string | null
  readonly creationContextDigest: string | null
}

const UNAVAILABLE: CanvasCapabilityVisibility = Object.freeze({
  createNode: false,
  moveSelected: false,
  arrangeSelected: false,
  selectedNodeCount: 0,
  scopeDigest: null,
  contextDigest: null,
  creationContextDigest: null,
})

/** Which changes a summary allows. It never fails: whatever cannot be read allows nothing. */
export function readAssistantProviderCanvasCapabilityVisibilityV1(value: unknown): CanvasCapabilityVisibility {
  // Each part is tried by itself. With nothing selected `selection` is null, yet `createNode` can
  // still be true through `creation`.
  const summary = orNull(() => cleanSummary(value))
  const selection = summary && orNull(() => selectedContextOf(summary))
  const creation = summary && orNull(() => creationContextOf(summary))
  const scopeDigest = selection?.scopeDigest ?? creation?.scopeDigest ?? null
  // Without a scope from either part, or with two that differ, nothing is allowed, not even what
  // one part alone would permit.
  if (scopeDigest === null || (creation && creation.scopeDigest !== scopeDigest)) return UNAVAILABLE
  const selectedNodeCount = selection?.selectedNodeRefs.length ?? 0
  // A single locked node, or any selected edge or group, rules out both moving and arranging. An
  // unreadable selection gives false through the first comparison.
  const isUsable =
    selection?.interactionKind === 'idle' &&
    selection.selectedEdgeRefs.length === 0 &&
    selection.selectedGroupRefs.length === 0 &&
    selection.nodes.every(({ locked }) => !locked)
  // Moving and arranging exclude each other: one usable node allows the move, three allow the
  // arrangement. Creating depends only on its own context being idle, so a locked selection does
  // not prevent it.
  return Object.freeze({
    createNode: creation?.interactionKind === 'idle',
    moveSelected: isUsable && selectedNodeCount === 1,
    arrangeSelected: isUsable && selectedNodeCount > 1,
    selectedNodeCount,
    scopeDigest,
    contextDigest: selection?.contextDigest ?? null,
    creationContextDigest: creation?.contextDigest ?? null,
  })
}

export interface CanvasBindingInput {
  readonly scope: RunScope
  readonly safeCanvasSummary: unknown
}

/**
 * `creationContextDigest` is present only if the summary had a creation context; the key is
 * otherwise absent, not undefined.
 */
export interface CanvasScopeBinding extends CanvasRevision {
  readonly schema: string
  readonly canvasScopeDigest: string
  readonly workflowScopeKey: string
  readonly interactionKind: string
  readonly targetNodeIds: readonly string[]
  readonly targetGeometryDigest: string
  readonly selectionDigest: string
  readonly contextDigest: string
  readonly creationContextDigest?: string
}

/**
 * Brings a bad scope and a bad summary under the same error code, with the scope checked first.
 */
function readBindingInput(input: unknown) {
  const given = exactRecord(input, ['scope', 'safeCanvasSummary'], fail)
  let scope
  try {
    scope = runScope(given.scope)
  } catch (cause) {
    return failCanvasContract('run scope is invalid', cause)
  }
  return { scope, summary: cleanSummary(given.safeCanvasSummary) }
}

/**
 * Compares the workflow's key as well as the digest, since the creation context carries both.
 */
function assertOfScope(context: CreationContext, scope: RunScope): void {
  const isOfScope =
    context.scopeDigest === canvasScopeBindingDigest(scope) && context.workflowScopeKey === scope.workflowScopeKey
  if (!isOfScope) failCanvasContract('Canvas creation context belongs to another canvas')
}

/** Ties a move or an arrangement to the canvas of its run and to what was selected there. */
export function createAssistantProviderCanvasScopeBindingV1(input: CanvasBindingInput): CanvasScopeBinding {
  const { scope, summary } = readBindingInput(input)
  const context = selectedContextOf(summary)
  // The digest in the summary only shows that it agrees with itself. This comparison is what ties
  // it to the run's own canvas.
  if (context.scopeDigest !== canvasScopeBindingDigest(scope)) {
    failCanvasContract('Canvas selection belongs to another canvas')
  }
  // An absent creation context is fine, but one that is present and invalid fails the whole
  // binding, although a move does not use it.
  const creation = summary.creationContext === undefined ? undefined : creationContextOf(summary)
  if (creation) assertOfScope(creation, scope)
  const { selectedNodeRefs: targetNodeIds, nodes, revisions } = context
  // The two target digests differ in what they notice. Moving a selected node changes the geometry
  // digest, which covers position, size, type and lock, but not the selection digest, which covers
  // references only.
  return deepFreeze({
    schema: CANVAS_SCOPE_BINDING_SCHEMA,
    canvasScopeDigest: context.scopeDigest,
    workflowScopeKey: scope.workflowScopeKey,
    ...pickMembers(revisions, REVISIONS),
    interactionKind: context.interactionKind,
    targetNodeIds,
    targetGeometryDigest: digest('assistant-provider-canvas-target-geometry-v1', nodes),
    selectionDigest: digest('assistant-provider-canvas-selection-v1', {
      nodeRefs: targetNodeIds,
      edgeRefs: context.selectedEdgeRefs,
      groupRefs: context.selectedGroupRefs,
    }),
    contextDigest: context.contextDigest,
    ...(creation && { creationContextDigest: creation.contextDigest }),
  })
}

/** Ties a creation to the canvas of its run. Whether the canvas is idle is for the caller to ask. */
export function createAssistantProviderCanvasCreationBindingV1(input: CanvasBindingInput): CreationContext {
  const { scope, summary } = readBindingInput(input)
  // The selection is not read here, so a summary without a selected node can still be bound.
  const context = creationContextOf(summary)
  assertOfScope(context, scope)
  return context
}
