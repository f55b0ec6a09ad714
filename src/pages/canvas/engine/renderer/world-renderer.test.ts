/*
 * Exercises the world renderer, the retained node layer, the first-frame gate and the GPU fence
 * without a real GPU. A fake driver logs what was drawn and by which backend, while the capability
 * probe and the recovery logic are the real ones. Frame times are passed in as plain numbers, so
 * deadlines can be hit exactly. The readiness tests run on fake timers and take their sample frame
 * from the same world renderer setup.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { selectOnly } from '#shared/canvas/scene/selection.ts'
import { errorCode } from '#shared/kit/errors.ts'
import type { DirtyKind } from '../frame/frame-scheduler.ts'
import { testGroup, testNode, testSession } from '../testing.ts'
import { createFirstFrameGate } from './first-frame-gate.ts'
import type { FrameResult } from './frame-results.ts'
import { createGpuCompletionFence } from './gpu-completion-fence.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { createRetainedNodeLayer } from './retained-node-layer.ts'
import { probeWebgl2Capability } from './webgl-capability.ts'
import { createWorldRenderer } from './world-renderer.ts'

/**
 * Carries exactly what the probe looks at: this constructor name and a `texStorage2D` function.
 * Renaming it would make the frames below be refused.
 */
class WebGL2RenderingContext {
  texStorage2D() {}
}

function setUp({ ready, context = new WebGL2RenderingContext() }: { ready?: Promise<void>; context?: object } = {}) {
  const session = testSession({ nodes: [testNode('a', 0, 0)] })
  const drawn: string[] = []
  // Probed once and returned by each fake presentation, while `probeBackendCapability` looks at
  // the context afresh. A context changed later in a test is therefore noticed by the check before
  // drawing.
  const backendCapability = probeWebgl2Capability(context)
  const renderer = createWorldRenderer({
    sceneAuthority: { authorityId: 'scene', getSnapshot: session.sceneStore.getSnapshot },
    // Events without a time of their own happen at 1000.
    now: () => 1000,
    nodeLayer: createRetainedNodeLayer(),
    edgeLayer: { renderFrame() {}, dispose() {} },
    compatibilityRenderer: { renderFrame: () => ({ drawn: drawn.push('canvas2d') > 0 }), dispose() {} },
    backendDriver: {
      actualBackend: 'webgl',
      backend: 'scene-webgl',
      ready,
      render({ frameReceipt: { frameId } }) {
        drawn.push(`webgl ${frameId}`)
        return { backendCapability, frameId, status: 'presented' }
      },
      probeBackendCapability: () => probeWebgl2Capability(context),
      resizeSurfaceForViewport() {},
      setContextLifecycleHandlers() {},
      handleContextRestored() {},
      dispose() {},
    },
  })
  // The time doubles as the frame id, which is why the log reads `webgl 2600` for a frame at 2600.
  const render = (time: number, kind: DirtyKind = 'surface', sceneRevision = 0) =>
    renderer.renderFrame({
      frameReceipt: { frameId: time, timestamp: time, dirtyKinds: [kind], changedIds: [], sceneRevision },
    })
  return { renderer, render, drawn, session }
}

describe('world renderer', () => {
  // The loss at 1000 and the default timeout of 2000 put the deadline at 3000. In the first row
  // both the return and the next frame come before it. In the second the context is back in time,
  // but the frame at 3050 is not, and that alone means fallback. The third has the context return
  // on the deadline itself.
  it.each([
    [2500, 2600, 'recovered', 'webgl 2600'],
    [2900, 3050, 'fallback', 'canvas2d'],
    [3000, 3010, 'fallback', 'canvas2d'],
  ])('lost at 1000, restored at %i, next frame at %i: %s', (restoredAt, frameAt, recoveryStatus, drawing) => {
    const { renderer, render, drawn } = setUp()
    render(0)
    // Leaves no entry in the log, because a change of links alone does not redraw the nodes.
    expect(render(10, 'edge').edgeOnly).toBe(true)
    renderer.handleContextLost({ at: 1000 })
    expect(render(1500).status).toBe('context-lost')
    renderer.handleContextRestored({ at: restoredAt })
    // Also an `edge` frame, yet it must draw in full: after a loss the old picture can't be relied
    // on.
    render(frameAt, 'edge')
    expect(drawn).toEqual(['webgl 0', drawing])
    // A much later frame must not change the outcome.
    render(9000)
    expect(renderer.getRendererReceipt().recoveryStatus).toBe(recoveryStatus)
  })

  it('fails no frame that meets a lost context ahead of its event, and counts the deadline from that frame', () => {
    const context = new WebGL2RenderingContext()
    const { renderer, render } = setUp({ context })
    render(0)
    // The context now reports its loss, but no event has been sent.
    Object.assign(context, { isContextLost: () => true })
    expect(render(1000).status).toBe('context-lost')
    // The frame noticed the loss at 1000, so the deadline is 1000 + 2000 = 3000. The event at 1040
    // must not push it to 3040.
    expect(renderer.handleContextLost({ at: 1040 }).recoveryDeadline).toBe(3000)
  })

  it('renders only the latest frame of its start, even when the scene has moved on', async () => {
    const { renderer, render, drawn, session } = setUp({ ready: Promise.resolve() })
    expect([render(1).queued, render(2).queued]).toEqual([true, true])
    // Moves the scene from revision 0 to 1 while the queued frame was asked for at 0.
    session.edit({ nodeRemovals: ['a'] })
    // `ready` resolves only after the waiting frame is rendered, so the log can be read right
    // away.
    await renderer.ready
    expect(drawn).toEqual(['webgl 2'])
    // Once started, the revision is checked again, and a frame made for scene 0 is refused.
    expect(() => render(3)).toThrow('RENDERER_FRAME_SCENE_REVISION_MISMATCH: frame 0, scene 1')
  })

  it('refuses frames after a failed start and on anything but WebGL 2', async () => {
    const failed = setUp({ ready: Promise.reject(new Error('no context')) })
    await expect(failed.renderer.ready).rejects.toThrow('no context')
    expect(() => failed.render(1)).toThrow('RENDERER_WEBGL_BACKEND_INIT_FAILED')
    // An empty object is not a lost context, so the error is thrown on instead of starting a
    // recovery.
    expect(() => setUp({ context: {} }).render(1)).toThrow('BACKEND_CAPABILITY_REJECTED')
  })
})

describe('retained node layer', () => {
  it('touches only what changed, and stacks what is shown as the index picks it', () => {
    const nodes = ['a', 'b', 'c'].map((id) => testNode(id, 0, 0))
    const { sceneStore, edit } = testSession({ nodes, groups: [testGroup('g', nodes.slice(0, 2))] })
    const layer = createRetainedNodeLayer()
    const sync = () => layer.synchronize({ snapshot: sceneStore.getSnapshot() })
    const first = sceneStore.getSnapshot()
    layer.showOnly(new Set(['c', 'b']))
    // Three nodes and one group: objects are made for hidden members too, not only for `b` and
    // `c`.
    expect(sync()).toMatchObject({ reason: 'initial', created: 4 })

    layer.showOnly(new Set(['b', 'a', 'g']))
    const world = layer.getWorldContainer()
    // No frame is rendered here, so the sorting has to be asked for. The expected order differs
    // from that of the set above.
    world.sortChildren()
    expect(world.children.map(({ label }) => label)).toEqual(['group:g', 'node:a', 'node:b'])

    edit({ selection: selectOnly(first.selection, { nodeIds: ['b'] }) }, 'transient')
    expect(sync()).toMatchObject({ reason: 'selection-only', touchedIds: ['b'] })
    edit({ nodeRemovals: ['c'] })
    expect(sync()).toMatchObject({ reason: 'revision-gap', destroyed: 1, retainedNodes: 2 })
    // Two edits were made but the revision is only 1, since the transient selection does not raise
    // it. The first snapshot, at 0, is therefore older than what the layer holds.
    expect(() => layer.synchronize({ snapshot: first })).toThrow('RENDERER_NODE_LAYER_STALE_SCENE: received 0 after 1')
  })
})

it('makes the objects of the first snapshot ahead of it, and then updates only what has changed', async () => {
  const nodes = ['a', 'b', 'c', 'd'].map((id) => testNode(id, 0, 0))
  const { sceneStore, edit } = testSession({ nodes })
  const layer = createRetainedNodeLayer()
  // Prepared in two rounds, `b` ahead of the rest, to show that the order of making does not
  // decide the stacking.
  await layer.prepare(sceneStore.getSnapshot(), startSlices(0), new Set(['b']))
  await layer.prepare(sceneStore.getSnapshot(), startSlices(0))
  const world = layer.getWorldContainer()
  world.sortChildren()
  expect(world.children.map(({ label }) => label)).toEqual(['node:a', 'node:b', 'node:c', 'node:d'])
  edit({ nodeUpserts: new Map([['b', testNode('b', 50, 0)]]), nodeRemovals: ['c'] })
  // What a group's stack does to "d" stands in no node.
  const receipt = layer.synchronize({ snapshot: sceneStore.getSnapshot(), changedIds: ['d'] })
  // Preparing is no synchronization, so this first one still reports `initial`. With `c` gone,
  // `a`, `b` and `d` remain.
  expect(receipt).toMatchObject({ reason: 'initial', created: 1, updated: 2, destroyed: 1, retainedNodes: 3 })
})

describe('readiness', () => {
  beforeEach(() => void vi.useFakeTimers())

  function setUpGate(pendingAtFirst: number, hadPendingWork = false) {
    const state = { pending: pendingAtFirst, requests: 0, gpuWaits: 0, ready: false }
    const gate = createFirstFrameGate({
      getPendingTextureCount: () => state.pending,
      hadPendingWork: () => hadPendingWork,
      requestPresentation: () => (state.requests += 1),
      waitForGpuCompletion: async () => void (state.gpuWaits += 1),
      isDisposed: () => false,
    })
    void gate.promise.then(() => (state.ready = true))
    // A real, fully presented WebGL frame, which the tests pass as it is or spoil in one property.
    return { gate, state, frame: setUp().render(1) }
  }

  it('waits out the grace when nothing had to load, and counts only full WebGL frames', async () => {
    const { gate, state, frame } = setUpGate(0)
    const others: Partial<FrameResult>[] = [{ edgeOnly: true }, { queued: true }, { backend: 'canvas2d-compat' }]
    // Each variant spoils the frame in one way, and the gate must turn down all three.
    expect(others.some((other) => gate.markFirstFrameDone({ ...frame, ...other }))).toBe(false)
    gate.markFirstFrameDone(frame)
    // The user, or a time server, sets the clock back.
    vi.setSystemTime(0)
    // The grace is 700 ms: nothing at 699, ready one millisecond later, whatever the wall clock
    // says.
    await vi.advanceTimersByTimeAsync(699)
    expect(state.ready).toBe(false)
    await vi.advanceTimersByTimeAsync(1)
    expect(state).toMatchObject({ ready: true, gpuWaits: 1 })
  })

  it('needs no grace when everything had loaded before the first frame', async () => {
    const { gate, state, frame } = setUpGate(0, true)
    gate.markFirstFrameDone(frame)
    await vi.advanceTimersByTimeAsync(0)
    expect(state).toMatchObject({ ready: true, requests: 0 })
  })

  it('asks once for a frame with everything loaded, and then needs no grace', async () => {
    const { gate, state, frame } = setUpGate(2)
    gate.markFirstFrameDone(frame)
    // Loading ends after the first frame, so that frame lacked the textures. The gate has to ask
    // for another and stay closed until it is marked.
    state.pending = 0
    await vi.advanceTimersByTimeAsync(300)
    expect(state).toMatchObject({ ready: false, requests: 1 })
    gate.markFirstFrameDone(frame)
    await vi.advanceTimersByTimeAsync(0)
    expect(state.ready).toBe(true)
  })

  it.each([
    [1, 'done'],
    [2, 'RENDERER_GPU_COMPLETION_TIMEOUT'],
    [3, 'RENDERER_GPU_WAIT_FAILED'],
  ])('ends a GPU wait whose fence answers %i with %s', async (answer, outcome) => {
    const deleteSync = vi.fn<() => void>()
    const gl = {
      ALREADY_SIGNALED: 1,
      TIMEOUT_EXPIRED: 2,
      isContextLost: () => false,
      fenceSync: () => ({}),
      flush() {},
      clientWaitSync: () => answer,
      deleteSync,
    }
    // The fence reads the faked clock, so its timeout passes as the timers are advanced.
    const fence = createGpuCompletionFence({ getContext: () => gl as never, isDisposed: () => false, now: Date.now })
    // Both outcomes become a plain value here, before time moves, so a rejection never goes
    // unhandled.
    const wait = fence.wait().then(() => 'done', errorCode)
    await vi.advanceTimersByTimeAsync(7520)
    expect(await wait).toBe(outcome)
    // The sync object must be freed exactly once, whether the wait succeeds, times out or fails.
    expect(deleteSync).toHaveBeenCalledTimes(1)
  })
})
