import { createProviderStreamV1Event } from '#shared/assistant/provider/stream-events.ts'
import type { BoundProviderStreamEvent } from '#shared/assistant/provider/stream-binding.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject, safeInteger, text } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { DurableEvent } from '../../store/provider-events.ts'

export const RUNTIME_FAMILY = 'ASSISTANT_PROVIDER_PROCESS_STREAM_RUNTIME_'

export function providerProcessRuntimeFailV1(code: string, message: string, cause?: unknown): never {
  throw codedError(`${RUNTIME_FAMILY}${code}`, message, cause === undefined ? undefined : { cause })
}

/** The value itself, or null for anything but a plain record. */
export const plainRuntimeRecordV1 = (value: unknown): UnknownRecord | null =>
  isPlainObject(value) && Object.getPrototypeOf(value) !== null ? value : null

export function localRuntimeIdV1(value: unknown, label: string): string {
  const fail = () => providerProcessRuntimeFailV1('INVALID', `${label} is invalid`)
  const id = text(value, { maxCodePoints: 180, trimmed: true, noControls: true }, fail)
  return /[/\\]/.test(id) ? fail() : id
}

export const nowFromRuntimeClockV1 = (clock: () => number): number =>
  safeInteger(clock(), { min: 0 }, () => providerProcessRuntimeFailV1('CLOCK_INVALID', 'clock is invalid'))

/** As the store of a run's events answers it, or the line of its journal. */
export type DurableEntry = DurableEvent | BoundProviderStreamEvent

/** A run's events are read again with each step, and an entry that is frozen stays what it is. */
const checked = new WeakMap<DurableEntry, ProviderStreamV1Event>()

export function eventFromDurableEntryV1(entry: DurableEntry): ProviderStreamV1Event {
  const event = checked.get(entry) ?? readEvent(entry)
  if (Object.isFrozen(entry)) checked.set(entry, event)
  return event
}

function readEvent(entry: DurableEntry): ProviderStreamV1Event {
  if ('event' in entry) return createProviderStreamV1Event(entry.event)
  const { protocol: version, providerRunId: runId, sequence, type, payload } = entry
  return createProviderStreamV1Event({ version, runId, sequence, type, payload })
}
