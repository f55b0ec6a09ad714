/*
 * Renders the two menus of a selected group, one for its color and one for arranging its members.
 * Both take their anchor, focus steps, dismissal and keyboard shortcuts from groupPopup. They
 * change nothing in the scene themselves: a choice goes out through onChoose, and a canvas
 * shortcut through onCanvasShortcut.
 */
import { Check, Columns3, LayoutGrid, Rows3 } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { DEFAULT_GROUP_SURFACE, GROUP_SURFACE_PALETTE, groupSurfaceColor } from '#shared/canvas/group-palette.ts'
import { ARRANGE_MODES } from '#shared/canvas/layout/selected-layout.ts'
import { consume } from '#pages/ui/events.ts'
import { type FocusSteps, gridSteps, UP_AND_DOWN } from '#pages/ui/focus.ts'
import type { ToolbarAnchor } from '../../menus/popup-anchor.ts'
import { mapPopupCanvasShortcut, type MenuShortcut } from '../../menus/popup-shortcuts.ts'
import { ToolbarPopup } from '../frame/toolbar-popup.tsx'
import { ARRANGE_NAMES } from './selection-actions.ts'

export interface GroupMenuProps {
  readonly anchor: ToolbarAnchor
  /**
   * Null stands for the default color. The arrange menu passes the name of a mode.
   */
  readonly onChoose: (value: string | null) => void
  /**
   * The excluded shortcut just closes the menu, which groupPopup does itself.
   */
  readonly onCanvasShortcut: (shortcut: Exclude<MenuShortcut, 'dismiss-and-restore'>) => void
}

const PALETTE = [DEFAULT_GROUP_SURFACE, ...GROUP_SURFACE_PALETTE]
/**
 * Used for both the visible grid and the focus steps. The two must agree, or the arrow keys would
 * move to a different swatch than the eye expects.
 */
const PALETTE_COLUMNS = 5
/**
 * Needs an icon for each of the arrange modes, since the menu looks them up by mode.
 */
const ARRANGE_ICONS = { grid: LayoutGrid, horizontal: Columns3, vertical: Rows3 }

function groupPopup({ anchor, onCanvasShortcut }: GroupMenuProps, steps: FocusSteps) {
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const shortcut = mapPopupCanvasShortcut(event)
    // Other keys are left alone, so that the popup can still use them to move the focus.
    if (!shortcut) return
    consume(event)
    // The menu closes before the shortcut runs, and asks for the focus to be restored just when
    // the shortcut was a plain dismissal.
    anchor.onClose(shortcut === 'dismiss-and-restore')
    if (shortcut !== 'dismiss-and-restore') onCanvasShortcut(shortcut)
  }
  return { anchor, onKeyDown, walk: { steps }, dismissOn: ['pointerdown', 'blur', 'resize', 'wheel'] as const }
}

export function GroupColorMenu(props: GroupMenuProps & { readonly colorId: string | undefined }) {
  // The swatches are compared with this by identity, so it has to be one of the objects in PALETTE
  // and not a copy.
  const current = groupSurfaceColor(props.colorId)
  // The pointer wins over the focus in the line below the swatches. With the focus on one color
  // and the pointer on another, the pointed one is named; when the pointer leaves, the focused one
  // shows again.
  const [pointed, setPointed] = useState('')
  const [focused, setFocused] = useState('')
  return (
    <ToolbarPopup
      {...groupPopup(props, gridSteps(PALETTE_COLUMNS))}
      name="group-color"
      aria-label="选择编组颜色"
      firstFocus={["[aria-checked='true']"]}
    >
      <div role="group" style={{ gridTemplateColumns: `repeat(${PALETTE_COLUMNS}, auto)` }}>
        {PALETTE.map((color) => (
          <button
            key={color.id}
            type="button"
            role="menuitemradio"
            aria-checked={color === current}
            aria-label={color === current ? `${color.label}，当前颜色` : color.label}
            title={color.label}
            style={{ backgroundColor: color.swatch }}
            onPointerEnter={() => setPointed(color.label)}
            onPointerLeave={() => setPointed('')}
            onFocus={() => setFocused(color.label)}
            onClick={() => props.onChoose(color === DEFAULT_GROUP_SURFACE ? null : color.id)}
          >
            {color === current && <Check aria-hidden />}
          </button>
        ))}
      </div>
      <p aria-hidden>{pointed || focused || '默认'}</p>
    </ToolbarPopup>
  )
}

export function GroupArrangeMenu(props: GroupMenuProps) {
  return (
    <ToolbarPopup
      {...groupPopup(props, UP_AND_DOWN)}
      name="group-arrange"
      aria-label="组内排列方式"
      firstFocus={['button']}
    >
      {ARRANGE_MODES.map((mode) => {
        const Icon = ARRANGE_ICONS[mode]
        return (
          <button
            key={mode}
            type="button"
            role="menuitem"
            className="ui-menu-item"
            onClick={() => props.onChoose(mode)}
          >
            <Icon aria-hidden />
            {ARRANGE_NAMES[mode]}排列
          </button>
        )
      })}
    </ToolbarPopup>
  )
}
