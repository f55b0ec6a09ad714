/*
 * Exercises the project resource channels from request to answer: a test storage registers the
 * handlers, a test page sends requests, and the assertions read both the answers and the messages
 * pushed to that page. Files are really written below `root`, the project, or `base`, the folder
 * around it. Thumbnails and watch messages arrive after their request was answered, so those tests
 * poll until they turn up. The tests of path rules call the functions directly.
 */
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, vi } from 'vitest'
import { images } from '#desktop/images.ts'
import { GRANTED_CANVAS_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { PROJECT_RESOURCE_CHANNELS as CHANNELS } from '#shared/bridge/project-resources.ts'
import { startStorage } from '../grants/testing.ts'
import { putFile } from '../projects/testing.ts'
import {
  inferredDirectoryRoleForPath,
  preferredDirectoryRoleForPath,
  scanRootsForProject,
} from './index/directory-roles.ts'
import { createResourceLibrary } from './library-file.ts'
import { registerProjectResourceIndexIpc } from './register.ts'
import { shouldIgnoreProjectResourceWatchPath } from './resource-watch.ts'

const picture = (width: number) =>
  sharp({ create: { width, height: 100, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()

async function project() {
  const app = startStorage()
  const drawPoster = vi.fn(async () => picture(720))
  registerProjectResourceIndexIpc({ ...app, images, drawPoster, libraries: createResourceLibrary() })
  const list = (options: object = {}) => app.page.request(CHANNELS.listProjectResources, app.root, options)
  return { ...app, drawPoster, list }
}

it("lists the files of a project by what they are, and passes over what is nobody's material", async () => {
  const { root, base, list } = await project()
  putFile(join(root, '参考', 'a.txt'), '灯塔在海边')
  // `copy/e.png` has an ordinary picture name, so what keeps it out is the `package.json` beside
  // it and the name written there.
  for (const path of ['b.xyz', '.git/c.png', 'node_modules/d.png', 'copy/package.json', 'copy/e.png'])
    putFile(join(root, path), path.endsWith('package.json') ? '{"name":"tessary-hub"}' : 'x')
  putFile(join(base, 'outside.png'), 'x')
  symlinkSync(join(base, 'outside.png'), join(root, 'link.png'))
  const { items, ok, complete } = await list()
  expect([ok, complete]).toEqual([true, true])
  expect(items).toEqual([
    expect.objectContaining({ relativePath: '参考/a.txt', directoryRole: 'reference', textPreview: '灯塔在海边' }),
  ])
})

it('draws missing thumbnails after the answer, once for each content of a file', async () => {
  const { root, page, list, drawPoster } = await project()
  writeFileSync(join(root, 'a.png'), await picture(1_000))
  putFile(join(root, 'b.mp4'), 'video')
  putFile(join(root, 'broken.png'), 'no picture')
  const phases = () => page.received(CHANNELS.onProjectResourceProgress).map(({ phase }) => phase)
  expect((await list()).items).toHaveLength(3)
  // A second listing aborts the page's running one together with its thumbnails, so the drawing
  // has to finish before `list` is called again.
  await vi.waitFor(() => expect(phases().at(-1)).toBe('completed'))
  const drawn = (await list()).items.filter(({ thumbnailPath }) => thumbnailPath)
  const [image, video] = ['a.png', 'b.mp4'].map((name) => drawn.find(({ fileName }) => fileName === name))
  // 540 of 1,000 pixels is a factor of 0.54, which turns the height of 100 into 54.
  expect(await sharp(image!.thumbnailPath).metadata()).toMatchObject({ width: 540, height: 54 })
  // The item keeps the width of the source and not that of the thumbnail. One poster call over two
  // listings shows that unchanged content is not drawn again.
  expect([image!.width, video!.kind, drawPoster.mock.calls.length]).toEqual([1_000, 'video', 1])
})

it('tells the page once what changed in the project, also in a folder that is new', async () => {
  const { root, page } = await project()
  const changes = () =>
    page
      .received(CHANNELS.onProjectResourceChange)
      .flatMap((change) => change.changes.map(({ relativePath }) => relativePath))
  const started = await page.request(CHANNELS.startProjectResourceWatch, root, { debounceMs: 250 })
  expect(started).toMatchObject({ ok: true, recursive: true })
  // The second start names the same folder, so the first watch goes on with its 250 ms instead of
  // falling back to the default wait.
  expect(await page.request(CHANNELS.startProjectResourceWatch, root)).toMatchObject({ reused: true })
  const untilTold = (path: string) => vi.waitFor(() => expect(changes()).toContain(path), 10_000)
  // The new folder is awaited before a file goes into it, so the file's change comes from a folder
  // that did not exist when the watch began.
  mkdirSync(join(root, '新'))
  await untilTold('新')
  putFile(join(root, '新', 'a.png'), 'x')
  putFile(join(root, '.tessary', 'b.png'), 'x')
  await untilTold('新/a.png')
  renameSync(join(root, '新'), join(root, '旧'))
  expect(changes().filter((path) => path.startsWith('.'))).toEqual([])
  expect(await page.request(CHANNELS.stopProjectResourceWatch, started.watchId)).toMatchObject({ stopped: true })
})

it('has nothing for a folder that is no project', async () => {
  const { base, page } = await project()
  const refusal = { ok: false, error: '我的画布不启用项目资源能力。', status: 'not-project-scope' }
  // The refused listing is complete, as nothing more will follow, whereas the refused library is
  // null and not an empty one.
  expect(await page.request(CHANNELS.listProjectResources, base)).toMatchObject({ ...refusal, complete: true })
  expect(await page.request(CHANNELS.loadProjectResourceLibrary, base)).toEqual({ ...refusal, library: null })
})

it('tells the page to look for its project when the folder was renamed', async () => {
  const { root, page, list } = await project()
  renameSync(root, `${root}-renamed`)
  expect(await list()).toMatchObject({ ok: false, error: '项目文件夹不在原处，可能已移动或改名，请稍后重试。' })
  expect(page.received(GRANTED_CANVAS_CHANNELS.onCanvasGrantLost)).toHaveLength(1)
})

it.each([
  ['refs/out/a.png', 'output'],
  ['参考图/a.png', 'reference'],
  ['a.png', 'uncategorized'],
])('gives %s the role %s', (path, role) => expect(inferredDirectoryRoleForPath(path)).toBe(role))

it('prefers the longest folder that the user gave a role', () => {
  // `a/b` wins over `a` for the first path although `a` is listed earlier, `A/x.png` matches `a`
  // whatever the case, and `..` gives `c.png` no role.
  const roles = { output: ['..'], material: ['a'], reference: ['a/b'] }
  expect(['a/b/c.png', 'A/x.png', 'c.png'].map((path) => preferredDirectoryRoleForPath(path, roles))).toEqual([
    'reference',
    'material',
    '',
  ])
})

it('scans the whole project when no chosen folder is there', async () => {
  const { root } = await project()
  expect(scanRootsForProject(root, ['gone', '../x', 'a.kelpflow.json'])).toEqual([root])
})

// The empty path is a change without a name and must get through; `Build` and `Thumbs.db` show
// that letter case does not matter.
it.each([
  ['', false],
  ['a/b.png', false],
  ['a/.hidden/b.png', true],
  ['Build/b.png', true],
  ['a/Thumbs.db', true],
  ['a.kelpflow.json', true],
])('ignores a change of "%s": %s', (path, ignored) => expect(shouldIgnoreProjectResourceWatchPath(path)).toBe(ignored))
