import { once } from 'node:events'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
// oxlint-disable-next-line eslint/no-restricted-imports -- Only tests load this file, and no shared code may use Node.
import { makeCertificate } from '#service/updates/certificate.ts'

// An installer, and a server on this machine that hands it out over HTTPS.

/** Has the form of a Windows program, and differs from place to place. */
export function installerBytes(size: number): Buffer {
  const bytes = Buffer.alloc(size)
  for (let offset = 0; offset + 4 <= size; offset += 4) bytes.writeUInt32LE(Math.imul(offset, 0x9e3779b1) >>> 0, offset)
  bytes.write('MZ', 0, 'latin1')
  bytes.writeUInt32LE(64, 60)
  bytes.write('PE\0\0', 64, 'latin1')
  return bytes
}

export async function serveHttps(onRequest: RequestListener) {
  const { key, cert } = makeCertificate()
  const server = createServer({ key, cert }, onRequest)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    cert,
    port: (server.address() as AddressInfo).port,
    close: () => server.close().closeAllConnections(),
  }
}

/** Answers as a download server does: in part when the client still has the same file's beginning. */
export function sendInstaller(
  { headers }: IncomingMessage,
  response: ServerResponse,
  bytes: Buffer,
  etag: string,
  take: (body: Buffer) => unknown = (body) => response.end(body),
): void {
  const from = headers['if-range'] === etag ? Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0) : 0
  const range = from > 0 && { 'Content-Range': `bytes ${from}-${bytes.length - 1}/${bytes.length}` }
  response.writeHead(range ? 206 : 200, { 'Content-Length': bytes.length - from, ETag: etag, ...range })
  take(bytes.subarray(from))
}
