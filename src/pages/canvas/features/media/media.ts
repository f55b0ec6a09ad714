/*
 * Assembles the media services of one canvas and ties them to the scene, the engine and video
 * generation. Scene content becomes presentations; these, with presented frames, selection, grants
 * and session residency, decide which presentations get a host. Player callbacks flow back as size
 * patches or as the settling of a pending video. The parts are built first, because the host
 * choice and the play mark both work on them. Subscriptions and disposable parts are registered
 * with `owned`, which ties their lifetime to the workspace.
 */
import { currentAsset } from '#shared/canvas/presentation/generation-presentations.ts'
import type { MediaPresentation, MediaPresentationCallbacks } from '#shared/canvas/presentation/media-presentations.ts'
import { patchVideoDimensions } from '#shared/canvas/scene/video-dimensions.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { MEDIA_RESIDENCY_IDLE_MS } from '../../engine/constants.ts'
import { createSceneSignatureStore, type SceneSignatureStore } from '../../engine/frame/scene-signature-store.ts'
import {
  createAudioWaveformPreviewStore,
  type AudioWaveformPreviewStore,
} from '../../engine/painters/audio/waveform-preview-store.ts'
import { playBadgeRadius } from '../../engine/painters/cards/glyphs.ts'
import type { PresentedFrames } from '../../engine/ports.ts'
import { PLAYBACK_TIMEOUT_MS, settlePendingVideo } from '../generation/controllers/playback-check.ts'
import type { VideoNodeController } from '../generation/controllers/video-controller.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import {
  collectInteractiveMediaSessions,
  findCollapsedGroupActiveVideo,
  selectMediaHosts,
} from './hosts/host-selection.ts'
import { createPresentationList, type PresentationList } from './hosts/presentation-list.ts'
import { createResidencyGrants, type ResidencyGrants } from './hosts/residency-grants.ts'
import { createPlayerCommands } from './players/player-commands.ts'
import { createAudioGlows, type AudioGlows } from './players/audio-glow.ts'
import { createMediaSessionStore, type MediaSessionStore } from './sessions/media-session-store.ts'

/** The playable media of one shown canvas. */
export interface WorkspaceMedia {
  readonly sessionStore: MediaSessionStore
  /** `get(nodeId)` gives a node's session key. */
  readonly presentations: PresentationList
  /** The presentations that have an element. */
  readonly hosts: ReadableStore<readonly MediaPresentation[]>
  readonly grants: ResidencyGrants
  readonly glows: AudioGlows
  readonly getSlice: PresentedFrames['getPresentedSlice']
  readonly audioWaveformPreviewStore: AudioWaveformPreviewStore
  /** Holds back the coming and going of elements until the camera rests. */
  readonly idleLease: SceneSignatureStore
  /** Plays the video whose card shows the play mark at this world point. */
  readonly pressPlayMark: (nodeId: string, point: Point) => void
}

type MediaParts = Omit<WorkspaceMedia, 'hosts' | 'pressPlayMark'>

function followHosts(core: WorkspaceCore, media: MediaParts): WorkspaceMedia['hosts'] {
  const { sceneStore, presentedFrames, owned } = core
  const { sessionStore, presentations, grants, getSlice, idleLease } = media
  const hosts = createStore<readonly MediaPresentation[]>([])
  // Carried from one choice to the next: the last set is an input when the next is collected, so
  // the outcome depends on history as well as on the current geometry.
  let interactiveSessionKeys: ReadonlySet<string> = new Set()
  let framesRevision = 0

  function choose(): void {
    const [scene, all] = [sceneStore.getSnapshot(), presentations.getSnapshot()]
    const geometry = {
      ...scene,
      presentations: all,
      getPresentedFrame: presentedFrames.getNodeFrame,
      // Only nodes with a presented slice have an interactive frame, and it is read from the
      // scene, not from the presented frames used just above.
      getInteractiveFrame: (nodeId: string) => (getSlice(nodeId) ? scene.nodesById.get(nodeId)?.frame : null),
    }
    const retained = sessionStore.getRetainedSessionKeys()
    // Sessions that are already retained and whose node is presented as a slice are passed on as
    // protected. Holding a session or having a slice is not enough alone.
    const inStacks = all.filter(({ sessionKey, nodeId }) => retained.has(sessionKey) && getSlice(nodeId))
    const stackVideoId = findCollapsedGroupActiveVideo(scene, all, getSlice)?.nodeId ?? ''
    interactiveSessionKeys = collectInteractiveMediaSessions({
      ...geometry,
      previousInteractiveSessionKeys: interactiveSessionKeys,
    })
    const chosen = selectMediaHosts({
      ...geometry,
      ...sessionStore.getResidencyState(),
      interactiveSessionKeys,
      protectedSessionKeys: new Set(inStacks.map(({ sessionKey }) => sessionKey)),
      selectedNodeIds: new Set([...scene.selection.nodeIds, ...grants.getSnapshot(), stackVideoId]),
    })
    const before = hosts.getSnapshot()
    // Compares order and identity, so an equal choice keeps the old array and hosts do not render
    // again. A rebuilt presentation is a new object and does count as a change.
    if (chosen.length !== before.length || chosen.some((each, index) => each !== before[index])) hosts.set(chosen)
  }

  function onPresentations(): void {
    // The lease is enabled only while there is something playable. The choice is made directly
    // afterwards, so a new presentation does not depend on the lease to be considered.
    idleLease.setEnabled(presentations.getSnapshot().length > 0)
    idleLease.refreshNow()
    choose()
  }

  function onPresentedFrames(): void {
    if (framesRevision === presentedFrames.getRevision()) return
    // Recorded before the idle check, so a revision that passes during a drag is not taken up here
    // later. The next choice then comes from a newer revision or from another source, such as the
    // idle lease.
    framesRevision = presentedFrames.getRevision()
    if (sceneStore.getSnapshot().interaction.kind === 'idle') choose()
  }

  owned.add(presentations.subscribe(onPresentations))
  owned.add(presentedFrames.subscribe(onPresentedFrames))
  for (const subscribe of [idleLease.subscribe, sessionStore.subscribeResidency, grants.subscribe])
    owned.add(subscribe(choose))
  // The subscriptions report only later changes, so this call makes the first choice for
  // presentations that already exist.
  onPresentations()
  return hosts
}

function createPlayMark({ presentedFrames, owned }: WorkspaceCore, media: MediaParts): WorkspaceMedia['pressPlayMark'] {
  const { sessionStore, presentations, grants } = media
  let dropPending = () => {}
  // The wrapper matters because `dropPending` is reassigned on each accepted press. Registering
  // the function itself would keep the initial one, which does nothing.
  owned.add(() => dropPending())

  return (nodeId, point) => {
    const video = presentations.get(nodeId)
    const isMarked = video?.kind === 'video' && !video.missing && video.productionPhase !== 'running'
    if (!isMarked) return
    const state = sessionStore.getPublicState(video.sessionKey)
    // Once it has been played, its picture covers the mark.
    if (state && (state.failed || state.playing || state.currentTime > 0 || !video.posterUrl)) return
    // The presentation's own frame may be stale after a move, so it serves only when no presented
    // frame is known.
    const frame = presentedFrames.getNodeFrame(nodeId) ?? video.frame
    const [x, y] = [frame.x + frame.width / 2, frame.y + frame.height / 2]
    // The mark is a circle around the centre of the frame. A frame at (100, 50) sized 320 by 180
    // has its centre at (260, 140); a press at (263, 144) is 5 units away and counts if the radius
    // is at least 5.
    if (Math.hypot(point.x - x, point.y - y) > playBadgeRadius(frame)) return
    // An earlier press may still be waiting for its player. It is dropped first, so that only the
    // latest press can take effect.
    dropPending()
    const commands = createPlayerCommands(sessionStore, video, grants.request)
    dropPending = commands.dropPending
    commands.send({ kind: 'play' })
  }
}

function refocusAfterFullscreen({ owned, focusCanvas }: WorkspaceCore, sessionStore: MediaSessionStore): void {
  let wasFullscreen = false
  owned.add(
    sessionStore.subscribeResidency(() => {
      const isFullscreen = sessionStore.getResidencyState().fullscreenSessionKeys.size > 0
      // Acts only on the step from some fullscreen session to none. Other residency changes, and a
      // switch between fullscreen sessions that never empties the set, leave the focus alone.
      if (wasFullscreen && !isFullscreen) focusCanvas()
      wasFullscreen = isFullscreen
    }),
  )
}

export function createMedia(
  core: WorkspaceCore,
  videos: VideoNodeController,
  onPresentationStatus: MediaPresentationCallbacks['onPresentationStatus'],
): WorkspaceMedia {
  const { session, sceneStore, owned } = core
  const audioWaveformPreviewStore = owned.own(createAudioWaveformPreviewStore())

  /** A result that came without its size takes its card's shape from the first player that opens it. */
  const onIntrinsicSize: MediaPresentationCallbacks['onIntrinsicSize'] = ({
    nodeId,
    sourceIdentity,
    width,
    height,
  }) => {
    // `presentations` is declared further down, so this callback can run only after the list has
    // been created.
    const [node, shown] = [sceneStore.getSnapshot().nodesById.get(nodeId), presentations.get(nodeId)]
    // The size may arrive after the node was deleted or given another source, and must not be
    // applied to the new one. A presentation with a handoff token is left alone as well.
    if (!node || shown?.sourceIdentity !== sourceIdentity || shown.sourceHandoffToken) return
    const patch = patchVideoDimensions(node, currentAsset(node.content, 'video')?.path ?? '', width, height)
    if (patch) session.patchNodeContent(nodeId, patch, { persistence: 'persistent-system' })
  }
  const { activeWorkflowScopeKey } = core.host.runtime
  const presentations = owned.own(
    createPresentationList(sceneStore, activeWorkflowScopeKey, {
      onIntrinsicSize,
      onPresentationStatus,
      onSourceReady: (handoff) => void settlePendingVideo(session, videos, handoff, 'plays'),
      // The reason `timeout` is passed on as such, and any other reason is settled as `decode`.
      onSourceError: (handoff) =>
        void settlePendingVideo(session, videos, handoff, handoff.reason === 'timeout' ? 'timeout' : 'decode'),
    }),
  )

  const parts = {
    audioWaveformPreviewStore,
    presentations,
    sessionStore: owned.own(
      createMediaSessionStore({ audioWaveformPreviewStore, handoffTimeoutMs: PLAYBACK_TIMEOUT_MS }),
    ),
    idleLease: owned.own(createSceneSignatureStore({ sceneStore, delayMs: MEDIA_RESIDENCY_IDLE_MS })),
    grants: createResidencyGrants(),
    glows: createAudioGlows(),
    // The engine snapshot is read on each call, because it may be empty now and filled later.
    // Until there is one, nodes count as having no slice.
    getSlice: (nodeId: string) => core.engine.getSnapshot()?.materialNodeLayer.getPresentedSlice(nodeId) ?? null,
  }
  refocusAfterFullscreen(core, parts.sessionStore)
  return Object.freeze({ ...parts, hosts: followHosts(core, parts), pressPlayMark: createPlayMark(core, parts) })
}
