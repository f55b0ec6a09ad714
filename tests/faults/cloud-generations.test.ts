import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { WORKFLOW_FILE_SUFFIX, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import type { GenerationNodeData } from '#shared/canvas/types.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { poolItemIdOf } from '#pages/app/state/model-catalog.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

// The model of a cloud run has a node of the user's generate, in the real main process.

const ORDERS = { method: 'POST', path: '/runtime/run' }
const query = 'tessary_canvas_query_nodes'
const of = (path: string) => ({ $result: query, path })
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

async function openCanvas() {
  const app = await startHeadless({ env: { TESSARY_ASSISTANT_LOOP: 'off' } })
  await signIn(app)
  const canvas = await addProject(app)
  const modelId = poolItemIdOf('tessary-image-sketch')
  canvas.session.insertDraftNode(
    generationNode('lake', 'image', { modelId, specId: '1k', aspectRatio: '16:9', prompt: '雪山下的湖' }),
  )
  await seatAssistant(app, canvas)
  const { conversation, sending, tasks } = app.page.assistant
  const run = () => {
    const { runs, thread } = conversation.getSnapshot()
    return runs[thread?.runIds.at(-1) ?? '']
  }
  async function ask() {
    app.service.script(GENERATE)
    sending.type('生成这张图')
    await sending.send()
    const { confirmation, runId } = await until('the card', () => run()?.confirmation && run()!)
    return { runId, confirmation: asRecord(confirmation) }
  }
  const ended = () =>
    until('the end', () => {
      const current = run()
      return conversation.getSnapshot().thread?.activeRunId === null && current?.status !== 'executing' && current
    })
  function savedNode() {
    const root = canvas.identity.rootPath
    const file = readdirSync(root).find((name) => name.endsWith(WORKFLOW_FILE_SUFFIX))!
    const { draft } = JSON.parse(readFileSync(join(root, file), 'utf8')) as WorkflowPayload
    return normalizeCanvasDraft(draft.v2Canvas).nodes[0]!.data as GenerationNodeData
  }
  const results = () =>
    app.service
      .requests({ method: 'POST' })
      .filter(({ path }) => path.endsWith('/result'))
      .map(({ body }) => JSON.parse(asRecord(body).resultText as string))
  return { app, ask, ended, results, savedNode, run, tasks }
}

it('once the user has agreed to the price: one order, and the picture is in the file', async () => {
  const { app, ask, ended, results, savedNode, tasks } = await openCanvas()
  const { confirmation, runId } = await ask()
  expect(app.service.requests(ORDERS)).toEqual([])
  expect(await tasks.decide(runId, confirmation.confirmationId as string, 'approve')).toBe(true)
  expect(await ended()).toMatchObject({ status: 'succeeded' })
  expect(app.service.requests(ORDERS)).toHaveLength(1)
  expect(results().at(-1)).toMatchObject({ status: 'succeeded', action: 'generation', mutationCount: 1 })
  const { generatedAsset, runOwner, runStatus } = savedNode()
  expect([runOwner, runStatus, existsSync(generatedAsset!.path)]).toEqual([undefined, 'done', true])
})
