/*
 * Holds one preview per source identity and fills it in the background. A request stores a loading
 * preview and queues its entry; the queue is worked through one entry at a time, and each result
 * replaces the preview and goes to the listeners. A result counts only if its own entry is still
 * the cached one, which covers replacement, eviction and disposal alike.
 */
import { positive } from '#shared/canvas/draft/fields.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'
import {
  createAudioWaveformAnalyzer,
  WAVEFORM_PEAK_COUNT,
  type AudioSource,
  type WaveformAnalysis,
  type WaveformAnalyzer,
} from './waveform-analyzer.ts'

export interface WaveformPreview {
  readonly sourceIdentity: string
  /**
   * Rises by one when the address changes and when an analysis finishes; a source that was evicted
   * starts at 0 again.
   */
  readonly revision: number
  readonly status: 'loading' | 'ready' | 'unavailable'
  /** From 0 to 1. */
  readonly peaks: readonly number[]
  /** Seconds. */
  readonly duration: number | null
}

export interface AudioWaveformPreviewStore {
  /** The current preview; starts an analysis when none ran for this address. */
  readonly ensure: (source: AudioSource) => WaveformPreview | null
  /**
   * Counts as a use, so reading a preview also delays its eviction.
   */
  readonly get: (sourceIdentity: string) => WaveformPreview | null
  /** Hears of every finished preview. */
  readonly subscribe: (listener: (preview: WaveformPreview) => void) => Release
  readonly dispose: () => void
}

/** A new address makes a new entry, so a late result finds its own entry gone. */
interface Entry extends AudioSource {
  preview: WaveformPreview
}

const DEFAULT_CACHE_LIMIT = 2048

function finishedPreview({ sourceIdentity, revision }: WaveformPreview, analysis: WaveformAnalysis | null) {
  const peaks = (analysis?.peaks ?? []).slice(0, WAVEFORM_PEAK_COUNT).map((peak) => clamp(finiteOr(peak, 0), 0, 1))
  // Silence has peaks, all 0, and is ready; only a missing or empty list is unavailable.
  const ready = peaks.length > 0
  return Object.freeze<WaveformPreview>({
    sourceIdentity,
    revision: revision + 1,
    status: ready ? 'ready' : 'unavailable',
    peaks: Object.freeze(peaks),
    duration: ready ? (positive(analysis?.duration) ?? null) : null,
  })
}

/** Decodes each audio source once, one at a time, and keeps its peaks. */
export function createAudioWaveformPreviewStore({
  analyzer = createAudioWaveformAnalyzer(),
  cacheLimit = DEFAULT_CACHE_LIMIT,
}: { readonly analyzer?: WaveformAnalyzer; readonly cacheLimit?: number } = {}): AudioWaveformPreviewStore {
  /** The least recently used first. */
  const cache = new Map<string, Entry>()
  const queue = new Map<string, Entry>()
  const listeners = new Set<(preview: WaveformPreview) => void>()
  let analysing: Entry | null = null
  let disposed = false

  function touch(entry: Entry): WaveformPreview {
    // A Map keeps insertion order, so deleting first moves the entry to the most recently used
    // end.
    cache.delete(entry.sourceIdentity)
    cache.set(entry.sourceIdentity, entry)
    return entry.preview
  }

  function evict(): void {
    for (const identity of cache.keys()) {
      if (cache.size <= Math.max(1, cacheLimit)) return
      // The entry under analysis is skipped, even if the cache then stays above its limit.
      if (identity === analysing?.sourceIdentity) continue
      cache.delete(identity)
      // Without this an evicted source would still be decoded, only for its result to be
      // discarded.
      queue.delete(identity)
    }
  }

  async function analyse({ sourceIdentity, sourceUrl }: Entry): Promise<WaveformAnalysis | null> {
    try {
      if (analyzer.analyzeWithMetadata) return await analyzer.analyzeWithMetadata({ sourceIdentity, sourceUrl })
      return { peaks: await analyzer.analyze({ sourceIdentity, sourceUrl }) }
    } catch {
      return null
    }
  }

  function finish(entry: Entry, analysis: WaveformAnalysis | null): void {
    // Compares the entry object, not the identity, because a new address reuses the identity with
    // a new entry.
    if (cache.get(entry.sourceIdentity) !== entry) return
    entry.preview = finishedPreview(entry.preview, analysis)
    touch(entry)
    evict()
    for (const listener of listeners) listener(entry.preview)
  }

  function drain(): void {
    // The oldest waiting entry comes first.
    const [entry] = queue.values()
    if (!entry || analysing) return
    queue.delete(entry.sourceIdentity)
    analysing = entry
    void analyse(entry)
      .then((analysis) => finish(entry, analysis))
      .finally(() => {
        // Runs even if a listener throws, so one failure does not hold up the queue.
        analysing = null
        drain()
      })
  }

  function ensure(source: AudioSource): WaveformPreview | null {
    const [sourceIdentity, sourceUrl] = [source.sourceIdentity.trim(), source.sourceUrl.trim()]
    if (disposed || !sourceIdentity || !sourceUrl) return null
    const known = cache.get(sourceIdentity)
    // This holds for unavailable previews too: a failed address is not tried again while its entry
    // stays cached.
    if (known?.sourceUrl === sourceUrl) return touch(known)
    const revision = known ? known.preview.revision + 1 : 0
    const preview = Object.freeze<WaveformPreview>({
      sourceIdentity,
      revision,
      status: 'loading',
      peaks: [],
      duration: null,
    })
    const entry = { sourceIdentity, sourceUrl, preview }
    touch(entry)
    queue.set(sourceIdentity, entry)
    // Eviction follows both insertions, so it can remove the entry from cache and queue together,
    // and precedes drain, so no evicted entry is started.
    evict()
    drain()
    return preview
  }

  return Object.freeze<AudioWaveformPreviewStore>({
    ensure,
    get(sourceIdentity) {
      const entry = cache.get(sourceIdentity.trim())
      return entry ? touch(entry) : null
    },
    subscribe(listener) {
      if (!disposed) listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    dispose() {
      if (disposed) return
      disposed = true
      // Emptying the cache makes a running analysis fail the check in finish, so its result
      // reaches nobody.
      for (const held of [cache, queue, listeners]) held.clear()
      analyzer.dispose()
    },
  })
}
