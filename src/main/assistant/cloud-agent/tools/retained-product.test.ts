/*
 * Runs the retained tools against a tool run opened by the shared test helpers, from the request
 * to the settled call. The cases cover repeated execution, refused requests, the lookup of a
 * tool's name and the check before a later call. Within a case the order matters, since each step
 * changes the stores that the next expectation reads.
 */
import { expect, it } from 'vitest'
import { RUN, THREAD } from '../../records/runs/testing.ts'
import { retainedFamily } from '../records/retained/store.ts'
import { openToolRun, TOOL_START, type ToolRun } from '../records/testing.ts'
import { REQUEST, START } from '../store/testing.ts'
import type { ProviderProcessToolRecord } from '../types.ts'
import { readAssistantProviderAcceptedDispatchV2 as readName } from './accepted-tool-name.ts'
import { createAssistantProviderRetainedContinuationV2 } from './retained-continuation.ts'
import { createAssistantProviderRetainedToolsProductV2, type RetainedProductStore } from './retained-product.ts'

const PROMPT = 'tessary_present_prompt'
const CARD = { kind: 'prompt', content: '一片海' }
const protocol = 'assistant-provider-tool-request-v2'

/**
 * Only the clock and the stores come from the run, so a case can swap a store and see the product
 * refuse it.
 */
const productOf = ({ clock, runtimeStore }: ToolRun) =>
  createAssistantProviderRetainedToolsProductV2({ runtimeStore, clock })

it('a call is carried out once, however often it is asked for', async () => {
  const run = await openToolRun([retainedFamily])
  const product = productOf(run)
  const request = { protocol, ...(await run.call(PROMPT, CARD)) }
  // Nothing is sealed yet, so this takes the path that prepares the call.
  expect(await product.canResumeExecuting(request)).toBe(true)
  // The aborted attempt must not use up the call: the same request succeeds right after it.
  const aborted = { signal: AbortSignal.abort() }
  await expect(product.execute(request, aborted)).rejects.toThrow(/^ASSISTANT_PROVIDER_RETAINED_PRODUCT_V2_CANCELLED$/)
  const reference = await product.execute(request)
  expect(reference).toMatchObject({ protocol: 'assistant-provider-retained-result-reference-v2', toolCallId: 'call-1' })
  expect(await product.execute(request)).toEqual(reference)
  // The outcome is sealed now, so the answer comes without a new preparation.
  expect(await product.canResumeExecuting(request)).toBe(true)
  const { threadStore, runStore } = run.runtimeStore
  // The limit of 9 lies above the expected 2, so a surplus message would show in the count.
  expect((await threadStore.readMessages({ scope: THREAD, limit: 9 })).items).toHaveLength(2)
  // The stop alone turns the answer to false, although the outcome stays sealed.
  const stop = { stopId: 's', goalRevision: 1, reason: 'user-stop', requestedAt: 2000 } as const
  await runStore.requestStop({ scope: RUN, stop })
  expect(await product.canResumeExecuting(request)).toBe(false)
})

it('other calls are refused', async () => {
  const run = await openToolRun([retainedFamily])
  const product = productOf(run)
  // The run accepted this call, but its tool is not among the retained ones. execute says so,
  // while canResumeExecuting turns the same error into false.
  const request = { protocol, ...(await run.call('tessary_canvas_query_nodes', {})) }
  await expect(product.execute(request)).rejects.toThrow('_V2_WRONG_TOOL')
  expect(await product.canResumeExecuting(request)).toBe(false)
  const older = { ...request, protocol: 'assistant-provider-tool-request-v1' }
  await expect(product.execute(older)).rejects.toThrow('_V2_INVALID')
  // A caller cannot name the tool: the additional member makes the request inexact, which is
  // refused before any store is read.
  await expect(product.execute({ ...request, name: PROMPT })).rejects.toThrow('ASSISTANT_RUNTIME_SCOPE_INVALID')
  // The operations are checked at creation, so this throws at once and not as a rejected promise.
  expect(() => productOf({ ...run, runtimeStore: { ...run.runtimeStore, threadStore: {} } } as never)).toThrow(
    '_V2_UNAVAILABLE',
  )
})

it('the tool of a call is what its run accepted, also after the end of the run', async () => {
  const run = await openToolRun([retainedFamily])
  const identity = await run.call(PROMPT, CARD)
  // The lookup does not ask whether the run has ended, so the name can still be read afterwards.
  await run.store.recordTerminal({ ...REQUEST, reasonCode: 'LOST', now: run.clock() })
  expect(await readName(run.runtimeStore, identity)).toBe(PROMPT)
  const other = { ...identity, providerRunId: 'cloud-2' }
  await expect(readName(run.runtimeStore, other)).rejects.toThrow(
    /^ASSISTANT_PROVIDER_TOOL_DISPATCH_V2_SCOPE_MISMATCH$/,
  )
  // The run matches but holds no such call, hence INVALID and not SCOPE_MISMATCH.
  const unknown = { ...identity, toolCallId: 'call-2' }
  await expect(readName(run.runtimeStore, unknown)).rejects.toThrow(/^ASSISTANT_PROVIDER_TOOL_DISPATCH_V2_INVALID$/)
  const first = await openToolRun([], START)
  await expect(readName(first.runtimeStore, await first.call(PROMPT, CARD))).rejects.toThrow('_V2_INVALID')
})

it('a later call goes on only after one that is settled in every way', async () => {
  const run = await openToolRun([retainedFamily])
  const { clock, providerEvents, readTool, runtimeStore, send, store } = run
  const { toolCallId, ...input } = await run.call('tessary_thread_suggest_title', { title: '海' })
  // The protocol is taken off because the remaining members are passed on to the store as the
  // reference.
  const { protocol: _protocol, ...reference } = await productOf(run).execute({ protocol, ...input, toolCallId })
  const fail = (reason: string): never => {
    throw new Error(reason)
  }
  const process = runtimeStore.providerProcessRuns as unknown as RetainedProductStore['providerProcessRuns'] &
    Parameters<typeof createAssistantProviderRetainedContinuationV2>[0]['process']
  // Overrides single members of the stored tool record, so each refusal below can be caused by one
  // difference.
  const verify = async (members: Partial<ProviderProcessToolRecord> = {}, items = runtimeStore.runStore) =>
    createAssistantProviderRetainedContinuationV2({ process, items, fail }).verify({
      input,
      tool: { ...(await readTool()), ...members },
      start: TOOL_START,
    })
  await store.recordToolRetainedReceiptV2!({ ...reference, now: clock() }, { runtimeStore })
  // Leaves the call at 'submitting', which the first check refuses.
  await store.recordToolSubmitting({ ...REQUEST, providerRunId: 'cloud-1', toolCallId, now: clock() })
  await expect(verify()).rejects.toThrow('is not settled')
  // Pretending that it was submitted passes the first check and gets as far as the missing
  // acknowledgement.
  await expect(verify({ submissionState: 'submitted' })).rejects.toThrow('is not acknowledged')
  // The service may also answer with a rejection of the result. Its event gives the sequence the
  // acknowledgement needs, and the call counts as settled after that.
  const sequence = await send({
    phase: 'result_rejected',
    round: 1,
    toolCallId,
    code: 'TOOL_RESULT_INVALID',
    message: '工具结果无效。',
  })
  await store.recordToolRetainedAcknowledgementV2!({ ...reference, sequence, now: clock() }, { providerEvents })
  expect(await verify()).toBe(true)
  // From here on the stores are complete, so each change reaches its own check: the receipt, then
  // the binding to the call, then the item in the run.
  await expect(verify({ receiptId: 'other' })).rejects.toThrow('differs from its receipt')
  await expect(verify({ requestSequence: 9 })).rejects.toThrow('belongs to another call')
  const items = { ...runtimeStore.runStore, readItems: async () => ({ items: [] }) }
  await expect(verify({}, items)).rejects.toThrow('missing from its run')
})
