/*
 * Follows new nodes of a cloud run from the model's call to the result it is told, and checks that
 * refused calls leave the canvas alone. openCreations sets up one run on one store: `ask` starts a
 * call, and `make` takes it up to the change on the shown canvas. Saving and reporting are left to
 * the test, because a report before the save is refused. The tests also follow the snapshot
 * digest, which first comes from the start summary, then from a query, and no longer serves once a
 * node has been made with it.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { CanvasActionStore } from '#main/assistant/cloud-agent/actions/action-stores.ts'
import { createAssistantProviderCanvasProductV2 } from '#main/assistant/cloud-agent/actions/product.ts'
import { type ActionRun, follow, tell } from '#main/assistant/cloud-agent/actions/testing.ts'
import { canvasOwnerFamily } from '#main/assistant/cloud-agent/records/owners/owner-family.ts'
import { preclaimFamily } from '#main/assistant/cloud-agent/records/preclaims/store.ts'
import { sourceFamily } from '#main/assistant/cloud-agent/records/sources/source-store.ts'
import { createChangeReadbacks } from '#main/assistant/context/saved-canvas/change-readback.ts'
import { createUndoEvidence } from '#main/assistant/control/actions/undo-evidence.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import { readClaimedChange } from '#pages/assistant/cloud-actions/claimed-change.ts'
import type { CanvasTools } from '#pages/assistant/cloud-actions/canvas-tools.ts'
import { runPreparedAssistantNodeCreation } from '#pages/assistant/gateway/changes/create-node.ts'
import { runPreparedAssistantTableCreationV2 } from '#pages/assistant/gateway/changes/provider-mutation.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { openReader } from './cloud-reader.ts'

beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

const CREATE = 'tessary_canvas_create_node'

/** A run whose model makes nodes on a shown canvas. */
async function openCreations(nodes: readonly CanvasDraftNode[] = [testNode('text', 'a')]) {
  // Filled by `note` when the product verifies an execution and searched by `verify` below. Both
  // must use this one array, or no execution would be found.
  const verified: ExecutionReference[] = []
  const reader = await openReader({ nodes }, [preclaimFamily, sourceFamily, canvasOwnerFamily], {
    executionOwners: {
      verify: (given) => verified.find(({ executionKey }) => executionKey === given.executionKey) ?? null,
    },
  })
  const { call, capture, clock, host, save, session, start, storage, tab } = reader
  const runtimeStore = reader.runtimeStore as unknown as CanvasActionStore
  const verifiedReferences = { note: (reference: ExecutionReference) => void verified.push(reference) }
  // Each product serves one tool name, but all share the store and the noted references, so they
  // act within the same run.
  const productOf = (toolName: string) =>
    createAssistantProviderCanvasProductV2({
      runtimeStore,
      verifiedReferences,
      clock,
      toolName,
      queryCaptureOwner: reader.owner,
    })
  const product = productOf(CREATE)
  const run = { ...reader, runtimeStore, product } as unknown as ActionRun
  const readbacks = createChangeReadbacks(storage, {
    readMutationPlan: () => expect.unreachable('nothing is changed'),
    // Hands the plan on unchanged; the cast concerns the types alone.
    readCreationPlan: (plan) => plan as never,
  })
  const readers = {
    // The node identity is not in the report's ids but in the primitive intent of the plan, so it
    // is taken from there and joined to the transaction and receipt ids.
    readPersistedTableResult: async (reference: object, plan: unknown, report: UnknownRecord) => {
      const { nodeIdentity } = asRecord(asRecord(plan).primitiveIntent)
      const { canvasTransactionId, receiptId } = report
      const request = { ...reference, nodeIdentity, canvasTransactionId, receiptId }
      return readbacks.readPersistedAssistantCanvasMutationV2(tab.event(), request, plan)
    },
  }
  // Holds just the draft reader and the two creation functions. The cast hides this from the
  // compiler, and any other tool would be undefined when called.
  const tools = {
    readDraft: session.readDraft,
    facade: {
      runPreparedAssistantNodeCreation: (value: unknown) => runPreparedAssistantNodeCreation(host, capture, value),
      runPreparedAssistantTableCreationV2: (value: unknown) =>
        runPreparedAssistantTableCreationV2(host, capture, value),
    },
  } as unknown as CanvasTools

  // Creations reuse the one shared product, since `make` claims and reports through it. For
  // another tool the product that asked is returned as well, because a decision has to go to it.
  const ask = async (given: object, toolCallId: string, toolName = CREATE) => {
    const asked = toolName === CREATE ? product : productOf(toolName)
    return { product: asked, ...follow({ ...run, product: asked }, await call(toolName, given, toolCallId)) }
  }

  /** Up to the change on the shown canvas. */
  async function make(given: object, toolCallId: string) {
    const { action, result } = await ask(given, toolCallId)
    const reference = await action()
    const claimed = (await product.claim(reference)) as ClaimedEnvelope
    // Picks the matching change for the claimed envelope. It is run first and proved afterwards,
    // since the proof is read from the draft that the run has altered.
    const change = readClaimedChange(tools, claimed)!
    expect(change.run()).toMatchObject({ status: 'changed' })
    const { actionGrantDigest, claimId, executionKey, primitiveIntentDigest: intentDigest, schema } = claimed
    // The schema of the claim decides the protocol of the report: one that contains 'table' leads
    // to assistant-provider-canvas-table-report-v2, any other to
    // assistant-provider-canvas-create-report-v2.
    const kind = schema.includes('table') ? 'table' : 'create'
    // The order of the fields matters. The proof may override those above it, while status and
    // mutationCount come after it and win.
    const report = {
      protocol: `assistant-provider-canvas-${kind}-report-v2`,
      tool: CREATE,
      executionKey,
      intentDigest,
      ...change.prove(session.readDraft()),
      status: 'verified',
      mutationCount: 1,
    }
    const envelope = { protocol: 'assistant-provider-canvas-tool-report-v2', actionGrantDigest, claimId, report }
    // Not sent at once, so that the test can save first, or report twice.
    return { result, report: () => product.report(reference, envelope, readers) }
  }
  // The start summary already carries a digest of the canvas, so the first node can be made
  // without a query.
  const { contextDigest: snapshotDigest } = asRecord(start.safeCanvasSummary.creationContext)
  return { ...reader, runtimeStore, run, product, save, ask, make, query: reader.ask, snapshotDigest }
}

it('a cloud run makes nodes, and looks at the canvas again after each', async () => {
  const { ask, make, product, query, run, runtimeStore, save, scope, session, snapshotDigest } = await openCreations()
  // 'table' is not a kind but a mode of the kind 'text', as the later call shows. The model is
  // told which argument broke which rule, instead of the call being rejected.
  const wrong = await ask({ kind: 'table', snapshotDigest }, 'wrong')
  const { resultText: refused } = await tell(run, await wrong.result)
  expect(JSON.parse(refused)).toMatchObject({ status: 'failed', argumentIssue: { rule: 'enum', path: ['kind'] } })

  const text = await make({ kind: 'text', title: '说明', content: '一片海', snapshotDigest }, 'text')
  // The node is on the shown canvas but not yet in the file. The refused report does no harm, and
  // the same one passes after the save.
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

  // The new text node has made the digest from the start outdated, so the table needs another
  // look. It finds two nodes, 'a' and the new one.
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
  // The run has not really ended. Its stored record is given a made-up successful end, without its
  // runtimeProtocol, so that the undo evidence can be read as for a finished run.
  const readEnded = async () => {
    const { runtimeProtocol: _loop, ...record } = (await runtimeStore.runStore.getRun({ scope }))!
    return readUndo({ ...record, terminal: { status: 'succeeded', reasonCode: 'done', settledAt: 1 } })
  }
  // The text node has been reported by now, yet the answer is 'none' while the table is made but
  // not reported. After save and report it becomes 'available'.
  expect(await readEnded()).toBe('none')
  await save()
  await table.report()
  expect(await readEnded()).toBe('available')
  const tableResult = JSON.parse((await tell(run, await table.result)).resultText) as UnknownRecord
  expect(tableResult).toMatchObject({ nodeKind: 'text', mode: 'table', requiresCanvasRead: true })
  expect(session.readDraft().nodes).toHaveLength(3)

  // Repeats the digest that the table was made with, and the table itself has changed the canvas
  // since. This call is rejected with an error that demands a new reading, unlike the wrong kind
  // above, which came back as a told result.
  const blind = await ask({ ...given, snapshotDigest: shown.snapshotDigest }, 'blind')
  await expect(blind.result).rejects.toMatchObject({ toolExecutionRecoveryRequired: true, canvasReadRequired: true })
})

it('what the user or the catalogue refuses changes nothing, also for what the model knows', async () => {
  const { ask, make, query, run, save, session } = await openCreations([testNode('image', 'a')])
  const { shown } = await query('tessary_canvas_query_nodes', { limit: 32, order: 'canvas-order' })
  const { snapshotDigest } = shown
  const { nodeDigest, nodeRef } = shown.descriptors[0]!
  await query('tessary_canvas_read_node_details', { nodeRef, snapshotDigest })

  const deletion = await ask({ nodeRefs: [nodeRef], snapshotDigest }, 'delete', 'tessary_canvas_delete_nodes')
  const { confirmationId, intentDigest, scope, summaryDigest } = await deletion.question()
  const decision = { scope, confirmationId, intentDigest, summaryDigest, decision: 'reject' } as const
  // The decision goes to the product that put the question, not to the one for creations. The
  // rejection is told to the model as an ordinary result.
  await deletion.product.decideConfirmation(decision)
  const refused = await tell(run, await deletion.result)
  expect(JSON.parse(refused.resultText)).toMatchObject({
    status: 'rejected',
    reasonCode: 'CONFIRMATION_REJECTED',
    summary: '用户没有同意这次操作，本次没有修改画布。',
  })

  const configuration = { snapshotDigest, language: 'zh' }
  const update = { nodeRef, nodeDigest, snapshotDigest, operation: 'update-draft', configuration }
  const updated = await ask(update, 'update', 'tessary_canvas_update_node')
  // The refusal of these arguments also arrives as a told result. toEqual compares it whole, so an
  // additional field would fail the test.
  const wrong = await tell(run, await updated.result)
  expect(JSON.parse(wrong.resultText)).toEqual({
    schema: 'assistant-provider-canvas-preclaim-result-v2',
    status: 'failed',
    reasonCode: 'INVALID_ARGUMENTS',
    mutationCount: 0,
    summary: '画布操作的参数不符合要求，本次没有修改画布。',
  })

  // Uses the digest from before the two refusals. That it is still accepted shows that neither
  // touched the canvas, and the count ends at 1 + 1 = 2 nodes.
  const text = await make({ kind: 'text', content: '一片海', snapshotDigest }, 'text')
  await save()
  expect(await text.report()).toMatchObject({ status: 'reported', result: { status: 'verified' } })
  expect(session.readDraft().nodes).toHaveLength(2)
})
