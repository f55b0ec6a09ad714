import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect } from 'react'
import type { Release } from '#shared/kit/disposal.ts'

const FOCUSABLE =
  ':is(button, input, select, textarea, summary, iframe, a[href], [tabindex]):not(:disabled, [tabindex="-1"])'

/** A page without elements, as in tests, has none open. */
export const isPopupOpen = (): boolean =>
  typeof document !== 'undefined' && document.querySelector('[role="menu"], [role="dialog"], [role="listbox"]') !== null

/** Answers how to give the focus back to what had it before. */
export function takeFocus(element: HTMLElement | null): Release {
  const before = document.activeElement
  const list = before?.closest('ul')
  element?.focus({ preventScroll: true })
  return () => {
    // A row that was deleted meanwhile leaves the focus to its list.
    const back = before?.isConnected ? before : list?.querySelector(FOCUSABLE)
    if (back instanceof HTMLElement) back.focus({ preventScroll: true })
  }
}

/** Moves the focus into a surface when it opens, and back to where it was when the surface goes. */
export function useFocusWhileOpen(surface: RefObject<HTMLElement | null>): void {
  useEffect(
    () => takeFocus(surface.current?.querySelector<HTMLElement>('[data-autofocus]') ?? surface.current),
    [surface],
  )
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

/** How far each key moves the focus; with Shift, Tab goes back. */
export type FocusSteps = Readonly<Record<string, number>>

export const UP_AND_DOWN: FocusSteps = Object.freeze({ ArrowDown: 1, ArrowUp: -1 })
export const LEFT_AND_RIGHT: FocusSteps = Object.freeze({ ArrowRight: 1, ArrowLeft: -1 })
export const gridSteps = (columns: number): FocusSteps => ({
  ...LEFT_AND_RIGHT,
  ArrowDown: columns,
  ArrowUp: -columns,
})

export interface FocusWalk {
  readonly steps: FocusSteps
  /** Selects the items; without it they are the enabled buttons. */
  readonly items?: string
  /** Stops at the ends, and starts only from an item: for a list that is a single stop for the Tab key. */
  readonly stops?: boolean
}

function nextItem(current: number, count: number, step: number, stops?: boolean): number {
  if (stops) return current + step
  if (current < 0) return step > 0 ? 0 : count - 1
  return (((current + step) % count) + count) % count
}

/** Moves the focus among the items of an element by the arrow keys, Home and End. False when the key is not for it. */
export function walkFocus(event: KeyboardEvent<HTMLElement>, { steps, items: selector, stops }: FocusWalk): boolean {
  const { key, shiftKey, currentTarget, target } = event
  const items = [...currentTarget.querySelectorAll<HTMLElement>(selector ?? 'button:not(:disabled)')]
  const current = items.indexOf(target as HTMLElement)
  const step = key === 'Tab' && shiftKey ? -steps.Tab! : steps[key]
  const ends: Record<string, number> = { Home: 0, End: items.length - 1 }
  const next = step ? nextItem(current, items.length, step, stops) : ends[key]
  if (next === undefined || items.length === 0 || (stops && current < 0)) return false
  event.preventDefault()
  items[next]?.focus()
  return true
}
