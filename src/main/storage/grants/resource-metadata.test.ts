/*
 * Exercises the metadata handlers through page requests, with a library kept in memory.
 * `withLibrary` opens canvas `a` and records every written library, so a test can check both the
 * answer and how often something was saved.
 */
import { expect, it } from 'vitest'
import { RESOURCE_METADATA_CHANNELS as CHANNELS } from '#shared/bridge/resource-metadata.ts'
import {
  registerCanvasResourceMetadataIpc,
  type ResourceLibrary,
  type ResourceLibraryPort,
} from './resource-metadata.ts'
import { startStorage, succeeded } from './testing.ts'

async function withLibrary(items: ResourceLibrary['items'] = {}) {
  const app = startStorage()
  const versions: ResourceLibrary[] = [{ items }]
  // `push` answers the new length, so the first write makes it 2 and `versions[1]` is the library
  // just added.
  const write = (_root: string, next: ResourceLibrary) => versions[versions.push(next) - 1]!
  const library: ResourceLibraryPort = {
    contentCategories: ['scene'],
    readProjectResourceLibrary: () => versions.at(-1)!,
    writeProjectResourceLibrary: write,
    // The written library holds the changed item alone, which is enough for tests that look at one
    // item.
    updateProjectResourceItem: (root, change) => ({
      ok: true,
      library: write(root, { items: { [change.itemId]: { ...versions.at(-1)!.items[change.itemId], ...change } } }),
    }),
    withResourceLibraryWrite: (_root, operation) => operation(),
  }
  registerCanvasResourceMetadataIpc({ ...app, library })
  const rootGrantId = await app.open('a')
  return {
    versions,
    sync: (...entries: object[]) =>
      app.page.request(CHANNELS.syncCanvasResourceMetadata, { rootGrantId, items: entries }),
    update: (item: object, patch: object) =>
      app.page.request(CHANNELS.updateCanvasResourceMetadata, { rootGrantId, item, patch }),
  }
}

it('gives a file one item under every spelling, with what the user said of it before', async () => {
  const { sync, versions } = await withLibrary({ old: { contentCategory: 'scene', contentCategorySource: 'manual' } })
  // The first two paths differ in slashes and case only, so they share an item; `old` then adds
  // its manual category to what `new` has just created.
  const entries = [
    { id: 'new', sourcePath: '.tessary\\artifacts\\A.png' },
    { id: 'old', sourcePath: '.tessary/artifacts/a.png' },
    { id: 'text' },
  ]
  const { items } = succeeded(await sync(...entries))
  expect(items.new).toMatchObject({ itemId: expect.stringMatching(/^project:[0-9a-f]{20}$/), contentCategory: 'scene' })
  expect(items.old).toBe(items.new)
  expect(items.text?.itemId).toMatch(/^canvas:[0-9a-f]{16}:text$/)
  await sync(...entries)
  // One version is the initial library and one the first sync; the repeat finds nothing to inherit
  // and writes nothing.
  expect(versions).toHaveLength(2)
})

// The title is one character over the limit of 80. In the last row the sent `itemId` is dropped,
// so the answer still ends in the entry's own id.
it.each([
  [{ id: ' __proto__ ' }, {}, { error: '资源标识无效。' }],
  [{ id: 'a\tb' }, {}, { error: '资源标识无效。' }],
  [{ id: 'a', sourcePath: '.tessary/artifacts/../project.json' }, {}, { error: '资源路径无效。' }],
  [{ id: 'a' }, { contentCategory: 'unlisted' }, { error: '资源分类无效。' }],
  [{ id: 'a' }, { title: '长'.repeat(81) }, { error: '资源名称无效。' }],
  [{ id: 'a' }, { note: '备注', itemId: 'another' }, { item: { note: '备注', itemId: expect.stringMatching(/:a$/) } }],
])('an update of %j with %j', async (item, patch, answer) => {
  expect(await (await withLibrary()).update(item, patch)).toMatchObject(answer)
})
