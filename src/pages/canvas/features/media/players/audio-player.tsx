/*
 * Draws the audio card's controls: a play button, a seekable waveform and a button with the
 * remaining time that switches speed. It keeps no playback state itself; `state` comes in from
 * outside, and clicks and seeks go out as commands to the session store, which may need a
 * residency grant. The glow behind the controls is driven through the shared glow registry instead
 * of through renders.
 */
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { cardRadius } from '#pages/canvas/engine/painters/cards/card-painting.ts'
import { GLOW_LIGHT_COUNT, glowLightColor } from '#pages/canvas/engine/painters/run/glow-lights.ts'
import { useWorkspace } from '../../use-workspace.ts'
import type { PlaybackState } from '../sessions/media-session-store.ts'
import { createPlayerCommands, nextPlaybackRate } from './player-commands.ts'
import type { AudioGlow } from './audio-glow.ts'
import { AudioWaveform } from './audio-waveform.tsx'
import { formatPlaybackTime, MEDIA_CONTROL } from './control-basics.ts'
import { PlaybackGlyph } from './playback-glyph.tsx'

/** The two buttons with the gaps and margins around them. */
const BESIDE_WAVEFORM = 184
/**
 * Turns numeric colours into CSS hex. The padding keeps leading zeros: 0x00ff80 prints as `ff80`
 * and becomes `#00ff80`.
 */
const LIGHT_COLORS = Array.from(
  { length: GLOW_LIGHT_COUNT },
  (_, index) => `#${glowLightColor(index).toString(16).padStart(6, '0')}`,
)

export interface AudioPlayerProps {
  readonly presentation: MediaPresentation
  readonly state: PlaybackState
  readonly selected: boolean
}

function Glow({ playing, selected }: { readonly playing: boolean; readonly selected: boolean }) {
  const { glows } = useWorkspace().media
  const field = useRef<HTMLDivElement>(null)
  const glow = useRef<AudioGlow>(null)
  useEffect(() => {
    // The lights are the `i` elements rendered below and their order sets each light's index. The
    // parent, the player card itself, is the root whose size and visibility are observed.
    const element = field.current!
    const lights = [...element.querySelectorAll('i')]
    glow.current = glows.registerAudioGlow({ root: element.parentElement!, field: element, lights })
    // `dispose` works detached from its object, because it uses closure variables and not `this`.
    return glow.current.dispose
  }, [glows])
  // On mount this runs after the registering effect, since effects run in the order they are
  // declared, so the glow already exists and receives the first state.
  useEffect(() => glow.current?.update(playing, selected), [playing, selected])
  return (
    <div ref={field} className="canvas-v3-audio-glow" hidden>
      {LIGHT_COLORS.map((color, index) => (
        <i key={index} style={{ color }} />
      ))}
    </div>
  )
}

export function AudioPlayer({ presentation, state, selected }: AudioPlayerProps) {
  const { sessionStore, grants } = useWorkspace().media
  // The frame width sets the waveform's: a frame 400 wide leaves 400 - 184 = 216, and a very
  // narrow one still gets 1, so the width never reaches zero.
  const { sessionKey, nodeId, sourceIdentity, frame, missing } = presentation
  const { playing, currentTime, duration, playbackRate } = state
  // An unknown duration of NaN fails `duration > 0` too. Seeking and speed wait for this, but the
  // play button stays enabled before it, unless the source is missing or has failed.
  const ready = state.ready && duration > 0 && !state.failed
  // Depends on the two ids and not on the presentation object. A rebuilt presentation of the same
  // session therefore keeps these commands and whatever they have pending.
  const { send, dropPending } = useMemo(
    () => createPlayerCommands(sessionStore, { sessionKey, nodeId }, grants.request),
    [sessionStore, sessionKey, nodeId, grants],
  )
  // Returned as the cleanup, `dropPending` runs when the source changes or the player unmounts, so
  // a waiting command is not applied to another source.
  useLayoutEffect(() => dropPending, [dropPending, sourceIdentity])
  // The difference is rounded to whole seconds before formatting: 61.6 - 10.2 leaves 51.4, shown
  // as 51 seconds. The text is displayed only when `ready` holds.
  const remaining = formatPlaybackTime(Math.round(duration - currentTime))

  return (
    <div className="canvas-v3-audio-player" data-playing={playing} style={{ borderRadius: cardRadius(frame) }}>
      <Glow playing={playing} selected={selected} />
      <button
        type="button"
        className="canvas-v3-media-round-button"
        {...MEDIA_CONTROL}
        aria-label={playing ? '暂停音频' : '播放音频'}
        disabled={!ready && (missing || state.failed)}
        onClick={() => send({ kind: 'play' })}
      >
        <PlaybackGlyph playing={playing} />
      </button>
      <AudioWaveform
        presentation={presentation}
        state={state}
        duration={ready ? duration : 0}
        width={Math.max(1, frame.width - BESIDE_WAVEFORM)}
        seekable={selected || playing}
        onSeek={(seconds) => send({ kind: 'seek', seconds })}
      />
      <button
        type="button"
        className="canvas-v3-audio-time"
        {...MEDIA_CONTROL}
        aria-label={`播放速度 ${playbackRate} 倍，点击切换`}
        title={`已播放 ${formatPlaybackTime(currentTime)} / 总时长 ${formatPlaybackTime(Math.round(duration))}，点击切换倍速`}
        disabled={!ready}
        onClick={() => send({ kind: 'rate', rate: nextPlaybackRate(playbackRate) })}
      >
        {ready ? <span aria-label={`剩余 ${remaining}`}>{remaining}</span> : '—:—'}
        {playbackRate !== 1 && <small>{playbackRate}×</small>}
      </button>
    </div>
  )
}
