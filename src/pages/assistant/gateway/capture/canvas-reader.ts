import { codedError } from '#shared/kit/errors.ts'
import type { FocusCueHost } from '../requests/focus-cues.ts'
import { saveWhile, type SaveContext } from '../requests/save-steps.ts'
import type { AssistantCanvasCapture, AssistantCanvasHost, CanvasRuntimeGateway } from '../types.ts'
import { createCanvasCapture } from './canvas-capture.ts'

export interface CanvasReaderNeeds extends SaveContext, Pick<FocusCueHost, 'getController'> {
  readonly gateway: Pick<CanvasRuntimeGateway, 'markUnsaved' | 'waitForGenerationIdle'>
  readonly host: AssistantCanvasHost
}

const MAX_LOOKS = 3

/** Ends the assistant's own move of the camera, and waits until the user is through with a gesture. */
export function settleCanvas({ gateway, getController }: Pick<CanvasReaderNeeds, 'gateway' | 'getController'>) {
  getController()?.settleBeforeOperation()
  return gateway.waitForGenerationIdle()
}

export type CanvasReader = ReturnType<typeof createCanvasReader>

/** Takes pictures of the shown canvas; a picture of another one fails. */
export function createCanvasReader(needs: CanvasReaderNeeds) {
  const { gateway, host } = needs
  const capture = createCanvasCapture()
  let wasSavedWhole = false

  function look(workflowScopeKey: string): AssistantCanvasCapture {
    const captured = capture(host, workflowScopeKey)
    if (!captured) throw codedError('RENDERER_SCOPE_CHANGED')
    return captured
  }

  /** Changes are planned on the saved file. Opening a canvas may have mended what the file still holds. */
  async function saveWhole(): Promise<{ readonly ready: boolean }> {
    const settled = await settleCanvas(needs)
    if (!wasSavedWhole) gateway.markUnsaved()
    wasSavedWhole = (await saveWhile(needs, () => true)) === 'saved'
    if (!wasSavedWhole) throw codedError('CANVAS_NOT_SAVED')
    return settled
  }

  return Object.freeze({
    capture,
    look,
    /** For a picture that is taken right after: the user may have begun to pan during the save. */
    async saveAndSettle(): Promise<void> {
      await saveWhole().finally(() => settleCanvas(needs))
    },
    async lookAtSaved(workflowScopeKey: string): Promise<AssistantCanvasCapture> {
      for (let looks = 1; ; looks += 1) {
        const { ready } = await saveWhole()
        const captured = look(workflowScopeKey)
        // No change can be bound to a picture of a gesture, and one may have begun during the save.
        if (!ready || captured.projection.interactionKind === 'idle' || looks === MAX_LOOKS) return captured
      }
    },
  })
}
