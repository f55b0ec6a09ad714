/*
 * Checks the geometry of covered rectangles by area, and the registry by the styles it writes on
 * real elements. The registry gets its presented frames and slices from maps that each test fills,
 * and the tests call the sync methods themselves where a frame loop would.
 */
import { expect, it } from 'vitest'
import { testNode, testScene } from '#shared/canvas/testing.ts'
import type { Frame } from '#shared/canvas/types.ts'
import type { PresentedSlice } from '../../engine/ports.ts'
import { testViewport } from '../../testing.ts'
import { createNodeElementRegistry } from './node-element-registry.ts'
import { areaOf, visiblePieces } from './occlusion.ts'

/**
 * Both maps start empty, so the registry falls back to the frames in the scene until a test
 * presents something. The class on the element matters: `tabIndex` is set only on elements that
 * have it.
 */
function setUp() {
  const scene = testScene({ nodes: [testNode('material', 'lower'), testNode('material', 'upper', { x: 900 })] })
  const presented = new Map<string, Frame>()
  const slices = new Map<string, PresentedSlice>()
  const registry = createNodeElementRegistry({
    getSnapshot: () => scene,
    getPresentedFrame: (id) => presented.get(id) ?? null,
    getPresentedSlice: (id) => slices.get(id) ?? null,
    isNodePresented: () => true,
  })
  return {
    scene,
    presented,
    slices,
    registry,
    element: Object.assign(document.createElement('div'), { className: 'canvas-v3-node-hit' }),
  }
}

const SQUARE = { x: 0, y: 0, width: 100, height: 100 }
// The expected areas are worked out by hand. The band leaves 60 × 100. The rounded corner covers
// 50 × 50 but gives back the tip outside its arc, 20² - π × 20² / 4, or about 86. The disc's
// radius of 99 is cut to 10, half its side.
it.each([
  ['a straight band', [{ x: 60, y: -50, width: 200, height: 200, radius: 14 }], 6000],
  ['a rounded corner', [{ x: 50, y: 50, width: 200, height: 200, radius: 20 }], 7500 + 400 - Math.PI * 100],
  ['a disc in the middle', [{ x: 40, y: 40, width: 20, height: 20, radius: 99 }], 10_000 - Math.PI * 100],
  [
    'two halves',
    [
      { ...SQUARE, x: -50, radius: 0 },
      { ...SQUARE, x: 50, radius: 0 },
    ],
    0,
  ],
])('leaves what %s does not cover', (_, occluders, area) => {
  // A precision of -1 accepts an error below 5, which is needed because each arc is approximated
  // by straight chords.
  expect(visiblePieces(SQUARE, occluders).reduce((sum, piece) => sum + areaOf(piece), 0)).toBeCloseTo(area, -1)
})

it('clips an element under a higher node, makes it inert when nothing is left, and frees it again', () => {
  const { scene, presented, registry, element } = setUp()
  const upper = document.createElement('div')
  const unregister = registry.registerNodeElement('lower', element, { occlusion: true })
  registry.registerNodeElement('upper', upper, { occlusion: true })
  // Moves only the presented frame of the upper node; the scene stays the same throughout.
  const under = (cover: Frame) => {
    presented.set('upper', cover)
    registry.syncOcclusion(scene)
    return [element.style.clipPath.slice(0, 5), element.inert, upper.style.clipPath]
  }
  // In turn: no overlap, a partial cover, and a full cover, where only the last makes the element
  // inert. The upper element stays unclipped each time.
  expect(under({ x: 480, y: 0, width: 100, height: 100 })).toEqual(['', false, ''])
  expect(under(SQUARE)).toEqual(['path(', false, ''])
  expect(under({ x: -20, y: -20, width: 600, height: 600 })).toEqual(['inset', true, ''])
  // Releasing must undo the full clip, or the element would stay hidden and inert.
  unregister()
  expect([element.style.clipPath, element.inert]).toEqual(['', false])
})

it('follows the presented frame, and takes a folded member out of the tab order', () => {
  const { scene, presented, slices, registry, element } = setUp()
  registry.registerNodeElement('lower', element, { syncSize: false })
  const visibleFrame = { ...SQUARE, x: 30 }
  presented.set('lower', visibleFrame)
  slices.set('lower', {
    nodeId: 'lower',
    groupId: 'g',
    role: 'slice',
    visibleFrame,
    contentFrame: SQUARE,
    targetCollapsed: true,
    transitioning: false,
  })
  // With `syncSize` off the width stays unset. The content offset is 0 - 30 = -30px, as the
  // content starts left of the visible part.
  registry.syncNodeFrames(scene, ['lower'])
  expect([
    element.style.left,
    element.style.width,
    element.tabIndex,
    element.style.getPropertyValue('--canvas-v3-accordion-content-x'),
  ]).toEqual(['30px', '', -1, '-30px'])
  slices.clear()
  // Without ids the sync covers every registered node, and the missing slice takes the marks off
  // again.
  registry.syncNodeFrames(scene)
  expect([element.tabIndex, element.hasAttribute('data-canvas-v3-accordion-role')]).toEqual([0, false])
})

it('tells its listeners only of real changes', () => {
  const { registry } = setUp()
  const heard: string[] = []
  registry.subscribeViewport(({ x }) => heard.push(`view ${x}`))
  registry.subscribeViewportLod((zoom) => heard.push(`zoom ${zoom}`))
  // The first call tells the zoom before the view, the second has equal values and stays silent,
  // and the third changes x only, so no zoom is told.
  for (const x of [1, 1, 2]) registry.syncWorldTransform(testViewport({ x }))
  expect(heard).toEqual(['zoom 1', 'view 1', 'view 2'])
})
