import { codedError } from '#shared/kit/errors.ts'
import type { FocusCueHost } from '../requests/focus-cues.ts'
import { saveWhile, type SaveContext } from '../requests/save-steps.ts'
import type { AssistantCanvasCapture, AssistantCanvasHost, CanvasRuntimeGateway } from '../types.ts'
import { createCanvasCapture } from './canvas-capture.ts'

export interface CanvasReaderNeeds extends SaveContext, Pick<FocusCueHost, 'getController'> {
  readonly gateway: Pick<CanvasRuntimeGateway, 'markUnsaved'>
  readonly host: AssistantCanvasHost
}

export type CanvasReader = ReturnType<typeof createCanvasReader>

/** Takes pictures of the shown canvas; a picture of another one fails. */
export function createCanvasReader(needs: CanvasReaderNeeds) {
  const { gateway, getController, host } = needs
  const capture = createCanvasCapture()
  let wasSavedWhole = false

  function look(workflowScopeKey: string): AssistantCanvasCapture {
    const captured = capture(host, workflowScopeKey)
    if (!captured) throw codedError('RENDERER_SCOPE_CHANGED')
    return captured
  }

  return Object.freeze({
    capture,
    look,
    /** Changes are planned on the saved file. Opening a canvas may have mended what the file still holds. */
    async lookAtSaved(workflowScopeKey: string): Promise<AssistantCanvasCapture> {
      getController()?.settleBeforeOperation()
      if (!wasSavedWhole) gateway.markUnsaved()
      wasSavedWhole = (await saveWhile(needs, () => true)) === 'saved'
      if (!wasSavedWhole) throw codedError('CANVAS_NOT_SAVED')
      return look(workflowScopeKey)
    },
  })
}
