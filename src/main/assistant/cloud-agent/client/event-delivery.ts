import { isStreamEnd } from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { isFiniteNumber } from '#shared/kit/values.ts'
import { orNull } from '#shared/kit/records.ts'
import { defer } from '#shared/kit/waiting.ts'
import { ProcessStreamClientError } from './client-error.ts'
import type { StreamState } from './stream-state.ts'

// Hands the events on in small batches, one at a time. While the owner writes them down the stream is read on, and what
// comes in meanwhile is the next batch, up to a limit; then the service has to wait.

export const DELIVERY_LIMITS = Object.freeze({
  batchEvents: 32,
  batchBytes: 262_144,
  batchWindowMs: 20,
  subscriberEvents: 64,
  subscriberBytes: 524_288,
})

/** Says when an event came in and how much it held, and nothing of what it said. */
export interface CadenceRecord {
  readonly protocol: 'assistant-provider-process-cadence-v1'
  readonly sequence: number
  readonly eventType: ProviderStreamV1Event['type']
  readonly interarrivalMs: number
  readonly payloadUtf8Bytes: number
  readonly flushBatch: number
}

export interface DeliveryOptions {
  /** Returns once the events are on the disk. */
  readonly onEvents: (events: readonly ProviderStreamV1Event[]) => Promise<unknown>
  readonly onCadence?: (record: CadenceRecord) => unknown
  readonly cadenceClock?: () => number
}

interface Sample {
  readonly at: number
  readonly event: ProviderStreamV1Event
}

interface Batch {
  readonly events: ProviderStreamV1Event[]
  readonly samples: Sample[]
  /** The state before its first event: what could not be written down was never taken. */
  readonly before: ReturnType<StreamState['progress']>
  readonly timer: NodeJS.Timeout
  bytes: number
  /** Its time is up; it only waits for the batch before. */
  isDue: boolean
}

function createCadence({ onCadence, cadenceClock }: DeliveryOptions) {
  let [last, flushBatch] = [undefined as number | undefined, 0]
  return {
    sampleOf(event: ProviderStreamV1Event): Sample[] {
      const at = onCadence && cadenceClock && orNull(cadenceClock)
      return isFiniteNumber(at) && at >= 0 ? [{ at, event }] : []
    },
    publish(samples: readonly Sample[]): void {
      if (samples.length > 0) flushBatch += 1
      for (const { at, event } of samples) {
        const record = Object.freeze<CadenceRecord>({
          protocol: 'assistant-provider-process-cadence-v1',
          sequence: event.sequence,
          eventType: event.type,
          interarrivalMs: Math.max(0, at - (last ?? at)),
          payloadUtf8Bytes: Buffer.byteLength(JSON.stringify(event.payload)),
          flushBatch,
        })
        last = at
        orNull(() => onCadence!(record))
      }
    },
  }
}

export interface EventDelivery {
  /** Waits while too much is waiting already. */
  readonly take: (event: ProviderStreamV1Event, isContinuation: boolean) => Promise<void>
  /** Answers when everything taken so far is written down, or fails as its owner did. */
  readonly drain: () => Promise<void>
  /** Fires when a batch could not be delivered. */
  readonly failed: AbortSignal
}

export function createEventDelivery(state: StreamState, options: DeliveryOptions): EventDelivery {
  const { batchEvents, batchBytes, batchWindowMs, subscriberEvents, subscriberBytes } = DELIVERY_LIMITS
  const cadence = createCadence(options)
  const failure = new AbortController()
  const waiting = { batches: 0, events: 0, bytes: 0 }
  let open: Batch | undefined
  let tail = Promise.resolve()
  let delivered = defer()

  /** The next event may fill a whole batch. */
  const hasRoom = () => waiting.events < subscriberEvents && waiting.bytes + batchBytes <= subscriberBytes

  async function deliver(batch: Batch): Promise<void> {
    try {
      await options.onEvents(Object.freeze(batch.events))
    } catch (cause) {
      state.restore(batch.before)
      failure.abort(new ProcessStreamClientError('PROVIDER_STREAM_STATE_PERSIST_FAILED', { cause }))
      throw failure.signal.reason
    } finally {
      waiting.batches -= 1
      waiting.events -= batch.events.length
      waiting.bytes -= batch.bytes
      delivered.resolve()
      delivered = defer()
      if (open?.isDue) flushWhenIdle()
    }
    cadence.publish(batch.samples)
  }

  function flush(): void {
    if (!open) return
    const batch = open
    open = undefined
    clearTimeout(batch.timer)
    waiting.batches += 1
    tail = tail.then(() => deliver(batch))
    tail.catch(() => {})
  }

  function flushWhenIdle(): void {
    if (waiting.batches === 0) flush()
    else if (open) open.isDue = true
  }

  return Object.freeze<EventDelivery>({
    failed: failure.signal,
    async take(event, isContinuation) {
      while (!failure.signal.aborted && !hasRoom()) {
        flushWhenIdle()
        await delivered.promise
      }
      failure.signal.throwIfAborted()
      const before = state.progress()
      const bytes = state.accept(event, isContinuation)
      if (bytes === 0) return
      if (open && open.bytes + bytes > batchBytes) flush()
      open ??= {
        events: [],
        samples: [],
        bytes: 0,
        isDue: false,
        before,
        timer: setTimeout(flushWhenIdle, batchWindowMs),
      }
      open.events.push(event)
      open.samples.push(...cadence.sampleOf(event))
      open.bytes += bytes
      waiting.events += 1
      waiting.bytes += bytes
      if (open.events.length === batchEvents || isStreamEnd(event.type)) flush()
    },
    async drain() {
      flush()
      await tail
    },
  })
}
