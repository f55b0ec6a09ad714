/*
 * Takes a small image extension through its life in the running application: installed from a
 * file, used on a picture, updated, put back to the earlier version and switched off. The packages
 * are built here from the sample folder, and two that differ only in version stand for a release
 * and its update. Management goes through the settings dialog, while the editing happens inside
 * the extension's own iframe on the canvas. The saved picture is then read from disk to see that
 * the extension really changed it.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import type { DraftNodeOf } from '#shared/canvas/types.ts'
import { packExtension } from '../../tools/build/extension-packages.ts'
import { OUT } from '../../tools/setup/project.js'
import { type Application, startApplication } from '../support/application.ts'
import { canvasPoint, clickNode, dropFiles, nodeAddedBy, userFile } from '../support/canvas.ts'
import { addProject, signIn } from '../support/user.ts'

const SAMPLE = join(import.meta.dirname, '..', 'support', 'sample-extension')

/** A version of the small extension, as a file that the user has. */
function sampleFile(app: Application, version: string): string {
  // Pairs of name and content, which Object.fromEntries turns into the package's resources. The
  // SDK is not in the sample folder but comes from the build output, so that has to exist before
  // the test runs.
  const files = readdirSync(SAMPLE).map((name) => [name, readFileSync(join(SAMPLE, name))])
  const resources = {
    ...Object.fromEntries(files),
    'sdk.js': readFileSync(join(OUT, 'standalone', 'extension-sdk.js')),
  }
  // The id is the same for both versions, which makes the second installation an update of the
  // first.
  const manifest = {
    id: 'tessary.grey',
    version,
    title: '黑白',
    description: '把图片变成黑白。',
    hostApi: 1,
    documentVersion: 1,
    contribution: 'image.toolbar',
    permissions: ['image.read', 'image.submit'],
    entry: 'index.html',
  }
  const file = join(app.folder('扩展'), `黑白-${version}.kelpex`)
  writeFileSync(file, packExtension(manifest, resources))
  return file
}

it('an extension is installed from a file, edits a picture, is updated, taken back and switched off', async () => {
  const app = await startApplication()
  const { page } = app
  await signIn(app)
  const project = await addProject(app)
  const file = userFile(
    app,
    '海边.png',
    await writePicture({ width: 1280, height: 720, prompt: '海边', seed: 'a' }, 'png'),
  )
  const at = await canvasPoint(app, 0.5, 0.4)
  const sea = await nodeAddedBy(project, () => dropFiles(app, [file], at))

  // Closes the dialog after the action, so that the canvas can be clicked again.
  async function inSettings(act: () => Promise<unknown>): Promise<void> {
    await page.getByRole('button', { name: '设置', exact: true }).click()
    await page.getByRole('button', { name: '扩展', exact: true }).click()
    await act()
    await page.getByRole('dialog', { name: '设置' }).getByRole('button', { name: '关闭' }).click()
  }
  const row = (text: string) => page.locator('.ui-list-row', { hasText: '黑白' }).getByText(text, { exact: true })
  const install = async (version: string) => {
    // The answer is set before the press, because the file dialog that the press opens takes it
    // from there.
    app.answerDialog({ paths: [sampleFile(app, version)] })
    await page.getByRole('button', { name: '选择文件' }).click()
    await row(version).waitFor()
  }
  const openTool = async () => {
    await clickNode(app, sea)
    await page.getByRole('button', { name: '图片编辑' }).click()
    await page.getByRole('dialog', { name: '选择图片扩展' }).getByRole('button', { name: '黑白' }).click()
  }
  await inSettings(async () => {
    await install('1.0.0')
    await app.screenshot('extensions-installed')
  })

  await openTool()
  const frame = page.frameLocator('iframe[title="黑白"]')
  await frame.getByRole('button', { name: '变成黑白' }).click()
  await page.getByText('有未保存的修改').waitFor()
  await app.screenshot('extension-open')
  // With a change unsaved, going back has to ask first. The test chooses to go on editing, and the
  // save below needs the frame still open.
  await page.getByRole('button', { name: '返回画布' }).click()
  await app.screenshot('extension-question')
  await page
    .getByRole('dialog', { name: '放弃未保存的修改？' })
    .getByRole('button', { name: '继续编辑' })
    .last()
    .click()
  // Saving adds a new node to the canvas and leaves the original picture in place, which is used
  // again at the end.
  const made = (await nodeAddedBy(project, () =>
    frame.getByRole('button', { name: '保存' }).click(),
  )) as DraftNodeOf<'material'>
  await page.locator('.extension-surface').waitFor({ state: 'detached' })
  const { channels } = await sharp(made.data.filePath!).stats()
  // In a grey picture red and blue are equal, so their means may differ by less than 0.5.
  expect(channels[0]!.mean).toBeCloseTo(channels[2]!.mean, 0)
  await app.screenshot('extension-result')

  await inSettings(async () => {
    await install('1.1.0')
    // The version shown has to fall back from 1.1.0 to 1.0.0 without choosing a file again.
    await page.getByRole('button', { name: '黑白：恢复上一版本' }).click()
    await row('1.0.0').waitFor()
    await page.getByRole('switch', { name: '启用黑白' }).click()
    await page.locator('[role="switch"][aria-label="启用黑白"][aria-checked="false"]').waitFor()
    await app.screenshot('extensions-off')
  })
  // Only the built-in editor is left, so nothing is asked.
  await clickNode(app, sea)
  await page.getByRole('button', { name: '图片编辑' }).click()
  await page.locator('iframe[title="图片编辑"][data-open]').waitFor()
  await app.screenshot('image-editor-open')
})
