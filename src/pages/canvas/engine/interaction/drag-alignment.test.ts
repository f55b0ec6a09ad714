/*
 * Tests snapping and guide drawing together, with a 100 by 50 box dragged from the origin towards
 * a target whose left edge, centre and right edge are at 501, 601 and 701.
 */
import { describe, expect, it } from 'vitest'
import { createAlignmentGuideRenderer } from './alignment-guides.ts'
import { buildAlignmentLines, measureMovingBounds, resolveDragAlignment } from './drag-alignment.ts'

describe('drag alignment', () => {
  const snapshot = {
    movingBounds: measureMovingBounds([{ nodeId: 'moving', x: 0, y: 0, width: 100, height: 50 }]),
    x: buildAlignmentLines('x', [{ nodeId: 'target', x: 501, y: 300, width: 200, height: 50 }]),
    y: buildAlignmentLines('y', []),
  }

  // At x 702 the left edge is 1 from the target's right edge, yet the grid decides, as unlike
  // edges never meet. At 466 the left edges are 35 apart, beyond the cap of 28.
  it.each([
    ['left edges', 497, 1, 501, 'start'],
    ['centres', 555, 1, 551, 'center'],
    ['right edges', 598, 1, 601, 'end'],
    ['a left edge never with a right one', 702, 1, 704, undefined],
    ['from further away when zoomed out', 481, 0.25, 501, 'start'],
    ['no further than the world cap', 466, 0.05, 464, undefined],
  ])('aligns %s', (_, x, zoom, deltaX, kind) => {
    // There are no horizontal lines, so y goes from 13 to the grid's 16 in every case.
    const result = resolveDragAlignment({ rawDelta: { x, y: 13 }, snapshot, zoom })
    expect([result.deltaX, result.deltaY, result.verticalGuide?.kind]).toEqual([deltaX, 16, kind])
  })

  it('draws the guide across both nodes', () => {
    const element = document.createElement('div')
    const guides = createAlignmentGuideRenderer(element)
    // The offset of 500 snaps to 501, which is drawn at 501 * 2 + 10 = 1012.
    guides.render(resolveDragAlignment({ rawDelta: { x: 500, y: 0 }, snapshot, zoom: 2 }), { x: 10, y: 20, zoom: 2 })
    const read = (name: string) => element.style.getPropertyValue(`--canvas-v3-guide-${name}`)
    expect([element.hidden, ...['v-x', 'v-y', 'v-height', 'h-visible'].map(read)]).toEqual([
      false,
      '1012px',
      '4px',
      '732px',
      '',
    ])
  })
})
