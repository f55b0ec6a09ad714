/*
 * Writes a runtime scene back into the draft that it came from, keeping the source's fields and
 * objects where the scene agrees with them. A record goes through the patch for its kind, which
 * compares the item with what the source reads as, and then through `projectRecord`, which returns
 * the source itself if the outcome is equal. A projector remembers its last inputs and results for
 * each collection, so calls that share maps or items with earlier ones can skip work.
 */
import { asRecord, isOneOf, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { LINK_TYPE, PERSISTED_NODE_KINDS } from '../../constants.ts'
import { normalizeGroupSurfaceColorId } from '../../group-palette.ts'
import { equalFrames } from '../../layout/frames.ts'
import type { CanvasDraft } from '../../types.ts'
import { equalValues, freezeDeep, freezeShallow } from '../freeze.ts'
import type { FrozenMap } from '../frozen-map.ts'
import { recordsOf, SCENE_COLLECTIONS, type SceneCollection, type SceneRecord } from '../snapshot.ts'
import type { RuntimeEdge, RuntimeGroup, RuntimeNode, SceneSnapshot } from '../types.ts'
import { equalCameras } from '../viewport.ts'
import type { Envelope } from './envelope.ts'
import {
  editorFromDraft,
  frameFromDraftNode,
  runtimeEdgeFromDraft,
  runtimeGroupFromDraft,
  viewportFromDraft,
} from './from-draft.ts'

// A source record is patched only where its item differs from the item that the record itself would give.

function patchDraftNode(source: UnknownRecord | undefined, node: RuntimeNode): UnknownRecord {
  const { x, y, width, height } = node.frame
  if (!source)
    return { id: node.id, type: node.definitionId, data: node.content, position: { x, y }, style: { width, height } }
  // Comparing with the frame that the source reads as, not with its raw fields, keeps values that
  // the reading may have filled in from being written to an untouched node.
  const baseline = frameFromDraftNode(source)
  // A condition that fails spreads nothing, so the source's value stays. Moving a node from x 100
  // to 108 replaces `position`, keeps any other keys in it and leaves `style` alone. A definition
  // id outside the persisted kinds leaves the source's `type` as it was.
  return {
    ...source,
    ...(isOneOf(node.definitionId, PERSISTED_NODE_KINDS) && { type: node.definitionId }),
    ...(!equalValues(asRecord(source.data), node.content) && { data: node.content }),
    ...((x !== baseline.x || y !== baseline.y) && { position: { ...asRecord(source.position), x, y } }),
    ...((width !== baseline.width || height !== baseline.height) && {
      style: { ...asRecord(source.style), width, height },
    }),
  }
}

function patchDraftEdge(source: UnknownRecord | undefined, edge: RuntimeEdge): UnknownRecord {
  // An edge is compared as a whole: if the source reads back as the same edge it is kept as it
  // stands, else both ends and the type are written over it.
  if (source && equalValues(runtimeEdgeFromDraft(source), edge)) return source
  return {
    ...source,
    id: edge.id,
    source: edge.fromNodeId,
    sourceHandle: edge.fromPortId,
    target: edge.toNodeId,
    targetHandle: edge.toPortId,
    type: LINK_TYPE,
  }
}

function patchDraftGroup(source: UnknownRecord | undefined, group: RuntimeGroup, scene: SceneSnapshot): UnknownRecord {
  const { activeMemberId, category, collapsed, frame, id, memberIds: nodeIds, title } = group
  const surfaceColorId = normalizeGroupSurfaceColorId(group.surfaceColorId)
  // The group's own `zIndex` is passed in, and neither branch below writes it to the draft.
  // Without a baseline the record is built from the group alone, and nothing of the source is
  // carried over.
  const baseline = source && runtimeGroupFromDraft(source, group.zIndex, scene)
  if (!baseline) {
    return withoutAbsent({
      activeMemberId,
      bounds: frame,
      category,
      collapsed,
      id,
      locked: false,
      nodeIds,
      surfaceColorId,
      title,
    })
  }
  // Members, active member and surface colour are written without a comparison; if they match the
  // source, `projectRecord` finds the records equal and returns the source after all.
  return withoutAbsent({
    ...source,
    ...(!equalFrames(frame, baseline.frame) && { bounds: { ...asRecord(source.bounds), ...frame } }),
    ...(collapsed !== baseline.collapsed && { collapsed }),
    ...(title !== baseline.title && { title }),
    ...(category !== baseline.category && { category }),
    nodeIds,
    activeMemberId,
    surfaceColorId,
  })
}

function patchRecord(source: UnknownRecord | undefined, item: SceneRecord, scene: SceneSnapshot): UnknownRecord {
  // Kinds are told apart by shape: `content` marks a node, `memberIds` a group, and anything else
  // is taken for an edge.
  if ('content' in item) return patchDraftNode(source, item)
  return 'memberIds' in item ? patchDraftGroup(source, item, scene) : patchDraftEdge(source, item)
}

/** The draft record of one item: the source record itself when nothing differs. */
export function projectRecord(
  source: UnknownRecord | undefined,
  item: SceneRecord,
  scene: SceneSnapshot,
): UnknownRecord {
  const patched = patchRecord(source, item, scene)
  // Returning the source object, not an equal copy, keeps its identity for later comparisons.
  return source && equalValues(source, patched) ? source : freezeDeep(patched)
}

/**
 * The two inputs of a projection, compared by identity, with the list that they gave.
 */
interface ProjectedList {
  readonly items: FrozenMap<string, SceneRecord>
  readonly sources: FrozenMap<string, UnknownRecord>
  readonly records: readonly UnknownRecord[]
}

/** Projects one collection again and again, patching only the records whose item or source changed since last time. */
function createListProjector(collection: SceneCollection) {
  // Weak keys let a remembered record go together with its item.
  const projected = new WeakMap<SceneRecord, { source: UnknownRecord | undefined; record: UnknownRecord }>()
  let last: ProjectedList | undefined

  function project(item: SceneRecord, source: UnknownRecord | undefined, scene: SceneSnapshot): UnknownRecord {
    const known = projected.get(item)
    // The second test covers an envelope that has taken over a projected record as its source: the
    // item already matches it, so there is nothing to patch.
    if (known && (known.source === source || known.record === source)) return known.record
    const record = projectRecord(source, item, scene)
    projected.set(item, { source, record })
    return record
  }

  return (envelope: Envelope, scene: SceneSnapshot): readonly UnknownRecord[] => {
    const items = recordsOf(scene, collection)
    const sources = envelope.records[collection.list]
    if (last?.items === items && last.sources === sources) return last.records
    // Earlier results may be offered again only while the sources are the same map, since an
    // unchanged item says nothing about a replaced source. Otherwise `project` checks item by
    // item.
    const reusable = last?.sources === sources ? last : undefined
    const records = items.mapValues(
      (item, id) => project(item, sources.get(id), scene),
      reusable && { map: reusable.items, results: reusable.records },
    )
    last = { items, sources, records: freezeShallow(records) }
    return last.records
  }
}

function projectViewport(source: CanvasDraft, { viewport }: SceneSnapshot) {
  // An empty object leaves the source's viewport in place when spread. The draft's `scale` is the
  // scene's `zoom`.
  if (equalCameras(viewport, viewportFromDraft(source.viewport))) return {}
  return { viewport: freezeDeep({ ...asRecord(source.viewport), x: viewport.x, y: viewport.y, scale: viewport.zoom }) }
}

function projectActiveEditor(source: CanvasDraft, { activeEditor }: SceneSnapshot) {
  if (equalValues(editorFromDraft(source.activeEditor), activeEditor)) return {}
  // Without an active editor the empty value itself is written, so the source's old editor does
  // not survive the merge.
  return { activeEditor: activeEditor && freezeDeep({ ...asRecord(source.activeEditor), ...activeEditor }) }
}

/** Gives `projectDraft`: a scene written back into its envelope's draft, deep-frozen and sharing what is unchanged. */
export function createDraftProjector(): (envelope: Envelope, scene: SceneSnapshot) => CanvasDraft {
  const projectors = SCENE_COLLECTIONS.map((collection) => [collection.list, createListProjector(collection)] as const)
  return (envelope, scene) => {
    const { source } = envelope
    // A draft without a `groups` key does not gain an empty one; the key appears once the scene
    // has a group.
    const lists = projectors
      .filter(([list]) => list !== 'groups' || Object.hasOwn(source, list) || scene.groupsById.size > 0)
      .map(([list, project]) => [list, project(envelope, scene)])
    return freezeShallow<CanvasDraft>({
      ...source,
      ...Object.fromEntries(lists),
      ...projectViewport(source, scene),
      ...projectActiveEditor(source, scene),
    })
  }
}

/**
 * The projector's memory is dropped after this one call, so repeated projections should keep a
 * projector from `createDraftProjector`.
 */
export const projectDraft = (envelope: Envelope, scene: SceneSnapshot): CanvasDraft =>
  createDraftProjector()(envelope, scene)
