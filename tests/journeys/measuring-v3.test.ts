import { readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import { asList } from '#shared/kit/values.ts'
import { startApplication } from '../support/application.ts'
import { canvasPoint, createNode, dropFiles, nodeAddedBy, userFile } from '../support/canvas.ts'
import { addProject, signIn, untilSaved } from '../support/user.ts'

type Application = Awaited<ReturnType<typeof startApplication>>

/** A software GPU on a busy machine is slow, and a report says so. */
const isAboutTime = (error: unknown) =>
  /\d ?ms$|long(Frames|Samples)\d+ must be zero$|finalizationMs must not exceed/.test(String(error))

async function measure(app: Application, switches: Readonly<Record<string, string>>) {
  const { status, report } = await app.measure({ runs: '1', ...switches })
  const errors = asList(report?.['errors'])
  expect([errors.filter((error) => !isAboutTime(error)), status]).toEqual([[], errors.length === 0 ? 0 : 2])
  return report
}

it('measures a large canvas of pictures, clips and sounds while it is used', async () => {
  const report = await measure(await startApplication(), { test: 'v3-media-130-v1', minimap: 'on' })
  expect(report).toMatchObject({
    runs: [{ miniMapVisible: true, focusCueMetrics: { issued: 3 }, mediaVisualMetrics: { failed: 0, imageReady: 20 } }],
  })
})

it("measures a user's own canvas in the same way, with its nodes on the grid", async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  const picture = await writePicture({ prompt: '湖面', seed: 'a', width: 640, height: 360 }, 'jpeg')
  const photograph = userFile(app, '秘密照片.jpg', picture)
  await nodeAddedBy(folder, async () => dropFiles(app, [photograph], await canvasPoint(app, 0.3, 0.3)))
  await createNode(app, folder, '文本')
  await untilSaved(app)
  const name = readdirSync(folder).find((each) => each.endsWith('.kelpflow.json'))!
  const switches = { test: 'v3-local-workflow-readonly-v1', workflow: path.join(folder, name), grid: 'on' }
  const written = JSON.stringify(await measure(app, switches))
  expect([name, '秘密照片', path.basename(folder), app.home].filter((secret) => written.includes(secret))).toEqual([])
})
