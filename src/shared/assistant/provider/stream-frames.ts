import { isProxy } from '#primitives'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import { createProviderStreamV1Event, refuseStreamEvent } from './stream-events.ts'
import { PROVIDER_STREAM_V1_LIMITS, type ProviderStreamV1Event } from './stream-types.ts'

// The bytes of an event on the wire. The same event always has the same bytes, and only those are read.

const { eventsPerRun, publicSseEventBytes } = PROVIDER_STREAM_V1_LIMITS
const LINE_FEED = 0x0a
const FRAME = /^id: ([1-9]\d*)\nevent: ([a-z_]+)\ndata: ([^\n]+)\n\n$/
const NO_EVENTS: readonly ProviderStreamV1Event[] = Object.freeze([])

const fail = refuseBare('PROVIDER_STREAM_FRAME_INVALID')
const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

const isBytes = (value: unknown): value is Uint8Array => !isProxy(value) && value instanceof Uint8Array

export function serializeProviderStreamV1SseEvent(input: unknown): Uint8Array<ArrayBuffer> {
  const event = createProviderStreamV1Event(input)
  const frame = encoder.encode(`id: ${event.sequence}\nevent: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
  return frame.length <= publicSseEventBytes ? frame : refuseStreamEvent()
}

function parse(bytes: Uint8Array): ProviderStreamV1Event {
  const [, id, type, data] = FRAME.exec(decoder.decode(bytes)) ?? fail()
  const event = createProviderStreamV1Event(JSON.parse(data!))
  const isExact = event.sequence === Number(id) && event.type === type && JSON.stringify(event) === data
  return isExact ? event : fail()
}

/** One whole frame and nothing else. */
export function parseProviderStreamV1SseEvent(bytes: Uint8Array): ProviderStreamV1Event {
  if (!isBytes(bytes) || bytes.length > publicSseEventBytes) return fail()
  return orNull(() => parse(bytes)) ?? fail()
}

export interface ProviderStreamDecoder {
  /** The events that this chunk completes. */
  readonly push: (chunk: Uint8Array) => readonly ProviderStreamV1Event[]
  /** The body has ended; it must not have ended within a frame. */
  readonly finish: () => readonly ProviderStreamV1Event[]
}

/** For one body. After a failure it is of no use any more. */
export function createProviderStreamV1SseDecoder(): ProviderStreamDecoder {
  // Room for the frame that has begun; it doubles, so that single bytes are cheap, too.
  let room = new Uint8Array(4_096)
  let [held, searched, frames] = [0, 0, 0]
  let isClosed = false

  function hold(chunk: Uint8Array): void {
    if (held + chunk.length > room.length) {
      const larger = new Uint8Array(Math.max(room.length * 2, held + chunk.length))
      larger.set(room.subarray(0, held))
      room = larger
    }
    room.set(chunk, held)
    held += chunk.length
  }

  /** Where the frame from `start` on ends, or -1 while its end is missing. */
  function endOfFrame(start: number): number {
    for (let at = Math.max(start, searched); ; at += 1) {
      at = room.subarray(0, held).indexOf(LINE_FEED, at)
      if (at < 0 || at + 1 === held) return -1
      if (room[at + 1] === LINE_FEED) return at + 2
    }
  }

  return Object.freeze<ProviderStreamDecoder>({
    push(chunk) {
      if (isClosed || !isBytes(chunk)) return fail()
      hold(chunk)
      const events: ProviderStreamV1Event[] = []
      let start = 0
      for (let end = endOfFrame(0); end > 0; end = endOfFrame(start)) {
        frames += 1
        if (frames > eventsPerRun) fail()
        events.push(parseProviderStreamV1SseEvent(room.subarray(start, end)))
        start = end
      }
      room.copyWithin(0, start, held)
      held -= start
      // The last byte may be the first half of an end.
      searched = Math.max(0, held - 1)
      return held > publicSseEventBytes ? fail() : Object.freeze(events)
    },
    finish() {
      if (isClosed || held > 0) fail()
      isClosed = true
      return NO_EVENTS
    },
  })
}
