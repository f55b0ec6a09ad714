/*
 * Tests the three ways into media input: embedded or owned bytes, remote downloads and the
 * service's metadata. Remote reads go to a real HTTP server on loopback, which the reader admits
 * because the tests pass allowLoopback. Look-ups are replaced by functions, so no test depends on
 * real DNS.
 */
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { describe, expect, onTestFinished, test } from 'vitest'
import { cleanRuntimeMediaMetadata } from './media-metadata.ts'
import { originalMediaBytes } from './original-media-bytes.ts'
import { createRemoteMediaReader } from './remote-media-bytes.ts'
import { publicAddress } from './remote-media-origin.ts'

/**
 * Port 0 lets the system choose a free port. Some listeners leave their response open, so the
 * clean-up also closes all connections rather than wait for them.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/clip?x=1`
}

describe('original bytes', () => {
  const embedded = (payload: string) => ({ dataUrl: `data:image/png;base64,${payload}` })

  // Full padding, no padding and embedded white space all give the same four bytes, which is
  // exactly the limit.
  test.each(['YWJjZA==', 'YWJjZA', 'YW Jj\nZA=='])('decodes %j', (payload) => {
    expect(originalMediaBytes(embedded(payload), 4).toString()).toBe('abcd')
  })

  // YWJjZB== would also decode to abcd, but it encodes back as YWJjZA==, and that difference gets
  // it refused. YWJjZGU= holds five bytes against a limit of four.
  test.each([
    ['partial padding', embedded('YWJjZA=')],
    ['unused bits that are set', embedded('YWJjZB==')],
    ['padding inside', embedded('YQ==YQ==')],
    ['one byte too many', embedded('YWJjZGU=')],
    ['a parameter', { dataUrl: 'data:image/png;x=1;base64,YQ==' }],
    ['two sources', { ...embedded('YQ=='), __mainOwnedBytes: Buffer.from('a') }],
    ['no bytes', { __mainOwnedBytes: Buffer.alloc(0) }],
    ['no source', {}],
  ])('refuses %s', (_name, asset) => {
    expect(() => originalMediaBytes(asset, 4)).toThrow('ORIGINAL_BYTES_UNAVAILABLE')
  })
})

describe('the remote reader', () => {
  const read = createRemoteMediaReader({ allowLoopback: true })

  test('knows public addresses', () => {
    const refused = ['10.0.0.1', '100.64.0.1', '169.254.169.254', '::1', '::ffff:8.8.8.8', '2002::1', 'fd00::1', 'host']
    expect([...refused, '100.128.0.1', '2600::1'].filter(publicAddress)).toEqual(['100.128.0.1', '2600::1'])
  })

  test('reaches loopback only by its literal, and only when told to', async () => {
    const address = await serve((request, response) => response.end(request.url))
    // The echoed path and query are nine bytes long, so a body of exactly maxBytes is accepted.
    expect((await read(address, { maxBytes: 9 })).toString()).toBe('/clip?x=1')
    await expect(createRemoteMediaReader()(address, { maxBytes: 9 })).rejects.toThrow('_ADDRESS')
    // One public answer does not make up for the loopback one, and allowLoopback does not help
    // because the host is a name.
    const lookup = async () => ['100.128.0.1', '127.0.0.1'].map((found) => ({ address: found, family: 4 }))
    const byName = createRemoteMediaReader({ allowLoopback: true, lookup })
    await expect(byName('http://media.example/', { maxBytes: 9 })).rejects.toThrow('_ADDRESS')
    await expect(read('http://user@127.0.0.1/', { maxBytes: 9 })).rejects.toThrow('_URL')
  })

  // The first LIMIT case fails on the announced length before a body arrives; the second fails on
  // the bytes received. The last case announces four bytes, sends one and breaks off.
  test.each<[string, RequestListener]>([
    ['REDIRECT', (_, response) => response.writeHead(301, { location: '/other' }).end()],
    ['HTTP_REJECTED', (_, response) => response.writeHead(206).end('a')],
    ['ENCODING', (_, response) => response.writeHead(200, { 'content-encoding': 'gzip' }).end('a')],
    ['LIMIT', (_, response) => response.writeHead(200, { 'content-length': 5 }).flushHeaders()],
    ['LIMIT', (_, response) => response.write('abcde')],
    [
      'UNAVAILABLE',
      (_, response) => response.writeHead(200, { 'content-length': 4 }).write('a', () => response.destroy()),
    ],
  ])('fails with %s', async (reason, listener) => {
    await expect(read(await serve(listener), { maxBytes: 4 })).rejects.toThrow(`HARNESS_REMOTE_MEDIA_${reason}`)
  })

  test('a look-up keeps its slot after its read was stopped, and sixteen reads may wait', async () => {
    let lookups = 0
    const hanging = createRemoteMediaReader({ lookup: () => new Promise(() => (lookups += 1)) })
    const start = (signal?: AbortSignal) => hanging('http://media.example/', { maxBytes: 1, signal }).catch(String)
    const stop = new AbortController()
    // Two reads take the slots and sixteen wait, so the nineteenth is BUSY.
    const reads = Array.from({ length: 18 }, () => start(stop.signal))
    expect(await start()).toMatch('_BUSY')
    await expect.poll(() => lookups).toBe(2)
    stop.abort()
    expect(new Set(await Promise.all(reads))).toEqual(new Set(['Error: HARNESS_REMOTE_MEDIA_STOPPED']))
    // Both hanging look-ups still hold their slots, so this read waits until its own signal stops
    // it and starts no third look-up.
    expect(await start(AbortSignal.timeout(10))).toMatch('_STOPPED')
    expect(lookups).toBe(2)
  })
})

test.each([
  [{ expiresAt: '2026-02-30T00:00:00Z' }, 'METADATA'],
  [{ mimeType: 'audio/wav' }, 'METADATA'],
  [{ width: 0 }, 'DIMENSIONS'],
  [{ url: '' }, 'SHAPE'],
])('metadata with %j is refused', (change, reason) => {
  const file = { type: 'image', sha256: 'a'.repeat(64), mimeType: 'image/png', sizeBytes: 1, durationMs: null }
  const asset = { id: 'a', ...file, width: 1, height: 1, expiresAt: '2026-02-28T00:00:00.1234Z' }
  const reply = { ok: true, protocol: 'runtime-media-input-v1', asset }
  // The unchanged reply must pass first, so that the refusal below can be put down to the one
  // changed field.
  expect(cleanRuntimeMediaMetadata(reply)).toEqual(reply)
  expect(() => cleanRuntimeMediaMetadata({ ...reply, asset: { ...asset, ...change } })).toThrow(reason)
})
