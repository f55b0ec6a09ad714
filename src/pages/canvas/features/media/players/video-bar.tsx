/*
 * Shows the controls of a video: play, progress, sound and fullscreen. It keeps no playback state
 * of its own; values come in through the state prop and each control acts on the session store
 * under the session key. The size follows the canvas zoom through a CSS variable, written straight
 * to the element so that zooming needs no render.
 */
import { Maximize, Volume2, VolumeX } from 'lucide-react'
import { type CSSProperties, useLayoutEffect, useRef } from 'react'
import { clamp } from '#shared/kit/values.ts'
import { useWorkspace } from '../../use-workspace.ts'
import type { PlaybackState } from '../sessions/media-session-store.ts'
import { formatPlaybackTime, MEDIA_CONTROL } from './control-basics.ts'
import { PlaybackGlyph } from './playback-glyph.tsx'

/** The bar keeps its size on screen as long as the card is at least this wide there. */
const NARROWEST_BAR_PX = 220

export function VideoBar({ state, cardWidth }: { readonly state: PlaybackState; readonly cardWidth: number }) {
  const { media, nodeElements } = useWorkspace()
  const store = media.sessionStore
  const { sessionKey, playing, muted, currentTime, duration } = state
  const ref = useRef<HTMLDivElement>(null)
  // Keeps the division below away from zero: with no duration yet and a time of 0, the played
  // share is 0%.
  const end = Math.max(duration, 0.001)
  const [elapsed, total] = [formatPlaybackTime(currentTime), formatPlaybackTime(duration)]

  // Dividing by the zoom cancels it, until the card gets too narrow on screen. For a card 440
  // wide, zoom 2 gives min(0.5, 2) = 0.5; zoom 0.25 gives min(4, 2) = 2, so from there the bar
  // shrinks with the card.
  useLayoutEffect(
    () =>
      nodeElements.subscribeViewportLod((zoom) =>
        ref.current?.style.setProperty('--bar-scale', String(Math.min(1 / zoom, cardWidth / NARROWEST_BAR_PX))),
      ),
    [cardWidth, nodeElements],
  )

  return (
    <div ref={ref} className="canvas-v3-video-bar" {...MEDIA_CONTROL} data-playing={playing}>
      <button
        type="button"
        aria-label={playing ? '暂停视频' : '播放视频'}
        onClick={() => store.togglePlayback(sessionKey)}
      >
        <PlaybackGlyph playing={playing} />
      </button>
      <time aria-label={`已播放 ${elapsed}`}>{elapsed}</time>
      <input
        type="range"
        aria-label="视频进度"
        min={0}
        max={end}
        step={0.05}
        value={Math.min(currentTime, end)}
        style={{ '--played': `${clamp(currentTime / end, 0, 1) * 100}%` } as CSSProperties}
        onChange={({ target }) => store.seek(sessionKey, target.valueAsNumber)}
      />
      <time aria-label={`总时长 ${total}`}>{total}</time>
      <button type="button" aria-label={muted ? '打开声音' : '静音'} onClick={() => store.setMuted(sessionKey, !muted)}>
        {muted ? <VolumeX size={16} /> : <Volume2 size={16} />}
      </button>
      <button type="button" aria-label="全屏播放视频" onClick={() => void store.requestFullscreen(sessionKey)}>
        <Maximize size={15} />
      </button>
    </div>
  )
}
