import { pause, within } from '#shared/kit/waiting.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from '../script/frames.ts'

const LONGEST_FRAME_MS = 5_000

/** Input of a person comes while no frame is in work. */
export async function betweenFrames(): Promise<void> {
  await nextFrame()
  await pause(0)
}

/** Does something that moves the view, and answers after how long that shows; undefined if it never does. */
export async function untilViewShows({ listen }: MeasuredCanvas, act: () => void): Promise<number | undefined> {
  const startedAt = performance.now()
  let stop = () => {}
  const shown = new Promise<number>((resolve) => {
    stop = listen({
      onPresentedFrame: (_time, _ids, kinds, now) => kinds.includes('viewport') && resolve(now - startedAt),
    })
  })
  try {
    act()
    return await within(LONGEST_FRAME_MS, shown)
  } finally {
    stop()
  }
}

/** After how long each move of a pressed pointer shows. One that changes nothing has nothing to show. */
export function followMoves({ listen }: MeasuredCanvas) {
  const latencies: number[] = []
  let waitingSince: number | null = null
  let takenSince: number | null = null
  const stop = listen({
    onPointerEvent(kind, time) {
      if (kind === 'move') waitingSince ??= time
    },
    onFrameTurn(step) {
      if (step === 'request' || waitingSince === null) return
      takenSince = step === 'flush' ? waitingSince : null
      waitingSince = null
    },
    onPresentedFrame(_time, _ids, _kinds, now) {
      if (takenSince !== null) latencies.push(now - takenSince)
      takenSince = null
    },
  })
  return { latencies, stop }
}
