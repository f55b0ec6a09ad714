import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CopyReceipt } from '#shared/bridge/packages.ts'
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

/** A copy that was changed before anybody opened it cannot be acknowledged any more. It is a canvas all the same. */
async function commitCopy(bridge: GrantBridge, switchId: string, receipt: CopyReceipt) {
  const answer = await bridge.finalizeCanvasCopy(switchId, receipt)
  const isChanged = !answer.ok && (answer.status === 'blocked' || answer.status === 'blocked-evidence')
  return isChanged ? bridge.commitCanvasStorageContext(switchId) : answer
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
        ? commitCopy(bridge, switchId, handed.copied)
        : receipt
          ? bridge.finalizeManagedCanvasSwitch(switchId, receipt)
          : bridge.commitCanvasStorageContext(switchId)),
    )
  } catch (error) {
    await bridge.rollbackCanvasStorageContext(switchId)
    throw error
  }
}
