import { codedError } from '#shared/kit/errors.ts'
import { CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS, type InputStage } from '#shared/measuring/ids.ts'
import type {
  InteractionScript,
  PanStageReceipt,
  SpatialInputStageReceipt,
  SpatialRealInputSegment,
  ZoomStageReceipt,
} from '#shared/measuring/spatial-evidence.ts'
import { panGestureOf } from '#shared/measuring/spatial-report-checks.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { createObserver } from './observe.ts'
import { cameraOf, freeArea, gestureEnd, watchScene } from './stage.ts'

const MOST_ATTEMPTS = 3

type Evidence = Pick<InteractionScript, 'realInputViewportChanged' | 'realInputPanGesture' | 'realInputDispatch'>

export interface RealInput {
  readonly evidence: Evidence
  readonly segments: readonly SpatialRealInputSegment[]
}

type Observers = Readonly<Record<InputStage, ReturnType<typeof createObserver>>>

/** The pan, and the zoom right after it, come from the main process as a person's input does. */
async function sendOnce(canvas: MeasuredCanvas, observers: Observers): Promise<Evidence> {
  const panGesture = panGestureOf(canvas.context.request)
  const effectiveCanvasRect = freeArea(canvas)
  canvas.workspace.focusCanvas()

  async function send<Receipt extends SpatialInputStageReceipt>(inputStage: InputStage & Receipt['stage']) {
    // Both end where they began, so what counts is the way.
    const view = watchScene(canvas, cameraOf)
    try {
      const receipt = await observers[inputStage].during(() =>
        canvas.main.runCanvasPerformanceInputSegment({ inputStage, panGesture, effectiveCanvasRect }),
      )
      if (receipt?.stage !== inputStage) throw codedError('INPUT_NOT_SERVED')
      return { receipt: receipt as Receipt, hasMoved: view.hasChanged() }
    } finally {
      view.stop()
    }
  }

  const pan = await send<PanStageReceipt>('pan')
  const zoom = await send<ZoomStageReceipt>('zoom')
  return {
    realInputViewportChanged: pan.hasMoved && zoom.hasMoved,
    realInputPanGesture: panGesture,
    realInputDispatch: { pan: pan.receipt, zoom: zoom.receipt, interStageGapMs: zoom.receipt.interStageGapMs },
  }
}

/**
 * A page whose frames are slower than a whole segment draws none of its way: then both are sent again. The figures are
 * of all attempts, so that those frames stay in them.
 */
export async function sendRealInput(canvas: MeasuredCanvas): Promise<RealInput> {
  const observers: Observers = { pan: createObserver(canvas), zoom: createObserver(canvas) }
  let evidence = await sendOnce(canvas, observers)
  for (let attempt = 2; attempt <= MOST_ATTEMPTS && !evidence.realInputViewportChanged; attempt += 1) {
    await gestureEnd(canvas)
    evidence = await sendOnce(canvas, observers)
  }
  const segments = CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS.map((segment) => {
    const { metric, ...observed } = observers[segment].read()
    return { segment, ...metric, ...observed }
  })
  return { evidence, segments }
}
