/*
 * Checks the path from samples to peaks, the store's queue and cache, the choice between
 * stretching and redrawing, and the hand-over to overlays. Analyses are finished by hand, so each
 * test decides when and in what order results arrive.
 */
import { describe, expect, it, vi } from 'vitest'
import { createAudioOverview, updateAudioOverview, type AudioOverviewInput } from './audio-overview.ts'
import { createOverlayPresentationTracker } from './overlay-presentation-tracker.ts'
import { computeWaveformPeaks, WAVEFORM_PEAK_COUNT } from './waveform-analyzer.ts'
import { createAudioWaveformPreviewStore, type WaveformPreview } from './waveform-preview-store.ts'

const decoded = (samples: Float32Array<ArrayBuffer>) => ({
  length: samples.length,
  numberOfChannels: 1,
  getChannelData: () => samples,
})
/**
 * A timer fires after the pending promise steps, so the store has handled a result and begun the
 * next analysis by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

function manualStore(cacheLimit?: number) {
  const analyses: { url: string; finish: (peaks: number[] | null) => void }[] = []
  const heard: string[] = []
  // Without analyzeWithMetadata the store takes its plain analyze path. Analyses are listed in the
  // order they start, which is the index finish expects.
  const analyze = ({ sourceUrl: url }: { sourceUrl: string }) =>
    new Promise<number[] | null>((finish) => analyses.push({ url, finish }))
  const store = createAudioWaveformPreviewStore({ analyzer: { analyze, dispose() {} }, cacheLimit })
  store.subscribe(({ sourceIdentity, status, revision }) => heard.push(`${sourceIdentity} ${status} ${revision}`))
  const ensure = (sourceIdentity: string, sourceUrl = sourceIdentity) => store.ensure({ sourceIdentity, sourceUrl })
  async function finish(index: number, peaks: number[] | null): Promise<void> {
    analyses[index]!.finish(peaks)
    await settled()
  }
  return { store, analyses, heard, ensure, finish }
}

describe('waveform previews', () => {
  it('keeps quiet sound visible beside a click, and silence flat', () => {
    // Each peak covers 10 samples: the first stretch is at 0.005, the rest at 0.01, and sample 500
    // puts the click into stretch 50. The reference stays 0.01, so the first peak is 0.5 to the
    // power 0.72 and the click is capped at 1.
    const samples = new Float32Array(WAVEFORM_PEAK_COUNT * 10).fill(0.01).fill(0.005, 0, 10)
    samples[500] = 1
    const peaks = computeWaveformPeaks(decoded(samples))!
    expect([peaks[0], peaks[1], peaks[50]]).toEqual([expect.closeTo(0.5 ** 0.72), 1, 1])
    // 50 samples are fewer than the 192 stretches, so some samples are read more than once.
    expect(new Set(computeWaveformPeaks(decoded(new Float32Array(50))))).toEqual(new Set([0]))
    expect(computeWaveformPeaks(decoded(new Float32Array(0)))).toBeNull()
  })

  it('analyses one source at a time, once, and drops the result of an address that was replaced', async () => {
    const { store, analyses, heard, ensure, finish } = manualStore()
    // The second request gets the very same preview object and starts nothing.
    expect(ensure('a', 'old')).toBe(ensure('a', 'old'))
    ensure('b')
    // The old address is already being analysed, so the new entry queues behind b.
    expect(ensure('a', 'new')).toMatchObject({ status: 'loading', revision: 1 })
    expect(analyses).toHaveLength(1)
    await finish(0, [0.1])
    await finish(1, null)
    // Values outside the range are clamped and NaN becomes 0, which gives 1, 0, 0 and 0.5.
    await finish(2, [2, -1, NaN, 0.5])
    expect(analyses.map(({ url }) => url)).toEqual(['old', 'b', 'new'])
    // The result for the old address is missing here. For a, revision 0 was the old address, 1 the
    // new one and 2 its finished preview.
    expect(heard).toEqual(['b unavailable 1', 'a ready 2'])
    expect(store.get('a')?.peaks).toEqual([1, 0, 0, 0.5])
  })

  it('never evicts the source under analysis, and tells nobody after disposal', async () => {
    const { store, heard, ensure, finish } = manualStore(1)
    ensure('a')
    ensure('b')
    // With room for one, b is evicted at once because a is under analysis.
    expect([store.get('a')?.status, store.get('b')]).toEqual(['loading', null])
    store.dispose()
    await finish(0, [1])
    expect([heard, ensure('c')]).toEqual([[], null])
  })
})

describe('the drawn waveform', () => {
  const preview: WaveformPreview = { sourceIdentity: 'a', revision: 1, status: 'ready', peaks: [1], duration: 1 }
  const input: AudioOverviewInput = {
    sourceIdentity: 'a',
    preview,
    sourceUnavailable: false,
    tone: 'neutral',
    width: 480,
    height: 156,
  }

  // Each case changes one update after a first paint at 480 by 156. Doubling the width gives scale
  // 2 when the old bars are stretched, but scale 1 when they are redrawn.
  it.each<[string, Partial<AudioOverviewInput>, string, number]>([
    [
      'is stretched while only a foreign preview is at hand',
      { width: 960, preview: { ...preview, sourceIdentity: 'b' } },
      'ready',
      2,
    ],
    ['is drawn anew for a new size', { width: 960 }, 'ready', 1],
    ['is struck through when the file has gone', { sourceUnavailable: true }, 'unavailable', 1],
    ['waits for another source', { sourceIdentity: 'b' }, 'loading', 1],
    ['is hidden without a source', { sourceIdentity: ' ' }, 'hidden', 1],
  ])('%s', (_, change, status, scale) => {
    const overview = createAudioOverview()
    updateAudioOverview(overview, input)
    updateAudioOverview(overview, { ...input, ...change })
    expect([overview.status, overview.graphics.scale.x, overview.graphics.visible]).toEqual([
      status,
      scale,
      status !== 'hidden',
    ])
  })

  it('steps back only for a working overlay of the same source', () => {
    let drawn = true
    const tracker = createOverlayPresentationTracker({
      getSourceIdentity: () => 'a',
      setFallbackVisible: (_, visible) => (drawn = visible),
      requestFrame() {},
    })
    const [foreign, matching] = [vi.fn<(shown: boolean) => void>(), vi.fn<(shown: boolean) => void>()]
    tracker.attach('node', 'b', foreign)
    expect(drawn).toBe(true)
    const detach = tracker.attach('node', 'a', matching)
    // The drawing is already hidden, yet the element has heard nothing before present.
    expect([drawn, matching.mock.calls]).toEqual([false, []])
    tracker.present()
    // A second call publishes nothing new, so the calls below hold a single true.
    tracker.present()
    detach()
    expect([drawn, matching.mock.calls, foreign.mock.calls]).toEqual([true, [[true], [false]], []])
    // Attaching hides the drawing again; the throw during present then detaches the overlay and
    // brings it back.
    tracker.attach('node', 'a', () => {
      throw new Error('gone')
    })
    tracker.present()
    expect(drawn).toBe(true)
  })
})
