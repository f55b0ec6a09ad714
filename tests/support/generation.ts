import type { Locator } from 'playwright-core'
import { remoteControl, type RemoteControl } from '#service/control/remote-control.ts'
import type { CanvasDraftNode, GenerationNodeData } from '#shared/canvas/types.ts'
import type { Application } from './application.ts'
import { readSavedCanvas } from './canvas.ts'
import { until } from './until.ts'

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

export const pickerOf = ({ page }: Application): Locator => page.getByRole('dialog', { name: '选择参考素材' })

/** Adds nodes of the canvas by their titles, through the picker. */
export async function addReferences(app: Application, ...titles: readonly string[]): Promise<void> {
  await editorOf(app).getByRole('button', { name: /^添加/ }).first().click()
  const picker = pickerOf(app)
  for (const title of titles) await picker.getByRole('option').filter({ hasText: title }).first().click()
  await picker.getByRole('button', { name: '确定' }).click()
  await picker.waitFor({ state: 'detached' })
}

/** Hands files to the picker, by path: the application imports only what lies on a disk. */
export async function offerReferences(app: Application, files: readonly string[]): Promise<void> {
  await editorOf(app).getByRole('button', { name: /^添加/ }).first().click()
  await pickerOf(app).waitFor()
  const session = await app.page.context().newCDPSession(app.page)
  const expression = `document.querySelector('.reference-picker input[type="file"]')`
  const { result } = await session.send('Runtime.evaluate', { expression })
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [...files] })
}

export async function uploadReferences(app: Application, files: readonly string[]): Promise<void> {
  await offerReferences(app, files)
  await pickerOf(app).waitFor({ state: 'detached' })
}

/** Answers the price as the footer shows it. */
export function untilPriced(app: Application): Promise<string> {
  return editorOf(app).locator('.canvas-v3-production-quote-amount.is-ready').innerText()
}

/** Presses the run button, and again when the fee or a second purchase has to be confirmed. Ends once the run has begun, however briefly. */
export async function startRun(app: Application): Promise<void> {
  const begun = await runButtonOf(app).evaluateHandle((button) => {
    const seen = { running: false }
    const observer = new MutationObserver(() => (seen.running ||= button.dataset.state === 'running'))
    observer.observe(button, { attributes: true })
    return seen
  })
  const confirmation = editorOf(app).locator('.canvas-v3-production-fee-confirmation')
  const secondPurchase = app.page.getByRole('dialog').getByRole('button', { name: '再次付费生成' })
  await runButtonOf(app).click()
  await until('the run to begin', async () => {
    if (await secondPurchase.isVisible()) await secondPurchase.click()
    if (await confirmation.isVisible()) await runButtonOf(app).click()
    return begun.evaluate(({ running }) => running)
  })
}

export async function untilRunEnded(app: Application): Promise<'succeeded' | 'failed'> {
  const ended = runButtonOf(app).and(app.page.locator(':not([data-state="running"], [data-state="preparing"])'))
  return (await ended.getAttribute('data-state')) === 'retry' ? 'failed' : 'succeeded'
}

export async function generate(app: Application, prompt: string): Promise<'succeeded' | 'failed'> {
  await writePrompt(app, prompt)
  await startRun(app)
  return untilRunEnded(app)
}

/** The service's faults and its log of requests, also after a restart, which gives it another secret. */
export function controlOf(app: Application): RemoteControl {
  return remoteControl({
    get baseUrl() {
      return app.service.baseUrl
    },
    get controlSecret() {
      return app.service.controlSecret
    },
  })
}

export const bannerOf = ({ page }: Application, { id }: CanvasDraftNode): Locator =>
  page.locator(`[data-canvas-v3-feedback="${id}"] .canvas-v3-node-feedback-banner`)

/** The points that the sidebar shows. */
export async function shownBalance({ page }: Application): Promise<number> {
  // The line itself shows hundredths.
  const text = (await page.locator('.sidebar-account small', { hasText: '点' }).getAttribute('title'))!
  return Number(text.replaceAll(/[^\d.]/g, ''))
}

/** Waits until a generation node of the saved canvas passes a test, and answers its data. */
export function untilNode(
  folder: string,
  { id }: CanvasDraftNode,
  passes: (data: GenerationNodeData) => unknown,
  title?: string,
): Promise<GenerationNodeData> {
  return until(`the saved node to pass ${String(passes)}`, () => {
    const data = readSavedCanvas(folder, title).nodes.find((node) => node.id === id)?.data as GenerationNodeData
    return passes(data) ? data : undefined
  })
}
