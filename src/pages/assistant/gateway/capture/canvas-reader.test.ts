/*
 * Checks that saveAndSettle waits for the canvas to settle after the save as well as before it.
 */
import { expect, it } from 'vitest'
import type { AssistantCanvasHost } from '../types.ts'
import { createCanvasReader } from './canvas-reader.ts'

it.each([true, false])(
  'is at rest again after its save, also when the user pans meanwhile (saved: %s)',
  async (isSaved) => {
    let isPanning = true
    const reader = createCanvasReader({
      host: {} as AssistantCanvasHost,
      getController: () => null,
      gateway: {
        markUnsaved: () => {},
        async waitForGenerationIdle() {
          isPanning = false
          return { ready: true, waited: true }
        },
      },
      assertCurrent: () => {},
      readDraft: () => ({}) as never,
      async save() {
        isPanning = true
        return isSaved
      },
    })
    // A failed save rejects with CANVAS_NOT_SAVED; that is swallowed here because only the state
    // afterwards is tested.
    await reader.saveAndSettle().catch(() => {})
    expect(isPanning).toBe(false)
  },
)
