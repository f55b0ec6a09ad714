/*
 * Checks how resource lists are matched, merged, ordered and filtered, and how retained results
 * are listed. The builders are called directly on small objects, and the tests compare ids, or
 * titles joined with their standing. The canvas test takes its draft and nodes from a test
 * session, and the last one drives the store with a mocked listing.
 */
import { expect, it, vi } from 'vitest'
import { testAsset, testNode, testScene, testSession } from '#shared/canvas/testing.ts'
import { findNodeResourceItem } from './node-resource-reveal.ts'
import { favoriteItemsOf } from './project-files.ts'
import {
  buildFileEntries,
  buildResourceEntries,
  filterResourceEntries,
  NO_FILTER,
  withFileEntries,
} from './resource-entries.ts'
import { createRetainedResults } from './retained-results.ts'

const item = (id: string, sourceNodeId: string, sourcePath: string, sourceNodeMissing = false) => ({
  id,
  sourceNodeId,
  sourcePath,
  sourceNodeMissing,
})
/**
 * Belongs to another node but has the same path as the exact match below, so it can win by path
 * alone.
 */
const samePath = item('same-path', 'other', '/media/photo.png')

// The other node's item opens the first two lists, so list order cannot explain the result: node
// and path together win, then the node alone. An item whose source node is missing loses to one
// with the right path.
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
  // `newer` is on the canvas too, so of these two just `paid` stays retained.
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
  // The query differs in case from the title and turns round the words of the prompt, and still
  // finds the entry.
  expect(filterResourceEntries(entries, { ...NO_FILTER, query: 'OLDER 灯塔' })).toEqual([entries[2]])
})

it("puts the files of the folder among the canvas's own by their time, each file once", () => {
  const file = (id: string, modifiedAt: number) =>
    ({ id, path: `/p/${id}.png`, relativePath: `${id}.png`, fileName: id, kind: 'image', modifiedAt }) as const
  const files = buildFileEntries([file('old', 1), file('own', 5), file('new', 9)])
  // The same file in both lists comes out once, with the standing of the canvas entry.
  const own = buildFileEntries([file('own', 5)]).map((entry) => ({ ...entry, standing: 'onCanvas' as const }))
  const listed = withFileEntries(own, files).map(({ title, standing }) => `${title} ${standing}`)
  expect(listed).toEqual(['new file', 'own onCanvas', 'old file'])
})

it('offers the favourites that still lie in the project', () => {
  const item = (id: string) => ({
    itemId: `project:${id}`,
    kind: 'image',
    sourcePath: `/old/${id}.png`,
    relativePath: `${id}.png`,
    favorite: true,
    tags: [],
  })
  // `gone` has an item but is not in the index and `unknown` has neither, so `here` remains, its
  // path rebuilt from the project path and the relative one.
  const library = {
    projectPath: '/p',
    favoriteItemIds: ['project:here', 'project:gone', 'project:unknown'],
    items: { 'project:here': item('here'), 'project:gone': item('gone') },
    indexSnapshot: { complete: true, itemIds: ['project:here'] },
    preferences: { scanDirectories: [] },
  } as unknown as Parameters<typeof favoriteItemsOf>[0]
  expect(favoriteItemsOf(library).map(({ id, sourcePath }) => [id, sourcePath])).toEqual([
    ['project:here', '/p/here.png'],
  ])
})

it('lists retained results once more after changes during a listing, never twice at a time', async () => {
  const list = vi
    .fn()
    .mockResolvedValueOnce({ ok: false, errorCode: 'GENERATION_RESOURCES_BUSY' })
    .mockResolvedValue({ ok: true, resources: [], unavailableCount: 2, truncated: false })
  const retained = createRetainedResults(list)
  // The first call lists at once, the other two just leave a wish and return. The loop meets both
  // with one more listing, whose good answer clears the failure of the first.
  const refreshes = [retained.refresh(), retained.refresh(), retained.refresh()]
  expect(list).toHaveBeenCalledOnce()
  await Promise.all(refreshes)
  expect(list).toHaveBeenCalledTimes(2)
  expect(retained.getSnapshot()).toMatchObject({ unavailableCount: 2, failed: false })
})
