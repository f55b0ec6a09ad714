import http from 'node:http'
import https from 'node:https'

// What all clients share: a request goes out once, over a connection of its own unless `agent` keeps some. It
// follows no redirect, presents no client certificate and has no time limit but its signal. What a status, a length or
// a failure means is for the client above to say.

export const clientFor = ({ protocol }: URL) => (protocol === 'https:' ? https : http)

export interface ExchangeOptions extends Omit<https.RequestOptions, 'signal' | 'timeout'> {
  readonly body?: string | Uint8Array
  readonly signal?: AbortSignal
}

export const abortError = (): DOMException => new DOMException('This operation was aborted', 'AbortError')

/** Answers at the response's head. The signal ends the exchange at any moment, the reading of its body included. */
export function openExchange(url: string | URL, options: ExchangeOptions): Promise<http.IncomingMessage> {
  const { body, signal, headers, ...terms } = options
  return new Promise((resolve, reject) => {
    if (signal?.aborted) throw abortError()
    const address = new URL(url)
    const length = body === undefined ? undefined : { 'Content-Length': Buffer.byteLength(body) }
    const outgoing = clientFor(address).request(address, {
      agent: false,
      timeout: 0,
      ...terms,
      headers: { ...headers, ...length },
    })
    let incoming: http.IncomingMessage | undefined

    const release = () => signal?.removeEventListener('abort', abort)
    function abort(): void {
      reject(abortError())
      incoming?.destroy(abortError())
      outgoing.destroy()
    }
    signal?.addEventListener('abort', abort, { once: true })
    outgoing.on('error', (failure) => {
      release()
      reject(failure)
    })
    outgoing.on('response', (answer) => {
      incoming = answer.on('close', release).on('error', release)
      resolve(answer)
    })
    outgoing.setTimeout(0).end(body)
  })
}

/** What the head says about the body's length; nothing said is no promise. */
export const fitsAnnouncedLength = (length: string | null | undefined, maxBytes: number): boolean =>
  length === null || length === undefined || (/^\d+$/.test(length) && Number(length) <= maxBytes)

/** The whole body came, as long as its head said. */
export const isWhole = ({ complete, headers }: http.IncomingMessage, sizeBytes: number): boolean =>
  complete && Number(headers['content-length'] ?? sizeBytes) === sizeBytes

export interface BodyTerms<Chunk> {
  readonly maxBytes: number
  readonly tooLong: () => unknown
  /** Takes the chunks in place of `bytes`; the next one waits for it. */
  readonly consume?: (chunk: Chunk) => unknown
}

/** A failure on the way closes the body, and its connection with it. */
export async function readBounded<Chunk extends Uint8Array>(
  body: AsyncIterable<Chunk>,
  { maxBytes, tooLong, consume }: BodyTerms<Chunk>,
): Promise<{ readonly sizeBytes: number; readonly bytes: Buffer }> {
  const chunks: Chunk[] = []
  let sizeBytes = 0
  for await (const chunk of body) {
    sizeBytes += chunk.length
    if (sizeBytes > maxBytes) throw tooLong()
    if (consume) await consume(chunk)
    else chunks.push(chunk)
  }
  return { sizeBytes, bytes: Buffer.concat(chunks) }
}
