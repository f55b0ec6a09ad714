/*
 * Reads a stored draft into an immutable scene, replacing malformed values by defaults and
 * skipping records without a usable identity. Nodes are read first, because groups look up their
 * members and may derive their frame from them. Two weak caches avoid repeated work: one keeps the
 * runtime node of a frozen record, the other the whole scene of a frozen node list. Both depend on
 * frozen input, since a record that can still change would make a cached result stale.
 */
import {
  asList,
  asRecord,
  asText,
  clamp,
  finiteOr,
  isOneOf,
  trimmedText,
  unique,
  withoutAbsent,
} from '#shared/kit/values.ts'
import { connectionId, LINK_TYPE, PERSISTED_NODE_KINDS } from '../../constants.ts'
import { normalizeGroupSurfaceColorId } from '../../group-palette.ts'
import { isSize, unionFrames } from '../../layout/frames.ts'
import type { NodeLookup } from '../../layout/node-frames.ts'
import { isMediaKind, nodeKindOfType } from '../../nodes/node-types.ts'
import { defaultNodeFrames, normalizeDraftPosition, SIZE_POLICIES } from '../../nodes/size-policies.ts'
import { tableFrameSize } from '../../table/metrics.ts'
import type { CanvasDraft, Frame, Size } from '../../types.ts'
import { canonicalDefinitionId } from '../definitions/builtin-definitions.ts'
import { canonicalPortId } from '../definitions/edge-endpoint.ts'
import { freezeDeep, isFrozenCopy, isPlainRecord } from '../freeze.ts'
import { FrozenMap } from '../frozen-map.ts'
import { createSceneSnapshot, freezeRuntimeNode, IDLE_INTERACTION, SCENE_SCHEMA_VERSION } from '../snapshot.ts'
import type { RuntimeEdge, RuntimeGroup, RuntimeNode, SceneEditor, SceneSnapshot, SceneViewport } from '../types.ts'

// These read leniently: a scene can be built from a draft that was never normalised.

const NO_SIZE: Size = { width: 0, height: 0 }
const NO_RESOURCES = freezeDeep([])

/**
 * A node of unknown type still gets a visible frame if its data names a media kind; otherwise it
 * has no extent.
 */
function defaultSizeOfUnknownType(contentKind: unknown): Size {
  if (!isMediaKind(contentKind)) return NO_SIZE
  return contentKind === 'audio' ? defaultNodeFrames.audio : defaultNodeFrames.media
}

export function frameFromDraftNode(draftNode: unknown): Frame {
  const node = asRecord(draftNode)
  const [style, data] = [asRecord(node.style), asRecord(node.data)]
  const position = normalizeDraftPosition(node.position)
  const kind = nodeKindOfType(node.type)
  // A table is measured from its data, so a stored size is ignored.
  if (kind === 'table') return { ...position, ...tableFrameSize(data) }
  const policy = kind && SIZE_POLICIES[kind]
  const fallback = policy?.default ?? defaultSizeOfUnknownType(data.kind)
  // The style comes before the preview size, and the default is last. `||` also lets a stored 0
  // give way: a width of -1 with a preview of 200 gives 200, and a preview height of 0 gives the
  // default.
  const width = [style.width, data.previewWidth].find(isSize) || fallback.width
  const height = [style.height, data.previewHeight].find(isSize) || fallback.height
  // Text has a fixed width, and its height is held within the policy, so 900 becomes 520. Kinds
  // without limits run from 0 to infinity.
  return {
    ...position,
    width: kind === 'text' ? fallback.width : width,
    height: clamp(height, policy?.minimum?.height ?? 0, policy?.maximum?.height ?? Infinity),
  }
}

export function runtimeNodeFromDraft(draftNode: unknown, index: number): RuntimeNode | null {
  const { id, type, data } = asRecord(draftNode)
  // Without an id or a type the record cannot be keyed or written back. An unknown type is no
  // reason to refuse: such a node is kept with the status `unknown`.
  if (typeof id !== 'string' || typeof type !== 'string' || !id || !type) return null
  return {
    id,
    definitionId: type,
    definitionVersion: 1,
    frame: frameFromDraftNode(draftNode),
    zIndex: index,
    content: freezeDeep(isPlainRecord(data) ? data : {}),
    resourceRefs: NO_RESOURCES,
    persistenceRef: {
      canonicalDefinitionId: canonicalDefinitionId(type),
      canonicalDefinitionVersion: 1,
      draftId: id,
      draftType: type,
      sourceIndex: index,
    },
    status: isOneOf(type, PERSISTED_NODE_KINDS) ? 'normal' : 'unknown',
  }
}

export function runtimeEdgeFromDraft(draftEdge: unknown): RuntimeEdge | null {
  const { id, source, sourceHandle, target, targetHandle } = asRecord(draftEdge)
  // Trimming serves this test alone; the ids used below keep their spaces so that they still match
  // the node ids.
  if (!trimmedText(source) || !trimmedText(target)) return null
  const [fromNodeId, toNodeId] = [asText(source), asText(target)]
  const fromPortId = canonicalPortId('source', asText(sourceHandle))
  const toPortId = canonicalPortId('target', asText(targetHandle))
  // An edge stored without an id gets one from its two nodes and ports, so the same connection
  // yields the same id on each read.
  return {
    id: asText(id) || connectionId(fromNodeId, fromPortId, toNodeId, toPortId),
    fromNodeId,
    fromPortId,
    toNodeId,
    toPortId,
    relationshipType: LINK_TYPE,
  }
}

function frameFromDraftGroup(bounds: unknown, members: readonly RuntimeNode[]): Frame {
  // Without bounds the group encloses its members, and with nothing to enclose it is an empty
  // frame at the origin. With bounds, each unusable side becomes 0 by itself.
  if (!isPlainRecord(bounds)) return unionFrames(members.map(({ frame }) => frame)) ?? { x: 0, y: 0, ...NO_SIZE }
  const size = (value: unknown) => (isSize(value) ? value : 0)
  return { ...normalizeDraftPosition(bounds), width: size(bounds.width), height: size(bounds.height) }
}

export function runtimeGroupFromDraft(draftGroup: unknown, index: number, scene: NodeLookup): RuntimeGroup | null {
  const group = asRecord(draftGroup)
  if (typeof group.id !== 'string' || !group.id) return null
  // Repeated ids and ids of nodes that the scene lacks are dropped, while the stored order is
  // kept.
  const members = unique(asList(group.nodeIds)).flatMap((id) => scene.nodesById.get(asText(id)) ?? [])
  const memberIds = members.map(({ id }) => id)
  const collapsed = group.collapsed === true
  // A collapsed group needs a member to show. If `x` is stored but the members are a and b, a is
  // chosen; an empty group has none. An open group gets an active member only if the field was
  // stored.
  const hasActiveMember = collapsed || Object.hasOwn(group, 'activeMemberId')
  return withoutAbsent({
    activeMemberId: hasActiveMember ? (memberIds.find((id) => id === group.activeMemberId) ?? memberIds[0]) : undefined,
    id: group.id,
    frame: frameFromDraftGroup(group.bounds, members),
    memberIds,
    collapsed,
    title: asText(group.title),
    category: typeof group.category === 'string' ? group.category : undefined,
    surfaceColorId: normalizeGroupSurfaceColorId(group.surfaceColorId),
    zIndex: index,
  })
}

export function viewportFromDraft(draftViewport: unknown): SceneViewport {
  // A scale that is zero, negative or no finite number becomes 1. The draft holds no screen size,
  // so the size starts at 0 and the device factor at 1.
  const zoom = finiteOr(asRecord(draftViewport).scale, 1)
  return { ...normalizeDraftPosition(draftViewport), zoom: zoom > 0 ? zoom : 1, ...NO_SIZE, deviceScaleFactor: 1 }
}

export function editorFromDraft(draftEditor: unknown): SceneEditor | null {
  const { kind, nodeId } = asRecord(draftEditor)
  // The node need not exist in the scene; only the shape of the record is checked.
  return typeof kind === 'string' && typeof nodeId === 'string' && nodeId ? { kind, nodeId } : null
}

function readList<Item extends { readonly id: string }>(
  list: unknown,
  read: (record: unknown, index: number) => Item | null,
) {
  const entries: [string, Item][] = []
  const selectedIds: string[] = []
  // The index counts unreadable records too. If the first of two is skipped, the second still gets
  // 1, its true place in the stored list.
  for (const [index, record] of asList(list).entries()) {
    const item = read(record, index)
    if (item) entries.push([item.id, item])
    // Selection is read from the stored record because runtime items do not carry it; the scene
    // keeps it as separate id lists.
    if (item && asRecord(record).selected === true) selectedIds.push(item.id)
  }
  return { byId: new FrozenMap(entries), selectedIds }
}

const runtimeNodes = new WeakMap<object, RuntimeNode>()

/** Drafts share the records that an edit did not touch: each is read once for its place. */
export function readNode(record: unknown, index: number): RuntimeNode | null {
  if (!isFrozenCopy(record)) return runtimeNodeFromDraft(record, index)
  const known = runtimeNodes.get(record)
  // The place is part of the node, as `zIndex` and `sourceIndex`. A record that moved from 2 to 1
  // is therefore read again, and the new node takes the place of the old one in the cache.
  if (known?.zIndex === index) return known
  const node = runtimeNodeFromDraft(record, index)
  if (!node) return null
  const frozen = freezeRuntimeNode(node)
  runtimeNodes.set(record, frozen)
  return frozen
}

const SCENE_FIELDS = ['edges', 'groups', 'viewport', 'activeEditor'] as const
/** By the list of nodes; with the draft that the scene was made from. */
const scenes = new WeakMap<object, { readonly draft: CanvasDraft; readonly scene: SceneSnapshot }>()

export function sceneFromDraft(draft: CanvasDraft): SceneSnapshot {
  // The node list is the key, and the other four fields must be the same objects or values. Two
  // drafts that differ in something else, such as `updatedAt`, share one scene.
  const known = scenes.get(draft.nodes)
  if (known && SCENE_FIELDS.every((field) => known.draft[field] === draft[field])) return known.scene
  const scene = readScene(draft)
  // A list that is not frozen could change later under the same identity, so one such list keeps
  // the scene out of the cache.
  if ([draft.nodes, draft.edges, draft.groups].every(isFrozenCopy)) scenes.set(draft.nodes, { draft, scene })
  return scene
}

function readScene(draft: CanvasDraft): SceneSnapshot {
  const nodes = readList(draft.nodes, readNode)
  const edges = readList(draft.edges, runtimeEdgeFromDraft)
  const groups = readList(draft.groups, (group, index) =>
    runtimeGroupFromDraft(group, index, { nodesById: nodes.byId }),
  )
  // The revisions start at 0 and the interaction is idle, because a draft stores neither.
  return createSceneSnapshot({
    activeEditor: editorFromDraft(draft.activeEditor),
    contentRevision: 0,
    edgesById: edges.byId,
    geometryRevision: 0,
    groupsById: groups.byId,
    interaction: IDLE_INTERACTION,
    nodesById: nodes.byId,
    sceneRevision: 0,
    schemaVersion: SCENE_SCHEMA_VERSION,
    selection: { nodeIds: nodes.selectedIds, edgeIds: edges.selectedIds },
    viewport: viewportFromDraft(draft.viewport),
  })
}
