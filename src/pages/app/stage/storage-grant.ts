import type { DesktopBridge } from '#shared/bridge/index.ts'
import { succeeded } from '../state/succeeded.ts'
import type { HandedCanvas } from './shown-canvas.ts'

export type GrantBridge = Pick<
  DesktopBridge,
  | 'activateCanvasStorageContext'
  | 'commitCanvasStorageContext'
  | 'finalizeManagedCanvasSwitch'
  | 'rollbackCanvasStorageContext'
  | 'keepCanvasOriginal'
  | 'finalizeCanvasCopy'
>

export function receiptOf({ awaited, identity }: HandedCanvas) {
  return awaited && { ...awaited, canvasId: identity.canvasId }
}

/** Moves the page's grant to a canvas that was handed to it. After a failure the earlier canvas still holds its own. */
export async function takeStorage(bridge: GrantBridge, handed: HandedCanvas, keepsOriginal: boolean): Promise<void> {
  const { switchId } = succeeded(
    await bridge.activateCanvasStorageContext({ activationId: handed.storageActivationId }),
  )
  try {
    if (keepsOriginal) succeeded(await bridge.keepCanvasOriginal({}))
    const receipt = receiptOf(handed)
    succeeded(
      await (handed.copied
        ? bridge.finalizeCanvasCopy(switchId, handed.copied)
        : receipt
          ? bridge.finalizeManagedCanvasSwitch(switchId, receipt)
          : bridge.commitCanvasStorageContext(switchId)),
    )
  } catch (error) {
    await bridge.rollbackCanvasStorageContext(switchId)
    throw error
  }
}
