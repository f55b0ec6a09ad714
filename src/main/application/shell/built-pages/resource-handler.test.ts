/*
 * Runs the handler against small builds laid out in temporary folders. `build` writes one listed
 * file, one unlisted file and a manifest, and the tests then change the address, the manifest or
 * the disk. The answers fall into two kinds: 404 for an address or method that is not served, 503
 * for a build that fails its checks.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createRendererResourceHandler } from './resource-handler.ts'

const ADDRESS = 'tessary-bundle://app/assets/a%20b.js'
/**
 * The size is that of `run()`. The tests swap in `bad()`, which is also 5 bytes long, so the size
 * check passes and the digest alone tells them apart.
 */
const ENTRY = {
  path: 'assets/a b.js',
  mime: 'text/javascript',
  bytes: 5,
  sha256: createHash('sha256').update('run()').digest('hex'),
}

/**
 * Each call makes a new handler, since a handler keeps its manifest and files, failures included.
 * `changes` replaces or adds top-level members of the manifest.
 */
function build(changes: object = {}) {
  const root = temporaryFolder()
  const file = join(root, 'dist', ENTRY.path)
  const manifest = { schemaVersion: 1, buildCommit: 'a'.repeat(40), buildDirty: false, resources: [ENTRY], ...changes }
  mkdirSync(join(root, 'dist', 'assets'), { recursive: true })
  writeFileSync(file, 'run()')
  writeFileSync(join(root, 'dist', 'assets', 'unlisted.js'), 'run()')
  writeFileSync(join(root, 'dist', 'renderer-resources.json'), JSON.stringify(manifest))
  const handler = createRendererResourceHandler({ root })
  return { root, file, get: (url = ADDRESS, method = 'GET') => handler({ url, method }) }
}

it('serves a listed file with the bytes of its first read', async () => {
  const { file, get } = build()
  // HEAD answers no body but still loads and keeps the file, which is why the later GET gives
  // `run()` although the disk then holds `bad()`.
  const head = await get(ADDRESS, 'HEAD')
  expect([head.body, head.headers]).toMatchObject([undefined, { 'Content-Length': '5', 'Cache-Control': 'no-store' }])
  writeFileSync(file, 'bad()')
  expect(await get()).toMatchObject({ status: 200, body: Buffer.from('run()') })
  expect((await get(ADDRESS, 'POST')).status).toBe(404)
})

// Most of these would lead to the listed file if they were decoded or resolved loosely; one exact
// spelling is accepted. `unlisted.js` does exist on disk, but the manifest does not name it.
it.each([
  `${ADDRESS}?`,
  'tessary-bundle://app/assets/a b.js',
  'tessary-bundle://app/assets/%61%20b.js',
  'tessary-bundle://app/assets%2Fa%20b.js',
  'tessary-bundle://app:1/assets/a%20b.js',
  'tessary-bundle://ppa/assets/a%20b.js',
  'tessary-bundle://app/assets/../assets/a%20b.js',
  'tessary-bundle://app/assets/unlisted.js',
  'tessary-bundle://app/assets/%.js',
])('knows no resource at %s', async (url) => {
  expect(await build().get(url)).toMatchObject({ status: 404, body: 'Unavailable' })
})

// The requested entry is valid in each row, so a 503 shows that one fault rejects the whole
// manifest. The last row has 1 + 2,048 entries, one above the limit.
it.each<[string, object]>([
  ['another version', { schemaVersion: 2 }],
  ['a foreign member', { note: '' }],
  ['paths that differ only in case', { resources: [ENTRY, { ...ENTRY, path: 'assets/A b.js' }] }],
  ['a wrong type', { resources: [ENTRY, { ...ENTRY, path: 'assets/a.png', mime: 'image/jpeg' }] }],
  [
    '2,049 resources',
    { resources: [ENTRY, ...Array.from({ length: 2048 }, (_, n) => ({ ...ENTRY, path: `assets/${n}.js` }))] },
  ],
])('serves nothing from a manifest with %s', async (_name, changes) => {
  expect((await build(changes).get()).status).toBe(503)
})

it('refuses a changed file for good, and a file outside the build', async () => {
  const changed = build()
  writeFileSync(changed.file, 'bad()')
  expect((await changed.get()).status).toBe(503)
  // The right contents are back, but the first failure was kept.
  writeFileSync(changed.file, 'run()')
  expect((await changed.get()).status).toBe(503)

  const { root, get } = build()
  renameSync(join(root, 'dist', 'assets'), join(root, 'elsewhere'))
  // The file itself is still a regular one with the right bytes; its folder is the link, so
  // comparing resolved paths is what refuses it. The type `junction` matters on Windows alone,
  // where it needs no special right.
  symlinkSync(join(root, 'elsewhere'), join(root, 'dist', 'assets'), 'junction')
  expect((await get()).status).toBe(503)
})
