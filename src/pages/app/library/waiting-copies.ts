import type { CopiedCanvas, CopyReceipt } from '#shared/bridge/packages.ts'

export type WaitingCopies = ReturnType<typeof createWaitingCopies>

/** The copies in projects that may not have been shown yet: whoever opens one acknowledges it, as often as it may be. */
export function createWaitingCopies() {
  const receipts = new Map<string, CopyReceipt>()
  const keyOf = (folderPath: string, canvasId: string) => JSON.stringify([folderPath, canvasId])
  return Object.freeze({
    note({ recoveryId: transactionId, locator, primaryDigest = '' }: CopiedCanvas): void {
      const { projectId, canvasId: workflowId } = locator
      if (projectId) receipts.set(keyOf(projectId, workflowId), { transactionId, workflowId, primaryDigest })
    },
    receiptFor: (folderPath: string, canvasId: string) => receipts.get(keyOf(folderPath, canvasId)),
  })
}
