import { describe, expect, it, vi } from 'vitest'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { sceneEntries, syncSceneEntries } from '../frame/scene-entries.ts'
import { createSpatialIndex, type SpatialIndex } from '../frame/spatial-index.ts'
import { createRenderFailureReport } from '../renderer/render-failure-report.ts'
import { createRetainedNodeLayer } from '../renderer/retained-node-layer.ts'
import { manualFrames, testMaterialLayer, testNode, testSession } from '../testing.ts'
import { createFrameLoop, type FrameLoop } from './frame-loop.ts'
import { followScene } from './scene-follower.ts'
import { createVisibleItemTracker } from './visible-items.ts'

function setUp() {
  const session = testSession({ nodes: [testNode('near', 0, 0), testNode('far', 5000, 0)] })
  const { getSnapshot } = session.sceneStore
  // The callback reads `loop` only when a frame is delivered, so it may be named before it exists.
  const { markDirty, step, isRequested } = manualFrames((frame) => loop.onFrame(frame))
  const spatialIndex = createSpatialIndex(sceneEntries(getSnapshot()))
  // Wraps the real query, so results stay true while the calls can be counted.
  const query = vi.fn<SpatialIndex['query']>(spatialIndex.query)
  const refreshEntries = (snapshot: SceneSnapshot, ids: readonly string[]) =>
    syncSceneEntries(spatialIndex, snapshot, ids)
  const nodeLayer = createRetainedNodeLayer()
  const calls: string[] = []
  const note = (name: string) => () => void calls.push(name)
  // Tests change these fields between steps; the fakes below read them afresh in each frame.
  const state = { broken: false, preparing: false, failures: [] as (string | null)[], drawnIds: [] as string[] }
  const loop: FrameLoop = createFrameLoop({
    getSnapshot,
    markDirty,
    materialLayer: testMaterialLayer(),
    nodeLayer,
    visibleItems: createVisibleItemTracker({ get: spatialIndex.get, query }),
    refreshEntries,
    groupUnderlay: { render: () => note('underlay')() as never },
    renderer: {
      // Throws before it synchronizes the node layer, so a broken frame leaves the old picture in
      // place.
      renderFrame({ frameReceipt: { changedIds, frameId }, fullScene }) {
        if (state.broken) throw new RangeError('broken')
        calls.push('world')
        state.drawnIds = [...changedIds]
        nodeLayer.synchronize({ snapshot: getSnapshot(), changedIds, fullScene })
        return { status: 'presented', backend: 'scene-webgl', frameId }
      },
    },
    isPreparing: () => state.preparing,
    toolbars: { position: note('toolbars') },
    qualityRun: { request() {}, syncInteraction() {} },
    firstFrameGate: { markFirstFrameDone: (result) => result !== null },
    failures: createRenderFailureReport({
      isDisposed: () => false,
      markDirty,
      onChange: (failure) => state.failures.push(failure && failure.errorName),
    }),
    getConnectionPreview: () => null,
    domRegistry: {
      syncInteraction: (kind) => calls.push(kind),
      syncWorldTransform: note('transform'),
      syncNodeFrames: note('frames'),
      syncOcclusion: note('occlusion'),
      syncViewportQuality() {},
    },
  })
  // From here on a scene edit marks itself, which is why some tests step without calling
  // `markDirty`.
  followScene({ sceneStore: session.sceneStore, refreshEntries, markDirty })
  // An interaction mark alone would only place toolbars; the first frame does everything because
  // the loop starts with a full scene.
  markDirty('interaction')
  step()
  // Gives each shown node as its label and x, such as `node:near@0`.
  const shown = () => nodeLayer.getWorldContainer().children.map(({ label, x }) => `${label}@${x}`)
  return { ...session, getSnapshot, markDirty, step, isRequested, calls, state, query, shown }
}

describe('frame loop', () => {
  it.each([
    ['viewport', 'underlay world transform occlusion toolbars idle'],
    ['drag', 'underlay world frames occlusion toolbars idle'],
    ['edge', 'world idle'],
    ['animation', 'world idle'],
    ['interaction', 'toolbars idle'],
  ] as const)('does everything in the first frame, and then for "%s" only: %s', (kind, expected) => {
    const { calls, markDirty, step, isRequested } = setUp()
    // `splice(0)` empties the list while reading it, so the later check sees the second frame
    // alone.
    expect(calls.splice(0).join(' ')).toBe('underlay world transform frames occlusion toolbars idle')
    markDirty(kind)
    step()
    // The false proves that a finished frame does not ask for another one by itself.
    expect([calls.join(' '), isRequested()]).toEqual([expected, false])
  })

  it('follows edits that nobody marked, and asks the index when the view leaves its margin, and once for what lies ahead', () => {
    const { edit, getSnapshot, step, query, shown } = setUp()
    const panTo = (x: number) => {
      edit({ viewport: { ...getSnapshot().viewport, x } })
      step()
    }
    // Together with the one in `setUp` that makes four frames, yet only two queries.
    for (const x of [-10, -60, -100]) panTo(x)
    expect([shown(), query.mock.calls.length]).toEqual([['node:near@0'], 2])
    panTo(-4500)
    expect(shown()).toEqual(['node:far@5000'])
    // One edit moves `near` into view and removes `far`, so the index must take in both before
    // visibility is worked out.
    edit({ nodeUpserts: new Map([['near', testNode('near', 4600, 0)]]), nodeRemovals: ['far'] })
    step()
    expect(shown()).toEqual(['node:near@4600'])
  })

  it('draws nothing while the canvas is prepared, and then all that was marked meanwhile', () => {
    const { markDirty, step, state, calls } = setUp()
    // The frame in `setUp` has already been confirmed, so the frames below are partial and their
    // ids count.
    state.preparing = true
    calls.splice(0)
    for (const id of ['near', 'far']) {
      markDirty('surface', [id])
      step()
    }
    expect(calls).not.toContain('world')
    state.preparing = false
    // Carries no ids: `near` and `far` can only come from the two frames that drew nothing.
    markDirty('surface')
    step()
    expect(state.drawnIds).toEqual(['near', 'far'])
    markDirty('surface')
    step()
    // The carried ids are gone once a frame has drawn them.
    expect(state.drawnIds).toEqual([])
  })

  it('shows a failure once, retries once, and still draws what the failed frames carried', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const { edit, markDirty, step, isRequested, state, shown } = setUp()
    state.broken = true
    edit({ nodeUpserts: new Map([['near', testNode('near', 40, 0)]]) })
    step()
    expect(isRequested()).toBe(true)
    // The second failure in a row asks for no further frame, and `near` still stands at 0 although
    // the scene has it at 40.
    step()
    expect([isRequested(), shown()]).toEqual([false, ['node:near@0']])
    state.broken = false
    // Names only `far`, so `near` reaches 40 through the work kept from the failed frames.
    markDirty('selection', ['far'])
    step()
    // Two failed frames give one report, and the null withdraws it after the first success.
    expect([shown(), state.failures]).toEqual([['node:near@40'], ['RangeError', null]])
  })
})
