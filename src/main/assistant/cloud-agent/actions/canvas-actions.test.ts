/*
 * Plays whole canvas actions through the product: a call comes in, a page claims and reports it,
 * and the result goes back to the service. follow watches a call and gives its pending action,
 * question and result; the tests act as page and user in between. Time is moved by hand through
 * run.time.now. The cases cover repeated steps, confirmation, refused arguments, stops before and
 * after the claim, and deadlines.
 */
import { describe, expect, it } from 'vitest'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { RUN } from '../../records/runs/testing.ts'
import { ARGUMENTS, follow, openActionRun, reportOf, tell } from './testing.ts'

it('takes a new node from the call to the answer, and lets one page make it once', async () => {
  const run = await openActionRun()
  const { callCreate, clock, events, product, readTool, runtimeStore } = run
  const identity = await callCreate()
  const { action, result, seen } = follow(run, identity)
  const reference = await action()
  const claimed = (await product.claim(reference)) as ClaimedEnvelope
  expect(claimed).toMatchObject({ status: 'dispatch', reference: { capabilityId: 'canvas-create-node-v1' } })
  // The second claim returns the same content under another status. That is what keeps the page
  // from making the node twice: it may look at what was done, but not begin again.
  expect(await product.claim(reference)).toEqual({ ...claimed, status: 'reconcile-only' })
  expect(await product.recover(reference)).toMatchObject({ status: 'reconcile-only' })

  const report = reportOf(claimed)
  const reported = { status: 'reported', result: { status: 'verified', mutationCount: 1 } }
  // Sent twice because a page may not know whether its first report arrived; the same report is
  // accepted again, while a different one for the same claim is a conflict.
  for (const _each of [1, 2]) expect(await product.report(reference, report)).toMatchObject(reported)
  await expect(product.report(reference, reportOf(claimed, 'failed'))).rejects.toThrow('IDENTITY_CONFLICT')
  const answer = await result
  expect(answer).toMatchObject({ protocol: 'assistant-provider-canvas-result-reference-v2' })
  // Events are counted before the call is followed again, so the comparison shows that a second
  // reading gives the same answer and writes nothing.
  const written = await events()
  expect(await follow(run, identity).result).toEqual(answer)
  expect(await events()).toEqual(written)
  expect(seen).toHaveLength(1)
  // One entry in spite of two claims and two reports.
  expect((await runtimeStore.runStore.getRun({ scope: RUN }))!.executionTruthRefs).toMatchObject([
    { owner: 'canvas-action', state: 'verified', receiptId: 'receipt-1' },
  ])

  const receipt = () =>
    runtimeStore.providerProcessRuns.recordToolReceiptV2({ ...answer.identity, now: clock() }, { runtimeStore })
  // Recording is repeatable: the first time moves the record on, and the second finds it done and
  // says so.
  expect(await receipt()).toMatchObject({ disposition: 'transitioned', result: { status: 'succeeded' } })
  expect(await receipt()).toMatchObject({ disposition: 'replay' })
  expect(JSON.parse((await tell(run, answer)).resultText)).toMatchObject({ nodeKind: 'image', draftOnly: true })
  // Execution and submission are separate states; the second changes to submitted after the result
  // has been told.
  expect(await readTool()).toMatchObject({ executionState: 'succeeded', submissionState: 'submitted' })
})

describe('in a run that asks for each step', () => {
  it.each(['approve', 'reject'] as const)('the user may %s', async (decision) => {
    const run = await openActionRun('ask-each-step')
    const { events, product } = run
    const { action, question, result } = follow(run, await run.callCreate())
    const { confirmationId, intentDigest, scope, summary, summaryDigest } = await question()
    // The question tells the user that a draft image node is made and that no generation is run.
    expect(summary).toBe('创建图片节点（草稿，不运行生成）')
    const answer = { scope, confirmationId, intentDigest, summaryDigest }
    // The decision must carry the digest of the summary that was shown, so a user cannot approve a
    // text other than the one read.
    await expect(product.decideConfirmation({ ...answer, summaryDigest: 'x', decision })).rejects.toThrow('changed')
    const decided = { status: decision === 'approve' ? 'approved' : 'rejected' }
    // The same decision may be sent again and gives the same status, but the opposite one cannot
    // replace it.
    for (const _each of [1, 2]) expect(await product.decideConfirmation({ ...answer, decision })).toMatchObject(decided)
    const other = decision === 'approve' ? 'reject' : 'approve'
    await expect(product.decideConfirmation({ ...answer, decision: other })).rejects.toThrow('cannot be replaced')
    const kinds = (await events()).map(({ kind }) => kind).filter((kind) => kind.startsWith('confirmation'))
    // Two equal decisions and two refused ones leave a single decision event.
    expect(kinds).toEqual(['confirmation-required', `confirmation-${decided.status}`])
    if (decision === 'approve') {
      expect(await product.claim(await action())).toMatchObject({ status: 'dispatch' })
      // Stopped after the claim, so the page may already have acted; the result asks for recovery
      // and does not claim that nothing happened.
      await run.stop()
      await expect(result).rejects.toMatchObject({ toolExecutionRecoveryRequired: true })
    } else {
      // A rejection is a regular outcome for the model: the result resolves with a reference and
      // does not throw.
      expect(await result).toMatchObject({ protocol: 'assistant-provider-canvas-preclaim-result-reference-v2' })
    }
  })

  it('nobody may answer after five minutes, and nobody is asked again', async () => {
    const run = await openActionRun('ask-each-step')
    const { question, result } = follow(run, await run.callCreate())
    const { confirmationId, intentDigest, scope, summaryDigest } = await question()
    // Five minutes in milliseconds. The limit itself is already too late.
    run.time.now += 300_000
    const late = run.product.decideConfirmation({
      scope,
      confirmationId,
      intentDigest,
      summaryDigest,
      decision: 'approve',
    })
    await expect(late).rejects.toThrow('confirmation expired')
    // The waiting call ends with the same reason as the late decision, so it does not hang on a
    // question nobody can answer.
    await expect(result).rejects.toThrow('confirmation expired')
  })
})

it('a call with wrong arguments ends without a change, and one that cannot be judged fails as it did', async () => {
  const run = await openActionRun()
  // These arguments have no snapshotDigest, and the answer below names that gap and not the
  // unknown kind.
  const refused = await run.callCreate({ kind: 'cube' })
  const reference = await follow(run, refused).result
  // As after a restart before the receipt.
  expect(await follow(run, refused).result).toEqual(reference)
  // The refusal has to be told before the next call is made; the last test shows what happens to a
  // second call otherwise.
  const { resultText } = await tell(run, reference)
  expect(resultText).toMatch(/^\{"argumentIssue":\{"expected":true,"path":\["snapshotDigest"\],"rule":"required"/)
  // Well formed as a digest but of another snapshot. Here the call rejects, where wrong arguments
  // ended in a result for the model.
  const stale = { ...ARGUMENTS, snapshotDigest: 'f'.repeat(64) }
  const identity = await run.call('tessary_canvas_create_node', stale, 'call-2')
  await expect(follow(run, identity).result).rejects.toThrow('the canvas changed')
})

describe('a stop', () => {
  it('before the claim leaves nothing to claim', async () => {
    const run = await openActionRun()
    const { action, result } = follow(run, await run.callCreate())
    const reference = await action()
    await run.stop()
    // The reference was valid when the page got it; the claim is answered with a status and not
    // with an error.
    expect(await run.product.claim(reference)).toEqual({ status: 'blocked', reference })
    await expect(result).rejects.toThrow('before the page began')
  })

  it('after the claim leaves the page to look at what was done', async () => {
    const run = await openActionRun()
    const { action, result } = follow(run, await run.callCreate())
    const reference = await action()
    const claimed = (await run.product.claim(reference)) as ClaimedEnvelope
    // While the run goes on, a claimed action is no recovery yet; it becomes one with the stop.
    expect(await run.product.readRecoveries(RUN)).toEqual([])
    await run.stop()
    await expect(result).rejects.toThrow('PRODUCT_V2_RECOVERY_REQUIRED')
    expect(await run.product.readRecoveries(RUN)).toMatchObject([{ reference, availability: 'ready-to-reconcile' }])
    // A report is still accepted after the run has stopped, and it clears the recovery from the
    // list.
    expect(await run.product.report(reference, reportOf(claimed))).toMatchObject({ status: 'reported' })
    expect(await run.product.readRecoveries(RUN)).toEqual([])
  })
})

it('an action that no page claims in time is given up', async () => {
  const run = await openActionRun()
  const { action, result } = follow(run, await run.callCreate())
  const reference = await action()
  // Two limits follow each other: after 30 seconds the claim is refused, and after 60 in total the
  // waiting result is given up.
  run.time.now += 30_000
  await expect(run.product.claim(reference)).rejects.toThrow('outside its time')
  run.time.now += 30_000
  await expect(result).rejects.toThrow('did not report in time')
})

it('nothing is planned on a call whose result the service has not taken', async () => {
  const run = await openActionRun()
  // The first result is awaited but deliberately not told to the service.
  await follow(run, await run.callCreate({ kind: 'cube' })).result
  const { result } = follow(run, await run.call('tessary_canvas_create_node', ARGUMENTS, 'call-2'))
  await expect(result).rejects.toMatchObject({ toolExecutionRecoveryRequired: true })
  // Owner state 'none' shows that the second call failed before anything was prepared for it.
  expect(await run.readTool('call-2')).toMatchObject({ executionState: 'executing', owner: { state: 'none' } })
})
