/*
 * Cuts the application off from its service in several ways and checks what the user notices.
 * First the service is gone at startup, then access tokens expire and are renewed, and finally
 * tokens are refused for good, which ends the session but must not lose the canvas.
 */
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { createNode, readSavedCanvas } from '../support/canvas.ts'
import { controlOf, runButtonOf, shownBalance, writePrompt } from '../support/generation.ts'
import { addProject, signIn } from '../support/user.ts'

it('finds the service again, renews the session unnoticed, and saves the canvas when the session ends', async () => {
  const app = await startApplication()
  const control = controlOf(app)
  const openAccount = () => app.page.getByTitle('账号与账单').click()
  const emptyBill = () => app.page.getByText('还没有消耗记录')
  // Asks the application for its stored settings, so it counts the models whatever the page shows.
  const storedModels = () =>
    app.page.evaluate<number>('tessaryDesktop.getSettings().then(({ settings }) => settings.model.pool.items.length)')

  // No catalogue was ever read, and the service is gone at the next start.
  await control.addFault({ kind: 'close-before', path: '/client/model-catalog', times: 'always' })
  await signIn(app)
  await app.kill()
  await app.service.stop('SIGKILL')
  const page = await app.launch()
  await page.getByText('正在重新连接…').waitFor()
  await openAccount()
  await page.getByText('账单读取失败，请检查网络后重试。').waitFor()
  await app.screenshot('service-gone')
  expect(await storedModels()).toBe(0)

  await app.restartService()
  await emptyBill().waitFor()
  expect(await shownBalance(app)).toBe(10_000)
  await expect.poll(storedModels).toBeGreaterThan(0)
  await page.keyboard.press('Escape')

  const folder = await addProject(app)
  // Lists the status of each renewal so far, so [200] means exactly one, and it succeeded.
  const renewals = async () => (await control.requests({ path: '/client/auth/refresh' })).map(({ status }) => status)
  await control.expireAccessTokens()
  await openAccount()
  await emptyBill().waitFor()
  expect(await renewals()).toEqual([200])
  await page.keyboard.press('Escape')

  // A refused quote is not sent again, but the session is fit for the next press.
  await createNode(app, folder, '图片')
  await writePrompt(app, '山')
  await control.expireAccessTokens()
  await runButtonOf(app).click()
  await expect.poll(renewals).toEqual([200, 200])

  await page.getByRole('button', { name: '添加节点' }).click()
  await page.getByRole('menuitem', { name: '表格' }).click()
  // Refused every time, so a renewal can't help, and the next call that needs the session ends it.
  await control.addFault({ kind: 'token-refused', times: 'always' })
  await page.evaluate('tessaryDesktop.getProfile()')
  await page.locator('input[autocomplete=username]:focus').waitFor()
  // The picture node and the table. No step waited for the table to be saved, so the end of the
  // session must have seen to it.
  expect(readSavedCanvas(folder).nodes).toHaveLength(2)
  await page.getByText('登录状态已失效，请重新登录。').waitFor()
  await app.screenshot('session-ended')
  expect(app.pageErrors).toEqual([])
})
