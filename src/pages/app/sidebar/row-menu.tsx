import { Ellipsis } from 'lucide-react'
import { type MouseEvent, type ReactNode, useState } from 'react'
import { IconButton } from '../../ui/button.tsx'
import { Menu, type MenuItem, type MenuProps } from '../../ui/menu.tsx'

interface RowWithMenuProps {
  readonly className: string
  readonly name: string
  readonly items: readonly MenuItem[]
  readonly children: ReactNode
}

/** A row whose menu opens by its own button or by a right click. */
export function RowWithMenu({ className, name, items, children }: RowWithMenuProps) {
  const [at, setAt] = useState<MenuProps['at'] | null>(null)
  const label = `“${name}”的更多操作`

  function openAtPointer(event: MouseEvent) {
    event.preventDefault()
    setAt({ x: event.clientX, y: event.clientY })
  }

  function openBelow(event: MouseEvent) {
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    setAt({ x: left, y: bottom + 4 })
  }

  return (
    <>
      <div className={className} onContextMenu={openAtPointer}>
        {children}
        <IconButton
          icon={Ellipsis}
          label={label}
          title="更多操作"
          size="small"
          aria-haspopup="menu"
          aria-expanded={at !== null}
          onClick={openBelow}
        />
      </div>
      {at && <Menu label={label} at={at} items={items} onClose={() => setAt(null)} />}
    </>
  )
}
