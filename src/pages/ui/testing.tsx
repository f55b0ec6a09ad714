/*
 * Puts React elements into the real document for a test and acts on them as a user would.
 * Rendering, clicks and key presses run inside `act`, so the updates they cause are applied before
 * the test looks at the page.
 */
import { act, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { onTestFinished } from 'vitest'

/** Renders into the document for the length of one test. */
export function render(element: ReactNode) {
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  const rerender = (next: ReactNode) => act(() => root.render(next))
  const unmount = () => act(() => root.unmount())
  rerender(element)
  onTestFinished(unmount)
  return { container, rerender, unmount }
}

/** The button whose text or label is `name`. */
export function button(name: string): HTMLButtonElement {
  const found = [...document.querySelectorAll('button')].find(
    (each) => each.getAttribute('aria-label') === name || each.textContent.trim() === name,
  )
  if (!found) throw new Error(`No button "${name}"`)
  return found
}

export function click(element: HTMLElement): Promise<void> {
  // The async callback makes `act` wait for promise work that the click starts, so the caller has
  // to await the result.
  return act(async () => element.click())
}

/**
 * The default target is read at each call, so keys follow the focus. Without `bubbles` React's
 * listener at the root would not hear the event.
 */
export function press(key: string, init: KeyboardEventInit = {}, target = document.activeElement): void {
  act(() => void target?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...init })))
}
