/*
 * Fits an open dropdown into the visible part of the canvas and decides whether it opens down or
 * up. The hook measures once before painting and then again, at most once per frame, when
 * something resizes, scrolls or moves. Each measurement writes size limits and a sideways shift
 * directly to the floating element, while the direction is returned as state for the caller to
 * apply. Closing removes the inline styles again.
 */
import { useLayoutEffect, useState, type RefObject } from 'react'
import { collectShellOverlayElements } from '#pages/ui/shell-panels.ts'
import { clampFrom } from '../frame/placements.ts'
import { measureFreeArea } from '../shell/follow-node.ts'

export type Direction = 'down' | 'up'

export interface DropdownRequest {
  readonly open: boolean
  readonly triggerRef: RefObject<HTMLElement | null>
  readonly floatingRef: RefObject<HTMLElement | null>
  readonly gap?: number
  readonly preferred?: Direction
  readonly limitHeight?: boolean
}

const MARGIN = 12
/**
 * The inline properties that `fit` writes, cleared before each measurement and on cleanup.
 */
const LIMITS = ['max-width', 'max-height', 'min-width', 'translate']

/** The free part of the canvas, or the window, in window coordinates. */
function measureBoundary(root: HTMLElement | null) {
  if (!root) return { left: 0, top: 0, right: innerWidth, bottom: innerHeight }
  const box = root.getBoundingClientRect()
  // The free area is relative to the root, so the root's offset is added before it is cut to the
  // window.
  const { x, y, width, height } = measureFreeArea(root)
  return {
    left: Math.max(0, box.left + x),
    top: Math.max(0, box.top + y),
    right: Math.min(innerWidth, box.left + x + width),
    bottom: Math.min(innerHeight, box.top + y + height),
  }
}

function fit(
  floating: HTMLElement,
  trigger: HTMLElement,
  root: HTMLElement | null,
  { gap, preferred, limitHeight }: Required<Pick<DropdownRequest, 'gap' | 'preferred' | 'limitHeight'>>,
): Direction {
  const boundary = measureBoundary(root)
  // With no visible area there is nothing to fit into, and the element's styles are left
  // untouched.
  if (boundary.right <= boundary.left || boundary.bottom <= boundary.top) return preferred
  const { style } = floating
  // Lifting the height limit can reset the scroll position, so it is saved here and restored at
  // the end.
  const { scrollTop } = floating
  // Must precede reading the computed style, or the limits of the last run would be taken for the
  // stylesheet's and the list could never grow again.
  for (const name of LIMITS) style.removeProperty(name)
  const own = getComputedStyle(floating)
  // A limit of `none` parses to NaN, which the `||` fallbacks below replace.
  const [maxWidth, minWidth, maxHeight] = [own.maxWidth, own.minWidth, own.maxHeight].map(Number.parseFloat)
  const width = Math.max(1, boundary.right - boundary.left - 2 * MARGIN)
  const { top, bottom } = trigger.getBoundingClientRect()
  // With a window 800 high, a trigger from 600 to 632 and a gap of 4, there are 584 px above and
  // 152 below.
  const room = { up: top - boundary.top - gap - MARGIN, down: boundary.bottom - bottom - gap - MARGIN }
  const roomier = room.up > room.down ? 'up' : 'down'
  style.maxWidth = `${Math.min(maxWidth || width, width)}px`
  style.minWidth = `${Math.min(minWidth || 0, width)}px`
  // Limited by the roomier side, as the list moves there when the preferred one is too small.
  if (limitHeight) style.maxHeight = `${Math.max(1, Math.min(maxHeight || Infinity, room[roomier]))}px`
  // Measured after the limits are set, since they change wrapping and height.
  const box = floating.getBoundingClientRect()
  style.translate = `${clampFrom(box.left, boundary.left + MARGIN, boundary.right - MARGIN - box.width) - box.left}px 0`
  floating.scrollTop = scrollTop
  // In the example above, a list 140 high stays below and one 300 high goes up.
  return box.height <= room[preferred] ? preferred : roomier
}

/** Keeps a list that hangs on its trigger inside the visible canvas, and says on which side it has room. */
export function useDropdownPlacement(request: DropdownRequest): Direction {
  const { open, triggerRef, floatingRef, gap = 4, preferred = 'down', limitHeight = false } = request
  const [direction, setDirection] = useState(preferred)

  useLayoutEffect(() => {
    const [trigger, floating] = [triggerRef.current, floatingRef.current]
    if (!open || !trigger || !floating) return undefined
    const panel = trigger.closest('section')
    // Inside a modal section the canvas does not bound the list, so the window is used.
    const root = panel?.hasAttribute('aria-modal') ? null : trigger.closest<HTMLElement>('.canvas-v3-root')
    let pendingFrame = 0
    const measure = () => {
      pendingFrame = 0
      setDirection(fit(floating, trigger, root, { gap, preferred, limitHeight }))
    }
    // A pending frame id is truthy and blocks a second request; `measure` resets it to 0.
    const schedule = () => void (pendingFrame ||= requestAnimationFrame(measure))
    const listening = new AbortController()
    const { signal } = listening
    addEventListener('resize', schedule, { signal })
    // The list's own scrolling does not move it, so it needs no new measurement.
    addEventListener('scroll', ({ target }) => target !== floating && schedule(), { capture: true, signal })
    const sizes = new ResizeObserver(schedule)
    for (const element of [trigger, floating, root, ...collectShellOverlayElements(root)])
      if (element) sizes.observe(element)
    // A resize observer does not notice mere movement, so changes of the panel's style attribute
    // are watched too.
    const moves = new MutationObserver(schedule)
    if (panel) moves.observe(panel, { attributeFilter: ['style'] })
    measure()
    // Measures once more in the next frame, to catch layout that changes after this effect.
    schedule()
    return () => {
      listening.abort()
      sizes.disconnect()
      moves.disconnect()
      cancelAnimationFrame(pendingFrame)
      for (const name of LIMITS) floating.style.removeProperty(name)
    }
  }, [open, triggerRef, floatingRef, gap, preferred, limitHeight])

  // A closed dropdown reports the preferred side, not the one it last opened on.
  return open ? direction : preferred
}
