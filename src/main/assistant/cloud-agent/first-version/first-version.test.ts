/*
 * Drives the owner and the tools through whole calls on a run opened by openFirstRun, with strings
 * such as 'page-1' in the part of the pages. Calling launch again on the same opened run plays a
 * restart: stored events stay, while what the earlier launch held in memory is gone. The tests
 * follow an action from its preparation through claim and report to the answer of the tool, then
 * cover refused requests, resuming and a failing store.
 */
import { describe, expect, it } from 'vitest'
import type { ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { RUN } from '../../records/runs/testing.ts'
import { openFirstRun, reportOf } from './testing.ts'

const executionOf = (answer: object): unknown => asRecord(answer).execution

describe('a change', () => {
  it('is made by one page, and told with the words of the main process', async () => {
    const { create, launch, runtimeStore } = await openFirstRun()
    const app = launch()
    const { action, result } = await create(app)
    const { owner } = app
    // The first claim is the one that may carry out the change; what the test reports later is
    // built from the execution it returns.
    const claimed = await owner.claimProviderCanvasTool({ ...action, claimantId: 'page-1' })
    expect(claimed.status).toBe('dispatch')
    // The answer is searched as text, so an identifier of the call would be found at any depth.
    expect(JSON.stringify(claimed)).not.toMatch(/cloud-1|request-1|call-a/)
    expect(await owner.claimProviderCanvasTool({ ...action, claimantId: 'page-2' })).toMatchObject({
      status: 'reconcile-only',
    })
    const report = reportOf(executionOf(claimed))
    // Knowing the action is not enough to report on it; page-1 still holds the claim.
    await expect(owner.reportProviderCanvasTool({ ...action, claimantId: 'page-2', report })).rejects.toThrow(
      'CLAIMANT_INVALID',
    )
    expect(await owner.reportProviderCanvasTool({ ...action, claimantId: 'page-1', report })).toMatchObject({
      status: 'reported',
    })
    // Awaited only after the report, because the pending call takes its outcome from it.
    const told = await result
    expect(told).toMatchObject({ status: 'succeeded', receiptId: report.receiptId })
    expect(JSON.parse(told.resultText)).toMatchObject({ status: 'verified', affectedNodeCount: 1 })
    // Only the wording differs, so the repeated report is taken as the same result.
    const again = { ...report, summary: '又做好了。' }
    expect(await owner.reportProviderCanvasTool({ ...action, claimantId: 'page-1', report: again })).toMatchObject({
      status: 'reported',
    })
    // A different readback digest describes another outcome, and the recorded one is not replaced.
    const other = { ...report, readbackDigest: 'd'.repeat(64) }
    await expect(owner.reportProviderCanvasTool({ ...action, claimantId: 'page-1', report: other })).rejects.toThrow(
      'IDENTITY_CONFLICT',
    )
    const { executionTruthRefs } = (await runtimeStore.runStore.getRun({ scope: RUN }))!
    // toMatchObject compares the length of arrays, so this also shows that the repeated report
    // added no second reference.
    expect(executionTruthRefs).toMatchObject([{ owner: 'canvas-action', state: 'verified' }])

    // The next one is planned on the canvas as this one left it.
    const next = await create(app, 'call-2')
    const { execution } = (await owner.claimProviderCanvasTool({
      ...next.action,
      claimantId: 'page-1',
    })) as UnknownRecord
    // The second action is bound to the context that the first report brought, which shows that
    // the summary was advanced between the calls.
    expect(asRecord(execution).binding).toEqual(report.continuationContext)
    await owner.reportProviderCanvasTool({ ...next.action, claimantId: 'page-1', report: reportOf(execution) })
    await next.result
  })

  it('is not begun again by the page that comes after a reload or a restart', async () => {
    const { create, launch } = await openFirstRun()
    const first = launch()
    const { action } = await create(first)
    const claimed = await first.owner.claimProviderCanvasTool({ ...action, claimantId: 'page-1' })
    // Letting go of the claim does not make the action new again: the next page may only settle
    // what was done.
    await first.owner.releaseProviderCanvasToolClaim({ claimantId: 'page-1', reason: 'renderer-destroyed' })
    const { owner } = first
    expect(await owner.recoverProviderCanvasTool({ ...action, claimantId: 'page-2' })).toMatchObject({
      status: 'reconcile-final',
    })
    // page-2 has taken over by recovering, so a third page finds the action held.
    expect(await owner.claimProviderCanvasTool({ ...action, claimantId: 'page-3' })).toMatchObject({
      status: 'reconcile-only',
    })

    // The new launch knows no claimants, yet the same page id does not get 'dispatch' a second
    // time, because the earlier claim is kept with the run.
    const { owner: restarted } = launch()
    expect(await restarted.claimProviderCanvasTool({ ...action, claimantId: 'page-1' })).toMatchObject({
      status: 'reconcile-final',
    })
    const report = reportOf(executionOf(claimed))
    // The report made from the execution of the first claim is still accepted after the restart.
    await restarted.reportProviderCanvasTool({ ...action, claimantId: 'page-1', report })
    expect(await restarted.recoverProviderCanvasTool({ ...action, claimantId: 'page-1' })).toMatchObject({
      status: 'reported',
    })
  })

  it('needs the leave that the run has written down', async () => {
    const { create, launch } = await openFirstRun('ask-each-step')
    const app = launch()
    const { owner } = app
    const { action, reference, result } = await create(app)
    // The log holds only the question at this point, so assertAuthorized finds no authorization.
    await expect(owner.claimProviderCanvasTool({ ...action, claimantId: 'page' })).rejects.toThrow(
      'CONFIRMATION_INVALID',
    )
    // An automatic decision does not fit a run in which the user is asked about each step.
    await expect(owner.authorize({ ...action, decision: 'auto' })).rejects.toThrow('AUTHORIZATION_INVALID')
    await owner.rejectProviderCanvasTool({ scope: RUN, reference })
    expect(await result).toMatchObject({ status: 'rejected', resultText: expect.stringContaining('USER_REJECTED') })
  })

  it('that was approved just before the application was closed gets its leave at the next attempt, once', async () => {
    const { launch, request, runtimeStore } = await openFirstRun('ask-each-step')
    const { runStore } = runtimeStore
    const call = await request('canvas_create_node', { kind: 'text', content: '一片海' })
    const attempt = async () => {
      const { owner } = launch()
      // Resolves as soon as the action is prepared, because execute itself would go on waiting for
      // a page. By then the events of this attempt are written, since the owner calls the hook
      // after them. The catch also takes up failures that come after the promise has settled.
      const reference = await new Promise<ProviderCanvasToolReference>((onPrepared, onFailed) => {
        owner.execute(call, { onPrepared }).catch(onFailed)
      })
      return { owner, action: { scope: RUN, ...pickMembers(reference, ['actionRef', 'executionKey', 'intentDigest']) } }
    }
    await attempt()
    // The cursor is read after the first attempt, since that attempt has added events and the
    // append names the position it expects.
    const { cursor: expected, goal } = (await runStore.getRun({ scope: RUN }))!
    const approval = { eventId: 'approval', kind: 'confirmation-approved', at: Date.now() } as const
    // Written straight to the store and not through the owner, so the approval stands in the log
    // with nothing following from it, as when the application closes at that moment.
    await runStore.appendEvent({ expected, event: { ...approval, scope: RUN, goalRevision: goal.revision } })
    // This attempt writes the authorization and the start; the one after it must add nothing.
    await attempt()
    const { action, owner } = await attempt()
    const { items } = await runStore.readEvents({ scope: RUN, limit: 99 })
    // The last four events show the order as well as the count: a second authorization or start
    // would push the question out of the slice.
    expect(items.slice(-4).map(({ kind }) => kind)).toEqual([
      'confirmation-required',
      'confirmation-approved',
      'authorization-recorded',
      'execution-started',
    ])
    expect(await owner.claimProviderCanvasTool({ ...action, claimantId: 'page' })).toMatchObject({ status: 'dispatch' })
  })

  it('of a run that has ended is only looked at once a page has begun it', async () => {
    const { create, launch, stop, runtimeStore } = await openFirstRun()
    const { runStore } = runtimeStore
    const app = launch()
    const { action } = await create(app)
    const claimed = await app.owner.claimProviderCanvasTool({ ...action, claimantId: 'page' })
    await stop()
    const terminal = { status: 'recovery-required', reasonCode: 'test', settledAt: Date.now() } as const
    await runStore.settleTerminal({ scope: RUN, terminal })
    const { owner } = launch()
    const look = () => owner.readTerminalProviderCanvasRecovery(RUN)
    // The fresh launch has no page holding the action, so it is ready to be taken up.
    expect(await look()).toMatchObject({ mode: 'receipt-readback-only', availability: 'ready-to-reconcile' })
    await owner.recoverProviderCanvasTool({ ...action, claimantId: 'next-page' })
    // Now next-page holds it, and the same look says that its owner is awaited.
    expect(await look()).toMatchObject({ availability: 'waiting-owner' })
    const report = reportOf(executionOf(claimed))
    await owner.reportProviderCanvasTool({ ...action, claimantId: 'next-page', report })
    // With its result recorded the action is no longer in the claimed state, so there is nothing
    // left to recover.
    expect(await look()).toBeNull()
    // The run had already ended when the report came, and the verified reference is added all the
    // same.
    expect((await runStore.getRun({ scope: RUN }))!.executionTruthRefs).toMatchObject([{ state: 'verified' }])
  })

  it('that no page has begun ends with a stop; one that a page has begun is uncertain', async () => {
    const { create, launch, stop } = await openFirstRun()
    const app = launch()
    const stopping = new AbortController()
    const { action, result } = await create(app, 'call-1', stopping.signal)
    // The rejection is turned into a value, so that its members can be checked.
    const begun = await create(app, 'call-2', stopping.signal).catch((error: unknown) => error)
    // The first call has no outcome yet, so nothing can be planned after it.
    expect(begun).toMatchObject({ toolExecutionRecoveryRequired: true })
    await stop()
    // The claim finds the run stopped and cancels the action, so the page is told of a result and
    // gets nothing to carry out.
    expect(await app.owner.claimProviderCanvasTool({ ...action, claimantId: 'page' })).toMatchObject({
      status: 'reported',
    })
    stopping.abort()
    expect(await result).toMatchObject({ status: 'cancelled' })
  })
})

describe('a request', () => {
  // The first three rows share this text: a wrong key, permissions or canvas are answered alike.
  // The permissions are merely reversed, so their order counts too.
  const GRANT = '本地 Harness 拒绝了这个工具请求：当前运行没有批准该工具或权限。'
  it.each<[string, (request: UnknownRecord) => unknown, object]>([
    [
      'with another execution key',
      (request) => ({ ...request, executionKey: 'provider-tool-1' }),
      { resultText: GRANT },
    ],
    [
      'with more permissions than its run',
      (request) => ({ ...request, actionPermissions: [...(request.actionPermissions as string[])].reverse() }),
      { status: 'rejected', resultText: GRANT },
    ],
    [
      'with another canvas',
      (request) => ({ ...request, safeCanvasSummary: { ...asRecord(request.safeCanvasSummary), sceneRevision: 99 } }),
      { status: 'rejected', resultText: GRANT },
    ],
    [
      'that is no plain record',
      () => new Map(),
      { status: 'rejected', receiptId: 'provider-tool-receipt-invalid', resultText: expect.stringContaining('格式') },
    ],
    [
      'with an unknown argument',
      (request) => request,
      { status: 'rejected', resultText: expect.stringContaining('格式') },
    ],
  ])('%s is refused', async (_name, change, answer) => {
    const { launch, request } = await openFirstRun()
    // Every row starts from a request with an argument the tool does not know. The last row leaves
    // it unchanged and is refused for its format; the first three get the other text, so their
    // check comes before that of the arguments.
    const given = await request('canvas_read_context', { all: true })
    expect(await launch().tools.execute(change(given))).toMatchObject(answer)
  })

  it('to a run that was stopped is refused', async () => {
    const { launch, request, stop } = await openFirstRun()
    // Made while the run was still going, so the stop is the only thing that has changed when it
    // is executed.
    const given = await request('canvas_read_context', {})
    await stop()
    const resultText = '本地 Harness 拒绝了这个工具请求：当前运行身份已经失效。'
    expect(await launch().tools.execute(given)).toMatchObject({ status: 'rejected', resultText })
  })

  it('that was cut off is taken up again only if it needs no page and is the very same', async () => {
    const { launch, request, stop } = await openFirstRun()
    const { tools } = launch()
    const title = await request('thread_suggest_title', { title: '海边的故事' })
    expect(await tools.canResumeExecuting(title)).toBe(true)
    // Only the arguments differ here; the rest of the request still matches, and that must not be
    // enough to resume it.
    const changed = { ...title, argumentsText: JSON.stringify({ title: '山里的故事' }) }
    expect(await tools.canResumeExecuting(changed)).toBe(false)
    // A canvas change needs a page, so it is not resumed even though the request itself is
    // unchanged.
    const node = await request('canvas_create_node', { kind: 'text' }, 'call-2')
    expect(await tools.canResumeExecuting(node)).toBe(false)
    await stop()
    expect(await tools.canResumeExecuting(title)).toBe(false)
  })
})

// The flag says whether the card reached the store before the error. The same error is thrown in
// both rows, so the answer can only come from looking at what was stored.
it.each([
  [true, { status: 'succeeded' }],
  [false, { status: 'failed', resultText: '提示词框未保存，可重新发送本次要求。' }],
])('a prompt card whose writing failed, kept %s, is looked up', async (isKept, answer) => {
  const { launch, request, runtimeStore } = await openFirstRun()
  const { threadStore } = runtimeStore
  const appendPresentationArtifact: typeof threadStore.appendPresentationArtifact = async (input) => {
    // Goes to the original store, not to the replacement, which would call itself.
    if (isKept) await threadStore.appendPresentationArtifact(input)
    throw codedError('THREAD_STORE_IO_FAILED')
  }
  // Only the append is replaced; reads go to the real store and find the card if it was kept.
  const { tools } = launch({ threadStore: { ...threadStore, appendPresentationArtifact } })
  const given = await request('present_prompt', { kind: 'prompt', content: '一片海', label: '画面' })
  expect(await tools.execute(given)).toMatchObject(answer)
})
