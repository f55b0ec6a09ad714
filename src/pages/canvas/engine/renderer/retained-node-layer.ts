/*
 * Keeps a Pixi container for the nodes and groups of the scene across snapshots and brings them up
 * to date. `synchronize` compares the new snapshot with the last one, picks the ids to touch, and
 * creates, updates or destroys their objects through the hooks. Before the first such call,
 * `prepare` can make objects in slices, which the first synchronization then adopts where they
 * still match. Being retained and being in the world container are separate matters: `showOnly`
 * changes just the latter.
 */
import { Container } from 'pixi.js'
import type { SceneSelection, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { Slices } from '#shared/kit/slices.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { groupInputOf, nodeInputOf, type DisplayHooks, type NodeLayerInput } from './node-layer-input.ts'
import { createPlainCardHooks, type PlainCardPalette } from './plain-cards.ts'

export interface NodeLayerReceipt {
  readonly reason: 'initial' | 'revision-gap' | 'full' | 'selection-only' | 'changed-ids' | 'none'
  readonly sceneRevision: number
  readonly created: number
  readonly updated: number
  readonly destroyed: number
  readonly retainedNodes: number
  readonly retainedGroups: number
  /**
   * Ids that were looked at, including those for which nothing was found, so the length may differ
   * from the sum of the counts.
   */
  readonly touchedIds: readonly string[]
}

interface Synchronization {
  readonly snapshot: SceneSnapshot
  readonly changedIds?: Iterable<string>
  readonly fullScene?: boolean
}

export interface RetainedNodeLayer {
  readonly synchronize: (request: Synchronization) => NodeLayerReceipt
  /** Makes these objects of the first `synchronize` ahead of it, slice by slice; those not named may come later. */
  readonly prepare: (snapshot: SceneSnapshot, slices: Slices, ids?: ReadonlySet<string>) => Promise<void>
  /**
   * Keeps only these nodes and groups in the scene graph, which walks even hidden children whenever its structure
   * changes. The others stay retained and are updated as before.
   */
  readonly showOnly: (ids: ReadonlySet<string>) => void
  readonly getWorldContainer: () => Container
  readonly getRetainedCount: () => { readonly groups: number; readonly nodes: number; readonly total: number }
  readonly getLastReceipt: () => NodeLayerReceipt | null
  readonly dispose: () => void
}

export type RetainedNodeLayerNeeds = Partial<DisplayHooks> & { readonly palette?: PlainCardPalette }

type ItemKind = NodeLayerInput['kind']
/**
 * The position in this list is the stacking tier: group 0, node 1.
 */
const ITEM_KINDS: readonly ItemKind[] = ['group', 'node']

/** Stacks as the spatial index picks: groups below nodes, then by z-index, then the later one on top. */
class StackedContainer extends Container {
  /**
   * Each child of the world needs an entry, since `sortChildren` reads its tier and arrival from
   * here.
   */
  readonly places = new Map<Container, { readonly tier: number; readonly arrival: number }>()

  override sortChildren = (): void => {
    if (!this.sortDirty) return
    this.sortDirty = false
    const placed = this.children.map((child) => ({ child, zIndex: child.zIndex, ...this.places.get(child)! }))
    // The tier outranks the z-index, so a group at z-index 50 still lies below a node at z-index
    // 1.
    placed.sort((a, b) => a.tier - b.tier || a.zIndex - b.zIndex || a.arrival - b.arrival)
    placed.forEach(({ child }, index) => (this.children[index] = child))
  }
}

function chooseHooks(needs: RetainedNodeLayerNeeds): DisplayHooks {
  const { createDisplayObject, updateDisplayObject, destroyDisplayObject } = needs
  if (createDisplayObject && updateDisplayObject && destroyDisplayObject) {
    return { createDisplayObject, updateDisplayObject, destroyDisplayObject }
  }
  // Hooks are taken as a whole set because they depend on each other: the plain card update, for
  // instance, expects the `Graphics` child that its own create hook put there.
  if (!createDisplayObject && !updateDisplayObject && !destroyDisplayObject) return createPlainCardHooks(needs.palette)
  throw new TypeError(
    'RENDERER_NODE_LAYER_HOOKS_INCOMPLETE: create, update and destroy hooks must be supplied together',
  )
}

/**
 * Finds the ids whose selected state differs. From `a, b` to `b, c` it gives `a` and `c`, since
 * `b` is in both sets.
 */
function flippedIds(before: SceneSelection, after: SceneSelection): string[] {
  if (before === after) return []
  return (['nodeIds', 'groupIds'] as const).flatMap((set) =>
    [...before[set], ...after[set]].filter((id) => before[set].has(id) !== after[set].has(id)),
  )
}

function reasonOf(
  last: SceneSnapshot | null,
  { snapshot, fullScene }: Synchronization,
  hasWork: boolean,
): NodeLayerReceipt['reason'] {
  if (!last) return 'initial'
  const sameRevision = snapshot.sceneRevision === last.sceneRevision
  // The revision moved and the maps were replaced, yet no id was named, so it is unknown what
  // changed and everything must be gone through. Once some id is given, the work set is taken as
  // complete.
  if (!sameRevision && !hasWork && (snapshot.nodesById !== last.nodesById || snapshot.groupsById !== last.groupsById)) {
    return 'revision-gap'
  }
  if (fullScene) return 'full'
  if (!hasWork) return 'none'
  // The two names differ in the receipt alone; both lead to the same handling of the work set.
  return sameRevision && snapshot.selection.selectionRevision !== last.selection.selectionRevision
    ? 'selection-only'
    : 'changed-ids'
}

function currentInput(kind: ItemKind, id: string, snapshot: SceneSnapshot): NodeLayerInput | undefined {
  const group = kind === 'group' ? snapshot.groupsById.get(id) : undefined
  const node = kind === 'node' ? snapshot.nodesById.get(id) : undefined
  return (group && groupInputOf(group, snapshot)) ?? (node && nodeInputOf(node, snapshot))
}

/** One display object for each node and group: made once, updated in place, destroyed when it leaves the scene. */
export function createRetainedNodeLayer(needs: RetainedNodeLayerNeeds = {}): RetainedNodeLayer {
  const hooks = chooseHooks(needs)
  const world = new StackedContainer({ label: 'authoritative-canvas-retained-objects', sortableChildren: true })
  world.eventMode = 'none'
  // Kept apart by kind, so a node and a group with the same id would not overwrite each other.
  const retained = { group: new Map<string, Container>(), node: new Map<string, Container>() }
  /** What an object was made of before the first snapshot, and whether it was selected. */
  const prepared = new Map<NodeLayerInput['source'], boolean>()
  // Null until `showOnly` is first called, and until then each new object goes straight into the
  // world.
  let shownIds: ReadonlySet<string> | null = null
  let arrivals = 0
  let last: SceneSnapshot | null = null
  let lastReceipt: NodeLayerReceipt | null = null
  let disposed = false

  function create(input: NodeLayerInput, arrival = arrivals++): void {
    const object = hooks.createDisplayObject(input)
    if (!object) throw codedError('RENDERER_DISPLAY_OBJECT_INVALID', `${input.kind}:${input.id}`)
    retained[input.kind].set(input.id, object)
    // Recorded before the object is added, so the world never holds a child without a place.
    world.places.set(object, { tier: ITEM_KINDS.indexOf(input.kind), arrival })
    if (shownIds?.has(input.id) ?? true) world.addChild(object)
  }

  function destroy(kind: ItemKind, id: string, object: Container): void {
    // Taken out of the world before its place is deleted, for the same reason, and before the hook
    // frees it.
    object.removeFromParent()
    world.places.delete(object)
    hooks.destroyDisplayObject(object, { id, kind })
    retained[kind].delete(id)
  }

  async function prepare(snapshot: SceneSnapshot, slices: Slices, ids?: ReadonlySet<string>): Promise<void> {
    const { nodesById, groupsById } = snapshot
    // Whatever is made first, the later one in the scene lies on top.
    let arrival = 0
    // Reserves the low numbers for this snapshot. With 2 groups and 3 nodes, `prepare` hands out 0
    // to 4, and objects created without a given place start at 5 or later.
    arrivals = Math.max(arrivals, groupsById.size + nodesById.size)
    for (const [kind, items] of [
      ['group', groupsById],
      ['node', nodesById],
    ] as const) {
      for (const id of items.keys()) {
        // Counted before the skip below, so left-out ids use up their number too, and a later call
        // with the same snapshot gives them the place they would have had.
        const place = arrival++
        if (retained[kind].has(id) || ids?.has(id) === false) continue
        // Checked again after each pause, because `synchronize` or `dispose` may have run
        // meanwhile. From then on this snapshot may be outdated. `disposed` is needed as well,
        // since `dispose` sets `last` back to null.
        if (disposed || last) return
        const input = currentInput(kind, id, snapshot)!
        create(input, place)
        prepared.set(input.source, input.selected)
        // Yields when the current slice is used up, so a large scene is spread over several turns.
        if (slices.isOver()) await slices.next()
      }
    }
  }

  function isPrepared(kind: ItemKind, id: string, { selection, nodesById, groupsById }: SceneSnapshot): boolean {
    const source = kind === 'node' ? nodesById.get(id) : groupsById.get(id)
    // Matches by object identity and selection. A node replaced by a new object is not found in
    // the map, and `undefined` equals neither true nor false, so it is updated.
    return source !== undefined && prepared.get(source) === selection[`${kind}Ids`].has(id)
  }

  /** Of what was prepared, only the changed ones: something that the scene does not tell may have changed there. */
  function apply(snapshot: SceneSnapshot, ids: Iterable<string>, changedIds: ReadonlySet<string>) {
    const counts = { created: 0, updated: 0, destroyed: 0 }
    for (const id of ids) {
      // An id does not tell its kind, so both are tried.
      for (const kind of ITEM_KINDS) {
        if (prepared.size > 0 && !changedIds.has(id) && isPrepared(kind, id, snapshot)) {
          // The object was made by `prepare`, but it counts as created in this first receipt.
          counts.created += 1
          continue
        }
        // The scene and the retained map decide together: in both means update, in the scene alone
        // create, retained alone destroy, and in neither skip without counting.
        const input = currentInput(kind, id, snapshot)
        const object = retained[kind].get(id)
        if (input && object) hooks.updateDisplayObject(object, input)
        else if (input) create(input)
        else if (object) destroy(kind, id, object)
        else continue
        counts[!input ? 'destroyed' : object ? 'updated' : 'created'] += 1
      }
    }
    return counts
  }

  function everyId({ groupsById, nodesById }: SceneSnapshot): Set<string> {
    // The retained ids are included so that objects whose source has left the scene are found and
    // destroyed.
    return new Set([...groupsById.keys(), ...nodesById.keys(), ...retained.group.keys(), ...retained.node.keys()])
  }

  function synchronize(request: Synchronization): NodeLayerReceipt {
    if (disposed) throw codedError('RENDERER_NODE_LAYER_DISPOSED')
    const { snapshot, changedIds = [] } = request
    const { sceneRevision } = snapshot
    // An equal revision is accepted, because the selection can change without a new scene
    // revision.
    if (last && sceneRevision < last.sceneRevision) {
      throw codedError('RENDERER_NODE_LAYER_STALE_SCENE', `received ${sceneRevision} after ${last.sceneRevision}`)
    }
    // Selection changes are worked out here, so callers need not name those ids. The set removes
    // duplicates, which keeps an id from being counted twice for the same kind.
    const work = new Set([...changedIds, ...(last ? flippedIds(last.selection, snapshot.selection) : [])])
    const reason = reasonOf(last, request, work.size > 0)
    const touchedIds = [...(isOneOf(reason, ['initial', 'revision-gap', 'full']) ? everyId(snapshot) : work)]
    const counts = apply(snapshot, touchedIds, work)
    // Preparation matters for the first snapshot alone. Entries left here would make a later full
    // pass skip the update of those objects and count them as created again.
    prepared.clear()
    // Stored after the hooks have run. If one throws, the next call still compares with the older
    // snapshot, and a failed first call remains `initial`.
    last = snapshot
    lastReceipt = Object.freeze({
      reason,
      sceneRevision,
      ...counts,
      retainedNodes: retained.node.size,
      retainedGroups: retained.group.size,
      touchedIds,
    })
    return lastReceipt
  }

  function showOnly(ids: ReadonlySet<string>): void {
    // Compared by reference, so changing a set in place and passing it again has no effect; pass a
    // new set.
    if (ids === shownIds || disposed) return
    shownIds = ids
    const wanted = new Set<Container>()
    for (const id of ids) {
      const object = retained.node.get(id) ?? retained.group.get(id)
      if (object) wanted.add(object)
    }
    // `filter` builds a separate array, so removing children does not disturb the loop.
    for (const object of world.children.filter((child) => !wanted.has(child))) world.removeChild(object)
    // Objects already in the world are left alone, which spares the scene graph a structural
    // change when the set barely differs.
    for (const object of wanted) if (object.parent !== world) world.addChild(object)
  }

  function dispose(): void {
    if (disposed) return
    disposed = true
    // Goes through `destroy` so that the hook can release each object, hidden ones included. Those
    // have no parent, so destroying the world would not reach them.
    for (const kind of ITEM_KINDS) for (const [id, object] of retained[kind]) destroy(kind, id, object)
    world.destroy({ children: true })
    last = null
    lastReceipt = null
  }

  return Object.freeze<RetainedNodeLayer>({
    synchronize,
    prepare,
    showOnly,
    getWorldContainer: () => world,
    getRetainedCount: () => ({
      groups: retained.group.size,
      nodes: retained.node.size,
      total: retained.group.size + retained.node.size,
    }),
    getLastReceipt: () => lastReceipt,
    dispose,
  })
}
