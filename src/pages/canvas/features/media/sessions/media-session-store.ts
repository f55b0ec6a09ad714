/*
 * Puts the element pool, the session registry, fullscreen and the waveform previews behind one
 * object for the players and hosts of the canvas. Presentations come in through attach, update and
 * retain, and the pool holds the resulting entries by session key. Commands look up an entry and
 * act on its element; the state is not stored here but read afresh from entry, registry and
 * previews. Two counters tell subscribers when to read again: one for playback, one for which
 * clips are retained, playing or in fullscreen. After dispose, showing a presentation does
 * nothing.
 */
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import type {
  AudioWaveformPreviewStore,
  WaveformPreview,
} from '#pages/canvas/engine/painters/audio/waveform-preview-store.ts'
import { createMediaElementPool } from './media-element-pool.ts'
import { HAVE_METADATA, isPlaying, moveElementTo, readPlayback, type MediaEntry } from './media-entry.ts'
import { createMediaFullscreen } from './media-fullscreen.ts'
import { MediaSessionRegistry } from './media-session-registry.ts'

/**
 * Built anew on each read, so two equal states are different objects; watch the revision to learn
 * of a change.
 */
export interface PlaybackState {
  readonly sessionKey: string
  readonly currentTime: number
  readonly duration: number
  readonly playbackRate: number
  readonly volume: number
  readonly muted: boolean
  readonly playing: boolean
  readonly fullscreen: boolean
  readonly ready: boolean
  readonly failed: boolean
  readonly waveformPeaks: readonly number[]
  readonly waveformStatus: WaveformPreview['status']
}

export interface ResidencyState {
  readonly playingSessionKeys: ReadonlySet<string>
  readonly fullscreenSessionKeys: ReadonlySet<string>
}

export interface MediaSessionStoreNeeds {
  readonly audioWaveformPreviewStore: Pick<AudioWaveformPreviewStore, 'ensure' | 'get' | 'subscribe'>
  readonly handoffTimeoutMs?: number
}

/** Owns every audio and video element of the canvas. A command's effect comes back through the element's events. */
export interface MediaSessionStore {
  readonly attach: (presentation: MediaPresentation, host: HTMLElement) => void
  readonly update: (presentation: MediaPresentation, host: HTMLElement) => void
  readonly detach: (sessionKey: string, host: HTMLElement) => void
  /** Only these may hold an element; the others are unloaded at once and resume where they stopped. */
  readonly retain: (presentations: readonly MediaPresentation[]) => void
  readonly getRetainedSessionKeys: () => ReadonlySet<string>
  readonly getResidencyState: () => ResidencyState
  /** Changes with the retained keys and with which of them play or are in fullscreen. */
  readonly getResidencyRevision: () => number
  readonly subscribeResidency: (listener: () => void) => Release
  /** Changes with any playback state. */
  readonly getRevision: () => number
  readonly subscribe: (listener: () => void) => Release
  readonly getPublicState: (sessionKey: string) => PlaybackState | null
  /** Also without an element: from the waveform and the session's last position. */
  readonly getAudioDisplayState: (presentation: MediaPresentation) => PlaybackState | null
  readonly getMediaElement: (sessionKey: string) => HTMLMediaElement | null
  readonly getElementIdentity: (sessionKey: string) => number | null
  readonly readCurrentTime: (sessionKey: string) => number
  readonly togglePlayback: (sessionKey: string) => void
  readonly seek: (sessionKey: string, seconds: number) => void
  readonly setPlaybackRate: (sessionKey: string, rate: number) => void
  readonly setMuted: (sessionKey: string, muted: boolean) => void
  readonly requestFullscreen: (sessionKey: string) => Promise<boolean>
  readonly dispose: () => void
}

/**
 * The number itself means nothing; it only has to differ from the last one.
 */
const advance = (revision: Store<number>) => revision.set(revision.getSnapshot() + 1)

/**
 * One shared array, so that reads without peaks give the same reference each time.
 */
const NO_PEAKS: readonly number[] = Object.freeze([])
/**
 * No preview yet counts as loading, unlike NO_WAVEFORM, which is for media that is not audio.
 */
const waveformOf = (preview: WaveformPreview | null) =>
  ({ waveformPeaks: preview?.peaks ?? NO_PEAKS, waveformStatus: preview?.status ?? 'loading' }) as const
const NO_WAVEFORM = { waveformPeaks: NO_PEAKS, waveformStatus: 'unavailable' } as const

export function createMediaSessionStore({
  audioWaveformPreviewStore: previews,
  handoffTimeoutMs,
}: MediaSessionStoreNeeds): MediaSessionStore {
  // An element is unloaded before it is given up. A grace would keep that empty element in the way of the next one.
  const registry = new MediaSessionRegistry({ graceMs: 0, now: () => performance.now() })
  const playback = createStore(0)
  const residency = createStore(0)
  // The handler uses the pool, which is made just below. That works because it runs only on a
  // later fullscreen change, never during this call.
  const fullscreen = createMediaFullscreen(onFullscreenChange)
  const pool = createMediaElementPool({
    registry,
    handoffTimeoutMs,
    onPlaybackChange: () => advance(playback),
    onResidencyChange: () => advance(residency),
    onEntryMade: fullscreen.watch,
  })
  // A preview can bring peaks and a duration for a clip without any event from an element, so it
  // counts as a playback change.
  const stopWatchingPreviews = previews.subscribe(() => advance(playback))
  let retained: ReadonlySet<string> = new Set()
  let disposed = false

  function onFullscreenChange(entry: MediaEntry): void {
    // The entry already carries the new value here. In the registry it protects the element from
    // release for as long as fullscreen lasts.
    registry.updatePlayback({ sessionId: entry.sessionId, fullscreenIntent: entry.fullscreen })
    // A source that became ready during fullscreen has been waiting for this moment to take over
    // from the old element.
    pool.completeSourceHandoff(entry.presentation.sessionKey)
    advance(playback)
    advance(residency)
  }

  // Null means that the pool has no entry for the key; a clip that failed to load still has a
  // state, with `failed` set.
  function getPublicState(sessionKey: string): PlaybackState | null {
    const entry = pool.entries.get(sessionKey)
    if (!entry) return null
    const { element, presentation, state } = entry
    return Object.freeze({
      sessionKey,
      ...readPlayback(element),
      playing: state === 'playing',
      failed: state === 'failed',
      fullscreen: entry.fullscreen,
      ready: element.readyState >= HAVE_METADATA,
      ...(presentation.kind === 'audio' ? waveformOf(previews.ensure(presentation)) : NO_WAVEFORM),
    })
  }

  function stateWithoutElement(presentation: MediaPresentation, preview: WaveformPreview | null): PlaybackState {
    const { sessionKey, sourceIdentity, missing } = presentation
    const found = registry.getSessionByIdentity(presentation)
    // The identity does not include the source. A session left by another source would give a
    // position in the wrong clip, so it is ignored and the display starts at 0.
    const session = found?.sourceIdentity === sourceIdentity ? found : null
    // The preview's length comes first, then the one the session remembers: no preview and a
    // session of 60 seconds give 60, and the clip counts as ready unless it is missing.
    const duration = preview?.duration ?? session?.duration ?? 0
    return Object.freeze({
      sessionKey,
      duration,
      currentTime: session?.currentTime ?? 0,
      playbackRate: session?.playbackRate ?? 1,
      muted: session?.muted ?? false,
      volume: session?.volume ?? 1,
      playing: false,
      fullscreen: false,
      ready: !missing && duration > 0,
      failed: missing,
      ...waveformOf(preview),
    })
  }

  function getAudioDisplayState(presentation: MediaPresentation): PlaybackState | null {
    if (disposed || presentation.kind !== 'audio') return null
    const state = getPublicState(presentation.sessionKey)
    const preview = previews.get(presentation.sourceIdentity)
    if (!state) return stateWithoutElement(presentation, preview)
    // Before its metadata has arrived an element has no usable length. A preview of 60 seconds
    // then lends its own, and the clip counts as ready unless it has failed.
    if (state.duration > 0 || !preview?.duration) return state
    return Object.freeze({ ...state, duration: preview.duration, ready: !state.failed })
  }

  function retain(presentations: readonly MediaPresentation[]): void {
    // Images need no element. Of two presentations with the same key, the later one counts.
    const wanted = new Map(presentations.filter(({ kind }) => kind !== 'image').map((each) => [each.sessionKey, each]))
    // Runs even if the keys are the same as before, since the presentations behind them may be
    // new.
    pool.keepOnly(wanted)
    // Order does not matter. The size has to be compared as well: going from {a} to {a, b} keeps
    // every old key and is still a change.
    if (wanted.size === retained.size && [...retained].every((key) => wanted.has(key))) return
    // Replaced only when the keys differ, so getRetainedSessionKeys gives the same set until then.
    retained = new Set(wanted.keys())
    advance(residency)
  }

  function show(presentation: MediaPresentation, host: HTMLElement): void {
    // A host that reports late, after dispose, must not bring the pool back to life.
    if (!disposed) pool.show(presentation, host)
  }

  const getMediaElement = (sessionKey: string) => pool.entries.get(sessionKey)?.element ?? null
  const keysWhere = (test: (entry: MediaEntry) => boolean) =>
    new Set([...pool.entries].filter(([, entry]) => test(entry)).map(([key]) => key))

  // A command for a key without an entry is dropped, not kept for later.
  function withEntry(sessionKey: string, command: (entry: MediaEntry) => unknown): void {
    const entry = pool.entries.get(sessionKey)
    if (entry) command(entry)
  }

  return Object.freeze<MediaSessionStore>({
    attach: show,
    update: show,
    detach: pool.hide,
    retain,
    getRetainedSessionKeys: () => retained,
    getResidencyState: () => ({
      playingSessionKeys: keysWhere((entry) => entry.state === 'playing'),
      fullscreenSessionKeys: keysWhere((entry) => entry.fullscreen),
    }),
    getResidencyRevision: residency.getSnapshot,
    subscribeResidency: residency.subscribe,
    getRevision: playback.getSnapshot,
    subscribe: playback.subscribe,
    getPublicState,
    getAudioDisplayState,
    getMediaElement,
    getElementIdentity: (sessionKey) => pool.entries.get(sessionKey)?.identityNumber ?? null,
    readCurrentTime: (sessionKey) => getMediaElement(sessionKey)?.currentTime ?? 0,
    // Asks the element itself whether it plays, not the recorded state. A pause goes straight to
    // the element, while a start goes through the pool.
    togglePlayback: (key) =>
      withEntry(key, (entry) => (isPlaying(entry.element) ? entry.element.pause() : pool.play(entry))),
    seek: (key, seconds) =>
      withEntry(key, ({ element }) => {
        moveElementTo(element, seconds)
        // The element reports only once it has arrived; a slider must follow the pointer before that.
        advance(playback)
      }),
    // Zero, negative rates and NaN all fail the comparison and leave the rate as it was.
    setPlaybackRate: (key, rate) => withEntry(key, ({ element }) => rate > 0 && (element.playbackRate = rate)),
    setMuted: (key, muted) => withEntry(key, ({ element }) => (element.muted = muted)),
    // Resolves to false for audio and for an unknown key, without asking the browser.
    async requestFullscreen(sessionKey) {
      const entry = pool.entries.get(sessionKey)
      return entry?.presentation.kind === 'video' && fullscreen.request(entry)
    },
    dispose() {
      // Set first, so that nothing can be shown while the pool is being taken down.
      disposed = true
      stopWatchingPreviews()
      pool.dispose()
    },
  })
}
