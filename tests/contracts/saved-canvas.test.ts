/*
 * Checks that work done for the assistant counts as proved only by what the canvas file on disk
 * holds. The first three tests follow one path: commit to the page's session, read back and get
 * null, save, read again and get the evidence. Later edits show which evidence a further save
 * destroys and which it leaves standing. The last two tests turn to the binding a capture rests
 * on: which changes it survives and which fields its digest takes in.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { createChangeReadbacks } from '#main/assistant/context/saved-canvas/change-readback.ts'
import { assistantProviderCanvasMutationExecutionReferenceV2 } from '#main/assistant/context/saved-canvas/execution-reference.ts'
import { createAssistantCanvasGenerationStorageV2 } from '#main/assistant/context/saved-canvas/generation-readback.ts'
import {
  registerAssistantCanvasMutationReadbackIpcV2,
  type ToolOwner,
} from '#main/assistant/context/saved-canvas/readback-channel.ts'
import {
  assistantCanvasQueryStorageBindingCurrentV2 as holds,
  createAssistantCanvasQueryStorageReaderV2,
  digestAssistantCanvasWorkflowFactsV2,
} from '#main/assistant/context/saved-canvas/storage-binding.ts'
import { mutationProof } from '#main/assistant/records/canvas-plans/retained-change.ts'
import { commitChange } from '#pages/assistant/gateway/changes/commit-change.ts'
import { commitAuthorizedPlanDraft } from '#pages/assistant/gateway/changes/commit-plan.ts'
import { createGenerationDeliveryRunner } from '#pages/assistant/gateway/generation/delivery-runner.ts'
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import { planPrivateNodeUpdate } from '#shared/assistant/planners/node-update-plan.ts'
import { buildAssistantCanvasMutationVerifiedReportV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { diffMutationObjects } from '#shared/assistant/plans/object-changes.ts'
import { HEX } from '#shared/assistant/plans/testing.ts'
import type { MutationIntent } from '#shared/assistant/plans/types.ts'
import { ASSISTANT_CHANNELS as CHANNELS } from '#shared/bridge/assistant.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { readCanvasV3GenerationInputSignatureFromSaved } from '#shared/generation/requests/from-saved.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import { showCanvas } from './shown-canvas.ts'

const CALL = { actionId: 'action', executionKey: 'key', canvasTransactionId: 'transaction' }

/**
 * Opens a canvas with a text node 'a' and an image generation node 'n', which showCanvas has
 * already written to disk once. A later null therefore cannot come from a file that was never
 * there.
 */
async function openCanvas() {
  const nodes = [testNode('text', 'a', { data: { text: 'old' } }), generationNode('n', 'image', { prompt: '山' })]
  const shown = await showCanvas({ nodes })
  const scope = { ...shown.thread, runId: 'run' }
  const readbacks = createChangeReadbacks(shown.storage, {
    readMutationPlan: (plan) => plan as never,
    readCreationPlan: (plan) => plan as never,
  })
  const { executionKey, canvasTransactionId } = CALL
  // A function, since the ledger has no receipt until something is committed: called earlier, it
  // would end in a TypeError. It takes the first receipt, so it fits a test that commits once.
  const receiptId = () => shown.session.readDraft().assistantTaskLedger!.executionReceipts![0]!.id
  // Overrides in `more` come last and win, but receiptId() is still evaluated, so a commit must
  // come first even when a test passes its own receiptId.
  const request = (more = {}) => ({
    scope,
    actionRef: 'action',
    executionKey,
    canvasTransactionId,
    receiptId: receiptId(),
    intentDigest: HEX,
    actionGrantDigest: HEX,
    ...more,
  })
  return { ...shown, event: () => shown.tab.event(), scope, request, readbacks }
}

describe('what the saved canvas proves of a cloud run', () => {
  it('is a change, once it is in the file and as it was planned', async () => {
    const page = await openCanvas()
    const { draft, projection, runtime } = page.take()!
    const update = { nodeId: 'a', expectedNode: draft.nodes[0]!, queryNodeRef: 'ref', queryNodeDigest: HEX }
    const plan = planPrivateNodeUpdate({
      updates: [{ ...update, operation: { type: 'text-append', text: '!' } }],
      source: { draft, projection, snapshot: runtime, runtimeKey: 'r', workflowScopeKey: 'k' },
    })
    if (plan.status === 'rejected') expect.fail(plan.reason)
    const intent: MutationIntent = {
      ...CALL,
      undoTransactionId: 'undo',
      intentDigest: HEX,
      binding: { sceneRevision: page.scene().sceneRevision },
      actionTypes: plan.actionTypes,
      changes: diffMutationObjects(plan.beforeDraft, plan.afterDraft),
      requiresConfirmation: false,
      safeProjection: { summary: '改好了' },
    }
    expect(commitAuthorizedPlanDraft(page.host, plan, intent)).toMatchObject({ status: 'committed' })
    const stored = { schema: 'plan', scope: page.scope, planDigest: HEX, primitiveIntent: intent }
    const read = (request = page.request(), given: object = stored) =>
      page.readbacks.readPersistedAssistantCanvasMutationPlanV2(page.event(), request, given)

    expect(read()).toBeNull()
    await page.save()
    expect(read()).toMatchObject({ changedFacts: [{ kind: 'node', id: 'a', fact: { data: { text: 'old!' } } }] })
    // The proof comes from the saved read and feeds both the report and the result. Changing the
    // transaction in the result alone, to 'other', must make the reference throw.
    const proof = mutationProof.verifyReadback(read(), intent)
    const rendererReport = buildAssistantCanvasMutationVerifiedReportV2(intent, proof)
    const { canvasTransactionId: transactionId, readbackDigest, receiptId } = proof
    const result = { status: 'verified', receiptId, readbackDigest, transactionId }
    const reported = { reference: { actionRef: 'action', executionKey: 'key' }, rendererReport, result }
    const reference = assistantProviderCanvasMutationExecutionReferenceV2(reported)
    expect(reference.mutationProof).toMatchObject({ intentDigest: HEX, undoPolicy: 'session-history-only' })
    const other = { ...reported, result: { ...result, transactionId: 'other' } }
    expect(() => assistantProviderCanvasMutationExecutionReferenceV2(other)).toThrow('not durably verified')

    expect(read(page.request({ receiptId: 'other' }))).toBeNull()
    expect(read(page.request(), { ...stored, planDigest: 'b'.repeat(64) })).toBeNull()
    // The user's own edit replaces 'old!' with 'mine'. The receipt is still in the ledger, or
    // page.request() would throw, yet the file no longer matches the plan and the read is null.
    page.session.patchNodeContent('a', { text: 'mine' })
    await page.save()
    expect(read()).toBeNull()
  })

  it('is a new node with its receipt', async () => {
    const page = await openCanvas()
    const beforeDraft = page.session.readDraft()
    commitChange(page.host.commitAuthorizedSceneDraft!, {
      ...CALL,
      actionTypes: ['v2_create_node'],
      beforeDraft,
      afterDraft: { ...beforeDraft, nodes: [...beforeDraft.nodes, testNode('text', 'made', { x: 5000 })] },
      targets: ['made'],
      createdTargets: ['made'],
      summary: '已创建',
      confirmationGranted: true,
      requiresConfirmation: false,
    })
    // Plan and request get the same nodeIdentity, so the null for 'a' cannot come from a
    // disagreement between them: 'a' is in the file, but this transaction did not create it.
    const planFor = (nodeIdentity: string) => ({
      schema: 'plan',
      scope: page.scope,
      planDigest: HEX,
      primitiveIntent: { ...CALL, nodeIdentity },
    })
    const read = (nodeIdentity: string) => {
      const request = page.request({ nodeIdentity })
      return page.readbacks.readPersistedAssistantCanvasMutationV2(page.event(), request, planFor(nodeIdentity))
    }
    expect(read('made')).toBeNull()
    await page.save()
    expect(read('made')).toMatchObject({ node: { id: 'made' }, receipt: { proposalId: 'action' } })
    expect(read('a')).toBeNull()

    const { actionId, executionKey } = CALL
    const grant = { scope: page.scope, actionId, executionKey, intentDigest: HEX, actionGrantDigest: HEX }
    const claim = { state: 'claimed', actionGrantDigest: HEX, claimId: 'claim' }
    const owner: ToolOwner = { status: 'claimed', plan: planFor('made'), grant, claim }
    const findToolOwner = vi.fn(async () => owner)
    const router = { hasSenderBinding: () => true, inspectBinding: () => ({ authorityEpoch: 1 }) as never }
    registerAssistantCanvasMutationReadbackIpcV2({ ...page, router, findToolOwner })
    const ask = (request: object) => page.tab.request(CHANNELS.readPersistedAssistantCanvasMutationV2, request)
    expect(await ask(page.request({ nodeIdentity: 'made' }))).toMatchObject({ node: { id: 'made' } })
    expect(await ask(page.request())).toBeNull()
    // The first lookup finds the claim held, the second finds it free. The same request succeeded
    // with an unchanged owner, so this null shows that the claim is looked up again before the
    // answer goes out.
    findToolOwner.mockResolvedValueOnce(owner).mockResolvedValueOnce({ ...owner, claim: { ...claim, state: 'free' } })
    expect(await ask(page.request({ nodeIdentity: 'made' }))).toBeNull()
  })

  it('is a reserved node, whatever else is saved meanwhile', async () => {
    const page = await openCanvas()
    const { workflowScopeKey } = page.scope
    // The JSON round trip gives the draft the shape it has when read from a file, without
    // undefined fields, so the signature is taken from the same kind of data as the saved canvas.
    const saved = JSON.parse(JSON.stringify(page.session.readDraft())) as CanvasDraft
    const inputSignature = readCanvasV3GenerationInputSignatureFromSaved(saved, 'n')
    const executionIdentity = { executionRequestId: 'request', generationAttemptId: 'attempt' }
    const generationPlan = { planDigest: HEX, nodeId: 'n', kind: 'image' as const, executionIdentity, request: {} }
    const primitiveIntent = { inputSignature, workflowScopeKey, generationPlan }
    const plan = { scope: page.scope, planDigest: HEX, primitiveIntent }
    const reservation = outcomeFacade.canvasV3GenerationReservationFromPlanV2(plan, 7)
    const { session } = page
    const runner = createGenerationDeliveryRunner({ bridge: session, flushCurrentDraft: () => {}, workflowScopeKey })
    expect(await runner.run({ phase: 'reserve', reservation, generationPlanDigest: HEX })).toBe('reserved')

    const storage = createAssistantCanvasGenerationStorageV2(page.storage, (given) => given as typeof plan)
    const read = () => storage.readAssistantGenerationReservationV2(page.event(), plan)
    expect(read()).toBeNull()
    await page.save()
    const first = read()
    expect(first).toMatchObject({ status: 'reserved', nodeId: 'n', executionRequestId: 'request' })
    // This edits 'a', not the reserved 'n'. The file changes and savedDigest with it, but once the
    // first digest is put back the second read equals the first.
    session.patchNodeContent('a', { text: 'mine' })
    await page.save()
    const second = read()!
    expect(second.savedDigest).not.toBe(first!.savedDigest)
    expect({ ...second, savedDigest: first!.savedDigest }).toEqual(first)
  })
})

describe('what a capture rests on', () => {
  it('outlives saves and new files beside the canvas, but no change of the canvas', async () => {
    const page = await openCanvas()
    const bindings = createAssistantCanvasQueryStorageReaderV2(page.storage)
    const read = () => bindings.read(page.event(), page.scope)
    const first = read()
    expect(first).toMatchObject({ canvas: { canvasId: 'a' }, canvasFactsDigest: expect.any(String) })
    writeFileSync(join(page.project.root, 'notes.txt'), 'mine')
    expect(holds(first, read())).toBe(true)

    // Only the view moves, but the file is written again, so the binding must hold by the digest
    // of the canvas facts rather than by an untouched file.
    page.session.setViewport({ ...page.scene().viewport, x: 40 })
    await page.save()
    const moved = read()
    expect(holds(first, moved)).toBe(true)
    // Without canvasFactsDigest the binding has nothing to carry it over a save: it fails against
    // the moved canvas and still passes against itself.
    const { canvasFactsDigest: _facts, ...older } = first!
    expect(holds(older, moved)).toBe(false)
    expect(holds(older, older)).toBe(true)
    // The order of arguments counts: the earlier capture comes first and the current state second,
    // and going from the later to the earlier is refused.
    expect(holds(moved, first)).toBe(false)

    page.session.patchNodeContent('a', { text: 'mine' })
    await page.save()
    expect(holds(first, read())).toBe(false)
    // The scope still names canvas 'a' while the page now has 'b' open, so the reader gives null
    // rather than the facts of a canvas no longer shown.
    await page.project.open('b')
    expect(read()).toBeNull()
  })

  it('counts every field but those that pass', () => {
    const canvas = { workflow: { id: 'a', updatedAt: 1 }, draft: { v2Canvas: { nodes: [], viewport: {} } } }
    const facts = digestAssistantCanvasWorkflowFactsV2
    // Four differences must not count: workflow.updatedAt goes from 1 to 2, v2Canvas.viewport
    // disappears, and draft.viewport and v2Canvas.updatedAt appear.
    const same = { workflow: { id: 'a', updatedAt: 2 }, draft: { viewport: 1, v2Canvas: { nodes: [], updatedAt: 3 } } }
    expect(facts(same)).toBe(facts(canvas))
    // Awkward values for a serializer: an emoji, a lone surrogate, empty containers, a number
    // among the nodes and a quote in a key. None of them is a skipped field, so the result must
    // equal the shared canonical digest under the same label.
    const nodes = [{ id: 'b', data: { text: '雨 😀\ud800', empty: [{}, []] } }, 0]
    const counted = { workflow: { id: 'a' }, draft: { v2Canvas: { nodes, edges: [] }, 'a"': {} } }
    expect(facts(counted)).toBe(digest('assistant-canvas-query-storage-facts-v2', counted))
    expect(facts({ ...canvas, later: 1 })).not.toBe(facts(canvas))
    // Nesting 100,000 objects deep could exhaust the stack of a recursive walk; the digest must
    // stop with its own limit error instead.
    let deep: object = {}
    for (let depth = 0; depth < 100_000; depth += 1) deep = { deep }
    expect(() => facts({ ...canvas, deep })).toThrow('ASSISTANT_CANVAS_QUERY_STORAGE_FACTS_LIMIT')
    expect(() => facts({ workflow: {} })).toThrow('ASSISTANT_CANVAS_QUERY_STORAGE_FACTS_INVALID')
  })
})
