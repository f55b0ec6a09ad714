import type { IncomingMessage } from 'node:http'
import { abortError, openExchange } from './exchange.ts'

// The built-in fetch gives up after five minutes without an answer, which would abandon a paid run. This one answers
// in its form, and waits.

const STATUSES_WITHOUT_BODY = [204, 205, 304]

export interface HttpRequest {
  readonly method: string
  readonly headers: Readonly<Record<string, string>>
  readonly body?: string | Uint8Array
  readonly signal?: AbortSignal
}

/** In the words of the built-in fetch, by which callers tell a broken connection from other failures. */
function transportFailure(cause: unknown, signal: AbortSignal | undefined): Error {
  if (signal?.aborted) return abortError()
  return new TypeError('fetch failed', { cause })
}

function bodyOf(incoming: IncomingMessage, signal: AbortSignal | undefined): ReadableStream<Uint8Array> {
  const chunks: AsyncIterator<Uint8Array, undefined> = incoming[Symbol.asyncIterator]()
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await chunks.next().catch((cause: unknown) => {
        throw transportFailure(cause, signal)
      })
      if (done) controller.close()
      else controller.enqueue(value)
    },
    cancel: () => void incoming.destroy(),
  })
}

function responseOf(incoming: IncomingMessage, signal: AbortSignal | undefined): Response {
  const status = incoming.statusCode ?? 0
  const headers = new Headers()
  for (const [name, lines = []] of Object.entries(incoming.headersDistinct)) headers.set(name, lines.join(', '))
  if (!STATUSES_WITHOUT_BODY.includes(status)) return new Response(bodyOf(incoming, signal), { status, headers })
  incoming.resume()
  return new Response(null, { status, headers })
}

/** Answers at the response's head; the signal also ends the reading of its body. */
export async function sendHttp(url: string, { method, headers, body, signal }: HttpRequest): Promise<Response> {
  let incoming: IncomingMessage | undefined
  try {
    // A connection of its own: one that was kept idle may be closed by the other side just as a run goes out.
    incoming = await openExchange(url, { method, headers, body, signal })
    return responseOf(incoming, signal)
  } catch (cause) {
    incoming?.destroy()
    throw transportFailure(cause, signal)
  }
}
