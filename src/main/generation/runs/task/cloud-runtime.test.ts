/*
 * Exercises quotes, runs, second-stage actions and the reading of event streams against a service
 * that is faked at `cloudFetch`. Each test queues the replies it needs, then checks the body that
 * was sent, the result that came back, or both. The replies are handed out in the order of the
 * calls, so a test also fixes how many calls it expects. Pictures and uploads go through the real
 * helpers and temporary folders.
 */
import { describe, expect, it, vi } from 'vitest'
import { images } from '#desktop/images.ts'
import { normalizeCloudSettings, type CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { normalizeCloudModelBinding } from '#shared/models/cloud/model-binding.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import type { CloudFetch } from '#main/account/cloud/cloud-request.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { runMidjourneyActionWithCloudRuntime } from './midjourney-actions.ts'
import { runCloudRuntime } from './cloud-run.ts'
import { createNodeExecution } from './node-execution.ts'
import { createUploadCache } from './references/upload-cache.ts'
import type { RuntimeItem } from './runtime-request.ts'
import { quoteCloudRuntime } from './submission/quote.ts'
import { cloudRuntimeSubmissionRetryDecision } from './submission/single-submission.ts'
import { readSSEStream } from './text-stream.ts'

const CLOUD = { accessToken: 'token', appId: 'app' } as CloudSettings
/**
 * The stray spaces and capitals are meant: the quote must come back with `exact` and `points`. The
 * price of 0 shows that a free run is a valid quote.
 */
const PRICE = { ok: true, quoteKind: ' Exact ', billingMode: 'fixed', unit: 'Points', costPoints: 0 }
const LINES = { routingMode: 'user_select', lineOptions: [{ id: 'a', name: '甲', specs: [{ id: '1k' }] }] }

/**
 * Each call takes the next reply out of the list. A call too many resolves to undefined, so
 * replies must be listed in the order in which the code asks for them.
 */
function servicesAnswering(...replies: object[]) {
  const cloudFetch = vi.fn<CloudFetch>(() => Promise.resolve(replies.shift()))
  const uploadCache = createUploadCache(temporaryFolder(), {})
  return { cloudFetch, normalizeCloudSettings: () => CLOUD, images, uploadCache, environment: {} }
}

describe('a quote', () => {
  async function quote(
    capability: RuntimeItem['capability'],
    binding: object,
    generationSettings: object,
    reply: object = PRICE,
    source = '湖',
  ) {
    const services = servicesAnswering(reply)
    const cloud = normalizeCloudModelBinding({ appId: 'app', modelId: 'm', quoteEndpoint: '/quote', ...binding })
    const answer = await quoteCloudRuntime(
      services,
      CLOUD,
      { capability, model: 'm', cloud },
      { source, node: { generationSettings } },
    )
    // The body is undefined when no request was made, which lets refusals before sending use the
    // same helper.
    return { answer, body: services.cloudFetch.mock.calls[0]?.[2]?.body }
  }

  // Only the listed fields are compared. The cases cover values that are changed on the way: 0.4
  // seconds is raised to 1, `WAV` is put in small letters, `Silent` turns the sound off, and an
  // unknown audio task type becomes `audio.generate`. In the last one, `auto` finds the only spec
  // of the only line.
  it.each<[RuntimeItem['capability'], object, object, object]>([
    [
      'video',
      {},
      { aspectRatio: '21:9', durationSeconds: 0.4, videoAudioMode: 'Silent' },
      { aspectRatio: '21:9', input: { durationSeconds: 1, audioEnabled: false } },
    ],
    [
      'audio',
      {},
      { audioFormat: 'WAV', audioPitch: -2 },
      { input: { format: 'wav', responseFormat: 'wav', pitch: -2 } },
    ],
    [
      'audio',
      { allowedTaskTypes: ['audio.music.generate'] },
      { taskType: 'audio.other' },
      { taskType: 'audio.generate' },
    ],
    [
      'image',
      { specs: [{ id: 'imagine' }] },
      { aspectRatio: '1:1', sizePreset: '2k' },
      { specId: 'standard', input: { size: '1:1', tessary: { spec_id: 'standard' } } },
    ],
    ['image', LINES, { sizePreset: 'auto' }, { lineId: 'a', specId: '1k' }],
  ])('for %s on %j with %j sends %j', async (capability, binding, settings, body) => {
    expect(await quote(capability, binding, settings)).toMatchObject({ body })
  })

  it('takes the address of a transcription out of the prompt', async () => {
    // No task type is set, so the model title is what marks this as a transcription. The full stop
    // behind the address must end up neither in the address nor in the prompt.
    const { body } = await quote(
      'audio',
      {},
      { modelTitle: 'Whisper large' },
      PRICE,
      '请转写 https://files.example/a.mp3。',
    )
    expect(body).toMatchObject({
      input: { audioUrl: 'https://files.example/a.mp3', language: 'auto', prompt: '请转写' },
    })
  })

  // Each third object is laid over `PRICE`. A cost of null must be refused and not read as 0. With
  // lines, the reply has to name both spec and line: without either the spec is complained of, and
  // once `1k` is given the line is. The last two ask for a line or size that the binding does not
  // have.
  it.each<[object, object, object, object]>([
    [{}, {}, {}, { ok: true, costPoints: 0, quoteKind: 'exact', unit: 'points' }],
    [{}, {}, { costPoints: null }, { errorCode: 'CLIENT_QUOTE_INVALID' }],
    [{}, {}, { costPoints: -1 }, { errorCode: 'CLIENT_QUOTE_INVALID' }],
    [{}, {}, { modelId: 'other' }, { error: 'Nimbrel报价对应的模型已变化，请重新计算。' }],
    [LINES, {}, {}, { error: 'Nimbrel报价对应的规格已变化，请重新计算。' }],
    [LINES, {}, { specId: '1k' }, { error: 'Nimbrel报价对应的线路已变化，请重新计算。' }],
    [LINES, { lineId: 'gone' }, {}, { errorCode: 'MODEL_LINE_NOT_FOUND' }],
    [LINES, { sizePreset: '4k' }, {}, { errorCode: 'MODEL_LINE_SPEC_NOT_AVAILABLE' }],
  ])('is checked: case %#', async (binding, settings, reply, answer) => {
    expect(await quote('image', binding, settings, { ...PRICE, ...reply })).toMatchObject({ answer })
  })
})

it.each([
  [{ output: '一首诗' }, { ok: true, output: '一首诗' }],
  [{ output: '' }, { ok: false, error: 'Nimbrel没有返回可用的生成结果，请稍后重试。' }],
])('a run that brought %j is told of when it has ended, and a failing observer changes nothing', async (reply, end) => {
  // Throws on purpose: the result below must be the same as with an observer that works.
  const onRunEnded = vi.fn(() => {
    throw new Error('disk full')
  })
  // Already completed, so this one reply serves as both the first answer and the finished one, and
  // nothing is left for a second call.
  const answer = { ...reply, taskId: 't', status: 'completed' }
  const cloud = normalizeCloudModelBinding({ appId: 'app', modelId: 'm' })
  const request = { source: '雪', node: {} }
  const services = { ...servicesAnswering(answer), onRunEnded }
  const result = await runCloudRuntime(services, CLOUD, { capability: 'assistant', model: 'm', cloud }, request)
  expect(result).toMatchObject(end)
  expect(onRunEnded).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ request, result, answer, finished: answer, prepared: expect.anything() as unknown }),
  )
})

it('a transcript is fetched though its model is gone and a speaking one stands in', async () => {
  const services = servicesAnswering({ output: '你好', taskId: 't', status: 'completed' })
  const cloud = normalizeCloudModelBinding({ appId: 'app', modelId: 'm', allowedTaskTypes: ['audio.speech'] })
  const request = {
    node: { kind: 'audio', generationSettings: { taskType: 'audio.transcribe' } },
    executionIdentity: { expectedTaskId: 't' },
    recoverOnly: true,
  }
  const result = await runCloudRuntime(services, CLOUD, { capability: 'audio', model: 'm', cloud }, request)
  expect(result).toMatchObject({ ok: true, output: '你好' })
})

// The wait asked for is 90 seconds, but the delay is held at 30. The last case has a code of its
// own, so the word `network` in its message must not make it a transport failure.
it.each([
  [
    { statusCode: 429, retryAfterSeconds: 90 },
    { reason: 'capacity-uncertain', delayMs: 30_000 },
  ],
  [{ statusCode: 409 }, { reason: 'client-run-conflict-uncertain' }],
  [new TypeError('terminated'), { reason: 'transport-ambiguous' }],
  [{ code: 'HTTP_500', message: 'network' }, { reason: 'not-retryable' }],
])('never permits a second submission after %j', (failure, decision) => {
  expect(cloudRuntimeSubmissionRetryDecision(failure)).toMatchObject({ ...decision, retry: false })
})

it('routes nodes that no cloud model runs', async () => {
  const services = servicesAnswering()
  const { runDesktopNodeExecution: run, quoteDesktopNodeExecution: quote } = createNodeExecution(services, () =>
    Promise.resolve(),
  )
  // Without a token and with an empty model list, no cloud model can be chosen, and no reply is
  // queued for the service.
  const readSettings = () => ({ cloud: normalizeCloudSettings({}), model: normalizeModelConfig({}) })
  const executionIdentity = { executionRequestId: 'r', generationAttemptId: ' a ', expectedTaskId: '' }
  const audio = { node: { kind: 'audio', nodeView: 'content' }, executionIdentity }
  const error = '请先在设置的模型页选择可用的音频模型。'

  expect(await run(readSettings, { node: { kind: 'text' } })).toMatchObject({
    errorCode: 'CLIENT_EXECUTION_IDENTITY_MISSING',
  })
  // `runIndex` counts from 0, so 2 is shown as #3.
  expect(await run(readSettings, { executionIdentity, runIndex: 2, incomingNodeTitles: ['甲', '乙'] })).toMatchObject({
    output: expect.stringMatching(/^本地执行层 #3 · 节点 \/ 默认能力 · 本地执行层\n承接：甲、乙\n节点已通过/),
  })
  // The identity comes back with the attempt id trimmed and the empty task id left out. A refused
  // quote, below, carries no identity but a code.
  expect(await run(readSettings, audio)).toEqual({
    ok: false,
    error,
    executionIdentity: { executionRequestId: 'r', generationAttemptId: 'a' },
  })
  expect(await quote(readSettings, audio)).toEqual({ ok: false, error, errorCode: 'CLIENT_QUOTE_NOT_AVAILABLE' })
})

it('reads only whole, well-formed event lines, however the bytes are cut', async () => {
  const bytes = Buffer.from(
    'data: {"delta":"你"}\n: note\ndata:{"delta":"x"}\ndata: {broken\ndata: {"delta":"好"}\r\ndata: {"delta":"y"}',
  )
  const deltas: unknown[] = []
  // One byte per chunk cuts each Chinese character into three pieces, so the reader has to join
  // bytes before it decodes them. Four lines are skipped: the note, the one without a space after
  // `data:`, the broken JSON, and the last one, which has no line end.
  const body = ReadableStream.from([...bytes].map((byte) => Uint8Array.of(byte)))
  for await (const { delta } of readSSEStream(new Response(body))) deltas.push(delta)
  expect(deltas).toEqual(['你', '好'])
})

describe('a second-stage action', () => {
  // The index of 9 is out of range but does not matter for a reroll, which sends no index. The
  // action is sent trimmed and in small letters.
  const reroll = { parentTaskId: 'parent', action: ' Reroll ', index: 9 }

  // The first three are refused for their own fields: an id of the wrong kind, an index within 1
  // to 4 that is not whole, and a mask that is a local path. The other two depend on the parent,
  // whose success must be stated and not assumed.
  it.each<[object, object, string]>([
    [{ parentTaskId: 'TASK_01ABC' }, {}, '缺少Nimbrel任务 ID'],
    [{ action: 'variation', index: 2.5 }, {}, '候选序号必须是 1 到 4'],
    [{ action: 'inpaint', prompt: '帽子', maskUrl: '/mask.png' }, {}, '云端遮罩图片'],
    [{}, { status: 'running' }, '父任务还未完成'],
    [{}, {}, '无法确认 MJ 父任务已成功'],
  ])('is not sent with %j on a parent %j', async (fields, parent, sentence) => {
    const services = servicesAnswering(parent)
    expect(await runMidjourneyActionWithCloudRuntime(services, CLOUD, { ...reroll, ...fields })).toMatchObject({
      error: expect.stringContaining(sentence),
    })
    // Asking for the parent's state is allowed, so only posts are counted.
    expect(services.cloudFetch.mock.calls.filter(([, , options]) => options?.method === 'POST')).toEqual([])
  })

  it('installs a new grid under the new task', async () => {
    const png = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='
    // The first reply answers the question about the parent, the second the action itself, which
    // is why the body is read from call 1.
    const services = servicesAnswering({ status: 'done' }, { taskId: 'child', images: [png] })
    const result = await runMidjourneyActionWithCloudRuntime(services, CLOUD, {
      ...reroll,
      projectFolderPath: temporaryFolder(),
    })
    expect(services.cloudFetch.mock.calls[1]![2]!.body).toEqual({
      appId: 'app',
      parentTaskId: 'parent',
      action: 'reroll',
    })
    // The asset names `child` as its parent, so a further action on this grid starts from the new
    // task.
    expect(result).toMatchObject({
      model: 'MidJourney',
      assets: [{ semanticRole: 'mj-grid', parentTaskId: 'child', width: 1 }],
    })
  })
})
