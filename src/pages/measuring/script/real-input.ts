import { codedError } from '#shared/kit/errors.ts'
import type { InputStage } from '#shared/measuring/ids.ts'
import type {
  InteractionScript,
  PanStageReceipt,
  SpatialInputStageReceipt,
  SpatialRealInputSegment,
  ZoomStageReceipt,
} from '#shared/measuring/spatial-evidence.ts'
import { panGestureOf } from '#shared/measuring/spatial-report-checks.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { observe } from './observe.ts'
import { cameraOf, freeArea, gestureEnd, watchScene } from './stage.ts'

const MOST_ATTEMPTS = 3

type Evidence = Pick<InteractionScript, 'realInputViewportChanged' | 'realInputPanGesture' | 'realInputDispatch'>

export interface RealInput {
  readonly evidence: Evidence
  readonly segments: readonly SpatialRealInputSegment[]
}

/** The pan, and the zoom right after it, come from the main process as a person's input does. */
async function sendOnce(canvas: MeasuredCanvas): Promise<RealInput> {
  const panGesture = panGestureOf(canvas.context.request)
  const effectiveCanvasRect = freeArea(canvas)
  canvas.workspace.focusCanvas()

  async function send<Receipt extends SpatialInputStageReceipt>(inputStage: InputStage & Receipt['stage']) {
    // Both end where they began, so what counts is the way.
    const view = watchScene(canvas, cameraOf)
    try {
      const { result, metric, diagnostics, slowFrameAttributions } = await observe(canvas, () =>
        canvas.main.runCanvasPerformanceInputSegment({ inputStage, panGesture, effectiveCanvasRect }),
      )
      if (result?.stage !== inputStage) throw codedError('INPUT_NOT_SERVED')
      const segment = { segment: inputStage, ...metric, diagnostics, slowFrameAttributions }
      return { receipt: result as Receipt, segment, hasMoved: view.hasChanged() }
    } finally {
      view.stop()
    }
  }

  const pan = await send<PanStageReceipt>('pan')
  const zoom = await send<ZoomStageReceipt>('zoom')
  return {
    evidence: {
      realInputViewportChanged: pan.hasMoved && zoom.hasMoved,
      realInputPanGesture: panGesture,
      realInputDispatch: {
        pan: pan.receipt,
        zoom: zoom.receipt,
        interStageGapMs: zoom.receipt.interStageGapMs,
      },
    },
    segments: [pan.segment, zoom.segment],
  }
}

/** A page whose frames are slower than a whole segment draws none of its way: then it is sent again. */
export async function sendRealInput(canvas: MeasuredCanvas): Promise<RealInput> {
  let sent = await sendOnce(canvas)
  for (let attempt = 2; attempt <= MOST_ATTEMPTS && !sent.evidence.realInputViewportChanged; attempt += 1) {
    await gestureEnd(canvas)
    sent = await sendOnce(canvas)
  }
  return sent
}
