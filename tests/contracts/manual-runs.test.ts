/*
 * Drives manual generation through the page's two requests, quote and run, against a project on
 * disk and the local service, and checks that a paid request goes out once whatever fails.
 * `connectPage` builds the whole setup and returns the few actions that the tests combine: a quote
 * gives an offer, `run` spends it, and `recover` asks for its outcome. The actions share the
 * project root, the grant, the linked sources and the clock, so the order of calls matters. Tests
 * add faults to the service, read the end through `endOf`, and count the creating requests.
 */
import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { startStorage, succeeded } from '#main/storage/grants/testing.ts'
import { createGenerationPriceCatalog } from '#main/generation/manual/prices/price-catalog.ts'
import { createManualGenerationV2Runtime } from '#main/generation/manual/manual-generation.ts'
import { journalFilePath } from '#main/storage/grants/work/staging-paths.ts'
import { jsonOf, putFile, testCanvas } from '#main/storage/projects/testing.ts'
import type { Fault } from '#service/control/faults.ts'
import { errorFields, type RunIdentity, RunRefusal } from '#service/generation-runs/refusals.ts'
import { GENERATION_CHANNELS as CHANNELS } from '#shared/bridge/generation.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import type { ManualQuoteOffer } from '#shared/generation/manual/manual-quote.ts'
import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import { buildManualGenerationPreview } from '#shared/generation/requests/execution-request.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { generationNode, graphInto, modelConfigOf } from '#shared/generation/requests/testing.ts'
import { HTTP, type ServiceErrorCode } from '#shared/models/protocols/run-v2/error-replies.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { connectSignedIn } from './connection.ts'
import { deliverTo, pictureDecoding } from './deliveries.ts'

/**
 * These patterns serve twice: to find requests in the service's log, and spread into a fault to
 * say which requests it strikes.
 */
const CREATE = { method: 'POST', path: RUN_ROOT }
const POLL = { method: 'GET', path: `${RUN_ROOT}/tasks/*` }
const LOOKUP = `${RUN_ROOT}/by-client-id/*`
const UPLOAD = { method: 'POST', path: '/runtime/assets/upload' }
const PICTURE = { modelId: 'tessary-image-cloud', specId: '1k', aspectRatio: '1:1', prompt: '雪山下的湖' }
const MINUTE_MS = 60_000

/** The main process over a real project and the local service, driven as a page drives it. */
async function connectPage() {
  /** Time goes on for both sides; a wrong clock is the computer's alone. */
  const clock = { ahead: 0, wrongBy: 0 }
  // This clock goes to the service and into the runtime's own clock, so `ahead` makes quotes
  // expire on both sides alike.
  const now = () => Date.now() + clock.ahead
  // The bound original is kept before the spy is set, as the replacement calls it. The steady
  // clock moves by `ahead` too, but not by `wrongBy`.
  const steadyNow = performance.now.bind(performance)
  const steady = vi.spyOn(performance, 'now').mockImplementation(() => steadyNow() + clock.ahead)
  onTestFinished(() => steady.mockRestore())
  const { cloud, service, session } = await connectSignedIn({ now })
  const { models } = await cloud.getCloudModelCatalog(session(), { generationRunProtocol: 'generation-run-v2' })
  const model = modelConfigOf(models)
  const project = startStorage()
  const { page, storage } = project
  // `root` and `rootGrantId` are variables because a rename or a reopening replaces them; the
  // functions below read them at each call.
  let { root } = project
  deliverTo(project, (execution) =>
    createManualGenerationV2Runtime({
      ...execution,
      cloud,
      storage,
      readSettings: () => ({ cloud: session(), model }),
      priceCatalog: createGenerationPriceCatalog(),
      decoding: pictureDecoding(),
      // `wrongBy` is added here and nowhere else, so the service does not see the error.
      clock: () => now() + clock.wrongBy,
      // Polls wait 25 real milliseconds, whatever the moved clock says.
      waitForPoll: () => new Promise((resolve) => setTimeout(resolve, 25)),
    }),
  )
  const sources: ReturnType<typeof generationNode>[] = []
  let rootGrantId = await project.open('a')

  /** Saves the node with this data, and answers the request that the page would build from it. */
  function save(data: object = {}) {
    // All linked sources go into each saved draft, so a picture linked before a quote is part of
    // the later run as well.
    const draft = normalizeCanvasDraft(graphInto(generationNode('node', 'image', { ...PICTURE, ...data }), sources))
    const workflowScopeKey = `${root}::a`
    putFile(join(root, 'a.kelpflow.json'), testCanvas('a', { v2Canvas: draft }))
    // The storage is told of the save after the file is written, since the file was changed behind
    // its back.
    storage.refreshAfterSave(page.event(), root)
    const compiled = compileCanvasV3ManualGenerationFromSaved({ draft, nodeId: 'node', model, workflowScopeKey })
    const { request, originalNode, inputSignature } = compiled
    const manualGenerationPreview = buildManualGenerationPreview(originalNode.data, inputSignature, workflowScopeKey)
    return { ...request, manualGenerationPreview, rootGrantId }
  }

  const ask = (data?: object, previewOnly?: true) =>
    page.request(CHANNELS.quoteNodeExecution, { execution: save(data), requestId: 'quote', rootGrantId, previewOnly })

  /** Saves the reservation, with `edit` as a change that the user has made since the quote. */
  function run(offer: ManualQuoteOffer, edit: object = {}, fields: object = {}) {
    const { executionRequestId, generationAttemptId } = offer
    // This first save has neither reservation nor edit, so the binding describes the node as it
    // was quoted. The save below then overwrites the file with the reserved and perhaps edited
    // node, while the request keeps the earlier binding; a difference between the two is what the
    // edit cases test.
    const { generationCommitBinding } = save()
    const reservation = {
      runExecutionKey: generationAttemptId,
      runInputSignature: generationCommitBinding!.inputSignature,
    }
    // `edit` comes after the reservation and can undo it, as the case with an undefined
    // `runExecutionKey` does. `fields` comes last and can replace any part of the request.
    return page.request(CHANNELS.runNodeExecution, {
      ...save({ runStatus: 'running', ...reservation, ...edit }),
      generationCommitBinding,
      executionIdentity: { executionRequestId, generationAttemptId },
      manualGenerationOffer: offer,
      ...fields,
    })
  }

  async function linkPicture(): Promise<string> {
    const path = join(root, 'reference.png')
    await sharp({ create: { width: 512, height: 512, channels: 3, background: '#369' } }).toFile(path)
    // The digest is that of the file at this moment. A test that rewrites the file later leaves
    // the digest in the node as it is.
    const contentSha256 = createHash('sha256').update(readFileSync(path)).digest('hex')
    const generatedAsset = { id: 'reference', type: 'image', title: '参考', path, contentSha256 }
    sources.push(generationNode('source', 'image', { generatedAsset }))
    return path
  }

  async function renameFolder(): Promise<void> {
    root = project.renameRoot('终稿')
    rootGrantId = await project.open('a')
  }

  // The path is worked out at each call, because the journal is looked up under the current root.
  const journalPath = () => journalFilePath({ projectFolderPath: root })
  const journal = () => asRecord(jsonOf(journalPath()))
  return {
    service,
    clock,
    ask,
    run,
    linkPicture,
    renameFolder,
    journal,
    journalPath,
    quote: async () => succeeded(await ask()).manualGenerationOffer!,
    // The same offer is used again with `recoverOnly`, so the attempt keeps its identity and its
    // outcome can be looked up.
    recover: (offer: ManualQuoteOffer, edit?: object) => run(offer, edit, { recoverOnly: true }),
    reopen: async () => void (rootGrantId = await project.open('a')),
    creates: () => service.requests(CREATE).length,
  }
}

type Page = Awaited<ReturnType<typeof connectPage>>

/**
 * Joins code and disposition: "recoverable" means that the node stays bound to the attempt,
 * "terminal" that it is free for a new one.
 */
const endOf = (answer: NodeExecutionResult) =>
  answer.ok ? 'delivered' : `${answer.errorCode} ${answer.taskDisposition}`

/** A lookup's refusal names the run; that of an overview has a form of its own. */
function refuseReads({ service }: Page, path: string, code: ServiceErrorCode, run?: RunIdentity): void {
  const body = run ? errorFields(new RunRefusal(code, run)) : { ok: false, protocol: 'generation-overview-v4', code }
  // The status is taken from the table for the code, so that status and body agree. The refusal
  // lasts until the faults are cleared.
  service.addFault({ kind: 'status', status: HTTP[code], method: 'GET', path, times: 'always', body })
}

describe('prices', () => {
  it('are previewed from the catalogue without a quote, and a model of the first path is passed on', async () => {
    const { ask, service } = await connectPage()
    expect(await ask({}, true)).toMatchObject({ quote: { costPoints: 3, quoteKind: 'exact' } })
    // A preview must not cause any POST request, not even one for a quote.
    expect(service.requests({ method: 'POST' })).toEqual([])
    expect(await ask({ modelId: 'tessary-image-sketch' })).toMatchObject({ error: 'first path' })
  })

  it('leave one record for a node, however often it is quoted', async () => {
    const { quote, journal } = await connectPage()
    // The three quotes run at the same time, so their changes to the journal overlap and must
    // still end in one record.
    await Promise.all([quote(), quote(), quote()])
    expect(journal().submissions).toHaveLength(1)
  })

  // The closed connection strikes twice, yet the second `ask` succeeds: the first one must have
  // used up both, so it tries again by itself before it gives up.
  it.each<[Fault, string]>([
    [{ kind: 'status', path: '/client/model-catalog' }, 'CATALOG_UNAVAILABLE'],
    [{ kind: 'close-before', path: `${RUN_ROOT}/quote`, times: 2 }, 'CONNECTION_UNAVAILABLE'],
    [{ kind: 'wrong-shape', path: `${RUN_ROOT}/quote`, body: { ok: true, secret: 'x' } }, 'QUOTE_UNAVAILABLE'],
  ])('that fail by %j are explained, and can be asked for again', async (fault, code) => {
    const { ask, service } = await connectPage()
    service.addFault(fault)
    // The message may hold no Latin letter in either case, so neither a code nor a piece of the
    // odd reply can show up in it.
    expect(await ask()).toMatchObject({
      errorCode: `CLIENT_GENERATION_${code}`,
      error: expect.not.stringMatching(/[a-z]/i),
    })
    expect(await ask()).toMatchObject({ ok: true })
  })
})

it('a computer whose clock is fast is told why it gets no price', async () => {
  const { ask, clock } = await connectPage()
  // Three minutes of error are enough to get no price; once the clock is right again, the same
  // page gets one without a restart.
  clock.wrongBy = 3 * MINUTE_MS
  expect(await ask()).toMatchObject({ ok: false, error: expect.stringContaining('日期和时间') as string })
  clock.wrongBy = 0
  expect(await ask()).toMatchObject({ ok: true })
})

// Each row spoils one condition between quote and run. The expired case moves the shared clock by
// three minutes and leaves it there, so the fresh quote that follows is made at the later time.
it.each<[string, (page: Page, offer: ManualQuoteOffer) => Promise<NodeExecutionResult>, string]>([
  ['an edited prompt', ({ run }, offer) => run(offer, { prompt: '别的' }), 'INPUT_CHANGED'],
  ['no saved reservation', ({ run }, offer) => run(offer, { runExecutionKey: undefined }), 'INPUT_CHANGED'],
  ['a lower price in the offer', ({ run }, offer) => run({ ...offer, chargePoints: '1' }), 'QUOTE_EXPIRED'],
  ['another grant', ({ run, reopen }, offer) => reopen().then(() => run(offer)), 'QUOTE_EXPIRED'],
  ['an expired quote', ({ run, clock }, offer) => ((clock.ahead = 3 * MINUTE_MS), run(offer)), 'QUOTE_EXPIRED'],
])('a run with %s sends nothing and leaves the node free', async (_name, attempt, reason) => {
  const page = await connectPage()
  const answer = await attempt(page, await page.quote())
  expect(answer).toMatchObject({ errorCode: `MANUAL_GENERATION_${reason}`, upstreamCalled: false })
  expect(endOf(await page.run(await page.quote()))).toBe('delivered')
  // The one creating request belongs to the second run, so the spoiled attempt has sent none.
  expect(page.creates()).toBe(1)
})

it('a run with too few points says so and leaves the node free', async () => {
  const page = await connectPage()
  const offer = await page.quote()
  const refusal = new RunRefusal('GENERATION_CHARGE_LIMIT_EXCEEDED', { clientRunId: offer.generationAttemptId })
  // The fault strikes a single time, so the run after it goes through with a new quote.
  page.service.addFault({ ...CREATE, kind: 'status', status: 403, body: errorFields(refusal) })
  expect(await page.run(offer)).toMatchObject({
    error: '点数不足或费用超出授权上限，本次没有扣除点数。',
    taskDisposition: 'terminal',
  })
  expect(endOf(await page.run(await page.quote()))).toBe('delivered')
})

describe('a paid request is sent once', () => {
  const UNKNOWN = 'CLIENT_GENERATION_OUTCOME_UNKNOWN recoverable'
  const ENDED = 'CLIENT_GENERATION_TERMINAL terminal'

  // Each row gives a fault, the end of the run under it and, where that end is recoverable, the
  // end of a recovery once the fault is gone.
  it.each<[Fault, string, string?]>([
    [{ kind: 'close-after', ...CREATE }, 'delivered'],
    [{ kind: 'fail-task', ...CREATE }, ENDED],
    [{ kind: 'status', ...POLL, times: 'always' }, UNKNOWN, 'delivered'],
    [
      { kind: 'cut-off', path: '/runtime/assets/*', times: 'always' },
      'CLIENT_GENERATION_RESULT_PENDING recoverable',
      'delivered',
    ],
  ])('through %j', async (fault, end, recoveredEnd) => {
    const page = await connectPage()
    const offer = await page.quote()
    page.service.addFault(fault)
    expect(endOf(await page.run(offer))).toBe(end)
    page.service.clearFaults()
    // The same offer is run a second time. Answers that stop before sending carry `upstreamCalled:
    // false`; this one must not have the field, and the count below shows that no second request
    // went out.
    expect(await page.run(offer)).not.toHaveProperty('upstreamCalled')
    // The user has edited the node meanwhile: its result is fetched all the same.
    const recovered = recoveredEnd && endOf(await page.recover(offer, { prompt: '改过的' }))
    // Rows without a recovery compare undefined with undefined, and still check the count.
    expect([recovered, page.creates()]).toEqual([recoveredEnd, 1])
    expect(await page.ask()).toMatchObject({ ok: true })
  })

  it('and is found by a later recovery when the line was too slow for the first lookups', async () => {
    const page = await connectPage()
    const offer = await page.quote()
    page.service.addFault({ kind: 'close-after', ...CREATE })
    // The delay is not cleared, so the recovery has to find the run over the same slow line.
    page.service.addFault({ kind: 'delay', milliseconds: 3200, method: 'GET', path: LOOKUP, times: 'always' })
    expect(endOf(await page.run(offer))).toBe(UNKNOWN)
    expect([endOf(await page.recover(offer)), page.creates()]).toEqual(['delivered', 1])
  })

  it('and one that never arrived blocks its node only until its quote has expired', async () => {
    const page = await connectPage()
    const offer = await page.quote()
    page.service.addFault({ kind: 'close-before', ...CREATE })
    // The elements are awaited from left to right, so the run is over before the recovery begins.
    // Neither can know whether the request arrived.
    expect([endOf(await page.run(offer)), endOf(await page.recover(offer))]).toEqual([UNKNOWN, UNKNOWN])
    // Only the computer's clock says that the quote is over.
    page.clock.wrongBy = 3 * MINUTE_MS
    // The wrong clock alone must not free the node: if the quote were still valid, a new run could
    // be paid for twice.
    expect(endOf(await page.recover(offer))).toBe(UNKNOWN)
    page.clock.wrongBy = 0
    expect(await page.ask()).toMatchObject({ errorCode: 'CLIENT_GENERATION_RESULT_PENDING' })
    page.clock.ahead = 3 * MINUTE_MS
    // Now the time has passed for the service too, so the request can no longer be accepted and
    // the attempt may end as not submitted.
    expect(endOf(await page.recover(offer))).toBe('CLIENT_GENERATION_NOT_SUBMITTED terminal')
    expect(await page.ask()).toMatchObject({ ok: true })
    // The lost request is still in the service's log and counts as the one create. The journal
    // holds the record of the new quote in place of the old one.
    expect([page.creates(), asList(page.journal().submissions).length]).toEqual([1, 1])
  })

  it('and tasks that failed leave no records behind, which every later run would have to read', async () => {
    const page = await connectPage()
    page.service.addFault({ kind: 'fail-task', ...CREATE, times: 'always' })
    for (const _run of ['first', 'second']) expect(endOf(await page.run(await page.quote()))).toBe(ENDED)
    await page.quote()
    // Two failed runs and a new quote leave one record, that of the quote.
    expect(page.journal().submissions).toHaveLength(1)
  })

  it('and a task that the service has forgotten frees its node, but only on its word and after the quote', async () => {
    const page = await connectPage()
    const offer = await page.quote()
    refuseReads(page, POLL.path, 'GENERATION_RUN_NOT_FOUND')
    expect(endOf(await page.run(offer))).toBe(UNKNOWN)
    page.clock.ahead = 3 * MINUTE_MS
    // Polling says that the task is unknown, but the lookup by client id has not been refused yet,
    // so even an expired quote does not end the attempt.
    expect(endOf(await page.recover(offer))).toBe(UNKNOWN)

    refuseReads(page, LOOKUP, 'GENERATION_RUN_NOT_FOUND', { clientRunId: offer.generationAttemptId })
    // The opposite half: both reads now deny the run, but the quote is valid again, so the node
    // stays blocked. It takes both conditions together to end the attempt below.
    page.clock.ahead = 0
    expect(endOf(await page.recover(offer))).toBe(UNKNOWN)
    expect(await page.ask()).toMatchObject({ errorCode: 'CLIENT_GENERATION_RESULT_PENDING' })
    page.clock.ahead = 3 * MINUTE_MS
    expect([endOf(await page.recover(offer)), page.creates()]).toEqual([ENDED, 1])

    page.service.clearFaults()
    // The end is final: although the service answers normally again, the attempt does not come
    // back to life.
    expect(endOf(await page.recover(offer))).toBe(ENDED)
    expect(endOf(await page.run(await page.quote()))).toBe('delivered')
  })

  it.each<[string, Fault[]]>([
    ['its task', [{ kind: 'status', ...POLL }]],
    [
      'nothing',
      [
        { kind: 'close-after', ...CREATE },
        { kind: 'status', path: LOOKUP },
      ],
    ],
  ])('and one of which %s was heard frees its node once its status has expired', async (_name, faults) => {
    const page = await connectPage()
    const offer = await page.quote()
    // `addFault` is passed as a bare function, so it must work without its object and ignore the
    // index and the list that `forEach` adds.
    faults.forEach(page.service.addFault)
    expect(endOf(await page.run(offer))).toBe(UNKNOWN)
    page.clock.ahead = 3 * MINUTE_MS
    // Both ways of asking are refused, since the first row may know its task and poll it, while
    // the second has heard nothing and has the client id alone.
    refuseReads(page, POLL.path, 'GENERATION_RUN_EXPIRED')
    refuseReads(page, LOOKUP, 'GENERATION_RUN_EXPIRED', { clientRunId: offer.generationAttemptId, taskId: 'task' })
    expect([endOf(await page.recover(offer)), page.creates()]).toEqual([ENDED, 1])
    expect(await page.ask()).toMatchObject({ ok: true })
  })
})

function copyFromElsewhere({ journalPath }: Page): void {
  const journal = readFileSync(journalPath(), 'utf8')
  // Replaces the first recorded identity, such as "12:345", by "1:1", as if the folder lay on
  // another disk. The pattern needs the space after the colon; in a journal written without it
  // nothing would change.
  writeFileSync(journalPath(), journal.replace(/("storageIdentity": )"[\d:]+"/, '$1"1:1"'))
}

it.each<[string, (page: Page) => unknown]>([
  ['copied', copyFromElsewhere],
  ['renamed', (page) => page.renameFolder()],
])('a project that was %s in the middle of a run can generate again', async (_name, move) => {
  const page = await connectPage()
  const offer = await page.quote()
  // The closed connection leaves the attempt open, so there is an unfinished record when the
  // project moves.
  page.service.addFault({ kind: 'close-before', ...CREATE })
  await page.run(offer)
  await move(page)
  // A record made for another place cannot be recovered here. It ends as terminal, which frees the
  // node for the new quote.
  expect(endOf(await page.recover(offer))).toBe('MANUAL_GENERATION_TARGET_CHANGED terminal')
  expect(endOf(await page.run(await page.quote()))).toBe('delivered')
})

describe('a reference', () => {
  it('is uploaded once for all quotes and the run, and again only when the service has dropped it', async () => {
    const page = await connectPage()
    await page.linkPicture()
    // This quote uploads the picture; the second quote and the run must find it again.
    await page.quote()
    expect(endOf(await page.run(await page.quote()))).toBe('delivered')
    expect(page.service.requests(UPLOAD)).toHaveLength(1)
    // The clock moves by 8 days, 11,520 minutes, after which the next quote has to upload the
    // picture anew.
    page.clock.ahead = 8 * 24 * 60 * MINUTE_MS
    expect(await page.ask()).toMatchObject({ ok: true })
    expect(page.service.requests(UPLOAD)).toHaveLength(2)
  })

  it('that changed on disk after the quote stops the run', async () => {
    const page = await connectPage()
    const path = await page.linkPicture()
    const offer = await page.quote()
    // Size and format stay the same and the colour changes, so the change shows in the content and
    // not in the dimensions.
    await sharp({ create: { width: 512, height: 512, channels: 3, background: '#000' } }).toFile(path)
    expect(await page.run(offer)).toMatchObject({
      errorCode: 'GENERATION_RUN_V2_REFERENCE_CHANGED',
      upstreamCalled: false,
    })
    expect(page.creates()).toBe(0)
  })
})
