/*
 * Draws the figure as an inline SVG: one outline filled with a blue gradient, the same outline
 * again with a gold glow that fades out from the lower right, and two ellipses on top.
 */
import { type ComponentProps, useId } from 'react'
import { GHOST_OUTLINE } from '#pages/ui/ghost-outline.ts'

/** The product's figure, still. */
export function BrandGhost(props: ComponentProps<'svg'>) {
  // Gradient ids are shared by the whole document, so each figure needs its own.
  const id = useId()
  return (
    <svg viewBox="0 0 231 289" aria-hidden {...props}>
      <linearGradient id={`${id}-body`} x1="0.1" y1="0" x2="0.8" y2="1">
        <stop offset="0" stopColor="#5b8cff" />
        <stop offset="0.42" stopColor="#0f42cf" />
        <stop offset="1" stopColor="#001d6b" />
      </linearGradient>
      <radialGradient id={`${id}-gold`} cx="0.92" cy="0.98" r="0.82">
        <stop offset="0" stopColor="#f2d596" />
        <stop offset="0.38" stopColor="#cca356" stopOpacity="0.92" />
        <stop offset="1" stopColor="#a47b31" stopOpacity="0" />
      </radialGradient>
      <path d={GHOST_OUTLINE} fill={`url(#${id}-body)`} />
      <path d={GHOST_OUTLINE} fill={`url(#${id}-gold)`} />
      <ellipse cx="80" cy="120" rx="15" ry="24" fill="#fafaf8" />
      <ellipse cx="151" cy="120" rx="15" ry="24" fill="#fafaf8" />
    </svg>
  )
}
