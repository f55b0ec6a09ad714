import { useEffect, useRef, useState } from 'react'

/** The pace at which what has arrived is shown, so that reads some hundred milliseconds apart look like writing. */
const SPREAD_MS = 350
const SLOWEST_PER_MS = 0.04
const STEP_MS = 33

const JOINER = '\u200d'
const CONTINUES_CHARACTER = /^(?:[\udc00-\udfff]|\u200d|\ufe0f)/

/** How much of the text is shown after some time; never half a character. */
export function revealedLength(text: string, shown: number, elapsedMs: number): number {
  const perMs = Math.max(SLOWEST_PER_MS, (text.length - shown) / SPREAD_MS)
  const next = Math.min(text.length, shown + Math.max(1, Math.round(perMs * elapsedMs)))
  const isInsideCharacter = CONTINUES_CHARACTER.test(text.charAt(next)) || text.charAt(next - 1) === JOINER
  return isInsideCharacter ? revealedLength(text, next, 0) : next
}

/** A text that is there from the start shows at once; what comes later is written out, also after its end has come. */
export function useRevealedText(text: string, isGrowing: boolean): string {
  const [shown, setShown] = useState(isGrowing ? 0 : text.length)
  const target = useRef(text)
  useEffect(() => void (target.current = text), [text])
  const isBehind = shown < text.length

  useEffect(() => {
    if (!isBehind) return undefined
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) {
      setShown(target.current.length)
      return undefined
    }
    let last = performance.now()
    let frame = requestAnimationFrame(function step(now) {
      if (now - last >= STEP_MS) {
        const elapsed = Math.min(now - last, 200)
        last = now
        setShown((length) => revealedLength(target.current, Math.min(length, target.current.length), elapsed))
      }
      frame = requestAnimationFrame(step)
    })
    return () => cancelAnimationFrame(frame)
  }, [isBehind])

  return isBehind ? text.slice(0, shown) : text
}
