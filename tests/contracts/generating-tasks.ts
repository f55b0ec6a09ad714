import type { CanvasDraft } from '#shared/canvas/types.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { CATALOG_PROTOCOLS } from '#main/generation/manual/prices/live-catalog.ts'
import { poolItemIdOf, poolWithCatalog } from '#pages/app/state/model-catalog.ts'
import { replayHarnessJournal } from '#main/assistant/records/journal/replay.ts'
import { until } from '../support/until.ts'
import { connectSignedIn } from './connection.ts'
import { connectCanvas } from './shown-canvas.ts'

export const lake = () =>
  generationNode('lake', 'image', {
    modelId: poolItemIdOf('tessary-image-cloud'),
    specId: '1k',
    aspectRatio: '1:1',
    prompt: '雪山下的湖',
  })

/** What a new account has once its catalogue was read. */
async function readModels() {
  const { cloud, session } = await connectSignedIn()
  const protocols = { clientDefaultsProtocol: 'explicit-spec-v1', ...CATALOG_PROTOCOLS }
  const { pool } = normalizeModelConfig({})
  return normalizeModelConfig({ pool: poolWithCatalog(pool, await cloud.getCloudModelCatalog(session(), protocols)) })
}

/** A canvas whose tasks can generate with every model of the local service. */
export async function connectGenerating(draft: Partial<CanvasDraft>, terms: Parameters<typeof connectCanvas>[2] = {}) {
  const canvas = await connectCanvas(draft, undefined, { ...terms, model: await readModels() })
  const { start, store, thread, tasks } = canvas

  let tasksBegun = 0
  async function begin(message: string, isAutomatic = false) {
    const offer = isAutomatic ? await tasks.readExecutionModes!() : null
    const { materialLimits } = asRecord(offer)
    const executionMode = offer && { mode: 'automatic', offerId: offer.offerId, materialLimits }
    const sourceMessageId = `message-${(tasksBegun += 1)}`
    const { runId } = await start(message, {
      sourceMessageId,
      ...(executionMode && { executionMode: executionMode as never }),
    })
    const scope = { ...thread, runId }
    const readRun = async () => (await store.runStore.getRun({ scope }))!
    const readGenerations = async () => (await store.runStore.readHarnessGenerations!({ scope })).state
    return {
      scope,
      readRun,
      readGenerations,
      /** Waits until the task asks, or has ended. */
      settled: () =>
        until('the task', async () => {
          const { status, terminal } = await readRun()
          return (terminal ? !tasks.ownsRun!({ scope }) : status === 'waiting-confirmation') && status
        }),
      /** The price that is offered last. */
      offered: async () => Object.values((await readGenerations()).operations).at(-1)!.confirmation,
      decide: (confirmationId: string, decision: 'approve' | 'reject') =>
        tasks.confirmAction!({ scope, confirmationId, decision } as never),
      /** What the model was told last of a tool. */
      async told(tool: string) {
        const { toolCalls, turns } = replayHarnessJournal(
          (await store.runStore.readHarnessJournal({ scope })).state,
          runId,
        )
        const calls = turns.flatMap(({ response }) => response?.toolCalls ?? [])
        const call = calls.findLast(({ name }) => name === tool)
        return call && toolCalls[call.id]?.result?.content
      },
    }
  }
  return { ...canvas, begin }
}

/** Terms of tasks that began with an earlier version. */
export const EARLIER: Parameters<typeof connectGenerating>[1] = {
  registryRevision: 'main-canvas-tools-v30',
  taskBudget: { currency: 'points', maxChargePoints: '10', maxTurns: 16 },
  generationBudget: { currency: 'points', maxRequests: 8, maxChargePoints: '20' },
}

/** An argument that is taken from the last answer of a tool. */
export const resultOf = (tool: string, path: string) => ({ $result: tool, path }) as unknown as JsonObject

/** What a model answers that makes a draft with one of the user's models and generates it. */
export function draftAndGenerate(kind: 'image' | 'video', model: string, content: string) {
  const configurationRef = resultOf('canvas_prepare_configuration', 'configurationRef')
  const nodeRef = resultOf('canvas_create_draft', 'nodeRef')
  return [
    { calls: [{ name: 'canvas_prepare_configuration', arguments: { kind, model } }] },
    { calls: [{ name: 'canvas_create_draft', arguments: { kind, content, configurationRef } }] },
    { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] },
    { answer: 'Done.' },
  ]
}
