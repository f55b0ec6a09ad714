/*
 * Turns a response body of unknown kind into single events and hands them on one at a time. Chunks
 * are cut into slices, decoded, and passed to `take`, whose promise is awaited before more is
 * decoded or read, so a slow owner slows the reading down.
 */
import { createProviderStreamV1SseDecoder } from '#shared/assistant/provider/stream-frames.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { failClient } from './client-error.ts'

/**
 * Bounds how much is decoded before the events found so far are handed on.
 */
export const DECODE_SLICE_BYTES = 4_096

interface BodyReader {
  readonly read: () => Promise<{ readonly done: boolean; readonly value?: Uint8Array }>
  readonly releaseLock: () => void
}

async function* readToEnd(reader: BodyReader): AsyncGenerator<unknown> {
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value
  } finally {
    // Runs also when the consumer stops early: leaving a `for await` loop closes the generator.
    reader.releaseLock()
  }
}

function chunksOf(body: unknown): AsyncIterable<unknown> {
  const { [Symbol.asyncIterator]: iterate, getReader } = (body ?? {}) as Partial<AsyncIterable<unknown>> & {
    readonly getReader?: () => BodyReader
  }
  // An async iterable is preferred, and a reader is the fallback. A null body has neither and
  // fails.
  if (typeof iterate === 'function') return body as AsyncIterable<unknown>
  return typeof getReader === 'function'
    ? readToEnd(getReader.call(body))
    : failClient('PROVIDER_STREAM_RESPONSE_INVALID')
}

function decoded<Value>(decode: () => Value): Value {
  try {
    return decode()
  } catch (cause) {
    return failClient('PROVIDER_STREAM_INVALID_EVENT', { cause })
  }
}

/** Reads until `take` answers that the run has ended, or the body ends. The next event waits for the one before. */
export async function readStream(
  body: unknown,
  take: (event: ProviderStreamV1Event) => Promise<{ readonly hasEnded: boolean }>,
): Promise<void> {
  const decoder = createProviderStreamV1SseDecoder()
  for await (const chunk of chunksOf(body)) {
    if (!(chunk instanceof Uint8Array)) return failClient('PROVIDER_STREAM_RESPONSE_INVALID')
    for (let at = 0; at < chunk.length; at += DECODE_SLICE_BYTES) {
      const events = decoded(() => decoder.push(chunk.subarray(at, at + DECODE_SLICE_BYTES)))
      // Returning here skips `finish`, so bytes after the end of the run are never judged.
      for (const event of events) if ((await take(event)).hasEnded) return
    }
  }
  // A body that closes between events returns normally, even though no end was seen; the caller
  // has to tell the two apart.
  decoded(() => decoder.finish())
}
