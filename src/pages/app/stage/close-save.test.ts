/*
 * Drives the page's answer to a close request through a fake bridge: each row gives the action,
 * whether the save succeeds, whether a picture is being edited, and the expected ok.
 */
import { expect, it, vi } from 'vitest'
import type { CloseAction, CloseSaveRequest } from '#shared/bridge/close-save.ts'
import { type CloseSaveBridge, createCloseSave } from './close-save.ts'

it.each<[CloseAction | undefined, boolean, boolean, boolean]>([
  ['exit', true, false, true],
  ['exit', false, false, false],
  ['exit', true, true, false],
  // A restart or an update.
  [undefined, true, true, false],
  ['hide', true, true, true],
])('lets the window go on "%s" when the canvas is saved (%s) and a picture is not (%s): %s', async (...row) => {
  const [action, saved, editing, ok] = row
  let request!: (request: CloseSaveRequest) => void
  const completeCloseSave = vi.fn()
  // createCloseSave registers its listener while it is being created, so `request` is set before
  // the test calls it.
  const bridge = { onCloseSaveRequest: (listener: typeof request) => void (request = listener), completeCloseSave }
  createCloseSave(
    { ...bridge, onCloseSaveDecision: vi.fn(), onCloseSaveSettled: vi.fn() } as never as CloseSaveBridge,
    {
      save: async () => saved,
      isEditingPicture: () => editing,
    },
  )
  // Without an action the key is absent, so no delayed view is scheduled.
  request({ requestId: 'a', timeoutMs: 1, ...(action && { action }) })
  await vi.waitFor(() => expect(completeCloseSave).toHaveBeenCalledWith({ requestId: 'a', ok }))
})
