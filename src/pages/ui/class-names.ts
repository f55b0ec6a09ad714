export function classNames(...names: readonly (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(' ')
}

/** Spread on an element over the canvas so that pointer and wheel there start no canvas gesture. */
export const IGNORE_CANVAS_GESTURE = Object.freeze({ 'data-canvas-v3-ignore-canvas-gesture': 'true' })
