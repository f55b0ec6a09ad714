/*
 * Joins the main process's owner of canvas captures to a page shown in a test. An event sent to
 * the tab is checked, noted and answered by a reader of that canvas, and the answer returns as a
 * request from the same tab. Both directions go through `overWire`.
 */
import { onTestFinished } from 'vitest'
import {
  type QueryCaptureNeeds,
  registerAssistantCanvasQueryCaptureIpcV2,
} from '#main/assistant/context/cloud-captures/capture-owner.ts'
import { createCanvasReader } from '#pages/assistant/gateway/capture/canvas-reader.ts'
import { createCloudCaptures } from '#pages/assistant/gateway/capture/cloud-captures.ts'
import { cleanAssistantCanvasQueryCaptureEventV2, type CaptureEvent } from '#shared/assistant/formats/capture-events.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { overWire } from './canvas-capture.ts'
import type { showCanvas } from './shown-canvas.ts'

type ShownCanvas = Awaited<ReturnType<typeof showCanvas>>

/** Has a shown canvas answer cloud runs that read it. `answers` off stands for a page that hangs. */
export function connectCaptures(
  page: ShownCanvas,
  needs: Partial<QueryCaptureNeeds> & Pick<QueryCaptureNeeds, 'records'>,
  answers = true,
) {
  const { tab } = page
  const reader = createCanvasReader({
    ...page,
    getController: () => null,
    assertCurrent: () => {},
    readDraft: page.session.readDraft,
  })
  const answer = createCloudCaptures(reader)
  /** What the page was asked. */
  const heard: CaptureEvent['phase'][] = []
  // Has to be in place before `owner.attach`, so that no event goes to the sender's earlier
  // `send`.
  Object.assign(tab.event().sender, {
    send(_name: string, value: unknown) {
      const event = cleanAssistantCanvasQueryCaptureEventV2(overWire(value))
      // Noted before the check of `answers`, so a hanging page still shows what it was asked.
      heard.push(event.phase)
      if (answers)
        void answer(event).then(
          (response) =>
            response && tab.request(ASSISTANT_CHANNELS.answerAssistantCanvasQueryCaptureV2, overWire(response)),
        )
      return true
    },
  })
  const owner = registerAssistantCanvasQueryCaptureIpcV2({
    registrar: page.registrar,
    router: { hasSenderBinding: () => true },
    storage: page.storage,
    ...needs,
  })
  // Registers the cleanup with the running test, so this function must be called from within one.
  onTestFinished(owner.dispose)
  owner.attach(tab.event(), page.scope, 1)
  return { owner, heard }
}
