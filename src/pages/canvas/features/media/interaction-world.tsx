/*
 * Renders the hit areas for media nodes, with any children after them, in an interactive world
 * layer. The presentations to hit are computed from the scene together with presented slices,
 * playable media and retained sessions, and recomputed when one of the subscribed sources reports
 * a change.
 */
import { type ReactNode, useLayoutEffect, useMemo } from 'react'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { primaryNodeId } from '#shared/canvas/scene/selection.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { WorldLayer } from '../../core/overlay/world-layer.tsx'
import { useWorkspace } from '../use-workspace.ts'
import { shallowEqual, useSelected } from '../../core/workspace-context.ts'
import { findCollapsedGroupActiveVideo, selectAudioInteractionPresentations } from './hosts/host-selection.ts'
import type { WorkspaceMedia } from './media.ts'
import { MediaNodeHit } from './players/media-node-hit.tsx'

/** The audio nodes near the view, then the image or video in focus. */
function selectHitPresentations(scene: SceneSnapshot, media: WorkspaceMedia): readonly MediaPresentation[] {
  const { presentations, sessionStore, getSlice } = media
  const [all, retained] = [presentations.getSnapshot(), sessionStore.getRetainedSessionKeys()]
  const audio = selectAudioInteractionPresentations(scene, all, retained, getSlice)
  // `get` also answers for a picture, which is absent from `all`. Focused audio is passed over
  // here, as audio has its own selection above.
  const focused = presentations.get(primaryNodeId(scene.selection))
  if (focused && focused.kind !== 'audio') return [...audio, focused]
  const stackVideo = findCollapsedGroupActiveVideo(scene, all, getSlice)
  // The active video of a collapsed group gets a hit area only while its session is retained, and
  // only when no image or video has the focus.
  return stackVideo && retained.has(stackVideo.sessionKey) ? [...audio, stackVideo] : audio
}

export function InteractionWorld({
  onCommit,
  children,
}: {
  readonly onCommit?: () => void
  readonly children?: ReactNode
}) {
  const { media, sceneStore, presentedFrames } = useWorkspace()
  // Memoized so that the subscription stays the same between renders. The snapshot is the scene,
  // while the wake-ups come from the other inputs of the selection, which a scene snapshot alone
  // would not reveal.
  const changes = useMemo(() => {
    const sources = [presentedFrames.subscribe, media.presentations.subscribe, media.sessionStore.subscribeResidency]
    return {
      getSnapshot: sceneStore.getSnapshot,
      subscribe: (listener: () => void) => releaseAll(...sources.map((subscribe) => subscribe(listener))),
    }
  }, [media, presentedFrames, sceneStore])
  // The selector may build a new array on each run. Comparing the items instead of the array
  // avoids a render when the hits are the same.
  const hits = useSelected(changes, (scene) => selectHitPresentations(scene, media), shallowEqual)
  // Without a dependency list this runs after each commit of the component, not just after the
  // first.
  useLayoutEffect(() => onCommit?.())
  return (
    <WorldLayer className="canvas-v3-interaction-world">
      {hits.map((presentation) => (
        <MediaNodeHit key={presentation.nodeId} presentation={presentation} />
      ))}
      {children}
    </WorldLayer>
  )
}
