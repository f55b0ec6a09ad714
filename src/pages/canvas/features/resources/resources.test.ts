import { expect, it, vi } from 'vitest'
import { testAsset, testNode, testScene, testSession } from '#shared/canvas/testing.ts'
import { findNodeResourceItem } from './node-resource-reveal.ts'
import { buildResourceEntries, filterResourceEntries, NO_FILTER } from './resource-entries.ts'
import { createRetainedResults } from './retained-results.ts'

const item = (id: string, sourceNodeId: string, sourcePath: string, sourceNodeMissing = false) => ({
  id,
  sourceNodeId,
  sourcePath,
  sourceNodeMissing,
})
const samePath = item('same-path', 'other', '/media/photo.png')

it.each([
  [[samePath, item('own', 'photo', '/old.png'), item('exact', 'photo', '/media/photo.png')], 'exact'],
  [[samePath, item('own', 'photo', '/old.png')], 'own'],
  [[item('orphan', 'photo', '/old.png', true), samePath], 'same-path'],
  [[item('stranger', 'other', '/old.png')], undefined],
])('finds the item of a node (%#)', (items, expected) => {
  const node = testScene({ nodes: [testNode('material', 'photo')] }).nodesById.get('photo')
  expect(findNodeResourceItem(node, items)?.id).toBe(expected)
})

it('lists a retained result first, unless the canvas has its file, and tells earlier versions apart', () => {
  const [older, newer] = [testAsset('older'), testAsset('newer')]
  const artifactVersions = [older, newer].map((asset, index) => ({
    id: asset.id,
    title: asset.id,
    assets: [asset],
    contentType: 'image' as const,
    createdAt: index + 1,
    roundIndex: index + 1,
    output: '',
    prompt: `灯塔 ${asset.id}`,
  }))
  const { session, scene } = testSession({
    nodes: [testNode('image', 'image', { data: { generatedAsset: newer, generatedAt: 2, artifactVersions } })],
  })
  const retained = [newer, testAsset('paid')].map((asset) => ({
    id: `retained:${asset.id}`,
    sourceNodeId: 'gone',
    source: 'generated' as const,
    asset: { ...asset, type: 'image' as const },
  }))
  const entries = buildResourceEntries(session.readDraft(), scene().nodesById, retained)
  expect(entries.map(({ title, standing }) => `${title} ${standing}`)).toEqual([
    'paid retained',
    'newer onCanvas',
    'older earlier',
  ])
  expect(filterResourceEntries(entries, { ...NO_FILTER, query: 'OLDER 灯塔' })).toEqual([entries[2]])
})

it('lists retained results once more after changes during a listing, never twice at a time', async () => {
  const list = vi
    .fn()
    .mockResolvedValueOnce({ ok: false, errorCode: 'GENERATION_RESOURCES_BUSY' })
    .mockResolvedValue({ ok: true, resources: [], unavailableCount: 2, truncated: false })
  const retained = createRetainedResults(list)
  const refreshes = [retained.refresh(), retained.refresh(), retained.refresh()]
  expect(list).toHaveBeenCalledOnce()
  await Promise.all(refreshes)
  expect(list).toHaveBeenCalledTimes(2)
  expect(retained.getSnapshot()).toMatchObject({ unavailableCount: 2, failed: false })
})
