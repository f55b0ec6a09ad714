/*
 * Runs both decoders against a fake host with fake timers, so that crashes, hangs and stray
 * messages can be played without a real window. Each test builds its own set-up, and begin starts
 * a media decode and hands back the page, the job id and ways to answer or stop it. The last test
 * checks the announced-size limit directly, without a view.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import type { FakePage } from '#desktop/testing/fake-window.ts'
import { answerMessage } from '#shared/media/decoding/jobs.ts'
import { asRecord } from '#shared/kit/values.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { expectedMedia } from './expected-media.ts'
import { createMediaDecoder } from './media-view.ts'
import { createWebpDecoder } from './webp-view.ts'

const BYTES = Buffer.from('clip')
/**
 * The announced shape doubles as the expected picture size for the WebP decoder, which takes width
 * and height from it.
 */
const SHAPE = { kind: 'video', durationMs: 1000, width: 64, height: 36, hasAudio: true }
const ASSET = { ...SHAPE, mimeType: 'video/mp4', sizeBytes: BYTES.length }
/**
 * There is no MIME type here: readFacts demands exactly the shape's other keys and the two counts.
 */
const FACTS = { ...SHAPE, decodedFrames: 25, decodedAudioFrames: 47 }
const ANSWER = answerMessage('tessaryMediaDecoder')

afterEach(() => void vi.useRealTimers())

function setUp() {
  // Comes before the decoders are made and run, so that their time limits follow the fake clock.
  vi.useFakeTimers()
  const root = temporaryFolder()
  mkdirSync(join(root, 'standalone'))
  writeFileSync(join(root, 'standalone', 'view-bridge.js'), '')
  const host = createFakeHost()
  const needs = { host, installation: { root } }
  const decodeMedia = createMediaDecoder(needs)

  /** Answers once the page has its job. */
  async function begin() {
    const stop = new AbortController()
    // The handler is attached at once, so a failure that arrives before the test awaits it is not
    // an unhandled rejection.
    const outcome = decodeMedia(BYTES, ASSET, stop.signal).catch((failure: Error) => failure.message)
    // Advancing by 0 ms lets pending promise work run, after which the job message has been sent
    // to the page.
    await vi.advanceTimersByTimeAsync(0)
    const { page } = host.machine.windows.at(-1)!
    const { id } = asRecord(page.sent[0]?.payload)
    // The given fields are spread last, so a test can replace the id or turn ok into false.
    return { outcome, page, id, stop, answer: (fields: object) => page.post(ANSWER, { id, ok: true, ...fields }) }
  }
  return { host, decodeMedia, decodeWebp: createWebpDecoder(needs), begin }
}

interface Call {
  readonly page: FakePage
  readonly stop: AbortController
  readonly answer: (fields: object) => void
}

it.each<[string, (call: Call) => unknown, string]>([
  ['a refusal', ({ answer }) => answer({ ok: false, facts: FACTS }), 'MEDIA_DECODE'],
  ['facts with a further key', ({ answer }) => answer({ facts: { ...FACTS, more: 1 } }), 'MEDIA_DECODE'],
  ['another duration', ({ answer }) => answer({ facts: { ...FACTS, durationMs: 999 } }), 'MEDIA_DECODE'],
  ['no decoded sound', ({ answer }) => answer({ facts: { ...FACTS, decodedAudioFrames: 0 } }), 'MEDIA_DECODE'],
  ['a crash', ({ page }) => page.crash(), 'MEDIA_DECODE'],
  ['a stop', ({ stop }) => stop.abort(), 'HTTP_ABORTED'],
  ['a page that hangs', () => vi.advanceTimersByTime(60_000), 'MEDIA_DECODE_TIMEOUT'],
])('after %s the view is gone and the next decode is admitted', async (_, happen, reason) => {
  const { host, begin } = setUp()
  const call = await begin()
  happen(call)
  expect(await call.outcome).toBe(`GENERATION_RUN_${reason}`)
  expect(host.windows.all()).toEqual([])
  // Media has one slot, so this second start would throw if the first decode still held it.
  const next = await begin()
  next.answer({ facts: FACTS })
  expect(await next.outcome).toEqual(FACTS)
})

it("hears only its own page's main frame, about its own job", async () => {
  const { host, begin } = setUp()
  const { outcome, page, id, answer } = await begin()
  // Three refusals come from the wrong window, the wrong frame and for the wrong job. Had any been
  // heard, the outcome would be an error message instead of the facts.
  host.openWindow().page.post(ANSWER, { id, ok: false })
  page.childFrame('about:blank').post(ANSWER, { id, ok: false })
  answer({ id: 'another', ok: false })
  answer({ facts: FACTS })
  expect(await outcome).toEqual(FACTS)
})

it('has one slot for media and two for WebP, and no queue', async () => {
  const { decodeMedia, decodeWebp, begin } = setUp()
  // A signal that is already aborted is refused with a synchronous throw, not with the cancelled
  // code.
  expect(() => decodeMedia(BYTES, ASSET, AbortSignal.abort())).toThrow('DECODER_UNAVAILABLE')
  expect(() => decodeMedia(BYTES.subarray(1), ASSET)).toThrow('DECODER_UNAVAILABLE')
  await begin()
  // allSettled handles both promises before the clock moves, so their timeouts cannot surface as
  // unhandled rejections.
  const pictures = Promise.allSettled([decodeWebp(BYTES, SHAPE), decodeWebp(BYTES, SHAPE)])
  expect(() => decodeMedia(BYTES, ASSET)).toThrow('GENERATION_RUN_MEDIA_DECODER_UNAVAILABLE')
  expect(() => decodeWebp(BYTES, SHAPE)).toThrow('IMAGE_RUN_IMAGE_DECODER_UNAVAILABLE')
  vi.advanceTimersByTime(10_000)
  expect((await pictures)[1]).toMatchObject({ reason: { code: 'IMAGE_RUN_IMAGE_DECODE_TIMEOUT' } })
})

it('refuses sound that would not fit in memory once decoded', () => {
  // 900 seconds at 48,000 Hz make 43,200,000 samples per channel. One channel is admitted, while
  // two make 86,400,000 and are refused.
  const long = { kind: 'audio', mimeType: 'audio/mpeg', sizeBytes: 1, durationMs: 900_000, sampleRateHz: 48_000 }
  expect(expectedMedia({ ...long, channels: 1 })).toMatchObject({ channels: 1 })
  expect(() => expectedMedia({ ...long, channels: 2 })).toThrow('GENERATION_RUN_MEDIA_LIMIT')
})
