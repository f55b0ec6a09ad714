/*
 * Takes one focus call from the query to the receipt the model is told, and checks that no change
 * of content is recorded. The call runs in the background: it offers an action through onPrepared,
 * and the test claims and reports that action before it waits for the result. Unlike changes, this
 * needs no save, no readback and no capture owner for the product.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { CanvasActionStore } from '#main/assistant/cloud-agent/actions/action-stores.ts'
import { createAssistantProviderCanvasProductV2 } from '#main/assistant/cloud-agent/actions/product.ts'
import type { FocusIntent } from '#main/assistant/cloud-agent/plans/focus-plan.ts'
import { canvasOwnerFamily } from '#main/assistant/cloud-agent/records/owners/owner-family.ts'
import { preclaimFamily } from '#main/assistant/cloud-agent/records/preclaims/store.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import type { ProviderCanvasActionReference } from '#shared/assistant/undo/canvas-action-references.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { defer } from '#shared/kit/waiting.ts'
import { openReader } from './cloud-reader.ts'

beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

it('a cloud run leads the view to what its query has shown, and changes nothing', async () => {
  const reader = await openReader({ nodes: [testNode('text', 'a'), testNode('image', 'b', { x: 900 })] }, [
    preclaimFamily,
    canvasOwnerFamily,
  ])
  const { ask, call, clock, requestOf } = reader
  const { shown } = await ask('tessary_canvas_query_nodes', { limit: 32, order: 'canvas-order' })
  const runtimeStore = reader.runtimeStore as unknown as CanvasActionStore
  const { providerProcessRuns: records, runStore } = runtimeStore
  const toolName = 'tessary_canvas_focus_nodes'
  const product = createAssistantProviderCanvasProductV2({
    runtimeStore,
    verifiedReferences: { note: () => {} },
    clock,
    toolName,
  })
  // The second node in canvas order is 'b', which the claimed intent must name again as its
  // target.
  const given = { nodeRefs: [shown.descriptors[1]!.nodeRef], snapshotDigest: shown.snapshotDigest }
  const identity = await call(toolName, given, 'call-9')
  // execute does not settle until the action has been reported, so the reference has to come out
  // earlier, through this promise.
  const prepared = defer<ProviderCanvasActionReference>()
  const result = product.execute(requestOf(identity), {
    onPrepared: (reference) => prepared.resolve(reference as never),
  })
  // If the call fails before it has prepared anything, the wait below fails with the same error
  // instead of hanging.
  result.catch(prepared.reject)
  const { actionGrantDigest, actionRef, executionKey, intentDigest, scope, summary } = await prepared.promise
  expect(summary).toBe('聚焦画布节点（只移动镜头）')
  const action = { scope, actionRef, executionKey, intentDigest, actionGrantDigest }
  const { claimId, intent, schema } = (await product.claim(action)) as ClaimedEnvelope & {
    readonly intent: FocusIntent
  }
  expect(schema).toBe('assistant-provider-canvas-focus-claimed-v2')
  expect(intent.targets).toMatchObject([{ nodeId: 'b' }])
  // The digest is that of the claimed intent, and a mutation count of 0 goes with a view that has
  // merely started to move.
  const report = {
    protocol: 'assistant-provider-canvas-focus-report-v2',
    tool: toolName,
    status: 'verified',
    executionKey,
    intentDigest: intent.intentDigest,
    mutationCount: 0,
    presentation: 'started',
  }
  const protocol = 'assistant-provider-canvas-tool-report-v2'
  await product.report(action, { protocol, actionGrantDigest, claimId, report })
  const { identity: owner } = await result
  const input = { ...owner, now: clock() }
  const { result: told } = await records.recordToolReceiptV2(input, { runtimeStore })
  expect(JSON.parse(told.resultText)).toMatchObject({ status: 'succeeded', action: 'focus', contentChanged: false })
  // A finished focus leaves no execution reference on the run, as nothing was carried out on the
  // content.
  expect((await runStore.getRun({ scope }))!.executionTruthRefs).toEqual([])
})
