/*
 * Brings together what a measurement rests on before the window opens: the local canvas, the
 * digest of the shipped media and the formal session. A refusal from the switches is thrown first,
 * before a canvas is loaded, and the session can be bound only after the canvas, since binding
 * compares the two.
 */
import { codedError } from '#shared/kit/errors.ts'
import { loadLocalWorkflowPerformanceSource, type LocalWorkflowSource } from '../source/local-source.ts'
import { digestShippedMedia } from '../source/shipped-media.ts'
import { bindCanvasFormalSessionToLocalWorkflow, type BoundFormalSession } from './formal-session.ts'
import type { CanvasPerformanceOptions } from './options.ts'

/** What is measured, as it was before the window opened. */
export interface MeasuredSource {
  /** Null: the page makes its canvas itself. */
  readonly workflow: LocalWorkflowSource | null
  readonly shippedMedia: Awaited<ReturnType<typeof digestShippedMedia>>
  readonly formalSession: BoundFormalSession | null
}

function bindSession(
  options: CanvasPerformanceOptions,
  workflow: LocalWorkflowSource | null,
): BoundFormalSession | null {
  // The options leave a profile undefined when its switch is absent, so the defaults are filled in
  // here. A session planned for `normal-sidebar` without a layout switch is compared with
  // `canvas-only` and fails.
  const { formalSession, windowProfile = 'fixed-1500', layoutProfile = 'canvas-only' } = options
  if (!formalSession) return null
  if (!workflow) throw codedError('FORMAL_SESSION_WITHOUT_WORKFLOW')
  const bound = bindCanvasFormalSessionToLocalWorkflow(formalSession, workflow)
  if (bound.windowProfile !== windowProfile || bound.layoutProfile !== layoutProfile) {
    throw codedError('FORMAL_SESSION_PROFILE_MISMATCH')
  }
  return bound
}

/** Throws what ends the start: nothing is measured under conditions that were not asked for. */
export async function prepareMeasurement(
  options: CanvasPerformanceOptions,
  applicationRoot: string,
): Promise<MeasuredSource> {
  if (options.refusal) throw options.refusal
  const workflow = options.workflowPath ? await loadLocalWorkflowPerformanceSource(options.workflowPath) : null
  const formalSession = bindSession(options, workflow)
  return { workflow, shippedMedia: await digestShippedMedia(applicationRoot), formalSession }
}
