import { isPlainObject } from '#shared/kit/records.ts'

// The first piece of a stream and every end of a thought are written at once; what comes between is written in batches.

const CODE = 'ASSISTANT_RUNTIME_DELTA_BATCHER_INVALID'

export type FlushReason =
  | 'first-frame'
  | 'stream-boundary'
  | 'semantic-boundary'
  | 'entry-limit'
  | 'character-limit'
  | 'window'
  | 'drain'

export interface BatchObservation {
  readonly protocol: 'assistant-runtime-delta-batch-v1'
  readonly flushIndex: number
  readonly reason: FlushReason
  readonly entryCount: number
  readonly characterCount: number
}

export interface DeltaBatcherOptions<Entry> {
  /** Gets one batch at a time, in the order of the pushes. */
  readonly flush: (batch: readonly Entry[]) => unknown
  readonly observeBatch?: (observation: BatchObservation) => unknown
  readonly windowMs?: number
  readonly maximumEntries?: number
  readonly maximumCharacters?: number
}

/** The limits hold for everything that waits, and only for this push. */
export interface PushedEntry {
  readonly key?: string
  readonly characters?: number
  readonly maximumEntries?: number
  readonly maximumCharacters?: number
  readonly semanticBoundary?: boolean
}

export interface DeltaBatcher<Entry> {
  /** Answers once the batch that this push has started is written. After a failed batch nothing is written any more. */
  readonly push: (entry: Entry, metadata?: PushedEntry) => Promise<void>
  readonly drain: () => Promise<void>
}

const refuse = (): never => {
  throw new Error(CODE)
}

function limitOf(value: unknown, fallback: number, max = Infinity): number {
  if (!Number.isInteger(value)) return fallback
  return (value as number) >= 1 && (value as number) <= max ? (value as number) : refuse()
}

function lowered(value: unknown, limit: number): number {
  if (value === undefined) return limit
  return Number.isInteger(value) && (value as number) >= 1 ? Math.min(value as number, limit) : refuse()
}

export function createAssistantRuntimeDeltaBatcherV1<Entry>(options: DeltaBatcherOptions<Entry>): DeltaBatcher<Entry> {
  if (!isPlainObject(options) || typeof options.flush !== 'function') return refuse()
  const { flush: write, observeBatch } = options
  if (observeBatch !== undefined && typeof observeBatch !== 'function') refuse()
  const windowMs = limitOf(options.windowMs, 24, 100)
  const maximumEntries = limitOf(options.maximumEntries, 24)
  const maximumCharacters = limitOf(options.maximumCharacters, 8_000)
  const seen = new Set<string>()
  let pending: Entry[] = []
  let [characters, flushCount] = [0, 0]
  let timer: NodeJS.Timeout | undefined
  let tail = Promise.resolve()

  function flush(reason: FlushReason): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    if (pending.length === 0) return tail
    const [batch, characterCount] = [pending, characters]
    pending = []
    characters = 0
    tail = tail.then(async () => {
      await write(batch)
      flushCount += 1
      const counts = { flushIndex: flushCount, reason, entryCount: batch.length, characterCount }
      try {
        observeBatch?.({ protocol: 'assistant-runtime-delta-batch-v1', ...counts })
      } catch {}
    })
    // Whoever waits for it hears of a failure; nobody has to.
    tail.catch(() => {})
    return tail
  }

  return Object.freeze<DeltaBatcher<Entry>>({
    push(entry, metadata = {}) {
      const key = typeof metadata.key === 'string' ? metadata.key : 'default'
      const entryLimit = lowered(metadata.maximumEntries, maximumEntries)
      const characterLimit = lowered(metadata.maximumCharacters, maximumCharacters)
      const isNew = !seen.has(key)
      seen.add(key)
      if (isNew) void flush('stream-boundary')
      pending.push(entry)
      characters += Number.isInteger(metadata.characters) ? Math.max(0, metadata.characters!) : 0
      if (isNew) return flush('first-frame')
      if (metadata.semanticBoundary === true) return flush('semantic-boundary')
      if (pending.length >= entryLimit) return flush('entry-limit')
      if (characters >= characterLimit) return flush('character-limit')
      timer ??= setTimeout(() => void flush('window'), windowMs).unref()
      return Promise.resolve()
    },
    drain: () => flush('drain'),
  })
}
