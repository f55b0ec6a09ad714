/*
 * Draws the play or pause symbol and morphs between the two when the flag changes. The points last
 * drawn live in a ref, outside React state, so a morph that is interrupted sets off from the shape
 * on screen and no frame causes a render.
 */
import { useLayoutEffect, useRef } from 'react'
import { prefersReducedMotion } from '#pages/canvas/core/focus/node-focus.ts'

const MORPH_MS = 340
// Two quadrilaterals each, as x and y in turn: the halves of the triangle become the two bars.
const PLAY = [8.5, 6, 13.5, 9, 13.5, 15, 8.5, 18, 13.5, 9, 18.5, 12, 18.5, 12, 13.5, 15]
/**
 * Must match the play list in length and order, because each number is blended with the one at the
 * same index: the first x goes from 8.5 to 7.5.
 */
const PAUSE = [7.5, 6.5, 10, 6.5, 10, 17.5, 7.5, 17.5, 14, 6.5, 16.5, 6.5, 16.5, 17.5, 14, 17.5]

const pathOf = (points: readonly number[]) => `M${points.slice(0, 8).join(' ')}ZM${points.slice(8).join(' ')}Z`

export function PlaybackGlyph({ playing }: { readonly playing: boolean }) {
  const path = useRef<SVGPathElement>(null)
  const shown = useRef<readonly number[] | null>(null)

  useLayoutEffect(() => {
    const [from, to] = [shown.current, playing ? PAUSE : PLAY]
    function show(points: readonly number[]): void {
      shown.current = points
      path.current?.setAttribute('d', pathOf(points))
    }
    if (!from || document.hidden || prefersReducedMotion()) return show(to)

    const startedAt = performance.now()
    let frame = requestAnimationFrame(function step() {
      const progress = Math.min(1, (performance.now() - startedAt) / MORPH_MS)
      // Fast at first, then slowing: at half the time the shape is already 1 - 0.125 = 87.5% of
      // the way.
      const eased = 1 - (1 - progress) ** 3
      show(from.map((value, index) => value + (to[index]! - value) * eased))
      if (progress < 1) frame = requestAnimationFrame(step)
    })
    return () => cancelAnimationFrame(frame)
  }, [playing])

  return (
    <svg width={35} height={35} viewBox="0 0 24 24" aria-hidden>
      <path
        ref={path}
        fill="currentColor"
        stroke="currentColor"
        strokeWidth={1.2}
        strokeLinejoin="round"
        strokeLinecap="round"
      />
    </svg>
  )
}
