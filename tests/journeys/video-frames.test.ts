/*
 * Extracts still frames from generated and imported videos and follows them to disk: into the
 * saved canvas, the image files and the journal of pending operations. An extraction adds a node
 * to the canvas, and its journal entry becomes committed later, so the tests wait for both before
 * they stop the application. The last test sets files back by hand to a state between these two
 * points and checks that opening the canvas finishes the work.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { drawStill } from '#service/media/picture.ts'
import { writeVideo } from '#service/media/video.ts'
import type { LocalFrameOperation } from '#shared/bridge/video-frames.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { type Application, startApplication } from '../support/application.ts'
import {
  canvasPoint,
  clickNode,
  createNode,
  dropFiles,
  nodeAddedBy,
  placeOfNode,
  readSavedCanvas,
  untilCanvas,
  userFile,
} from '../support/canvas.ts'
import { addReferences, editorOf, generate } from '../support/generation.ts'
import { until } from '../support/until.ts'
import { addProject, createPersonalCanvas, openCanvas, signIn, untilSaved } from '../support/user.ts'

const stagingOf = (folder: string) => path.join(folder, '.tessary', 'generation-staging')
const journalOf = (folder: string) => path.join(stagingOf(folder), 'generation-pending.json')
/**
 * Read from disk on every call, so it always gives the present state; the type is asserted, not
 * checked.
 */
const readJournal = (folder: string) =>
  JSON.parse(readFileSync(journalOf(folder), 'utf8')) as { localFrames: LocalFrameOperation[] }

/**
 * Gives back the first committed entry, which the recovery test later uses as its pattern.
 */
const untilCommitted = (folder: string) =>
  until('the commit', () => readJournal(folder).localFrames.find(({ state }) => state === 'committed'))

/**
 * Makes a two-second clip with sound on the spot and returns once its node is on the canvas.
 */
async function dropClip(app: Application, folder: string): Promise<void> {
  const still = await drawStill({ width: 640, height: 360, prompt: '夜航', seed: 'frames' })
  const clip = userFile(app, '夜航.mp4', writeVideo({ still, seconds: 2, withSound: true, seed: 'clip' }))
  await nodeAddedBy(folder, async () => dropFiles(app, [clip], await canvasPoint(app, 0.2, 0.3)))
}

async function chooseInFrameMenu({ page }: Application, entry: string): Promise<void> {
  await page.getByRole('button', { name: '抽帧' }).click()
  await page.getByRole('menuitem', { name: entry, exact: true }).click()
}

const fileOf = ({ data }: CanvasDraftNode) => asText(asRecord(data).filePath)

it('takes the last frame of a generated video, finds it after a restart and generates from it', async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  const video = await createNode(app, folder, '视频')
  expect(await generate(app, '海边的灯塔')).toBe('succeeded')

  const frame = await nodeAddedBy(folder, () => chooseInFrameMenu(app, '提取尾帧'))
  expect(frame.data).toMatchObject({ kind: 'image', frameSource: { kind: 'last', sourceNodeId: video.id } })
  // An image of one single colour has an entropy of 0, so this tells a real picture from a blank
  // frame.
  expect((await sharp(fileOf(frame)).stats()).entropy).toBeGreaterThan(2)
  await untilCommitted(folder)
  await placeOfNode(app, frame)
  await app.screenshot('frame-extracted')
  await untilSaved(app)

  // A kill leaves no chance to save on the way out; what is found afterwards was already on disk.
  await app.kill()
  await app.launch()
  await openCanvas(app, '画布 1')
  expect(readSavedCanvas(folder).edges).toMatchObject([{ source: video.id, target: frame.id }])
  // The frame's image has its place in the canvas by now, so no picture may remain in staging.
  expect(readdirSync(stagingOf(folder)).filter((name) => name.endsWith('.png'))).toEqual([])
  const next = await createNode(app, folder, '图片')
  await editorOf(app).waitFor()
  await addReferences(app, asText(asRecord(frame.data).displayName))
  expect(await generate(app, '同一座灯塔，入夜')).toBe('succeeded')
  // The reference has to become an edge from the frame to the new node, not just an entry in the
  // prompt.
  await untilCanvas(folder, ({ edges }) =>
    edges.some(({ source, target }) => source === frame.id && target === next.id),
  )
  await app.screenshot('frame-as-reference')
})

it('takes both frames of an imported video on a personal canvas', async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await createPersonalCanvas(app)
  await dropClip(app, folder)

  await chooseInFrameMenu(app, '提取首尾帧')
  // The clip comes first and is skipped; the two frames follow in the order first, last.
  const [, first, last] = (await untilCanvas(folder, ({ nodes }) => nodes.length === 3)).nodes
  expect([first?.data, last?.data]).toMatchObject([{ fileName: '夜航-首帧.png' }, { fileName: '夜航-尾帧.png' }])
  // Comparing bytes shows that the same frame was not stored twice under two names.
  expect(readFileSync(fileOf(first!)).equals(readFileSync(fileOf(last!)))).toBe(false)
  await untilCommitted(folder)
  await placeOfNode(app, last!)
  await app.screenshot('frames-first-and-last')
})

it('brings home a frame that was extracted but never saved, and extracts again, after the folder was renamed', async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  await dropClip(app, folder)
  const canvasFile = path.join(
    folder,
    readdirSync(folder).find((name) => name.endsWith('.kelpflow.json'))!,
  )
  // Kept as bytes from before the extraction, to be put back later as a canvas that knows no
  // frame.
  const withoutFrame = readFileSync(canvasFile)
  const frame = await nodeAddedBy(folder, () => chooseInFrameMenu(app, '提取首帧'))
  const committed = await untilCommitted(folder)
  // The application must be gone before its files are edited, or it could write over them.
  await app.kill()

  // The disk as a crash just before the page's save would have left it.
  const localFrames = [{ ...committed, state: 'materialized', revision: 3, savedDigest: null }]
  writeFileSync(journalOf(folder), JSON.stringify({ ...readJournal(folder), localFrames }))
  writeFileSync(canvasFile, withoutFrame)
  const renamed = `${folder}（终稿）`
  // Comes after the edits, so the journal still names the old folder and recovery has to cope with
  // the new one.
  renameSync(folder, renamed)
  await app.launch()
  await openCanvas(app, '画布 1')
  await untilCommitted(renamed)
  const [clip, ...frames] = readSavedCanvas(renamed).nodes
  // The frame returns under its old id, with only the folder part of its path replaced. The match
  // also fixes the count: a duplicate would fail.
  expect(frames).toMatchObject([{ id: frame.id, data: { filePath: fileOf(frame).replace(folder, renamed) } }])

  // Nothing is saved between this rename and the extraction.
  await clickNode(app, clip!)
  await app.quit()
  renameSync(renamed, folder)
  await app.launch()
  await openCanvas(app, '画布 1')
  // The clip may still be selected after the restart. It is clicked only when the button for
  // frames is not in sight.
  if (!(await app.page.getByRole('button', { name: '抽帧' }).isVisible())) await clickNode(app, clip!)
  await nodeAddedBy(folder, () => chooseInFrameMenu(app, '提取尾帧'))
})
