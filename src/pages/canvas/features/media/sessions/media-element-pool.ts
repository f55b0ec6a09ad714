/*
 * Owns the sound and video elements of the canvas, one current entry per session key, and moves
 * them between hosts without reloading. When a key gets another source, a candidate loads out of
 * sight while the old element stays in place; once playable it takes over position, settings and
 * playing state, and the old one is released. Element events drive this: each is written to the
 * session registry, and those of current entries are also announced to the owner. Hand-off tokens
 * are answered on success, error or timeout.
 */
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import {
  acceptHandoff,
  applySettings,
  createMediaElement,
  deriveState,
  isHostable,
  isPlaying,
  moveElementTo,
  newMediaEntry,
  onElementEvent,
  playsSource,
  readPlayback,
  rejectHandoff,
  reportIntrinsicSize,
  reportPresentationStatus,
  unansweredToken,
  unloadElement,
  type MediaEntry,
} from './media-entry.ts'
import type { MediaSessionRegistry, MediaSessionState } from './media-session-registry.ts'
import { createSourceHandoffTimers } from './source-handoff-timers.ts'

export interface MediaElementPoolNeeds {
  readonly registry: MediaSessionRegistry
  readonly handoffTimeoutMs?: number
  readonly onPlaybackChange: () => void
  /** An element started or stopped playing. */
  readonly onResidencyChange: () => void
  /**
   * Called for candidates too, and before the entry is in either map.
   */
  readonly onEntryMade: (entry: MediaEntry) => void
}

export interface MediaElementPool {
  /** The element that each session key shows now. */
  readonly entries: ReadonlyMap<string, MediaEntry>
  /** Puts the key's element into the host; for another source it starts a hand-off. */
  readonly show: (presentation: MediaPresentation, host: HTMLElement) => void
  readonly hide: (sessionKey: string, host: HTMLElement) => void
  readonly keepOnly: (presentations: ReadonlyMap<string, MediaPresentation>) => void
  readonly play: (entry: MediaEntry) => void
  /** Swaps in the key's new source if it can play and the old one is not in fullscreen. */
  readonly completeSourceHandoff: (sessionKey: string) => void
  readonly dispose: () => void
}

const PLAYBACK_EVENTS = 'loadedmetadata canplay play pause ended error volumechange ratechange timeupdate'.split(' ')

const keyOf = (entry: MediaEntry) => entry.presentation.sessionKey
/**
 * The lease id comes from the session key alone, so an entry and its candidate share it and differ
 * by session id.
 */
const leaseOf = (entry: MediaEntry) => ({ sessionId: entry.sessionId, surfaceLeaseId: `surface:${keyOf(entry)}` })
/**
 * The token is part of the key, so a failed source is tried again when it comes with a new token.
 */
const sourceKey = ({ sourceIdentity, sourceUrl, sourceHandoffToken }: MediaPresentation) =>
  JSON.stringify([sourceIdentity, sourceUrl, sourceHandoffToken])

export function createMediaElementPool(needs: MediaElementPoolNeeds): MediaElementPool {
  const { registry, onPlaybackChange, onResidencyChange } = needs
  const entries = new Map<string, MediaEntry>()
  /** New sources that load unseen beside the key's entry. */
  const candidates = new Map<string, MediaEntry>()
  /** The last candidate that failed, so that every redraw of the node does not load it again. */
  const failedSources = new WeakMap<MediaEntry, string>()
  const timers = createSourceHandoffTimers({ timeoutMs: needs.handoffTimeoutMs, onTimeout })
  let entriesMade = 0
  let replacementsMade = 0

  // Compares the entry itself, since a candidate has the same session key.
  const isCurrent = (entry: MediaEntry) => entries.get(keyOf(entry)) === entry

  function createMediaEntry(presentation: MediaPresentation, resourceId = presentation.resourceId): MediaEntry {
    const element = createMediaElement(presentation)
    const session = registry.ensureSession({ ...presentation, resourceId, generation: 0, elementHandle: element })
    // The position is copied now, before events of the new element can update the session.
    const { sessionId, currentTime } = session
    const entry = newMediaEntry({ element, presentation, sessionId, identityNumber: (entriesMade += 1) })
    applySettings(element, session)
    // Added before the playback listeners: on the same event the element first moves to its
    // resumed position, and the sync then reads that position instead of 0.
    onElementEvent(entry, 'loadedmetadata', () => {
      if (currentTime > 0) moveElementTo(element, currentTime)
      reportIntrinsicSize(entry)
    })
    for (const type of PLAYBACK_EVENTS) onElementEvent(entry, type, () => syncEntryPlayback(entry))
    onElementEvent(entry, 'canplay', () => onSourcePlayable(entry))
    onElementEvent(entry, 'error', () => onSourceFailed(entry, 'error'))
    needs.onEntryMade(entry)
    return entry
  }

  /** Until it has metadata an element stands at 0, which must not wipe out the position that it is to resume. */
  function playbackToKeep({ element }: MediaEntry) {
    const playback = readPlayback(element)
    // Undefined stands for a position not known yet. An endless stream, whose duration is read as
    // 0, ends up here too.
    return playback.duration > 0 ? playback : { ...playback, currentTime: undefined, duration: undefined }
  }

  function syncEntryPlayback(entry: MediaEntry, state: MediaSessionState = deriveState(entry.element)): void {
    const wasPlaying = entry.state === 'playing'
    const playing = state === 'playing'
    entry.state = state
    registry.updatePlayback({ sessionId: entry.sessionId, ...playbackToKeep(entry), state, userActivated: playing })
    // A candidate keeps its own session up to date, but the owner hears nothing of it until it is
    // swapped in.
    if (!isCurrent(entry)) return
    onPlaybackChange()
    if (playing !== wasPlaying) onResidencyChange()
  }

  function disarm({ presentation: { sessionKey, sourceHandoffToken } }: MediaEntry): void {
    if (sourceHandoffToken) timers.disarm(sessionKey, sourceHandoffToken)
  }

  function onSourcePlayable(entry: MediaEntry): void {
    entry.playable = true
    disarm(entry)
    // For a candidate the reports wait: a completed swap calls this method again, by then with the
    // entry as the current one.
    if (!isCurrent(entry)) return completeSourceHandoff(keyOf(entry))
    reportPresentationStatus(entry, 'ready')
    acceptHandoff(entry)
  }

  function onSourceFailed(entry: MediaEntry, reason: 'error' | 'timeout'): void {
    disarm(entry)
    reportPresentationStatus(entry, 'failed')
    const current = entries.get(keyOf(entry))
    // A failed candidate is remembered against the entry that it was to replace and then dropped,
    // so the old source stays usable. Its token is still rejected below.
    if (current && current !== entry) {
      failedSources.set(current, sourceKey(entry.presentation))
      abandonReplacement(keyOf(entry))
      onPlaybackChange()
    }
    rejectHandoff(entry, reason)
  }

  function onTimeout(sessionKey: string, token: string): void {
    const entry = candidates.get(sessionKey) ?? entries.get(sessionKey)
    // A timer that fires for a token already answered or since replaced changes nothing.
    if (entry && unansweredToken(entry) === token) onSourceFailed(entry, 'timeout')
  }

  // The outcome may be known before the presentation arrives: an entry that has failed or can play
  // answers a new token at once, and one still loading gets a timer.
  function takePresentation(entry: MediaEntry, presentation: MediaPresentation): void {
    if (entry.presentation.sourceHandoffToken !== presentation.sourceHandoffToken) disarm(entry)
    entry.presentation = presentation
    if (entry.state === 'failed') onSourceFailed(entry, 'error')
    else if (entry.playable) onSourcePlayable(entry)
    else timers.arm(presentation.sessionKey, unansweredToken(entry))
  }

  function beginSourceReplacement(current: MediaEntry, presentation: MediaPresentation): void {
    const { sessionKey, resourceId } = presentation
    let candidate = candidates.get(sessionKey)
    if (!candidate || !playsSource(candidate, presentation)) {
      abandonReplacement(sessionKey)
      if (failedSources.get(current) === sourceKey(presentation)) return
      candidate = createMediaEntry(presentation, `${resourceId}:replacement:${(replacementsMade += 1)}`)
      // With metadata alone a browser may stop loading before the element can play, and the swap
      // waits for just that.
      candidate.element.preload = 'auto'
      candidates.set(sessionKey, candidate)
    }
    takePresentation(candidate, presentation)
  }

  // The current entry is untouched: release removes a key from the entries only when it belongs to
  // the entry being released.
  function abandonReplacement(sessionKey: string): void {
    const candidate = candidates.get(sessionKey)
    if (!candidate) return
    candidates.delete(sessionKey)
    releaseMediaEntry(candidate)
    registry.discardSession(candidate)
  }

  function completeSourceHandoff(sessionKey: string): void {
    const [current, candidate] = [entries.get(sessionKey), candidates.get(sessionKey)]
    if (!current || !candidate?.playable) return
    const { element } = current
    // The candidate stays ready during fullscreen, and a later call can finish the swap.
    if (document.fullscreenElement === element || current.fullscreen || current.fullscreenRequestPending) return
    // Read first, because placing the candidate and releasing the old entry take away both the
    // host and the playing state.
    const [wasPlaying, host] = [isPlaying(element), element.parentElement]
    applySettings(candidate.element, element)
    moveElementTo(candidate.element, element.currentTime)

    registry.detachPresentation(leaseOf(current))
    const { status } = registry.promoteSessionIdentity({
      promotedSessionId: candidate.sessionId,
      replacedSessionId: current.sessionId,
      identity: candidate.presentation,
    })
    // If the registry refuses the promotion, the old entry gets its lease back and goes on as
    // before.
    if (status !== 'promoted' && status !== 'already-promoted') {
      if (host) registry.attachPresentation(leaseOf(current))
      return abandonReplacement(sessionKey)
    }
    candidates.delete(sessionKey)
    // Set before the old entry is released, which would otherwise still count as current and
    // delete the key.
    entries.set(sessionKey, candidate)
    if (host) place(candidate, host)
    releaseMediaEntry(current)
    syncEntryPlayback(candidate)
    if (wasPlaying) play(candidate)
    onSourcePlayable(candidate)
  }

  // The order matters: listeners go first, so that pausing and unloading cause no more syncs, and
  // the last position is saved before unloading resets it. The raised epoch voids a fullscreen
  // request still on its way.
  function releaseMediaEntry(entry: MediaEntry): void {
    const { element, sessionId } = entry
    disarm(entry)
    entry.fullscreenRequestEpoch += 1
    entry.fullscreenRequestPending = entry.fullscreen = false
    entry.eventCleanup.dispose()
    element.pause()
    registry.detachPresentation(leaseOf(entry))
    const atRest = { state: 'idle', userActivated: false, fullscreenIntent: false } as const
    registry.updatePlayback({ sessionId, ...playbackToKeep(entry), ...atRest })
    unloadElement(element)
    registry.requestElementRelease({ sessionId, posterReady: true })
    if (isCurrent(entry)) entries.delete(keyOf(entry))
  }

  function place(entry: MediaEntry, host: HTMLElement): void {
    if (entry.element.parentElement !== host) host.replaceChildren(entry.element)
    registry.attachPresentation(leaseOf(entry))
  }

  function play(entry: MediaEntry): void {
    entry.element.play().catch(() => isCurrent(entry) && syncEntryPlayback(entry))
    // The element tells only later that it plays; until then it could lose its host.
    syncEntryPlayback(entry)
  }

  // The known element is placed before sources are compared, so it stays visible while another one
  // loads. A return to the source already playing drops the candidate.
  function show(presentation: MediaPresentation, host: HTMLElement): void {
    if (!isHostable(presentation)) return
    const { sessionKey } = presentation
    const known = entries.get(sessionKey)
    const entry = known ?? createMediaEntry(presentation)
    entries.set(sessionKey, entry)
    place(entry, host)
    if (!playsSource(entry, presentation)) return beginSourceReplacement(entry, presentation)
    abandonReplacement(sessionKey)
    takePresentation(entry, presentation)
    if (!known) onPlaybackChange()
  }

  function keepOnly(presentations: ReadonlyMap<string, MediaPresentation>): void {
    for (const [key, candidate] of candidates) {
      const wanted = presentations.get(key)
      if (!wanted || !playsSource(candidate, wanted)) abandonReplacement(key)
    }
    // Copied into an array first, since each release deletes from the map; the owner is then told
    // once for the whole batch.
    const unwanted = [...entries.values()].filter((entry) => !presentations.has(keyOf(entry)))
    unwanted.forEach(releaseMediaEntry)
    if (unwanted.length > 0) onPlaybackChange()
  }

  return Object.freeze<MediaElementPool>({
    entries,
    show,
    hide(sessionKey, host) {
      const entry = entries.get(sessionKey)
      // An element that has since moved to another host must not be taken out of it. The entry
      // itself stays, so a later show can reuse it.
      if (entry?.element.parentElement !== host) return
      entry.element.remove()
      registry.detachPresentation(leaseOf(entry))
    },
    keepOnly,
    play,
    completeSourceHandoff,
    dispose() {
      timers.dispose()
      // An empty map matches no key, so candidates and entries are all released.
      keepOnly(new Map())
    },
  })
}
