import type { Locator } from 'playwright-core'
import type { Application } from './application.ts'

// Steps in the editor of the selected image, video or audio node.

export const editorOf = ({ page }: Application): Locator => page.locator('section[data-canvas-v3-production-kind]')

export const runButtonOf = (app: Application): Locator => editorOf(app).locator('.canvas-v3-production-action-button')

export const promptOf = (app: Application): Locator => editorOf(app).getByRole('textbox', { name: /提示词$/ })

export async function writePrompt(app: Application, text: string): Promise<void> {
  await promptOf(app).click()
  await app.page.keyboard.press('Control+a')
  await app.page.keyboard.insertText(text)
}

export async function chooseModel(app: Application, title: string | RegExp): Promise<void> {
  await editorOf(app).getByRole('button', { name: /模型$/ }).click()
  await editorOf(app).getByRole('option', { name: title, exact: true }).click()
}

/** Adds nodes of the canvas by their titles, through the picker. */
export async function addReferences(app: Application, ...titles: readonly string[]): Promise<void> {
  await editorOf(app).getByRole('button', { name: /^添加/ }).first().click()
  const picker = app.page.getByRole('dialog', { name: '选择参考素材' })
  for (const title of titles) await picker.getByRole('option').filter({ hasText: title }).first().click()
  await picker.getByRole('button', { name: '确定' }).click()
  await picker.waitFor({ state: 'detached' })
}

/** Uploads files through the picker. They are handed over by path: the application imports only what lies on a disk. */
export async function uploadReferences(app: Application, files: readonly string[]): Promise<void> {
  await editorOf(app).getByRole('button', { name: /^添加/ }).first().click()
  const picker = app.page.getByRole('dialog', { name: '选择参考素材' })
  await picker.waitFor()
  const session = await app.page.context().newCDPSession(app.page)
  const expression = `document.querySelector('.reference-picker input[type="file"]')`
  const { result } = await session.send('Runtime.evaluate', { expression })
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [...files] })
  await picker.waitFor({ state: 'detached' })
}

/** Answers the price as the footer shows it. A model of the first run path has none before the first press. */
export function untilPriced(app: Application): Promise<string> {
  return editorOf(app).locator('.canvas-v3-production-quote-amount.is-ready').innerText()
}

/** Presses the run button, and again when the fee has to be confirmed. Ends once the run has begun. */
export async function startRun(app: Application): Promise<void> {
  const running = editorOf(app).locator('.canvas-v3-production-action-button[data-state="running"]')
  const confirmation = editorOf(app).locator('.canvas-v3-production-fee-confirmation')
  await runButtonOf(app).click()
  await running.or(confirmation).first().waitFor()
  if (await confirmation.isVisible()) await runButtonOf(app).click()
  await running.waitFor()
}

export async function untilRunEnded(app: Application, timeout = 60_000): Promise<'succeeded' | 'failed'> {
  const ended = runButtonOf(app).and(app.page.locator(':not([data-state="running"], [data-state="preparing"])'))
  return (await ended.getAttribute('data-state', { timeout })) === 'retry' ? 'failed' : 'succeeded'
}

export async function generate(app: Application, prompt: string): Promise<'succeeded' | 'failed'> {
  await writePrompt(app, prompt)
  await startRun(app)
  return untilRunEnded(app)
}
