// Small scenes and stand-ins for the engine's tests and benchmarks.

import { NODE_TYPES, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { groupFrameAround } from '#shared/canvas/nodes/size-policies.ts'
import { createDeltaCommand, deltaIds } from '#shared/canvas/scene/commands.ts'
import { createSceneSnapshot, IDLE_INTERACTION, SCENE_SCHEMA_VERSION } from '#shared/canvas/scene/snapshot.ts'
import { createSceneStore } from '#shared/canvas/scene/store.ts'
import type { Persistence, RuntimeEdge, RuntimeGroup, RuntimeNode, SceneDelta } from '#shared/canvas/scene/types.ts'
import { createFrameScheduler, type FrameReceipt, type MarkDirty } from './frame/frame-scheduler.ts'
import type { MaterialNodeLayer } from './ports.ts'
import type { DisplayHooks } from './renderer/node-layer-input.ts'
import { createPlainCardHooks } from './renderer/plain-cards.ts'
import type { RuntimeSession } from './runtime/runtime-types.ts'

/**
 * The id doubles as text and draft id, so a node can be recognised in either place. Every node
 * gets z-index 0 and source index 0; spread the result to vary them.
 */
export function testNode(id: string, x: number, y: number, size = { width: 200, height: 100 }): RuntimeNode {
  const draftType = NODE_TYPES.text
  return {
    id,
    definitionId: draftType,
    definitionVersion: 1,
    frame: { x, y, ...size },
    zIndex: 0,
    content: { kind: 'text', text: id },
    resourceRefs: [],
    persistenceRef: {
      canonicalDefinitionId: 'builtin.text',
      canonicalDefinitionVersion: 1,
      draftId: id,
      draftType,
      sourceIndex: 0,
    },
    status: 'normal',
  }
}

/**
 * The id is built from both ends, "a>b" for a to b, so a second edge in the same direction would
 * have the same id and replace the first wherever edges are keyed by id.
 */
export function testEdge(fromNodeId: string, toNodeId: string): RuntimeEdge {
  return {
    id: `${fromNodeId}>${toNodeId}`,
    fromNodeId,
    fromPortId: V2_OUTPUT_HANDLE_ID,
    toNodeId,
    toPortId: V2_INPUT_HANDLE_ID,
  }
}

/**
 * The frame is computed once from the members as they are now and does not follow them later. The
 * nodes themselves must be handed to the session as well, since the group holds only their ids.
 */
export function testGroup(id: string, members: readonly RuntimeNode[]): RuntimeGroup {
  // The assertion counts on the members yielding a union, so give at least one.
  const frame = groupFrameAround(unionFrames(members.map((node) => visibleNodeFrame(node)))!)
  return { id, frame, memberIds: members.map((node) => node.id), collapsed: false, title: id, zIndex: 5 }
}

export interface TestScene {
  readonly nodes?: readonly RuntimeNode[]
  readonly edges?: readonly RuntimeEdge[]
  readonly groups?: readonly RuntimeGroup[]
}

/**
 * A missing list becomes an empty one, which lets a test name only the parts of the scene it
 * needs.
 */
const byId = <Item extends { readonly id: string }>(items: readonly Item[] = []) =>
  items.map((item) => [item.id, item] as const)

/** A real store, shown at zoom 1 in 1000 × 800 pixels, with the few session operations that the engine uses. */
export function testSession({ nodes, edges, groups }: TestScene) {
  const sceneStore = createSceneStore(
    createSceneSnapshot({
      schemaVersion: SCENE_SCHEMA_VERSION,
      sceneRevision: 0,
      geometryRevision: 0,
      contentRevision: 0,
      interaction: IDLE_INTERACTION,
      viewport: { x: 0, y: 0, zoom: 1, width: 1000, height: 800, deviceScaleFactor: 1 },
      nodesById: byId(nodes),
      edgesById: byId(edges),
      groupsById: byId(groups),
    }),
  )
  const draftSyncs: string[] = []
  // One counter serves every label, so "edit:1" may be followed by "move:2" and no id comes twice
  // within a session.
  let count = 0
  const nextTransactionId = (label: string) => `${label}:${(count += 1)}`

  // Goes through the store's normal transaction path, so subscribers hear of it as they would of a
  // user's edit. The base revision is read at dispatch, which lets edits follow one another
  // without the test tracking revisions. Geometry is declared changed for every delta, whatever it
  // holds.
  function edit(delta: SceneDelta, persistence: Persistence = 'persistent-user'): void {
    const id = nextTransactionId('edit')
    const commands = [
      createDeltaCommand({
        id,
        family: 'scene',
        persistence,
        changedIds: deltaIds(delta),
        geometryChanged: true,
        delta,
      }),
    ]
    sceneStore.dispatchTransaction({
      transactionId: id,
      baseRevision: sceneStore.getSnapshot().sceneRevision,
      source: 'user',
      commands,
    })
  }

  const session: RuntimeSession = {
    sceneStore,
    nextTransactionId,
    // Syncs are only logged, in call order, for a test to read from draftSyncs.
    syncDraft: () => draftSyncs.push('draft'),
    syncViewportDraft: () => draftSyncs.push('viewport'),
    // Laid over the current viewport, so fields that the metrics leave out, such as the pan, keep
    // their values.
    setViewportMetrics: (metrics) =>
      edit({ viewport: { ...sceneStore.getSnapshot().viewport, ...metrics } }, 'transient'),
    activateBasicGroupMember: () => null,
  }
  return { ...session, edit, draftSyncs }
}

/** A material layer that shows every node where the scene has it. */
export function testMaterialLayer(hooks: DisplayHooks = createPlainCardHooks()): MaterialNodeLayer {
  // The hooks are spread first, so the members below win over any hook of the same name.
  return {
    ...hooks,
    // Null stands for no override, which makes the entry resolver fall back to the scene's own
    // frame.
    getPresentedFrame: () => null,
    getPresentedGroupFrame: () => null,
    getPresentedSlice: () => null,
    isNodePresented: () => true,
    syncGroupAccordion: () => ({ changedNodeIds: [], changedGroupIds: [], needsAnimation: false }),
    syncViewportVisibility() {},
    // With no changed ids, a quality run marks nothing dirty.
    syncViewportQuality: () => [],
    inspectCollapsedGroup: () => [],
    getPendingTextureCount: () => 0,
    dispose() {},
  }
}

/** A real frame scheduler whose frames come only when `step` is called. */
export function manualFrames(onFrame: (frame: FrameReceipt) => void = () => {}) {
  // The one pending frame callback; null while none is requested.
  let deliver: ((timestamp: number) => void) | null = null
  let revision = 0
  const scheduler = createFrameScheduler({
    owner: {},
    requestFrame(callback) {
      deliver = callback
      // A constant handle is enough, because there is a single slot and cancelling empties it
      // whatever the handle.
      return 1
    },
    cancelFrame: () => void (deliver = null),
    // The scheduler's clock stands still; only the timestamp given to step varies.
    now: () => 0,
    onFrame,
  })
  // Each mark carries a higher revision than the one before, starting at 1.
  const markDirty: MarkDirty = (kind, changedIds) =>
    void scheduler.markDirty({ kind, changedIds, revision: ++revision })

  function step(timestamp = performance.now()): void {
    const due = deliver
    // Emptied before the call, so that a frame requested during this one stays pending for the
    // next step. Clearing afterwards would lose it.
    deliver = null
    due?.(timestamp)
  }

  return { scheduler, markDirty, step, isRequested: () => deliver !== null }
}
