/*
 * Plans connecting, grouping and deleting on a canvas without carrying any of it out. The resolved
 * targets and the tool's arguments become one operation, which the mutation facade tries against
 * the draft. The outcome is a finished plan with preview and bindings, an observation when the
 * canvas is already as requested, or a coded error. Titles and references for later calls are
 * taken from the draft as it stands after the change.
 */
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { description, effectsFor, type GraphOperation, operationFor } from '#shared/assistant/plans/graph-arguments.ts'
import type {
  GraphObjectBinding,
  GraphObjectKind,
  GraphRowEvidence,
  GraphTarget,
  ResolvedGraphTarget,
} from '#shared/assistant/plans/graph-objects.ts'
import {
  allocatedGroupId,
  GRAPH_ID_PREFIX,
  graphIdentity,
  type MainGraphPlan,
  SCHEMA,
} from '#shared/assistant/plans/graph-plan.ts'
import { graphObjectFactsDigest, graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import { objectsOf } from '#shared/assistant/plans/mutation-undo.ts'
import { DIGEST_PORTS, keyOf, planIds } from '#shared/assistant/plans/plan-checks.ts'
import type { CanvasObject, MutationChange } from '#shared/assistant/plans/types.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asText, isOneOf, unique } from '#shared/kit/values.ts'
import {
  createGraphObservation,
  type GraphObservation,
} from '#main/assistant/records/observations/graph-observation.ts'
import { observeKnownGraphNodes } from '../reading/known-nodes.ts'
import { boundCanvas, finishPlan, plannedBindings, plannedChange, type PlanningInput } from './planning.ts'

/**
 * The row evidence is null unless the call connects from a single table row.
 */
export interface ResolvedGraph {
  readonly targets: readonly ResolvedGraphTarget[]
  readonly rowEvidence: GraphRowEvidence | null
}

const MAX_TITLE_LENGTH = 160

/** How the model and the user read an object. `fact` is its saved record, for what the canvas did not show yet. */
export function objectTitle(
  { nodes, groups }: QuerySource,
  kind: GraphObjectKind,
  id: string,
  fact: CanvasObject,
): string {
  // Looks up the title that the captured canvas shows; an object made by the change itself is not
  // found there.
  const shown = (objectId: string) =>
    [...nodes, ...groups].find(({ privateId }) => privateId === objectId)?.descriptor.title
  if (kind === 'edge' && 'target' in fact) {
    // A connection is named by its two ends, for example "A → B". An end that the capture does not
    // show gets a general word, and the joined text is cut to the maximum length.
    const ends = [fact.source, fact.target].map((end) => shown(end) ?? '画布对象')
    return ends.join(' → ').slice(0, MAX_TITLE_LENGTH)
  }
  const own = 'title' in fact ? asText(fact.title) : ''
  // The shown title wins and is used uncut. Only the saved title is shortened, and the fallback
  // word serves an object that has neither.
  return shown(id) ?? (own || '分组').slice(0, MAX_TITLE_LENGTH)
}

/** The objects that a change leaves with a name for later calls: those that it was asked about, and those it made. */
export function resultBindings(
  { scope }: ToolSource,
  querySource: QuerySource,
  draft: CanvasDraft,
  targets: readonly GraphTarget[],
  changes: readonly MutationChange[],
): readonly GraphObjectBinding[] {
  // A change without a digest of the earlier state is one that created its object.
  const made = changes.filter(({ beforeDigest }) => beforeDigest === null)
  // Keying by kind and id lists an object once even if it is both target and change. Connecting
  // nodes A and B through a new edge E gives three entries: A, B and E.
  const named = new Map([...targets, ...made].map(({ kind, id }) => [keyOf({ kind, id }), { kind, id }]))
  return [...named.values()].flatMap(({ kind, id }) => {
    const fact = objectsOf(draft, kind).find((object) => object.id === id)
    // An object that the change removed is missing from the draft and gets no binding, so no later
    // call is handed a reference to it.
    if (!fact) return []
    const ref = graphObjectRef(digest, scope, kind, id)
    const title = objectTitle(querySource, kind, id, fact)
    return [{ kind, id, ref, title, factsDigest: graphObjectFactsDigest(digest, kind, fact) }]
  })
}

const OUTCOMES = { Created: '新增', Updated: '调整', Removed: '移除' }
const UNITS = { nodes: '个节点', groups: '个分组', edges: '条连接' }

/** What the user reads before such a change. */
function previewOf(targets: readonly GraphTarget[], changes: readonly MutationChange[]): string {
  const effects = effectsFor(changes)
  const counted = Object.entries(UNITS).flatMap(([objects, unit]) =>
    Object.entries(OUTCOMES).flatMap(([outcome, verb]) => {
      // The key is put together from both tables, as in "nodes" and "Removed". Two nodes and three
      // edges removed give "移除 2 个节点，移除 3 条连接"; zero counts are left out.
      const count = effects[`${objects}${outcome}` as keyof typeof effects]
      return count > 0 ? [`${verb} ${count} ${unit}`] : []
    }),
  )
  return `${targets.map(({ title }) => `「${title}」`).join('、')}\n${counted.join('，')}。`
}

/** What was to be connected or grouped is so. */
function isInPlace(reason: string, operation: GraphOperation, { edges }: CanvasDraft): boolean {
  // For a deletion, "no-change" stays an error, since nothing was there to be confirmed as done.
  if (reason === 'no-change') return isOneOf(operation.type, ['connect', 'group'])
  // A replacement is excluded: even if the wanted edge exists, the one to be replaced would still
  // be in place.
  if (reason !== 'duplicate' || operation.type !== 'connect' || operation.replaceEdgeId !== undefined) return false
  const { sourceNodeId, targetNodeId } = operation
  // The draft itself must hold an edge in the same direction; one from target to source does not
  // count.
  return edges.some(({ source, target }) => source === sourceNodeId && target === targetNodeId)
}

/** Plans a change of the canvas's structure, or notes that it is so already. */
export function createMainGraphPlan(
  input: PlanningInput & {
    readonly resolved: ResolvedGraph
    readonly configurationFacts: MediaCatalogFacts | null
  },
): MainGraphPlan | GraphObservation {
  const { source, capture, resolved, draft, configurationFacts } = input
  const { arguments: args, sourceDigest, toolName } = source
  const { rowEvidence } = resolved
  const targets = observeKnownGraphNodes(source, capture, resolved.targets)
  // The id for a possible new group derives from the source digest instead of chance, so planning
  // the same call again arrives at the same group.
  const groupId = allocatedGroupId(DIGEST_PORTS, sourceDigest)
  const operation = operationFor(toolName, args, targets, groupId, rowEvidence?.rowId)
  const { binding, canvas } = boundCanvas(input, 'MAIN_GRAPH_CAPTURE_CHANGED', configurationFacts)
  const planned = mutationFacade.planCanvasV3AssistantSavedGraphMutationV2({
    ...canvas,
    targetKeys: targets.map(keyOf),
    operation: { ...operation },
  })
  // This has to come before the general rejection below, which would report a state already
  // reached as a failure. No changes are passed on, so only the targets receive bindings.
  if (planned.status === 'rejected' && isInPlace(planned.reason, operation, draft)) {
    return createGraphObservation({
      source,
      targets,
      rowEvidence,
      operation,
      observedAt: capture.source.readAt,
      captureDigest: digest('assistant-main-graph-capture-v1', capture.source),
      resultBindings: resultBindings(source, capture.source, draft, targets, []),
    })
  }
  if (planned.status === 'rejected') {
    // The planner's reason becomes part of the code: "no-change" turns into MAIN_GRAPH_NO_CHANGE.
    throw codedError(`MAIN_GRAPH_${planned.reason.toUpperCase().replaceAll('-', '_')}`)
  }

  const { afterDraft, changes } = planned
  // Nodes are gathered from both lists, since a change may touch nodes that were not targets.
  // Those no longer in the resulting draft are filtered out of nodeIds below, so deleted nodes
  // appear in the changes but not there.
  const concerned = [...targets, ...changes].flatMap(({ kind, id }) => (kind === 'node' ? [id] : []))
  return finishPlan<MainGraphPlan>({
    schema: SCHEMA,
    source,
    binding,
    nodeIds: unique(concerned).filter((id) => afterDraft.nodes.some((node) => node.id === id)),
    bindings: plannedBindings(planned),
    configurationFacts,
    operation,
    ...plannedChange(planned),
    ...planIds(GRAPH_ID_PREFIX, graphIdentity(DIGEST_PORTS, sourceDigest)),
    safeProjection: { summary: description(toolName, args) },
    preview: previewOf(targets, changes),
    resultBindings: resultBindings(source, capture.source, afterDraft, targets, changes),
  })
}
