import { type RefObject, useLayoutEffect, type WheelEvent } from 'react'
import { useCore } from '../workspace-context.ts'

/** Gives an element in a world layer `--screen-pixel`, the length that shows as one pixel, and its number, `--unzoom`. */
export function useScreenPixel(ref: RefObject<HTMLElement | null>): void {
  const { nodeElements } = useCore()
  useLayoutEffect(
    () =>
      nodeElements.subscribeViewportLod((zoom) => {
        const unzoom = 1 / Math.max(0.01, zoom)
        ref.current?.style.setProperty('--screen-pixel', `${unzoom}px`)
        ref.current?.style.setProperty('--unzoom', String(unzoom))
      }),
    [nodeElements, ref],
  )
}

/** For an element that keeps presses to itself but has nothing to scroll: the wheel still moves the canvas. */
export function useWheelToCanvas(): (event: WheelEvent) => void {
  const { rootRef } = useCore()
  return ({ nativeEvent }) => {
    if (!nativeEvent.defaultPrevented) rootRef.current?.dispatchEvent(new window.WheelEvent('wheel', nativeEvent))
  }
}
