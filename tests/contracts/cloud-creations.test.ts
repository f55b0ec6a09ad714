import { beforeEach, expect, it, vi } from 'vitest'
import type { CanvasActionStore } from '#main/assistant/cloud-agent/actions/action-stores.ts'
import { createAssistantProviderCanvasProductV2 } from '#main/assistant/cloud-agent/actions/product.ts'
import { type ActionRun, follow, tell } from '#main/assistant/cloud-agent/actions/testing.ts'
import { canvasOwnerFamily } from '#main/assistant/cloud-agent/records/owners/owner-family.ts'
import { preclaimFamily } from '#main/assistant/cloud-agent/records/preclaims/store.ts'
import { createChangeReadbacks } from '#main/assistant/context/saved-canvas/change-readback.ts'
import { createUndoEvidence } from '#main/assistant/control/actions/undo-evidence.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import { readClaimedChange } from '#pages/assistant/cloud-actions/claimed-change.ts'
import type { CanvasTools } from '#pages/assistant/cloud-actions/canvas-tools.ts'
import { runPreparedAssistantNodeCreation } from '#pages/assistant/gateway/changes/create-node.ts'
import { runPreparedAssistantTableCreationV2 } from '#pages/assistant/gateway/changes/provider-mutation.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { openReader } from './cloud-reader.ts'

beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

/** A run whose model makes nodes on a shown canvas. */
async function openCreations() {
  const verified: ExecutionReference[] = []
  const reader = await openReader({ nodes: [testNode('text', 'a')] }, [preclaimFamily, canvasOwnerFamily], {
    executionOwners: {
      verify: (given) => verified.find(({ executionKey }) => executionKey === given.executionKey) ?? null,
    },
  })
  const { call, capture, clock, host, save, session, start, storage, tab } = reader
  const runtimeStore = reader.runtimeStore as unknown as CanvasActionStore
  const verifiedReferences = { note: (reference: ExecutionReference) => void verified.push(reference) }
  const product = createAssistantProviderCanvasProductV2({ runtimeStore, verifiedReferences, clock })
  const run = { ...reader, runtimeStore, product } as unknown as ActionRun
  const readbacks = createChangeReadbacks(storage, {
    readMutationPlan: () => expect.unreachable('nothing is changed'),
    readCreationPlan: (plan) => plan as never,
  })
  const readers = {
    readPersistedTableResult: async (reference: object, plan: unknown, report: UnknownRecord) => {
      const { nodeIdentity } = asRecord(asRecord(plan).primitiveIntent)
      const { canvasTransactionId, receiptId } = report
      const request = { ...reference, nodeIdentity, canvasTransactionId, receiptId }
      return readbacks.readPersistedAssistantCanvasMutationV2(tab.event(), request, plan)
    },
  }
  const tools = {
    readDraft: session.readDraft,
    facade: {
      runPreparedAssistantNodeCreation: (value: unknown) => runPreparedAssistantNodeCreation(host, capture, value),
      runPreparedAssistantTableCreationV2: (value: unknown) =>
        runPreparedAssistantTableCreationV2(host, capture, value),
    },
  } as unknown as CanvasTools

  const ask = async (given: object, toolCallId: string) =>
    follow(run, await call('tessary_canvas_create_node', given, toolCallId))

  /** Up to the change on the shown canvas. */
  async function make(given: object, toolCallId: string) {
    const { action, result } = await ask(given, toolCallId)
    const reference = await action()
    const claimed = (await product.claim(reference)) as ClaimedEnvelope
    const change = readClaimedChange(tools, claimed)!
    expect(change.run()).toMatchObject({ status: 'changed' })
    const { actionGrantDigest, claimId, executionKey, primitiveIntentDigest: intentDigest, schema } = claimed
    const kind = schema.includes('table') ? 'table' : 'create'
    const report = {
      protocol: `assistant-provider-canvas-${kind}-report-v2`,
      tool: 'tessary_canvas_create_node',
      executionKey,
      intentDigest,
      ...change.prove(session.readDraft()),
      status: 'verified',
      mutationCount: 1,
    }
    const envelope = { protocol: 'assistant-provider-canvas-tool-report-v2', actionGrantDigest, claimId, report }
    return { result, report: () => product.report(reference, envelope, readers) }
  }
  const { contextDigest: snapshotDigest } = asRecord(start.safeCanvasSummary.creationContext)
  return { ...reader, runtimeStore, run, product, save, ask, make, query: reader.ask, snapshotDigest }
}

it('a cloud run makes nodes, and looks at the canvas again after each', async () => {
  const { ask, make, product, query, run, runtimeStore, save, scope, session, snapshotDigest } = await openCreations()
  const wrong = await ask({ kind: 'table', snapshotDigest }, 'wrong')
  const { resultText: refused } = await tell(run, await wrong.result)
  expect(JSON.parse(refused)).toMatchObject({ status: 'failed', argumentIssue: { rule: 'enum', path: ['kind'] } })

  const text = await make({ kind: 'text', title: '说明', content: '一片海', snapshotDigest }, 'text')
  await expect(text.report()).rejects.toThrow('CREATE_SAVED_V2_RECOVERY_REQUIRED')
  await save()
  expect(await text.report()).toMatchObject({
    status: 'reported',
    result: { summary: '已创建文字节点并完成画布核对。' },
  })
  const told = await tell(run, await text.result)
  expect(told.resultText.replace(/"receiptId":"[^"]+"/, '"receiptId":"…"')).toMatchInlineSnapshot(
    `"{"ok":true,"protocol":"tessary-local-tool-result-v2","tool":"tessary_canvas_create_node","status":"verified","affectedNodeCount":1,"receiptId":"…","undoAvailable":true,"nodeKind":"text","mode":"text","requiresCanvasRead":true}"`,
  )

  const { shown } = await query('tessary_canvas_query_nodes', { limit: 32, order: 'canvas-order' })
  expect(shown.descriptors).toHaveLength(2)
  const rows = [['海'], ['山']]
  const given = {
    kind: 'text',
    mode: 'table',
    columns: [{ label: '镜头' }],
    rows,
    snapshotDigest: shown.snapshotDigest,
  }
  const table = await make(given, 'table')
  const { readUndo } = createUndoEvidence({ runtimeStore: runtimeStore as never, versionedCanvas: product })
  const readEnded = async () => {
    const { runtimeProtocol: _loop, ...record } = (await runtimeStore.runStore.getRun({ scope }))!
    return readUndo({ ...record, terminal: { status: 'succeeded', reasonCode: 'done', settledAt: 1 } })
  }
  expect(await readEnded()).toBe('none')
  await save()
  await table.report()
  expect(await readEnded()).toBe('available')
  const tableResult = JSON.parse((await tell(run, await table.result)).resultText) as UnknownRecord
  expect(tableResult).toMatchObject({ nodeKind: 'text', mode: 'table', requiresCanvasRead: true })
  expect(session.readDraft().nodes).toHaveLength(3)

  const blind = await ask({ ...given, snapshotDigest: shown.snapshotDigest }, 'blind')
  await expect(blind.result).rejects.toMatchObject({ toolExecutionRecoveryRequired: true, canvasReadRequired: true })
})
