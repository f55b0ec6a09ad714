import type { ComponentProps } from 'react'
import { useWorkspace } from '../use-workspace.ts'
import './dock.css'

/** A click leaves the focus on the canvas, so that its keys go on working; by keyboard the focus stays on the button. */
export function DockBar({ label, ...rest }: ComponentProps<'div'> & { readonly label: string }) {
  const { focusCanvas } = useWorkspace()
  return (
    <div
      {...rest}
      className="canvas-v3-dock-bar"
      role="toolbar"
      aria-label={label}
      onMouseDown={(event) => {
        event.preventDefault()
        focusCanvas()
      }}
    />
  )
}
