/*
 * Works the application's window by button names, labels and page markers, and gives other tests
 * their way to a signed-in account or an open canvas. Signing in and registering both leave the
 * intro first and end at the application shell. The steps that open a canvas end in one shared
 * wait for its workspace, and those that create one return the folder for checks on disk. A native
 * dialog gets its answer from the app object before the click that may raise it.
 */
import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import type { Application } from './application.ts'
import { until } from './until.ts'

// Steps that many journeys share, done through the interface.

/** Waits for the sign-in form, going past the intro. */
export async function reachSignInForm({ page }: Application): Promise<void> {
  await page.getByRole('button', { name: '进入登录界面' }).click()
}

export async function signIn(app: Application): Promise<void> {
  const { page, firstAccount } = app
  await reachSignInForm(app)
  await page.getByLabel('账号', { exact: true }).fill(firstAccount.account)
  await page.getByLabel('密码', { exact: true }).fill(firstAccount.password)
  // Names match by substring unless `exact` is set, and "登录" is also part of "进入登录界面" and "注册并登录".
  await page.getByRole('button', { name: '登录', exact: true }).click()
  await page.locator('.app-shell').waitFor()
}

export async function canvasShown({ page }: Application): Promise<void> {
  await page.locator('.canvas-v3-workspace').waitFor()
  // This also passes at once when there is no overlay, so it follows the wait for the workspace.
  await page.locator('.project-entry-overlay').waitFor({ state: 'detached' })
}

/** Adds a new folder as a project and answers its path once its first canvas is shown. */
export async function addProject(app: Application, name = '短片'): Promise<string> {
  const folder = app.folder(name)
  app.answerDialog({ paths: [folder] })
  await app.page.getByRole('button', { name: '添加项目文件夹' }).click()
  await app.page.getByRole('button', { name: '添加并打开' }).click()
  await app.page.getByRole('dialog').waitFor({ state: 'detached' })
  await canvasShown(app)
  return folder
}

/** Makes a canvas in "我的画布" and answers its folder once it is shown. The first one takes the default location. */
export async function createPersonalCanvas(app: Application): Promise<string> {
  const parent = personalParent(app)
  // A missing parent counts as empty, and names that start with a dot are no canvases.
  const roots = () => (existsSync(parent) ? readdirSync(parent).filter((name) => !name.startsWith('.')) : [])
  const before = roots()
  if (!existsSync(parent)) app.answerDialog({ button: 0 })
  await app.page.getByRole('button', { name: '在“我的画布”中新建' }).click()
  // With "a" there before and "a" and "b" now, this gives "b"; until then `find` gives undefined
  // and `until` asks again.
  const created = await until('the new canvas', () => roots().find((name) => !before.includes(name)))
  await canvasShown(app)
  return path.join(parent, created)
}

export const personalParent = ({ home }: Application): string =>
  path.join(home, 'Tessary', 'TessaryCorvelune', '我的画布')

export async function openCanvas(app: Application, title: string): Promise<void> {
  await app.page.locator('.workflow-item', { hasText: title }).click()
  // The canvas open before may satisfy `canvasShown` by itself, so the list must first mark this
  // one as current.
  await app.page.locator('.workflow-item[aria-current]', { hasText: title }).waitFor()
  await canvasShown(app)
}

export async function untilSaved({ page }: Application): Promise<void> {
  await page.locator('[data-save-state="saved"]').waitFor()
}

export async function register(app: Application, name = 'newcomer'): Promise<void> {
  const { page, firstAccount } = app
  await reachSignInForm(app)
  await page.getByRole('button', { name: '注册账号' }).click()
  await page.getByLabel('用户名').fill(name)
  await page.getByLabel('设置密码').fill('a long enough password')
  await page.getByLabel('邀请码').fill(firstAccount.inviteCode)
  await page.getByRole('button', { name: '注册并登录' }).click()
  await page.locator('.app-shell').waitFor()
}
