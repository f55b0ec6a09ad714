/*
 * Takes a paid picture from its quote to the saved canvas, once in a project and once on a
 * personal canvas. The test plays the page: it saves the draft, asks for the generation, saves the
 * result and commits it with the token it was given. A second picture is neither saved nor
 * committed before the application is killed, so the next start has to bring it in. Progress is
 * read from disk, out of the canvas file, the pending entries and the ledger.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { createLedgerAccess } from '#main/diagnostics/ledger/safe-ledger.ts'
import { succeeded } from '#main/storage/grants/testing.ts'
import { readPendingEntries } from '#main/generation/delivery/staging/pending-entries.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { modelConfigOf } from '#shared/generation/requests/testing.ts'
import { WORKFLOW_FILE_SUFFIX, workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, openCanvas, signIn } from '../support/headless/user.ts'

const PICTURE = { modelId: 'tessary-image-sketch', specId: '1k', aspectRatio: '16:9', prompt: '雪山下的湖' }

/**
 * Saving passes the whole settings object, so the present settings are spread first to keep the
 * rest of them. The model is returned because compiling a request needs the same configuration.
 */
async function addCatalogModels(desktop: DesktopBridge) {
  const { models = [] } = await desktop.getModelCatalog()
  const model = modelConfigOf(models)
  await desktop.saveSettings({ ...(await desktop.getSettings()).settings, model })
  return model
}

const readCanvas = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as WorkflowPayload

/** A canvas that the page holds a grant for. */
interface ShownCanvas {
  readonly root: string
  readonly fileName: string
  /**
   * Names the canvas in requests. Its last part, after the final colon, is the id under which the
   * ledger is read.
   */
  readonly scopeKey: string
  readonly write: (payloadPieces: readonly string[]) => Promise<unknown>
}

const canvasFileIn = (root: string) => readdirSync(root).find((name) => name.endsWith(WORKFLOW_FILE_SUFFIX))!

async function projectCanvas(app: HeadlessApplication): Promise<ShownCanvas> {
  // The blank at the end is part of the folder's name.
  const { identity } = await addProject(app, '短片\u3000')
  // A path trimmed on its way would point to another folder, since `trim` also removes U+3000.
  const root = identity.rootPath
  const fileName = canvasFileIn(root)
  return {
    root,
    fileName,
    scopeKey: `${root}::${readCanvas(join(root, fileName)).workflow.id}`,
    write: (payloadPieces) =>
      app.page.bridge.saveProjectCanvas({ folderPath: root, workflowFileName: fileName, payloadPieces }),
  }
}

async function personalCanvas(app: HeadlessApplication): Promise<ShownCanvas> {
  const { identity } = await createPersonalCanvas(app)
  const root = identity.rootPath
  // The folder of a personal canvas bears the canvas's id as its name.
  const canvasId = basename(root)
  return {
    root,
    fileName: canvasFileIn(root),
    scopeKey: `personal:${canvasId}`,
    write: async (payloadPieces) => succeeded(await app.page.bridge.savePersonalCanvas({ canvasId, payloadPieces })),
  }
}

it.each([
  ['project', projectCanvas],
  ['personal', personalCanvas],
])('brings a paid picture onto a %s canvas: by its commit, and after a kill by the next start', async (_kind, show) => {
  const app = await startHeadless()
  await signIn(app)
  const desktop = app.page.bridge
  const model = await addCatalogModels(desktop)
  const { root, fileName, scopeKey, write } = await show(app)
  const empty = readCanvas(join(root, fileName))
  const savedDraft = () => normalizeCanvasDraft(readCanvas(join(root, fileName)).draft.v2Canvas)
  // Gives one string for each attempt, its stages in order and joined by blanks. `/a/b::w1` and
  // `personal:w1` both yield the id `w1`.
  const recordedStages = () =>
    createLedgerAccess()(root)
      .readLedger({ workflowId: scopeKey.split(':').at(-1)! })
      .attempts.map(({ events }) => events.map(({ stage }) => stage).join(' '))
  const phases = () => readPendingEntries({ projectFolderPath: root }).map(({ phase }) => phase)

  // Each save replaces the whole draft by this one node, so whatever an earlier save put on it,
  // such as a run status or a picture, is gone unless it is passed again.
  function save(data: object, fields: object = {}) {
    const v2Canvas = testDraft({ nodes: [testNode('image', 'node', { data: { ...PICTURE, ...data } })], ...fields })
    return write(workflowJsonPieces({ ...empty, draft: { ...empty.draft, v2Canvas } }))
  }

  // The request is compiled from the draft on disk, so the node has to be saved first.
  await save({})
  const saved = { draft: savedDraft(), nodeId: 'node', model, workflowScopeKey: scopeKey }
  const { request, inputSignature } = compileCanvasV3ManualGenerationFromSaved(saved)

  // The node is saved as running, with the attempt's id and the signature of its inputs, before
  // the execution starts. This ties the result to the node even if the page is gone by then.
  async function generate(generationAttemptId: string) {
    await save({ runStatus: 'running', runExecutionKey: generationAttemptId, runInputSignature: inputSignature })
    const executionIdentity = { executionRequestId: `request-${generationAttemptId}`, generationAttemptId }
    return succeeded(await desktop.runNodeExecution({ ...request, executionIdentity }))
  }

  const { quote } = succeeded(await desktop.quoteNodeExecution({ execution: request, requestId: 'quote' }))
  expect(quote.costPoints).toBeGreaterThan(0)
  const { assets = [], completedAt, generationCommitToken, generationPresentationToken } = await generate('first')
  // The size is 86 × 16 by 86 × 9, the aspect ratio asked for.
  expect(await sharp(assets[0]!.path).metadata()).toMatchObject({ width: 1376, height: 774 })
  const place = { projectFolderPath: root, workflowFileName: fileName, canvasId: basename(root) }
  // The picture is listed for its node although no save has named it yet.
  expect(await desktop.listRetainedResources(place)).toMatchObject({
    resources: [{ sourceNodeId: 'node' }],
  })
  // The report is not awaited here, so it runs alongside the save; its answer is checked further
  // down.
  const applied = desktop.reportGenerationPresentation(generationPresentationToken!, { stage: 'runtime-applied' })
  await save(
    {
      generatedAsset: assets[0],
      generatedAssets: assets,
      artifactVersions: [{ id: 'version', createdAt: completedAt, assets }],
    },
    { artifactRuns: [{ completedAt, artifacts: [{ sourcePrimaryNodeId: 'node', assets }] }] },
  )
  // `duplicate` counts as delivered too.
  expect((await desktop.commitGenerationResult(generationCommitToken!)).status).toMatch(/^(disk-committed|duplicate)$/)
  // The pending entry need not be gone when the commit answers, hence the polling.
  await expect.poll(phases, { timeout: 30_000 }).toEqual([])
  expect(await applied).toMatchObject({ ok: true })
  expect(recordedStages()).toEqual([
    'accepted submitted task-bound materialized staged sealed runtime-applied commit-ack durable-committed',
  ])

  // Here the page's part stops: the result is not saved or committed, and its entry stays behind
  // for the next start.
  const second = await generate('second')
  expect(phases()).toEqual(['sealed-recoverable'])
  await app.kill()
  await app.launch()
  await openCanvas(app, empty.workflow.title)
  expect(phases()).toEqual([])
  // Index 1 is the second attempt. It ends with `recovered` where the first went on to the commit.
  await expect.poll(() => recordedStages()[1]).toMatch(/ sealed recovered$/)
  // The test never saved this picture onto the node; the file holds it through the recovery.
  expect(savedDraft().nodes[0]!.data).toMatchObject({
    runStatus: 'done',
    generatedAsset: { path: second.assets![0]!.path },
  })
  // One file for each generation: the recovery has not stored the second picture twice.
  expect(readdirSync(join(root, '.tessary', 'artifacts', 'images'))).toHaveLength(2)
})
