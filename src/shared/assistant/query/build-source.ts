/*
 * Turns a canvas draft and its runtime scene into one frozen source of nodes, groups and edges
 * that can be queried. The reference lookup and the id filter are made first, because the entry
 * builders share them: objects are named by reference, and titles and text pass through the
 * filter. The finished entries are digested into the binding, and the binding into the snapshot
 * digest, so these steps cannot change places. Private ids are kept beside the descriptors, not
 * inside them. The node facts and their digest are exported so that a later read can recognise the
 * same node.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { resolveNodeDisplayName } from '#shared/canvas/nodes/display-names.ts'
import { isGenerationNode, nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import type { RuntimeEdge, RuntimeGroup, RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { tableAsText } from '#shared/canvas/table/table-text.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { NODE_POLICY } from '../capabilities/policy.ts'
import type { PrivateReference, QueryObjectKind, QueryScope } from '../formats/main-canvas.ts'
import type { CanvasRevision } from '../formats/creation-context.ts'
import { canvasNodeAliases, statusLabelOf } from '../nodes/node-outline.ts'
import { freezeQueryJson, limitFailure, queryDigest } from './query-data.ts'
import { MAX_CONTENT_SIGNAL } from './query-request.ts'
import { querySnapshotDigest, sourceFactsDigest, SOURCE_SCHEMA } from './query-source.ts'
import { createIdFilter, settledSafeText, type HideIds } from './safe-text.ts'
import type { QueryEdgeEntry, QueryGroupEntry, QueryNodeEntry, QuerySource } from './types.ts'

/** Receipts and plans keep titles of up to 160 UTF-16 units. */
export const MAX_QUERY_TITLE = 80
/** Only the beginning of a long text can reach its signal. */
const READ_LENGTH = 4000

/** What a page answers about one node beyond its descriptor. */
export interface NodeFacts {
  readonly id: string
  readonly definitionId: string
  readonly status: string
  readonly frame: unknown
  readonly content: unknown
}

/**
 * Picks the facts that make up a node's identity for a capture. A new frame, status or content
 * gives a new digest; a change to another field of the runtime node does not.
 */
export const nodeFactsOf = ({ content, definitionId, frame, id, status }: RuntimeNode): NodeFacts =>
  freezeQueryJson({ id, definitionId, status, frame, content })

/** Runtime nodes never change, so each is read once. */
const factsDigests = new WeakMap<object, string>()

/** By this a later read tells that it sees the node that was found. */
export const nodeFactsDigest = (facts: NodeFacts): string => queryDigest('canvas-query-node-facts-v1', facts)

/**
 * The digest is remembered by object identity, so a node replaced by a new object is digested
 * again.
 */
function digestOfNode(node: RuntimeNode): string {
  const known = factsDigests.get(node) ?? nodeFactsDigest(nodeFactsOf(node))
  // A node that is not frozen could still change and leave an outdated digest behind, so it is
  // digested anew each time.
  if (Object.isFrozen(node)) factsDigests.set(node, known)
  return known
}

/**
 * Picks the text that stands for a node in its content signal. A generation node falls back to its
 * prompt only when its output is null or undefined, while a document falls back to its text on an
 * empty preview as well.
 */
function contentOf(node: CanvasDraftNode): string {
  if (isGenerationNode(node)) return node.data.artifactOutput ?? node.data.prompt
  switch (node.type) {
    case NODE_TYPES.text:
      return node.data.text
    case NODE_TYPES.document:
      return node.data.preview || node.data.text
    case NODE_TYPES.table:
      return tableAsText(node.data)
    case NODE_TYPES.material:
      return node.data.fileName
    default:
      return ''
  }
}

/**
 * Draft and scene must describe the same canvas: a scene node missing from the draft, or an object
 * or port without a reference, ends the whole build.
 */
export interface QuerySourceInput {
  readonly draft: CanvasDraft
  readonly scene: SceneSnapshot
  /** One for every object and port, as the main process minted them. */
  readonly references: readonly (PrivateReference & { readonly ref: string })[]
  readonly scope: QueryScope
  readonly canvasRevision: CanvasRevision
  readonly catalogRevision: string
  readonly descriptorDigest: string
  /**
   * Goes into the binding as checkedAt, so the same canvas read at another time has another
   * snapshot digest. The expiry stays outside the binding.
   */
  readonly readAt: number
  readonly expiresAt: number
}

type RefOf = (kind: QueryObjectKind, privateId: string) => string

/**
 * Entries follow the order of the scene. The draft supplies type, name and data, and the scene
 * supplies edges, groups and selection.
 */
function nodeEntries({ draft, scene }: QuerySourceInput, refOf: RefOf, hideIds: HideIds): readonly QueryNodeEntry[] {
  const drafted = new Map(draft.nodes.map((node) => [node.id, node]))
  const aliases = canvasNodeAliases(draft.nodes)
  const [incoming, outgoing, groupRefs] = [
    new Map<string, number>(),
    new Map<string, number>(),
    new Map<string, string[]>(),
  ]
  const count = (counts: Map<string, number>, id: string) => counts.set(id, (counts.get(id) ?? 0) + 1)
  // Each edge counts once at both ends: A to B and A to C give A two outgoing, and B and C one
  // incoming each. A source that is a group is counted too, but no node entry reads that number.
  for (const { fromNodeId, toNodeId } of scene.edgesById.values()) {
    count(outgoing, fromNodeId)
    count(incoming, toNodeId)
  }
  for (const { id, memberIds } of scene.groupsById.values()) {
    // A node listed by several groups collects a reference to each, in the scene's group order.
    for (const member of memberIds) groupRefs.set(member, [...(groupRefs.get(member) ?? []), refOf('group', id)])
  }
  return [...scene.nodesById.values()].map((runtime): QueryNodeEntry => {
    const { id } = runtime
    const node = drafted.get(id) ?? limitFailure()
    const name = resolveNodeDisplayName({ definitionId: node.type, content: node.data })
    // A display name that equals the default tells nodes of one type apart poorly, so the alias is
    // used in its place.
    const ownName = name && name.displayName !== name.defaultName ? name.displayName : aliases.get(id)
    // The policy lookup below needs a kind, so a type without one is treated as material.
    const kind = nodeKindOfType(node.type) ?? 'material'
    const isLocked = node.data.locked === true
    // Long content is cut before it is made safe, which bounds that work for each node. A locked
    // node lists no writable fields, whatever its kind allows.
    return {
      privateId: id,
      descriptor: {
        nodeRef: refOf('node', id),
        kind,
        title: settledSafeText(ownName, MAX_QUERY_TITLE, hideIds),
        status: settledSafeText(statusLabelOf(node), MAX_QUERY_TITLE, hideIds),
        nodeDigest: digestOfNode(runtime),
        contentSignal: settledSafeText(contentOf(node).slice(0, READ_LENGTH), MAX_CONTENT_SIGNAL, hideIds),
        groupRefs: groupRefs.get(id) ?? [],
        editableSummary: { locked: isLocked, fields: isLocked ? [] : NODE_POLICY[kind].writableFields },
        relationSummary: { incoming: incoming.get(id) ?? 0, outgoing: outgoing.get(id) ?? 0 },
        presentation: { selected: scene.selection.nodeIds.has(id) },
        availability: { available: !('sourceMissing' in node.data && node.data.sourceMissing) },
      },
    }
  })
}

/**
 * The lock is passed in because it is read from the draft, not from the scene. It is part of the
 * digest, so locking a group changes its digest.
 */
function groupEntry(group: RuntimeGroup, locked: boolean, refOf: RefOf, hideIds: HideIds): QueryGroupEntry {
  const { category = null, collapsed, id, memberIds, title } = group
  // The stacking place is taken out of the facts, so moving a group forward or back leaves its
  // digest as it was.
  const { zIndex: _place, ...facts } = group
  return {
    privateId: id,
    descriptor: {
      groupRef: refOf('group', id),
      title: settledSafeText(title, MAX_QUERY_TITLE, hideIds),
      category,
      locked,
      collapsed,
      memberCount: memberIds.length,
      groupDigest: queryDigest('canvas-query-group-facts-v1', { ...facts, locked }),
    },
    memberRefs: memberIds.map((memberId) => refOf('node', memberId)),
  }
}

/**
 * An edge may start at a node or a group, and exactly one of the two source references is set. The
 * target is looked up as a node only.
 */
function edgeEntry(edge: RuntimeEdge, { nodesById }: SceneSnapshot, refOf: RefOf): QueryEdgeEntry {
  const { fromNodeId, fromPortId, id, toNodeId, toPortId } = edge
  const isFromNode = nodesById.has(fromNodeId)
  // The separator keeps the two ids apart: without it, "a" with "bc" and "ab" with "c" would give
  // the same key. The port references in the input must be listed under this same joined form.
  const [sourcePortId, targetPortId] = [`${fromNodeId}\0${fromPortId}`, `${toNodeId}\0${toPortId}`]
  return {
    privateId: id,
    descriptor: {
      edgeRef: refOf('edge', id),
      sourceNodeRef: isFromNode ? refOf('node', fromNodeId) : null,
      sourceGroupRef: isFromNode ? null : refOf('group', fromNodeId),
      targetNodeRef: refOf('node', toNodeId),
      sourcePort: refOf('port', sourcePortId),
      targetPort: refOf('port', targetPortId),
      relationshipState: 'connected',
      edgeDigest: queryDigest('canvas-query-edge-facts-v1', edge),
    },
    sourcePortId,
    targetPortId,
  }
}

/** Everything on a canvas as the assistant may read it: under references, in one line of text for each node. */
export function buildQuerySource(input: QuerySourceInput): QuerySource {
  const { draft, expiresAt, readAt, scene } = input
  // The kind is part of the key, so one id may serve objects of different kinds. If a kind and id
  // occur twice, the later reference wins.
  const refs = new Map(input.references.map(({ kind, privateId, ref }) => [`${kind}:${privateId}`, ref]))
  // A missing reference fails here, so a private id cannot slip into a descriptor in its place.
  const refOf: RefOf = (kind, privateId) => refs.get(`${kind}:${privateId}`) ?? limitFailure()
  // Ids of nodes, groups and edges go into the filter. Port ids are left out; they are the joined
  // form built in edgeEntry.
  const objectIds = input.references.flatMap(({ kind, privateId }) => (kind === 'port' ? [] : [privateId]))
  const hideIds = createIdFilter(objectIds)
  const lockedGroups = new Set(draft.groups.flatMap(({ id, locked }) => (locked ? [id] : [])))
  const facts = freezeQueryJson({
    nodes: nodeEntries(input, refOf, hideIds),
    groups: [...scene.groupsById.values()].map((group) =>
      groupEntry(group, lockedGroups.has(group.id), refOf, hideIds),
    ),
    edges: [...scene.edgesById.values()].map((edge) => edgeEntry(edge, scene, refOf)),
  })
  // Needs the finished facts, because their digest is one of its fields.
  const binding = freezeQueryJson({
    scope: input.scope,
    canvasRevision: input.canvasRevision,
    catalogRevision: input.catalogRevision,
    descriptorDigest: input.descriptorDigest,
    sourceDigest: sourceFactsDigest(facts),
    checkedAt: readAt,
  })
  const snapshotDigest = querySnapshotDigest(binding)
  // This freeze covers the outer object only; the facts and the binding went through
  // freezeQueryJson before.
  return Object.freeze({ schema: SOURCE_SCHEMA, binding, readAt, expiresAt, snapshotDigest, ...facts })
}
