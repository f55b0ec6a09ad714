/*
 * Paints the coloured plates of groups onto a 2D canvas of their own. For each render the
 * candidate groups are looked up in the snapshot, put in stacking order, projected to the screen
 * and dropped if they lie outside the view; the rest are filled as rounded rectangles. The layer
 * remembers whether the canvas is blank, so that an empty scene leaves it untouched. The returned
 * frame lists the plates drawn, together with the viewport size and the backing store.
 */
import { groupSurfaceColor } from '#shared/canvas/group-palette.ts'
import { framesIntersect, isUsableFrame } from '#shared/canvas/layout/frames.ts'
import type { RuntimeGroup, SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { compareTexts } from '#shared/kit/values.ts'
import { GROUP_RADIUS } from '../constants.ts'
import { clearSurface, fitSurface, type BackingStore } from './canvas-surface.ts'

/**
 * Below 1, so that a plate lets a little of what lies beneath it show through.
 */
const PLATE_ALPHA = 0.86

/** The plate of one group, in CSS pixels of the viewport. */
export interface GroupUnderlay extends Frame {
  readonly groupId: string
  readonly radius: number
  readonly color: string
}

export interface GroupUnderlayFrame extends BackingStore {
  readonly groups: readonly GroupUnderlay[]
  readonly viewportWidth: number
  readonly viewportHeight: number
}

export interface GroupUnderlayNeeds {
  readonly canvas: HTMLCanvasElement
  readonly getFrameOverride?: (groupId: string) => Frame | null
  /** The groups near the view; all groups of the scene when absent. */
  readonly getCandidateIds?: () => Iterable<string>
}

export interface GroupUnderlayLayer {
  readonly render: (snapshot: SceneSnapshot) => GroupUnderlayFrame
  readonly dispose: () => void
}

/**
 * Returns a list of one plate or none, so that `flatMap` in `platesOf` drops the groups that need
 * no drawing.
 */
function projectPlate(group: RuntimeGroup, frame: Frame, viewport: SceneViewport): GroupUnderlay[] {
  if (!isUsableFrame(frame)) return []
  const box = frameToScreen(frame, viewport)
  if (!framesIntersect(box, { x: 0, y: 0, width: viewport.width, height: viewport.height }) || viewport.width <= 0)
    return []
  // Half of the shorter side is the upper limit, so the corners never overlap: a box of 40 by 10
  // gets a radius of 5 at most, whatever the zoom.
  const radius = Math.min(GROUP_RADIUS * viewport.zoom, box.width / 2, box.height / 2)
  return [{ groupId: group.id, ...box, radius, color: groupSurfaceColor(group.surfaceColorId).underlay }]
}

export function createGroupUnderlayLayer({
  canvas,
  getFrameOverride,
  getCandidateIds,
}: GroupUnderlayNeeds): GroupUnderlayLayer {
  const context = canvas.getContext('2d', { alpha: true })
  if (!context) throw codedError('CANVAS_V3_GROUP_UNDERLAY_CONTEXT_UNAVAILABLE')
  let blank = true
  let disposed = false

  function platesOf({ groupsById, viewport }: SceneSnapshot): GroupUnderlay[] {
    // A candidate id that the snapshot no longer holds becomes an empty list and disappears. The
    // sort puts low z-indexes first, so higher ones are painted over them, and the id breaks ties
    // to keep the order the same from frame to frame.
    return [...(getCandidateIds?.() ?? groupsById.keys())]
      .flatMap((id) => groupsById.get(id) ?? [])
      .sort((a, b) => a.zIndex - b.zIndex || compareTexts(a.id, b.id))
      .flatMap((group) => projectPlate(group, getFrameOverride?.(group.id) ?? group.frame, viewport))
  }

  return Object.freeze<GroupUnderlayLayer>({
    render(snapshot) {
      if (disposed) throw codedError('CANVAS_V3_GROUP_UNDERLAY_LAYER_DISPOSED')
      const { viewport } = snapshot
      // Worked out before the canvas is touched, so an error in a callback leaves the previous
      // picture standing.
      const groups = platesOf(snapshot)
      const backing = fitSurface(canvas, viewport)
      // Touching an empty surface, if only its transform, would still make the browser composite it anew.
      if (!blank) clearSurface(context, canvas)
      // Records what this render leaves behind; the next render and `dispose` go by it to decide
      // whether to clear.
      blank = groups.length === 0
      // Plates are in CSS pixels. At a scale factor of 2, a plate at x 10 starts at device pixel
      // 20. Setting the transform, rather than multiplying it, keeps the scale from building up
      // over frames.
      if (!blank) context.setTransform(backing.deviceScaleFactor, 0, 0, backing.deviceScaleFactor, 0, 0)
      for (const { x, y, width, height, radius, color } of groups) {
        context.beginPath()
        context.roundRect(x, y, width, height, radius)
        context.fillStyle = color
        context.globalAlpha = PLATE_ALPHA
        context.fill()
      }
      return Object.freeze({ groups, viewportWidth: viewport.width, viewportHeight: viewport.height, ...backing })
    },
    dispose() {
      disposed = true
      if (!blank) clearSurface(context, canvas)
    },
  })
}
