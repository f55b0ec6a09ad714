/*
 * Holds the keyboard focus inside a dialog while it is mounted. An effect remembers the focused
 * element, moves the focus to the first enabled button, and listens on the window in the capture
 * phase. Tab wraps at the two ends, and focus that lands outside is sent back in. On cleanup the
 * focus returns to where it was.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { listen, releaseAll } from '#pages/ui/listeners.ts'

const STOPS = 'button:not(:disabled), a[href], input:not(:disabled), iframe, [tabindex="0"]'

/** Keeps the focus in a mounted dialog, and takes Escape before any other handler of the window. */
export function useDialogFocusTrap(dialogRef: RefObject<HTMLElement | null>, onEscape: () => void): void {
  // Reads the latest callback without being a dependency; otherwise a new onEscape would rerun the
  // effect and move the focus.
  const escape = useEffectEvent(onEscape)
  useEffect(() => {
    const dialog = dialogRef.current!
    const before = document.activeElement
    const focusFirst = () => dialog.querySelector<HTMLElement>('button:not(:disabled)')?.focus({ preventScroll: true })

    function keydown(event: KeyboardEvent): void {
      if (event.key === 'Escape') {
        event.stopImmediatePropagation()
        return escape()
      }
      const stops = [...dialog.querySelectorAll<HTMLElement>(STOPS)]
      // Between the edges the browser moves the focus itself. With a single stop, edge and target
      // are the same element, so Tab stays there.
      const [edge, wrapTo] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
      if (event.key !== 'Tab' || document.activeElement !== edge) return
      event.preventDefault()
      wrapTo?.focus()
    }

    function focusin({ target }: FocusEvent): void {
      if (target instanceof Node && !dialog.contains(target)) focusFirst()
    }

    focusFirst()
    return releaseAll(listen(window, { keydown, focusin }, { capture: true }), () => {
      // The earlier element may have left the document while the dialog was open.
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    })
  }, [dialogRef])
}
