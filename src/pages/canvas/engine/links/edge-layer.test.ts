import { describe, expect, it, vi } from 'vitest'
import { selectOnly } from '#shared/canvas/scene/selection.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { testEdge, testNode, testSession } from '../testing.ts'
import { createEdgeLayer } from './edge-layer.ts'

function setUp(reducedMotion = false) {
  // Two columns 600 apart and three rows 250 apart: index 3 lies at (600, 250). Each link below
  // joins the two nodes of one row.
  const nodes = Array.from({ length: 6 }, (_, index) =>
    testNode(`n${index}`, (index % 2) * 600, Math.floor(index / 2) * 250),
  )
  const session = testSession({ nodes, edges: [testEdge('n0', 'n1'), testEdge('n2', 'n3'), testEdge('n4', 'n5')] })
  const counts = { paths: 0, strokes: 0, frames: 0 }
  const onLinkDraw = vi.fn()
  // The callback is never run, so `frames` is the number of requests still pending: a request adds
  // one, a cancel takes one off.
  vi.stubGlobal('requestAnimationFrame', () => (counts.frames += 1))
  vi.stubGlobal('cancelAnimationFrame', () => (counts.frames -= 1))
  vi.stubGlobal(
    'Path2D',
    class {
      /**
       * The field initializer runs once per `new Path2D()`, which makes `paths` the number of
       * paths constructed.
       */
      number = (counts.paths += 1)
      moveTo() {}
      bezierCurveTo() {}
    },
  )
  const drawing: Record<string | symbol, unknown> = {
    stroke: () => (counts.strokes += 1),
    createLinearGradient: () => ({ addColorStop() {} }),
  }
  // A method that isn't listed in `drawing` answers as a function that does nothing. Assignments
  // such as `lineWidth` simply land on `drawing`.
  const context = new Proxy(drawing, { get: (target, name) => target[name] ?? (() => {}) })
  const canvas = Object.assign(document.createElement('canvas'), { getContext: () => context })
  const layer = createEdgeLayer({
    canvas,
    isEndlessMotionCalm: () => reducedMotion,
    getHoveredEdgeId: () => '',
    performanceInstrumentation: { onLinkDraw },
  })
  const scene = session.sceneStore.getSnapshot
  const render = (changedIds: string[] = []) =>
    layer.renderFrame({
      frameReceipt: { frameId: 1, timestamp: 0, dirtyKinds: ['surface'], changedIds },
      fullScene: false,
      preview: null,
      snapshot: scene(),
    })
  return { ...session, scene, layer, counts, onLinkDraw, render }
}

describe('link layer', () => {
  it('strokes all resting links at once, and the same path again after a small pan', () => {
    const { edit, scene, counts, render } = setUp()
    render()
    edit({ viewport: { ...scene().viewport, x: 30 } })
    render()
    // Three idle links share one style and therefore one path. The pan leaves the list of resting
    // links as it was, so the second stroke uses that path again.
    expect(counts).toEqual({ paths: 1, strokes: 2, frames: 0 })
  })

  it('clears the last link away, and then leaves its surface alone until there is one again', () => {
    const { edit, onLinkDraw, render } = setUp()
    render()
    // The spy is emptied first, so the answer counts only the draw that this one change caused.
    const draws = (change: Parameters<typeof edit>[0]) => {
      onLinkDraw.mockClear()
      edit(change)
      render()
      return onLinkDraw.mock.calls.length
    }
    // The three steps build on each other and must run in this order: the first has old strokes to
    // clear, the second finds the surface already blank, the third has a link to draw again. The
    // inner `setUp` reports to a spy of its own and doesn't disturb the count.
    expect([
      draws({ edgeRemovals: ['n0>n1', 'n2>n3', 'n4>n5'] }),
      draws({ selection: selectOnly(setUp().scene().selection, { nodeIds: ['n0'] }) }),
      draws({ edgeUpserts: new Map([['n0>n1', testEdge('n0', 'n1')]]) }),
    ]).toEqual([1, 0, 1])
  })

  it.each([
    [false, 1],
    [true, 0],
  ])('with reduced motion %s asks for %i frames while a linked node is selected', (reducedMotion, frames) => {
    const { edit, scene, counts, render } = setUp(reducedMotion)
    edit({ selection: selectOnly(scene().selection, { nodeIds: ['n0'] }) })
    render()
    expect(counts.frames).toBe(frames)
    // Without a selected node no light moves, so the pending request has to be cancelled, not just
    // left to run out.
    edit({ selection: selectOnly(scene().selection, {}) })
    render()
    expect(counts.frames).toBe(0)
  })

  it('draws what was prepared before the first frame, also when the scene has changed since', async () => {
    const { edit, scene, layer, render } = setUp()
    await layer.prepare(scene(), startSlices(0))
    // The node moves after the preparation but before any frame, so the prepared routes no longer
    // fit and the first frame has to route anew.
    edit({ nodeUpserts: new Map([['n1', testNode('n1', 600, -200)]]) })
    const prepared = setUp()
    await prepared.layer.prepare(prepared.scene(), startSlices(0))
    const endsOf = (frame: ReturnType<typeof render>) =>
      [...frame.still, ...frame.moving].map(({ geometry }) => geometry.bezier.end.y)
    const [moved, still] = [endsOf(render()), endsOf(prepared.render())]
    expect(still).toEqual(endsOf(setUp().render()))
    // n1 went from y 0 to y -200, so only the end of the first link rises by 200.
    expect(moved).toEqual([still[0]! - 200, ...still.slice(1)])
  })

  it('hits links where they are after moves and removals', () => {
    const { edit, layer, render } = setUp()
    const everywhere = { minX: -9999, minY: -9999, maxX: 9999, maxY: 9999 }
    const middle = render().still.find(({ edge }) => edge.id === 'n0>n1')!.geometry.arcSamples[16]!.point
    expect(layer.hitTest({ x: middle.x, y: middle.y + 5 })).toBe('n0>n1')
    edit({ nodeUpserts: new Map([['n1', testNode('n1', 600, -2000)]]), edgeRemovals: ['n2>n3'] })
    // Only the moved node has to be named. The removed link is found by comparing the links of the
    // two snapshots.
    render(['n1'])
    // With one end raised by 2000 and the other fixed, the middle of the curve rises by half of
    // that, 1000.
    expect([layer.hitTest(middle), layer.hitTest({ x: middle.x, y: middle.y - 1000 })]).toEqual([null, 'n0>n1'])
    expect(layer.findIntersecting(everywhere).sort()).toEqual(['n0>n1', 'n4>n5'])
  })
})
