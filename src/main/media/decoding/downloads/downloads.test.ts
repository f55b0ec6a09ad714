/*
 * Runs the picture download and the sound download side by side against a real HTTP server on the
 * loopback interface, with decoders that answer fixed facts. Each setup has its own server, cache
 * folder and clock, and its helper returns what both downloads came to, the picture first.
 * Expected results are therefore pairs, of files or of error codes. The number of requests tells a
 * refusal made before sending from one caused by the answer.
 */
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { sha256 } from '#primitives'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createImageDownload, type ImageDownloadOptions } from './image-download.ts'
import { checkGroup, createMediaDownload } from './media-download.ts'

const BYTES = Buffer.from('the announced file')
const SIZE = { width: 4, height: 3 }
const SOUND = { kind: 'audio', durationMs: 1000, sampleRateHz: 8000, channels: 1 } as const
const EXPIRY = Date.UTC(2030, 0)

type Reply = (response: ServerResponse, mimeType: string) => unknown

/**
 * Unless a case sets its own type, it is sent in capitals and with a parameter, so a download that
 * compared the header literally would fail.
 */
const reply =
  (body: Buffer, status = 200, type?: string): Reply =>
  (response, mimeType) =>
    response.writeHead(status, { 'Content-Type': type ?? `${mimeType.toUpperCase()}; v=1` }).end(body)

async function setUp(answer: Reply, whileDecoding = (_clock: { now: number }) => {}) {
  const seen = { requests: 0 }
  const server = createServer(({ headers }, response) => {
    // Counted before answering, so that a reply can depend on how many requests have arrived.
    seen.requests += 1
    // The accepted type is echoed back, which lets one reply serve both downloads.
    answer(response, headers.accept ?? '')
  })
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Closing alone would wait for connections that are still open, such as those of the silent
  // server.
  onTestFinished(() => server.close().closeAllConnections())
  const apiOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // One millisecond before the expiry, the last moment at which the asset is still good.
  const clock = { now: EXPIRY - 1 }
  const terms = { apiOrigin, cacheDirectory: temporaryFolder(), allowLoopback: true, now: () => clock.now }
  const signed = {
    id: 'a',
    url: `${apiOrigin}/runtime/assets/a/file?token=t`,
    expiresAt: new Date(EXPIRY).toISOString(),
    sizeBytes: BYTES.length,
    sha256: sha256(BYTES),
  }
  // The hook runs when the bytes have arrived but the result is not out yet, so a test can move
  // the clock in between.
  const decoded = async <Facts>(facts: Facts) => (whileDecoding(clock), facts)
  const downloadImage = createImageDownload(() => decoded(SIZE))
  // 8000 samples are exactly the announced 1000 ms at 8000 Hz.
  const downloadMedia = createMediaDownload(() => decoded({ ...SOUND, decodedSamples: 8000 }))

  /** What the download of a picture and that of a sound come to. Neither may leave a file. */
  async function both(change: object = {}, options: Partial<ImageDownloadOptions> = {}) {
    // Settled rather than all, so that the refusal of one download does not hide the outcome of
    // the other. The changes are spread last and override the valid announcement.
    const outcomes = await Promise.allSettled([
      downloadImage({ ...signed, ...SIZE, kind: 'image', mimeType: 'image/png', ...change }, { ...terms, ...options }),
      downloadMedia({ ...signed, ...SOUND, mimeType: 'audio/mpeg', ...change }, { ...terms, ...options }),
    ])
    // Checked before the outcomes are returned, so it holds for refused downloads as much as for
    // successful ones.
    expect(readdirSync(terms.cacheDirectory)).toEqual([])
    return outcomes.map((outcome) =>
      outcome.status === 'fulfilled' ? outcome.value : (outcome.reason as Error).message,
    )
  }
  return { both, seen }
}

const ofEach = (reason: string) => [`IMAGE_RUN_${reason}`, `GENERATION_RUN_${reason}`]
/**
 * Failures of the transfer carry the same code for both downloads, while other refusals have a
 * prefix for each.
 */
const ofTransport = (reason: string) => [`IMAGE_RUN_HTTP_${reason}`, `IMAGE_RUN_HTTP_${reason}`]

it('answers the bytes with what the decoder found, and no address', async () => {
  const { both } = await setUp(reply(BYTES))
  const file = { buffer: BYTES, sizeBytes: BYTES.length, contentSha256: sha256(BYTES) }
  expect(await both()).toEqual([
    { ...file, ...SIZE, mimeType: 'image/png' },
    { ...file, ...SOUND, decodedSamples: 8000, mimeType: 'audio/mpeg' },
  ])
})

// The reversed bytes have the right length and type, so only the digest can give them away. A
// missing byte shows once the body has ended and is an asset failure; a surplus byte already
// breaks the limit of the transfer.
it.each<[string, Reply, string[]]>([
  ['the right bytes under a 404', reply(BYTES, 404), ofEach('ASSET_BYTES')],
  ['another type', reply(BYTES, 200, 'application/octet-stream'), ofEach('ASSET_BYTES')],
  ['other bytes of the same length', reply(Buffer.from(BYTES).reverse()), ofEach('ASSET_BYTES')],
  ['a byte less', reply(BYTES.subarray(1)), ofEach('ASSET_BYTES')],
  ['a byte more', reply(Buffer.concat([BYTES, Buffer.of(0)])), ofTransport('LIMIT')],
  [
    'an answer that breaks off',
    (response) => response.write('the', () => response.destroy()),
    ofTransport('UNCONFIRMED'),
  ],
])('refuses %s', async (_, answer, codes) => {
  expect(await (await setUp(answer)).both()).toEqual(codes)
})

// The moment of expiry itself is too late. The size is one byte over 128 MiB, beyond the limit for
// sounds and so also beyond the 64 MiB for pictures. A caller stopped beforehand gets the code of
// each download, not that of the transfer.
it.each<[string, object, Partial<ImageDownloadOptions>, string]>([
  ['an address elsewhere', { url: 'https://other.invalid/runtime/assets/a/file?token=t' }, {}, 'ASSET_URL'],
  ['an asset that expires this moment', {}, { now: () => EXPIRY }, 'ASSET_EXPIRED'],
  ['an asset beyond the limits', { sizeBytes: 2 ** 27 + 1 }, {}, 'CONTRACT'],
  ['a relative folder', {}, { cacheDirectory: '.' }, 'CACHE_OWNER'],
  ['a file for a folder', {}, { cacheDirectory: import.meta.filename }, 'CACHE_OWNER'],
  ['a stopped caller', {}, { signal: AbortSignal.abort() }, 'HTTP_ABORTED'],
])('sends nothing for %s', async (_, change, options, reason) => {
  const { both, seen } = await setUp(reply(BYTES))
  expect(await both(change, options)).toEqual(ofEach(reason))
  // The code alone would not show that the refusal came before the request.
  expect(seen.requests).toBe(0)
})

it('gives up on a silent server when stopped, and on an asset that expires while it is decoded', async () => {
  const stop = new AbortController()
  // Nothing is ever answered. Stopping at the second request makes sure that both downloads are
  // under way by then.
  const silent = await setUp(() => silent.seen.requests === 2 && stop.abort())
  expect(await silent.both({}, { signal: stop.signal })).toEqual(ofTransport('ABORTED'))
  // The clock reaches the expiry during decoding, so the check made before the request is not
  // enough to refuse this asset.
  const slow = await setUp(reply(BYTES), (clock) => void (clock.now = EXPIRY))
  expect(await slow.both()).toEqual(ofEach('ASSET_EXPIRED'))
})

it('bounds a result by its count and its bytes', () => {
  const group = (count: number, sizeBytes: number) => () =>
    checkGroup({ assets: Array.from({ length: count }, () => ({ ...SOUND, mimeType: 'audio/wav', sizeBytes })) })
  // 8 × 64 MiB is exactly the 512 MiB allowed for a group.
  expect(group(8, 2 ** 26)).not.toThrow()
  // One byte more for each asset, a ninth asset, and a group without any are all refused.
  for (const refused of [group(8, 2 ** 26 + 1), group(9, 1), group(0, 1)]) expect(refused).toThrow('MEDIA_LIMIT')
})
