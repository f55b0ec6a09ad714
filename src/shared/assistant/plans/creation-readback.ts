/*
 * Looks up a created node and its execution receipt in a draft, and returns them only when the
 * receipt proves that creation.
 */
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'

export interface CreationIdentity {
  readonly actionId: string
  readonly executionKey: string
  readonly nodeIdentity: string
}

export interface CreationReadback {
  readonly node: CanvasDraftNode
  readonly receipt: ExecutionReceipt
}

/** The node that an action has made, with its proof; null while either is missing, doubled or altered. */
export function findCreation(
  { assistantTaskLedger: ledger, nodes }: Pick<CanvasDraft, 'assistantTaskLedger' | 'nodes'>,
  { actionId, executionKey, nodeIdentity }: CreationIdentity,
): CreationReadback | null {
  const [node, ...namesakes] = nodes.filter(({ id }) => id === nodeIdentity)
  const receipts = ledger?.executionReceipts ?? []
  const [receipt, ...others] = receipts.filter(
    (each) => each.proposalId === actionId && each.executionKey === executionKey,
  )
  // Two nodes with one id, or two matching receipts, prove nothing, so neither is picked.
  if (!node || !receipt || namesakes.length + others.length > 0) return null
  const { canvasTransaction, status, verification } = receipt
  const isProof =
    status === 'verified' &&
    !!canvasTransaction &&
    verification?.status === 'verified' &&
    verification.mutationCount === 1 &&
    !!verification.evidence &&
    equalValues(verification.createdTargets, [nodeIdentity])
  // The receipt goes through normalization alone. If that drops or alters it, the comparison below
  // fails and the result is null. A receipt was found, so the ledger exists here.
  const [normal] =
    normalizeTaskLedger({ version: 1, updatedAt: ledger!.updatedAt, executionReceipts: [receipt] })
      ?.executionReceipts ?? []
  // Receipts without warnings may lack the list.
  const written = { ...receipt, verification: { warnings: [], ...verification } }
  // The caller gets the normalized receipt, which has a warnings list even where the stored one
  // lacks it.
  return isProof && equalValues(normal, written) ? { node, receipt: normal! } : null
}
