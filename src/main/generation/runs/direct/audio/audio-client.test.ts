/*
 * Runs the audio client against relays and checks both what it returns and what it sends. A test
 * gives `startRelay` a handler that picks the reply, and reads `seen` for the requests in order of
 * arrival. The last test calls the settings reader alone, with no relay.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { API_KEY, poolWith, type Reply, requestWith, startRelay } from '../testing.ts'
import { runAudioGeneration } from './audio-client.ts'
import { audioGenerationSettings } from './audio-protocol.ts'

/**
 * Twelve bytes of header, which `Buffer.concat` pads with zeros to 64: enough to be recognised as
 * WAV, though it holds no sound.
 */
const wav = Buffer.concat([Buffer.from('RIFF\0\0\0\0WAVE')], 64)
const run = (baseUrl: string, settings?: object) =>
  runAudioGeneration(poolWith('audio', baseUrl), requestWith(settings))

// Each row gives the paths in the order they are tried, with the number of requests for each: the
// bare origin costs 7 + 7 + 6 + 6 = 26. An ending that is already an endpoint is tried alone, and
// `/V1` keeps its case.
it.each([
  ['', { '/minimax/v1/t2a_v2': 7, '/v1/t2a_v2': 7, '/audio/speech': 6, '/v1/audio/speech': 6 }],
  ['/V1', { '/V1/t2a_v2': 7, '/V1/audio/speech': 6 }],
  ['/minimax/v1', { '/minimax/v1/t2a_v2': 7 }],
  ['/audio/speech', { '/audio/speech': 6 }],
])('tries every candidate under "%s"', async (ending, attempts) => {
  const { origin, seen } = await startRelay(() => undefined)
  const tried = Object.keys(attempts).map((path) => origin + path)
  // The message names each address once, however often it was tried.
  expect(await run(origin + ending)).toHaveProperty('error', expect.stringContaining(`已尝试 ${tried.join('、')}。`))
  expect(seen.map(({ path }) => path)).toEqual(
    Object.entries(attempts).flatMap(([path, count]) => Array<string>(count).fill(path)),
  )
})

it('decodes hex and names the file by its content', async () => {
  // The top-level `url` is a decoy that comes first; the hex under `data.audio` must be used
  // instead.
  const { origin } = await startRelay(() => ({
    body: { url: 'https://docs.example', data: { audio: wav.toString('hex') } },
  }))
  const result = await run(origin, { audioSpeed: 10 })
  if (!result.ok) throw new Error(result.error)
  const { path } = result.assets![0]!
  expect([path.slice(-4), readFileSync(path)]).toEqual(['.wav', wav])
  // The test asked for a speed of 10, so 4 shows that the value is capped.
  expect(result.diagnostic).toMatchObject({ speed: 4, voice: 'female-chengshu' })
})

it('follows addresses, and shows the key only to the configured origin', async () => {
  const files = await startRelay(() => ({ body: wav }))
  // Two hops: the POST is answered with an address on the same origin, and the GET there with one
  // on the file relay.
  const own = await startRelay(({ method, headers }) => ({
    body: method === 'POST' ? { audio_url: `http://${headers.host}/job` } : { result: `${files.origin}/a.wav?x` },
  }))
  expect(await run(own.origin)).toMatchObject({ assets: [{ mimeType: 'audio/wav' }] })
  // `own.seen[1]` is that GET to the configured origin and carries the key; the request to the
  // other origin must not.
  expect([own.seen[1], files.seen[0]].map((seen) => seen?.headers.authorization)).toEqual([
    `Bearer ${API_KEY}`,
    undefined,
  ])
})

it('does not ask for the sound again when its download fails', async () => {
  const { origin, seen } = await startRelay(({ method, headers }) =>
    method === 'POST' ? { body: { audio_url: `http://${headers.host}/gone.mp3` } } : undefined,
  )
  expect(await run(origin)).toEqual({ ok: false, error: 'HTTP 404' })
  // A second POST here would mean that the sound was asked for twice.
  expect(seen.map(({ method }) => method)).toEqual(['POST', 'GET'])
})

it.each<[Reply | 'loop', string]>([
  [{ body: '<!DOCTYPE html>' }, '音频接口返回的是网页'],
  [{ body: '额度不足', headers: { 'content-type': 'audio/mpeg' } }, '音频接口返回的是文本'],
  [{ body: {} }, '音频模型没有返回音频数据。'],
  [{ status: 400, body: { message: 'unknown Voice' } }, '音频模型不接受当前音色参数'],
  [{ body: Buffer.alloc(64) }, '音频模型产物返回的不是有效音频'],
  ['loop', '音频接口还没有返回音频文件。'],
])('refuses the answer %j', async (reply, text) => {
  // For 'loop' each answer points back to the same relay, so following addresses never reaches a
  // sound and the client has to give up by itself.
  const { origin } = await startRelay(({ headers }) =>
    reply === 'loop' ? { body: { audio: `http://${headers.host}` } } : reply,
  )
  expect(await run(`${origin}/audio/speech`)).toHaveProperty('error', expect.stringContaining(text))
})

// The second row shows the format trimmed and put in lower case, a pitch of -20 raised to -12, and
// a volume that is no number replaced by 1.
it.each([
  [{}, { format: 'mp3', pitch: 0, speed: 1, volume: 1 }],
  [
    { audioFormat: ' WAV', audioPitch: -20, audioSpeed: '', audioVolume: {} },
    { format: 'wav', pitch: -12, speed: 0.25, volume: 1 },
  ],
])('reads the settings %j', (settings, read) => expect(audioGenerationSettings(settings)).toMatchObject(read))
