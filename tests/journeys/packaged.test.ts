/*
 * Unpacks the Linux package into a folder with a space and Chinese characters in its name, and
 * runs it where no Node.js tools can be found. It then goes through the update page, cutting out,
 * the import of a PDF and the export to two formats. Each of these waits for a visible result
 * before the next begins.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { PDFDocument } from 'pdf-lib'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { startApplication } from '../support/application.ts'
import { canvasPoint, clickNode, dropFiles, nodeAddedBy, userFile } from '../support/canvas.ts'
import { packageFor } from '../support/packages.ts'
import { addProject, signIn } from '../support/user.ts'

/**
 * Anchored at both ends, so a program such as `node-something` stays available.
 */
const FOR_DEVELOPERS = /^(node|nodejs|npm|npx|corepack)$/

/** All programs of the system but those that a user does not have. */
function userPrograms(): string {
  const folder = temporaryFolder()
  for (const place of process.env['PATH']!.split(path.delimiter).filter(existsSync)) {
    for (const name of readdirSync(place).filter((each) => !FOR_DEVELOPERS.test(each))) {
      // The first place that has a name wins, just as in a search through the PATH; a second link
      // of that name would fail.
      if (!existsSync(path.join(folder, name))) symlinkSync(path.join(place, name), path.join(folder, name))
    }
  }
  return folder
}

const meadow = `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="800">
  <rect width="100%" height="100%" fill="#5f8a45"/><circle cx="600" cy="400" r="170" fill="#cf3a24"/></svg>`

it('the package for Linux needs no other runtime, and each of its child programs does its work', async () => {
  const home = path.join(temporaryFolder(), '程序 文件')
  // `tar -C` changes into the folder and does not create it.
  mkdirSync(home)
  execFileSync('tar', ['-xzf', (await packageFor('linux')).file, '-C', home])
  const app = await startApplication({
    program: path.join(home, 'tessary-hub', 'tessary-hub'),
    env: { PATH: userPrograms(), NODE_PATH: undefined, NODE_OPTIONS: undefined },
  })
  await signIn(app)
  for (const name of ['设置', '更新与关于', '检查更新']) {
    await app.page.getByRole('button', { name, exact: true }).click()
  }
  await app.page.getByText('当前平台不支持正式客户端更新。').waitFor()
  await app.page.getByRole('button', { name: '关闭', exact: true }).click()

  const project = await addProject(app)
  const picture = userFile(app, '球.png', await sharp(Buffer.from(meadow)).png().toBuffer())
  const node = await nodeAddedBy(project, async () => dropFiles(app, [picture], await canvasPoint(app, 0.5, 0.4)))
  await clickNode(app, node)
  await app.page.getByRole('button', { name: '图片编辑', exact: true }).click()
  const frame = app.page.frameLocator('iframe[title="图片编辑"]')
  await frame.getByRole('treeitem').first().waitFor()
  const press = (name: string) => frame.getByRole('button', { name, exact: true }).click()
  // The undo button names the last step, so its appearance tells that the step has been carried
  // out.
  const undoable = (name: string) => frame.getByRole('button', { name: `撤销“${name}”` }).waitFor()

  await press('抠图（K）')
  const { x, y, width, height } = (await frame.locator('.editor-stage').boundingBox())!
  // In the picture the red disc covers 36% to 64% of the width and 29% to 71% of the height. The
  // drag from 30% and 15% to 70% and 85% draws a box around it when the picture fills the stage.
  await app.page.mouse.move(x + width * 0.3, y + height * 0.15)
  await app.page.mouse.down()
  await app.page.mouse.move(x + width * 0.7, y + height * 0.85, { steps: 6 })
  await app.page.mouse.up()
  await undoable('抠图')

  const brochure = await PDFDocument.create()
  // Pages of two sizes; the second one is chosen below, so the import has to list more than the
  // first.
  for (const size of [200, 300]) brochure.addPage([size, size])
  await press('导入')
  // The dialog's answer must be ready before the button that opens it is pressed.
  app.answerDialog({ paths: [userFile(app, '册子.pdf', Buffer.from(await brochure.save()))] })
  await press('选择文件')
  await frame.getByRole('button', { name: /^第2页/ }).click()
  await press('放入')
  await undoable('放入页面')

  await press('导出')
  for (const format of ['tiff', 'psd']) {
    await frame.getByRole('combobox', { name: '格式' }).selectOption(format)
    const file = path.join(app.folder('导出'), `球.${format}`)
    app.answerDialog({ path: file })
    // The button that opened this region has the same name, so the search is limited to the
    // region.
    await frame.getByRole('region', { name: '导出' }).getByRole('button', { name: '导出', exact: true }).click()
    await frame.getByText(`已导出“球.${format}”。`).waitFor()
    expect(existsSync(file)).toBe(true)
  }
  await app.screenshot('packaged-image-editor')
  expect(app.pageErrors).toEqual([])
})
