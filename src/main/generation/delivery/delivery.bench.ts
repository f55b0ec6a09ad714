/*
 * Measures two roads from a finished task to a committed canvas: the time a picture needs, beside
 * the same file work done bare, and the longest stall of the event loop while a large video is
 * delivered. A server on another thread hands out the files. `startDelivery` builds the service
 * over a temporary project and activates its canvas, and only then can `deliver` run, because it
 * uses the grant read at that point. The two share `finishedAt`, which the simulated task sets and
 * `deliver` reads after the commit, so deliveries must follow one another and not overlap.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import sharp from 'sharp'
import { sha256 } from '#primitives'
import { images } from '#desktop/images.ts'
import { longestStall, type Benchmark, median, medianTime } from '#shared/kit/benchmark.ts'
import { CANVAS_STORAGE_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { GENERATION_CHANNELS } from '#shared/bridge/generation.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { registerCanvasStorage } from '#main/storage/grants/register.ts'
import { materializeCloudAssets } from '../runs/task/results/materialization.ts'
import { publishJsonAtomic, renameAtomicSync, writeFileDurable } from '#main/platform/files/atomic-publish.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { saveProjectWorkflowPayload } from '#main/storage/projects/canvases/canvas-save.ts'
import { identityKeyForPath } from '#main/storage/projects/roots/folder-identity.ts'
import { createSafePathGuard } from '#main/storage/projects/roots/safe-path-guard.ts'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { registerGenerationDelivery } from './register.ts'
import { BUILT_FILE_WORKER_PATH } from './worker/file-jobs.ts'

const FILE = 'a.kelpflow.json'
const ROUNDS = 15
/**
 * Stands as the baseline of the stall result, with limit 1, where the picture result has a
 * measured baseline.
 */
const STALL_LIMIT_MS = 50

/** On a thread of its own: sending the files is the service's work, not that of the loop which is measured. */
const FILE_SERVER = `
  const { parentPort, workerData: files } = require('node:worker_threads')
  const server = require('node:http').createServer((request, response) => response.end(files[request.url]))
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port))
`

type Kind = 'image' | 'video'

/** Noise does not compress, so the file is as large as its pixels. */
function noisePicture(side: number): Promise<Buffer> {
  // Raw input has no header, so the buffer must hold exactly three bytes for each pixel. A side of
  // 1155 gives 1155 × 1155 × 3 = 4,002,075 bytes, the 4 MB of the result's name.
  return sharp(randomBytes(side * side * 3), { raw: { width: side, height: side, channels: 3 } })
    .png()
    .toBuffer()
}

/** An empty index, and samples that run to the end of the file. */
const paddedVideo = (size: number) =>
  Buffer.concat([Buffer.from('\0\0\0\x0cftypisom\0\0\0\x08moov\0\0\0\0mdat', 'latin1'), randomBytes(size)])

/**
 * Builds a canvas with a single node whose id is the one that the binding and the artifact run
 * name. `artifactRuns` stays empty for the save before the run and is filled for the save after
 * it.
 */
function canvasWith(kind: Kind, data: object, artifactRuns: readonly object[] = []) {
  const nodes = [{ id: 'node', type: NODE_TYPES[kind], data: { kind, ...data } }]
  return testCanvas('a', { v2Canvas: { nodes, edges: [], artifactRuns } })
}

/** The real road from a finished task to the commit, with the real worker. */
async function startDelivery(base: string, url: string) {
  const root = join(base, 'project')
  mkdirSync(root)
  saveProjectWorkflowPayload(root, FILE, testCanvas('a'))
  const guard = createSafePathGuard({ userDataPath: base, homePath: base })
  guard.addVerifiedProjectRoot(identityKeyForPath(root))
  const { page, registrar } = createTestBridge()
  const storage = registerCanvasStorage({ registrar, ...guard })
  // Shared by the simulated task and `deliver`, and overwritten by each run. Two deliveries at
  // once would measure from the wrong start.
  let finishedAt = 0
  const { dispose } = registerGenerationDelivery({
    registrar,
    storage,
    guard,
    workerPath: BUILT_FILE_WORKER_PATH,
    assertTrustedFeedbackFrame: () => undefined,
    pageById: () => undefined,
    quoteDesktopNodeExecution: async () => ({ ok: false, error: '' }),
    previewDesktopNodePrice: async () => ({ ok: false, error: '' }),
    async runDesktopNodeExecution(request, { staging }) {
      // The clock starts before the assets are materialized, so download and staging count, while
      // the checks made before the task do not.
      finishedAt = performance.now()
      const { kind } = request.node as { kind: Kind }
      // The path is the kind itself, and must be a key of the server's `workerData`: an image is
      // fetched from `/image`.
      const reply = { assets: [{ type: kind, url: `${url}/${kind}` }] }
      const options = { staging, expectedTaskId: 'task' }
      const assets = await materializeCloudAssets(images, reply, { model: 'model' }, request, options)
      return { ok: true, output: '', taskId: 'task', assets }
    },
  })
  // Each step needs the answer of the one before: the prepared id activates, and the activation is
  // what gets committed. The grant is read last, once the sender has a canvas.
  const activationId = storage.prepareProjectActivation(page.event(), root, FILE).storageActivationId
  const activated = await page.request(CANVAS_STORAGE_CHANNELS.activate, { activationId })
  await page.request(CANVAS_STORAGE_CHANNELS.commit, activated)
  const rootGrantId = storage.currentContextForSender(page.event().sender)?.grantId

  // Writes the canvas straight to disk, as a page's save would leave it, and then has storage take
  // note of the change for this page.
  function save(...canvas: Parameters<typeof canvasWith>): void {
    saveProjectWorkflowPayload(root, FILE, canvasWith(...canvas))
    storage.refreshAfterSave(page.event(), root)
  }

  /** Answers the milliseconds since the task had finished. */
  async function deliver(kind: Kind): Promise<number> {
    const resultPolicy = kind === 'video' ? 'media-result-v1' : undefined
    // The attempt, signature and policy written here are repeated in the binding and the identity
    // below. They are the same in every round, since each save replaces the node.
    save(kind, { runExecutionKey: 'attempt', runInputSignature: 'input', runResultPolicy: resultPolicy })
    const binding = {
      inputSignature: 'input',
      nodeId: 'node',
      nodeType: kind,
      resultPolicy,
      workflowScopeKey: `${root}::a`,
    }
    const result = await page.request(GENERATION_CHANNELS.runNodeExecution, {
      rootGrantId,
      node: { id: 'node', nodeView: 'content', kind },
      executionIdentity: { executionRequestId: 'request', generationAttemptId: 'attempt' },
      generationCommitBinding: binding,
    })
    // A round that fails must end the benchmark, or its short time would pass for a fast delivery.
    if (!result.ok) throw new Error(result.errorCode)
    const { assets = [], completedAt } = result
    const installed = {
      generatedAsset: assets[0],
      generatedAssets: assets,
      artifactVersions: [{ createdAt: completedAt, assets }],
    }
    const run = { completedAt, artifacts: [{ sourcePrimaryNodeId: 'node', assets }] }
    // The finished canvas has to be on disk before the commit is asked for. With the waiting node
    // still there the commit would not report success, and the check below would throw.
    save(kind, { ...installed, generationResultPolicy: resultPolicy }, [run])
    const { status } = await page.request(GENERATION_CHANNELS.commitGenerationResult, result.generationCommitToken)
    // "duplicate" also counts, since it means that the result had been committed already.
    if (status !== 'disk-committed' && status !== 'duplicate') throw new Error(status)
    return performance.now() - finishedAt
  }
  return { deliver, dispose }
}

/** One download, digest and decode, the file written and moved, three journal writes, and the canvas with its backup. */
async function deliverBare(folder: string, url: string): Promise<void> {
  const bytes = Buffer.from(await (await fetch(`${url}/image`)).arrayBuffer())
  const digest = sha256(bytes)
  await images.decodeCompletely(bytes)
  // The same order as a real delivery: the bytes are durable before the journal speaks of them,
  // and the folder is flushed after the rename so that the new name lasts too.
  writeFileDurable(join(folder, 'staged'), bytes)
  publishJsonAtomic(join(folder, 'journal'), { digest })
  renameAtomicSync(join(folder, 'staged'), join(folder, 'promoted'))
  fsyncDirectory(folder)
  // The two entries named `journal` join the one above to make three journal writes. Every file
  // holds just the digest, so this is the cost of publishing, not of a canvas's size.
  for (const name of ['journal', 'backup', 'verified', 'canvas', 'journal'])
    publishJsonAtomic(join(folder, name), { digest })
}

const benchmark: Benchmark = async () => {
  // The temporary folder may lie behind a symbolic link, as on macOS. Resolving it first gives the
  // project one spelling in the guard, the grant and the scope key.
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const picture = await noisePicture(1155)
  const video = paddedVideo(100_000_000)
  const server = new Worker(FILE_SERVER, { eval: true, workerData: { '/image': picture, '/video': video } })
  // The worker posts its port only once it listens, so waiting for this message also ensures that
  // the first download finds a server.
  const url = `http://127.0.0.1:${String(await once(server, 'message'))}`
  const { deliver, dispose } = await startDelivery(base, url)
  try {
    const times: number[] = []
    const bareTimes: number[] = []
    const stalls: number[] = []
    // By turns, so that both meet the same load.
    while (times.length < ROUNDS) {
      times.push(await deliver('image'))
      // One bare run for each delivery, so both lists end with 15 times.
      bareTimes.push(await medianTime(1, () => deliverBare(base, url)))
    }
    // With three deliveries the median sets aside a single stall that came from elsewhere.
    while (stalls.length < 3) stalls.push(await longestStall(() => deliver('video')))
    return [
      {
        name: 'a 4 MB picture, from finished to committed',
        value: median(times),
        baseline: median(bareTimes),
        limit: 3,
      },
      {
        name: 'longest stall while a 100 MB video is delivered',
        value: median(stalls),
        baseline: STALL_LIMIT_MS,
        limit: 1,
      },
    ]
  } finally {
    // Runs after a failed round too. The service stops first, while the server and the folder that
    // it may still be using exist.
    await dispose()
    await server.terminate()
    rmSync(base, { recursive: true, force: true })
  }
}

export default benchmark
