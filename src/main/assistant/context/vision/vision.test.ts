/*
 * Exercises the description of pictures from the model's answer up to the page's request. Most
 * cases call summarizeVisualAsset through openVision, which stands mocks in for the cloud runtime
 * and the download of remote pictures. Models of the user's own are asked over HTTP at a local
 * relay, so the request that really goes out can be inspected. The last test registers the handler
 * with a storage and a project, and checks which files and addresses reach the model.
 */
import { describe, expect, it, vi } from 'vitest'
import { API_KEY, startRelay, type Reply } from '#main/generation/runs/direct/testing.ts'
import { createRemoteMediaReader, type RemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import { startStorage } from '#main/storage/grants/testing.ts'
import { putFile } from '#main/storage/projects/testing.ts'
import { modelConfigOf } from '#shared/generation/requests/testing.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { visionEndpoint } from './direct-vision.ts'
import { registerVisualSummary } from './register.ts'
import { summarizeVisualAsset } from './visual-summary.ts'

const PICTURE = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')
const EMBEDDED = `data:image/png;base64,${PICTURE.toString('base64')}`
/**
 * Fenced on purpose: the parser has to take the object out of the code block before it can read
 * it.
 */
const ANSWER = '```json\n{"summary":"海边的灯塔","subjects":["灯塔"]}\n```'

/**
 * The binding is spread over the runtime, so a case can replace the image capability and leave the
 * rest of the model alone.
 */
const cloudModel = (binding: object = { inputCapabilities: { image: true } }) => {
  const runtime = { appId: 'app', modelId: 'seer', ...binding }
  return modelConfigOf([{ id: 'seer', title: '读图', capability: 'assistant', specs: [], runtime } as never])
}
const SIGNED_IN = { accessToken: 'token' }

/**
 * The default output puts a line about charges before the fenced answer, as a cloud answer may
 * carry one. Each call makes fresh mocks, so call counts do not leak from one test into the next.
 */
function openVision(output = `扣点：2，余额：∞\n${ANSWER}`) {
  const runCloudRuntime = vi.fn(async (..._run: unknown[]) => ({ ok: true, output }))
  const readRemote = vi.fn<RemoteMediaReader>(async () => PICTURE)
  const needs = { runCloudRuntime: runCloudRuntime as never, readRemote }
  const summarize = (model: unknown, asset: UnknownRecord, cloud: object = SIGNED_IN) =>
    summarizeVisualAsset(needs, model, { asset, nodeTitle: '海报', sourceAssetIds: ['a', ''] }, cloud as never)
  return { needs, readRemote, runCloudRuntime, summarize }
}

describe('the description of a picture', () => {
  it('comes from the cloud model that sees it, without the line of its cost', async () => {
    const { runCloudRuntime, summarize } = openVision()
    const answer = await summarize(cloudModel(), { type: 'image', dataUrl: EMBEDDED, width: 8, height: 4 })
    // The request names the source assets 'a' and ''; the empty id is filtered out before the
    // summary is built.
    const summary = { status: 'ready', summary: '海边的灯塔', subjects: ['灯塔'], sourceAssetIds: ['a'] }
    expect(answer).toMatchObject({ ok: true, model: 'seer', summary })
    // The third argument of the cloud call holds the prompt as its source and the picture as a
    // reference. The size line appears because width and height are both given, and the label
    // comes from the node's title.
    expect(runCloudRuntime.mock.lastCall![2]).toMatchObject({
      source: expect.stringContaining('尺寸：8x4'),
      referenceAssets: [{ dataUrl: EMBEDDED, referenceLabel: '海报', type: 'image' }],
    })
  })

  it('is cut to what a node keeps', async () => {
    // The summary collapses to 230 characters, one space and 70 more, 301 in all. The first 237
    // are kept and three dots bring it to 240. The subject of 30 characters becomes 21 plus dots;
    // the blank one and the number leave no subject.
    const fields = {
      summary: `${'长'.repeat(230)}  ${'长'.repeat(70)}`,
      subjects: ['物'.repeat(30), ' ', 4],
      style: '',
    }
    // There is no code fence here, so the object is found between the first and the last brace of
    // the sentence.
    const { summarize } = openVision(`好的：${JSON.stringify(fields)}。`)
    const answer = await summarize(cloudModel(), { dataUrl: EMBEDDED })
    expect(answer.summary).toMatchObject({ subjects: [`${'物'.repeat(21)}...`] })
    expect((answer.summary as { summary: string }).summary).toHaveLength(240)
    expect(answer.summary).not.toHaveProperty('style')
  })

  // The last column tells whether the refusal comes with a failed summary for the node. A missing
  // model name or key is a matter of settings and brings the error alone; the other refusals carry
  // a record.
  it.each([
    ['blind model', cloudModel({ inputCapabilities: { image: 'yes' } }), {}, SIGNED_IN, /不支持图片理解/, true],
    ['no session', cloudModel(), {}, {}, /请先登录/, true],
    ['video without a cover', cloudModel(), { type: 'video', dataUrl: undefined }, SIGNED_IN, /需要封面/, true],
    ['no picture', cloudModel(), { dataUrl: undefined }, SIGNED_IN, /缺少图片路径/, true],
    ['no model', {}, {}, SIGNED_IN, /缺少模型名/, false],
    ['no key', { model: 'm', baseUrl: 'https://models.test' }, {}, SIGNED_IN, /API Key/, false],
  ])('is refused for: %s', async (_, model, asset, cloud, error, isKept) => {
    // The asset of the case is spread over an embedded picture, so an explicit undefined for
    // dataUrl takes the picture away, while an empty asset leaves it in place.
    const answer = await openVision().summarize(model, { dataUrl: EMBEDDED, ...asset }, cloud)
    expect(answer).toMatchObject({ ok: false, error: expect.stringMatching(error) })
    expect(answer.summary?.status).toBe(isKept ? 'failed' : undefined)
  })

  it.each<[string, Reply, string]>([
    ['openai', { body: { choices: [{ message: { content: ANSWER } }] } }, '/v1/chat/completions'],
    ['anthropic', { body: { content: [{ type: 'text', text: ANSWER }] } }, '/v1/messages'],
  ])('comes from a model of the user’s own that speaks %s', async (protocol, reply, path) => {
    // The relay has a reply for just one path, so a request sent to the other protocol's address
    // gets no usable answer and the test fails.
    const relay = await startRelay((seen) => (seen.path === path ? reply : undefined))
    const { readRemote, summarize } = openVision()
    const model = { model: 'm', apiKey: API_KEY, baseUrl: `${relay.origin}/v1`, protocol }
    const answer = await summarize(model, { url: 'https://media.test/a.png' })
    expect(answer).toMatchObject({ ok: true, summary: { summary: '海边的灯塔' } })
    expect(readRemote).toHaveBeenCalledOnce()
    // The picture must travel inside the request as base64: its bytes are downloaded here first,
    // and the model is not handed the address.
    expect(String(relay.seen[0]!.body)).toContain(PICTURE.toString('base64'))
  })

  it('says in words that there were too many requests', async () => {
    const relay = await startRelay(() => ({ status: 429, body: { error: { message: 'Rate limit reached' } } }))
    const model = { model: 'm', apiKey: API_KEY, baseUrl: relay.origin }
    expect(await openVision().summarize(model, { dataUrl: EMBEDDED })).toMatchObject({
      error: '视觉识别触发了速率限制，请稍后再试。',
    })
  })

  it('says how the download of the picture was refused', async () => {
    const relay = await startRelay(() => ({ status: 403, body: {} }))
    const { readRemote, summarize } = openVision()
    // The real reader takes the place of the mock, which would return the picture whatever the
    // relay says. Loopback has to be allowed because the relay runs on this machine.
    readRemote.mockImplementation(createRemoteMediaReader({ allowLoopback: true }))
    const model = { model: 'm', apiKey: API_KEY, baseUrl: relay.origin }
    expect(await summarize(model, { url: `${relay.origin}/a.png` })).toMatchObject({
      error: '视觉识别图片下载失败：HTTP 403',
    })
  })

  // A bare origin gets the version and the path, a base that already ends in the version does not
  // get it twice, and a complete address is left as it is.
  it.each([
    ['anthropic', 'https://a.test', 'https://a.test/v1/messages'],
    ['anthropic', 'https://a.test/v1/', 'https://a.test/v1/messages'],
    ['openai', 'https://a.test/v1/chat/completions', 'https://a.test/v1/chat/completions'],
  ] as const)('%s at %s is asked at %s', (protocol, baseUrl, url) => {
    expect(visionEndpoint({ protocol, baseUrl })).toBe(url)
  })
})

it('looks only at pictures that the page’s canvas may use, and of a video at its cover', async () => {
  const project = startStorage()
  const { needs, runCloudRuntime } = openVision()
  const settings = { readSettingsFromDisk: () => ({ model: cloudModel(), cloud: SIGNED_IN }) as never }
  const cloud = { renewExpiredSession: async () => {} }
  registerVisualSummary({ ...needs, ...project, settings, cloud })
  const rootGrantId = await project.open('a')
  const ask = (asset: UnknownRecord) =>
    project.page.request(ASSISTANT_CHANNELS.summarizeVisualAsset, { rootGrantId, asset })
  const inside = `${project.root}/a.png`
  const outside = `${project.base}/b.png`
  for (const path of [inside, outside]) putFile(path, PICTURE.toString('latin1'))

  const url = 'https://media.test/a.png'
  // The thumbnail lies outside the project, yet the request succeeds, since an image is read from
  // its own path. For the video below it is the thumbnail that counts.
  expect(await ask({ type: 'image', path: inside, thumbnailPath: outside, url })).toMatchObject({ ok: true })
  expect(await ask({ type: 'image', url })).toMatchObject({ ok: true })
  expect(await ask({ type: 'video', path: `${project.root}/a.mp4`, thumbnailPath: inside })).toMatchObject({ ok: true })
  expect(runCloudRuntime).toHaveBeenCalledTimes(3)
  expect(await ask({ type: 'image', path: outside })).toMatchObject({ ok: false })
  // The count is still three, so the picture outside the project was refused before the model was
  // called.
  expect(runCloudRuntime).toHaveBeenCalledTimes(3)
})
