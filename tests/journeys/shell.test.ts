import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { DesktopBridge } from '../../src/shared/bridge/index.ts'
import { startApplication, type Application } from '../support/application.ts'

declare const tessaryDesktop: DesktopBridge

/** Whether the user sees the window, as the main process tells its page. */
const isOnScreen = (page: Page) =>
  page.evaluate(() => new Promise<boolean>((resolve) => tessaryDesktop.onAssistantCompanionVisibility(resolve)))

const dialogsOf = (app: Application) => app.systemLog().filter(({ type }) => type === 'dialog')

async function startShown(): Promise<Application> {
  const app = await startApplication()
  await app.page.locator('#root > *').first().waitFor()
  await expect.poll(() => isOnScreen(app.page)).toBe(true)
  return app
}

it('opens its window on the built page, answers it, and nobody else', async () => {
  const app = await startShown()
  const { page } = app
  expect(await page.evaluate(() => tessaryDesktop.getAppInfo())).toMatchObject({
    appName: 'Tessary Hub',
    userDataPath: app.userData,
  })
  await app.photographScreen('shell-first-window')

  const reach = await page.evaluate(async () => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    const script = Object.assign(document.createElement('script'), { textContent: 'window.injected = true' })
    document.head.append(script)
    const unlisted = await fetch('https://app.tessary-bundle.invalid/assets/unlisted.js')
    return {
      frozen: Object.isFrozen(tessaryDesktop),
      bridgeInFrame: 'tessaryDesktop' in frame.contentWindow!,
      inlineScriptRan: 'injected' in window,
      unlisted: unlisted.status,
    }
  })
  expect(reach).toEqual({ frozen: true, bridgeInFrame: false, inlineScriptRan: false, unlisted: 404 })

  await page.evaluate(() => void window.open('https://example.com/help'))
  await expect.poll(app.systemLog).toContainEqual({ type: 'open-address', url: 'https://example.com/help' })
  expect(await page.evaluate(() => tessaryDesktop.toggleMaximizeWindow())).toBe(true)
  expect(app.pageErrors).toEqual([])
})

it('saves a table where the user says, and exports the guide that it ships', async () => {
  const app = await startShown()
  app.answerDialog({ path: path.join(app.home, '分镜') })
  await app.page.evaluate(() => tessaryDesktop.saveTextFileAs({ content: '镜号,画面', defaultExtension: 'csv' }))
  expect(readFileSync(path.join(app.home, '分镜.csv'), 'utf8')).toBe('\uFEFF镜号,画面')

  const guide = await app.page.evaluate(() => tessaryDesktop.exportCoCreation({ resourceId: 'guide' }))
  expect(guide.ok && guide.path.startsWith(app.home) && existsSync(path.join(guide.path, '共创说明.md'))).toBe(true)
})

it('hides to the tray, comes back by a click or a second start, and quits without leaving anything', async () => {
  const app = await startShown()
  expect(await app.page.evaluate(() => tessaryDesktop.closeWindow())).toBe(true)
  await expect.poll(() => isOnScreen(app.page)).toBe(false)
  app.clickTray({})
  await expect.poll(() => isOnScreen(app.page)).toBe(true)

  app.clickTray({ label: '隐藏到托盘' })
  await expect.poll(() => isOnScreen(app.page)).toBe(false)
  await app.startSecondInstance()
  await expect.poll(() => isOnScreen(app.page)).toBe(true)

  app.clickTray({ label: '退出Tessary Hub' })
  await app.ended()
  expect(dialogsOf(app)).toEqual([])
})

it('survives a crash of its page', async () => {
  const app = await startShown()
  const session = await app.page.context().newCDPSession(app.page)
  const crashed = app.page.waitForEvent('crash')
  session.send('Page.crash').catch(() => {})
  await crashed
  // A driver that saw the crash cannot use the page again, so a second one looks at it.
  await app.page.context().browser()!.close()
  const page = await app.attach()
  await page.locator('#root > *').first().waitFor()
  app.clickTray({ label: '退出Tessary Hub' })
  await app.ended()
  expect(dialogsOf(app)).toEqual([])
})

it('asks before it quits over a page that hangs', async () => {
  const app = await startShown()
  await app.page.evaluate('setTimeout(() => { for (;;); })')
  app.clickTray({ label: '退出Tessary Hub' })
  await expect.poll(() => dialogsOf(app), { timeout: 60_000 }).toMatchObject([{ buttons: ['留在应用', '仍然退出'] }])
  app.answerDialog({ button: 1 })
  await app.ended()
})
