/*
 * Takes two snapshots of the media nodes on the canvas. One says how near each node is to the view
 * and whether it is in use; the other says which pictures and page elements exist for it and how
 * far they have come. Both start from the same list of nodes, but the second leaves out those that
 * have nothing to show. They only read, so they can be taken again in each frame.
 */
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { isMediaKind, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { MediaKind } from '#shared/media/media-kinds.ts'
import type {
  MediaActivity,
  MediaElementCounts,
  MediaElementSnapshot,
  MediaViewportLevel,
} from '#shared/measuring/standard-report.ts'
import { frameOfBounds, worldBoundsOf } from '#pages/canvas/engine/frame/boxes.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'

export interface MediaNode {
  readonly node: RuntimeNode
  readonly kind: MediaKind
}

export function listMediaNodes({ session }: MeasuredCanvas): readonly MediaNode[] {
  return [...session.sceneStore.getSnapshot().nodesById.values()].flatMap((node) => {
    const kind = resolveNodeKind(node)
    return isMediaKind(kind) ? [{ node, kind }] : []
  })
}

/** What is near the view is drawn too. */
function createLevelOf({ session, workspace }: MeasuredCanvas): (node: RuntimeNode) => MediaViewportLevel {
  // View and drawn nodes are read once and kept for all nodes, so the returned function is good
  // for one snapshot only.
  const view = frameOfBounds(worldBoundsOf(session.sceneStore.getSnapshot().viewport))
  const drawn = new Set(workspace.engine.getSnapshot()?.getVisibleNodeIds())
  // Not being drawn decides first. Of the drawn nodes, those that meet the view are visible and
  // the others are near.
  return ({ id, frame }) => (!drawn.has(id) ? 'offscreen' : framesIntersect(frame, view) ? 'visible' : 'near')
}

export function readActivity(canvas: MeasuredCanvas): MediaActivity {
  const { presentations, sessionStore } = canvas.workspace.media
  const { playingSessionKeys, fullscreenSessionKeys } = sessionStore.getResidencyState()
  const levelOf = createLevelOf(canvas)
  const nodes = listMediaNodes(canvas).map(({ node }) => {
    const key = presentations.get(node.id)?.sessionKey ?? ''
    const viewportLevel = levelOf(node)
    const isInUse = playingSessionKeys.has(key) || fullscreenSessionKeys.has(key)
    // Being in use hides the place: a clip that plays outside the view is active, while its
    // viewportLevel still says offscreen. The counts go by level, so each node is counted once and
    // they add up to the number of nodes.
    return { nodeId: node.id, level: isInUse ? ('active' as const) : viewportLevel, viewportLevel }
  })
  const count = (wanted: 'active' | MediaViewportLevel) => nodes.filter(({ level }) => level === wanted).length
  return {
    counts: { active: count('active'), visible: count('visible'), near: count('near'), offscreen: count('offscreen') },
    nodes,
  }
}

/**
 * Each flag becomes 0 or 1: a picture together with a clip gives image 1, video 1 and total 2.
 */
const countsOf = (audio: boolean, image: boolean, video: boolean): MediaElementCounts => ({
  audio: Number(audio),
  image: Number(image),
  video: Number(video),
  total: Number(audio) + Number(image) + Number(video),
})

const FIGURES = ['elements', 'playing', 'ready', 'recognizable'] as const
type NodeFigures = MediaElementSnapshot['nodes'][number]

/** Pictures and posters are drawn, and count while they are; sounds and clips have elements of the page. */
export function readElements(canvas: MeasuredCanvas): MediaElementSnapshot {
  const { engine, media } = canvas.workspace
  const runtime = engine.getSnapshot()
  const drawn = new Set(runtime?.getVisibleNodeIds())

  const nodes = listMediaNodes(canvas).flatMap(({ node: { id }, kind }): readonly NodeFigures[] => {
    const presentation = media.presentations.get(id)
    const key = presentation?.sessionKey ?? ''
    const element = media.sessionStore.getMediaElement(key)
    const state = media.sessionStore.getPublicState(key)
    // The layer may hold a picture for a node that is not drawn; such a picture does not count.
    const hasPicture = drawn.has(id) && runtime?.materialNodeLayer.hasPicture(id) === true
    const [isSound, isClip] = [element !== null && kind === 'audio', element !== null && kind === 'video']
    // A node with neither element nor picture is left out, so this list can be shorter than that
    // of readActivity.
    if (!element && !hasPicture) return []
    const [isReady, isPlaying] = [state?.ready === true, state?.playing === true]
    // A clip with its poster has an image and a video among its elements, but is recognizable only
    // as a video. Pictures never count as playing, and they are ready as soon as they are drawn.
    return [
      {
        nodeId: id,
        elements: countsOf(isSound, hasPicture, isClip),
        playing: countsOf(isSound && isPlaying, false, isClip && isPlaying),
        ready: countsOf(isSound && isReady, hasPicture, isClip && isReady),
        // A sound by its length and its waveform, a clip by its poster until it has a picture of its own.
        recognizable: countsOf(
          isSound && media.sessionStore.getAudioDisplayState(presentation!)?.ready === true,
          hasPicture && kind === 'image',
          kind === 'video' && (hasPicture || isReady),
        ),
      },
    ]
  })

  // Adds one figure over all listed nodes. With no nodes each sum is 0.
  const sum = (figure: (typeof FIGURES)[number]): MediaElementCounts => {
    const total = (name: keyof MediaElementCounts) => nodes.reduce((all, node) => all + node[figure][name], 0)
    return { audio: total('audio'), image: total('image'), video: total('video'), total: total('total') }
  }
  return {
    elements: sum('elements'),
    playing: sum('playing'),
    ready: sum('ready'),
    recognizable: sum('recognizable'),
    nodes,
  }
}
