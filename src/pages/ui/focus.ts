import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect } from 'react'

const FOCUSABLE =
  ':is(button, input, select, textarea, summary, iframe, a[href], [tabindex]):not(:disabled, [tabindex="-1"])'

/** Moves the focus into a surface when it opens, and back to where it was when the surface goes. */
export function useFocusWhileOpen(surface: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const before = document.activeElement
    const list = before?.closest('ul')
    const element = surface.current
    const first = element?.querySelector<HTMLElement>('[data-autofocus]') ?? element
    first?.focus({ preventScroll: true })
    return () => {
      // A row that was deleted meanwhile leaves the focus to its list.
      const back = before?.isConnected ? before : list?.querySelector(FOCUSABLE)
      if (back instanceof HTMLElement) back.focus({ preventScroll: true })
    }
  }, [surface])
}

/** When the focused control of a surface is removed, the surface takes the focus, so that its keys go on working. */
export function useFocusRescue(surface: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = surface.current
    if (!element) return
    const observer = new MutationObserver(() => {
      if (document.activeElement === document.body) element.focus({ preventScroll: true })
    })
    observer.observe(element, { childList: true, subtree: true })
    return () => observer.disconnect()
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

/** For an empty last stop of a dialog: hands the focus on to the first one, or backwards to the last real one. */
export function wrapFocus({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>): void {
  const stops = [...(currentTarget.closest('[role="dialog"]')?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])]
  const wrapTo =
    relatedTarget === stops[0] ? stops.findLast((stop) => stop !== currentTarget && stop.checkVisibility()) : stops[0]
  wrapTo?.focus()
}

/** Arrow keys, Home and End among the items of a list or grid that is a single stop for the Tab key. */
export function moveListFocus(event: KeyboardEvent<HTMLElement>, itemSelector: string, columns = 1): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(itemSelector)]
  const current = items.indexOf(event.target as HTMLElement)
  const targets: Record<string, number> = {
    ArrowDown: current + columns,
    ArrowUp: current - columns,
    ...(columns > 1 && { ArrowRight: current + 1, ArrowLeft: current - 1 }),
    Home: 0,
    End: items.length - 1,
  }
  const target = targets[event.key]
  if (current < 0 || target === undefined) return
  event.preventDefault()
  items[target]?.focus()
}
