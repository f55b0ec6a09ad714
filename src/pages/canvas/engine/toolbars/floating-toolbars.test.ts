/*
 * Checks where toolbars land and which of them are visible. The placement tables call
 * placeNodeToolbar directly, the add bar cases read the transform that a positioner writes to a
 * real element, and the last test drives createFloatingToolbars with a scene session. That last
 * test shares its elements across all steps, so each expectation also proves that the toolbars of
 * the previous selection were hidden again.
 */
import { describe, expect, it } from 'vitest'
import { selectOnly, type SelectionIds } from '#shared/canvas/scene/selection.ts'
import { multiSelectionKey } from '../constants.ts'
import { testGroup, testMaterialLayer, testNode, testSession } from '../testing.ts'
import { createFloatingToolbars } from './floating-toolbars.ts'
import { placeNodeToolbar } from './toolbar-placement.ts'
import { createToolbarPositioner } from './toolbar-positioner.ts'

describe('toolbar placement', () => {
  // With the frame at y, the toolbar has y − 60 pixels to spare above it.
  it.each([
    [60, 100, null, 'above', 8],
    [59, 100, null, 'below', 167],
    [36, 100, 'above', 'above', 8],
    [35, 100, 'above', 'below', 143],
    [83, 100, 'below', 'below', 191],
    [84, 100, 'below', 'above', 32],
    [70, 700, 'below', 'above', 18],
    [30, 900, null, 'above', 8],
    [-200, 950, null, 'below', 748],
  ] as const)('frame at %i, %i high, before %s: %s at %i', (y, height, previousSide, side, top) => {
    // The numbers follow from a margin and a gap of 8, a height of 44 and a hysteresis of 24. At y
    // 59 the room above is one pixel short, so the top becomes 59 + 100 + 8 = 167. After 'above'
    // the side holds down to y 36, and after 'below' it returns from y 84.
    const placement = placeNodeToolbar({
      actionCount: 3,
      nodeFrame: { x: -80, y, width: 100, height },
      viewport: { x: 0, y: 0, zoom: 1, deviceScaleFactor: 1 },
      boundary: { x: 0, y: 0, width: 1000, height: 800 },
      titleClearanceWorld: 0,
      containVertically: true,
      previousSide,
    })
    expect(placement).toMatchObject({ side, top, left: 8 })
  })

  it.each([
    [300, 300, { top: 220 }],
    [300, 20, { top: 8 }],
    [300, -90, { top: 8 }],
    [300, -110, null],
    [1100, 300, null],
  ])('of one node at %i, %i is above it, inside the canvas, and gone with the node: %j', (x, y, expected) => {
    // Without containVertically the side below is not considered. The default title clearance
    // gives 300 − 28 − 8 − 44 = 220. At y −90 ten pixels of the node are still in view, at −110
    // none.
    const placement = placeNodeToolbar({
      actionCount: 3,
      nodeFrame: { x, y, width: 100, height: 100 },
      viewport: { x: 0, y: 0, zoom: 1, deviceScaleFactor: 1 },
      boundary: { x: 0, y: 0, width: 1000, height: 800 },
    })
    expect(placement && { top: placement.top }).toEqual(expected)
  })

  it.each([
    [1000, 'clamp(202px, 300px,', ' 8px, 0)'],
    [440, 'clamp(var(--canvas-v3-node-toolbar-safe-left, 8px), 158px,', ' 60px, 0)'],
  ])('beside the add bar, and below it in a canvas of %i pixels', (width, x, y) => {
    const element = document.createElement('div')
    // The toolbar is 274 pixels wide, so centring gives 387 + (100 − 274) / 2 = 300. In 440 pixels
    // it must end at 432, which moves it to 158.
    createToolbarPositioner(element).render({
      anchorId: 'a',
      actionCount: 4,
      showTypeLabels: true,
      nodeFrame: { x: 387, y: 60, width: 100, height: 100 },
      viewport: { x: 0, y: 0, zoom: 1, deviceScaleFactor: 1 },
      boundary: { x: 0, y: 0, width, height: 800 },
    })
    expect(element.style.transform).toContain(x)
    expect(element.style.transform).toContain(y)
  })

  it('shows a toolbar only for the selection that it was built for', () => {
    const nodes = [testNode('a', 100, 300), testNode('b', 400, 300)]
    const { sceneStore, edit } = testSession({ nodes, groups: [testGroup('g', nodes)] })
    const element = (data: Record<string, string>) => {
      const made = document.createElement('div')
      Object.assign(made.dataset, { actionCount: '2', ...data })
      return made
    }
    const elements = {
      node: element({}),
      multi: element({ selectionKey: 'old' }),
      outline: element({}),
      group: element({ groupId: 'g', selectionKey: 'g' }),
    }
    const toolbars = createFloatingToolbars({
      presented: testMaterialLayer(),
      getNodeToolbarElement: () => elements.node,
      getMultiSelectionToolbarElement: () => elements.multi,
      getMultiSelectionOutlineElement: () => elements.outline,
      getGroupToolbarElement: () => elements.group,
    })
    function shownFor(ids: SelectionIds): string[] {
      edit({ selection: selectOnly(sceneStore.getSnapshot().selection, ids) }, 'transient')
      toolbars.position(sceneStore.getSnapshot())
      return Object.entries(elements).flatMap(([name, { style }]) => (style.visibility === 'visible' ? name : []))
    }
    expect(shownFor({ nodeIds: ['a'] })).toEqual(['node'])
    expect(shownFor({ groupIds: ['g'] })).toEqual(['group'])
    expect(shownFor({ nodeIds: ['b', 'a'] })).toEqual([])
    // The key is made from the ids in another order than they are selected in below, and must
    // still match.
    elements.multi.dataset.selectionKey = multiSelectionKey(['a', 'b'])
    expect(shownFor({ nodeIds: ['b', 'a'] })).toEqual(['multi', 'outline'])
    elements.node.dataset.actionCount = '0'
    expect(shownFor({ nodeIds: ['a'] })).toEqual([])
  })
})
