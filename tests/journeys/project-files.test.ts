/*
 * Writes files straight into a project folder while the application runs, and expects the resource
 * panel to list them without being told. A picture is then tagged, marked as a favourite and put
 * on the canvas, and after a rescan, a kill and a new launch both marks must still be found.
 */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { drawStill, writePicture } from '#service/media/picture.ts'
import { writeVideo } from '#service/media/video.ts'
import { startApplication } from '../support/application.ts'
import { createNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { editorOf, pickerOf } from '../support/generation.ts'
import { addProject, openCanvas, signIn, untilSaved } from '../support/user.ts'

const motif = (prompt: string) => ({ width: 1280, height: 720, prompt, seed: prompt })

it('finds what other programs put into the project, and keeps its marks', async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  const { page } = app
  const panel = page.getByRole('complementary', { name: '资源' })
  const card = (name: string) => panel.locator('.artifact-card', { hasText: name })
  await page.getByRole('button', { name: '画布资源' }).click()

  mkdirSync(path.join(folder, '参考'))
  for (let index = 0; index < 80; index += 1) writeFileSync(path.join(folder, '参考', `${index}.txt`), '')
  // The times are in seconds, so this file dates from the first second of 1970 and is older than
  // anything else in the folder.
  utimesSync(path.join(folder, '参考', '7.txt'), 1, 1)
  writeFileSync(path.join(folder, '参考', '灯塔.png'), await writePicture(motif('灯塔'), 'png'))
  const clip = writeVideo({ still: await drawStill(motif('夜航')), seconds: 1, withSound: false, seed: 'clip' })
  writeFileSync(path.join(folder, '夜航.mp4'), clip)
  // An image inside the card shows that the file was not just listed but has a picture to show,
  // the video included.
  for (const name of ['灯塔.png', '夜航.mp4']) await card(name).locator('img').waitFor()
  await app.screenshot('project-files-listed')

  // The oldest file comes last, far from what is drawn at first.
  await card('夜航.mp4').click()
  await page.keyboard.press('End')
  // The character before the 7 must not be a digit, which keeps 17.txt or 27.txt from matching.
  await panel.locator('.artifact-card:focus', { hasText: /(^|\D)7\.txt/ }).waitFor()
  await page.keyboard.press('Home')
  await card('灯塔.png').click()
  await panel.getByRole('button', { name: '编辑资源信息' }).click()
  const marks = page.getByRole('dialog', { name: '资源信息' })
  await marks.getByLabel('标签').fill('海岸')
  await marks.getByRole('button', { name: '保存' }).click()
  await panel.getByRole('button', { name: '收藏' }).click()
  await panel.getByRole('button', { name: '取消收藏' }).waitFor()
  await panel.getByRole('button', { name: '放到画布' }).click()
  await untilCanvas(folder, ({ nodes }) => nodes.length === 1)
  expect(readSavedCanvas(folder).nodes[0]!.data).not.toHaveProperty('thumbnailPath')

  // The marks have to outlast a new reading of the folder as well as the kill.
  await panel.getByRole('button', { name: '重新扫描项目文件夹' }).click()
  await untilSaved(app)
  await app.kill()
  await app.launch()
  await openCanvas(app, '画布 1')
  const again = app.page.getByRole('complementary', { name: '资源' })
  // The panel may already be open after the launch, so the button is pressed only when it isn't.
  if (!(await again.isVisible())) await app.page.getByRole('button', { name: '画布资源' }).click()
  await again.getByLabel('搜索资源').fill('海岸')
  await again.locator('.artifact-card', { hasText: '灯塔.png' }).getByRole('img', { name: '已收藏' }).waitFor()
  await app.screenshot('project-files-marked')

  await createNode(app, folder, '图片')
  await editorOf(app).getByRole('button', { name: /^添加/ }).first().click()
  // An exact match, since other labels such as 取消收藏 contain the same word.
  await pickerOf(app).getByText('收藏', { exact: true }).click()
  await pickerOf(app).getByText('灯塔').first().waitFor()
  await app.screenshot('project-files-favourite')
})
