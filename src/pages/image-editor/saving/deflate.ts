import { startSlices } from '#shared/kit/slices.ts'

import { damaged } from './damaged.ts'

const CHUNK_BYTES = 65_536

/** Packs what `parts` gives, in turns with everything else. The same parts always give the same bytes. */
export async function deflated(
  parts: () => AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const slices = startSlices()
  const { readable, writable } = new CompressionStream('deflate')
  const packed = new Response(readable).arrayBuffer()
  // Its failure is the writer's, which is waited for first.
  packed.catch(() => {})
  const writer = writable.getWriter()
  for await (const part of parts()) {
    for (let from = 0; from < part.length; from += CHUNK_BYTES) {
      await writer.ready
      // The stream may keep what it is given, so it gets a copy.
      await writer.write(part.slice(from, from + CHUNK_BYTES))
      if (slices.isOver()) await slices.next()
    }
    signal?.throwIfAborted()
  }
  await writer.close()
  return new Uint8Array(await packed)
}

/** Reads a packed stream piece by piece, each as long as it is asked for. */
export interface InflatedReader {
  /** Fails when the stream ends before. */
  readonly take: (length: number) => Promise<Uint8Array<ArrayBuffer>>
}

export function inflating(packed: Uint8Array<ArrayBuffer>): InflatedReader {
  const reader = new Blob([packed]).stream().pipeThrough(new DecompressionStream('deflate')).getReader()
  let rest: Uint8Array = new Uint8Array()
  return Object.freeze<InflatedReader>({
    async take(length) {
      const taken = new Uint8Array(length)
      for (let filled = 0; filled < length;) {
        if (rest.length === 0) {
          const { done, value } = await reader.read()
          if (done) return damaged()
          rest = value
        }
        const part = rest.subarray(0, length - filled)
        taken.set(part, filled)
        filled += part.length
        rest = rest.subarray(part.length)
      }
      return taken
    },
  })
}
