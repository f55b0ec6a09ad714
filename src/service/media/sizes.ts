import type { PixelSize } from './picture.ts'

function sidesOf(aspectRatio: string): readonly [number, number] {
  const [across = 1, down = 1] = aspectRatio.split(':').map(Number)
  return [across, down]
}

/** Exactly this ratio, with at least the area of a square of `side`. */
export function pictureSize(aspectRatio: string, side: number): PixelSize {
  const [across, down] = sidesOf(aspectRatio)
  const unit = Math.ceil(side / Math.sqrt(across * down))
  return { width: across * unit, height: down * unit }
}

/** Even sides, as video needs them. */
export function videoSize(aspectRatio: string, shortSide: number): PixelSize {
  const [across, down] = sidesOf(aspectRatio)
  const even = (share: number) => 2 * Math.round((shortSide * share) / Math.min(across, down) / 2)
  return { width: even(across), height: even(down) }
}

/** Even sides in exactly this ratio, with the shorter one near `shortSide`. */
export function exactVideoSize(aspectRatio: string, shortSide: number): PixelSize {
  const [across, down] = sidesOf(aspectRatio)
  const unit = 2 * Math.round(shortSide / Math.min(across, down) / 2)
  return { width: across * unit, height: down * unit }
}
