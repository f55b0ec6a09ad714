import type { EditorState } from 'prosemirror-state'
import type { EditorView } from 'prosemirror-view'
import type { CSSProperties } from 'react'
import type { Size } from '#shared/canvas/types.ts'
import type { MentionGroup } from '../../references/mention-items.ts'
import { clampFrom, clientArea, type Side } from '../frame/placements.ts'

/** The at sign before the caret and what has been typed after it. */
export interface MentionTrigger {
  readonly from: number
  readonly to: number
  readonly query: string
}

const MAX_QUERY = 40
const ROWS_PER_GROUP = 30
// Chinese has no blanks between words, so only a Latin letter or digit before the sign (an address) rules it out.
const TRIGGER = /(?<![A-Za-z0-9])[@＠]([^\s@＠「」\ufffc]*)$/

export function findMentionTrigger({ selection }: EditorState): MentionTrigger | null {
  if (!selection.empty) return null
  const { parent, parentOffset, pos } = selection.$from
  const match = TRIGGER.exec(parent.textBetween(Math.max(0, parentOffset - MAX_QUERY), parentOffset, '', '\ufffc'))
  return match && { from: pos - match[0].length, to: pos, query: match[1]! }
}

/** Material that already feeds the node is listed once, under its own references. */
export function filterMentionGroups(groups: readonly MentionGroup[], query: string): MentionGroup[] {
  const wanted = query.toLowerCase()
  return groups
    .map((group) => ({
      ...group,
      items: group.items
        .filter((item) => !(group.id === 'canvas' && item.isAdded))
        .filter((item) => `${item.title} ${item.subtitle}`.toLowerCase().includes(wanted))
        .slice(0, ROWS_PER_GROUP),
    }))
    .filter(({ items }) => items.length > 0)
}

export interface MentionMenuPlacement {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly maxHeight: number
  readonly placement: Side
}

export function placeMentionMenu(
  anchor: Partial<Pick<DOMRect, 'left' | 'top' | 'bottom'>>,
  { width: viewportWidth = 0, height: viewportHeight = 0 }: Partial<Size>,
  { gap = 8, safeInset = 12, preferredWidth = 360, preferredHeight = 320 } = {},
): MentionMenuPlacement {
  const [insetX, insetY] = [Math.min(safeInset, viewportWidth / 2), Math.min(safeInset, viewportHeight / 2)]
  const width = Math.min(preferredWidth, Math.max(0, viewportWidth - 2 * insetX))
  const left = clampFrom(anchor.left ?? insetX, insetX, viewportWidth - insetX - width)
  const floor = viewportHeight - insetY
  const topWhenBelow = clampFrom((anchor.bottom ?? insetY) + gap, insetY, floor)
  const bottomWhenAbove = clampFrom((anchor.top ?? floor) - gap, insetY, floor)
  const [roomBelow, roomAbove] = [Math.max(0, floor - topWhenBelow), Math.max(0, bottomWhenAbove - insetY)]
  const isBelow = roomBelow >= preferredHeight || roomBelow >= roomAbove
  const maxHeight = Math.min(preferredHeight, isBelow ? roomBelow : roomAbove)
  const top = isBelow ? topWhenBelow : bottomWhenAbove - maxHeight
  return { left, top, width, maxHeight, placement: isBelow ? 'below' : 'above' }
}

/** The style of the box in which the menu hangs from the top, or stands on the bottom. */
export function mentionMenuStyle(view: EditorView, { to }: MentionTrigger): CSSProperties | undefined {
  try {
    const { left, top, width, maxHeight, placement } = placeMentionMenu(view.coordsAtPos(to), clientArea())
    const isAbove = placement === 'above'
    const transformOrigin = isAbove ? 'center bottom' : 'center top'
    return { left, top, width, height: maxHeight, justifyContent: isAbove ? 'flex-end' : 'flex-start', transformOrigin }
  } catch {
    return undefined
  }
}
