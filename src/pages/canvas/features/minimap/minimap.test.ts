/*
 * Checks the minimap's world window and the navigation on one small scene, without a DOM. The
 * tests share one `model` built at the top, and `navigation` wires a fresh instance to it that
 * records its calls in `moves`. Nothing applies those calls to the scene, so every gesture starts
 * from the same view.
 */
import { expect, it } from 'vitest'
import { testGroup, testNode, testScene } from '#shared/canvas/testing.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { testViewport } from '../../testing.ts'
import { createMinimapModelBuilder } from './minimap-model.ts'
import { createMinimapNavigation } from './minimap-navigation.ts'

const PANEL = { width: 200, height: 120 }
const members = [testNode('material', 'a', { x: 2000, y: 1000 }), testNode('material', 'b', { x: 3000, y: 1000 })]
const nodes = [...members, testNode('material', 'far', { x: 6000, y: 4000 })]
const scene = { ...testScene({ nodes, groups: [testGroup('g', members)] }), viewport: testViewport() }
const build = createMinimapModelBuilder()
const model = build(scene, PANEL)
const centreOf = ({ x, y, width, height }: Frame) => ({ x: x + width / 2, y: y + height / 2 })
const shifted = ({ x, y }: Point, by: number) => ({ x: x + by, y })

function navigation() {
  const moves: unknown[] = []
  // `push` returns the new length, so the answer is true and a "begin" counts as accepted.
  const navigate = ({ x, y }: Point, mode: string) => moves.push([mode, Math.round(x), Math.round(y)]) > 0
  return {
    moves,
    ...createMinimapNavigation({
      getModel: () => model,
      getViewport: () => scene.viewport,
      navigate,
      goHome: () => moves.push('home'),
    }),
  }
}

it('keeps its window while the view is inside, grows it beyond, and wants it back afterwards', () => {
  const pannedTo = (x: number) =>
    build({ ...scene, viewport: testViewport({ x }) }, { ...PANEL, previousWorldBounds: model.worldBounds })
  // `toBe` asks for the very same object, not merely equal bounds.
  expect(pannedTo(-3000).worldBounds).toBe(model.worldBounds)
  const grown = pannedTo(-200_000)
  expect(grown.containsViewport(scene.viewport) && grown.shouldRebaseViewport(scene.viewport)).toBe(true)
  expect(grown.nodeRects[0]).toMatchObject({ width: 1.5, height: 1.5 })
  expect(model.shouldRebaseViewport(scene.viewport)).toBe(false)
})

it('jumps to the group of a clicked member, and keeps the view inside the window', () => {
  const map = navigation()
  // The second point hits nothing and lies outside the panel, so its centre is clamped, to (350,
  // 150).
  for (const point of [centreOf(model.nodeRects[0]!), { x: -50, y: -50 }]) {
    map.press(1, point, false)
    map.release(1, point)
  }
  const group = centreOf(scene.groupsById.get('g')!.frame)
  expect(map.moves).toEqual([
    ['animate', group.x, group.y],
    ['animate', 350, 150],
  ])
})

it('drags the view by the grabbed point; a still grab and a drag elsewhere do nothing', () => {
  const map = navigation()
  // Two pixels off the centre, so a drag that forgot the grab offset would end 2 pixels too far.
  const grabbed = shifted(centreOf(model.viewportRect), 2)
  for (const [onViewport, distance] of [
    [true, 0],
    [false, 20],
    [true, 10],
  ] as const) {
    map.press(1, grabbed, onViewport)
    map.move(1, shifted(grabbed, distance))
    map.release(1, shifted(grabbed, distance))
  }
  map.pressKey('ArrowRight')
  map.pressKey('Home')
  // The release repeats the last move, hence the "update" with the same x. The arrow steps 10
  // pixels from the unmoved view and so reaches that x too.
  const x = Math.round(500 + 10 / model.worldToMapScale)
  expect(map.moves).toEqual([['begin', x, 300], ['update', x, 300], ['commit', x, 300], ['animate', x, 300], 'home'])
})
