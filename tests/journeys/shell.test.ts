/*
 * Drives the running application through its window life: opening, hiding, quitting, a kill, a
 * page crash and a hang. Steps enter either through the page, by calls on tessaryDesktop, or from
 * the system side, by tray clicks and dialog answers. Outcomes are read from the page, from the
 * system log and from the folders that remain. The tests in the describe block take their
 * application from one shareApplication call, while those after it start their own, because they
 * end it or break its page.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { describe, expect, it, onTestFinished } from 'vitest'
import { wire } from '#desktop/browser/document-link.ts'
import { SYNC_ADDRESS } from '#desktop/browser/requests.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { USER_FILES_CHANNELS } from '#shared/bridge/user-files.ts'
import { startApplication, type Application } from '../support/application.ts'
import { processesUsing } from '../support/processes.ts'
import { shareApplication } from '../support/story.ts'
import { until } from '../support/until.ts'

/**
 * The value exists only in the page. Functions passed to page.evaluate run there and may use it;
 * the same name used directly in the test process would be a ReferenceError.
 */
declare const tessaryDesktop: DesktopBridge

/** Whether the user sees the window, as the main process tells its page. */
const isOnScreen = (page: Page) =>
  page.evaluate(() => new Promise<boolean>((resolve) => tessaryDesktop.onAssistantCompanionVisibility(resolve)))

/**
 * Each call reads the log file again, so a poll over this function sees dialogs that were logged
 * after it began.
 */
const dialogsOf = (app: Application) => app.systemLog().filter(({ type }) => type === 'dialog')

/**
 * Waits for drawn content first and for visibility second, then hands back the same application so
 * that calls can be chained.
 */
async function untilShown(app: Application): Promise<Application> {
  await app.page.locator('#root > *').first().waitFor()
  // Each round subscribes anew and takes the first value its callback receives, since a promise
  // settles once. A later change is seen only by a later round.
  await expect.poll(() => isOnScreen(app.page)).toBe(true)
  return app
}

const startShown = async () => untilShown(await startApplication())

/** No page could do this: a script world that a debugger adds to a frame still has the raw channel. */
async function requestFromChildFrame(page: Page, name: string, ...args: unknown[]): Promise<unknown> {
  // A frame without an address is enough here: it gives the page a child frame in which a script
  // world can be created.
  await page.evaluate(() => document.body.append(document.createElement('iframe')))
  const session = await page.context().newCDPSession(page)
  // The new frame stands at the end of the body, so the last child is taken. The list is absent
  // when a page has no child frames, which cannot be the case after the line above.
  const frameId = (await session.send('Page.getFrameTree')).frameTree.childFrames!.at(-1)!.frame.id
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', { frameId })
  // The encoded arguments may be split into several texts. Each one carries its own header line
  // with the request's name, followed by a line break and the piece.
  const pieces = Array.from(wire.asTexts(wire.encode(args)), (piece) => `request application forged ${name}\n${piece}`)
  // The channel is found by the shape of its global name: an underscore and 32 hexadecimal digits.
  // The result says only that something was posted, not that it was answered: one piece gives a
  // list of length 1, and 1 > 0 is true.
  const expression = `const post = globalThis[Object.keys(globalThis).find((key) => /^_[0-9a-f]{32}$/.test(key))];
    ${JSON.stringify(pieces)}.map((piece) => post(piece)).length > 0`
  // If the expression throws, for example because no such global is found, there is no value and
  // the caller's check for true fails.
  return (await session.send('Runtime.evaluate', { expression, contextId })).result.value
}

describe('while it runs', () => {
  const shared = shareApplication()

  it('opens its window on the built page, answers it, and nobody else', async () => {
    const app = await untilShown(shared())
    const { page } = app
    expect(await page.evaluate(() => tessaryDesktop.getAppInfo())).toMatchObject({
      appName: 'Tessary Hub',
      userDataPath: app.userData,
    })
    await app.photographScreen('shell-first-window')

    // All probes run in one evaluation. A permitted inline script would run during append, so
    // looking for its mark afterwards needs no wait.
    const reach = await page.evaluate(async () => {
      const frame = document.body.appendChild(document.createElement('iframe'))
      const script = Object.assign(document.createElement('script'), { textContent: 'window.injected = true' })
      document.head.append(script)
      // A fetch resolves on an error status too, so the 404 can be read as a plain number.
      const unlisted = await fetch('https://app.tessary-bundle.invalid/assets/unlisted.js')
      return {
        frozen: Object.isFrozen(tessaryDesktop),
        bridgeInFrame: 'tessaryDesktop' in frame.contentWindow!,
        inlineScriptRan: 'injected' in window,
        unlisted: unlisted.status,
      }
    })
    expect(reach).toEqual({ frozen: true, bridgeInFrame: false, inlineScriptRan: false, unlisted: 404 })

    // The void drops the window reference, so that evaluate has nothing to bring back from the
    // page.
    await page.evaluate(() => void window.open('https://example.com/help'))
    // The log is written by another process, hence the poll. Other entries may stand beside this
    // one.
    await expect.poll(app.systemLog).toContainEqual({ type: 'open-address', url: 'https://example.com/help' })
    expect(await page.evaluate(() => tessaryDesktop.toggleMaximizeWindow())).toBe(true)
    expect(app.pageErrors).toEqual([])
  })

  it('answers the synchronous call of its page, and refuses a sub-frame even with the raw channel in hand', async () => {
    const app = await untilShown(shared())
    // The wait for the response is set up before the reload starts. In the reverse order the
    // response could pass before anyone listens.
    const [trustAnswer] = await Promise.all([
      app.page
        .waitForResponse((response) => response.url().startsWith(SYNC_ADDRESS))
        .then((response) => response.text()),
      app.page.reload(),
    ])
    expect(wire.createReader()(trustAnswer)?.message).toMatchObject({ kind: 'answer', value: true })

    // True means that the request was posted from the frame. Both folders exist, because
    // app.folder creates them, so a missing path cannot be why the first one is not opened.
    expect(await requestFromChildFrame(app.page, USER_FILES_CHANNELS.openPath.name, app.folder('child'))).toBe(true)
    await app.page.evaluate((folder) => tessaryDesktop.openPath(folder), app.folder('main'))
    // The frame asked first and the page second. The list must hold the page's folder alone, so an
    // entry for the child folder would fail the comparison.
    expect(app.systemLog().filter(({ type }) => type === 'open-path')).toEqual([
      { type: 'open-path', path: app.folder('main') },
    ])
  })

  it('saves a table where the user says, and exports the guide that it ships', async () => {
    const app = await untilShown(shared())
    // The chosen path has no extension; with the default extension csv, 分镜 becomes 分镜.csv.
    app.answerDialog({ path: path.join(app.home, '分镜') })
    await app.page.evaluate(() => tessaryDesktop.saveTextFileAs({ content: '镜号,画面', defaultExtension: 'csv' }))
    // Reading as utf8 keeps a leading byte order mark, so the expected text has to name it.
    expect(readFileSync(path.join(app.home, '分镜.csv'), 'utf8')).toBe('\uFEFF镜号,画面')

    const guide = await app.page.evaluate(() => tessaryDesktop.exportCoCreation({ resourceId: 'guide' }))
    // The path is looked at only when ok is true; a failed export makes the whole expression false
    // instead of throwing.
    expect(guide.ok && guide.path.startsWith(app.home) && existsSync(path.join(guide.path, '共创说明.md'))).toBe(true)
  })
})

it('hides to the tray, comes back by a click or a second start, and quits without leaving anything', async () => {
  const app = await startShown()
  expect(await app.page.evaluate(() => tessaryDesktop.closeWindow())).toBe(true)
  await expect.poll(() => isOnScreen(app.page)).toBe(false)
  // Without a label the order stands for a click on the tray icon itself; with one it picks that
  // menu entry.
  app.clickTray({})
  await expect.poll(() => isOnScreen(app.page)).toBe(true)

  app.clickTray({ label: '隐藏到托盘' })
  await expect.poll(() => isOnScreen(app.page)).toBe(false)
  // Resolves when the second process has exited, so the window that then shows belongs to the
  // first.
  await app.startSecondInstance()
  await expect.poll(() => isOnScreen(app.page)).toBe(true)

  app.clickTray({ label: '退出Tessary Hub' })
  await app.ended()
  // The temporary folder is read after ended(), which waits for every process on this user data.
  // Read earlier, it could still hold files in use.
  expect([dialogsOf(app), readdirSync(app.temporaryFolder)]).toEqual([[], []])
})

it('leaves no process and no temporary file when it is killed', async () => {
  const app = await startShown()
  // SIGKILL gives the main process no chance to run a handler, so the cleanup cannot depend on one
  // there.
  await app.kill()
  expect(readdirSync(app.temporaryFolder)).toEqual([])
})

// The launched program starts a virtual screen, which the shared support code also does on Linux
// alone.
it.runIf(process.platform === 'linux')(
  'has its page save, then leaves nothing, when its launcher is killed',
  async () => {
    // Home, temporary files and automation files all lie below this one folder, so one search
    // finds the processes that use it and one removal clears it.
    const root = mkdtempSync(path.join(tmpdir(), 'launcher-'))
    const at = (name: string) => path.join(root, name)
    mkdirSync(at('tmp'))
    // Relative imports of an evaluated module resolve against the working directory, so the tests
    // have to run from the project's root.
    const program = `import { startApplication } from './tools/setup/application.js'
    import { startVirtualScreen } from './tools/setup/screen.js'
    const { env } = await startVirtualScreen()
    await startApplication(['--user-data-dir=' + process.env.HOME], { ...process.env, ...env }).ended`
    // A process of its own stands between the test and the application, so it can be killed
    // without touching the application directly.
    const launcher = spawn(process.execPath, ['--input-type=module', '--eval', program], {
      env: { ...process.env, HOME: at('home'), TMPDIR: at('tmp'), TESSARY_AUTOMATION_DIR: root },
      stdio: ['ignore', 'inherit', 'inherit'],
    })
    // Registered right after the spawn, so that a failure in any later step still ends the
    // launcher. The folder goes last, because a living process could write into it again.
    onTestFinished(async () => {
      launcher.kill('SIGKILL')
      await until('the last process to end', () => processesUsing(root).length === 0)
      rmSync(root, { recursive: true, force: true })
    })
    // There is no Application object in this test, so it reads the endpoint file and connects by
    // itself.
    const browser = await until('the browser', () => chromium.connectOverCDP(readFileSync(at('endpoint'), 'utf8')))
    const page = await until('the page', () => browser.contexts()[0]?.pages()[0])
    await page.locator('#root > *').first().waitFor()
    // Opening an address serves as the trace of the save request: it lands in the log file, which
    // can still be read when the page is gone.
    await page.evaluate(
      () => void tessaryDesktop.onCloseSaveRequest(() => window.open('https://example.com/asked-to-save')),
    )

    launcher.kill('SIGKILL')
    await until('the last process to end', () => processesUsing(root).length === 0)
    expect(readFileSync(at('log.jsonl'), 'utf8')).toContain('asked-to-save')
    expect(readdirSync(at('tmp'))).toEqual([])
  },
)

it('survives a crash of its page', async () => {
  const app = await startShown()
  const session = await app.page.context().newCDPSession(app.page)
  // Listening starts before the command is sent, or the event could be missed.
  const crashed = app.page.waitForEvent('crash')
  // Not awaited, because a crashing page may never answer. The empty catch keeps a rejection from
  // counting as unhandled.
  session.send('Page.crash').catch(() => {})
  await crashed
  // A driver that saw the crash cannot use the page again, so a second one looks at it.
  await app.page.context().browser()!.close()
  // The old connection is closed, so attach opens a new one to the same running application.
  const page = await app.attach()
  await page.locator('#root > *').first().waitFor()
  app.clickTray({ label: '退出Tessary Hub' })
  await app.ended()
  expect(dialogsOf(app)).toEqual([])
})

it('asks before it quits over a page that hangs', async () => {
  const app = await startShown()
  // The timer lets evaluate return before the endless loop begins; run directly, the loop would
  // block this call for good.
  await app.page.evaluate('setTimeout(() => { for (;;); })')
  app.clickTray({ label: '退出Tessary Hub' })
  // The answer is given only after the dialog is in the log. The array must match in length too,
  // so a second dialog would fail here.
  await expect.poll(() => dialogsOf(app)).toMatchObject([{ buttons: ['留在应用', '仍然退出'] }])
  // Buttons count from 0, so 1 is 仍然退出.
  app.answerDialog({ button: 1 })
  await app.ended()
})
