import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import type { AssistantCanvasHost } from '../types.ts'

export interface CreationReference {
  readonly workflowScopeKey: string
  readonly actionId: string
  readonly executionKey: string
  readonly nodeIdentity: string
}

/** The node that a cloud run has made, with its proof; null while either is missing or altered. */
export function readAssistantCreationReadbackV2(
  host: AssistantCanvasHost,
  { actionId, executionKey, nodeIdentity, workflowScopeKey }: CreationReference,
): { readonly node: CanvasDraftNode; readonly receipt: ExecutionReceipt } | null {
  if (host.getAssistantCanvasScope?.()?.workflowScopeKey !== workflowScopeKey) return null
  const { assistantTaskLedger: ledger, nodes } = host.getDraft()
  const [node, ...namesakes] = nodes.filter(({ id }) => id === nodeIdentity)
  const receipts = ledger?.executionReceipts ?? []
  const [receipt, ...others] = receipts.filter(
    (each) => each.proposalId === actionId && each.executionKey === executionKey,
  )
  if (!node || !receipt || namesakes.length + others.length > 0) return null
  const { canvasTransaction, status, verification } = receipt
  const isProof =
    status === 'verified' &&
    !!canvasTransaction &&
    verification?.status === 'verified' &&
    verification.mutationCount === 1 &&
    !!verification.evidence &&
    equalValues(verification.createdTargets, [nodeIdentity])
  const [normal] =
    normalizeTaskLedger({ version: 1, updatedAt: ledger!.updatedAt, executionReceipts: [receipt] })
      ?.executionReceipts ?? []
  return isProof && equalValues(normal, receipt) ? { node, receipt } : null
}
