import { type KeyboardEvent, type RefObject, useEffect } from 'react'

const FOCUSABLE =
  ':is(button, input, select, textarea, summary, iframe, a[href], [tabindex]):not(:disabled, [tabindex="-1"])'

/** Moves the focus into a surface when it opens, and back to where it was when the surface goes. */
export function useFocusWhileOpen(surface: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const before = document.activeElement
    const element = surface.current
    const first = element?.querySelector<HTMLElement>('[data-autofocus]') ?? element
    first?.focus({ preventScroll: true })
    return () => {
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    }
  }, [surface])
}

export function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab') return
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(FOCUSABLE)]
  const [edge, wrapTo] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  if (event.target !== edge && event.target !== event.currentTarget) return
  event.preventDefault()
  wrapTo?.focus()
}
