/*
 * Imports files through the desktop bridge from within the page and checks what the project keeps
 * of them. Each file is written to disk and set on a real file input, whose change event starts
 * the registration of the source, the import and the making of a thumbnail or poster. The helper
 * checks the copied bytes itself, so the test only looks at what differs between image, video and
 * document.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { drawStill, writePicture } from '#service/media/picture.ts'
import { writeVideo } from '#service/media/video.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { MaterialType } from '#shared/bridge/materials.ts'
import { type Application, startApplication } from '../support/application.ts'
import { addProject, signIn } from '../support/user.ts'

type BridgedWindow = typeof globalThis & { tessaryDesktop: DesktopBridge }

const MOTIF = { width: 1280, height: 720, prompt: '海边', seed: 'poster' }

/** Picks the file in a file input and imports it as a page does. Answers the import and the picture made of it. */
async function importPicked(app: Application, name: string, assetType: MaterialType, bytes: Uint8Array | string) {
  const path = join(app.folder('素材'), name)
  writeFileSync(path, bytes)
  const input = await app.page.evaluateHandle(() =>
    document.body.appendChild(Object.assign(document.createElement('input'), { type: 'file' })),
  )
  // The promise is wrapped in an object because a bare one would be awaited by evaluateHandle.
  // That would block here, before the file that settles it has been picked.
  const importing = await input.evaluateHandle(
    (element, assetType) => ({
      done: new Promise((picked) => element.addEventListener('change', picked)).then(async () => {
        const desktop = (globalThis as BridgedWindow).tessaryDesktop
        const file = element.files![0]!
        const source = await desktop.registerDroppedMaterialSource(file)
        // Thrown errors reject the promise and so fail the test where it is awaited outside the
        // page.
        if (!source.ok) throw new Error(source.error)
        const request = { assetType, fileName: file.name, sourceCapabilityId: source.capabilityId }
        const imported = await desktop.importMaterialFile(request)
        if (!imported.ok) throw new Error(imported.error)
        const depict = assetType === 'video' ? desktop.ensureMaterialVideoThumbnail : desktop.ensureCanvasImageThumbnail
        return { imported, picture: await depict({ sourceFilePath: imported.filePath, fileName: file.name }) }
      }),
    }),
    assetType,
  )
  // The driver's own way of setting files would hand over their bytes, without a path.
  const session = await app.page.context().newCDPSession(app.page)
  // Each call appends a new input to the body, so the last element is the one made above. It is
  // looked up again because the session needs an object id of its own.
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.body.lastElementChild' })
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [path] })
  const { imported, picture } = await importing.evaluate(({ done }) => done)
  // The copy in the project must equal the source byte for byte, even when no picture can be made
  // of it.
  expect(readFileSync(imported.filePath).equals(Buffer.from(bytes))).toBe(true)
  return { ...imported, picture }
}

it('copies picked files into the project, with a thumbnail, a poster or their text', async () => {
  const app = await startApplication()
  await signIn(app)
  const project = await addProject(app)
  const shown = ({ picture }: Awaited<ReturnType<typeof importPicked>>) =>
    sharp(picture.ok ? picture.thumbnailPath : '')

  const image = await importPicked(app, '海报.png', 'image', await writePicture(MOTIF, 'png'))
  expect(image.filePath).toContain(join(project, '.tessary', 'artifacts', 'images'))
  // The thumbnail keeps the proportions of the 1280 by 720 original, at three quarters of its
  // size.
  expect(await shown(image).metadata()).toMatchObject({ format: 'png', width: 960, height: 540 })

  const clip = writeVideo({ still: await drawStill(MOTIF), seconds: 1, withSound: false, seed: 'clip' })
  const video = await importPicked(app, '片段.mp4', 'video', clip)
  expect(video.picture).toMatchObject({ thumbnailPath: expect.stringMatching(/片段-poster\.jpg$/) })
  expect(await shown(video).metadata()).toMatchObject({ format: 'jpeg', width: 720, height: 405 })
  // A frame of one flat colour has an entropy of zero, so this tells a poster showing the motif
  // from an empty one.
  expect((await shown(video).stats()).entropy).toBeGreaterThan(2)

  // The import has to succeed even though the bytes are no video, as importPicked throws
  // otherwise. Only the poster is refused, with a message for the user.
  const unplayable = await importPicked(app, '损坏.mp4', 'video', 'no video')
  expect(unplayable.picture).toEqual({ ok: false, error: '视频缩略图生成失败。' })

  const script = await importPicked(app, '剧本.txt', 'document', '第一场')
  // A document's text comes back with the import itself.
  expect(script.document).toEqual({ ok: true, content: '第一场', extension: 'txt' })
})
