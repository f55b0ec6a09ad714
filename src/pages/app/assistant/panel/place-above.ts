import { clamp } from '#shared/kit/values.ts'

const GAP = 6
const MARGIN = 8

/** Lays a popup over its trigger, or below it where there is more room. */
export function placeAbove(popup: HTMLElement, trigger: Element): void {
  const { bottom, left, top } = trigger.getBoundingClientRect()
  const isAbove = top - GAP - MARGIN >= Math.min(popup.offsetHeight, innerHeight - bottom)
  popup.style.left = `${clamp(left, MARGIN, innerWidth - popup.offsetWidth - MARGIN)}px`
  popup.style.top = `${Math.max(MARGIN, isAbove ? top - GAP - popup.offsetHeight : bottom + GAP)}px`
}
