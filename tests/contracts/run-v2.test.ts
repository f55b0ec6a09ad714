/*
 * Takes generation nodes through the v2 run protocol with the real clients: a node is compiled
 * into a prepared request, quoted, approved, created as a task, polled and delivered. `start`
 * builds the connection and the helpers; `prepare` has to come before `approved`, whose `run` may
 * be called repeatedly on one stored record. That record is the state that recovery depends on, so
 * the fault tests run twice and then compare the outcome, the number of creates and the points
 * billed.
 */
import { describe, expect, it } from 'vitest'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import { compileGenerationRunSelection, selectGenerationRunProfile } from '#main/generation/runs/v2/input/selection.ts'
import type { PinnedReference } from '#main/generation/records/references/types.ts'
import { freezeNegotiatedGenerationCatalogModel } from '#main/generation/records/run-v2/catalog-freeze.ts'
import { type PreparedRequest, prepareRequest } from '#main/generation/records/run-v2/request.ts'
import { knownTask } from '#main/generation/records/run-v2/submission-events.ts'
import * as submissionState from '#main/generation/records/run-v2/submission-state.ts'
import { cancelId } from '#main/generation/records/run-v2/submission-state.ts'
import { canStartNewAttempt } from '#main/generation/records/run-v2/outcomes.ts'
import { createPriceBoundHttp } from '#main/generation/runs/v2/run/price-bound-http.ts'
import { createGenerationRunV2Http } from '#main/generation/runs/v2/run/run-http.ts'
import { createSubmissionRunner, type RunOptions } from '#main/generation/runs/v2/run/runner.ts'
import { memoryPort } from '#main/generation/runs/v2/testing.ts'
import { poolItemIdOf, poolWithCatalog } from '#pages/app/state/model-catalog.ts'
import type { Fault } from '#service/control/faults.ts'
import { writePicture } from '#service/media/picture.ts'
import { writeWav } from '#service/media/sound.ts'
import {
  createDefaultAudioNode,
  createDefaultImageNode,
  createDefaultVideoNode,
} from '#shared/canvas/nodes/default-nodes.ts'
import { listPageCatalogModels } from '#shared/generation/catalog/page-catalog.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { generationNode, graphInto } from '#shared/generation/requests/testing.ts'
import { PATH as PRICE_BOUND_PATH, requestFor } from '#shared/models/protocols/run-v2/price-bound.ts'
import { type GenerationRunV2Result, RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { connectSignedIn } from './connection.ts'

/**
 * The same values go into both catalogue reads and into the freezing of an entry, so that the
 * frozen model and the page's pool describe the same negotiated catalogue.
 */
const PROTOCOLS = {
  generationRunProtocol: 'generation-run-v2',
  generationProfileProtocol: 'input-constraints-v1',
  generationImageProtocol: 'mj-imagine-v4',
}
const NEW_NODES = { image: createDefaultImageNode, video: createDefaultVideoNode, audio: createDefaultAudioNode }
const CREATE = { method: 'POST', path: RUN_ROOT }
const LOOKUP = { method: 'GET', path: `${RUN_ROOT}/by-client-id/*` }
const TASK_READ = { method: 'GET', path: `${RUN_ROOT}/tasks/*` }
const PAINTER = 'tessary-image-cloud'
const POLL_PAUSE_MS = 2000

const SAMPLES = {
  image: async () => ({
    mimeType: 'image/png',
    bytes: await writePicture({ width: 64, height: 64, prompt: '', seed: 'reference' }, 'png'),
  }),
  audio: async () => ({ mimeType: 'audio/wav', bytes: writeWav('recording', 4).bytes }),
}

interface NodeChanges extends UnknownRecord {
  /** The references that lead into the node. */
  readonly linked?: readonly (keyof typeof SAMPLES)[]
}

/** The real clients against the local service, on one clock that the test may put forward. */
async function start() {
  // An object, because `now` reads `offset` at each call: a test that changes it moves the service
  // and the clients together, including those built earlier.
  const clock = { offset: 0 }
  const now = () => Date.now() + clock.offset
  const connection = await connectSignedIn({ now })
  const { cloud, session, settings, service } = connection
  const { appId, baseUrl } = session()
  // Reads the session each time it is called, so a token from a later sign-in is picked up. The
  // account digest below is computed once and stays the expected one.
  const readConnection = () => ({ baseUrl, appId, accountId: session().user!.id, accessToken: session().accessToken })
  const accountDigest = modelAccountDigest(readConnection())
  const access = {
    readConnection,
    expectedAccountDigest: accountDigest,
    allowLoopback: true,
    readHttpQuery: cloud.readHttpQuery,
    now,
  }
  const modelHttp = createModelTurnHttp(access)
  const get = async (path: string) => asRecord((await modelHttp.json({ path, maxBytes: 1_000_000 })).body)
  const catalog = await get(`/client/model-catalog?${new URLSearchParams(PROTOCOLS).toString()}`)
  const pool = poolWithCatalog(
    settings.readSettingsFromDisk().model.pool,
    await cloud.getCloudModelCatalog(session(), PROTOCOLS),
  )

  // Uploads a sample and reads its metadata back, so the pinned facts are the service's own. The
  // fields taken out by name are kept out of the spread; the kind and the ids are set explicitly
  // instead.
  async function upload(kind: keyof typeof SAMPLES, sourceIndex: number): Promise<PinnedReference> {
    const { assetId } = await modelHttp.uploadMedia({ appId, type: kind, ...(await SAMPLES[kind]()) })
    const { asset } = await get(`/runtime/assets/${assetId}/metadata?inputMediaProtocol=runtime-media-input-v1`)
    const { id: _id, type: _type, expiresAt: _expiresAt, ...facts } = asRecord(asset)
    return { sourceIndex, sourceAssetId: `source-${sourceIndex}`, assetId, kind, ...facts } as PinnedReference
  }

  /** What a new node of this model sends once it has a prompt, within the service's price bound. */
  async function prepare(modelId: string, { linked = [], ...changes }: NodeChanges = {}): Promise<PreparedRequest> {
    const entry = asList(catalog.models).find((model) => asRecord(model).id === modelId)
    const catalogModel = freezeNegotiatedGenerationCatalogModel(
      entry,
      catalog,
      PROTOCOLS.generationProfileProtocol,
      PROTOCOLS.generationImageProtocol,
    )
    const kind = catalogModel.capability
    const binding = { kind, appId, modelId, modelItemId: poolItemIdOf(modelId) }
    // Leaves the one model under test as an option, so the new node's defaults are taken from it
    // and not from another model of the same kind.
    const options = listPageCatalogModels({ pool }, kind).filter(({ id }) => id === binding.modelItemId)
    const transcriptSource = modelId.includes('transcribe')
    const { data } = NEW_NODES[kind]('node', { x: 0, y: 0 }, options)
    // `changes` is spread last and wins over the defaults, as `durationId: '8s'` does. A
    // transcription gets no prompt, since its input is the linked recording.
    const draft = graphInto(
      generationNode('node', kind, { ...data, prompt: transcriptSource ? '' : '海边的灯塔', ...changes }),
    )
    const saved = compileCanvasV3ManualGenerationFromSaved({
      draft,
      nodeId: 'node',
      model: { pool },
      workflowScopeKey: 'scope',
    })
    // `map` passes the position as `upload`'s second argument, which becomes `sourceIndex`.
    // `Promise.all` keeps that order even when uploads finish out of turn, so the first linked
    // picture stays first.
    const pinnedReferences = await Promise.all(linked.map(upload))
    const referenceAssets = pinnedReferences.map(({ sourceAssetId: id, kind: type }) => ({ id, type }))
    const input = {
      request: { ...saved.request, referenceAssets },
      originalNode: saved.originalNode,
      binding,
      catalogModel,
    }
    const { profile } = selectGenerationRunProfile(input)
    // The limit depends on the chosen profile, so it has to be read after the selection and before
    // the request is compiled with it as the maximum charge.
    const { bound } = await createPriceBoundHttp(access).read(requestFor({ binding, profile }))
    // The random attempt id makes every prepared request a run of its own, even for the same node
    // and model.
    return compileGenerationRunSelection({
      ...input,
      executionIdentity: { executionRequestId: 'request', generationAttemptId: `run-${crypto.randomUUID()}` },
      pinnedReferences,
      fundingContext: { protocol: 'standalone-generation-v1' },
      maxUserChargePoints: bound.userChargeLimitPoints,
      transcriptSource,
    }).prepared
  }

  /** Every `run` is that of a freshly started application, which has only the stored record. */
  async function approved(prepared: PreparedRequest) {
    // The one thing that the runners below have in common. Each call of `runner` builds a new one
    // on this port, so whatever a later run knows must have been written here.
    const statePort = memoryPort(submissionState.initial(prepared, accountDigest), now)
    // A poll's pause is spent waiting until the task's work is over, so that no poll limit depends on the machine.
    const wait = async (milliseconds: number) => milliseconds >= POLL_PAUSE_MS && (await untilSettled())
    const runner = () => createSubmissionRunner({ statePort, http: createGenerationRunV2Http(access), now, wait })
    const quote = await runner().quote()
    if (!quote.ok) throw new Error(quote.code)
    await runner().approve(quote.quote.quoteDigest)
    // `deliver` hands the result back unchanged, so a materialized run shows it as `value`.
    // Options given by a test replace these defaults, for example with a delivery that fails.
    const run = (options: Partial<RunOptions<GenerationRunV2Result>> = {}) =>
      runner().run({ onTask: () => {}, deliver: (result) => result, ...options })
    return { quote, state: statePort.read, runner, run }
  }

  const bills = async () => (await cloud.client.getCloudBillingDetails(session(), {})).items
  // Looks at all bills of the account, not just at one run's, and gives up after 60 seconds.
  const untilSettled = () =>
    expect.poll(async () => (await bills()).some(({ status }) => status === 'pending'), { timeout: 60_000 }).toBe(false)
  const spent = async () => (await bills()).reduce((sum, { costPoints }) => sum + Number(costPoints), 0)
  // Counts what the service recorded, including a create that a fault cut off: the row where the
  // create never arrives still expects 1 here, with 0 points.
  const creates = () => service.requests(CREATE).length
  return { ...connection, clock, access, http: createGenerationRunV2Http(access), prepare, approved, spent, creates }
}

describe('a new node of each v2 model', () => {
  // The columns are the model, the changes to its new node, the price in points and the outputs in
  // order. The video rows show a price that follows the length: 13 points for the default 5
  // seconds are 2.6 a second, and 8 seconds cost 8 × 2.6 = 20.8.
  it.each<[string, NodeChanges, string, object[]]>([
    [PAINTER, {}, '3', [{ role: 'main', asset: { width: 1024, height: 1024 } }]],
    ['tessary-image-cloud-pro', { lineId: 'off-peak', aspectRatio: '21:9' }, '4.2', [{ asset: { kind: 'image' } }]],
    [
      'tessary-image-imagine',
      { specId: 'hd', resolution: 'hd', stylize: 250 },
      '12',
      [0, 1, 2, 3].map((index) => ({ role: 'candidate', index })),
    ],
    ['tessary-video-cloud', {}, '13', [{ asset: { height: 720, durationMs: 5000, hasAudio: true } }]],
    ['tessary-torvaline-s1', { audioFormat: 'wav' }, '0.2', [{ asset: { mimeType: 'audio/wav' } }]],
    ['tessary-music-cloud', {}, '6', [{ asset: { mimeType: 'audio/mpeg' } }]],
    [PAINTER, { linked: ['image', 'image'] }, '3', [{ role: 'main' }]],
    ['tessary-image-imagine', { linked: ['image'], imageWeight: 2 }, '8', [{}, {}, {}, {}]],
    [
      'tessary-video-cloud',
      { linked: ['image', 'image'], videoInputMode: 'first_last_frame' },
      '13',
      [{ role: 'main' }],
    ],
    [
      'tessary-video-cloud',
      { linked: ['image', 'audio'], durationId: '8s' },
      '20.8',
      [{ asset: { durationMs: 8000 } }],
    ],
    ['tessary-transcribe-cloud', { linked: ['audio'] }, '0.2', [{ role: 'transcript' }]],
  ])('%s with %j fits one profile, and runs for exactly its quote', async (modelId, changes, price, outputs) => {
    const { prepare, approved, spent } = await start()
    const { quote, run, state } = await approved(await prepare(modelId, changes))
    expect(quote.quote).toMatchObject({ quoteKind: 'exact', exactUserChargePoints: price })
    expect(await run()).toMatchObject({ status: 'materialized', value: { outputs } })
    expect(await spent()).toBe(Number(price))
    // The record outlives the run, so no address that carries an access token may end up in it.
    expect(JSON.stringify(state())).not.toContain('token=')
  })

  it('pays a spec billed by tokens for what it used, below its upper bound', async () => {
    const { prepare, approved, spent } = await start()
    const { quote, run, state } = await approved(
      await prepare('tessary-transcribe-cloud', { linked: ['audio'], specId: 'transcribe-precise' }),
    )
    await run()
    expect(quote.quote).toMatchObject({ quoteKind: 'upper_bound', userChargeLimitPoints: '4.2' })
    // The two parts add up to the quoted limit: 0.39 charged and 3.81 released make 4.2.
    expect(state().status?.billing).toMatchObject({ chargedPoints: '0.39', releasedPoints: '3.81' })
    expect(await spent()).toBe(0.39)
  })
})

describe('a fault never leads to a second create', () => {
  const busy = {
    kind: 'status',
    status: 429,
    body: { ok: false, protocol: 'generation-overview-v4', code: 'RATE_LIMITED' },
  } as const

  // `first` is the outcome under the faults, `recovered` that of a second run by a new runner on
  // the same record. When the lookups fail too, the first run cannot tell whether its task exists
  // and stays unconfirmed; the second finds it. When the create never arrived, the second run
  // stays unconfirmed as well, because sending it again could start and charge a second task.
  it.each<[string, Fault[], first: string, recovered: string, points: number]>([
    ['the answer to the create is dropped', [{ ...CREATE, kind: 'close-after' }], 'materialized', 'materialized', 3],
    ['the answer to the create is cut off', [{ ...CREATE, kind: 'cut-off' }], 'materialized', 'materialized', 3],
    [
      'the lookups are lost too',
      [
        { ...CREATE, kind: 'close-after' },
        { ...LOOKUP, kind: 'close-before', times: 3 },
      ],
      'unconfirmed',
      'materialized',
      3,
    ],
    ['the create never arrives', [{ ...CREATE, kind: 'close-before' }], 'unconfirmed', 'unconfirmed', 0],
    ['the create meets a 500', [{ ...CREATE, kind: 'status' }], 'unconfirmed', 'unconfirmed', 0],
    ["the create's token is refused", [{ ...CREATE, kind: 'token-refused' }], 'unconfirmed', 'unconfirmed', 0],
    ["a read's token is refused", [{ ...TASK_READ, kind: 'token-refused' }], 'materialized', 'materialized', 3],
    ['two reads are rate limited', [{ ...TASK_READ, ...busy, times: 2 }], 'materialized', 'materialized', 3],
    ['three reads are rate limited', [{ ...TASK_READ, ...busy, times: 3 }], 'materialized', 'materialized', 3],
    [
      'a gateway page answers a read',
      [{ ...TASK_READ, kind: 'wrong-shape', body: '<html>' }],
      'materialized',
      'materialized',
      3,
    ],
    ['the task fails', [{ ...CREATE, kind: 'fail-task' }], 'terminal', 'terminal', 0],
  ])('%s', async (_name, faults, first, recovered, points) => {
    const { service, prepare, approved, spent, creates } = await start()
    const { run } = await approved(await prepare(PAINTER))
    faults.forEach(service.addFault)
    expect((await run()).status).toBe(first)
    expect((await run()).status).toBe(recovered)
    // One create across both runs, and 3 points, the quoted price, where a task succeeded.
    expect([creates(), await spent()]).toEqual([1, points])
  })

  it('finds a create whose answer was dropped after both sides have restarted', async () => {
    const { service, startService, prepare, approved, spent } = await start()
    const { run } = await approved(await prepare(PAINTER))
    service.addFault({ ...CREATE, kind: 'close-after' })
    service.addFault({ ...LOOKUP, kind: 'close-before', times: 'always' })
    expect(await run()).toEqual({ status: 'unconfirmed' })
    await service.stop()

    // The new service counts its own requests from zero, so the 0 below means that recovery found
    // the old task without creating one. The lookup fault, set to last, was added to the service
    // that has stopped.
    const restarted = await startService()
    expect(await run({ recoverOnly: true })).toMatchObject({ status: 'materialized' })
    expect([restarted.requests(CREATE).length, await spent()]).toEqual([0, 3])
  })

  it('ends a run whose result has expired, and allows a new one', async () => {
    const { clock, signIn, prepare, approved } = await start()
    const { run, state } = await approved(await prepare(PAINTER))
    // The task has succeeded but its result was not delivered. A new attempt stays forbidden,
    // because the paid result can still be fetched.
    await expect(run({ deliver: () => Promise.reject(new Error('disk full')) })).rejects.toThrow('disk full')
    expect(canStartNewAttempt(state())).toBe(false)
    // Eight days take the result past its expiry on both sides at once. The new sign-in supplies a
    // current session, which the clients read at their next request.
    clock.offset = 8 * 24 * 60 * 60_000
    await signIn()
    expect(await run({ recoverOnly: true })).toMatchObject({
      status: 'terminal',
      state: 'succeeded',
      failureMessage: expect.any(String),
    })
    expect(canStartNewAttempt(state())).toBe(true)
  })
})

describe('the service', () => {
  // Goes through `prepareRequest` again, so that everything derived from the body fits the changed
  // one. The run's ids stay the same unless `changes` replaces them.
  const rewritten = ({ body, selection }: PreparedRequest, changes: Partial<RequestBody>) =>
    prepareRequest({ ...body, ...changes }, selection)

  it('creates one task for a client run id, however often it is asked', async () => {
    const { http, prepare, approved, spent } = await start()
    const prepared = await prepare(PAINTER)
    const { quote } = await approved(prepared)
    const answers = await Promise.all([1, 2, 3].map(() => http.create(prepared, quote)))
    // Which of the three parallel creates wins is not fixed, so the accepted answer is sorted to
    // the front. The two others must name its task id, which tells their senders where the run is.
    const [created, ...others] = answers.toSorted((a, b) => Number(b.ok) - Number(a.ok))
    const refusal = { code: 'GENERATION_RUN_ALREADY_CREATED', requestState: 'existing', taskId: created?.taskId }
    expect(others).toMatchObject([refusal, refusal])
    // The same client run id with another prompt is a conflict, not a repetition.
    const another = rewritten(prepared, { input: { ...prepared.body.input, prompt: '另一张' } })
    expect(await http.quote(another)).toMatchObject({ code: 'GENERATION_RUN_CONFLICT' })
    expect(await spent()).toBe(3)
  })

  it('refuses what a quote does not cover', async () => {
    const { http, prepare } = await start()
    const prepared = await prepare(PAINTER)
    const { input, budget } = prepared.body
    const references = [{ assetId: crypto.randomUUID(), sha256: 'a'.repeat(64), role: 'image_reference' }] as const
    // 2.99 is just below the price of 3. The reference is well formed, with 64 hex digits, but its
    // random id belongs to no uploaded asset.
    const cases: [Partial<RequestBody>, string][] = [
      [{ budget: { ...budget, maxUserChargePoints: '2.99' } }, 'GENERATION_CHARGE_LIMIT_EXCEEDED'],
      [{ input: { ...input, references } }, 'GENERATION_REFERENCE_UNAVAILABLE'],
      [{ fundingContext: { protocol: 'model-task-v2', taskId: 'task' } }, 'MODEL_TASK_NOT_FOUND'],
    ]
    for (const [changes, code] of cases)
      expect(await http.quote(rewritten(prepared, changes))).toMatchObject({ code, requestState: 'not_created' })
  })

  it('refuses a create with an expired quote, and one after a stop, as certainly not created', async () => {
    const { access, clock, http, prepare, approved, spent } = await start()
    const prepared = await prepare(PAINTER)
    const { quote, run, runner } = await approved(prepared)
    clock.offset = 121_000
    // This client reads the real time and is 121 seconds behind the service, so by its own clock
    // the quote is still fresh. The refusal therefore has to come from the service, which alone
    // can say for certain that nothing was created.
    const slowClock = createGenerationRunV2Http({ ...access, now: Date.now })
    expect(await slowClock.create(prepared, quote)).toMatchObject({
      code: 'GENERATION_QUOTE_STALE',
      requestState: 'not_created',
    })
    // With the clock back, the quote is valid again. The run below then fails to submit because of
    // the stop, not because of an expired quote.
    clock.offset = 0
    expect(await http.stop(prepared, cancelId(prepared))).toMatchObject({ stopState: 'no_task' })
    expect(await run()).toMatchObject({ status: 'not-submitted' })
    expect((await runner().stop()).stop?.ack?.stopState).toBe('no_task')
    expect(await spent()).toBe(0)
  })

  it('lets work that has begun go on after a stop, and hands its result to a recovery only', async () => {
    const { service, http, prepare, approved } = await start()
    const prepared = await prepare(PAINTER)
    const { run, runner, state } = await approved(prepared)
    const leave = new AbortController()
    // Keeps the task from finishing until `release`, so that the stop surely meets work in
    // progress. The run itself is left as soon as its task is known, and the record keeps that
    // task.
    service.addFault({ ...CREATE, kind: 'hold-task' })
    await run({ signal: leave.signal, onTask: () => leave.abort() })
    const task = knownTask(state())
    await expect.poll(() => http.status(task), { timeout: 30_000 }).toMatchObject({ state: 'running' })
    const running = await http.status(task)
    expect(running.ok && (await http.result(task, running))).toMatchObject({ code: 'GENERATION_RESULT_NOT_READY' })
    expect(await http.stop(prepared, cancelId(prepared), task[2])).toMatchObject({ stopState: 'accepted_continues' })
    await runner().stop()
    await runner().authorizeRecovery('recovery')
    service.release()
    // After the stop, a plain recovery learns that a result exists but does not receive it. The id
    // authorised above has to be given as well.
    expect(await run({ recoverOnly: true })).toMatchObject({ status: 'result-pending' })
    expect(await run({ recoverOnly: true, recoveryId: 'recovery' })).toMatchObject({ status: 'materialized' })
  })
})

// The fault's fields override the default `kind: 'status'`, so the first two rows change just the
// number. A delay of 0 ms lets the request through unharmed; that row fails because of the
// profile's outdated `capabilityRevision`, not because of the transport.
it.each<[string, Partial<Fault>]>([
  ['UNSUPPORTED', { status: 404 }],
  ['RESPONSE', { status: 429 }],
  ['RESPONSE', { kind: 'wrong-shape', body: '<html>' }],
  ['UNCONFIRMED', { kind: 'cut-off' }],
  ['CAPABILITY_STALE', { kind: 'delay', milliseconds: 0 }],
])('a price bound fails as %s with the fault %j', async (reason, fault) => {
  const { service, access, session } = await start()
  const profile = {
    id: '1k.picture',
    specId: '1k',
    capabilityRevision: 'of-an-older-catalogue',
    selection: { mode: 'auto' },
  } as const
  service.addFault({ kind: 'status', path: PRICE_BOUND_PATH, ...fault })
  const asking = createPriceBoundHttp(access).observe(
    requestFor({ binding: { appId: session().appId, modelId: PAINTER }, profile }),
  )
  // `toThrow` with a string looks for a substring, so the reason has to appear in the message
  // right after the prefix.
  await expect(asking).rejects.toThrow(`GENERATION_PRICE_BOUND_${reason}`)
})
