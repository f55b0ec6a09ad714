// One media element with the session it reports to, and what it tells the owner of its presentation.

import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { finiteOr } from '#shared/kit/values.ts'
import type { MediaSessionState } from './media-session-registry.ts'

export const HAVE_METADATA = 1
export const HAVE_CURRENT_DATA = 2

export interface MediaEntry {
  readonly element: HTMLMediaElement
  readonly sessionId: string
  /** Tells one element of a session key from the next. */
  readonly identityNumber: number
  readonly eventCleanup: DisposalStore
  presentation: MediaPresentation
  state: MediaSessionState
  /** The element has been able to play; it stays so during a seek. */
  playable: boolean
  fullscreen: boolean
  /** The outcome of a fullscreen request counts only while this is unchanged. */
  fullscreenRequestEpoch: number
  fullscreenRequestPending: boolean
  reportedIntrinsicSizeKey: string
  readyHandoffToken: string
  rejectedHandoffToken: string
  diagnosticSourceStatus: string
}

export function newMediaEntry(
  own: Pick<MediaEntry, 'element' | 'presentation' | 'sessionId' | 'identityNumber'>,
): MediaEntry {
  return {
    ...own,
    eventCleanup: createDisposalStore(),
    state: 'idle',
    playable: false,
    fullscreen: false,
    fullscreenRequestEpoch: 0,
    fullscreenRequestPending: false,
    reportedIntrinsicSizeKey: '',
    readyHandoffToken: '',
    rejectedHandoffToken: '',
    diagnosticSourceStatus: '',
  }
}

export function onElementEvent(entry: MediaEntry, type: string, listener: () => void): void {
  entry.element.addEventListener(type, listener)
  entry.eventCleanup.add(() => entry.element.removeEventListener(type, listener))
}

export const isHostable = ({ kind, missing, sourceUrl }: MediaPresentation): boolean =>
  kind !== 'image' && !missing && sourceUrl !== ''

export const playsSource = ({ presentation }: MediaEntry, { sourceIdentity, sourceUrl }: MediaPresentation): boolean =>
  presentation.sourceIdentity === sourceIdentity && presentation.sourceUrl === sourceUrl

export function createMediaElement({ kind, posterUrl, sourceUrl }: MediaPresentation): HTMLMediaElement {
  const element = document.createElement(kind === 'video' ? 'video' : 'audio')
  element.preload = 'metadata'
  if (element instanceof HTMLVideoElement) {
    element.setAttribute('data-canvas-v3-media-control', 'true')
    element.setAttribute('controlslist', 'nodownload noremoteplayback')
    element.playsInline = true
    if (posterUrl) element.poster = posterUrl
  }
  element.src = sourceUrl
  return element
}

/** Frees the decoder and the buffers at once, which dropping the element alone does not. */
export function unloadElement(element: HTMLMediaElement): void {
  element.removeAttribute('src')
  element.load()
  element.remove()
}

/** An element without metadata has no duration, and a stream has an endless one. */
const seconds = (value: number) => Math.max(0, finiteOr(value, 0))

export function readPlayback({ currentTime, duration, muted, playbackRate, volume }: HTMLMediaElement) {
  return { currentTime: seconds(currentTime), duration: seconds(duration), muted, playbackRate, volume }
}

export function applySettings(
  element: HTMLMediaElement,
  { muted, volume, playbackRate }: Pick<HTMLMediaElement, 'muted' | 'volume' | 'playbackRate'>,
): void {
  // Loading a source puts the rate back to the default one.
  Object.assign(element, { muted, volume, defaultPlaybackRate: playbackRate, playbackRate })
}

export function moveElementTo(element: HTMLMediaElement, time: number): void {
  try {
    element.currentTime = Math.min(seconds(time), seconds(element.duration) || Infinity)
  } catch {
    // A source that cannot seek plays on from where it is.
  }
}

export const isPlaying = (element: HTMLMediaElement): boolean => !element.paused && !element.ended

export function deriveState(element: HTMLMediaElement): MediaSessionState {
  if (element.error) return 'failed'
  if (isPlaying(element)) return 'playing'
  if (element.ended) return 'ended'
  if (element.readyState < HAVE_METADATA) return 'idle'
  return element.currentTime > 0 ? 'paused' : 'ready'
}

export function reportIntrinsicSize(entry: MediaEntry): void {
  if (!(entry.element instanceof HTMLVideoElement)) return
  const { nodeId, sourceIdentity, onIntrinsicSize } = entry.presentation
  const [width, height] = [Math.round(entry.element.videoWidth), Math.round(entry.element.videoHeight)]
  const key = `${sourceIdentity}:${width}x${height}`
  if (!(width > 0 && height > 0) || key === entry.reportedIntrinsicSizeKey) return
  entry.reportedIntrinsicSizeKey = key
  onIntrinsicSize?.({ height, nodeId, sourceIdentity, width })
}

function showsAddress(element: HTMLMediaElement, sourceUrl: string): boolean {
  const addresses = [element.currentSrc || (element.getAttribute('src') ?? ''), sourceUrl]
  const [shown, wanted] = addresses.map((address) => URL.parse(address, document.baseURI)?.href)
  return shown !== undefined && shown === wanted
}

/** A report that the owner refuses is offered again the next time. */
export function reportPresentationStatus(entry: MediaEntry, status: 'ready' | 'failed'): void {
  const { element, presentation } = entry
  const { nodeId, sourceIdentity, sourceUrl, onPresentationStatus } = presentation
  const key = `${sourceIdentity}:${status}`
  if (!onPresentationStatus || !element.isConnected || key === entry.diagnosticSourceStatus) return
  if (!showsAddress(element, sourceUrl) || (status === 'ready' && element.readyState < HAVE_CURRENT_DATA)) return
  if (onPresentationStatus({ nodeId, sourceIdentity, status })) entry.diagnosticSourceStatus = key
}

/** A hand-off token is answered once, one way or the other. */
export function unansweredToken({ presentation, readyHandoffToken, rejectedHandoffToken }: MediaEntry): string {
  const token = presentation.sourceHandoffToken ?? ''
  return token === readyHandoffToken || token === rejectedHandoffToken ? '' : token
}

export function acceptHandoff(entry: MediaEntry): void {
  const token = unansweredToken(entry)
  if (!token) return
  entry.readyHandoffToken = token
  const { nodeId, sourceIdentity, onSourceReady } = entry.presentation
  onSourceReady?.({ nodeId, sourceIdentity, token })
}

export function rejectHandoff(entry: MediaEntry, reason: 'error' | 'timeout'): void {
  const token = unansweredToken(entry)
  if (!token) return
  entry.rejectedHandoffToken = token
  const { nodeId, sourceIdentity, onSourceError } = entry.presentation
  onSourceError?.({ nodeId, reason, sourceIdentity, token })
}
