/*
 * Takes an installed application through two updates: one to a package whose program fails, which
 * must be rolled back, and one to a working package, whose download breaks off and is resumed.
 * Between the two the local service is switched from one package to the other. The application
 * restarts outside this process, so the test has to find its window and attach to it again each
 * time. Text and a node entered just before each update must still be there at the end.
 */
import { randomBytes } from 'node:crypto'
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { remoteControl } from '#service/control/remote-control.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { UpdateProgress } from '#shared/updates/attempt.ts'
import { PROGRAM_FILE } from '#shared/updates/install-entries.ts'
import { UPDATE_WINDOW_FILES } from '#shared/updates/window-status.ts'
import { writeRehearsalInstaller } from '../../tools/package/installers.ts'
import { startApplication } from '../support/application.ts'
import { centreOf, createNode, placeOfNode, readSavedCanvas } from '../support/canvas.ts'
import { packageFor } from '../support/packages.ts'
import { until } from '../support/until.ts'
import { canvasShown, openCanvas, signIn } from '../support/user.ts'

declare const tessaryDesktop: DesktopBridge

/** For copying or installing a whole program on a busy machine. */
const LONG_MS = 170_000

/** The version before it differs only in what it calls itself. */
function installOlder({ folder }: { readonly folder: string }, version: string): string {
  const installed = path.join(temporaryFolder(), '程序 文件')
  cpSync(folder, installed, { recursive: true })
  // Both files have to name the same older version; each keeps its other fields.
  for (const [name, field] of [
    ['package.json', 'version'],
    ['resources/package-channel.json', 'appVersion'],
  ] as const) {
    const file = path.join(installed, name)
    const content = JSON.parse(readFileSync(file, 'utf8')) as object
    writeFileSync(file, JSON.stringify({ ...content, [field]: version }))
  }
  return installed
}

/** Like another package, but its program ends with a failure once the user's home holds the file `seen`. */
async function brokenPackage(like: string, version: string): Promise<string> {
  const folder = temporaryFolder()
  const program = path.join(folder, 'program')
  const resources = path.join(program, 'resources')
  mkdirSync(resources, { recursive: true })
  // These two files are taken over from the real package, so the broken one describes itself just
  // as that does and fails only when it is started.
  for (const name of ['package-channel.json', 'build-metadata.json']) {
    cpSync(path.join(like, 'resources', name), path.join(resources, name))
  }
  // Nothing smaller passes for an installer.
  writeFileSync(path.join(resources, 'filler'), randomBytes(1_100_000))
  // The program waits in steps of 0.1 seconds and exits with 1 as soon as the file exists. The
  // test thus decides when the start fails, and can look at the update window until then.
  const script = '#!/bin/sh\nuntil [ -e "$HOME/seen" ]; do sleep 0.1; done\nexit 1\n'
  writeFileSync(path.join(program, PROGRAM_FILE), script, { mode: 0o755 })
  await writeRehearsalInstaller(program, path.join(folder, `tessary-hub-${version}-setup.exe`))
  return folder
}

it('the installed application updates itself, and is back when the new version does not start', async () => {
  const rehearsal = await packageFor('rehearsal')
  const installed = installOlder(rehearsal, '1.0.0')
  const app = await startApplication({
    program: path.join(installed, PROGRAM_FILE),
    usualFolders: true,
    serviceOptions: ['--update', await brokenPackage(rehearsal.folder, rehearsal.version)],
  })
  const service = remoteControl(app.service)
  const press = (name: string) => app.page.getByRole('button', { name, exact: true }).click()
  const findUpdateWindow = () => app.findPage(UPDATE_WINDOW_FILES.page)
  /** Another process than this one has started the application. */
  async function whenStarted(): Promise<void> {
    const findApplication = () => app.findPage('/dist/index.html')
    // Either window may come first, so the first wait takes whichever it finds. The second gets
    // the full time again for the application itself, and only then can `app.page` be used.
    await until('any window', async () => (await findUpdateWindow()) ?? findApplication(), LONG_MS)
    await until('the application', findApplication, LONG_MS)
    await app.attach()
  }

  await signIn(app)
  // The answer is prepared before the press, because the dialog may open at once.
  app.answerDialog({ button: 0 })
  await press('在“我的画布”中新建')
  await canvasShown(app)
  // The canvases lie inside the installed program's folder, so both updates have to work around
  // them.
  const canvases = path.join(installed, 'UserData', 'TessaryCorvelune', '我的画布')
  const canvas = path.join(
    canvases,
    readdirSync(canvases).find((name) => !name.startsWith('.'))!,
  )
  const { x, y } = centreOf(await placeOfNode(app, await createNode(app, canvas, '文本')))
  await app.page.mouse.dblclick(x, y)
  await app.page.getByLabel('文本正文').waitFor()
  await app.page.getByText(`新版本 ${rehearsal.version}`).waitFor()
  await app.screenshot('update-offered')

  // The last words are not saved yet.
  await app.page.keyboard.insertText('湖面很静。')
  await press('下载并安装')
  const window = await until('the update window', findUpdateWindow, LONG_MS)
  await window.getByText('正在启动新版本…').waitFor()
  await app.photographScreen('update-window')
  // Lets the broken program fail now, after the picture of the window has been taken.
  writeFileSync(path.join(app.home, 'seen'), '')
  await whenStarted()
  await app.page.getByText('已恢复到 1.0.0').waitFor()
  await app.screenshot('update-rolled-back')

  // From here on the service offers the working package. The fault is set before the retry so that
  // it hits this download, and the list is cleared so that only requests from now on are counted
  // below.
  await service.offerUpdate(path.dirname(rehearsal.file))
  await service.addFault({ path: '/updates/*', kind: 'cut-off' })
  await service.clearRequests()
  // The listener must be in place before the press, or the first events are lost. The array lives
  // in the page, and the handle lets the test read it later.
  const progress = await app.page.evaluateHandle(() => {
    const seen: UpdateProgress[] = []
    tessaryDesktop.onUpdateProgress((event) => seen.push(event))
    return seen
  })
  await press('重试')
  await app.page.getByText(`${rehearsal.version} 的下载已暂停`).waitFor()
  await app.screenshot('update-cut-off')
  // Events of other phases are left out, and so are those with a percentage of 0 or none.
  const percents = (await progress.jsonValue()).flatMap(({ phase, percent }) =>
    phase === 'downloading' && percent ? [percent] : [],
  )
  expect(percents.length).toBeGreaterThan(2)
  // Equal to its own sorted copy means that the progress did not fall at any point; 10, 30, 20
  // would fail.
  expect(percents).toEqual(percents.toSorted((a, b) => a - b))
  // The download broke off around the middle at the latest, so there is a rest to be fetched.
  expect(percents.at(-1)).toBeLessThan(51)

  await openCanvas(app, '画布 1')
  await press('添加节点')
  // Attaching may give `app.page` another page, so the old one is kept here to see it close.
  const { page } = app
  await page.getByRole('menuitem', { name: '图片' }).click()
  // The picture node was added just now and nothing waits for it to be saved, so the update itself
  // must see to that.
  await press('继续下载')
  // Without this wait `whenStarted` could find the window of the old version and attach to that.
  await until('the old version to end', () => page.isClosed(), LONG_MS)
  await whenStarted()
  await app.page.getByText(`已更新到 ${rehearsal.version}`).waitFor()
  // 200 is the download that was cut off, and 206 is partial content: the second request fetched
  // the rest and did not start again.
  expect((await service.requests({ path: '/updates/*' })).map(({ status }) => status)).toEqual([200, 206])
  await openCanvas(app, '画布 1')
  await app.screenshot('update-done')
  // The text comes from before the failed update, the picture node from before the successful one.
  expect(readSavedCanvas(canvas).nodes).toMatchObject([{ data: { text: '湖面很静。' } }, { data: { kind: 'image' } }])
  await app.quit()
})
