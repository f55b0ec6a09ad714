import { pause } from '#shared/kit/waiting.ts'

const LONGEST_FRAME_MS = 24
/** A window in the background paints nothing. */
const LONGEST_PAINT_MS = 250

function nextFrame(longestMs: number): Promise<void> {
  return new Promise((resolve) => {
    const frame = requestAnimationFrame(end)
    const timer = setTimeout(end, longestMs)
    function end(): void {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      resolve()
    }
  })
}

export const waitForFrameOrTimeout = (): Promise<void> => nextFrame(LONGEST_FRAME_MS)

/** Until what the scene holds now has been drawn. */
export async function waitForPaint(): Promise<void> {
  await nextFrame(LONGEST_PAINT_MS)
  await pause(0)
}
