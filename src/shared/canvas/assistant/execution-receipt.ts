/*
 * Rebuilds execution receipts from unknown stored data and finds them again in a ledger. A receipt
 * lacking a readable identity, status or time is dropped whole, while its optional parts are read
 * on their own and left out when they fail. Verification and canvas transaction have their own
 * readers, and the transaction is also checked against the key of the receipt around it. Lookup
 * goes by execution key and can further demand a given proposal and step.
 */
import { sha256 } from '#primitives'
import { asList, asRecord, clamp, isFiniteNumber, withoutAbsent } from '#shared/kit/values.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { choice, filled, positive } from '../draft/fields.ts'
import { identifier, objectId, receiptActionTypes, shortTexts, wholeNumber } from './readers.ts'
import { ASSISTANT_EXECUTION_RECEIPT_LIMIT, cleanAssistantReceiptTargetIds } from './receipt-targets.ts'
import type {
  AssistantTaskLedger,
  CanvasTransactionRef,
  ExecutionReceipt,
  ExecutionVerification,
  VerificationEvidence,
} from './types.ts'

// A receipt that this system wrote comes back unchanged: the proof on the saved file compares it to the byte.

const MAX_MUTATION_COUNT = 16_384
const MAX_EVIDENCE_TEXT = 160
export const RECEIPT_SUMMARY_LENGTH = 320
export const MAX_RECEIPT_SUMMARIES = 8
const STATUSES = ['authorized', 'executing', 'verified', 'blocked'] as const

/**
 * Derived from the key alone, so the same execution yields the same receipt id each time.
 */
export const receiptIdOf = (executionKey: string): string => `assistant-receipt-${executionKey}`

/** An undo writes a receipt of its own, under a key that a repeated request finds again. */
export const undoExecutionKey = (undoTransactionId: string): string => `assistant-undo-${sha256(undoTransactionId)}`

function readEvidence(value: unknown): VerificationEvidence | undefined {
  const proofs = Object.entries(asRecord(value)).filter((entry): entry is [string, boolean | number | string] => {
    const [key, proof] = entry
    // Nested values and NaN are dropped. Text above 160 characters is dropped too, not shortened,
    // since a cut proof could no longer equal the value it is compared with.
    const isFlat =
      typeof proof === 'boolean' ||
      isFiniteNumber(proof) ||
      (typeof proof === 'string' && proof.length <= MAX_EVIDENCE_TEXT)
    return isFlat && identifier(key, 80) !== undefined
  })
  return proofs.length > 0 ? Object.fromEntries(proofs) : undefined
}

export function normalizeExecutionVerification(value: unknown): ExecutionVerification | undefined {
  const verification = asRecord(value)
  const status = choice(verification.status, ['verified', 'not-verified'])
  const verifiedAt = positive(verification.verifiedAt)
  if (!status || !verifiedAt) return undefined
  // The count is truncated and held within bounds: 2.9 becomes 2, -3 becomes 0 and 20000 becomes
  // 16384. An unreadable count reads as 0 and does not reject the verification.
  const count = verification.mutationCount
  return withoutAbsent<ExecutionVerification>({
    status,
    verifiedAt,
    mutationCount: isFiniteNumber(count) ? clamp(Math.trunc(count), 0, MAX_MUTATION_COUNT) : 0,
    actionTypes: receiptActionTypes(verification.actionTypes),
    changedTargets: cleanAssistantReceiptTargetIds(verification.changedTargets),
    createdTargets: cleanAssistantReceiptTargetIds(verification.createdTargets),
    evidence: readEvidence(verification.evidence),
    warnings: shortTexts(verification.warnings, 240, 8),
  })
}

function readCanvasTransaction(value: unknown, receiptKey: string): CanvasTransactionRef | undefined {
  const transaction = asRecord(value)
  const transactionId = identifier(transaction.transactionId)
  const baseRevision = wholeNumber(transaction.baseRevision)
  const nextRevision = wholeNumber(transaction.nextRevision)
  // A transaction advances the canvas by exactly one revision: 7 to 8 passes, 7 to 9 does not. The
  // base is compared with undefined because a falsy test would also refuse revision 0.
  if (!transactionId || baseRevision === undefined || nextRevision !== baseRevision + 1) return undefined
  // Keeps a transaction that belongs to another execution from being attached to this receipt.
  if (transaction.executionKey !== receiptKey) return undefined
  return { transactionId, executionKey: receiptKey, baseRevision, nextRevision }
}

export function normalizeExecutionReceipt(value: unknown): ExecutionReceipt | undefined {
  const receipt = asRecord(value)
  const [id, executionKey] = [identifier(receipt.id), identifier(receipt.executionKey)]
  const proposalId = objectId(receipt.proposalId, 180)
  const [hostRoleId, sourceRoleId] = [objectId(receipt.hostRoleId, 80), objectId(receipt.sourceRoleId, 80)]
  const [createdAt, updatedAt] = [positive(receipt.createdAt), positive(receipt.updatedAt)]
  const status = choice(receipt.status, STATUSES)
  if (!id || !proposalId || !executionKey || !hostRoleId || !sourceRoleId) return undefined
  if (!createdAt || !updatedAt || !status) return undefined
  // The correction count is reduced to whether a correction took place, so 3 becomes 1 and 0.5
  // becomes 0. The undo record is passed on as the same object once it proves to be a plain one;
  // its contents are not examined here.
  return withoutAbsent<ExecutionReceipt>({
    id,
    proposalId,
    executionKey,
    stepId: objectId(receipt.stepId, 80),
    status,
    expectedActionTypes: receiptActionTypes(receipt.expectedActionTypes),
    executedActionTypes: receiptActionTypes(receipt.executedActionTypes),
    summaries: shortTexts(receipt.summaries, RECEIPT_SUMMARY_LENGTH, MAX_RECEIPT_SUMMARIES),
    targets: filled(cleanAssistantReceiptTargetIds(receipt.targets)),
    hostRoleId,
    sourceRoleId,
    correctionCount: isFiniteNumber(receipt.correctionCount) && receipt.correctionCount >= 1 ? 1 : 0,
    createdAt,
    updatedAt,
    verifiedAt: positive(receipt.verifiedAt),
    verification: normalizeExecutionVerification(receipt.verification),
    canvasTransaction: readCanvasTransaction(receipt.canvasTransaction, executionKey),
    mutationUndo: isPlainObject(receipt.mutationUndo) ? receipt.mutationUndo : undefined,
  })
}

/**
 * Cutting comes after reading, so malformed entries take up no places under the limit. The front
 * of the list survives.
 */
export const readExecutionReceipts = (value: unknown): ExecutionReceipt[] =>
  asList(value)
    .flatMap((receipt) => normalizeExecutionReceipt(receipt) ?? [])
    .slice(0, ASSISTANT_EXECUTION_RECEIPT_LIMIT)

export interface ProposalStepRef {
  readonly proposalId: string
  readonly stepId?: string
}

/**
 * A missing step id equals an empty one, so a receipt without a step matches a proposal without a
 * step, but not one that names a step.
 */
export const belongsToProposal = (receipt: ExecutionReceipt, { proposalId, stepId }: ProposalStepRef): boolean =>
  receipt.proposalId === proposalId && (receipt.stepId ?? '') === (stepId ?? '')

export function findExecutionReceipt(
  ledger: AssistantTaskLedger | null | undefined,
  executionKey: string,
  proposal?: ProposalStepRef,
): ExecutionReceipt | undefined {
  // The first receipt with the key is the sole candidate. If it belongs to another proposal the
  // answer is undefined, and the search does not go on to later entries.
  const receipt = ledger?.executionReceipts?.find((each) => each.executionKey === executionKey)
  return receipt && (!proposal || belongsToProposal(receipt, proposal)) ? receipt : undefined
}
