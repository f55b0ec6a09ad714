import { pause } from '#shared/kit/waiting.ts'
import type { V3Run } from '#shared/measuring/v3-report.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import type { RunTurn } from '../producers.ts'
import { rest, showView } from '../script/stage.ts'
import { dragNode } from './drag-node.ts'
import { followFocusCues } from './follow-cues.ts'
import { seeMedia } from './see-media.ts'
import { measureFirstPan, repeatSpacePans } from './space-pans.ts'
import { streamAnswer } from './stream-answer.ts'

/** Longer than a change waits to be saved, which the shell shows. */
const QUIET_MS = 1_500
const LONGEST_WAIT_MS = 10_000

/** Until the page has nothing more to say of what was done before. */
async function untilQuiet({ getCommits }: MeasuredCanvas): Promise<void> {
  const latest = performance.now() + LONGEST_WAIT_MS
  let commits: number
  do {
    commits = getCommits().total
    await pause(QUIET_MS)
  } while (getCommits().total !== commits && performance.now() < latest)
}

/** What a person and the assistant do with a canvas, one after the other, each from the same view. */
export async function runV3({ canvas }: RunTurn): Promise<V3Run> {
  const { app, session } = canvas
  const view = session.sceneStore.getSnapshot().viewport
  const { gridSnapEnabled } = app.settings.getSnapshot().canvasTools

  async function inView<Result>(measure: (canvas: MeasuredCanvas) => Promise<Result>): Promise<Result> {
    await untilQuiet(canvas)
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
    ...(await inView(() => dragNode(canvas))),
    spacePanFirstPresentationMs: await inView(measureFirstPan),
    repeatedSpaceGestures: await inView(repeatSpacePans),
    assistantPresentationMetrics: await inView(streamAnswer),
    focusCueMetrics: await inView(followFocusCues),
    mediaVisualMetrics: await inView(seeMedia),
  }
}
