/*
 * Moves canvas and cache storage through the settings page and checks on disk what each step left
 * behind. The helpers answer the folder dialog, press the buttons and wait for the application to
 * come back; the tests compare old place, new place and recycle bin. A chosen folder is only the
 * base: the data goes into TessaryCorvelune below it. A move takes effect with the restart that
 * the application offers, so the tests keep restarting, quitting and killing apart.
 */
import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import { type Application, startApplication } from '../support/application.ts'
import {
  canvasPoint,
  createNode,
  dropFiles,
  nodeAddedBy,
  placeOfNode,
  readSavedCanvas,
  userFile,
} from '../support/canvas.ts'
import { generate, untilNode } from '../support/generation.ts'
import { until } from '../support/until.ts'
import { createPersonalCanvas, openCanvas, personalParent, signIn, untilSaved } from '../support/user.ts'

const MOTIF = { width: 1280, height: 720, prompt: '海边', seed: 'move' }

/**
 * Names match exactly, so 关闭 does not also find 关闭窗口. When several buttons share a name, the last
 * in the document is pressed; without that choice a click on several matches would throw.
 */
const press = ({ page }: Application, name: string) => page.getByRole('button', { name, exact: true }).last().click()
const sectionOf = ({ page }: Application, name: string) => page.getByRole('region', { name, exact: true }).last()

/**
 * The cache section is the sign that the storage page is drawn; callers may look for its sections
 * right after.
 */
async function openStoragePage(app: Application): Promise<void> {
  await press(app, '设置')
  await press(app, '存储')
  await sectionOf(app, '缓存').waitFor()
}

/**
 * The answer is ordered before the click, so it is ready when the folder dialog opens. The button
 * is accepted under either label.
 */
async function chooseFolder(app: Application, section: string, base: string): Promise<void> {
  app.answerDialog({ paths: [base] })
  await sectionOf(app, section)
    .getByRole('button', { name: /更改位置|选择位置/ })
    .click()
}

/**
 * The application restarts itself here, so no process is spawned. The old browser is noted before
 * the press and must be gone before attach runs, or attach could find the old page again.
 */
async function restartNow(app: Application): Promise<void> {
  const browser = app.page.context().browser()!
  await press(app, '立即重启')
  await until('the old browser to go', () => !browser.isConnected())
  await (await app.attach()).locator('.app-shell').waitFor()
}

/**
 * For use after a quit or a kill: this spawns a new process, unlike restartNow.
 */
async function startAgain(app: Application): Promise<void> {
  await (await app.launch()).locator('.app-shell').waitFor()
}

/**
 * Waits for the message and then for the button to vanish, so callers can inspect the recycle bin
 * and the old place at once.
 */
async function releaseOldCopy(app: Application): Promise<void> {
  await press(app, '释放旧副本')
  await app.screenshot('storage-release')
  await press(app, '移到回收站')
  await app.page.getByText('旧副本已移到回收站。').waitFor()
  await app.page.getByRole('button', { name: '释放旧副本' }).waitFor({ state: 'detached' })
}

/**
 * Returns only after the canvas is saved, so a move or a kill that follows starts from a known
 * state on disk.
 */
async function canvasWithPicture(app: Application) {
  await signIn(app)
  const root = await createPersonalCanvas(app)
  const file = userFile(app, '海边.png', await writePicture(MOTIF, 'png'))
  const picture = await nodeAddedBy(root, async () => dropFiles(app, [file], await canvasPoint(app, 0.1, 0.15)))
  await untilSaved(app)
  return { root, picture }
}

/**
 * The node's data must name the given root. After a move, passing the new root thus proves that
 * results are stored there and not in the old place.
 */
async function addResult(app: Application, root: string, kind: '图片' | '视频'): Promise<void> {
  const node = await createNode(app, root, kind)
  expect(await generate(app, '雪山下的湖')).toBe('succeeded')
  await untilNode(root, node, (data) => JSON.stringify(data).includes(root))
  await untilSaved(app)
}

/** A card without its picture is nearly black. */
async function untilPictureShows(app: Application, picture: Parameters<typeof placeOfNode>[1]): Promise<void> {
  await until('the picture on the screen', async () => {
    // The place is measured anew in each round, because the card may still move while the canvas
    // settles.
    const { channels } = await sharp(await app.page.screenshot({ clip: await placeOfNode(app, picture) })).stats()
    // The slice leaves out an alpha channel. One bright colour is enough: means of 20, 35 and 90
    // pass, while 12, 12 and 14 do not.
    return channels.slice(0, 3).some(({ mean }) => mean > 70)
  })
}

it('moves personal storage with what was edited after the move, and releases the old copy', async () => {
  const app = await startApplication()
  const { root, picture } = await canvasWithPicture(app)
  // The canvas keeps its folder name; only what stands before it changes.
  const moved = path.join(app.folder('移动硬盘'), 'TessaryCorvelune', '我的画布', path.basename(root))
  await openStoragePage(app)
  // The present place is offered as the new one, which has to be refused as an overlap.
  await chooseFolder(app, '我的画布', personalParent(app))
  await app.page.getByText('这个位置与程序或现有数据范围重叠').waitFor()
  await app.screenshot('storage-refused')
  await chooseFolder(app, '我的画布', app.folder('移动硬盘'))
  await app.page.getByText(path.dirname(moved)).waitFor()
  await app.screenshot('storage-confirm')
  await press(app, '开始迁移')
  await app.page.getByRole('dialog', { name: '重启后使用新位置' }).waitFor()
  await app.screenshot('storage-moved')
  await press(app, '稍后重启')
  await app.page.getByText('直接退出不会切换').waitFor()
  await app.screenshot('storage-pending')
  await press(app, '关闭')
  // Added after the copying and before any restart, so this node exists in the old place alone.
  await addResult(app, root, '图片')

  // Quitting is no restart: the copy that lacks the new node must not be opened.
  await app.quit()
  await startAgain(app)
  await openCanvas(app, '画布 1')
  // Storing under the old root shows that a quit and a new start did not switch places. The canvas
  // now holds the picture and two results.
  await addResult(app, root, '视频')
  await openStoragePage(app)
  await restartNow(app)

  await openStoragePage(app)
  await app.screenshot('storage-old-copy')
  await releaseOldCopy(app)
  const [bundle] = readdirSync(app.recycleBin)
  // The listing is recursive, so not even an empty folder may remain in the old place.
  expect(readdirSync(personalParent(app), { recursive: true })).toEqual([])
  // Three nodes: the picture, the image added after the move and the video added after the quit.
  expect(readSavedCanvas(path.join(app.recycleBin, bundle!, path.basename(root))).nodes).toHaveLength(3)
  await press(app, '关闭')
  await openCanvas(app, '画布 1')
  await press(app, '显示全部')
  await untilPictureShows(app, picture)
  await app.screenshot('storage-canvas-in-new-place')
  await addResult(app, moved, '图片')
  expect(readSavedCanvas(moved).nodes).toHaveLength(4)
  // References inside the canvas must have moved along; one path left over from the old place
  // would break once that copy is emptied from the bin.
  expect(JSON.stringify(readSavedCanvas(moved))).not.toContain(personalParent(app))
  expect(app.pageErrors).toEqual([])
})

it('loses nothing when a move is cancelled or the application is killed in the middle of it', async () => {
  const app = await startApplication()
  const { root, picture } = await canvasWithPicture(app)
  const large = path.join(root, '长片.bin')
  writeFileSync(large, '')
  // Extends the empty file to 768 MiB, 805,306,368 bytes, without writing them from here. The copy
  // then lasts long enough to be interrupted.
  truncateSync(large, 768 * 1024 ** 2)
  const outer = path.join(app.folder('移动硬盘'), 'TessaryCorvelune')
  async function startCopying(): Promise<void> {
    await chooseFolder(app, '我的画布', app.folder('移动硬盘'))
    await press(app, '开始迁移')
    // Existence is asked first, because listing a missing folder throws.
    await until('the copy to begin', () => existsSync(outer) && readdirSync(outer).length > 0)
  }

  await openStoragePage(app)
  await startCopying()
  await press(app, '取消迁移')
  await app.page.getByRole('dialog', { name: '更改“我的画布”的位置' }).waitFor({ state: 'detached' })
  // Cancelling has to empty the target. It also matters for the next start, whose wait would
  // otherwise be met by leftovers.
  expect(readdirSync(outer)).toEqual([])
  await startCopying()
  await app.screenshot('storage-copying')
  await app.kill()

  await startAgain(app)
  await openCanvas(app, '画布 1')
  await untilPictureShows(app, picture)
  await createNode(app, root, '文本')
  await openStoragePage(app)
  await sectionOf(app, '我的画布').getByText(personalParent(app)).waitFor()
  // After a kill, remains are accepted only under a name that contains failed-candidate; anything
  // else could be taken for a finished copy.
  expect(readdirSync(outer).filter((name) => !name.includes('failed-candidate'))).toEqual([])
  expect(app.pageErrors).toEqual([])
})

it('takes the first place at once, moves and clears the cache, and restarts for a setting', async () => {
  const app = await startApplication()
  const base = app.folder('资料')
  const cache = path.join(base, 'TessaryCorvelune', '缓存')
  await signIn(app)
  await openStoragePage(app)
  await app.screenshot('storage-first')
  await chooseFolder(app, '我的画布', base)
  // The first place for canvases applies without a restart, whereas the cache chosen next asks for
  // one.
  await press(app, '使用这个位置')
  await sectionOf(app, '我的画布').getByText(base).waitFor()
  await chooseFolder(app, '缓存', base)
  await press(app, '使用这个位置')
  await press(app, '稍后重启')
  await press(app, '通用')
  await app.page.getByRole('switch', { name: '硬件加速' }).click()
  await app.page.getByText('硬件加速的更改会在重新启动后生效。').waitFor()
  await app.screenshot('settings-restart')
  // One restart settles both pending changes, the cache folder and the hardware acceleration.
  await restartNow(app)

  // app.folder creates the thumbnail folder if needed, so a file can be planted for the clearing
  // to remove.
  const thumbnail = path.join(app.folder('资料', 'TessaryCorvelune', '缓存', 'canvas-image-thumbnails'), 'a.png')
  writeFileSync(thumbnail, 'picture')
  await openStoragePage(app)
  await press(app, '打开位置')
  await until('the opened folder', () => JSON.stringify(app.systemLog().at(-1)).includes(cache))
  // An entry here shows that the engine already writes to the new cache before it is cleared.
  await until('the engine to use the new cache', () => readdirSync(path.join(cache, 'chromium-code')).length > 0)
  await press(app, '清理缓存')
  await app.page.getByText('缓存已清理').waitFor()
  await app.screenshot('storage-cache-cleared')
  expect(existsSync(thumbnail)).toBe(false)
  await releaseOldCopy(app)
  // The old cache folder stays and is empty; were it gone, the listing would throw.
  expect(readdirSync(path.join(app.userData, 'rebuildable-cache-v1'))).toEqual([])
  expect(JSON.parse(readFileSync(path.join(app.userData, 'settings.json'), 'utf8'))).toMatchObject({
    storage: { cacheRoot: cache, pendingRestartReason: '' },
  })
  expect(app.pageErrors).toEqual([])
})
