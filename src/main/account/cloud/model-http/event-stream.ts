/*
 * Turns the bytes of a server-sent event stream into checked turn events, handed over one at a
 * time. Lines are cut from the decoded text, data lines are collected until an empty line closes
 * the frame, and the joined data is then parsed, cleaned and given to onEvent. The decoder, the
 * unfinished line and the open frame live on between calls, so each take must be awaited before
 * the next, and end comes last.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { cleanTurnEvent } from '#shared/assistant/model/v1/transport.ts'
import type { ModelTurnCapability, TurnEvent } from '#shared/assistant/model/wire-records.ts'
import { argumentsObject } from '#shared/kit/plain-json.ts'
import { orNull } from '#shared/kit/records.ts'

/** What a frame may hold beside its data: comments, ids and line ends. */
const FRAME_ALLOWANCE_BYTES = 2_048

export interface EventStreamTerms {
  /** Selects the wire; without one the stream is of version 1. */
  readonly capability?: ModelTurnCapability
  readonly taskId?: string
  /** The most that one event's data may measure. */
  readonly eventBytes: number
  /** The next event waits for it. */
  readonly onEvent: (event: TurnEvent) => unknown
}

export interface EventReader {
  readonly take: (chunk: Uint8Array) => Promise<void>
  /** Fails unless the last event was whole. */
  readonly end: () => void
}

export type StreamFault = 'LIMIT' | 'UTF8' | 'FRAME' | 'TRUNCATED' | 'UNCONFIRMED' | 'OPTIONS'

export function createEventReader(
  path: string,
  terms: EventStreamTerms,
  fail: (fault: StreamFault) => never,
): EventReader {
  const { capability, taskId, eventBytes, onEvent } = terms
  const codec = capability && modelCodec(capability)
  // Path and codec must agree: a /runtime/v2/ path needs a version 2 codec, and other paths must
  // not have one.
  if (path.startsWith('/runtime/v2/') !== (codec?.isV2 ?? false)) fail('OPTIONS')
  const clean = codec ? (event: unknown) => codec.cleanTurnEvent(event, taskId) : cleanTurnEvent
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let rest = ''
  let data: string[] = []
  let frameBytes = 0

  // With stream set, the bytes of a character cut by the chunk's end are held back until the next
  // call.
  const decode = (chunk?: Uint8Array): string =>
    orNull(() => decoder.decode(chunk, { stream: chunk !== undefined })) ?? fail('UTF8')

  function checkSize(bytes: number): void {
    if (bytes > eventBytes + FRAME_ALLOWANCE_BYTES) fail('LIMIT')
  }

  async function endFrame(): Promise<void> {
    const lines = data
    data = []
    frameBytes = 0
    if (lines.length === 0) return
    const event = orNull(() => argumentsObject(lines.join('\n'), eventBytes)) ?? fail('UNCONFIRMED')
    await onEvent(clean(event))
  }

  async function takeLine(line: string): Promise<void> {
    if (line === '') return endFrame()
    // The added 1 counts the line feed that split removed.
    frameBytes += Buffer.byteLength(line) + 1
    checkSize(frameBytes)
    if (line.startsWith('data:')) data.push(line.slice('data:'.length).replace(/^ /, ''))
    else if (!/^(?::|id:|event:|retry:)/.test(line)) fail('FRAME')
  }

  return Object.freeze<EventReader>({
    async take(chunk) {
      const lines = (rest + decode(chunk)).split('\n')
      // The last piece has no line feed yet, so it waits for the next chunk; it is empty when the
      // chunk ended on one.
      rest = lines.pop()!
      for (const line of lines) await takeLine(line.replace(/\r$/, ''))
      // Measures the unfinished line as well, or a line that never ends could grow without limit.
      checkSize(frameBytes + Buffer.byteLength(rest))
    },
    end() {
      // Flushes the decoder, so a half character at the end fails as UTF8.
      decode()
      if (rest !== '' || data.length > 0) fail('TRUNCATED')
    },
  })
}
