// Which of a canvas's audio and video nodes get a live media element, and which get controls.

import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { screenToWorldDistance } from '#pages/canvas/engine/constants.ts'
import { frameOfBounds, inflate, worldBoundsOf } from '#pages/canvas/engine/frame/boxes.ts'
import type { PresentedFrames } from '#pages/canvas/engine/ports.ts'
import { isHostable } from '../sessions/media-entry.ts'
import type { ResidencyState } from '../sessions/media-session-store.ts'

/**
 * The active and handoff limits add up to 10, so at least 2 of the 12 slots remain for selected,
 * protected and nearby media.
 */
export const HOST_SLOTS = Object.freeze({ total: 12, active: 8, handoff: 2 })
/**
 * Both margins are screen pixels and are converted to world distance for the current zoom.
 */
const NEAR_MARGIN_PX = 160
const AUDIO_CONTROLS_MARGIN_PX = 128
/** A video's longer side on screen. It leaves at a smaller size than it enters, so that it does not flicker. */
const INTERACTIVE_VIDEO_PX = { enter: 200, leave: 160 }

type Presentations = readonly MediaPresentation[]
type Keys = ReadonlySet<string>
type FrameLookup = (nodeId: string) => Frame | null | undefined

/**
 * getPresentedFrame tells where a node is drawn, while getInteractiveFrame supplies only the size
 * that a video is judged by.
 */
export interface MediaGeometry extends Pick<SceneSnapshot, 'nodesById' | 'viewport'> {
  readonly presentations: Presentations
  readonly getPresentedFrame?: FrameLookup
  readonly getInteractiveFrame?: FrameLookup
}

export interface HostRequest extends MediaGeometry, ResidencyState {
  readonly selectedNodeIds: Keys
  readonly protectedSessionKeys?: Keys
  readonly interactiveSessionKeys?: Keys
}

const worldWindow = (viewport: SceneViewport, marginPx: number) =>
  frameOfBounds(inflate(worldBoundsOf(viewport), screenToWorldDistance(marginPx, viewport.zoom)))

/**
 * Prefers the frame as drawn, then the one in the scene, and last the copy in the presentation,
 * which can lag behind a move.
 */
const frameOf = ({ getPresentedFrame, nodesById }: MediaGeometry, { nodeId, frame }: MediaPresentation) =>
  getPresentedFrame?.(nodeId) ?? nodesById.get(nodeId)?.frame ?? frame

/**
 * Applies when a single collapsed group is the whole selection. The active member is looked up
 * first and its kind checked afterwards, so a group whose active member is a sound gives null even
 * if it also holds videos.
 */
export function findCollapsedGroupActiveVideo(
  { selection, groupsById }: SceneSnapshot,
  presentations: Presentations,
  getSlice: PresentedFrames['getPresentedSlice'],
): MediaPresentation | null {
  const [groupId = ''] = selection.groupIds
  if (selectionSize(selection) !== 1 || !groupsById.get(groupId)?.collapsed) return null
  const active = presentations.find(({ nodeId }) => {
    const slice = getSlice(nodeId)
    return slice?.groupId === groupId && slice.targetCollapsed && slice.role === 'active'
  })
  return active?.kind === 'video' ? active : null
}

/**
 * Finds the media near enough to interact with. Sounds qualify at any size; a video must also be
 * large enough on screen. Callers pass the previous result back in, or else every video is held to
 * the stricter entry size.
 */
export function collectInteractiveMediaSessions(
  geometry: MediaGeometry & { readonly previousInteractiveSessionKeys?: Keys },
): Keys {
  const { presentations, viewport, getInteractiveFrame, previousInteractiveSessionKeys } = geometry
  const near = worldWindow(viewport, NEAR_MARGIN_PX)

  function isInteractive(presentation: MediaPresentation): boolean {
    const frame = frameOf(geometry, presentation)
    if (!isHostable(presentation) || !framesIntersect(frame, near)) return false
    if (presentation.kind === 'audio') return true
    const { width, height } = getInteractiveFrame?.(presentation.nodeId) ?? frame
    const threshold = previousInteractiveSessionKeys?.has(presentation.sessionKey) ? 'leave' : 'enter'
    // World size times zoom gives screen pixels. A video 480 wide at zoom 0.4 measures 192: it
    // stays interactive if it was, but does not become so.
    return Math.max(width, height) * viewport.zoom >= INTERACTIVE_VIDEO_PX[threshold]
  }
  return new Set(presentations.filter(isInteractive).map(({ sessionKey }) => sessionKey))
}

/** What the user watches or works with ranks above what merely lies near the camera. */
const RANKS = ['selected-handoff', 'handoff', 'selected', 'protected', 'in-view', 'near'] as const

/**
 * Ranks the hostable media, orders equal ranks by distance from the centre of the view, and fills
 * the slots in three steps: active, handed over, then the rest. Media without a rank get no host,
 * even when slots are free.
 */
export function selectMediaHosts(request: HostRequest): Presentations {
  const { viewport, selectedNodeIds, playingSessionKeys, fullscreenSessionKeys, protectedSessionKeys } = request
  const hostable = request.presentations.filter(isHostable)
  const interactive = request.interactiveSessionKeys ?? collectInteractiveMediaSessions(request)
  const [view, near] = [worldWindow(viewport, 0), worldWindow(viewport, NEAR_MARGIN_PX)]

  // The first rule that matches wins. Those above the interactive check ignore position and size,
  // so a video that plays off screen keeps its host.
  function rankOf(presentation: MediaPresentation, frame: Frame): 'active' | (typeof RANKS)[number] | null {
    const { sessionKey, nodeId, sourceHandoffToken } = presentation
    if (playingSessionKeys.has(sessionKey) || fullscreenSessionKeys.has(sessionKey)) return 'active'
    if (sourceHandoffToken) return selectedNodeIds.has(nodeId) ? 'selected-handoff' : 'handoff'
    if (selectedNodeIds.has(nodeId)) return 'selected'
    if (protectedSessionKeys?.has(sessionKey)) return 'protected'
    if (!interactive.has(sessionKey)) return null
    return framesIntersect(frame, view) ? 'in-view' : framesIntersect(frame, near) ? 'near' : null
  }

  const offset = ({ x, y, width, height }: Frame) =>
    Math.hypot(x + width / 2 - (view.x + view.width / 2), y + height / 2 - (view.y + view.height / 2))
  // Sorted by distance once, before the ranks are picked out; the filters below keep that order
  // within each rank.
  const candidates = hostable
    .flatMap((presentation) => {
      const frame = frameOf(request, presentation)
      const rank = rankOf(presentation, frame)
      return rank ? [{ presentation, rank, distance: offset(frame) }] : []
    })
    .sort((a, b) => a.distance - b.distance)
  const ranked = (...ranks: readonly string[]) =>
    ranks.flatMap((wanted) => candidates.filter(({ rank }) => rank === wanted).map(({ presentation }) => presentation))

  // Fullscreen counts 2 and selection 1, so fullscreen alone outranks selection alone. Ties stay
  // in order of distance, since the sort is stable.
  const urgency = ({ sessionKey, nodeId }: MediaPresentation) =>
    2 * Number(fullscreenSessionKeys.has(sessionKey)) + Number(selectedNodeIds.has(nodeId))
  // Active media beyond the limit are left out altogether and do not compete again under a lower
  // rank.
  const active = ranked('active')
    .sort((a, b) => urgency(b) - urgency(a))
    .slice(0, HOST_SLOTS.active)
  // Active media that carry a handoff token use up handoff slots. Three of them would give 2 - 3 =
  // -1, and a slice ending at -1 would drop just the last handoff instead of all, hence the floor
  // at 0.
  const handoffSlots = Math.max(0, HOST_SLOTS.handoff - active.filter((each) => each.sourceHandoffToken).length)
  // Relies on the two handoff ranks standing first in RANKS; the slice from 2 on takes the others.
  const handoffs = ranked(...RANKS.slice(0, 2)).slice(0, handoffSlots)
  const chosen = new Set([...active, ...handoffs, ...ranked(...RANKS.slice(2))].slice(0, HOST_SLOTS.total))
  // Returned in the order of the presentations, not of rank, so a change of rank alone does not
  // reorder the hosts.
  return Object.freeze(hostable.filter((presentation) => chosen.has(presentation)))
}

/**
 * Retained sounds keep their controls wherever they are. The others are placed by the visible part
 * of their slice if they have one, then by their scene frame, and must reach into the view or its
 * margin.
 */
export function selectAudioInteractionPresentations(
  { nodesById, viewport }: SceneSnapshot,
  presentations: Presentations,
  retainedSessionKeys: Keys,
  getSlice: PresentedFrames['getPresentedSlice'],
): Presentations {
  const near = worldWindow(viewport, AUDIO_CONTROLS_MARGIN_PX)
  return presentations.filter(
    ({ kind, nodeId, sessionKey, frame }) =>
      kind === 'audio' &&
      (retainedSessionKeys.has(sessionKey) ||
        framesIntersect(getSlice(nodeId)?.visibleFrame ?? nodesById.get(nodeId)?.frame ?? frame, near)),
  )
}
