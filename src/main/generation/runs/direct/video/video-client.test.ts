/*
 * Plays whole video runs against a loopback relay, then checks the pure parts of the protocol:
 * payloads, sizes, task endpoints and the reading of answers. The runs share one concern, that a
 * submission is not repeated while its task can still be taken up from the output text. For this
 * the output of one run is passed into the request of the next, and the POST requests in `seen`
 * are counted. Changing the reply table between runs plays the progress of the service.
 */
import { readFileSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import { API_KEY, formOf, imageAt, poolWith, type Reply, requestWith, startRelay } from '../testing.ts'
import { firstTaskId, firstVideoPayload } from './video-answers.ts'
import { runVideoGeneration } from './video-client.ts'
import { taskEndpointCandidates } from './video-endpoints.ts'
import { dimensionsForVideoSettings, payloadCandidates } from './video-payloads.ts'

/**
 * Begins like an MP4 file, with an `ftyp` box, and is padded with zero bytes to 32.
 */
const mp4 = Buffer.concat([Buffer.from('\0\0\0\x18ftypisom')], 32)
/**
 * The slash in the id shows whether it is encoded in paths: the relay has to be asked for
 * "job%2F1".
 */
const TASK = { body: { id: 'job/1', status: 'queued' } }
const run = (baseUrl: string, request = requestWith(), model = 'm1') =>
  runVideoGeneration(poolWith('video', baseUrl, { model }), request)

describe('a run', () => {
  it('submits once, is taken up again from its text, and not after its input changed', async () => {
    const replies: Record<string, Reply> = { '/v1/video/generations': TASK }
    const { origin, seen } = await startRelay(({ path }) => replies[path])
    const pending = await run(`${origin}/v1`)
    if (!pending.ok) throw new Error(pending.error)
    expect(pending.output).toMatch(/任务：job\/1\n运行指纹：tessary-video-v1-\w+\n任务还在排队或生成中/)
    const again = (input: string, output = pending.output) =>
      run(`${origin}/v1`, requestWith({}, { node: { input, output } }))

    // Forgets the submission, so that the checks below see just what the later runs send.
    seen.length = 0
    // A changed input has another signature, and the old task must be refused before any request.
    expect(await again('海')).toMatchObject({ mode: 'remote-video-task-stale' })
    expect(seen).toEqual([])

    // The first address reports a failure and the next one a finished task; the run must get past
    // the former and find the latter.
    replies['/v1/video/generations/job%2F1'] = { body: { status: 'failed' } }
    replies['/v1/videos/job%2F1'] = { body: { status: 'Completed' } }
    replies['/v1/videos/job%2F1/content'] = { body: mp4, headers: { 'content-type': 'video/quicktime' } }
    // The first run had blanks around this input, so the signature has to ignore them for the task
    // to be taken up.
    const done = await again('山')
    if (!done.ok) throw new Error(done.error)
    const { path } = done.assets![0]!
    // The type that the service declares decides the extension, although the bytes begin like an
    // MP4 file.
    expect([path.slice(-4), readFileSync(path)]).toEqual(['.mov', mp4])
    expect(seen.every(({ method, headers }) => method === 'GET' && headers.authorization?.endsWith(API_KEY))).toBe(true)

    // The text of a finished run offers no task to take up, so this run submits anew. It is the
    // one POST since the log was emptied.
    await again('山', done.output)
    expect(seen.filter(({ method }) => method === 'POST')).toHaveLength(1)
  })

  it('sends the first frame in a form, and reads a named video without the key', async () => {
    // The POST already names the video, so no task has to be polled.
    const { origin, seen } = await startRelay(({ method, headers }) => ({
      body: method === 'POST' ? { data: [{ url: `http://${headers.host}/a.mp4` }] } : mp4,
    }))
    const request = requestWith({ durationSeconds: 8 }, { referenceAssets: [imageAt('data:image/webp;base64,AAAA')] })
    expect(await run(origin, request, 'sora-2')).toMatchObject({
      assets: [{ durationMs: 8000, mimeType: 'video/mp4' }],
    })
    // A data URL has no file name, hence the fallback "reference.png" beside the type image/webp.
    expect(Object.fromEntries(await formOf(seen[0]!))).toMatchObject({
      prompt: '山',
      seconds: '8',
      input_reference: { name: 'reference.png', type: 'image/webp' },
    })
    // Even on the relay's own origin, an address taken from an answer is fetched without the key.
    expect(seen.map(({ path, headers }) => [path, !!headers.authorization])).toEqual([
      ['/v1/videos', true],
      ['/a.mp4', false],
    ])
  })

  // A message from the service is passed on as it is; a bare status gets a fixed text.
  it.each([
    [{ status: 'failed', error: { message: '内容不合规' } }, '内容不合规'],
    [{ status: 'canceled' }, '视频任务已取消。'],
  ])('fails when its task says %j', async (body, error) => {
    const { origin } = await startRelay(({ method }) => (method === 'POST' ? TASK : { body }))
    expect(await run(`${origin}/videos`)).toEqual({ ok: false, error })
  })

  it('keeps the task of a video that could not be fetched, and fetches it without a second submission', async () => {
    // The task counts as done, but its content endpoint still answers with JSON instead of a file.
    const replies: Record<string, Reply> = {
      '/videos': TASK,
      '/videos/job%2F1': { body: { status: 'success' } },
      '/videos/job%2F1/content': { body: {} },
    }
    const { origin, seen } = await startRelay(({ path }) => replies[path])
    const failed = await run(`${origin}/videos`)
    expect(failed).toMatchObject({ ok: false, error: '视频内容接口还没有返回视频文件。', taskId: 'job/1' })

    replies['/videos/job%2F1/content'] = { body: mp4 }
    // The default input is kept beside the failed output, so the signatures agree and the task is
    // fetched again.
    const again = await run(`${origin}/videos`, requestWith({}, { node: { output: failed.output } }))
    expect(again).toMatchObject({ assets: [{ mimeType: 'video/mp4' }] })
    expect(seen.filter(({ method }) => method === 'POST')).toHaveLength(1)
  })

  it('sends nothing when the first frame is gone', async () => {
    const { origin, seen } = await startRelay(() => TASK)
    // A relative path is rejected like a missing file. The picture is read before anything is
    // submitted, so the relay sees no request.
    const result = await run(origin, requestWith({}, { referenceAssets: [imageAt('gone.png')] }), 'sora-2')
    expect([result, seen]).toEqual([{ ok: false, error: expect.stringContaining('首帧图片文件不存在') as string }, []])
  })
})

describe('the protocol', () => {
  it('orders the payloads and their fields', () => {
    const settings = { aspectRatio: '3:4', sizePreset: '1080p', durationSeconds: 20, videoAudioMode: 'silent' }
    const payloads = payloadCandidates('seedance', {
      node: { input: '山 --ratio 1:1', generationSettings: settings },
      referenceAssets: [imageAt('https://files.example/a')],
    })
    const tail = 'aspect_ratio,resolution,audio,generate_audio'
    // The first two keys are left out of the comparison. Order matters here, since candidates are
    // tried from first to last.
    expect(payloads.map((payload) => Object.keys(payload).slice(2).join())).toEqual([
      'image,generate_audio,seconds',
      'image,generate_audio,response_format,seconds',
      'duration,n,response_format,audio,generate_audio,width,height,image',
      ...['image_urls', 'image_with_roles', 'first_frame_image', 'image_url', 'image'].map(
        (field) => `${field},${tail},duration`,
      ),
      `${tail},duration`,
      `${tail},seconds`,
    ])
    // The 20 seconds are cut to 12, and the 3:4 picture of 1080p is 1440 high. A ratio written in
    // the prompt stands against the one in the settings, so just the resolution is added.
    expect(payloads[2]).toMatchObject({
      prompt: '山 --ratio 1:1 --resolution 1080p',
      duration: 12,
      audio: false,
      height: 1440,
    })
  })

  it('has no ratio for a source of an unsupported one', () => {
    const generationSettings = { aspectRatio: 'source', sourceAspectRatio: '2:3' }
    // With no usable ratio fewer payloads remain, and the size falls back to 1280x720 even for 4k.
    expect(payloadCandidates('m1', { node: { input: '山', generationSettings } })).toHaveLength(2)
    expect(dimensionsForVideoSettings({ ...generationSettings, sizePreset: '4k' })).toEqual({
      width: 1280,
      height: 720,
    })
  })

  // The less the base address settles, the more places are searched: one that names its operation
  // leaves a single endpoint, a bare one leaves ten.
  it.each([
    ['b/videos/generations', 'm1', 'b/videos/generations/t', 1],
    ['b/v1', 'seedance', 'b/v1/videos/t', 5],
    ['b', 'm1', 'b/v1/video/generations/t', 10],
  ])('looks for a task under %s of %s', (baseUrl, model, first, count) => {
    const endpoints = taskEndpointCandidates(baseUrl, 't', model)
    expect([endpoints[0], endpoints.length]).toEqual([first, count])
  })

  // In the second row the id belongs to nothing that looks like a task, and `video_url` beats a
  // plain `url` that comes earlier. In the third, a cover picture must not pass for the video.
  it.each([
    [{ id: 'task-1' }, 'task-1', ''],
    [{ id: '1', video: { url: 'a' }, data: [{ video_url: 'b' }] }, '', 'b'],
    [{ request_id: 'r', data: [{ id: ' j ', progress: 0, url: 'https://a.example/cover.png' }] }, 'j', ''],
  ])('reads %j', (answer, taskId, video) => {
    expect([firstTaskId(answer), firstVideoPayload(answer)]).toEqual([taskId, video])
  })
})
