/*
 * Computes, checks and applies the difference between two scenes. diffScenes finds the ids whose
 * records differ and sets flags for the kind of change; scenePartsMatch compares just those parts
 * of two scenes; applyScenePatch copies them from the target into a base scene. The bridge command
 * joins the three: it validates against the source, applies towards the target, and inverts by
 * swapping the two under the same patch. Stacking and list position are not part of the
 * difference, so they are settled when the patch is applied.
 */
import { equalApartFromPlace } from '#shared/canvas/scene/adapter/draft-adapter.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { FrozenMap } from '#shared/canvas/scene/frozen-map.ts'
import { existingSelectionIds, retargetSelection } from '#shared/canvas/scene/selection.ts'
import { recordsOf, SCENE_COLLECTIONS, type SceneCollection, type SceneRecord } from '#shared/canvas/scene/snapshot.ts'
import type { SceneCommand, SceneItemKind, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { equalCameras } from '#shared/canvas/scene/viewport.ts'
import { compareCodeUnits } from '#shared/kit/values.ts'

// The assistant plans on drafts, and the canvas changes by commands. A patch is the difference of the two drafts'
// scenes; its command changes only those parts of the live scene, so that the user's edits elsewhere stay.

export interface ScenePatch {
  /**
   * Holds added, changed and removed ids alike; which one it is shows when the id is looked up in
   * the source and target.
   */
  readonly nodeIds: ReadonlySet<string>
  readonly edgeIds: ReadonlySet<string>
  readonly groupIds: ReadonlySet<string>
  /** All that the change touches, also the ends of links and the members of groups. */
  readonly changedIds: readonly string[]
  /**
   * Also set when nothing but the viewport changed.
   */
  readonly geometryChanged: boolean
  readonly contentChanged: boolean
  /** Drafts do not know what is selected: this is set when the patch removes something that is. */
  readonly selectionChanged: boolean
  readonly viewportChanged: boolean
  readonly activeEditorChanged: boolean
}

const PATCHED_IDS = { node: 'nodeIds', edge: 'edgeIds', group: 'groupIds' } as const
export const patchedIds = (patch: ScenePatch, { kind }: SceneCollection): ReadonlySet<string> =>
  patch[PATCHED_IDS[kind]]

/**
 * Members that count as geometry. A change to a member not listed for its kind counts as content,
 * so each edge change is content.
 */
const GEOMETRY: Readonly<Record<SceneItemKind, readonly string[]>> = {
  node: ['frame'],
  // A link is drawn between its ends, wherever they are.
  edge: [],
  group: ['frame', 'collapsed', 'activeMemberId', 'memberIds'],
}
/** Where something lies in its list is neither. */
const NEITHER = ['zIndex', 'persistenceRef']

/**
 * A missing side is spread to an empty object, so an added or removed record reports its defined
 * members as changed.
 */
function changedMembers(before: SceneRecord | undefined, after: SceneRecord | undefined): string[] {
  const [old, next] = [{ ...before }, { ...after }] as Readonly<Record<string, unknown>>[]
  return Object.keys({ ...old, ...next }).filter((key) => !NEITHER.includes(key) && !equalValues(old![key], next![key]))
}

function contributedIds(record: SceneRecord | undefined): readonly string[] {
  if (!record) return []
  if ('fromNodeId' in record) return [record.id, record.fromNodeId, record.toNodeId]
  return 'memberIds' in record ? [record.id, ...record.memberIds] : [record.id]
}

export function diffScenes(before: SceneSnapshot, after: SceneSnapshot): ScenePatch {
  const changedIds = new Set<string>()
  let geometryChanged = false
  let contentChanged = false

  // The destructuring relies on SCENE_COLLECTIONS listing nodes, edges and groups in this order.
  const [nodeIds, edgeIds, groupIds] = SCENE_COLLECTIONS.map((collection) => {
    const { kind } = collection
    const [old, next] = [recordsOf(before, collection), recordsOf(after, collection)]
    // A record that differs in nothing but its place is dropped here, so restacking alone leaves
    // the patch empty.
    const ids = next.changedKeys(old).filter((id) => !equalApartFromPlace(old.get(id), next.get(id)))
    for (const id of ids) {
      const [from, to] = [old.get(id), next.get(id)]
      // Both versions count: a link moved from node b to node c touches b and c, and a member that
      // left a group is still named.
      for (const touched of [...contributedIds(from), ...contributedIds(to)]) changedIds.add(touched)
      const members = changedMembers(from, to)
      if (members.some((member) => GEOMETRY[kind].includes(member))) geometryChanged = true
      // Adding or removing is content in any case. A node with just a new frame sets
      // geometryChanged alone; a new node with a frame sets both.
      if (!from || !to || members.some((member) => !GEOMETRY[kind].includes(member))) contentChanged = true
    }
    return new Set(ids)
  })

  const viewportChanged = !equalCameras(before.viewport, after.viewport)
  const activeEditorChanged = !equalValues(before.activeEditor, after.activeEditor)
  if (activeEditorChanged) {
    // The node that loses the editor and the one that gains it count as touched, even if their
    // records are equal.
    for (const editor of [before.activeEditor, after.activeEditor]) if (editor) changedIds.add(editor.nodeId)
  }
  return Object.freeze({
    nodeIds: nodeIds!,
    edgeIds: edgeIds!,
    groupIds: groupIds!,
    changedIds: Object.freeze([...changedIds].sort(compareCodeUnits)),
    geometryChanged: geometryChanged || viewportChanged,
    contentChanged,
    selectionChanged: false,
    viewportChanged,
    activeEditorChanged,
  })
}

export const isEmptyPatch = (patch: ScenePatch): boolean =>
  patch.nodeIds.size + patch.edgeIds.size + patch.groupIds.size === 0 &&
  !patch.viewportChanged &&
  !patch.activeEditorChanged

/** Whether the patched parts of a scene are what they are in the other one. */
export function scenePartsMatch(scene: SceneSnapshot, reference: SceneSnapshot, patch: ScenePatch): boolean {
  return (
    scene.schemaVersion === reference.schemaVersion &&
    SCENE_COLLECTIONS.every((collection) => {
      const [records, expected] = [recordsOf(scene, collection), recordsOf(reference, collection)]
      // An id that the plan adds is in neither scene, while one that the user has since changed or
      // deleted differs and fails the match.
      return [...patchedIds(patch, collection)].every((id) => equalApartFromPlace(records.get(id), expected.get(id)))
    }) &&
    (!patch.viewportChanged || equalCameras(scene.viewport, reference.viewport)) &&
    (!patch.activeEditorChanged || equalValues(scene.activeEditor, reference.activeEditor))
  )
}

/** An object that the scene already holds keeps its place; a new one lies above all others. */
function placed(target: SceneRecord, live: SceneRecord | undefined, top: number): SceneRecord {
  // A link has no depth to keep.
  if ('fromNodeId' in target) return target
  // With the highest live depth at 4, top is 5: a new node planned at 3 gets 5, one planned at 8
  // stays at 8.
  if (!live || 'fromNodeId' in live) return { ...target, zIndex: Math.max(target.zIndex, top) }
  const kept = { ...target, zIndex: live.zIndex }
  return 'persistenceRef' in kept && 'persistenceRef' in live
    ? { ...kept, persistenceRef: { ...kept.persistenceRef, sourceIndex: live.persistenceRef.sourceIndex } }
    : kept
}

const zIndexOf = (record: SceneRecord | undefined): number | undefined =>
  record && 'zIndex' in record ? record.zIndex : undefined

/** New entries go ahead of the next one of the target's order that was here before, with a depth between the two. */
function inTargetOrder(
  patched: FrozenMap<string, SceneRecord>,
  base: FrozenMap<string, SceneRecord>,
  target: FrozenMap<string, SceneRecord>,
): FrozenMap<string, SceneRecord> {
  const targetOrder = [...target.keys()]
  // Starts with the surviving old entries in their present order; the new ones are then spliced in
  // one by one.
  const order = [...patched.keys()].filter((id) => base.has(id))
  const depths = new Map<string, number>()
  for (const id of [...patched.keys()].filter((each) => !base.has(each))) {
    // The anchor must be an old entry, since a new one may not have its position in order yet.
    const next = targetOrder.slice(targetOrder.indexOf(id) + 1).find((each) => base.has(each) && patched.has(each))
    const place = next === undefined ? order.length : order.indexOf(next)
    const previous = order[place - 1]
    // A depth given earlier in this loop comes first, because the patched record still holds the
    // one from placed. With a at 0 and c at 1, a new b1 between them gets 0.5, and a b2 after it
    // gets 0.75, not a value based on b1's old depth. Records without a depth fall back to their
    // list position.
    const below =
      previous === undefined ? undefined : (depths.get(previous) ?? zIndexOf(patched.get(previous)) ?? place - 1)
    const above = next === undefined ? undefined : zIndexOf(patched.get(next))
    depths.set(id, depthBetween(below, above))
    order.splice(place, 0, id)
  }
  return new FrozenMap(
    order.map((id) => {
      const record = patched.get(id)!
      const depth = depths.get(id)
      // Links take their new position in the list but get no zIndex.
      return [id, depth !== undefined && 'zIndex' in record ? { ...record, zIndex: depth } : record]
    }),
  )
}

/**
 * Depths may become fractions or negative: between 2 and 3 lies 2.5, after a last 4 comes 5,
 * before a first 0 comes -1. An empty list starts at 0.
 */
function depthBetween(below: number | undefined, above: number | undefined): number {
  if (below !== undefined && above !== undefined) return (below + above) / 2
  if (below !== undefined) return below + 1
  return above === undefined ? 0 : above - 1
}

function patchCollection(
  base: FrozenMap<string, SceneRecord>,
  target: FrozenMap<string, SceneRecord>,
  ids: ReadonlySet<string>,
  restoreInsertedOrder: boolean,
): FrozenMap<string, SceneRecord> {
  const added = [...ids].some((id) => !base.has(id) && target.has(id))
  // One above the highest depth in the base. Records without a depth count as 0, and so does an
  // empty base.
  const top = added ? Math.max(0, ...[...base.values()].map((record) => (zIndexOf(record) ?? -1) + 1)) : 0
  // Ids that the target lacks yield nothing here and are passed as removals below.
  const upserts = [...ids].flatMap((id): [string, SceneRecord][] => {
    const record = target.get(id)
    return record ? [[id, placed(record, base.get(id), top)]] : []
  })
  const patched = base.with(
    upserts,
    [...ids].filter((id) => !target.has(id)),
  )
  return added && restoreInsertedOrder ? inTargetOrder(patched, base, target) : patched
}

export function applyScenePatch(
  base: SceneSnapshot,
  target: SceneSnapshot,
  patch: ScenePatch,
  restoreInsertedOrder = false,
): SceneSnapshot {
  const collections = SCENE_COLLECTIONS.map((collection) => [
    collection.map,
    patchCollection(
      recordsOf(base, collection),
      recordsOf(target, collection),
      patchedIds(patch, collection),
      restoreInsertedOrder,
    ),
  ])
  // Just these three come from the target; other viewport fields stay those of the live scene.
  const { x, y, zoom } = target.viewport
  const patched: SceneSnapshot = {
    ...base,
    ...Object.fromEntries(collections),
    ...(patch.viewportChanged && { viewport: { ...base.viewport, x, y, zoom } }),
    ...(patch.activeEditorChanged && { activeEditor: target.activeEditor }),
  }
  // Drafts carry no selection, so the live one is kept and matched against the patched scene. It
  // has to come after patching, when removed ids are gone.
  const selection = retargetSelection(base.selection, existingSelectionIds(base.selection, patched))
  return Object.freeze({ ...patched, selection })
}

export interface ProductBridgeSpec {
  readonly commandId: string
  readonly inverseCommandId: string
  readonly patch: ScenePatch
  readonly source: SceneSnapshot
  readonly target: SceneSnapshot
  /**
   * The inverse command inherits it. When set, undoing a removal puts the record back at its
   * former position in the list and not simply on top.
   */
  readonly restoreInsertedOrder?: boolean
}

/** Applies only while the patched parts are still what the plan saw. */
export function createProductBridgeCommand(spec: ProductBridgeSpec): SceneCommand {
  const { commandId, inverseCommandId, patch, source, target, restoreInsertedOrder } = spec
  const { changedIds, contentChanged, geometryChanged, selectionChanged } = patch
  return Object.freeze<SceneCommand>({
    id: commandId,
    family: 'product-bridge',
    persistence: 'persistent-user',
    changedIds,
    contentChanged,
    geometryChanged,
    selectionChanged,
    validate: (scene) =>
      scenePartsMatch(scene, source, patch) ? { valid: true } : { valid: false, reason: 'assistant-scene-changed' },
    apply: (scene) => applyScenePatch(scene, target, patch, restoreInsertedOrder),
    // The patch fits both directions, as it holds ids and no values. With source and target
    // swapped, the undo applies only while the patched parts are still what this command produced.
    // The command ids swap too, so inverting twice leads back to the first command.
    invert: () =>
      createProductBridgeCommand({
        ...spec,
        commandId: inverseCommandId,
        inverseCommandId: commandId,
        source: target,
        target: source,
      }),
  })
}
