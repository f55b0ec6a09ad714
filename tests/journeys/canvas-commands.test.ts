/*
 * Works a canvas as a user would, with mouse and keyboard, and checks the outcome in the saved
 * file as well as on the page. Files are dropped, links drawn and refused, a node is copied and
 * deleted, and then the view is moved by dock and minimap. The steps build on one another: the
 * refused link needs the edge that redo brought back, and the node count after the deletion adds
 * up what came before. `untilCanvas` and `nodeAddedBy` tie the steps to the saved state, so that a
 * later one does not start from an older canvas.
 */
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import { startApplication } from '../support/application.ts'
import {
  canvasPoint,
  centreOf,
  clickNode,
  createNode,
  drag,
  dragLink,
  dropFiles,
  nodeAddedBy,
  placeOfNode,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { addProject, signIn } from '../support/user.ts'

const MOTIF = { width: 1280, height: 720, prompt: '海边', seed: 'drop' }

it('drops files, links and copies nodes, and finds its way by dock and minimap', async () => {
  const app = await startApplication({ motion: true })
  const { page } = app
  await signIn(app)
  const folder = await addProject(app)
  await page.getByText('从一个想法开始').waitFor()
  await app.screenshot('canvas-empty')

  const corner = await canvasPoint(app, 0.08, 0.14)
  await dropFiles(app, [userFile(app, '程序.exe', 'x')], corner)
  await page.getByText('暂不支持这些文件：程序.exe').waitFor()
  await app.screenshot('canvas-upload-refused')
  await page.getByRole('button', { name: '知道了' }).click()

  await dropFiles(
    app,
    [userFile(app, '海边.png', await writePicture(MOTIF, 'png')), userFile(app, '剧本.txt', '第一场 海边')],
    corner,
  )
  // Relies on the nodes being saved in the order in which the files were dropped: the picture
  // first, then the text.
  const [picture, script] = (await untilCanvas(folder, ({ nodes }) => nodes.length === 2)).nodes
  expect([picture?.data.kind, script?.data]).toMatchObject(['image', { text: '第一场 海边' }])

  // A link let go on blank canvas makes a node of its source's kind; one undo takes both back.
  const blank = await canvasPoint(app, 0.75, 0.3)
  const generated = await nodeAddedBy(folder, () => dragLink(app, picture!, blank))
  expect(generated.data).toMatchObject({ kind: 'image', displayName: '图片 1' })
  await untilCanvas(folder, ({ edges }) => edges[0]?.target === generated.id)
  await app.screenshot('canvas-linked')
  await page.getByRole('button', { name: '撤销' }).click()
  await untilCanvas(folder, ({ nodes, edges }) => nodes.length === 2 && edges.length === 0)
  // Redo has to bring back the link, and with it the node at its end, because the steps below use
  // both.
  await page.keyboard.press('Control+y')
  await untilCanvas(folder, ({ edges }) => edges.length === 1)

  // Brings both ends of the next link into view, since a drag can only reach what is on the
  // screen.
  await page.getByRole('button', { name: '显示全部' }).click()
  // This pair is linked already, so a second link between the two has to be refused with the words
  // for "already connected".
  await dragLink(app, picture!, generated, async () => {
    await page.locator('.canvas-v3-connection-target-feedback.is-rejected[data-message="已经连接"]').waitFor()
    await app.screenshot('canvas-link-refused')
  })

  const video = await createNode(app, folder, '视频')
  await page.getByRole('button', { name: '显示全部' }).click()
  await dragLink(app, picture!, video, () => app.screenshot('canvas-link-allowed'))
  await untilCanvas(folder, ({ edges }) => edges.at(-1)?.target === video.id)

  await clickNode(app, picture!)
  await page.keyboard.press('Control+c')
  const copy = await nodeAddedBy(folder, () => page.keyboard.press('Control+v'))
  expect(copy.data).toMatchObject({ fileName: '海边.png' })
  // The pasted copy is the selected node, so the key removes it and not the original. Of five
  // nodes four remain: the two dropped files, the picture made by the link, and the video.
  await page.keyboard.press('Delete')
  await untilCanvas(folder, ({ nodes }) => nodes.length === 4)

  await page.getByRole('button', { name: '放大' }).click()
  const before = await placeOfNode(app, picture!)
  const view = centreOf((await page.locator('[data-canvas-v3-map-viewport]').boundingBox())!)
  // Moving the frame on the map to the right moves the view to the right, so the nodes shift to
  // the left on the screen and the picture's x gets smaller.
  await drag(app, view, { x: view.x + 12, y: view.y })
  expect((await placeOfNode(app, picture!)).x).toBeLessThan(before.x)
  await app.screenshot('canvas-navigated')

  // Where the canvas is narrow, the map leaves it to the nodes until it is wanted.
  const mapOpacity = () => page.locator('.canvas-v3-minimap').evaluate((map) => getComputedStyle(map).opacity)
  await page.setViewportSize({ width: 880, height: 720 })
  // Puts the pointer on a button away from the map, so that nothing asks for the map while its
  // opacity is read.
  await page.getByRole('button', { name: '撤销' }).hover()
  // Polls because the opacity may pass through values in between; the computed style gives it as
  // text, hence the quotes.
  await expect.poll(mapOpacity).toBe('0')
  await page.getByRole('button', { name: '小地图' }).hover()
  await expect.poll(mapOpacity).toBe('1')

  await page.getByRole('button', { name: '锁定画布' }).click()
  // The locked state is read from the button for adding nodes, which stays in its place but is
  // disabled.
  await page.getByRole('button', { name: '添加节点', disabled: true }).waitFor()
  expect(app.pageErrors).toEqual([])
})
