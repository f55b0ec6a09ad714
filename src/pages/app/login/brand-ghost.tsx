import { type ComponentProps, useId } from 'react'

const OUTLINE =
  'M0 115.4a115.4 115.4 0 0 1 230.8 0v134c0 24-15 39-36.3 39-17 0-26-13.4-40.5-13.4s-21 13.5-38.6 13.5S92 275 77 275s-21 13.5-38.3 13.5C16 288.5 0 273 0 249.4z'

/** The product's figure, still. */
export function BrandGhost(props: ComponentProps<'svg'>) {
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
      <path d={OUTLINE} fill={`url(#${id}-body)`} />
      <path d={OUTLINE} fill={`url(#${id}-gold)`} />
      <ellipse cx="80" cy="120" rx="15" ry="24" fill="#fafaf8" />
      <ellipse cx="151" cy="120" rx="15" ry="24" fill="#fafaf8" />
    </svg>
  )
}
