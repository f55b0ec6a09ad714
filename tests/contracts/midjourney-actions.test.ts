/*
 * Runs the reader of image actions and its HTTP client against a local service. The set-up buys
 * one run, saves its third output in a canvas node and hands back tools that share one clock
 * object, so moving clock.ahead moves time for service and client together. Some tests take the
 * whole path, from grant and node through the saved picture to the service, while others call the
 * HTTP client or the quote route directly. Faults are queued before the call that should meet
 * them, and the service's list of requests shows what was really sent.
 */
import { describe, expect, it } from 'vitest'
import { startStorage, succeeded } from '#main/storage/grants/testing.ts'
import { createMjActionReader } from '#main/generation/manual/actions/action-reader.ts'
import { createManualAccount } from '#main/generation/manual/account.ts'
import { createManualGenerationTarget } from '#main/generation/manual/saved-node.ts'
import { createGenerationFileJobs } from '#main/generation/delivery/worker/file-jobs.ts'
import { resolveHarnessModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { createMjActionHttp } from '#main/generation/runs/v2/actions/action-http.ts'
import { fromOutput } from '#main/generation/records/references/media-origin.ts'
import { jsonRequestHeaders } from '#main/generation/runs/v2/run/json-exchange.ts'
import { preparedFor } from '#main/generation/runs/v2/testing.ts'
import { putFile, testCanvas } from '#main/storage/projects/testing.ts'
import { MODELS } from '#service/catalog/models.ts'
import type { Fault } from '#service/control/faults.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import type { ActionProtocol } from '#shared/models/midjourney/image-actions.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { QUOTE_HEADER, type ResultAsset, RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import { until } from '../support/until.ts'
import { connectSignedIn } from './connection.ts'

const MODEL_ID = 'tessary-image-imagine'
const DAY_MS = 86_400_000
/**
 * One pattern both counts requests and routes faults, so a fault meets the same requests that the
 * tests count.
 */
const TASK_READ = { method: 'GET', path: `${RUN_ROOT}/tasks/*` }

/** Four paid candidates at the local service, and a saved canvas whose node has the third in an earlier version. */
async function start() {
  // The object is shared and now reads it at each call, so a later change to ahead reaches
  // everything already built with now.
  const clock = { ahead: 0 }
  const now = () => Date.now() + clock.ahead
  const { cloud, service, session, signIn } = await connectSignedIn({ now })
  const { appId } = session()
  const itemOf = (id: string) => ({
    id,
    model: id,
    title: '绘',
    capability: 'image',
    accessType: 'cloud',
    cloud: { appId, modelId: MODEL_ID },
  })
  // The pool is changed during a test. Settings are built anew from it at each read, so a change
  // shows at the next read without building the reader again.
  const pool = { items: [itemOf('own')] }
  const readSettings = () => ({ cloud: session(), model: normalizeModelConfig({ pool }) })
  const account = createManualAccount({ cloud, readSettings })
  const accountDigest = account.digest()

  // The presence of content decides between POST and GET. The status is not checked, so a refusal
  // comes back as a record whose code a test can match.
  async function call(path: string, content?: object, quoteId = '') {
    const body = content && JSON.stringify(content)
    const headers = { ...jsonRequestHeaders(session().accessToken, body), [QUOTE_HEADER]: quoteId }
    const url = service.baseUrl + RUN_ROOT + path
    return asRecord(await (await fetch(url, body ? { method: 'POST', headers, body } : { headers })).json())
  }

  function bodyFor(profile: RunInputProfile, changes: Partial<RequestBody>) {
    const { modelId, capabilityRevision } = profile
    // The changes are spread last, so a test can replace any of these fields, the budget included.
    const budget = { currency: 'points', maxUserChargePoints: '8', maxCreateRequests: 1 } as const
    return preparedFor(profile, { appId, modelId, capabilityRevision, budget, ...changes }).body
  }

  const first = bodyFor(MODELS.find(({ id }) => id === MODEL_ID)!.inputProfiles![0]!, {})
  // The inner call runs first: it quotes the body, and the quote's id then goes out with the same
  // body to create the run.
  const taskId = asText((await call('', first, asText(asRecord((await call('/quote', first)).quote).id))).taskId)
  // An answer without ok true becomes undefined, which keeps the polling going until the run has
  // its result.
  const result = await until('the candidates', async () => {
    const answer = await call(`/tasks/${taskId}/result?appId=${appId}`)
    return answer.ok === true ? answer : undefined
  })
  // Index 2 is the third output, which is why the tests expect a candidate with index 2.
  const asset = asRecord(asList(result.outputs)[2]).asset as ResultAsset
  const picture = {
    ...asset,
    id: 'third',
    type: 'image',
    contentSha256: asset.sha256,
    parentTaskId: taskId,
    cloudMediaOriginJson: fromOutput({ accountDigest, appId, taskId, resultExpiresAt: asset.expiresAt, asset }),
  } as const

  const project = startStorage()
  const node = generationNode('node', 'image', {
    modelId: 'own',
    locked: true,
    artifactVersions: [{ assets: [picture] }],
  })
  // The canvas file has to exist before the project opens it, as every read names the grant that
  // this opening returns.
  putFile(project.canvasPath('a'), testCanvas('a', { v2Canvas: { nodes: [node] } }))
  const rootGrantId = await project.open('a')
  const reader = createMjActionReader({
    storage: project.storage,
    account,
    readSettings,
    clock: now,
    viewOf: createManualGenerationTarget({ ...project, jobs: createGenerationFileJobs({}), bootId: 'boot' }),
    modelBinding: (kind, modelItemId) => resolveHarnessModelBinding(readSettings(), kind, modelItemId),
  })
  // The set-up has itself quoted, created and polled. Without this, its requests would be counted
  // along with those of the test.
  service.clearRequests()
  return {
    service,
    clock,
    signIn,
    picture,
    call,
    bodyFor,
    access: account.accessFor(accountDigest),
    // Every id gets the same cloud model, so pools made here differ only in their local item ids.
    usePool: (...ids: string[]) => void (pool.items = ids.map(itemOf)),
    client: (protocol: ActionProtocol) => createMjActionHttp({ ...account.accessFor(accountDigest), protocol, now }),
    read: (changes: object = {}) =>
      reader(project.page.event(), { rootGrantId, nodeId: 'node', assetId: 'third', ...changes }),
  }
}

describe('the open actions of a saved picture', () => {
  it('are asked for once in 30 seconds, and name the candidate and its model', async () => {
    const { read, service, clock } = await start()
    // Both reads begin before either has an answer. The second one's answer is checked, and the
    // single request counted below shows that it shared the first one's.
    const answer = succeeded((await Promise.all([read(), read()]))[1])
    expect(answer).toMatchObject({ origin: { role: 'candidate', index: 2 }, modelItemId: 'own', modelTitle: '绘' })
    expect(answer.discovery.actions).toHaveLength(5)
    expect(service.requests(TASK_READ)).toHaveLength(1)
    // The jump puts the next read at least 30,000 ms after the first, where the kept answer no
    // longer serves and a second request must go out.
    clock.ahead = 30_000
    succeeded(await read())
    expect(service.requests(TASK_READ)).toHaveLength(2)
  })

  it('say why there are none, and a failure is not remembered', async () => {
    const { read, service, clock, usePool, signIn } = await start()
    const refusal = (status: number, code: string): Fault => ({
      kind: 'status',
      status,
      body: { ok: false, protocol: 'mj-actions-v4', code },
    })
    // Status and code count together: RATE_LIMITED is told as a rate limit with 429, but with 404
    // it becomes an unavailable connection.
    const faults: [Fault, string][] = [
      [refusal(404, 'MJ_ACTION_SOURCE_NOT_FOUND'), 'MJ_ACTION_SOURCE_NOT_FOUND'],
      [refusal(409, 'MJ_ACTION_SOURCE_CHANGED'), 'MJ_ACTION_SOURCE_CHANGED'],
      [refusal(429, 'RATE_LIMITED'), 'MJ_ACTION_RATE_LIMITED'],
      [refusal(404, 'RATE_LIMITED'), 'MJ_ACTION_CONNECTION_UNAVAILABLE'],
      [{ kind: 'close-before' }, 'MJ_ACTION_CONNECTION_UNAVAILABLE'],
      [{ kind: 'wrong-shape', body: { ok: true } }, 'MJ_ACTION_READ_UNAVAILABLE'],
    ]
    for (const [fault, errorCode] of faults) {
      // Each fault is spent by one read, since nothing clears them and a later read succeeds.
      // Every round expects another fault's error, so a remembered failure would show up as a
      // wrong code.
      service.addFault({ ...fault, ...TASK_READ })
      expect(await read()).toMatchObject({ ok: false, errorCode })
    }
    expect(await read({ assetId: 'unknown' })).toMatchObject({ errorCode: 'MJ_ACTION_LOCAL_SOURCE_UNAVAILABLE' })
    // Both items lead to the same cloud model, yet the node's own item must be chosen although it
    // comes second.
    usePool('other', 'own')
    expect(await read()).toMatchObject({ modelItemId: 'own' })
    // With the node's item gone, others for the same cloud model are not taken in its place.
    usePool('other', 'third')
    expect(await read()).toMatchObject({ errorCode: 'MJ_ACTION_NOT_AVAILABLE' })
    // Eight days on, an expired source is no failure: the read succeeds, with a null origin and a
    // reason in the discovery. The new sign-in gives a session that fits the moved clock.
    clock.ahead = 8 * DAY_MS
    await signIn()
    expect(await read()).toMatchObject({ ok: true, origin: null, discovery: { reasonCode: 'SOURCE_EXPIRED' } })
  })
})

it('drops a discovery that arrives after a switch of accounts', async () => {
  const { access, picture, service } = await start()
  // Tells the real account until a task read has reached the service, and another one from then
  // on. The switch thus falls between the request and the use of its answer, and only a client
  // that reads the connection again can notice it.
  async function readConnection() {
    const connection = await access.readConnection()
    return service.requests(TASK_READ).length > 0 ? { ...connection, accountId: 'other' } : connection
  }
  const http = createMjActionHttp({ ...access, readConnection, protocol: 'mj-actions-v4' })
  await expect(http.fromStoredAsset(picture)).rejects.toThrow('ACTION_ACCOUNT')
})

describe('the service', () => {
  it('is asked by result under the older protocols, once the catalogue has opened them', async () => {
    const { client, picture, service } = await start()
    const { origin, discovery } = await client('mj-actions-v3').fromStoredAsset(picture)
    expect(await client('mj-actions-v3').read(origin!)).toMatchObject({ revision: discovery.revision })
    // The other fields still describe candidate 2, so index 1 contradicts them and is refused as a
    // changed source.
    await expect(client('mj-actions-v3').read({ ...origin!, index: 1 })).rejects.toThrow('ACTION_SOURCE_CHANGED')
    // A protocol without support for the source gives a discovery with a reason, not an error.
    expect(await client('mj-actions-v2').read(origin!)).toMatchObject({ reasonCode: 'SOURCE_UNSUPPORTED' })

    service.clearRequests()
    // With the catalogue unreadable, the client must refuse before it asks about the task; the
    // empty list of task reads below proves that order.
    service.addFault({ kind: 'wrong-shape', path: '/client/model-catalog', body: { ok: true } })
    await expect(client('mj-actions-v3').read(origin!)).rejects.toThrow('ACTION_NOT_OPEN')
    expect(service.requests(TASK_READ)).toEqual([])
  })

  it('holds a picture and an action request against the source', async () => {
    const { client, picture, call, bodyFor, clock, signIn } = await start()
    const http = client('mj-actions-v4')
    const { origin, discovery } = await http.fromStoredAsset(picture)
    await expect(http.read({ ...origin!, assetId: 'other' })).rejects.toThrow('ACTION_SOURCE_NOT_FOUND')
    // The asset id is right here and only the digest differs, which tells a changed source from
    // one not found.
    await expect(http.read({ ...origin!, sha256: '0'.repeat(64) })).rejects.toThrow('ACTION_SOURCE_CHANGED')

    const { profile, action, inheritedParameters: parameters } = discovery.actions[0]!
    // The defaults describe the true source, so each call below spoils at most one thing and its
    // refusal can have only that cause.
    function quote({ taskId = origin!.taskId, discoveryRevision = discovery.revision! }) {
      const source = { taskId, resultDigest: origin!.resultDigest, role: 'candidate', candidateIndex: 2 } as const
      const actionContext = {
        protocol: 'mj-actions-v4',
        action,
        source,
        discoveryRevision,
        promptMode: 'inherit',
      } as const
      const input = { prompt: '', references: [], parameters }
      return call('/quote', bodyFor(profile, { clientRunId: 'run-2', input, actionContext }))
    }
    expect(await quote({})).toMatchObject({ quote: { exactUserChargePoints: '8' } })
    expect(await quote({ taskId: 'other' })).toMatchObject({ code: 'MJ_ACTION_UNAVAILABLE' })
    expect(await quote({ discoveryRevision: `mja4-${'0'.repeat(40)}` })).toMatchObject({
      code: 'MJ_ACTION_DISCOVERY_STALE',
    })
    clock.ahead = 8 * DAY_MS
    await signIn()
    // The same request that was priced above is now refused, and requestState tells the client
    // that nothing was created.
    expect(await quote({})).toMatchObject({ code: 'MJ_ACTION_SOURCE_EXPIRED', requestState: 'not_created' })
  })
})
