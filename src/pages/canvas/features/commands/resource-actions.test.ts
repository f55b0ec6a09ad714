/*
 * Checks the resource panel's actions against a real scene session with two image nodes, one idle
 * and one running. Each test builds its own session through setUp, acts through the panel's
 * methods and then reads the flushed draft. The callbacks to the workspace always succeed, so a
 * false result comes from the rules under test.
 */
import { expect, it } from 'vitest'
import { createTableResourceItem } from '#shared/canvas/resources/placed-items.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { testAsset, testNode, testSession } from '#shared/canvas/testing.ts'
import { createResourcePanelActions } from './resource-actions.ts'

const TABLE = createTableResourceItem(testNode('table', 'shots'))
/**
 * Still carries the table data of TABLE, so it is contentType that keeps it from being inserted as
 * a table.
 */
const RESULT: CanvasResourceItem = {
  ...TABLE,
  id: 'run-1',
  contentType: 'image',
  resourceSource: 'generated',
  completedAt: 9,
  prompt: '海',
  assets: [testAsset('sea')],
}

function setUp() {
  const { session } = testSession({
    nodes: [testNode('image', 'idle'), testNode('image', 'busy', { data: { runStatus: 'running' } })],
  })
  session.setViewportMetrics({ width: 1000, height: 600, deviceScaleFactor: 1 })
  const actions = createResourcePanelActions({
    session,
    isGridSnapEnabled: () => true,
    onFocusNode: () => true,
    onOpenTableEditor: () => true,
  })
  return { ...actions, draft: session.flushDraft }
}

it('inserts a table, and a generated picture with its origin, but no medium without a file', () => {
  const { insertArtifact, draft } = setUp()
  expect([TABLE, RESULT, { ...RESULT, assets: [] }].map((item) => insertArtifact(item))).toEqual([true, true, false])
  // The first two nodes are the seeded ones. The view's insertion point is (420, 300), and the
  // expected position is that point rounded to steps of 8: 52.5 goes up to 53 and 37.5 to 38. The
  // id ends in 2, the node count before insertion.
  expect(draft().nodes.slice(2)).toMatchObject([
    { id: expect.stringMatching(/^v2-artifact-table-\d+-2$/), position: { x: 424, y: 304 } },
    { type: 'tessary-v2-material', data: { filePath: '/media/sea.png' } },
  ])
  expect(draft().mediaResources).toMatchObject([{ id: 'run-1', source: 'generated', prompt: '海' }])
})

it('restores a picture only into an image node that is not running', () => {
  const { restoreNodeArtifact, draft } = setUp()
  // The refusals come first, so the last call also shows that they left the idle node restorable.
  expect([
    restoreNodeArtifact('image', 'busy', RESULT),
    restoreNodeArtifact('video', 'idle', RESULT),
    restoreNodeArtifact('image', 'idle', RESULT),
  ]).toEqual([false, false, true])
  expect(draft().nodes[0]?.data).toMatchObject({ generatedAsset: { id: 'sea' }, runStatus: 'done' })
})
