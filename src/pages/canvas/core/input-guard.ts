import { type FocusEvent, type SyntheticEvent, useEffect, useRef } from 'react'

/** Swallows clicks, text input and pastes in an area while it is blocked, and keeps the focus out of it. */
export function useCanvasInputGuard(blocked: boolean) {
  const lastFocused = useRef<HTMLElement | null>(null)

  useEffect(() => {
    if (blocked) lastFocused.current?.blur()
  }, [blocked])

  // Events of a dialog that a component opens bubble here too, though it lies outside.
  const isInside = (event: SyntheticEvent) => event.currentTarget.contains(event.target as Node)

  function block(event: SyntheticEvent): boolean {
    if (!blocked || !isInside(event)) return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  function onFocusCapture(event: FocusEvent): void {
    if (!isInside(event)) return
    lastFocused.current = event.target instanceof HTMLElement ? event.target : null
    if (blocked) lastFocused.current?.blur()
  }

  const events = {
    onClickCapture: block,
    onContextMenuCapture: block,
    onBeforeInputCapture: block,
    onPasteCapture: block,
    // The engine listens on the root, inside this area.
    onPointerDownCapture: block,
    onFocusCapture,
  }
  return { block, events }
}
