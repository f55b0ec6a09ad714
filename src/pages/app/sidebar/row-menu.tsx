/*
 * Wraps a row's content with a menu button and a right-click menu. Both ways of opening set one
 * position state, which also serves as the open flag: null means closed, and closing the menu sets
 * it back.
 */
import { Ellipsis } from 'lucide-react'
import { type MouseEvent, type ReactNode, useState } from 'react'
import { IconButton } from '#pages/ui/button.tsx'
import { Menu, type MenuItem, type MenuProps } from '#pages/ui/menu.tsx'

interface RowWithMenuProps {
  readonly className: string
  readonly name: string
  readonly items: readonly MenuItem[]
  readonly tabIndex?: number
  /** A button that always shows, at the row's end. */
  readonly action?: ReactNode
  readonly children: ReactNode
}

/** A row whose menu opens by its own button or by a right click. */
export function RowWithMenu({ className, name, items, tabIndex, action, children }: RowWithMenuProps) {
  const [at, setAt] = useState<MenuProps['at'] | null>(null)
  const label = `“${name}”的更多操作`

  function openAtPointer(event: MouseEvent) {
    // Keeps the browser's own context menu from opening as well.
    event.preventDefault()
    setAt({ x: event.clientX, y: event.clientY })
  }

  function openBelow(event: MouseEvent) {
    // `currentTarget` is the button even when the click lands on the icon inside it. The rectangle
    // uses viewport coordinates like `clientX`; a bottom edge at 120 puts the menu at 124.
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    setAt({ x: left, y: bottom + 4 })
  }

  // Without items the row loses its menu and also its `action`. The state hook has to stay above
  // this return, since hooks must run on each render.
  if (items.length === 0) return <div className={className}>{children}</div>
  return (
    <>
      <div className={className} onContextMenu={openAtPointer}>
        {children}
        <IconButton
          icon={Ellipsis}
          label={label}
          title="更多操作"
          size="small"
          tabIndex={tabIndex}
          aria-haspopup="menu"
          aria-expanded={at !== null}
          onClick={openBelow}
        />
        {action}
      </div>
      {at && <Menu label={label} at={at} items={items} onClose={() => setAt(null)} />}
    </>
  )
}
