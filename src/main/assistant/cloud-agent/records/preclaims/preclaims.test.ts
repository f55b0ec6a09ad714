/*
 * Runs calls with wrong or refused arguments through the store and checks what is kept, what is
 * turned down and what the model is told. openRefused supplies a real call with the evidence of
 * its owner, and most cases alter one part of that evidence or one step of the order. The delivery
 * steps build on each other: outcome, receipt, accepted result, submission, acknowledgement. The
 * last test reads a recorded journal, so it guards the stored format as well.
 */
import { describe, expect, it } from 'vitest'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import { createAssistantProviderCanvasActionMainOwnerV2 } from '../../actions/main-owner.ts'
import { FAMILIES, follow, openActionRun, tell } from '../../actions/testing.ts'
import { openRecorded, REQUEST } from '../../store/testing.ts'
import { canvasOwnerFamily } from '../owners/owner-family.ts'
import type { PreclaimEvidence } from './evidence.ts'
import { type PreclaimStore, preclaimFamily } from './store.ts'

const CREATE = 'tessary_canvas_create_node'
const UPDATE = 'tessary_canvas_update_node'

/** A call with wrong arguments, and what its owner says of it. */
async function openRefused(toolName = CREATE) {
  const run = await openActionRun()
  const { clock, options, runtimeStore } = run
  // The mutation family is replaced by stubs, as these calls end before a plan is needed.
  const families = { ...FAMILIES, mutation: { createPlans: () => null as never, assertSaved: async () => {} } }
  const owner = createAssistantProviderCanvasActionMainOwnerV2({ ...options, toolName }, families)
  const identity = await run.call(toolName, { kind: 'cube' })
  const evidence = (await owner.readPreclaimOutcome(identity))!
  const { providerProcessRuns: records } = runtimeStore
  // The owner returns whatever evidence a test hands in, so altered evidence takes the same way as
  // the real one. Extra hooks are spread last and can add to or replace the usual ones.
  const record = (given: unknown = evidence, hooks: object = {}) => {
    const preclaimOwner = { readOutcome: async () => given }
    return records.recordToolPreclaimOutcomeV2({ ...identity, now: clock() }, { preclaimOwner, runtimeStore, ...hooks })
  }
  return { ...run, records, identity, evidence, record }
}

describe('a call that ended before its page could claim it', () => {
  it('is kept once, whoever records it, and told with the verdict of the service', async () => {
    const run = await openRefused()
    const { clock, identity, providerEvents, readTool, record, records, runtimeStore } = run
    const first = await record()
    // The repeat brings no hooks and another time, yet gets the first outcome back: a kept outcome
    // is read and not proved again.
    expect(await records.recordToolPreclaimOutcomeV2({ ...identity, now: 0 })).toEqual({
      ...first,
      disposition: 'replay',
    })
    const { outcomeDigest } = first.outcome
    const reference = { ...identity, outcomeDigest }
    const preclaim = { outcomeDigest, status: 'failed', reasonCode: 'INVALID_ARGUMENTS', mutationCount: 0 }
    expect(await readTool()).toMatchObject({ executionState: 'failed', submissionState: 'not-ready', preclaim })

    const acknowledge = (sequence: number) =>
      records.recordToolPreclaimAcknowledgementV2({ ...reference, sequence, now: clock() }, { providerEvents })
    // There is no receipt yet, so there is nothing to acknowledge, and reading the receipt fails
    // for the same reason.
    await expect(acknowledge(2)).rejects.toThrow('IDENTITY_CONFLICT')
    await expect(records.readToolPreclaimReceiptV2(reference)).rejects.toThrow('IDENTITY_CONFLICT')
    await records.recordToolPreclaimReceiptV2({ ...reference, now: clock() }, { runtimeStore })
    const sequence = await run.send({ phase: 'result_accepted', round: 1, toolCallId: 'call-1' })
    // The service has accepted the result, but the run has no record of submitting it. Both are
    // needed.
    await expect(acknowledge(sequence)).rejects.toThrow('never submitted')
    const { scope, requestId, providerRunId, toolCallId } = identity
    await run.store.recordToolSubmitting({ scope, requestId, providerRunId, toolCallId, now: clock() })
    // A sequence that is too early and one that the run has not reached fail in different ways.
    await expect(acknowledge(1)).rejects.toThrow('INVALID')
    await expect(acknowledge(sequence + 1)).rejects.toThrow('not durable')
    // The same acknowledgement is sent twice: the first moves the state on, the second is answered
    // as a replay.
    for (const disposition of ['transitioned', 'replay']) {
      expect(await acknowledge(sequence)).toMatchObject({ disposition })
    }
    // The receipt id can be worked out from the outcome digest alone, in the same way as resultFor
    // does it.
    expect(await readTool()).toMatchObject({
      submissionState: 'submitted',
      receiptId: `tool-preclaim-${outcomeDigest.slice(0, 40)}`,
    })
  })

  it('is kept only for what its owner can prove', async () => {
    const { evidence, record, readTool } = await openRefused()
    // Alters a single path and leaves the rest of the evidence true, so a failure can be put down
    // to that one field.
    const refused = (path: string, value: unknown) => record(changed(evidence, path, value))
    await expect(record(null)).rejects.toThrow('INVALID')
    // A hook with an unknown name is an error and is not ignored.
    await expect(record(evidence, { other: {} })).rejects.toThrow('hooks')
    // Some rows break the form and others only disagree with the run, so either error counts. The
    // last row claims a refusal while the confirmation is null.
    for (const [path, value] of [
      ['identity.toolCallId', 'call-2'],
      ['requestSequence', 1000],
      ['argumentsDigest', 'a'.repeat(64)],
      ['startDescriptorDigest', 'a'.repeat(64)],
      ['readyEventDigest', 'a'.repeat(64)],
      ['argumentIssue.path', ['kind']],
      ['toolName', UPDATE],
      ['toolName', 'tessary_canvas_run_generation'],
      ['reasonCode', 'CONFIRMATION_REJECTED'],
    ] as const) {
      await expect(refused(path, value)).rejects.toThrow(/IDENTITY_CONFLICT|INVALID/)
    }
    // The failed attempts have left the call running, and the true evidence is still accepted
    // after them.
    expect(await readTool()).toMatchObject({ executionState: 'executing' })
    await record()
  })

  it('is never kept after a stop', async () => {
    const run = await openRefused(UPDATE)
    // The evidence is as good as before; the stop alone makes recording it fail.
    await run.stop()
    await expect(run.record()).rejects.toThrow('mutation preclaim follows stop')
  })

  it('of a tool that changes nodes needs the bytes that were accepted', async () => {
    const { evidence, record } = await openRefused(UPDATE)
    // The round trip through JSON gives a plain copy that can be taken apart.
    const given = JSON.parse(JSON.stringify(evidence)) as UnknownRecord & PreclaimEvidence
    // The issue has to go as well, because it would demand the source by itself. What is left
    // fails by the rule for mutation tools.
    const { acceptedSource: _source, argumentIssue: _issue, ...bare } = given
    await expect(record(bare)).rejects.toThrow('INVALID')
    // The text changes but the digests in the evidence do not, so the event no longer matches what
    // the run accepted.
    const bytes = changed(given, 'acceptedSource.readyEvent.payload.arguments', '{"kind":"cubes"}')
    await expect(record(bytes)).rejects.toThrow('IDENTITY_CONFLICT')
    expect(await record()).toMatchObject({ disposition: 'transitioned' })
  })
})

it('a refusal counts only where the user had to be asked', async () => {
  // This mode makes the run ask before the action, which is what produces a confirmation that can
  // be rejected.
  const run = await openActionRun('ask-each-step')
  const { product } = run
  const { question, result } = follow(run, await run.callCreate())
  const { confirmationId, intentDigest, scope, summaryDigest } = await question()
  await product.decideConfirmation({ scope, confirmationId, intentDigest, summaryDigest, decision: 'reject' })
  const refused = await result
  const { evidence } = await run.runtimeStore.providerProcessRuns.readToolPreclaimOutcomeV2({
    ...refused.identity,
    outcomeDigest: 'outcomeDigest' in refused ? refused.outcomeDigest : '',
  })
  expect(JSON.parse((await tell(run, refused)).resultText)).toMatchObject({ status: 'rejected' })

  // This run is opened without that mode. It is offered the real refusal from the first run, which
  // must not end a call that nobody was asked about.
  const automatic = await openActionRun()
  const identity = await automatic.callCreate()
  const preclaimOwner = { readOutcome: async () => evidence }
  const { clock, runtimeStore } = automatic
  const record = runtimeStore.providerProcessRuns.recordToolPreclaimOutcomeV2(
    { ...identity, now: clock() },
    { preclaimOwner, runtimeStore },
  )
  await expect(record).rejects.toThrow('does not admit')
})

it('still reads the journals of refused calls', async () => {
  const store = openRecorded('preclaims', { families: [preclaimFamily, canvasOwnerFamily] })
  // Folding the recorded journal must end with one failed call and one rejected call, in this
  // order.
  const answer = await store.read(REQUEST)
  const tools = answer.status === 'ok' ? answer.state.tools : []
  expect(tools).toMatchObject([
    { executionState: 'failed', submissionState: 'submitted', preclaim: { reasonCode: 'INVALID_ARGUMENTS' } },
    { executionState: 'rejected', submissionState: 'ready', preclaim: { reasonCode: 'CONFIRMATION_REJECTED' } },
  ])
  const { readToolPreclaimReceiptV2 } = store as unknown as PreclaimStore
  const { identity } = answer.status === 'ok' ? answer.state : expect.unreachable(answer.status)
  const { modelCallRef, requestId, scope } = identity
  const call = { scope, requestId, providerRunId: 'cloud-1', modelCallRef: modelCallRef! }
  // The digest from the receipt must equal the one in the folded state for both calls, so a change
  // in the wording of results would show up here.
  for (const { preclaim, resultDigest, toolCallId } of tools) {
    const outcomeDigest = preclaim!.outcomeDigest as string
    const { result } = await readToolPreclaimReceiptV2({ ...call, toolCallId, outcomeDigest })
    expect(result.resultDigest).toBe(resultDigest)
  }
})
