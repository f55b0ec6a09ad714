/*
 * Turns the report on a canvas action into the frozen result that is kept for its owner. The
 * status decides the count, the fallback text and which facts serve as proof; the digest is taken
 * last, over the assembled members.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { isOneOf, pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import type { ProviderCanvasExecutionIntent } from '../plans/canvas-tool-intent.ts'
import type { ProviderCanvasToolReport } from '../plans/canvas-tool-report.ts'
import type { ToolOwnerResult } from '../schema/tool-owner.ts'

type Facts = Partial<Omit<ToolOwnerResult, 'resultDigest'>>

/**
 * The report's own summary wins if it is not empty. Otherwise the status picks the text:
 * "verified" with a count of 3 gives "已核对 3 个节点的画布变更。".
 */
function summaryOf({ mutationCount, status, summary }: ProviderCanvasToolReport): string {
  if (summary) return summary
  if (status === 'verified') return `已核对 ${mutationCount} 个节点的画布变更。`
  if (status === 'already-arranged') return '当前选择已经符合目标排列。'
  return status === 'recovery-required' ? '画布执行结果需要核对。' : '本次没有修改画布。'
}

/**
 * A verified change carries its receipt and undo facts, a mere reading its readback digest, and
 * the remaining statuses a reason code. Without that digest or code the result is an empty object,
 * so undoAvailable is left out as well.
 */
function proofOf(report: ProviderCanvasToolReport): Facts {
  const { canvasTransactionId: transactionId, code: reasonCode, readbackDigest, status } = report
  if (status === 'verified') {
    const { continuationContext, receiptId, undoRecovery } = report
    const proof = { receiptId, transactionId, readbackDigest, undoAvailable: true, undoRecovery, continuationContext }
    return proof as Facts
  }
  const isRead = isOneOf(status, ['already-arranged', 'recovery-required'])
  if (isRead) return readbackDigest ? { readbackDigest, undoAvailable: false } : {}
  return reasonCode ? { reasonCode, undoAvailable: false } : {}
}

/** The one result of a claimed action. Its digest also binds the report and the tool, which are not stored with it. */
export function createAssistantProviderCanvasOwnerResultV1(
  report: ProviderCanvasToolReport,
  { toolName: tool }: Pick<ProviderCanvasExecutionIntent, 'toolName'>,
): ToolOwnerResult {
  const { mutationCount, resultDigest: rendererResultDigest, status } = report
  // For "recovery-required" the count becomes null, even if the report says 2, because the number
  // of changes is not established.
  const core = withoutAbsent({
    status,
    mutationCount: status === 'recovery-required' ? null : mutationCount,
    summary: summaryOf(report),
    ...pickMembers(report, ['executionKey', 'intentDigest']),
    ...proofOf(report),
  })
  const bound = { ...core, rendererResultDigest, tool }
  return deepFreeze({ ...core, resultDigest: digest('assistant-provider-canvas-owner-result-v1', bound) })
}
