import type { V3Run } from '#shared/measuring/v3-report.ts'
import type { RunTurn } from '../producers.ts'
import { rest, showView } from '../script/stage.ts'
import { dragNode } from './drag-node.ts'
import { followFocusCues } from './follow-cues.ts'
import { seeMedia } from './see-media.ts'
import { measureFirstPan, repeatSpacePans } from './space-pans.ts'
import { streamAnswer } from './stream-answer.ts'

/** What a person and the assistant do with a canvas, one after the other, each from the same view. */
export async function runV3({ canvas }: RunTurn): Promise<V3Run> {
  const { app, session } = canvas
  const view = session.sceneStore.getSnapshot().viewport
  const { gridSnapEnabled } = app.settings.getSnapshot().canvasTools

  async function inView<Result>(measure: (canvas: RunTurn['canvas']) => Promise<Result>): Promise<Result> {
    try {
      return await measure(canvas)
    } finally {
      showView(canvas, view)
      await rest(canvas)
    }
  }

  await rest(canvas)
  return {
    gridSnapEnabled,
    miniMapVisible: document.querySelector('.canvas-v3-minimap') !== null,
    ...(await inView(() => dragNode(canvas, gridSnapEnabled))),
    spacePanFirstPresentationMs: await inView(measureFirstPan),
    repeatedSpaceGestures: await inView(repeatSpacePans),
    assistantPresentationMetrics: await inView(streamAnswer),
    focusCueMetrics: await inView(followFocusCues),
    mediaVisualMetrics: await inView(seeMedia),
  }
}
