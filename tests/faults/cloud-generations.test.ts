/*
 * Covers paid generations that a model starts: the card with the price, the order, and the result
 * in the saved canvas file. The helper opens a canvas with one generation node, and asking returns
 * a function that answers the card, so a test can change prices, add faults or arm a kill before
 * the decision. The count of orders at the service is compared with the state of the node, to show
 * that nothing is paid for twice or without consent.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { WORKFLOW_FILE_SUFFIX, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import type { GenerationNodeData, MediaKind } from '#shared/canvas/types.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import { MODELS } from '#service/catalog/models.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, openCanvas, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

// The model of a cloud run has a node of the user's generate, in the real main process.

const ORDERS = { method: 'POST', path: '/runtime/run' }
const query = 'tessary_canvas_query_nodes'
const of = (path: string) => ({ $result: query, path })
/**
 * The node, its digest and the digest of the canvas come from one query, so they describe the same
 * state. The script is loaded anew for each question, which lets a test ask twice.
 */
const GENERATE = [
  { calls: [{ name: query, arguments: { limit: 8, order: 'canvas-order' } }] },
  {
    calls: [
      {
        name: 'tessary_canvas_run_generation',
        arguments: {
          nodeRef: of('descriptors.0.nodeRef'),
          nodeDigest: of('descriptors.0.nodeDigest'),
          snapshotDigest: of('snapshotDigest'),
        },
      },
    ],
  },
  { answer: '好了。' },
]

const PICTURE = { modelId: poolItemIdOf('tessary-image-sketch'), specId: '1k', aspectRatio: '16:9' }

async function openGeneration(kind: MediaKind = 'image', settings: object = PICTURE, price = '2 积分') {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  const { rootPath } = canvas.identity
  canvas.session.insertDraftNode(generationNode('lake', kind, { ...settings, prompt: '雪山下的湖' }))
  await seatAssistant(app, canvas)

  const snapshot = () => app.page.assistant.conversation.getSnapshot()
  const run = () => snapshot().runs[snapshot().thread?.runIds.at(-1) ?? '']
  // Resolves when the card is shown and its summary names the expected price. The returned
  // function is tied to that card's run and confirmation, even if another run follows.
  async function ask(named = price): Promise<(decision: 'approve' | 'reject') => Promise<boolean>> {
    app.service.script(GENERATE)
    app.page.assistant.sending.type('生成这张图')
    await app.page.assistant.sending.send()
    const { confirmation, runId } = await until('the card', () => run()?.confirmation && run()!)
    const { confirmationId, summary } = asRecord(confirmation)
    expect(summary).toContain(named)
    return (decision) => app.page.assistant.tasks.decide(runId, confirmationId as string, decision)
  }
  // Gives false while a run is active, which keeps the wait going, and then the run itself.
  const ended = () => until('the end', () => snapshot().thread?.activeRunId === null && run())
  // Reads the canvas from disk, not from the session, so a result that was never saved does not
  // count. It is read again at each call.
  function savedNode() {
    const file = readdirSync(rootPath).find((name) => name.endsWith(WORKFLOW_FILE_SUFFIX))!
    const { draft } = JSON.parse(readFileSync(join(rootPath, file), 'utf8')) as WorkflowPayload
    return normalizeCanvasDraft(draft.v2Canvas).nodes[0]!.data as GenerationNodeData
  }
  const results = () =>
    app.service
      .requests({ method: 'POST' })
      .filter(({ path }) => path.endsWith('/result'))
      .map(({ body }) => JSON.parse(asRecord(body).resultText as string))
  // The canvas is opened by its title and the assistant seated again, since the new process starts
  // with neither.
  async function restart() {
    await app.launch()
    await seatAssistant(app, await openCanvas(app, canvas.title()))
  }
  return { app, ask, ended, results, savedNode, run, restart }
}

/**
 * A finished node has no owner left and names an asset that exists on disk; the path alone would
 * not prove that the file was written.
 */
function expectResult({ generatedAsset, runOwner, runStatus }: GenerationNodeData) {
  expect([runOwner, runStatus, existsSync(generatedAsset?.path ?? '')]).toEqual([undefined, 'done', true])
}

it.each<[MediaKind, object, string]>([
  ['image', PICTURE, '2 积分'],
  ['audio', { modelId: poolItemIdOf('tessary-speech-narrator'), audioFormat: 'wav' }, '0.1 积分'],
])('%s: ordered once when the user has agreed to the price, and then in the file', async (kind, settings, price) => {
  const { app, ask, ended, results, savedNode } = await openGeneration(kind, settings, price)
  const decide = await ask()
  // Showing the price must not order anything.
  expect(app.service.requests(ORDERS)).toEqual([])
  expect(await decide('approve')).toBe(true)
  expect(await ended()).toMatchObject({ status: 'succeeded' })
  expect(app.service.requests(ORDERS)).toHaveLength(1)
  expect(results().at(-1)).toMatchObject({ status: 'succeeded', action: 'generation', mutationCount: 1 })
  expectResult(savedNode())
})

it('a price that has risen orders nothing: the node says why, and the next card names the new one', async () => {
  const { app, ask, ended, results, savedNode } = await openGeneration()
  const decide = await ask()
  const spec = MODELS.find(({ id }) => id === 'tessary-image-sketch')!.specs![0]!
  const { salePoints } = spec
  // The catalog is shared by the tests of this module, so the old price is put back even if an
  // assertion fails. This is registered before the price is changed.
  onTestFinished(() => void Object.assign(spec, { salePoints }))
  // The card named 2 points; the price rises to 3 before the user approves it.
  Object.assign(spec, { salePoints: 3 })
  await decide('approve')
  expect(await ended()).toMatchObject({ status: 'succeeded' })
  // The run succeeds although the generation was rejected: the model is told and gives its answer.
  expect(results().at(-1)).toMatchObject({ status: 'rejected', mutationCount: 0 })
  expect(savedNode()).toMatchObject({ runStatus: 'error', runMessage: COPY.GENERATION_PRICE_CHANGED.message })
  expect(savedNode().runOwner).toBeUndefined()
  expect(app.service.requests(ORDERS)).toEqual([])

  // The outer call waits for the card with the new price, and the function it returns then
  // approves it.
  await (
    await ask('3 积分')
  )('approve')
  expect(await ended()).toMatchObject({ status: 'succeeded' })
  expectResult(savedNode())
})

it('nothing is ordered when the user declines, and the run goes on', async () => {
  const { app, ask, ended, savedNode } = await openGeneration()
  await (
    await ask()
  )('reject')
  expect(await ended()).toMatchObject({ status: 'succeeded' })
  expect(app.service.requests(ORDERS)).toEqual([])
  expect(savedNode().runOwner).toBeUndefined()
})

// Wherever the kill falls, the restarted application must finish the same order: none at the
// service would mean it was lost, two that it was sent again.
it.each(['reserve-requested', 'reserved', 'accepted', 'materialized', 'verified'])(
  'ordered once, also when the application is killed after "%s"',
  async (stage) => {
    const { app, ask, ended, restart, savedNode } = await openGeneration()
    const decide = await ask()
    // The approval is not awaited, and its failure is swallowed, because its answer may be lost
    // with the application.
    await app.killAfter(`generation ${stage}`, async () => void decide('approve').catch(() => {}))
    await restart()
    expect(await ended()).toMatchObject({ status: 'succeeded' })
    expect(app.service.requests(ORDERS)).toHaveLength(1)
    expectResult(savedNode())
  },
)

// The order was marked as sent but no answer is known. Sending it again might charge twice, so the
// run ends as recovery-required instead.
it.each(['the answer is lost', 'the application is killed'])(
  'when %s, nobody knows whether it was ordered: the run ends by itself, and its node is free',
  async (mishap) => {
    const { app, ask, ended, restart, savedNode } = await openGeneration()
    const decide = await ask()
    const isLost = mishap === 'the answer is lost'
    if (isLost) {
      // The service records the order and then answers 502, so it did arrive.
      app.service.addFault({ ...ORDERS, kind: 'status-after', status: 502 })
      await decide('approve')
    } else {
      // The kill comes after the order is marked as submitted but before it reaches the service.
      await app.killAfter('generation submitted', async () => void decide('approve').catch(() => {}))
      await restart()
    }
    expect(await ended()).toMatchObject({ status: 'recovery-required' })
    // The node may be saved later than the run ends, so its release is waited for.
    await until('the free node', () => savedNode().runOwner === undefined)
    expect(savedNode()).toMatchObject({ runStatus: 'error', runMessage: COPY.GENERATION_OUTCOME_UNKNOWN.message })
    // One order arrived in the first case and none in the second, yet the node shows the same
    // message, since the application cannot tell them apart.
    expect(app.service.requests(ORDERS)).toHaveLength(isLost ? 1 : 0)
  },
)
