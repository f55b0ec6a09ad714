/*
 * Follows a new user through pictures, a video, speech and a transcript, once for each combination
 * of run path and kind of canvas. Results feed later steps: the first picture is a reference for
 * the second, the second is the video's first frame, and the speech is what gets transcribed. A
 * further node is then cancelled during preparation, and after that either abandoned while running
 * or bought. Finally the app is restarted and the saved canvas is compared with the results
 * collected on the way.
 */
import { existsSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import type { CanvasDraftNode, GenerationNodeData } from '#shared/canvas/types.ts'
import { type Application, startApplication } from '../support/application.ts'
import { clickNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import {
  controlOf,
  editorOf,
  promptOf,
  runButtonOf,
  shownBalance,
  startRun,
  untilNode,
  untilPriced,
} from '../support/generation.ts'
import { FIRST_PATH, type RunPath, SPOKEN_TEXT, studioOf, V2_PATH } from '../support/studio.ts'
import { addProject, canvasShown, createPersonalCanvas, openCanvas, register } from '../support/user.ts'

const CANVAS = '画布 1'

async function addProjectCanvas(app: Application): Promise<void> {
  await app.page.getByRole('button', { name: '在“短片”中新建画布' }).click()
  await app.page.getByRole('heading', { name: '画布 2' }).waitFor()
  await canvasShown(app)
}

const PLACES = [
  { place: 'project', show: addProject, showAnother: addProjectCanvas },
  { place: 'personal', show: createPersonalCanvas, showAnother: createPersonalCanvas },
]

/** The second press comes while the service holds its answer to the quote. */
async function cancelPreparation(app: Application, folder: string, node: CanvasDraftNode, { quote, submit }: RunPath) {
  // Prices are awaited before the list is cleared and the fault added, so that the hold catches
  // the quote asked for by the press and not an earlier one.
  const service = controlOf(app)
  await untilPriced(app)
  await service.clearRequests()
  await service.addFault({ ...quote, kind: 'hold' })
  await runButtonOf(app).click()
  await expect.poll(() => service.requests(quote)).toHaveLength(1)
  await runButtonOf(app).click()
  // The button has to leave its preparing state while the quote is still held, so cancelling does
  // not depend on the service answering.
  await runButtonOf(app).and(app.page.locator(':not([data-state="preparing"])')).waitFor()
  await service.release()
  await untilNode(folder, node, ({ runStatus }) => runStatus !== 'queued')
  await untilPriced(app)
  // Checked after the held quote has been released and the node has settled, since a late answer
  // could otherwise still lead to a submission.
  expect(await service.requests(submit)).toEqual([])
}

/**
 * Leaves the canvas while the service holds the task, and expects the run to be cancelled there,
 * the node to end in error without an execution key, and the balance to return to its value before
 * the run.
 */
async function leaveWhileRunning(
  app: Application,
  folder: string,
  node: CanvasDraftNode,
  leave: () => Promise<unknown>,
) {
  const service = controlOf(app)
  const balance = await shownBalance(app)
  await service.addFault({ ...FIRST_PATH.submit, kind: 'hold-task' })
  await startRun(app)
  // The task id has to be saved before leaving, because the path of the expected cancel request is
  // built from it.
  const { runAsyncTaskId } = await untilNode(folder, node, (data) => data.runAsyncTaskId)
  await leave()
  const cancel = { method: 'POST', path: `/runtime/tasks/${runAsyncTaskId}/cancel` }
  // Matching against an array also fixes its length, so a second cancel request would fail here.
  await expect.poll(() => service.requests(cancel)).toMatchObject([{ status: 200 }])

  await openCanvas(app, CANVAS)
  await untilNode(folder, node, (data) => data.runStatus === 'error' && !data.runExecutionKey, CANVAS)
  await expect.poll(() => shownBalance(app)).toBe(balance)
}

async function findAgainAfterRestart(app: Application, folder: string, results: readonly GenerationNodeData[]) {
  await app.quit()
  await app.launch()
  await openCanvas(app, CANVAS)
  await app.page.getByRole('button', { name: '显示全部' }).click()
  const { nodes } = readSavedCanvas(folder, CANVAS)
  await clickNode(app, nodes[0]!)
  expect(await promptOf(app).innerText()).toBe(results[0]!.prompt)
  const assets = results.map(({ generatedAsset }) => ({ path: generatedAsset!.path }))
  // Six nodes are compared: the four results with their files, the finished transcript node and
  // the text it produced. The node composed for the cancelled run comes after them and is cut off
  // by the slice, as its state differs between the run paths.
  const kept = [...assets.map((generatedAsset) => ({ generatedAsset })), { runStatus: 'done' }, { kind: 'text' }]
  expect(nodes.slice(0, kept.length).map(({ data }) => data)).toMatchObject(kept)
  // Filters for the missing files instead of testing each one, so a failure lists their paths.
  expect(assets.filter(({ path }) => !existsSync(path))).toEqual([])
}

describe.each([FIRST_PATH, V2_PATH])('a newcomer on $name', (runPath) => {
  it.each(PLACES)(
    'makes pictures, a video, speech and its transcript on a $place canvas',
    async ({ place, show, showAnother }) => {
      const app = await startApplication({ serviceOptions: ['--task-ms', '0'] })
      await register(app)
      const folder = await show(app)
      const { compose, buy, make, paidRequests, inputSent, referencesSent } = studioOf(app, folder, runPath)
      // An array of one pattern, so the check fails on a second reference as well as on one of
      // another kind.
      const only = (kind: string) => [expect.stringMatching(`^${kind}`) as string]

      const first = await make(runPath.picture, '雪山下的湖')
      expect(await inputSent()).toMatchObject({ prompt: '雪山下的湖' })
      const second = await make(runPath.picture, '同一片湖，黄昏', first)
      expect(await referencesSent()).toEqual(only('image'))

      const videoNode = await compose(runPath.videoFromFrame, '镜头缓缓推近湖面', second)
      await editorOf(app).getByRole('group', { name: '首帧素材槽' }).waitFor()
      const video = await buy(videoNode, runPath.videoFromFrame)
      expect(await referencesSent()).toEqual(only('image'))
      expect(video.generatedAsset).toMatchObject({ type: 'video', mimeType: 'video/mp4' })
      await app.screenshot(`generation-${place}-${runPath.name}`)

      const speech = await make(runPath.speech, SPOKEN_TEXT)
      // The transcript is described by the length of the speech just made, so the speech must be
      // finished first.
      await make(runPath.transcript(speech.generatedAsset!.durationMs!), '', speech)
      expect(await referencesSent()).toEqual(only('audio'))
      if (runPath === V2_PATH) expect(await inputSent()).toMatchObject({ prompt: '' })
      await untilCanvas(folder, ({ nodes }) => nodes.some(({ data }) => data.kind === 'text' && data.text !== ''))

      // Only V2_PATH goes on to buy this node, so only there are two references attached, to be
      // found again in the request.
      const node = await compose(runPath.picture, '雨夜的车站', ...(runPath === V2_PATH ? [first, second] : []))
      await cancelPreparation(app, folder, node, runPath)
      if (runPath === FIRST_PATH) await leaveWhileRunning(app, folder, node, () => showAnother(app))
      else {
        await buy(node, runPath.picture)
        expect(await referencesSent()).toEqual(['image_reference', 'image_reference'])
        expect(await controlOf(app).requests(runPath.quote)).toHaveLength(2)
      }

      await findAgainAfterRestart(app, folder, [first, second, video, speech])
      // Earlier purchases are not in this count, because cancelPreparation cleared the list. What
      // remains is the one submission made after it, and the restart must not have added another.
      expect(await paidRequests()).toHaveLength(1)
      expect(app.pageErrors).toEqual([])
    },
  )
})
