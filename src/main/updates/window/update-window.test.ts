/*
 * Runs the update window against a fake host and checks it from the page's side. The helper
 * evaluates the real bridge script, so a call on the page's updater passes through the host's
 * messages and ends in the fake machine's state. Moves and exits come asynchronously and are
 * waited for, while a status is read synchronously. The last test writes the window's files to a
 * temporary folder and opens no window.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { updateWindowStatus } from '#shared/updates/window-status.ts'
import { createUpdateWindowApp } from './update-window.ts'
import { writeUpdateWindowFiles } from './window-files.ts'

interface TessaryUpdater {
  readonly closeWindow: () => void
  readonly closePreview: () => void
  readonly isPreview: () => boolean
  readonly readStatus: () => unknown
  readonly setMini: (mini: unknown) => void
}

/**
 * The name has a space and letters beyond ASCII, so that paths which need encoding in an address
 * are covered too.
 */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), '更新 window-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

function openUpdateWindow({ preview = false, statusPath = '' } = {}) {
  const host = createFakeHost()
  createUpdateWindowApp({ ...host, iconPath: '', options: { preview, statusPath, windowPath: '/page.html' } })
  const window = host.machine.windows[0]!
  const { page, options } = window
  const transport = { send: page.post, callSync: page.callSync, launchArguments: options.launchArguments }
  const globals = {} as { tessaryUpdater: TessaryUpdater }
  // oxlint-disable-next-line no-implied-eval -- as the host runs it
  new Function('hostTransport', 'globalThis', options.bridgeScript!)(transport, globals)
  // The window shows itself only at its first frame, so without this it would never count as
  // visible or focused.
  window.paintFirstFrame()
  return { host, window, updater: globals.tessaryUpdater }
}

// Mini: 1280 - 374 = 906 and 720 - 126 = 594. Full: (1280 - 432) / 2 = 424 and (720 - 122) / 2 =
// 299. In the area of 360 by 120 all four results would be negative, and the position stays at 0.
it.each([
  [
    { x: 0, y: 0, width: 1280, height: 720 },
    { x: 906, y: 594 },
    { x: 424, y: 299 },
  ],
  [
    { x: 0, y: 0, width: 360, height: 120 },
    { x: 0, y: 0 },
    { x: 0, y: 0 },
  ],
])('shrinks into the corner of the work area %j, and comes back to the middle', async (workArea, corner, middle) => {
  const { host, window, updater } = openUpdateWindow()
  // Setting this after the opening is early enough, because the display is asked for at each
  // change of form.
  host.machine.displays = [{ id: '1', isPrimary: true, bounds: workArea, workArea, scaleFactor: 1 }]
  expect(window.state).toMatchObject({ visible: true, focused: true, alwaysOnTop: true, resizable: false })
  // The bridge makes true of this and false of the 0 below; the receiving side takes nothing but
  // true for the mini form.
  updater.setMini('yes')
  await vi.waitFor(() => expect(window.state.bounds).toEqual({ ...corner, width: 286, height: 64 }))
  updater.setMini(0)
  await vi.waitFor(() => expect(window.state.bounds).toEqual({ ...middle, width: 432, height: 122 }))
})

it('ends its process when it closes, which a preview may also ask for', async () => {
  const { host, window, updater } = openUpdateWindow()
  expect(updater.isPreview()).toBe(false)
  updater.closePreview()
  await Promise.resolve()
  expect(window.isDestroyed()).toBe(false)
  updater.closeWindow()
  await vi.waitFor(() => expect(host.machine.exitStatus).toBe(0))

  const preview = openUpdateWindow({ preview: true })
  expect(preview.updater.isPreview()).toBe(true)
  preview.updater.closePreview()
  await vi.waitFor(() => expect(preview.host.machine.exitStatus).toBe(0))
})

it('reads each new status, and none from a file that is missing or half written', () => {
  const statusPath = join(newFolder(), 'status.json')
  const { updater } = openUpdateWindow({ statusPath })
  expect(openUpdateWindow().updater.readStatus()).toBeNull()
  expect(updater.readStatus()).toBeNull()
  const status = updateWindowStatus('installing', '1.2.3')
  writeFileSync(statusPath, JSON.stringify(status))
  expect(updater.readStatus()).toEqual(status)
  // Cut off as in the middle of a write: the parse error must reach the page as null, not as an
  // exception.
  writeFileSync(statusPath, '{"message":')
  expect(updater.readStatus()).toBeNull()
})

it('writes a page that shows its version as text and finds its logo, and one without a logo', async () => {
  // No name on Windows has a quotation mark.
  const updateDir = join(newFolder(), process.platform === 'win32' ? 'a & b' : 'a & "b"')
  const brandPicturePath = join(newFolder(), 'brand.png')
  const request = { updateDir, latestVersion: '1.0.0<img>&amp;', brandPicturePath }
  // The picture does not exist yet, so its copy fails and the files are written without a logo.
  expect(await writeUpdateWindowFiles(request)).toMatchObject({ logoPath: '' })

  writeFileSync(brandPicturePath, 'picture')
  const { logoPath, statusPath, windowPath } = await writeUpdateWindowFiles(request)
  const page = readFileSync(windowPath, 'utf8')
  // The ampersand of an entity that is already in the version is escaped again, so the page shows
  // the version letter for letter.
  expect(page).toContain('1.0.0&lt;img&gt;&amp;amp;')
  const address = /<img src="(.+?)"/.exec(page)![1]!
  expect(fileURLToPath(address)).toBe(logoPath)
  expect(readFileSync(logoPath, 'utf8')).toBe('picture')
  expect(JSON.parse(readFileSync(statusPath, 'utf8'))).toEqual({
    detail: '请保持窗口打开，完成后会自动重启。',
    message: '准备更新...',
    phase: 'working',
    updatedAt: expect.any(String),
    version: request.latestVersion,
  })
})
