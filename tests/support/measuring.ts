/*
 * Builds a canvas with recognisable private content, so that a test can search a report for traces
 * of it.
 */
import { readdirSync } from 'node:fs'
import path from 'node:path'
import { writePicture } from '#service/media/picture.ts'
import type { Application } from './application.ts'
import { canvasPoint, createNode, dropFiles, nodeAddedBy, userFile } from './canvas.ts'
import { addProject, signIn, untilSaved } from './user.ts'

/** A canvas of the user's own, with what no report may hold of it. */
export async function makePrivateCanvas(app: Application) {
  await signIn(app)
  const folder = await addProject(app)
  const picture = await writePicture({ prompt: '湖面', seed: 'a', width: 640, height: 360 }, 'jpeg')
  const photograph = userFile(app, '秘密照片.jpg', picture)
  await nodeAddedBy(folder, async () => dropFiles(app, [photograph], await canvasPoint(app, 0.3, 0.3)))
  await createNode(app, folder, '文本')
  // The folder is read only after saving, since the name of the canvas file is taken from what
  // lies on disk.
  await untilSaved(app)
  const name = readdirSync(folder).find((each) => each.endsWith('.kelpflow.json'))!
  // The photograph is listed without its extension, so that its bare name is found too.
  const secrets = [name, '秘密照片', path.basename(folder), app.home]
  return { folder, workflow: path.join(folder, name), secrets }
}
