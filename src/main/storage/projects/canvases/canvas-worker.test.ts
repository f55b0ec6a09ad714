/*
 * Exercises the canvas thread with a worker built for the test, and the packed form in which a
 * canvas goes to a page. The first test saves two large canvases through the thread and compares
 * the files with the expected text. The table test packs one canvas from several spellings of its
 * file and demands the same canvas after unpacking. The last test covers a thread that cannot
 * start.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { expect, it, onTestFinished } from 'vitest'
import { withListsRead } from '#desktop/json-list.ts'
import { workflowJsonPieces } from '#shared/bridge/workflow-payload.ts'
import { atOnce } from '#shared/kit/steps.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { testCanvas, textOf } from '../testing.ts'
import { projectWorkflowSaveSteps } from './canvas-save.ts'
import { createCanvasWorker } from './canvas-worker.ts'
import { wholePayload } from './found-canvas.ts'
import { packCanvas, unpackCanvas } from './packed-canvas.ts'
import { runResponsively } from './steps.ts'
import { canvasPaths } from './verified-write.ts'

const FILE = 'a.kelpflow.json'

/**
 * The worker is bundled from its source because the thread needs a script file it can load; the
 * fixed entry name makes the returned path known.
 */
async function buildWorker(outDir: string): Promise<string> {
  const ssr = fileURLToPath(new URL('canvas-jobs.worker.ts', import.meta.url))
  const rolldownOptions = { output: { entryFileNames: 'worker.mjs' } }
  await build({ configFile: false, logLevel: 'silent', build: { ssr, outDir, rolldownOptions } })
  return join(outDir, 'worker.mjs')
}

it('saves a large canvas in the thread byte for byte, passes failures on, and starts again after its end', async () => {
  const root = temporaryFolder()
  const worker = createCanvasWorker({ workerPath: await buildWorker(temporaryFolder()) })
  onTestFinished(worker.dispose)
  // An infinite size is above the in-process limit, so these jobs go to the thread however small
  // their arguments are.
  const runJob = worker.jobsFor(Infinity)
  // Surrogate pairs lie across the borders of the pieces.
  const [first, second] = ['画🎬', '🎬x'].map((unit) => testCanvas('a', { text: unit.repeat(400_000) }))
  for (const canvas of [first, second]) {
    const text = await worker.encodeCanvas(workflowJsonPieces(canvas!))
    await runResponsively(projectWorkflowSaveSteps(root, FILE, text, { runJob }), () => {})
    // Ending the thread after each save makes the second canvas, and later the failing job, start
    // a new one.
    worker.dispose()
  }
  const { filePath, backupPath } = canvasPaths(root, FILE)
  // The second save moves the first canvas into the backup, so one comparison covers each text.
  expect([textOf(backupPath) === prettyJson(first), textOf(filePath) === prettyJson(second)]).toEqual([true, true])
  await expect(runJob('verifyCanvas', join(root, 'missing'))).rejects.toMatchObject({ code: 'ENOENT' })
})

it.each<[string, ((canvas: unknown) => string) | null]>([
  ['written anew', null],
  ['as the file has it', prettyJson],
  ['as a file on one line has it', JSON.stringify],
  // The later of two members of one name counts.
  [
    'of a file that names a list twice',
    (canvas) => JSON.stringify(canvas).replace('"v2Canvas":{', '"v2Canvas":{"nodes":[[]],'),
  ],
])('hands a canvas to a page with nothing but its long lists taken out, %s', (_name, write) => {
  // The text ends in a quote, brackets, a comma and a backslash, and the inner lists are nested,
  // so cutting the list at characters that merely look like borders would show as a difference.
  const nodes = Array.from({ length: 1200 }, (_, index) => ({
    id: `n${index}`,
    text: `${'字'.repeat(200)}"],\\`,
    in: [[]],
  }))
  const canvas = testCanvas('a', { v2Canvas: { nodes, edges: [{ id: 'e' }], groups: [] }, '"[': { nodes: [1, 'a'] } })
  const packed = packCanvas(canvas, write ? Buffer.from(write(canvas)) : undefined)
  // The nodes alone hold 1200 times 200 characters, so a frame under 1000 proves that the long
  // list was taken out.
  expect(JSON.stringify(packed.frame).length).toBeLessThan(1000)
  // More than two ends mean that the list was divided into several pieces.
  expect(packed.lists[0]!.ends.length).toBeGreaterThan(2)
  const payload = unpackCanvas(packed)
  expect(withListsRead(payload)).toEqual(canvas)
  expect(atOnce(wholePayload({ payload }))).toEqual(canvas)
})

it('fails its jobs when the thread cannot start', async () => {
  // The path leads into an empty folder, so the failure comes from starting the thread and not
  // from the job.
  const worker = createCanvasWorker({ workerPath: join(temporaryFolder(), 'missing.js') })
  await expect(worker.jobsFor(Infinity)('verifyCanvas', '/')).rejects.toThrow('CANVAS_WORKER_FAILED')
})
