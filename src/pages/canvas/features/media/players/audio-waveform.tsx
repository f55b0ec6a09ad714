/*
 * Draws an audio waveform twice, whole and played, from one SVG path, and publishes the played
 * share as the CSS property `--played`. Between state updates an animation frame loop reads the
 * position from the session store, so progress moves without React renders. When seeking is
 * allowed, the same element becomes a slider that turns pointer positions and keys into seconds
 * for `onSeek`. It is also attached to the engine's material layer as that node's waveform
 * overlay.
 */
import { type KeyboardEvent, type PointerEvent, useLayoutEffect, useMemo, useRef } from 'react'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { clamp } from '#shared/kit/values.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { resamplePeaks } from '#pages/canvas/engine/painters/audio/audio-overview.ts'
import { useWorkspace } from '../../use-workspace.ts'
import type { PlaybackState } from '../sessions/media-session-store.ts'
import { formatPlaybackTime, MEDIA_CONTROL } from './control-basics.ts'

const HEIGHT = 80
const KEY_STEP_SECONDS = 5

export interface AudioWaveformProps {
  readonly presentation: MediaPresentation
  readonly state: PlaybackState
  /** 0 until the audio is ready. */
  readonly duration: number
  readonly width: number
  /** Else a press on it selects or drags the node. */
  readonly seekable: boolean
  readonly onSeek: (seconds: number) => void
}

/**
 * Builds one vertical stroke for each bar, centred on the middle line. With 100 bars over a width
 * of 200, a first peak of 0.5 is 0.5 * 76 = 38 high and gives `M1.0 21.0v38.0`. A peak of 1 leaves
 * 2 units free above and below.
 */
function barsOf(peaks: readonly number[], width: number): string {
  const bars = resamplePeaks(peaks, width)
  const bar = (peak: number, index: number) => {
    const height = peak * (HEIGHT - 4)
    return `M${(((index + 0.5) * width) / bars.length).toFixed(1)} ${((HEIGHT - height) / 2).toFixed(1)}v${height.toFixed(1)}`
  }
  return bars.map(bar).join('')
}

export function AudioWaveform({ presentation, state, duration, width, seekable, onSeek }: AudioWaveformProps) {
  const { nodeId, sourceIdentity, sessionKey } = presentation
  const { currentTime, playing, waveformPeaks, waveformStatus } = state
  const workspace = useWorkspace()
  const layer = useStore(workspace.engine)?.materialNodeLayer
  const { readCurrentTime } = workspace.media.sessionStore
  const ref = useRef<HTMLDivElement>(null)
  // The position changes often while playing, but the path depends only on peaks and width, so it
  // is not rebuilt for that.
  const bars = useMemo(() => barsOf(waveformPeaks, width), [waveformPeaks, width])

  // The engine may not be there yet; the effect runs again when its layer appears, and also when
  // the node or its source changes.
  useLayoutEffect(
    () => layer?.attachAudioWaveformOverlay(nodeId, sourceIdentity, ref.current!),
    [layer, nodeId, sourceIdentity],
  )

  // The element reports its position four times a second; in between, each frame reads it.
  useLayoutEffect(() => {
    let frame = 0
    function show(): void {
      const position = playing ? readCurrentTime(sessionKey) : currentTime
      // At 30 of 120 seconds this is 25%. A duration of 0 gives 0% without dividing by it, and the
      // clamp covers a position past the end.
      ref.current?.style.setProperty('--played', `${duration ? clamp(position / duration, 0, 1) * 100 : 0}%`)
      // Paused audio is drawn once from the state. The loop runs on only while playing, and the
      // cleanup cancels its last requested frame.
      if (playing) frame = requestAnimationFrame(show)
    }
    show()
    return () => cancelAnimationFrame(frame)
  }, [currentTime, duration, playing, readCurrentTime, sessionKey])

  function seekToPointer({ clientX, currentTarget }: PointerEvent): void {
    const box = currentTarget.getBoundingClientRect()
    // Maps the pointer to a share of the box on screen, so zoom cancels out. With the box at 100,
    // 200 wide, and the pointer at 150, the share is 0.25, or 30 of 120 seconds.
    onSeek(clamp((clientX - box.left) / box.width, 0, 1) * duration)
  }

  // Spread onto the element only when seeking is allowed and the duration is known; otherwise it
  // has no role, tab stop or handlers.
  const slider = {
    ...MEDIA_CONTROL,
    role: 'slider',
    tabIndex: 0,
    'aria-label': '音频进度',
    'aria-valuemin': 0,
    'aria-valuemax': duration,
    'aria-valuenow': currentTime,
    'aria-valuetext': formatPlaybackTime(currentTime),
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return
      // Capture keeps move events coming when the pointer leaves the waveform. It also marks the
      // drag: moves without it are mere hovering and do not seek.
      event.currentTarget.setPointerCapture(event.pointerId)
      seekToPointer(event)
    },
    onPointerMove: (event: PointerEvent) =>
      event.currentTarget.hasPointerCapture(event.pointerId) && seekToPointer(event),
    onKeyDown(event: KeyboardEvent) {
      const [back, on] = [currentTime - KEY_STEP_SECONDS, currentTime + KEY_STEP_SECONDS]
      const target = { ArrowLeft: back, ArrowRight: on, Home: 0, End: duration }[event.key]
      // Compared with undefined because Home maps to 0, which is a valid target. Other keys are
      // left to their usual handling.
      if (target === undefined) return
      event.preventDefault()
      event.stopPropagation()
      // Steps stop at the ends: ArrowLeft at 3 seconds aims for -2 and seeks to 0.
      onSeek(clamp(target, 0, duration))
    },
  }

  return (
    <div
      ref={ref}
      className="canvas-v3-audio-waveform"
      data-status={waveformStatus}
      {...(seekable && duration > 0 && slider)}
    >
      {['whole', 'played'].map((part) => (
        <svg key={part} data-part={part} viewBox={`0 0 ${width} ${HEIGHT}`} preserveAspectRatio="none" aria-hidden>
          <path d={bars} />
        </svg>
      ))}
    </div>
  )
}
