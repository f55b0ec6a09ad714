/*
 * Runs selection commands against one shared start selection, and fits bounds into a small
 * viewport whose results can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { applySelectionCommand, createSelection, type SelectionCommand } from './selection.ts'
import { fitViewportToBounds } from './viewport.ts'

const node = (id: string) => ({ kind: 'node', id }) as const
/**
 * The empty id is dropped and the revision cut to 2, so each case starts from a, b and g with b as
 * primary.
 */
const start = createSelection({
  nodeIds: ['a', 'b', ''],
  groupIds: ['g'],
  primaryTarget: node('b'),
  selectionRevision: 2.7,
})

// Ids are joined as nodes, edges, groups. A revision still at 2 means that the command changed
// nothing.
test.each<[SelectionCommand, string, string | undefined, number]>([
  [{ type: 'selection.clear' }, '', undefined, 3],
  [{ type: 'selection.single', target: node('c') }, 'c', 'c', 3],
  [{ type: 'selection.single', target: node('b'), mode: 'toggle' }, 'ag', 'a', 3],
  [{ type: 'selection.box', targets: [node('c')], mode: 'add' }, 'abcg', 'b', 3],
  [{ type: 'selection.multi', targets: [node('a')], mode: 'add' }, 'abg', 'b', 2],
  [{ type: 'selection.multi', targets: [node('a'), node('b')], mode: 'remove' }, 'g', 'g', 3],
  [{ type: 'selection.relationship', edgeIds: ['e'] }, 'e', 'e', 3],
  [{ type: 'selection.primary', target: node('a') }, 'abg', 'a', 3],
  [{ type: 'selection.primary', target: node('c') }, 'abg', 'b', 2],
])('%j selects "%s"', (command, ids, primaryId, revision) => {
  const { nodeIds, edgeIds, groupIds, primaryTarget, selectionRevision } = applySelectionCommand(start, command)
  expect([[...nodeIds, ...edgeIds, ...groupIds].join(''), primaryTarget?.id, selectionRevision]).toEqual([
    ids,
    primaryId,
    revision,
  ])
})

test('a fit centres the bounds in the room that the insets leave', () => {
  const viewport = { x: 5, y: 5, zoom: 1, width: 300, height: 100, deviceScaleFactor: 1 }
  const bounds = { minX: 0, minY: 0, maxX: 100, maxY: 40 }
  // Padding leaves 280 by 80, so the height decides: 80 / 40 = 2. Centring gives x = 150 - 100 and
  // y = 50 - 40.
  expect(fitViewportToBounds(bounds, viewport, { padding: 10 })).toMatchObject({ zoom: 2, x: 50, y: 10 })
  // The room now spans 110 to 290, with its centre at 200; half the width of 100 comes off.
  expect(fitViewportToBounds(bounds, viewport, { padding: 10, maxZoom: 1, insets: { left: 100 } })).toMatchObject({
    zoom: 1,
    x: 150,
  })
  expect(
    fitViewportToBounds({ ...bounds, maxX: 0, maxY: 0 }, viewport, { padding: 72, insets: { right: 200 } }).zoom,
  ).toBe(1)
  // The inset takes the full height, so there is no room to fit into.
  expect(fitViewportToBounds(bounds, viewport, { insets: { top: 100 } })).toEqual(viewport)
})
