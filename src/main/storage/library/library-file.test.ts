/*
 * Checks the resource library at two levels. Some tests go through createResourceLibrary and a
 * real file in a temporary folder, so reading, writing and the handling of damaged files take
 * part. The others call the edit functions directly and pass each result through the normaliser,
 * as the store does before it writes. Small builders supply index items and runs with fixed sizes
 * and times, so that a test states just what differs.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { describe, expect, it } from 'vitest'
import type { ProjectResourceIndexItem } from '#shared/bridge/project-resources.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import {
  mergeProjectResourceIndexDetails,
  mergeProjectResourceIndexItems,
  saveProjectResourcePreferences,
  searchProjectResourceItems,
  setProjectResourceFavorite,
  updateProjectResourceItem,
} from './library-edits.ts'
import { createResourceLibrary, projectResourceLibraryPath } from './library-file.ts'
import { normalizeProjectResourceLibrary } from './library-record.ts'

/**
 * One store serves several tests. Each takes a temporary folder of its own, and the store
 * remembers libraries by path.
 */
const { updateProjectResourceItem: update, readProjectResourceLibrary: read } = createResourceLibrary()
/**
 * Turns a loose change back into a full library, so that the outcome of one edit can be the input
 * of the next.
 */
const library = (stored: object = {}) => normalizeProjectResourceLibrary('/p', stored)

/**
 * Size and time are fixed, so two finds of the same id count as unchanged unless a test overrides
 * them. The item of id a is stored under project:a.
 */
const found = (id: string, fields: Partial<ProjectResourceIndexItem> = {}): ProjectResourceIndexItem => ({
  id,
  path: `/p/${id}.png`,
  relativePath: `${id}.png`,
  fileName: `${id}.png`,
  kind: 'image',
  sizeBytes: 1,
  modifiedAt: 1,
  contentCategory: 'uncategorized',
  ...fields,
})
/**
 * Thumbnails are said to exist throughout, which leaves the comparison of size and time to decide
 * whether one is kept.
 */
const run = (...items: ProjectResourceIndexItem[]) => ({ items, snapshot: {}, thumbnailExists: () => true })

it('changes only the marks that are given, and clears one that is given empty', () => {
  const root = temporaryFolder()
  // Trimming makes the first two tags equal and the third is empty, so one remains.
  update(root, { itemId: 'a', title: '开场', titleSource: 'manual', note: '备注', tags: [' 海 ', '海', ''] })
  update(root, { itemId: 'a', contentCategory: 'scene', note: '' })
  expect(read(root).items.a).toMatchObject({ title: '开场', tags: ['海'], contentCategorySource: 'manual' })
  expect(read(root).items.a).not.toHaveProperty('note')
  expect(update(root, { itemId: ' ' })).toMatchObject({ ok: false, error: '资源标识为空。' })
})

it('keeps a damaged file beside the new one', () => {
  const root = temporaryFolder()
  const path = projectResourceLibraryPath(root)
  update(root, { itemId: 'a' })
  // Written past the store, with JSON that breaks off. The next update has to notice the new
  // contents instead of using its remembered library.
  writeFileSync(path, '{"items":')
  update(root, { itemId: 'b' })
  const kept = readdirSync(dirname(path)).find((name) => name.includes('damaged'))
  expect(readFileSync(`${dirname(path)}/${kept}`, 'utf8')).toBe('{"items":')
  expect(Object.keys(read(root).items)).toEqual(['b'])
})

it('leaves the file alone when a change is given up', async () => {
  const root = temporaryFolder()
  // A second store with its own memory makes the change, so the final read through the first store
  // shows what is on the disk.
  const { changeProjectResourceLibrary: change } = createResourceLibrary()
  await change(root, (before) => updateProjectResourceItem(before, { itemId: 'a' }, 1))
  // The change would leave a library without items. The signal is already aborted, so the call
  // rejects before the file is replaced.
  await expect(change(root, () => ({}), AbortSignal.abort())).rejects.toThrow()
  expect(Object.keys(read(root).items)).toEqual(['a'])
})

describe('a new run of the index', () => {
  // Giving a category through the update marks it as manual, the condition for outlasting the run.
  // The second item has no file in the run.
  const marked = [
    { itemId: 'project:a', contentCategory: 'scene', title: '开场', tags: ['海'], note: '备注' },
    { itemId: 'project:away', title: '别处' },
  ].reduce((before, change) => library(updateProjectResourceItem(before, change, 5)), library())

  it('keeps what the user decided, and the items of files that are away', async () => {
    const { items, indexSnapshot } = library(await mergeProjectResourceIndexItems(marked, run(found('a')), 9))
    expect(items['project:a']).toMatchObject({
      contentCategory: 'scene',
      contentCategorySource: 'manual',
      title: '开场',
      tags: ['海'],
      note: '备注',
      fileName: 'a.png',
      lastSeenAt: 9,
    })
    expect(items).toHaveProperty('project:away')
    // The snapshot lists what this run found, while the items also hold the absent one.
    expect(indexSnapshot?.itemIds).toEqual(['project:a'])
  })

  it.each([
    ['an unchanged file', {}, '/t.png'],
    ['a changed file', { sizeBytes: 2 }, undefined],
  ])('treats the thumbnail of %s rightly', async (_case, change, expected) => {
    // The item has to exist first, since a detail without an item is passed over.
    const seen = library(await mergeProjectResourceIndexItems(library(), run(found('a')), 1))
    const drawn = library(mergeProjectResourceIndexDetails(seen, [{ id: 'a', thumbnailPath: '/t.png' }]))
    // A size of 2 against the stored 1 makes the file a changed one and drops its thumbnail.
    const { items } = library(await mergeProjectResourceIndexItems(drawn, run(found('a', change)), 2))
    expect(items['project:a']?.thumbnailPath).toBe(expected)
  })
})

it("marks and unmarks favourites, and takes an entry's names but not its category", () => {
  // The category field of the entry is not among those that itemOfPanelEntry copies.
  const item = { title: '灯塔', resourceTags: ['夜'], resourceContentCategory: 'scene' }
  const marked = library(setProjectResourceFavorite(library(), { itemId: 'a', item }, 1))
  expect(marked.items.a).toMatchObject({ favorite: true, title: '灯塔', tags: ['夜'] })
  expect(marked.items.a).not.toHaveProperty('contentCategory')
  // Without an entry in the request the item lives on from its stored fields, and just the mark
  // goes.
  const unmarked = library(setProjectResourceFavorite(marked, { itemId: 'a', favorite: false }, 2))
  expect([unmarked.favoriteItemIds, unmarked.items.a?.favorite]).toEqual([[], false])
})

it('takes folders of roles as scan folders until the user chooses those, and never a hidden one', () => {
  // The first folder gets forward slashes. The next two contain a name that begins with a dot, and
  // the last is absolute, so those three are refused.
  const roles = { reference: ['参考\\角色', '../x', '.git', '/abs'] }
  const first = library(saveProjectResourcePreferences(library(), { directoryRoles: roles }))
  expect(first.preferences.scanDirectories).toEqual(['参考/角色'])
  // An empty list is still a choice and replaces the folders taken from the roles, which
  // themselves stay.
  expect(library(saveProjectResourcePreferences(first, { scanDirectories: [] })).preferences).toEqual({
    directoryRoles: { output: [], reference: ['参考/角色'], material: [] },
    scanDirectories: [],
  })
})

it('finds items by their marks in any letter case, the last seen first', () => {
  // The query is trimmed and lowered before it is compared. Both a and b match, and b was seen
  // later.
  const seen = library({
    items: {
      a: { itemId: 'a', tags: ['Sea'], lastSeenAt: 1 },
      b: { itemId: 'b', note: 'SEA', lastSeenAt: 2 },
      c: { itemId: 'c' },
    },
  })
  expect(searchProjectResourceItems(seen, ' sea ').map(({ itemId }) => itemId)).toEqual(['b', 'a'])
})
