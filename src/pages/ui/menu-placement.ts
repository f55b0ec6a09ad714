// Where popup menus may lie, in client pixels. Where a menu is larger than its room, its left and top edges stay inside.

import type { Point, Size } from '#shared/canvas/types.ts'
import { atLeast, finiteOr } from '#shared/kit/values.ts'
import { collectShellOverlayElements, shellOf } from './shell-panels.ts'

export interface Rect extends Size {
  readonly left: number
  readonly top: number
}

export type MenuSide = 'above' | 'below'

export interface MenuBounds {
  readonly width: number
  readonly maxHeight: number
  readonly singleColumn: boolean
}

export interface MenuPlacement {
  readonly left: number
  readonly top: number
  /**
   * The side really used, which may differ from the preferred one.
   */
  readonly side: MenuSide
}

const MARGIN = 8
const GAP = 8
const POINTER_MENU = { offset: 4, minWidth: 184, maxWidth: 300, baseHeight: 32 }

/**
 * The outer `max` gives the starting edge the last word. With from 0, room 100 and margin 8, a
 * size of 40 starting at 70 moves back to 52; a size of 120 would get -28 and is put at 8.
 */
const keepInside = (start: number, size: number, from: number, room: number, margin: number) =>
  Math.max(from + margin, Math.min(start, from + room - margin - size))

/**
 * Sizes get a floor of 0, so the later checks for missing room need not deal with negative ones.
 */
const cleanRect = ({ left, top, width, height }: Rect): Rect => ({
  left: finiteOr(left, 0),
  top: finiteOr(top, 0),
  width: atLeast(0, width),
  height: atLeast(0, height),
})

/** The workspace less the shell's panels, each on the side that it lies nearer to. */
export function measureMenuBoundary(workspace: Element): Rect {
  const box = workspace.getBoundingClientRect()
  const style = getComputedStyle(workspace)
  // Parsing drops the unit, so '12px' counts as 12; an unset property parses to NaN, for which 0
  // is used.
  const safeInset = (side: string) =>
    finiteOr(Number.parseFloat(style.getPropertyValue(`--canvas-v3-node-toolbar-safe-${side}`)), 0)
  let [left, right] = [safeInset('left'), safeInset('right')]
  const panels = shellOf(workspace).matches('.app-shell:not(.welcome-view)')
    ? collectShellOverlayElements(workspace)
    : []
  for (const panel of panels.map((element) => element.getBoundingClientRect())) {
    // A panel that is not laid out measures 0 by 0 and must not reserve any space.
    if (!panel.width || !panel.height) continue
    // In a workspace from 0 to 1000, a panel from 0 to 200 gives 208 from the left and 1008 from
    // the right, so it narrows the left side to 208. Taking the maximum keeps overlapping panels
    // from adding up.
    const [fromLeft, fromRight] = [panel.right - box.left + GAP, box.right - panel.left + GAP]
    if (fromLeft < fromRight) left = Math.max(left, fromLeft)
    else right = Math.max(right, fromRight)
  }
  // Insets wider than the workspace give a negative width, which becomes 0 and makes
  // `fitMenuBounds` answer null.
  return cleanRect({ left: box.left + left, top: box.top, width: box.width - left - right, height: box.height })
}

export interface MenuBoundsRequest {
  readonly boundary: Rect
  readonly margin?: number
  readonly preferredWidth?: number
  readonly preferredMaxHeight?: number
  readonly singleColumnBelow?: number
}

/** Null when there is no room at all: the caller closes its menu. */
export function fitMenuBounds(request: MenuBoundsRequest): MenuBounds | null {
  const boundary = cleanRect(request.boundary)
  const margins = 2 * atLeast(0, request.margin, MARGIN)
  if (boundary.width <= margins || boundary.height <= margins) return null
  // The room wins over the wish: in a boundary 200 wide with margin 8, a preferred 320 becomes
  // 184, which is below 240 and so a single column.
  const width = Math.min(atLeast(1, request.preferredWidth), boundary.width - margins)
  const maxHeight = Math.min(atLeast(1, request.preferredMaxHeight), boundary.height - margins)
  return { width, maxHeight, singleColumn: width < atLeast(1, request.singleColumnBelow, 240) }
}

export interface MenuPlacementRequest {
  readonly boundary: Rect
  readonly trigger: Rect
  readonly menuSize: Size
  readonly preferredSide: MenuSide
  readonly margin?: number
  readonly gap?: number
}

export function placeMenuBesideTrigger(request: MenuPlacementRequest): MenuPlacement | null {
  const [boundary, trigger] = [cleanRect(request.boundary), cleanRect(request.trigger)]
  // A boundary or trigger without area, such as an element that is not displayed, offers nothing
  // to place against.
  if ([boundary.width, boundary.height, trigger.width, trigger.height].includes(0)) return null
  const [width, height] = [atLeast(1, request.menuSize.width), atLeast(1, request.menuSize.height)]
  const [margin, gap] = [atLeast(0, request.margin, MARGIN), atLeast(0, request.gap, GAP)]
  const triggerBottom = trigger.top + trigger.height
  const room = {
    above: trigger.top - boundary.top - margin - gap,
    below: boundary.top + boundary.height - margin - triggerBottom - gap,
  }
  const { preferredSide } = request
  const otherSide = preferredSide === 'above' ? 'below' : 'above'
  // The menu flips only if it does not fit on the preferred side and the other has more room.
  // Boundary 0 to 600, trigger 500 to 540, menu height 200, 'below' preferred: 44 below against
  // 484 above, so it goes above with its top at 292. If neither side fits, the final clamp may
  // push it over the trigger.
  const side = room[preferredSide] < height && room[otherSide] > room[preferredSide] ? otherSide : preferredSide
  const top = side === 'above' ? trigger.top - gap - height : triggerBottom + gap
  return {
    left: keepInside(trigger.left + (trigger.width - width) / 2, width, boundary.left, boundary.width, margin),
    top: keepInside(top, height, boundary.top, boundary.height, margin),
    side,
  }
}

/** To the right of and below the pointer where that fits, else on its other side. */
export function placePointerMenu(boundary: Rect, anchor: Point, measured?: Size, estimatedHeight = 0) {
  const { offset, minWidth, maxWidth, baseHeight } = POINTER_MENU
  const maxHeight = Math.max(0, boundary.height - 2 * MARGIN)
  // A measured 250 stays, 400 is cut to 300, and without a measurement it is 184; a narrow
  // boundary overrides even that minimum.
  const width = Math.min(Math.max(0, boundary.width - 2 * MARGIN), maxWidth, Math.max(minWidth, measured?.width ?? 0))
  // `||` lets a measured height of 0 fall back to the estimate too, which is at least 42.
  const height = Math.min(measured?.height || Math.max(baseHeight + 10, estimatedHeight), maxHeight)
  const along = (at: number, size: number, from: number, room: number) => {
    // In a room from 0 to 800, a size of 200 at 100 starts at 104; at 700 it would end at 904,
    // past 792, so it starts at 496. If the other side overshoots as well, `keepInside` pulls it
    // back.
    const start = at + offset + size <= from + room - MARGIN ? at + offset : at - size - offset
    return keepInside(start, size, from, room, MARGIN)
  }
  return {
    left: along(anchor.x, width, boundary.left, boundary.width),
    top: along(anchor.y, height, boundary.top, boundary.height),
    width,
    maxHeight,
  }
}
