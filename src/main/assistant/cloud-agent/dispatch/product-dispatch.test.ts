/*
 * Checks that the product dispatch finds the right owner for a call, an action or a confirmation,
 * and refuses when there is none. Each test opens a run whose stores know certain record families,
 * has a call accepted, and then addresses the dispatch with the identity or reference that came
 * out of it. The later tests put the dispatch in the place of the product that follow works with,
 * so a whole action runs through it.
 */
import { describe, expect, it } from 'vitest'
import { CONFIRMATION_V2_SCHEMA } from '#shared/assistant/undo/canvas-action-references.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { type ActionRun, FAMILIES, follow, openActionRun, reportOf, startIn } from '../actions/testing.ts'
import { canvasOwnerFamily } from '../records/owners/owner-family.ts'
import { queryFamily } from '../records/queries/query-family.ts'
import { retainedFamily } from '../records/retained/store.ts'
import { openToolRun } from '../records/testing.ts'
import { createAssistantProviderProductDispatchV2, type ProductDispatchOptions } from './product-dispatch.ts'

/**
 * Anchored at both ends, so a refusal with any other text in its message does not pass for this
 * one.
 */
const UNAVAILABLE = /^ASSISTANT_PROVIDER_DISPATCH_V2_UNAVAILABLE$/
/**
 * The request carries no tool name of its own; the dispatch has to find it from the accepted call.
 */
const requestOf = (identity: AcceptedToolIdentity) => ({ protocol: 'assistant-provider-tool-request-v2', ...identity })

/**
 * The given members are spread last and so replace those of the run, which lets a test swap in
 * another store.
 */
function dispatchOf({ clock, options, runtimeStore }: ActionRun, members: Partial<ProductDispatchOptions> = {}) {
  const { verifiedReferences } = options
  return createAssistantProviderProductDispatchV2({ runtimeStore, verifiedReferences, clock, ...members }, FAMILIES)
}

describe('each call of a tool', () => {
  it('goes to the owner of what was accepted', async () => {
    const { clock, runtimeStore, call } = await openToolRun(
      [retainedFamily, canvasOwnerFamily],
      startIn('low-risk-auto'),
    )
    const verifiedReferences = { note: () => {} }
    // No capture owner is given, so there is no reading product and creating is the only action
    // that can be offered. The query and the update below are therefore refused although both
    // calls were accepted.
    const dispatch = createAssistantProviderProductDispatchV2({ runtimeStore, clock, verifiedReferences }, FAMILIES)
    const context = requestOf(await call('tessary_canvas_read_context', {}))
    expect(await dispatch.canResumeExecuting(context)).toBe(true)
    expect(await dispatch.execute(context)).toMatchObject({
      protocol: 'assistant-provider-retained-result-reference-v2',
    })
    const query = requestOf(await call('tessary_canvas_query_nodes', {}, 'call-2'))
    await expect(dispatch.execute(query)).rejects.toThrow(UNAVAILABLE)
    const update = requestOf(await call('tessary_canvas_update_node', {}, 'call-3'))
    await expect(dispatch.execute(update)).rejects.toThrow(UNAVAILABLE)
    // The same look-up that makes execute throw is answered with false here, for a tool without an
    // owner and for a call id that was not accepted.
    expect(await dispatch.canResumeExecuting(update)).toBe(false)
    expect(await dispatch.canResumeExecuting({ ...update, toolCallId: 'call-9' })).toBe(false)
  })

  it('that reads the canvas needs somebody who can read it', async () => {
    const families = [retainedFamily, queryFamily, canvasOwnerFamily]
    const { clock, runtimeStore, call, readTool, store } = await openToolRun(families, startIn('low-risk-auto'))
    // The capture owner has to be there for reading to be offered at all, but this query ends
    // before it is asked. Any call to it would throw.
    const unused = () => expect.unreachable('nothing is captured')
    const queryCaptureOwner = {
      capture: unused,
      readCapture: unused,
      validateCurrent: unused,
      validateCaptureCurrent: unused,
    }
    const options = { runtimeStore, clock, verifiedReferences: { note: () => {} }, queryCaptureOwner }
    const dispatch = createAssistantProviderProductDispatchV2(options, FAMILIES)
    const answer = await dispatch.execute(requestOf(await call('tessary_canvas_query_nodes', {})))
    // Without its protocol the reference serves as the receipt: the store takes it with nothing
    // added but the time, and the call then reads as failed and ready to submit.
    const { protocol, ...reference } = answer as UnknownRecord
    expect(protocol).toBe('assistant-provider-canvas-query-failure-reference-v2')
    await store.recordToolQueryFailureReceiptV2!({ ...reference, now: clock() }, { runtimeStore })
    expect(await readTool()).toMatchObject({ executionState: 'failed', submissionState: 'ready' })
  })

  it('that makes a node is led through the page by its action', async () => {
    const run = await openActionRun()
    const dispatch = dispatchOf(run)
    // The result is awaited only after the claim and the report have gone through the dispatch.
    const { action, result } = follow({ ...run, product: dispatch as never }, await run.callCreate())
    const reference = await action()
    const claimed = await dispatch.claim(reference)
    expect(await dispatch.readRecoveries(RUN)).toEqual([])
    await dispatch.report(reference, reportOf(claimed as never))
    expect(await result).toMatchObject({ identity: { actionId: reference.actionRef } })
    expect(await dispatch.recover(reference)).toMatchObject({ status: 'reported' })
    const unknown = { ...reference, actionRef: 'other' }
    await expect(dispatch.claim(unknown)).rejects.toThrow(UNAVAILABLE)
  })

  it('that waits for its user goes on by the question that was asked, if there is just one', async () => {
    const run = await openActionRun('ask-each-step')
    const { question, result } = follow({ ...run, product: dispatchOf(run) as never }, await run.callCreate())
    const { confirmationId, intentDigest, scope, summaryDigest } = await question()
    const decision = { scope, confirmationId, intentDigest, summaryDigest, decision: 'reject' } as const
    const { runStore } = run.runtimeStore
    // Stands in for a store that holds the question twice: each confirmation event of a page is
    // repeated at its end, so one question is found as two and the dispatch cannot tell which one
    // is meant.
    const twice: typeof runStore.readEvents = async (input) => {
      const page = await runStore.readEvents(input)
      const asked = page.items.filter(({ actionIntent }) => actionIntent?.schema === CONFIRMATION_V2_SCHEMA)
      return { ...page, items: [...page.items, ...asked] }
    }
    const runtimeStore = { ...run.runtimeStore, runStore: { ...runStore, readEvents: twice } }
    await expect(dispatchOf(run, { runtimeStore }).decideConfirmation(decision)).rejects.toThrow(UNAVAILABLE)
    const missing = { ...decision, confirmationId: 'other' }
    await expect(dispatchOf(run).decideConfirmation(missing)).rejects.toThrow(UNAVAILABLE)
    // Both refusals above came before an action owner was reached, so the question is still open
    // and the same decision goes through.
    await dispatchOf(run).decideConfirmation(decision)
    expect(await result).toMatchObject({ protocol: 'assistant-provider-canvas-preclaim-result-reference-v2' })
  })
})
