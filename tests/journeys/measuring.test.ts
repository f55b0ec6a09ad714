import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import { asList } from '#shared/kit/values.ts'
import { startApplication } from '../support/application.ts'
import { canvasPoint, createNode, dropFiles, nodeAddedBy, readSavedCanvas, userFile } from '../support/canvas.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, signIn, untilSaved } from '../support/user.ts'

/** A software GPU on a busy machine is slow, and a report says so. */
const isAboutTime = (error: unknown) => /dispatch window|must not exceed \d/.test(String(error))

/** Every canvas with its backups, and every medium. What the running application notes of its own work may grow. */
const contentsOf = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(?:kelpflow\.json|jpg)$/.test(entry.name))
    .map(({ parentPath, name }) => [name, readFileSync(path.join(parentPath, name), 'base64')])

it('measures a canvas that is open in the running application, and leaves no trace of it or in it', async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  const picture = await writePicture({ prompt: '湖面', seed: 'a', width: 640, height: 360 }, 'jpeg')
  const photograph = userFile(app, '秘密照片.jpg', picture)
  await nodeAddedBy(folder, async () => dropFiles(app, [photograph], await canvasPoint(app, 0.3, 0.3)))
  await createNode(app, folder, '文本')
  await untilSaved(app)
  const name = readdirSync(folder).find((each) => each.endsWith('.kelpflow.json'))!
  const look = async () => ({ files: contentsOf(folder), requests: await controlOf(app).requests({}) })
  const before = await look()

  const { status, report } = await app.measure({
    test: 'real-workflow-local-v1',
    workflow: path.join(folder, name),
    probe: 'true-overview',
    runs: '1',
  })

  expect(await look()).toEqual(before)
  const errors = asList(report?.['errors'])
  expect([errors.filter((error) => !isAboutTime(error)), status]).toEqual([[], errors.length === 0 ? 0 : 2])
  expect(report).toMatchObject({
    inputSource: { unchanged: true, referenceCount: 1 },
    wholeWorldFit: { fitsWholeWorld: true },
    windowProfile: { contentWidth: 1500 },
  })
  const written = JSON.stringify(report)
  const { nodes } = readSavedCanvas(folder)
  const secrets = [...nodes.map(({ id }) => id), '秘密照片', path.basename(folder), app.home, name]
  expect(secrets.filter((secret) => written.includes(secret))).toEqual([])
  await createNode(app, folder, '表格')
  await untilSaved(app)
  expect(app.pageErrors).toEqual([])
})
