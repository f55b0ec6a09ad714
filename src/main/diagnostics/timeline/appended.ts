import { asList, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { HarnessModelSession } from '#main/assistant/records/model/types.ts'
import type { AssistantStoreObservation } from './observers.ts'

export interface AppendedEnd {
  readonly event: UnknownRecord
  /** The whole task ended, not just a turn. */
  readonly isClosing: boolean
  readonly session: HarnessModelSession
}

const hasEnd = (text: string): boolean => /"(?:turn_terminal|turn-status|close-ack)"/.test(text)

/** An entry of the model session by which a turn or its task ended; null for any other call of the stores. */
export function asAppended({ method, input, result, error }: AssistantStoreObservation): AppendedEnd | null {
  const { state, duplicate } = asRecord(result)
  const text = asText(asRecord(input).eventJson)
  if (method !== 'appendHarnessModelSession' || error !== undefined || duplicate === true || !state) return null
  if (!hasEnd(text)) return null
  const event = asRecord(JSON.parse(text))
  const isClosing = event.type === 'close-ack'
  const isStreamEnd =
    event.type === 'stream-events' && asList(event.records).some((record) => Boolean(asRecord(record).terminal))
  const isStatusEnd = event.type === 'turn-status' && asRecord(event.status).phase === 'terminal'
  return isClosing || isStreamEnd || isStatusEnd ? { event, isClosing, session: state as HarnessModelSession } : null
}
