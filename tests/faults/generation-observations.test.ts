/*
 * Checks the records kept of generations: an export tells the steps and failures without giving
 * away the work, and ruined records neither prevent a purchase nor repeat it. `openStudio` plays
 * the page with `buy` and `keep`, both built on one `save` that writes the canvas, reads it back
 * and compiles the request from what is on disk. A purchase runs from quote to execution, then
 * `keep`, then the commit with the token from the bought result.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { GenerationObservationSet } from '#main/diagnostics/observations/schema.ts'
import { FILE_NAME } from '#main/diagnostics/observations/store.ts'
import { succeeded } from '#main/storage/grants/testing.ts'
import type { PresentationObservation } from '#shared/bridge/diagnostics.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import { buildManualGenerationPreview } from '#shared/generation/requests/execution-request.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { modelConfigOf } from '#shared/generation/requests/testing.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { WORKFLOW_FILE_SUFFIX, workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, signIn } from '../support/headless/user.ts'

const PICTURE = { modelId: 'tessary-image-cloud', specId: '1k', aspectRatio: '1:1', prompt: '雪山下的湖' }

/** A project whose one picture is quoted, bought and saved as its page would do it. */
async function openStudio(app: HeadlessApplication) {
  await signIn(app)
  const desktop = app.page.bridge
  const { models = [] } = await desktop.getModelCatalog({ generationRunProtocol: 'generation-run-v2' })
  const model = modelConfigOf(models)
  await desktop.saveSettings({ ...(await desktop.getSettings()).settings, model })
  const { rootPath: root } = (await addProject(app)).identity
  const workflowFileName = readdirSync(root).find((name) => name.endsWith(WORKFLOW_FILE_SUFFIX))!
  const readCanvas = () => JSON.parse(readFileSync(join(root, workflowFileName), 'utf8')) as WorkflowPayload
  const empty = readCanvas()
  const workflowScopeKey = `${root}::${empty.workflow.id}`

  // Gives the execution request for the canvas just saved. The draft is replaced as a whole, so a
  // save without arguments leaves a plain node with no run and no picture.
  async function save(data: object = {}, fields: object = {}) {
    const v2Canvas = testDraft({ nodes: [testNode('image', 'node', { data: { ...PICTURE, ...data } })], ...fields })
    const payloadPieces = workflowJsonPieces({ ...empty, draft: { ...empty.draft, v2Canvas } })
    // A save that failed would leave the earlier canvas on disk, and the request would then be
    // compiled from that.
    expect(await desktop.saveProjectCanvas({ folderPath: root, workflowFileName, payloadPieces })).toBe(true)
    const draft = normalizeCanvasDraft(readCanvas().draft.v2Canvas)
    const compiled = compileCanvasV3ManualGenerationFromSaved({ draft, nodeId: 'node', model, workflowScopeKey })
    const { request, originalNode, inputSignature } = compiled
    const manualGenerationPreview = buildManualGenerationPreview(originalNode.data, inputSignature, workflowScopeKey)
    return { ...request, manualGenerationPreview }
  }

  // The offer in the quote supplies the ids of the request and the attempt, so the quote has to
  // come first. The node is then saved as running under that attempt id.
  async function buy() {
    const quoted = await desktop.quoteNodeExecution({ execution: await save(), requestId: 'quote' })
    const offer = succeeded(quoted).manualGenerationOffer!
    const { executionRequestId, generationAttemptId } = offer
    // The binding is taken from the node while it is not yet running, and its signature goes into
    // the running save.
    const { generationCommitBinding } = await save()
    const runInputSignature = generationCommitBinding!.inputSignature
    const request = await save({ runStatus: 'running', runExecutionKey: generationAttemptId, runInputSignature })
    const executionIdentity = { executionRequestId, generationAttemptId }
    // The request comes first in the object, so that the earlier binding replaces the one compiled
    // from the running node.
    return desktop.runNodeExecution({
      ...request,
      generationCommitBinding,
      executionIdentity,
      manualGenerationOffer: offer,
    })
  }
  /** The canvas as the page saves it with the result. */
  function keep({ assets = [], completedAt }: NodeExecutionSuccess) {
    const [generatedAsset] = assets
    const artifactVersions = [{ id: 'version', createdAt: completedAt, assets }]
    const artifactRuns = [{ completedAt, artifacts: [{ sourcePrimaryNodeId: 'node', assets }] }]
    return save({ generatedAsset, generatedAssets: assets, artifactVersions }, { artifactRuns })
  }
  return { root, desktop, keep, buy }
}

it('a picture is followed from its quote to the screen, and a failed one to its reason', async () => {
  const app = await startHeadless()
  const { desktop, keep, buy } = await openStudio(app)
  const bought = succeeded(await buy())
  const [asset] = bought.assets!
  // A picture on the screen is identified by its node and the hash of its content; no path is
  // passed.
  const say = (stage: PresentationObservation['stage']) =>
    desktop.recordPresentationObservation({ nodeId: 'node', contentSha256: asset!.contentSha256!, stage })
  expect(await say('image-render-frame')).toEqual({ ok: true })
  // A canvas is saved while its pictures are looked at.
  const looking = say('image-render-frame')
  // The report above is still open when this save begins, so both are under way together and both
  // have to succeed.
  await keep(bought)
  await looking
  // The same stage may be reported again, whereas `media-source-ready` is turned down for this
  // picture.
  expect([await say('image-render-frame'), await say('media-source-ready')]).toEqual([{ ok: true }, { ok: false }])
  await desktop.commitGenerationResult(bought.generationCommitToken!)
  // With the file gone, a report that the picture was shown is no longer accepted, but one that it
  // failed is.
  rmSync(asset!.path)
  expect([await say('image-render-frame'), await say('failed')]).toEqual([{ ok: false }, { ok: true }])
  // The fault makes the service fail the task of the next purchase, which gives the export its
  // second attempt.
  app.service.addFault({ kind: 'fail-task', method: 'POST', path: RUN_ROOT })
  expect(await buy()).toMatchObject({ ok: false })

  // Without the explicit consent to include the service's correlations, the export is refused.
  expect(await desktop.exportGenerationDiagnostics({} as never)).toMatchObject({
    errorCode: 'SAFE_DIAGNOSTICS_GENERATION_DISCLOSURE_REQUIRED',
  })
  const exported = await desktop.exportGenerationDiagnostics({ includeServiceCorrelations: true })
  expect(exported).toMatchObject({ ok: true, availability: 'recorded', evidenceTruncated: false })
  const folder = join(app.userData, 'diagnostics', 'exports')
  const archive = readFileSync(join(folder, readdirSync(folder)[0]!), 'utf8')
  // The archive is cut where an entry's name is directly followed by the opening brace of its
  // content. That yields whatever came before, the observations and the correlations, and needs
  // entries stored without compression.
  const [, observed = '', correlated = ''] = archive.split(/generation-\w+\.json(?=\{)/)
  // After its JSON the piece still holds bytes of the archive's own structure, so it is cut behind
  // the last brace: `{"a":1}PK` becomes `{"a":1}`.
  const { attempts } = JSON.parse(observed.slice(0, observed.lastIndexOf('}') + 1)) as GenerationObservationSet
  const [shown, failed] = attempts
  expect(Object.keys(shown!.facts)).toHaveLength(10)
  const steps = 'quote capability approval submission create task-ack status result download materialized sealed'
  const operations = new Set<string>(shown!.events.map(({ operation }) => operation))
  // Sets are compared, so each operation has to occur and no other may, but order and repetition
  // do not count.
  expect(operations).toEqual(new Set([...steps.split(' '), 'commit', 'saved', 'presentation']))
  expect(shown!.events.at(-1)).toMatchObject({ phase: 'interrupted', category: 'storage' })
  expect(failed).toMatchObject({
    lastExecutionOutcome: 'failed',
    lastFailureReason: 'GENERATION_SERVICE_UNAVAILABLE',
    lastRemoteState: 'failed',
  })
  // The task id stands in the correlations, the part for which consent was given.
  expect(correlated).toContain(bought.taskId)
  // The quotation mark after `node` singles out a value ending in the node's id, since the bare
  // word could also begin a field name. `://` catches addresses of any scheme.
  const secrets = ['雪山', 'node"', app.userData, '://', asset!.contentSha256!]
  expect(secrets.filter((secret) => archive.includes(secret))).toEqual([])
})

function damageFiles(folder: string): void {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // With no file to damage, the test would pass without having tried anything.
  expect(files).not.toEqual([])
  for (const { parentPath, name } of files) writeFileSync(join(parentPath, name), 'damaged')
}

function replaceByFile(folder: string): void {
  // `force` allows for a folder that does not exist yet.
  rmSync(folder, { recursive: true, force: true })
  writeFileSync(folder, '')
}

it.each([
  ['damaged', damageFiles],
  ['not to be written', replaceByFile],
])('a picture is bought once and saved although all records of generations are %s', async (_state, spoil) => {
  const app = await startHeadless()
  // The records are spoiled while no process runs, so that the next launch meets them in that
  // state.
  await app.kill()
  const observations = join(app.userData, 'diagnostics')
  // This throws if the folder exists, so it also shows that a start without generations leaves no
  // records there.
  mkdirSync(observations)
  // Puts a file in the new folder, because `damageFiles` insists on finding one.
  writeFileSync(join(observations, FILE_NAME), '{}')
  spoil(observations)
  await app.launch()
  const { root, desktop, keep, buy } = await openStudio(app)

  async function buyAndSave(): Promise<void> {
    const bought = succeeded(await buy())
    await keep(bought)
    const { status } = await desktop.commitGenerationResult(bought.generationCommitToken!)
    expect(status).toMatch(/^(disk-committed|duplicate)$/)
  }
  await buyAndSave()
  // The first purchase ran with the application's records spoiled; for the second, those of the
  // project are spoiled as well.
  spoil(join(root, '.tessary', 'diagnostics', 'safe'))
  await buyAndSave()
  // Two purchases, two requests: trouble with the records must not cause a picture to be ordered
  // again.
  expect(app.service.requests({ method: 'POST', path: RUN_ROOT })).toHaveLength(2)
  // Damaged records still allow an export that calls itself partial, while a file in the folder's
  // place makes the export fail.
  expect(await desktop.exportGenerationDiagnostics({ includeServiceCorrelations: true })).toMatchObject(
    spoil === damageFiles ? { availability: 'partial' } : { errorCode: 'SAFE_DIAGNOSTICS_EXPORT_FAILED' },
  )
})
