/*
 * Decides whether the result of an earlier assistant step is still on the canvas, so that the step
 * is neither repeated nor wrongly taken as done. The checks run from cheap to costly: proof of
 * execution, known targets, their presence, their kind, and last a fingerprint of the canvas
 * compared with the stored one. The first that fails gives the reason and its sentence for the
 * user. Nothing here changes the draft or the receipt.
 */
import { unique } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import type { CanvasDraft } from '../types.ts'
import {
  boundedTargetIds,
  buildAssistantExecutionPostStateEvidenceForVersion,
  isPostStateEvidence,
  uniqueStrings,
} from './post-state.ts'
import type { ExecutionReceipt, ReceiptActionType } from './types.ts'

const MISSING_RESULT = '这一步以前执行过，但现在画布上找不到对应结果。我没有自动重做，请重新发起这一步。'
const SUMMARIES = {
  'missing-action-proof': MISSING_RESULT,
  'missing-stable-target': MISSING_RESULT,
  'target-missing': MISSING_RESULT,
  'target-type-mismatch': MISSING_RESULT,
  'missing-post-state-proof': '这一步以前有执行记录，但缺少可核对的画布结果证明。我没有自动重做，请重新发起这一步。',
  'post-state-mismatch':
    '这一步以前执行过，但画布上的对应内容、关系或位置后来发生了变化。我没有自动重做，请重新发起这一步。',
} as const
const STILL_CURRENT = '已重新确认画布上的对应结果，这一步不会重复执行。'

export interface ReceiptCheck {
  readonly current: boolean
  readonly reason: 'current' | keyof typeof SUMMARIES
  readonly stableTargetIds: readonly string[]
  /** A sentence for the user. */
  readonly summary: string
}

type CheckedDraft = Pick<CanvasDraft, 'nodes' | 'edges' | 'groups'>

/**
 * Targets that the verification saw change win; the receipt's own list serves only when there are
 * none.
 */
const stableTargetsOf = ({ verification, targets }: ExecutionReceipt): string[] =>
  uniqueStrings(verification?.changedTargets.length ? verification.changedTargets : (targets ?? []))

const actionTypesOf = ({ expectedActionTypes, executedActionTypes, verification }: ExecutionReceipt) =>
  unique([...expectedActionTypes, ...executedActionTypes, ...(verification?.actionTypes ?? [])])

/** The targets still have the kind that the receipt's actions produce. */
export function checkReceiptTargetTypes(
  draft: CheckedDraft,
  receipt: ExecutionReceipt,
  targetIds: readonly string[],
): boolean {
  const types = actionTypesOf(receipt)
  const has = (...wanted: ReceiptActionType[]) => wanted.some((type) => types.includes(type))
  // Table actions are looked at first, so a receipt with both table and group actions is checked
  // for a table only. One matching target is enough, because the others may be of another kind,
  // such as edges.
  if (has('v2_create_table_node', 'v2_update_table_rows')) {
    return draft.nodes.some(({ id, type }) => type === NODE_TYPES.table && targetIds.includes(id))
  }
  if (has('v2_create_asset_group_from_table_row', 'v2_update_group_category')) {
    return draft.groups.some(({ id }) => targetIds.includes(id))
  }
  return true
}

/** Whether the canvas still holds what the receipt proves. Then its step is done and must not be repeated. */
export function verifyReceiptCurrent(draft: CheckedDraft, receipt: ExecutionReceipt): ReceiptCheck {
  const { executedActionTypes, status, summaries, verification } = receipt
  // Both the receipt and its verification must say 'verified', and at least one action must have
  // run.
  const hasActionProof = status === 'verified' && verification?.status === 'verified' && executedActionTypes.length > 0
  const stableTargetIds = hasActionProof ? stableTargetsOf(receipt) : []
  const fail = (reason: keyof typeof SUMMARIES): ReceiptCheck => ({
    current: false,
    reason,
    stableTargetIds,
    summary: SUMMARIES[reason],
  })
  if (!hasActionProof) return fail('missing-action-proof')
  // An empty list has to stop here: `every` is true for no items, so the presence check below
  // would pass without looking at anything.
  if (stableTargetIds.length === 0) return fail('missing-stable-target')

  const isOnCanvas = (id: string) =>
    [draft.nodes, draft.edges, draft.groups].some((items: readonly { readonly id: string }[]) =>
      items.some((item) => item.id === id),
    )
  // Removing a created node leaves its target rightly gone, so such a receipt skips this check. It
  // still has to pass the fingerprint comparison.
  if (!actionTypesOf(receipt).includes('v2_remove_created_node') && !stableTargetIds.every(isOnCanvas)) {
    return fail('target-missing')
  }
  if (!checkReceiptTargetTypes(draft, receipt, stableTargetIds)) return fail('target-type-mismatch')

  const { evidence } = verification
  // The proof must cover as many targets as the bounded list holds now; otherwise the two
  // fingerprints would describe different sets.
  if (!isPostStateEvidence(evidence) || evidence.postStateTargetCount !== boundedTargetIds(stableTargetIds).length) {
    return fail('missing-post-state-proof')
  }
  const actionTypes = verification.actionTypes.length > 0 ? verification.actionTypes : executedActionTypes
  // Rebuilds the evidence from the present draft under the proof version the receipt was written
  // with, so that a difference comes from the canvas and not from another way of computing it.
  const now = buildAssistantExecutionPostStateEvidenceForVersion(
    { draft, actionTypes, stableTargetIds },
    evidence.postStateProofVersion,
  )
  if (now.postStateFingerprint !== evidence.postStateFingerprint) return fail('post-state-mismatch')
  return { current: true, reason: 'current', stableTargetIds, summary: summaries[0] ?? STILL_CURRENT }
}
