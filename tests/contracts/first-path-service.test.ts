/*
 * Exercises the service's first run path over real HTTP: quotes, runs, charges, refunds,
 * cancellation, streaming, grid actions and uploads. Small builders make request bodies, and setUp
 * wraps a signed-in connection with helpers that post, poll a task to its end and read the
 * billing. Most tests post a body, wait for the final answer and compare it with the wallet.
 * Requests are made with the session of the moment, so signing in as someone else changes who is
 * asking.
 */
import { createHash } from 'node:crypto'
import sharp from 'sharp'
import { describe, expect, it } from 'vitest'
import type { TaskAnswer } from '#service/first-path/task-answers.ts'
import { writeMp3 } from '#service/media/sound.ts'
import { ACCOUNT_CHANNELS as CHANNELS } from '#shared/bridge/account.ts'
import { until } from '../support/until.ts'
import { connectSignedIn } from './connection.ts'

const RUN = '/runtime/run'
/**
 * The last argument is spread over the whole body, so it can add a field such as lineId or replace
 * modelId and taskType. The refusal cases depend on that order.
 */
const body = (capability: string, modelId: string, task: string, input: object = {}, rest: object = {}) => ({
  appId: 'tessary_corvelune',
  capability,
  modelId: `tessary-${modelId}`,
  taskType: `content-node.${task}`,
  input: { prompt: '黄昏的海边', ...input },
  ...rest,
})
/**
 * Options of a picture lie beside the input, while the first argument of a video goes into the
 * input. An aspect ratio and a duration therefore sit at different levels of the body.
 */
const picture = (rest?: object) => body('image', 'image-sketch', 'image.generate', {}, rest)
const video = (input: object, rest?: object) => body('video', 'video-motion', 'video.generate', input, rest)
const GRID = body('image', 'image-quartet', 'image.generate')
const TEXT = body('assistant', 'text-writer', 'text.generate')

async function setUp() {
  const connection = await connectSignedIn()
  const { cloud, session, service } = connection
  // The session is looked up for each request, because registering a second account during a test
  // replaces it.
  const get = (path: string) => cloud.client.cloudFetch(session(), path)
  const post = (path: string, sent: object) =>
    cloud.client.cloudFetch(session(), path, { method: 'POST', body: sent }) as Promise<TaskAnswer>
  return {
    ...connection,
    get,
    post,
    billing: () => cloud.client.getCloudBillingDetails(session()),
    // Polls until the status is neither queued nor running and gives back that last answer, so
    // failed and canceled tasks are returned too.
    ended: ({ taskId }: TaskAnswer) =>
      until('the end of the task', async () => {
        const answer = (await get(`/runtime/tasks/${taskId}?poll=true`)) as TaskAnswer
        return !['queued', 'running'].includes(answer.status) && answer
      }),
    // For answers that a test must see as they are sent, such as a stream or a status code. No
    // content type is set here, since fetch has to write the boundary of a form itself.
    postRaw: (path: string, content: string | FormData, headers = {}) =>
      fetch(service.baseUrl + path, {
        method: 'POST',
        headers: { authorization: `Bearer ${session().accessToken}`, ...headers },
        body: content,
      }),
  }
}

const download = async (url = '') => Buffer.from(await (await fetch(url)).arrayBuffer())
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')
const metadataPath = (id: string) => `/runtime/assets/${id}/metadata?inputMediaProtocol=runtime-media-input-v1`

describe('a run', () => {
  // An empty object in a list of assets asks just for an asset to be there, but the length of the
  // list must agree. The prices can be worked back: 33 characters of speech for 0.132 points is
  // 0.004 each, and 8 seconds of video for 9.6 points is 1.2 a second.
  it.each([
    ['picture', picture({ aspectRatio: '16:9' }), 2, [{ mimeType: 'image/png', width: 1376, height: 774 }]],
    ['picture on a chosen line', body('image', 'image-studio', 'image.generate', {}, { lineId: 'economy' }), 3.2, [{}]],
    ['grid', GRID, 6, [{ width: 2048 }, { width: 1024 }, {}, {}, {}]],
    [
      'clip',
      video({ durationSeconds: 8, audioEnabled: true }, { specId: '480p' }),
      9.6,
      [{ width: 854, durationMs: 8000 }],
    ],
    [
      'speech',
      body('audio', 'speech-narrator', 'audio.generate', { prompt: '字'.repeat(33), format: 'wav' }),
      0.132,
      [{ mimeType: 'audio/wav' }],
    ],
    ['music', body('audio', 'music-score', 'audio.music.generate'), 5, [{ mimeType: 'audio/mpeg' }]],
    [
      'transcript',
      body('audio', 'transcribe-scribe', 'audio.transcribe', { audioUrl: 'https://a.test/a.mp3' }),
      0.5,
      [],
    ],
  ])('for a %s costs what was quoted and gives what was announced', async (_name, request, costPoints, assets) => {
    const { get, post, ended, billing } = await setUp()
    expect(await post('/runtime/quote', request)).toMatchObject({ ok: true, costPoints, quoteKind: 'exact' })
    const result = await ended(await post(RUN, request))
    expect(result).toMatchObject({ status: 'succeeded', assets, output: expect.stringContaining('示例') })
    // The size and the hash are taken from the downloaded bytes, so an answer that describes other
    // content than it delivers would fail.
    for (const { id, url, sizeBytes } of result.assets ?? []) {
      const bytes = await download(url)
      expect(bytes.length).toBe(sizeBytes)
      expect(await get(metadataPath(id))).toMatchObject({ asset: { sha256: sha256(bytes) } })
    }
    // The expected balance is worked out in thousandths of a point. A cost of 2 gives (10,000,000
    // - 2,000) / 1000 = 9998.
    expect(await billing()).toMatchObject({
      items: [{ costPoints, status: 'succeeded' }],
      wallet: { balance: (10_000_000 - costPoints * 1000) / 1000 },
    })
  })

  it.each([
    [picture({ surprise: true }), 'INVALID_REQUEST'],
    [picture({ modelId: 'gone' }), 'MODEL_NOT_FOUND'],
    [picture({ aspectRatio: '7:1' }), 'INPUT_NOT_SUPPORTED'],
    [picture({ taskType: 'content-node.video.generate' }), 'TASK_TYPE_NOT_ALLOWED'],
    [picture({ referenceAssets: [{ type: 'video', url: 'https://a.test/a.mp4' }] }), 'INPUT_NOT_SUPPORTED'],
    [picture({ modelId: 'tessary-image-studio', lineId: 'economy', specId: '4k' }), 'MODEL_LINE_SPEC_NOT_AVAILABLE'],
    [video({ videoInputMode: 'first_last_frame' }), 'INPUT_NOT_SUPPORTED'],
  ])('of %j is refused with %s and costs nothing', async (request, code) => {
    const { post, billing } = await setUp()
    await expect(post(RUN, request)).rejects.toMatchObject({ code })
    // A refusal must leave no billing entry at all, not merely one that was given back.
    expect((await billing()).items).toEqual([])
  })

  it('is refused once the points are spent, and is hidden from other accounts', async () => {
    const { service, page, get, post, billing } = await setUp()
    // Keeps the first account's task unfinished, so that it still exists when the new account asks
    // for it.
    service.addFault({ kind: 'hold-task', path: RUN, times: 'always' })
    const { taskId } = await post(RUN, picture())
    await page.request(CHANNELS.register, {
      username: 'writer',
      password: 'long enough',
      inviteCode: service.inviteCode,
    })
    // The session now belongs to the new account. The task is reported as not found, which does
    // not reveal that it exists.
    await expect(get(`/runtime/tasks/${taskId}`)).rejects.toMatchObject({ statusCode: 404 })
    const costly = video({ durationSeconds: 15 }, { specId: '1080p' })
    // The new account starts with 1000 points and a run costs 72. Thirteen runs take 936 and leave
    // 64, which is too little for a fourteenth.
    for (let run = 0; run < 13; run += 1) await post(RUN, costly)
    await expect(post(RUN, costly)).rejects.toMatchObject({ statusCode: 402 })
    expect((await billing()).wallet?.balance).toBe(1000 - 13 * 72)
  })

  it('gives the points back when it fails or is cancelled, and cannot be cancelled after its end', async () => {
    const { service, page, post, ended, billing } = await setUp()
    // Faults are used up in the order they were added, so the first run fails and the second is
    // held.
    service.addFault({ kind: 'fail-task', path: RUN })
    service.addFault({ kind: 'hold-task', path: RUN })
    const failed = await ended(await post(RUN, picture()))
    const held = await post(RUN, picture())
    expect(await page.request(CHANNELS.cancelCloudRuntimeTask, held)).toMatchObject({ ok: true })
    // Released after the cancellation, to show that a task which is let go afterwards still ends
    // as canceled.
    service.release()
    expect([failed.status, (await ended(held)).status]).toEqual(['failed', 'canceled'])
    expect(await page.request(CHANNELS.cancelCloudRuntimeTask, failed)).toEqual({
      ok: false,
      error: '任务已经结束，无法取消。',
    })
    // Both runs cost points when they were posted, and the full starting balance shows that both
    // amounts came back.
    expect((await billing()).wallet?.balance).toBe(10_000)
  })

  it('goes on after a restart of the service and is charged once', async () => {
    const { service, startService, post, ended, billing } = await setUp()
    service.addFault({ kind: 'hold-task', path: RUN })
    // The clientRunId is what lets the service recognise the request when it is posted again.
    const request = picture({ clientRunId: 'run-1' })
    const task = await post(RUN, request)
    // The task is still held when the service stops, so its end can come only after the restart.
    await service.stop()
    await startService()
    expect(await post(RUN, request)).toMatchObject({ taskId: task.taskId, idempotentReplay: true })
    // The same id with a different body is a conflict. Answering it with the earlier task would
    // hand out a picture of the wrong shape.
    await expect(post(RUN, { ...request, aspectRatio: '3:4' })).rejects.toMatchObject({ statusCode: 409 })
    expect((await ended(task)).assets).toHaveLength(1)
    expect((await billing()).items).toHaveLength(1)
  })

  it('streams the very text that it otherwise answers whole', async () => {
    const { post, postRaw } = await setUp()
    const response = await postRaw(RUN, JSON.stringify({ ...TEXT, stream: true }), {
      'content-type': 'application/json',
    })
    const data = (await response.text())
      .split('\n')
      .filter(Boolean)
      .map((line) => line.slice('data: '.length))
    // The stream is read from its end: first the closing mark, then the billing event. What
    // remains are the pieces of text, so the two pops must stay in this order.
    expect(data.pop()).toBe('[DONE]')
    const events = data.map((line) => JSON.parse(line) as { delta?: string })
    expect(events.pop()).toMatchObject({ billing: { billingMode: 'token' } })
    // This posts a second, separate run, so the comparison also needs the service to give the same
    // text for the same request.
    expect(events.map(({ delta }) => delta).join('')).toBe((await post(RUN, TEXT)).output)
  })

  it('enlarges a candidate of a finished grid, and of nothing else', async () => {
    const { post, ended } = await setUp()
    const upscale = ({ taskId }: TaskAnswer) =>
      post('/runtime/midjourney/actions', { appId: GRID.appId, parentTaskId: taskId, action: 'upscale', index: 2 })
    // Read from the inside out: the grid is run to its end, then one candidate is enlarged, and
    // that task is awaited as well.
    const enlarged = await ended(await upscale(await ended(await post(RUN, GRID))))
    expect(await sharp(await download(enlarged.assets?.[0]?.url)).metadata()).toMatchObject({ width: 2048 })
    // The enlarged picture is a finished task too, but it is no grid and so has no candidates to
    // act on.
    await expect(upscale(enlarged)).rejects.toMatchObject({ statusCode: 409 })
  })
})

it('measures an upload by its bytes and hands it out only with its token', async () => {
  const { get, postRaw } = await setUp()
  // The bytes are MP3, while the form below calls them WAV in both its type and its file name. The
  // answer must report audio/mpeg, as found in the content.
  const { bytes, durationMs } = writeMp3('voice', 2)
  function upload(kind: string) {
    const form = new FormData()
    form.set('file', new Blob([new Uint8Array(bytes)]), 'a.wav')
    const fields = { kind, purpose: 'runtime_reference', mimeType: 'audio/wav', filename: 'a.wav' }
    for (const [name, value] of Object.entries(fields)) form.set(name, value)
    return postRaw('/runtime/assets/upload', form)
  }
  const { asset } = (await (await upload('audio')).json()) as { asset: { id: string; url: string } }
  expect(await get(metadataPath(asset.id))).toMatchObject({
    asset: { mimeType: 'audio/mpeg', sha256: sha256(bytes), durationMs, width: null },
  })
  expect(await download(asset.url)).toEqual(bytes)
  // One more character at the end of the address is enough for a refusal.
  expect((await fetch(`${asset.url}0`)).status).toBe(403)
  // The same sound declared as an image is rejected, so the declared kind has to agree with the
  // content.
  expect((await upload('image')).status).toBe(415)
})
