/*
 * Makes a picture and a text on a canvas, exports the diagnostics in each way the settings offer,
 * and checks that the archives tell what happened without revealing the work. The same journey
 * runs for two kinds of user, each with a different path for making the picture. Each export goes
 * through archiveAfter, which finds the new archive and searches it for private values. The order
 * matters: consent to task ids is given after the first export, and the key is damaged last.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import type { GenerationNodeData } from '#shared/canvas/types.ts'
import { type Application, BRISK, startApplication } from '../support/application.ts'
import { readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { FIRST_PATH, studioOf, V2_PATH } from '../support/studio.ts'
import { addProject, createPersonalCanvas, register, signIn } from '../support/user.ts'

const PROMPT = '雪山下无人知晓的湖'
const TEXT = '湖面很静。'

const shownArchives = (app: Application): string[] =>
  app.systemLog().flatMap(({ type, path }) => (type === 'show-in-folder' ? [String(path)] : []))

/** The archive that the file manager shows after `act`; others can read it, and it names nothing of the canvas. */
async function archiveAfter(app: Application, folder: string, act: () => Promise<unknown>): Promise<string> {
  // The count taken before act is what tells the new archive from the earlier ones. The act must
  // lead to exactly one more, or the poll fails.
  const before = shownArchives(app).length
  await act()
  await expect.poll(() => shownArchives(app)).toHaveLength(before + 1)
  const path = shownArchives(app).at(-1)!
  const { status, error } = spawnSync('unzip', ['-t', path])
  // error is set when unzip could not be started, for example because it is not installed; the
  // check is then left out.
  if (!error) expect(status).toBe(0)
  // The raw archive is searched as text. That works because its entries can be read uncompressed,
  // as the callers' searches for expected words confirm.
  const archive = readFileSync(path, 'utf8')
  const [node] = readSavedCanvas(folder).nodes
  const { generatedAsset, runExecutionKey } = node!.data as GenerationNodeData
  const fileName = readdirSync(folder).find((name) => name.endsWith(WORKFLOW_FILE_SUFFIX))!
  const canvasId = fileName.slice(0, -WORKFLOW_FILE_SUFFIX.length)
  const key = readFileSync(join(folder, '.tessary/diagnostics/safe/reference-key'), 'utf8').trim()
  // A node may lack a runExecutionKey. PROMPT, which is searched for anyway, then stands in, so
  // that no undefined gets into the list.
  const ids = [canvasId, node!.id, generatedAsset!.id, runExecutionKey ?? PROMPT]
  const secrets = [PROMPT, TEXT, '画布 1', folder, key, ...ids]
  // Comparing the filtered list with an empty one makes a failure name the values that leaked.
  expect(secrets.filter((secret) => archive.includes(secret))).toEqual([])
  return archive
}

/** The service's own id of the first node's result. */
function taskOf(folder: string): string {
  const { generatedAsset } = readSavedCanvas(folder).nodes[0]!.data as GenerationNodeData
  return String(generatedAsset!.parentTaskId ?? generatedAsset!.asyncTaskId)
}

it.each([
  ['a developer', 'project', signIn, addProject, V2_PATH],
  ['a newcomer', 'personal', register, createPersonalCanvas, FIRST_PATH],
])('%s reports a fault of a %s canvas without giving away the work', async (who, _kind, enter, show, runPath) => {
  const app = await startApplication({ ...BRISK, assistant: true })
  await enter(app)
  const folder = await show(app)
  const { page } = app
  await studioOf(app, folder, runPath).make(runPath.picture, PROMPT)
  const panel = page.getByRole('complementary', { name: '助手' })
  await panel.locator('textarea').fill(`写一段文字：${TEXT}`)
  await panel.locator('textarea').press('Enter')
  await untilCanvas(folder, ({ nodes }) => nodes.length === 2)
  // The stop button goes away when the assistant's run has ended. An export made earlier could
  // lack its last records.
  await panel.getByRole('button', { name: '停止任务' }).waitFor({ state: 'detached' })

  await page.getByRole('button', { name: '设置', exact: true }).click()
  const settings = page.getByRole('dialog', { name: '设置' })
  await settings.getByRole('button', { name: '诊断与反馈' }).click()
  // The switch for developer records is shown to the developer and must be absent for the
  // newcomer.
  expect(await settings.getByRole('switch', { name: '保留开发者记录' }).count()).toBe(who === 'a developer' ? 1 : 0)
  await app.screenshot(`diagnostics-settings-of-${who.slice(2)}`)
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

  // The service's ids go along only with the user's consent.
  const taskId = taskOf(folder)
  expect(canvasArchive).not.toContain(taskId)
  await settings.getByRole('switch', { name: '同意包含云端任务编号' }).click()
  for (const name of ['导出画布诊断', '导出生成诊断']) {
    const archive = await archiveAfter(app, folder, () => settings.getByRole('button', { name }).click())
    // Cuts the archive at the first mention of that file's name: the task id may appear after it
    // but not before. The default keeps the later check working when the file is absent.
    const [before, correlations = ''] = archive.split('generation-correlations.json')
    expect(before).not.toContain(taskId)
    expect(before).toContain('"presentationEvidence": "image-render-frame"')
    // The first path's runs have none that could be looked up.
    expect(correlations.includes(taskId)).toBe(runPath === V2_PATH)
  }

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
  // The earlier exports needed this key intact, so the damage comes after them.
  writeFileSync(join(safeFolder, key.name), 'damaged')
  await settings.getByRole('button', { name: '填写反馈' }).click()
  // As it comes out of a terminal.
  await dialog.getByLabel('问题描述').fill('\u001B[31m诊断读不出来')
  // This click yields no archive but the offer to go on without diagnostics, which is why
  // archiveAfter wraps the second click instead.
  await dialog.getByRole('button', { name: '导出反馈包' }).click()
  const withoutDiagnostics = dialog.getByRole('button', { name: '不附诊断，继续导出' })
  await withoutDiagnostics.waitFor()
  await app.screenshot('diagnostics-unreadable')
  const plain = await archiveAfter(app, folder, () => withoutDiagnostics.click())
  // Searches for the words alone, without the colour code typed in front of them.
  expect(plain).toContain('诊断读不出来')
  expect(plain).not.toContain('generation-attempts.json')
  expect(app.pageErrors).toEqual([])
})
