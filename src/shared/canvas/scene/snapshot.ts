/*
 * Builds immutable scene snapshots and refuses malformed ones by throwing. createSceneSnapshot
 * checks the revisions, then passes each collection through freezeCollection with the freeze
 * function for its kind, and checks the viewport. To keep small edits cheap, it reuses whatever is
 * identical to a previous snapshot that was itself built here. Checks look at one record at a
 * time, so links and members are not matched against the nodes present.
 */
import { createMark } from '#shared/kit/marks.ts'
import { isFiniteNumber, isRecord } from '#shared/kit/values.ts'
import type { Frame } from '../types.ts'
import { isValidFrame } from '../layout/frames.ts'
import { freezeDeep } from './freeze.ts'
import { FrozenMap } from './frozen-map.ts'
import { createSelection, type SelectionInput } from './selection.ts'
import type { RuntimeEdge, RuntimeGroup, RuntimeNode, SceneInteraction, SceneSnapshot, SceneViewport } from './types.ts'

export const SCENE_SCHEMA_VERSION = 'canvas-scene-v1'
export const IDLE_INTERACTION: SceneInteraction = freezeDeep({ kind: 'idle' })

/** The three collections of a scene, with the name that each has in a snapshot, a draft and a delta. */
export const SCENE_COLLECTIONS = [
  { kind: 'node', map: 'nodesById', list: 'nodes', upserts: 'nodeUpserts', removals: 'nodeRemovals' },
  { kind: 'edge', map: 'edgesById', list: 'edges', upserts: 'edgeUpserts', removals: 'edgeRemovals' },
  { kind: 'group', map: 'groupsById', list: 'groups', upserts: 'groupUpserts', removals: 'groupRemovals' },
] as const
export type SceneCollection = (typeof SCENE_COLLECTIONS)[number]
export type SceneRecord = RuntimeNode | RuntimeEdge | RuntimeGroup

/** One collection, for code that treats all three alike. */
export function recordsOf(snapshot: SceneSnapshot, { map }: SceneCollection): FrozenMap<string, SceneRecord> {
  return snapshot[map]
}

export function withRecords(
  snapshot: SceneSnapshot,
  { map }: SceneCollection,
  records: FrozenMap<string, SceneRecord>,
): SceneSnapshot {
  // An unchanged collection gives back the same snapshot, so callers can tell by identity that
  // nothing happened. A new one is frozen but its records are not checked; it still has to pass
  // through createSceneSnapshot.
  return records === snapshot[map] ? snapshot : Object.freeze({ ...snapshot, [map]: records })
}

const isId = (value: unknown): value is string => typeof value === 'string' && value !== ''

function checkRevision(value: number, field: string): number {
  if (!Number.isSafeInteger(value) || value < 0) throw new Error(`${field} must be a whole number not below 0`)
  return value
}

function checkFrame(frame: Frame, field: string): Frame {
  if (!isValidFrame(frame)) throw new Error(`${field} must be a frame of finite numbers without a negative size`)
  // Copies the four numbers alone, which drops other fields and leaves the caller's object
  // unfrozen.
  return Object.freeze({ x: frame.x, y: frame.y, width: frame.width, height: frame.height })
}

function checkViewport({ x, y, zoom, width, height, deviceScaleFactor }: SceneViewport): SceneViewport {
  const viewport = { x, y, zoom, width, height, deviceScaleFactor }
  // Zoom and device scale must be above 0, while width and height may be 0.
  const usable = Object.values(viewport).every(isFiniteNumber) && zoom > 0 && deviceScaleFactor > 0
  if (!usable || width < 0 || height < 0) throw new Error('viewport must hold finite numbers and a positive zoom')
  return Object.freeze(viewport)
}

const frozenNodes = createMark()

export function freezeRuntimeNode(node: RuntimeNode): RuntimeNode {
  // A node that went through here before is returned as it is, so the same object can move from
  // snapshot to snapshot without new checks.
  if (frozenNodes.isOn(node)) return node
  if (!isId(node.id)) throw new Error('runtime node id is required')
  const name = `runtime node ${node.id}`
  if (!isId(node.definitionId)) throw new Error(`${name} definitionId is required`)
  checkRevision(node.definitionVersion, `${name} definitionVersion`)
  if (!isFiniteNumber(node.zIndex)) throw new Error(`${name} zIndex must be a finite number`)
  const frozen = {
    ...node,
    frame: checkFrame(node.frame, `${name}.frame`),
    content: freezeDeep(node.content),
    resourceRefs: freezeDeep(node.resourceRefs),
    persistenceRef: freezeDeep(node.persistenceRef),
  }
  frozenNodes.put(frozen)
  return Object.freeze(frozen)
}

function freezeRuntimeEdge(edge: RuntimeEdge): RuntimeEdge {
  // Both ends and their ports must be non-empty strings; whether such nodes exist is not checked
  // here.
  if (![edge.id, edge.fromNodeId, edge.fromPortId, edge.toNodeId, edge.toPortId].every(isId)) {
    throw new Error(`runtime edge ${edge.id} needs an id and both ends`)
  }
  return freezeDeep(edge)
}

function freezeRuntimeGroup(group: RuntimeGroup): RuntimeGroup {
  if (!isId(group.id) || !Array.isArray(group.memberIds) || !group.memberIds.every(isId)) {
    throw new Error(`runtime group ${group.id} needs an id and a list of member ids`)
  }
  // Called for its check alone. The frame itself is frozen with the rest of the group in the next
  // step.
  checkFrame(group.frame, `runtime group ${group.id}.frame`)
  return freezeDeep(group)
}

type Entries<Item> = Iterable<readonly [string, Item]>

function freezeCollection<Item extends SceneRecord>(
  kind: string,
  entries: Entries<Item>,
  freeze: (item: Item) => Item,
  checked: FrozenMap<string, Item> | undefined,
): FrozenMap<string, Item> {
  if (entries === checked) return checked
  const items: FrozenMap<string, Item> = entries instanceof FrozenMap ? entries : new FrozenMap(entries)
  // Looks only at what changed since the checked collection. Changed keys may include removed
  // ones, which have no record to check. If 'a' was replaced and 'b' removed, only 'a' is checked;
  // without a checked collection it is all of them.
  const uncheckedIds = checked ? items.changedKeys(checked).filter((id) => items.has(id)) : [...items.keys()]
  return items.with(
    uncheckedIds.map((id) => {
      const item = items.get(id)
      if (!isRecord(item)) throw new Error(`runtime ${kind} ${id} must be a record`)
      const frozen = freeze(item)
      // The key must equal the record's own id, or a lookup by id would find another record.
      if (frozen.id !== id) throw new Error(`runtime ${kind} ${frozen.id} is filed under ${id}`)
      return [id, frozen]
    }),
  )
}

export interface SceneSnapshotInput extends Omit<SceneSnapshot, SceneCollection['map'] | 'selection' | 'activeEditor'> {
  readonly activeEditor?: SceneSnapshot['activeEditor']
  readonly nodesById: Entries<RuntimeNode>
  readonly edgesById: Entries<RuntimeEdge>
  readonly groupsById: Entries<RuntimeGroup>
  readonly selection?: SelectionInput
}

/**
 * Remembers the snapshots that passed all checks, without keeping them in memory.
 */
const checkedSnapshots = new WeakSet<SceneSnapshot>()

/** Checks and freezes a scene. What it shares with `previous` is not looked at again. */
export function createSceneSnapshot(input: SceneSnapshotInput, previous?: SceneSnapshot): SceneSnapshot {
  if (!input.schemaVersion) throw new Error('schemaVersion is required')
  const sceneRevision = checkRevision(input.sceneRevision, 'sceneRevision')
  const geometryRevision = checkRevision(input.geometryRevision, 'geometryRevision')
  const contentRevision = checkRevision(input.contentRevision, 'contentRevision')
  // A previous snapshot that was not built here, such as one from withRecords, is ignored, and
  // everything is checked again.
  const checked = previous && checkedSnapshots.has(previous) ? previous : undefined
  const snapshot = Object.freeze({
    activeEditor: freezeDeep(input.activeEditor ?? null),
    contentRevision,
    edgesById: freezeCollection('edge', input.edgesById, freezeRuntimeEdge, checked?.edgesById),
    geometryRevision,
    groupsById: freezeCollection('group', input.groupsById, freezeRuntimeGroup, checked?.groupsById),
    interaction: freezeDeep(input.interaction),
    nodesById: freezeCollection('node', input.nodesById, freezeRuntimeNode, checked?.nodesById),
    sceneRevision,
    schemaVersion: input.schemaVersion,
    selection: checked && input.selection === checked.selection ? checked.selection : createSelection(input.selection),
    viewport: input.viewport === checked?.viewport ? checked.viewport : checkViewport(input.viewport),
  })
  // Reached only if no check threw, so a snapshot in the set is a complete one.
  checkedSnapshots.add(snapshot)
  return snapshot
}
