import type { Texture } from 'pixi.js'
import { createQueue, defer, within } from '#shared/kit/waiting.ts'
import type { MaterialLayerNeeds } from '../../ports.ts'

/** A picture goes to the graphics card in the frame that first draws it, which takes about ten milliseconds for this. */
const PIXELS_PER_FRAME = 600_000
/** A hidden page draws no frames, and what is loaded there is confirmed all the same. */
const LONGEST_WAIT_MS = 250

/** Lets loaded pictures through in turn, so that those which come together do not all go up in one frame. */
export function createUploadTurns({
  markDirty,
  scheduleBeforeFrame,
}: Pick<MaterialLayerNeeds, 'markDirty' | 'scheduleBeforeFrame'>) {
  const inTurn = createQueue()
  let pixels = 0

  async function drawThose(): Promise<void> {
    const drawn = defer()
    const cancel = scheduleBeforeFrame(() => {
      markDirty('surface')
      drawn.resolve()
    })
    await within(LONGEST_WAIT_MS, drawn.promise)
    cancel()
    pixels = 0
  }

  return ({ width, height }: Pick<Texture, 'width' | 'height'>): Promise<void> =>
    inTurn(async () => {
      if (pixels > 0 && pixels + width * height > PIXELS_PER_FRAME) await drawThose()
      pixels += width * height
    })
}
