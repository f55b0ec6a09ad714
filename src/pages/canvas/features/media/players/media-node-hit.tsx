/*
 * Renders the focusable overlay of a media node and picks which playback controls appear inside
 * it. The outer element carries the label and the node id; a missing source gets a text label
 * instead of controls, and an image gets none. For sound and video, the inner component follows
 * the session store and turns its state into a failure message, a lone pause button, the audio
 * player or the video bar.
 */
import { memo } from 'react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { isExcludedOverlay } from '#pages/canvas/engine/interaction/pointer.ts'
import { useWheelToCanvas } from '#pages/canvas/core/overlay/world-hooks.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { shallowEqual, useNodeElement, useScene, useSelected } from '#pages/canvas/core/workspace-context.ts'
import { AudioPlayer } from './audio-player.tsx'
import { MEDIA_CONTROL } from './control-basics.ts'
import { PlaybackGlyph } from './playback-glyph.tsx'
import { VideoBar } from './video-bar.tsx'
import './players.css'

interface Presented {
  readonly presentation: MediaPresentation
}

function MediaControls({ presentation }: Presented) {
  const { sessionStore: store } = useWorkspace().media
  const { kind, nodeId, sessionKey, productionPhase, frame } = presentation
  const selected = useScene(({ selection }) => selection.nodeIds.has(nodeId))
  // The subscription follows the store's revision, while the selector reads the values shown here;
  // shallow comparison is for results that are fresh objects with equal fields.
  const state = useSelected(
    { subscribe: store.subscribe, getSnapshot: store.getRevision },
    () => (kind === 'audio' ? store.getAudioDisplayState(presentation) : store.getPublicState(sessionKey)),
    shallowEqual,
  )
  if (!state) return null
  if (state.failed) {
    return (
      <span className="canvas-v3-media-label" role="status">
        素材无法播放
      </span>
    )
  }
  // While production runs, playback can be stopped here but not started: a paused element leaves
  // no button at all. The failure check comes first, so a failed source shows its message even
  // during a run.
  if (productionPhase === 'running') {
    if (!state.playing) return null
    return (
      <button
        type="button"
        className="canvas-v3-media-round-button canvas-v3-media-run-pause"
        {...MEDIA_CONTROL}
        aria-label={`暂停${CONTENT_KIND_LABELS[kind]}`}
        onClick={() => store.togglePlayback(sessionKey)}
      >
        <PlaybackGlyph playing />
      </button>
    )
  }
  if (kind === 'audio') return <AudioPlayer presentation={presentation} state={state} selected={selected} />
  return <VideoBar state={state} cardWidth={frame.width} />
}

/** Stands for a media node to the keyboard and to assistive technology, and holds its controls. */
export const MediaNodeHit = memo(function MediaNodeHit({ presentation }: Presented) {
  const { nodeId, kind, title, missing } = presentation
  const ref = useNodeElement(nodeId, { occlusion: true })
  const wheelToCanvas = useWheelToCanvas()

  // Wheel events go on to the canvas when they start on an excluded overlay; others are left alone
  // here.
  return (
    <div
      ref={ref}
      className="canvas-v3-node-hit"
      role="button"
      tabIndex={0}
      aria-label={`${title}，${CONTENT_KIND_LABELS[kind]}素材`}
      data-canvas-v3-hit={nodeId}
      data-canvas-v3-node-id={nodeId}
      onWheel={(event) => isExcludedOverlay(event.target) && wheelToCanvas(event)}
    >
      {missing && <span className="canvas-v3-media-label">素材不可用</span>}
      {!missing && kind !== 'image' && <MediaControls presentation={presentation} />}
    </div>
  )
})
