/*
 * Shows a list of actions at a point of the window, above a backdrop mounted on the body. The
 * caller decides whether it is open: picking an item, pressing the backdrop and the closing keys
 * all end in `onClose`, after which the caller must stop rendering it. Placement, keys and the
 * return of the focus are handed to the popup.
 */
import type { LucideIcon } from 'lucide-react'
import { Fragment } from 'react'
import { createPortal } from 'react-dom'
import { clamp } from '#shared/kit/values.ts'
import { IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { UP_AND_DOWN } from './focus.ts'
import { ESCAPE_OR_TAB, Popup } from './popup.tsx'

export interface MenuItem {
  /**
   * Also the React key, so labels must be unique within one menu.
   */
  readonly label: string
  readonly icon?: LucideIcon
  readonly onSelect: () => void
  readonly disabled?: boolean
  readonly danger?: boolean
  readonly startsSection?: boolean
}

export interface MenuProps {
  readonly label: string
  /** The menu's upper left corner in the window; it moves as far as needed to stay inside. */
  readonly at: { readonly x: number; readonly y: number }
  readonly items: readonly MenuItem[]
  readonly onClose: () => void
}

const WINDOW_MARGIN = 8

export function Menu({ label, at, items, onClose }: MenuProps) {
  function place(menu: HTMLElement): void {
    // Needs the menu in the document, as its size is read here. In a window 1000 wide, a menu of
    // 180 asked for at 950 lands at 1000 - 180 - 8 = 812.
    menu.style.left = `${clamp(at.x, WINDOW_MARGIN, innerWidth - menu.offsetWidth - WINDOW_MARGIN)}px`
    menu.style.top = `${clamp(at.y, WINDOW_MARGIN, innerHeight - menu.offsetHeight - WINDOW_MARGIN)}px`
  }

  function select(item: MenuItem) {
    // Closing comes first, so that an action which opens something through the same state is not
    // undone by the close.
    onClose()
    item.onSelect()
  }

  // Presses inside the menu bubble to the backdrop too; comparing target and current target keeps
  // them from closing the menu before the click arrives.
  return createPortal(
    <div
      className="ui-menu-backdrop"
      {...IGNORE_CANVAS_GESTURE}
      onPointerDown={(event) => event.target === event.currentTarget && onClose()}
    >
      <Popup
        inParent
        role="menu"
        aria-label={label}
        place={place}
        closesOn={ESCAPE_OR_TAB}
        onClose={onClose}
        returnsFocus
        walk={{ steps: UP_AND_DOWN }}
      >
        {items.map((item) => (
          <Fragment key={item.label}>
            {item.startsSection && <hr />}
            <button
              type="button"
              role="menuitem"
              className="ui-menu-item"
              data-danger={item.danger || undefined}
              disabled={item.disabled}
              onClick={() => select(item)}
            >
              {item.icon && <item.icon aria-hidden />}
              {item.label}
            </button>
          </Fragment>
        ))}
      </Popup>
    </div>,
    document.body,
  )
}
