/*
 * Drives the tools that alter existing nodes through claim, change, save and report, and then
 * looks at the saved canvas that such a change rests on. openChanges joins a reader, change
 * readbacks and a new product for each call over one runtime store. The product notes execution
 * references in `verified`, where the reader's execution owner looks them up. A report is accepted
 * once the changed draft has been saved, and the model is told its result after that. Each change
 * in the long test starts from the digest of a recent query, because the one before has altered
 * the canvas.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { CanvasActionStore } from '#main/assistant/cloud-agent/actions/action-stores.ts'
import { createAssistantProviderCanvasProductV2 } from '#main/assistant/cloud-agent/actions/product.ts'
import { type ActionRun, follow, tell } from '#main/assistant/cloud-agent/actions/testing.ts'
import {
  cleanAssistantProviderCanvasMutationPlanV2,
  type ProviderCanvasMutationIntent,
} from '#main/assistant/cloud-agent/plans/mutation-plan.ts'
import { canvasOwnerFamily } from '#main/assistant/cloud-agent/records/owners/owner-family.ts'
import { preclaimFamily } from '#main/assistant/cloud-agent/records/preclaims/store.ts'
import { sourceFamily } from '#main/assistant/cloud-agent/records/sources/source-store.ts'
import { createChangeReadbacks } from '#main/assistant/context/saved-canvas/change-readback.ts'
import { mutationProof } from '#main/assistant/records/canvas-plans/retained-change.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import { runPreparedAssistantMutationPlanV2 } from '#pages/assistant/gateway/changes/provider-mutation.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { buildAssistantCanvasMutationVerifiedReportV2 } from '#shared/assistant/plans/mutation-proof.ts'
import type { NodeDescriptor } from '#shared/assistant/query/types.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { openReader } from './cloud-reader.ts'

// A cloud run changes a shown canvas: from its query to the saved file and the model's answer.

beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

/**
 * The long test depends on this layout: 'a' is updated and at last deleted together with its edge,
 * while 'b' and 'c' stay behind to be joined by a new one.
 */
const DRAFT = {
  nodes: [testNode('text', 'a', { data: { text: '海' } }), testNode('image', 'b', { x: 900 }), testNode('text', 'c')],
  edges: [testEdge('a', 'b')],
}

interface Shown {
  readonly nodes: readonly NodeDescriptor[]
  readonly snapshotDigest: string
}

async function openChanges() {
  const verified: ExecutionReference[] = []
  const reader = await openReader(DRAFT, [preclaimFamily, sourceFamily, canvasOwnerFamily], {
    executionOwners: {
      // Matches on the execution key alone, and gives null for an execution that the product has
      // not noted.
      verify: (given) => verified.find(({ executionKey }) => executionKey === given.executionKey) ?? null,
    },
  })
  const { ask, call, capture, clock, host, save, session, storage, tab } = reader
  const runtimeStore = reader.runtimeStore as unknown as CanvasActionStore
  const readbacks = createChangeReadbacks(storage, {
    readMutationPlan: cleanAssistantProviderCanvasMutationPlanV2,
    // expect.unreachable throws, so a readback that took the path for new nodes would fail the
    // test.
    readCreationPlan: () => expect.unreachable('nothing is made'),
  })
  // The ids of the transaction and the receipt come from the report, while the plan is passed on
  // beside the request. Together they say which saved change is to be read back.
  const readPersistedMutationResult = vi.fn(async (reference: object, plan: unknown, report: UnknownRecord) => {
    const { canvasTransactionId, receiptId } = report
    const request = { ...reference, canvasTransactionId, receiptId }
    return readbacks.readPersistedAssistantCanvasMutationPlanV2(tab.event(), request, plan)
  })

  // Asks for canvas order and up to 32 nodes, more than the draft has. The tests rely on this when
  // they pick nodes by index: at first 0, 1 and 2 are 'a', 'b' and 'c'.
  async function query(): Promise<Shown> {
    const { descriptors: nodes, snapshotDigest } = (
      await ask('tessary_canvas_query_nodes', { limit: 32, order: 'canvas-order' })
    ).shown
    return { nodes, snapshotDigest }
  }

  /** A call of the model. */
  async function begin(tool: string, given: object, toolCallId = 'change') {
    const toolName = `tessary_canvas_${tool}`
    const verifiedReferences = { note: (reference: ExecutionReference) => void verified.push(reference) }
    // A product is bound to one tool name, so each call builds its own. What must outlast the call
    // lies in the shared store and in `verified`.
    const options = { runtimeStore, verifiedReferences, clock, toolName, queryCaptureOwner: reader.owner }
    const product = createAssistantProviderCanvasProductV2(options)
    const run = { ...reader, runtimeStore, product } as unknown as ActionRun
    return { run, product, ...follow(run, await call(toolName, given, toolCallId)) }
  }

  /** Carried out by the page, but not saved. */
  async function change(tool: string, given: object, { isConfirmed = false, toolCallId = 'change' } = {}) {
    const { action, product, question, result, run } = await begin(tool, given, toolCallId)
    // The decision repeats the id and both digests of the question, which ties the approval to
    // exactly that intent and summary. It has to be given before the wait for an action below.
    if (isConfirmed) {
      const { confirmationId, intentDigest, scope, summaryDigest } = await question()
      const decision = { scope, confirmationId, intentDigest, summaryDigest, decision: 'approve' } as const
      await product.decideConfirmation(decision)
    }
    // If the call ends early, no action will ever come and a plain wait would hang until the test
    // times out. In the race a failed call passes its own error on, and one that ends without an
    // action hits unreachable.
    const reference = await Promise.race([action(), result.then(() => expect.unreachable('no page was asked'))])
    const claimed = (await product.claim(reference)) as ClaimedEnvelope & {
      readonly intent: ProviderCanvasMutationIntent
    }
    const { actionGrantDigest, claimId, intent } = claimed
    const made = runPreparedAssistantMutationPlanV2(host, capture, { intent, authorization: 'consumed' })
    expect(made).toMatchObject({ status: 'committed' })
    // The proof is read from the shown draft right after the change, before any save. The report
    // therefore stays the same however often it is sent.
    const proof = mutationProof.verifyReadback(mutationProof.readDraft(session.readDraft(), intent), intent)
    const report = buildAssistantCanvasMutationVerifiedReportV2(intent, proof)
    const envelope = { protocol: 'assistant-provider-canvas-tool-report-v2', actionGrantDigest, claimId, report }
    // A function, so that a test can send before the save, see the refusal, and send the same
    // envelope again afterwards.
    const send = (changes: object = {}) =>
      product.report(reference, { ...envelope, ...changes }, { readPersistedMutationResult })
    // Waits for the result of the call, so it belongs after a report that was accepted.
    return { send, report, tell: async () => (await tell(run, await result)).resultText }
  }
  return { ...reader, runtimeStore, readPersistedMutationResult, query, begin, change, save }
}

it('changes what the model has read, one look at the canvas after the other', async () => {
  const { ask, change, query, save, session } = await openChanges()
  const first = await query()
  const [{ nodeDigest, nodeRef }] = first.nodes as [NodeDescriptor]
  const { snapshotDigest } = first
  await ask('tessary_canvas_read_node_details', { nodeRef, snapshotDigest })
  // The file is another one then, but not the canvas in it.
  await save()
  // Both digests come from the query before the save above. They still hold, since saving did not
  // alter the canvas itself.
  const update = { nodeRef, nodeDigest, snapshotDigest, operation: 'append-text', content: '。' }
  const updated = await change('update_node', update, { toolCallId: 'update' })
  // Too early a report is refused but not used up: after the save the same one is accepted.
  await expect(updated.send()).rejects.toThrow('SAVED_V2_RECOVERY_REQUIRED')
  await save()
  expect(await updated.send()).toMatchObject({ status: 'reported' })
  // The receipt id is masked so that the snapshot does not depend on its value.
  expect((await updated.tell()).replace(/"receiptId":"[^"]+"/, '"receiptId":"…"')).toMatchInlineSnapshot(
    `"{"ok":true,"protocol":"tessary-local-tool-result-v2","tool":"tessary_canvas_update_node","status":"verified","mutationCount":1,"receiptId":"…","affectedObjectCount":1,"affectedNodeCount":1,"undoPolicy":"project-ledger-v1","requiresCanvasRead":true}"`,
  )

  // Each step names a tool, builds its arguments from a fresh look, and may ask for approval. The
  // tool name also serves as the tool call id, so a tool can appear once in this list. The order
  // counts: the group is made of all three nodes before 'a' is deleted from it.
  const steps: readonly [string, (shown: Shown) => UnknownRecord, boolean?][] = [
    [
      'layout_nodes',
      ({ nodes }) => ({ nodeRefs: [nodes[2]!.nodeRef], layout: 'move', direction: 'down', distance: 40 }),
    ],
    ['group_nodes', ({ nodes }) => ({ operation: 'create', nodeRefs: nodes.map(({ nodeRef }) => nodeRef) })],
    [
      'connect_nodes',
      ({ nodes }) => ({
        operation: 'connect',
        sourceNodeRef: nodes[2]!.nodeRef,
        targetNodeRef: nodes[1]!.nodeRef,
        sourcePort: 'v2-output',
        targetPort: 'v2-input',
      }),
    ],
    ['delete_nodes', ({ nodes }) => ({ nodeRefs: [nodes[0]!.nodeRef] }), true],
  ]
  for (const [toolCallId, argumentsOf, isConfirmed = false] of steps) {
    // Node references and digest are taken anew in each round, because the previous step has
    // changed the canvas they described.
    const shown = await query()
    const given = { ...argumentsOf(shown), snapshotDigest: shown.snapshotDigest }
    const changed = await change(toolCallId, given, { isConfirmed, toolCallId })
    await save()
    await changed.send()
    expect(JSON.parse(await changed.tell())).toMatchObject({ ok: true, undoPolicy: 'project-ledger-v1' })
  }
  const { edges, groups, nodes } = session.readDraft()
  // 'c' was moved down by 40 and went from 0 to 40, while 'b' stayed at 0. With 'a' went its edge
  // to 'b' and its place in the group, which leaves the edge from 'c' to 'b' and a group of two.
  expect(nodes.map(({ id, position }) => [id, position.y])).toEqual([
    ['b', 0],
    ['c', 40],
  ])
  expect(edges).toMatchObject([{ source: 'c', target: 'b' }])
  expect(groups).toMatchObject([{ nodeIds: ['b', 'c'] }])
})

describe('the saved canvas behind a change', () => {
  // Prepares the arguments of a move but does not call the tool, so that a test can interfere
  // between the query and the change.
  async function askForMove() {
    const canvas = await openChanges()
    const { nodes, snapshotDigest } = await canvas.query()
    const given = { nodeRefs: [nodes[0]!.nodeRef], snapshotDigest, layout: 'move', direction: 'up', distance: 40 }
    return { ...canvas, given }
  }

  it('is the one that the query has seen, or the change is not even asked for', async () => {
    const { begin, given, readTool, save, session } = await askForMove()
    // The text is changed and saved after the query, so the digest in `given` describes a canvas
    // that is gone. The call fails before a question or an action appears, and its tool record is
    // left executing without an owner.
    session.patchNodeContent('a', { text: '山' })
    await save()
    const { result, seen } = await begin('layout_nodes', given)
    await expect(result).rejects.toThrow('STALE')
    expect(seen).toEqual([])
    expect(await readTool('change')).toMatchObject({ executionState: 'executing', owner: { state: 'none' } })
  })

  it('is kept once, and completed when its process has ended in between', async () => {
    const { call, clock, given, owner, readState, runtimeStore } = await askForMove()
    const identity = await call('tessary_canvas_layout_nodes', given, 'change')
    const { providerProcessRuns: records, runStore, withProviderLocalToolExecutionLease } = runtimeStore
    // The first tool call of the run is the query made in askForMove. Its identity differs from
    // that of the change in the tool call id alone.
    const query = { ...identity, toolCallId: (await readState()).tools[0]!.toolCallId }
    const { captureId, openedDigest } = await records.readToolQueryOpenedV2(query)
    const { sealedDigest } = await records.readToolQueryCaptureV2({ ...query, captureId, openedDigest })
    // A copy of the owner with two watched methods. Reading the file still goes to the real one,
    // while validateCurrent is replaced to let the process end at a chosen moment.
    const dying = { ...owner, readSavedWorkflow: vi.fn(owner.readSavedWorkflow), validateCurrent: vi.fn(() => true) }
    const record = () =>
      records.recordMutationSourceV2(
        { identity, queryReference: { ...query, captureId, openedDigest, sealedDigest }, now: clock() },
        { sourceOwner: dying, runtimeStore: { runStore, withProviderLocalToolExecutionLease } },
      )
    // The first check passes and the second throws, which breaks the recording off halfway. Once
    // these two answers are used up, the mock falls back to true, and later attempts can finish.
    dying.validateCurrent.mockReturnValueOnce(true).mockImplementationOnce(() => {
      throw new Error('the process has ended')
    })
    await expect(record()).rejects.toThrow('the process has ended')
    await expect(records.readMutationSourceV2({ identity })).rejects.toThrow('not sealed')
    // The second attempt completes what the first left unsealed, and the third gets the same
    // reference back as a replay. Three attempts read the saved file twice in all, so a replay
    // does not need to read it again.
    const { reference } = await record()
    expect(await record()).toEqual({ status: 'sealed', disposition: 'replay', reference })
    expect(dying.readSavedWorkflow).toHaveBeenCalledTimes(2)
  })
})
