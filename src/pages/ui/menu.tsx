import type { LucideIcon } from 'lucide-react'
import { Fragment, type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { clamp } from '#shared/kit/values.ts'
import { IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { useFocusWhileOpen } from './focus.ts'
import './menu.css'

export interface MenuItem {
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
  const menu = useRef<HTMLDivElement>(null)
  useFocusWhileOpen(menu)

  useLayoutEffect(() => {
    const element = menu.current!
    element.style.left = `${clamp(at.x, WINDOW_MARGIN, innerWidth - element.offsetWidth - WINDOW_MARGIN)}px`
    element.style.top = `${clamp(at.y, WINDOW_MARGIN, innerHeight - element.offsetHeight - WINDOW_MARGIN)}px`
  }, [at.x, at.y])

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    event.stopPropagation()
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveMenuFocus(event)
    event.preventDefault()
    onClose()
  }

  function select(item: MenuItem) {
    onClose()
    item.onSelect()
  }

  return createPortal(
    <div
      className="ui-menu-backdrop"
      {...IGNORE_CANVAS_GESTURE}
      onPointerDown={(event) => event.target === event.currentTarget && onClose()}
    >
      <div ref={menu} className="ui-menu" role="menu" aria-label={label} tabIndex={-1} onKeyDown={onKeyDown}>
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
      </div>
    </div>,
    document.body,
  )
}

/** Arrow keys, Home and End for any element that holds menu items. */
export function moveMenuFocus(event: KeyboardEvent<HTMLElement>): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>('[role^="menuitem"]:not(:disabled)')]
  const current = items.indexOf(event.target as HTMLElement)
  const targets: Record<string, number> = {
    ArrowDown: (current + 1) % items.length,
    ArrowUp: Math.max(current, 0) - 1,
    Home: 0,
    End: -1,
  }
  const target = targets[event.key]
  if (target === undefined) return
  event.preventDefault()
  items.at(target)?.focus()
}
