import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { type Application, startApplication } from '../support/application.ts'
import { createNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { generate } from '../support/generation.ts'
import { addProject, createPersonalCanvas, register } from '../support/user.ts'

const PROMPT = '雪山下无人知晓的湖'
const TEXT = '湖面很静。'

const shownArchives = (app: Application): string[] =>
  app.systemLog().flatMap(({ type, path }) => (type === 'show-in-folder' ? [String(path)] : []))

/** The archive that the file manager shows after `act`; others can read it, and it names nothing of the canvas. */
async function archiveAfter(app: Application, folder: string, act: () => Promise<unknown>): Promise<string> {
  const before = shownArchives(app).length
  await act()
  await expect.poll(() => shownArchives(app)).toHaveLength(before + 1)
  const path = shownArchives(app).at(-1)!
  const { status, error } = spawnSync('unzip', ['-t', path])
  if (!error) expect(status).toBe(0)
  const archive = readFileSync(path, 'utf8')
  const [node] = readSavedCanvas(folder).nodes
  const { generatedAsset, runExecutionKey } = node!.data as { generatedAsset: { id: string }; runExecutionKey?: string }
  const secrets = [PROMPT, TEXT, folder, node!.id, generatedAsset.id, runExecutionKey ?? PROMPT]
  expect(secrets.filter((secret) => archive.includes(secret))).toEqual([])
  return archive
}

it.each([
  ['project', addProject],
  ['personal', createPersonalCanvas],
])('reports a fault of a %s canvas without giving away the work', async (_kind, show) => {
  const app = await startApplication({ assistant: true })
  await register(app)
  const folder = await show(app)
  const { page } = app
  await createNode(app, folder, '图片')
  expect(await generate(app, PROMPT)).toBe('succeeded')
  const panel = page.getByRole('complementary', { name: '助手' })
  await panel.locator('textarea').fill(`写一段文字：${TEXT}`)
  await panel.locator('textarea').press('Enter')
  await untilCanvas(folder, ({ nodes }) => nodes.length === 2)
  await panel.getByRole('button', { name: '停止任务' }).waitFor({ state: 'detached' })

  await page.getByRole('button', { name: '设置', exact: true }).click()
  const settings = page.getByRole('dialog', { name: '设置' })
  await settings.getByRole('button', { name: '诊断与反馈' }).click()
  await app.screenshot('diagnostics-settings')
  const canvasArchive = await archiveAfter(app, folder, () =>
    settings.getByRole('button', { name: '导出画布诊断' }).click(),
  )
  const told = [
    '"outcome": "success-changed"',
    '"stage": "run-start"',
    '"stage": "tool-result"',
    '"stage": "canvas-save"',
  ]
  expect(told.filter((part) => !canvasArchive.includes(part))).toEqual([])

  await settings.getByRole('button', { name: '填写反馈' }).click()
  const dialog = page.getByRole('dialog', { name: '反馈问题' })
  await dialog.getByRole('radio', { name: '素材生成' }).check({ force: true })
  await dialog.getByLabel('问题描述').fill('图片生成后画布没有更新')
  await app.screenshot('diagnostics-feedback')
  const feedback = await archiveAfter(app, folder, () => dialog.getByRole('button', { name: '导出反馈包' }).click())
  expect(feedback).toContain('图片生成后画布没有更新')
  expect(feedback).toContain('generation-attempts.json')
  await dialog.waitFor({ state: 'detached' })
  await settings.getByText(/已导出“Tessary Hub-问题反馈-/).waitFor()
  await app.screenshot('diagnostics-exported')

  // Without its key the canvas's records cannot be read. The feedback can still be handed on.
  const safeFolder = join(folder, '.tessary/diagnostics/safe')
  const key = readdirSync(safeFolder, { withFileTypes: true }).find((entry) => entry.isFile())!
  writeFileSync(join(safeFolder, key.name), 'damaged')
  await settings.getByRole('button', { name: '填写反馈' }).click()
  await dialog.getByLabel('问题描述').fill('诊断读不出来')
  await dialog.getByRole('button', { name: '导出反馈包' }).click()
  const withoutDiagnostics = dialog.getByRole('button', { name: '不附诊断，继续导出' })
  await withoutDiagnostics.waitFor()
  await app.screenshot('diagnostics-unreadable')
  const plain = await archiveAfter(app, folder, () => withoutDiagnostics.click())
  expect(plain).toContain('诊断读不出来')
  expect(plain).not.toContain('generation-attempts.json')
  expect(app.pageErrors).toEqual([])
})
