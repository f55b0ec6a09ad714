/*
 * Puts the video protocol and the two image protocols through the same three tests, each hidden
 * behind a `Caller` that builds the request body and knows the price. Every test signs in anew,
 * prepares and quotes `run:1`, and then creates, looks up, follows or stops it while the service
 * is told to fail in a chosen way. The prepared request, the quote and the task handle are carried
 * from step to step, because later client calls take them again. What a run cost is read from the
 * wallet as a difference, not from the run's own replies.
 */
import { describe, expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { accountDigest } from '#main/platform/http/guarded-request.ts'
import { createImageRunHttp, imageCodec } from '#main/generation/runs/older/image-http.ts'
import { createGenerationRunHttp } from '#main/generation/runs/older/media-http.ts'
import type { RunClient, RunRecords } from '#main/generation/runs/older/run-client.ts'
import { ACCOUNT_CHANNELS } from '#shared/bridge/account.ts'
import type { ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import { freezeGenerationCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import { taskHandle } from '#shared/models/protocols/run-v1/replies.ts'
import { prepareRequest, ROOT } from '#shared/models/protocols/run-v1/request.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { until } from '../support/until.ts'
import { connectSignedIn } from './connection.ts'
import { openFundingTask } from './funding-task.ts'

type Connection = Awaited<ReturnType<typeof connectSignedIn>>

/**
 * Narrows the replies to the fields read below, so that clients with different record types fit
 * one `RunClient`. The literal `ok` values are what lets `accepted` tell an answer from a refusal.
 */
interface Records extends RunRecords {
  readonly quote: RunRecords['quote'] & { readonly ok: true }
  readonly ack: { readonly ok: true; readonly taskId: string }
  readonly status: { readonly ok: true; readonly state: string; readonly billing: { readonly state: string } }
  readonly result: { readonly ok: true; readonly assets: readonly { readonly url: string; readonly sha256: string }[] }
  readonly error: { readonly ok: false; readonly code: string }
}

/** One protocol, as far as its life cycle is the same as the others'. */
interface Caller {
  readonly client: RunClient<Records>
  readonly root: string
  readonly price: number
  readonly prepare: (clientRunId: string, maxUserChargePoints?: string) => Records['prepared']
  /**
   * A parameter of type `never` lets each protocol's function fit here, whatever acknowledgement
   * it takes; `follow` casts its `ack` to match.
   */
  readonly taskHandle: (ack: never) => Records['handle']
}

const budgetOf = (maxUserChargePoints: string) => ({ currency: 'points', maxUserChargePoints, maxCreateRequests: 1 })

/**
 * The digest is computed once, from the account signed in now, while `readConnection` reads the
 * session anew at each call. The media client and the image client need different digest
 * functions, hence the parameter.
 */
function accessOf({ session }: Connection, digestOf: typeof accountDigest) {
  const readConnection = () => ({ ...session(), accountId: session().user!.id })
  return { readConnection, expectedAccountDigest: digestOf(readConnection()), allowLoopback: true }
}

async function mediaCaller(connection: Connection): Promise<Caller> {
  const { models } = await connection.cloud.getCloudModelCatalog(connection.session())
  const { runtime, generationRun: capability } = freezeGenerationCatalogModel(
    models.find((model) => model.generationRun?.protocol === 'generation-run-v1'),
  )
  // Goes into the body and into what `prepareRequest` compares it with, so both name the same
  // model.
  const naming = { appId: runtime.appId, modelId: runtime.modelId, specId: runtime.defaultSpecId }
  const input = {
    profile: 'video.text-v1',
    prompt: '云海',
    aspectRatio: '16:9',
    durationSeconds: 5,
    audioEnabled: false,
  }
  const body = {
    protocol: capability.protocol,
    ...naming,
    capabilityRevision: capability.revision,
    mediaKind: 'video',
    fundingContext: await openFundingTask(connection),
    input,
  }
  return {
    client: createGenerationRunHttp(accessOf(connection, modelAccountDigest)) as unknown as Caller['client'],
    root: ROOT,
    price: 4,
    // The default of 10 points lies above both prices, 4 and 2, so a budget refuses a run only
    // where a test passes a lower one.
    prepare: (clientRunId, most = '10') =>
      prepareRequest({ ...body, clientRunId, budget: budgetOf(most) }, { ...naming, capability }),
    taskHandle,
  }
}

async function imageCaller(protocol: ImageRunProtocol, connection: Connection): Promise<Caller> {
  const { contract, path } = imageCodec(protocol)
  const { appId } = connection.session()
  const catalog = await connection.cloud.client.cloudFetch(
    connection.session(),
    `/client/model-catalog?appId=${appId}&imageRunProtocol=${protocol}`,
  )
  // Takes the first model that carries an `imageRun`; with none, `cleanCapability` is given
  // undefined.
  const model = asList(asRecord(catalog).models)
    .map(asRecord)
    .find(({ imageRun }) => imageRun)
  const capability = contract.cleanCapability(model?.imageRun)
  const naming = { appId, modelId: model?.id, specId: '1k' }
  const input = { prompt: '雪山', aspectRatio: '16:9', imageCount: 1 }
  // A protocol that is not funded gets no `fundingContext` key at all, since spreading `false`
  // adds nothing.
  const body = {
    protocol,
    ...naming,
    capabilityRevision: capability.revision,
    input,
    ...(contract.isFunded && { fundingContext: await openFundingTask(connection) }),
  }
  return {
    client: createImageRunHttp({ ...accessOf(connection, accountDigest), protocol }) as unknown as Caller['client'],
    root: path,
    price: 2,
    prepare: (clientRunId, most = '10') =>
      contract.prepareRequest(
        { ...body, clientRunId, budget: budgetOf(most) },
        { ...naming, aspectRatios: ['16:9'], capability },
      ),
    taskHandle: contract.taskHandle,
  }
}

/**
 * Turns a refusal into a thrown error with its code as the message, so a test stops at the step
 * that failed. Steps that are meant to be refused call the client directly instead.
 */
async function accepted<Value extends { readonly ok: true }>(
  answer: Promise<Value | Records['error']>,
): Promise<Value> {
  const value = await answer
  if (!value.ok) throw new Error(value.code)
  return value
}

// `bind` fixes the protocol, which leaves the connection as the one argument of each caller. The
// family is the prefix of the expected codes, and both image protocols share it.
describe.each([
  ['generation-run-v1', 'GENERATION', mediaCaller],
  ['image-run-v1', 'IMAGE', imageCaller.bind(undefined, 'image-run-v1')],
  ['image-run-v2', 'IMAGE', imageCaller.bind(undefined, 'image-run-v2')],
])('a run of %s', (_protocol, family, callerOf) => {
  async function quotedRun() {
    const connection = await connectSignedIn()
    const caller = await callerOf(connection)
    const { client } = caller
    const prepared = caller.prepare('run:1')
    const quote = await accepted(client.quote(prepared))
    // Read after the quote and before any create, so the difference holds what came after the
    // quote.
    const before = connection.session().wallet!.balance

    // Waits for the billing to leave `reserved`, not for the task's state, so that the charge is
    // decided before `spent` compares balances. A failed task passes through here too and must
    // still give an accepted result.
    async function follow(ack: Records['ack']) {
      const task = [prepared, quote, caller.taskHandle(ack as never)] as const
      const status = () => accepted(client.status(...task))
      await until('the end of the task', async () => (await status()).billing.state !== 'reserved')
      return { status: await status(), result: await accepted(client.result(...task, await status())) }
    }

    // The profile is requested first and its answer dropped; the balance then comes from the
    // session. A wallet that goes from 100 to 96 gives 4.
    async function spent() {
      await connection.page.request(ACCOUNT_CHANNELS.getProfile)
      return before - connection.session().wallet!.balance
    }

    return { ...caller, service: connection.service, prepared, quote, follow, spent }
  }

  it('is found by lookup when its create lost the answer, delivers its file and is charged once', async () => {
    const { client, service, root, prepared, quote, follow, spent, price } = await quotedRun()
    // The create takes effect although its answer is lost, as the lookup below shows by finding a
    // task. The client therefore rejects with `unknown` and does not claim that nothing was
    // created.
    service.addFault({ kind: 'close-after', method: 'POST', path: root })
    await expect(client.create(prepared, quote)).rejects.toMatchObject({
      code: `${family}_RUN_HTTP_UNCONFIRMED`,
      requestState: 'unknown',
    })
    const ack = await accepted(client.lookup(prepared))
    // Repeating the create with the same prepared request leads back to the task already found,
    // which is why the charge at the end is one price and not two.
    expect(await client.create(prepared, quote)).toMatchObject({
      code: `${family}_RUN_ALREADY_CREATED`,
      taskId: ack.taskId,
    })

    const { url, sha256: announced } = (await follow(ack)).result.assets[0]!
    expect(sha256(new Uint8Array(await (await fetch(url)).arrayBuffer()))).toBe(announced)
    expect(await client.stop(prepared, 'cancel')).toMatchObject({ stopState: 'already_terminal' })
    expect(await spent()).toBe(price)
  })

  it('costs nothing when its task fails', async () => {
    const { client, service, root, prepared, quote, follow, spent } = await quotedRun()
    // Has to be set before the create, whose request it is aimed at.
    service.addFault({ kind: 'fail-task', method: 'POST', path: root })
    expect(await follow(await accepted(client.create(prepared, quote)))).toMatchObject({
      status: { state: 'failed' },
      result: { assets: [] },
    })
    expect(await spent()).toBe(0)
  })

  it('is refused in its own words: over budget, after a stop, without a token', async () => {
    const { client, service, prepare, prepared, quote } = await quotedRun()
    // One point is below either price. The separate id `run:2` keeps this refusal away from
    // `run:1`, which the next steps use.
    expect(await client.quote(prepare('run:2', '1'))).toMatchObject({ code: `${family}_CHARGE_LIMIT_EXCEEDED` })
    expect(await client.lookup(prepared)).toMatchObject({ code: `${family}_RUN_NOT_FOUND` })
    // The order matters: the lookup shows that no task exists yet, the stop closes the id all the
    // same, and the create that follows is refused although its quote was accepted.
    expect(await client.stop(prepared, 'cancel')).toMatchObject({ stopState: 'no_task' })
    expect(await client.create(prepared, quote)).toMatchObject({
      code: `${family}_RUN_CLOSED`,
      requestState: 'not_created',
    })
    // Comes last, because the same lookup that answered `RUN_NOT_FOUND` above is now refused for
    // the token, with a code that has no family prefix.
    service.expireAccessTokens()
    expect(await client.lookup(prepared)).toMatchObject({ code: 'AUTH_REQUIRED' })
  })
})
