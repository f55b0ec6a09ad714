/*
 * Shows a descriptive card for the option under the pointer or focus. `bind` gives each option its
 * handlers, and opening records the option's key, its element and a computed position. Leaving
 * starts a short timer that entering the card or another option cancels. While a card is shown,
 * window listeners move it with its trigger or close it. The caller must render the returned
 * `popup`.
 */
import { useEffect, useId, useRef, useState, type CSSProperties, type SyntheticEvent } from 'react'
import { createPortal } from 'react-dom'
import type { CapabilityCard } from '../frame/capability-texts.ts'
import { clampFrom } from '../frame/placements.ts'

/**
 * Gives the pointer time to cross the gap between option and card.
 */
const CLOSE_DELAY_MS = 120
/**
 * Pixels: `room` is the width kept free for the card at the window's right edge, `gap` its
 * distance from the list or trigger.
 */
const CARD = { margin: 12, room: 372, gap: 8 }

/** Beside the list that holds the trigger where there is room, so that the card covers no other option. */
export function placeCapabilityCard(trigger: Element): CSSProperties {
  const { left, top, bottom } = trigger.getBoundingClientRect()
  // Without an enclosing listbox this is Infinity, so the card goes above or below the trigger
  // instead.
  const besideList = (trigger.closest('[role="listbox"]')?.getBoundingClientRect().right ?? Infinity) + CARD.gap
  // In a window 1280 wide the limit is 908: a list ending at 900 just leaves room beside it, one
  // ending at 901 does not.
  const isBeside = besideList <= innerWidth - CARD.room
  const opensAbove = top > innerHeight / 2
  // Beside the list the card lines up with the trigger's own edge; otherwise it keeps a gap from
  // it. When it opens upwards, the edge is where its bottom goes, through the -100% shift below.
  const edges = isBeside ? { above: bottom, below: top } : { above: top - CARD.gap, below: bottom + CARD.gap }
  return {
    left: isBeside ? besideList : clampFrom(left, CARD.margin, innerWidth - CARD.room),
    top: opensAbove ? edges.above : edges.below,
    translate: opensAbove ? '0 -100%' : undefined,
  }
}

/** What a model can take, shown while the pointer or the focus is on its option. */
export function useCapabilityCard(describe: (key: string) => CapabilityCard | undefined) {
  const id = useId()
  const [shown, setShown] = useState<{ key: string; trigger: Element; style: CSSProperties } | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const keepOpen = () => clearTimeout(timer.current)
  const trigger = shown?.trigger

  function closeSoon() {
    // Clears a pending timer first, so that at most one is running.
    keepOpen()
    timer.current = setTimeout(() => setShown(null), CLOSE_DELAY_MS)
  }

  // Depends on the trigger alone: a new position for the same trigger does not renew the
  // listeners.
  useEffect(() => {
    if (!trigger) return undefined
    const listening = new AbortController()
    // Scroll events do not bubble, so scrolling inside the list reaches the window in the capture
    // phase only.
    const options = { capture: true, signal: listening.signal }
    // Closes the card if its option has left the document, where it would measure as an empty box.
    const follow = () =>
      setShown((card) => (card && trigger.isConnected ? { ...card, style: placeCapabilityCard(trigger) } : null))
    addEventListener('resize', () => setShown(null), options)
    addEventListener('scroll', follow, options)
    addEventListener('keydown', ({ key }) => key === 'Escape' && setShown(null), options)
    return () => listening.abort()
  }, [trigger])

  function bind(key: string) {
    function open({ currentTarget }: SyntheticEvent) {
      keepOpen()
      setShown({ key, trigger: currentTarget, style: placeCapabilityCard(currentTarget) })
    }
    // Just the option whose card is open refers to it, since they share one id.
    const describedBy = shown?.key === key ? id : undefined
    return {
      'aria-describedby': describedBy,
      onPointerEnter: open,
      onFocus: open,
      onPointerLeave: closeSoon,
      onBlur: closeSoon,
    }
  }

  const card = shown && describe(shown.key)
  // Rendered into the body so that the list's clipping cannot cut it off. React still bubbles its
  // events through the component tree.
  const popup =
    card &&
    createPortal(
      <div
        id={id}
        className="canvas-v3-model-capability-card"
        role="tooltip"
        style={shown.style}
        onPointerEnter={keepOpen}
        onPointerLeave={closeSoon}
      >
        <strong>{card.title}</strong>
        {card.rows.map((row, index) => (
          <p key={index}>{row}</p>
        ))}
      </div>,
      document.body,
    )
  return { bind, popup }
}
