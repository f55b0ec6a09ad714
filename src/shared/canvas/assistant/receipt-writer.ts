/*
 * Writes the receipt of one assistant step into the task ledger and brings the rest of the ledger
 * in line with it. A write first settles which proposal, step and execution key it is for, then
 * merges the options with the stored receipt of that key, and then updates the last result, the
 * pending action and the plan step. Receipts are kept newest first within a limit on count and on
 * undo bytes. Each change gives a new ledger; a write that may not apply returns the current one.
 */
import { utf8Length } from '#primitives'
import { withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { cutText, filled } from '../draft/fields.ts'
import {
  belongsToProposal,
  findExecutionReceipt,
  MAX_RECEIPT_SUMMARIES,
  RECEIPT_SUMMARY_LENGTH,
  receiptIdOf,
} from './execution-receipt.ts'
import { fallbackExecutionKey } from './proposal-identity.ts'
import { resolveActiveProposal, type AssistantProposal } from './proposals.ts'
import { emptyLedger } from './protocol-failures.ts'
import { receiptActionTypes, shortTexts } from './readers.ts'
import { ASSISTANT_EXECUTION_RECEIPT_LIMIT, cleanAssistantReceiptTargetIds } from './receipt-targets.ts'
import type {
  AssistantTaskLedger,
  ExecutionReceipt,
  ExecutionVerification,
  LastActionResult,
  PendingAction,
  ReceiptStatus,
  WorkflowPlan,
} from './types.ts'

/** Undo records hold whole nodes. Without this bound they alone could make the canvas file too large to read. */
export const MAX_UNDO_RECORD_BYTES = 4 * 1024 * 1024

/**
 * Only the status is required. What is left out comes from the proposal or the stored receipt, so
 * a later write can name just what changed.
 */
export interface ReceiptOptions {
  readonly status: ReceiptStatus
  readonly now?: number
  /** The ledger's active proposal unless given. */
  readonly proposal?: AssistantProposal
  readonly hostRoleId?: string
  readonly proposalId?: string
  readonly stepId?: string
  readonly executionKey?: string
  readonly expectedActionTypes?: readonly string[]
  readonly executedActionTypes?: readonly string[]
  readonly summaries?: readonly string[]
  readonly targets?: readonly string[]
  readonly sourceRoleId?: string
  readonly verification?: ExecutionVerification
  readonly correctionCount?: number
  readonly mutationUndo?: object
}

const PROGRESS: readonly ReceiptStatus[] = ['authorized', 'executing', 'blocked', 'verified']
const isFinal = ({ status }: ExecutionReceipt) => status === 'verified' || status === 'blocked'
/**
 * Keeps a late report from moving a step back: stored 'executing' with next 'authorized' stays
 * 'executing'.
 */
const furthest = (stored: ReceiptStatus | undefined, next: ReceiptStatus): ReceiptStatus =>
  stored && PROGRESS.indexOf(stored) > PROGRESS.indexOf(next) ? stored : next
/**
 * Blank texts are passed over, so ('  ', 'general') gives 'general'. With no text at all the
 * result is '', which callers test as missing.
 */
const firstText = (limit: number, ...texts: (string | undefined)[]): string =>
  cutText(texts.map((text) => text?.trim()).find(Boolean) ?? '', limit)

/** Weighing a frozen record once is enough; a ledger holds up to 129 of them. */
const weights = new WeakMap<object, number>()

function bytesOf(record: object | undefined): number {
  if (!record) return 0
  const known = weights.get(record)
  if (known !== undefined) return known
  const bytes = utf8Length(JSON.stringify(record))
  // A record that is not frozen can still grow, and a remembered weight would then be wrong, so it
  // is weighed each time.
  if (Object.isFrozen(record)) weights.set(record, bytes)
  return bytes
}

/** Drops the oldest receipts: those beyond the limit, and those whose undo records no longer fit. */
function retainedReceipts(newestFirst: readonly ExecutionReceipt[]): ExecutionReceipt[] {
  let undoBytes = 0
  return newestFirst.slice(0, ASSISTANT_EXECUTION_RECEIPT_LIMIT).filter(({ mutationUndo }, index) => {
    // The sum also counts records that are dropped. With undo records of 3, 2 and 1 MiB, the sums
    // are 3, 5 and 6, so only the first stays and no older undo survives a gap. Receipts without
    // an undo record add nothing and stay. The newest is kept even if it alone is over the bound,
    // so the latest write does not lose its receipt.
    undoBytes += bytesOf(mutationUndo)
    return !mutationUndo || index === 0 || undoBytes <= MAX_UNDO_RECORD_BYTES
  })
}

/** `receipt` as the newest, in the place of an earlier one with its key. */
export const withReceipt = (
  receipts: readonly ExecutionReceipt[] | undefined,
  receipt: ExecutionReceipt,
): ExecutionReceipt[] =>
  retainedReceipts([receipt, ...(receipts ?? []).filter(({ executionKey }) => executionKey !== receipt.executionKey)])

/** Adds or updates the receipt of one step. Verified and blocked are final: asking for another status does nothing. */
export function upsertExecutionReceipt(
  ledger: AssistantTaskLedger | null | undefined,
  options: ReceiptOptions,
): AssistantTaskLedger {
  const { now = Date.now(), verification } = options
  const current = ledger ?? emptyLedger(now)
  const active = options.proposal ?? resolveActiveProposal(current, now, options.hostRoleId)
  // A write under a key of its own must not settle the proposal that happens to wait for the user.
  const isMeant = options.proposal || !options.executionKey || active?.executionKey === options.executionKey
  const proposal = isMeant ? active : undefined
  const proposalId = firstText(160, options.proposalId, proposal?.proposalId)
  const stepId = firstText(80, options.stepId, proposal?.stepId)
  // Without a given key one is derived from the proposal and step, so repeated writes for the same
  // step can find the same receipt.
  const executionKey = firstText(
    160,
    options.executionKey,
    proposal?.executionKey,
    proposalId && fallbackExecutionKey(proposalId, stepId),
  )
  // Without a proposal id there is nothing to attach the receipt to. This also ends a write under
  // its own key that names no proposal.
  if (!proposalId || !executionKey) return current

  const stored = findExecutionReceipt(current, executionKey)
  // A key already used by another proposal or step must not have its receipt overwritten.
  if (stored && proposal && !belongsToProposal(stored, { proposalId, stepId })) return current
  // The same final status may be written again, for example to add a verification; the receipt
  // then keeps its id and creation time.
  if (stored && isFinal(stored) && stored.status !== options.status) return current

  const status = furthest(stored?.status, options.status)
  const sourceRoleId = firstText(80, options.sourceRoleId, proposal?.sourceRoleId, stored?.sourceRoleId, 'general')
  // Lists fall back on undefined or null only, so an empty list given on purpose replaces the
  // stored one. The correction count stays 1 once it has been 1. A canvas transaction can only be
  // carried over here, as the options have no field for it.
  const receipt = withoutAbsent<ExecutionReceipt>({
    id: stored?.id ?? receiptIdOf(executionKey),
    proposalId,
    executionKey,
    stepId: stepId || undefined,
    status,
    expectedActionTypes: receiptActionTypes(
      options.expectedActionTypes ?? proposal?.requiredActionTypes ?? stored?.expectedActionTypes,
    ),
    executedActionTypes: receiptActionTypes(options.executedActionTypes ?? stored?.executedActionTypes),
    summaries: shortTexts(options.summaries ?? stored?.summaries, RECEIPT_SUMMARY_LENGTH, MAX_RECEIPT_SUMMARIES),
    targets: filled(cleanAssistantReceiptTargetIds(options.targets ?? stored?.targets)),
    hostRoleId: firstText(80, options.hostRoleId, proposal?.hostRoleId, stored?.hostRoleId, sourceRoleId),
    sourceRoleId,
    correctionCount: (options.correctionCount ?? 0) >= 1 || stored?.correctionCount === 1 ? 1 : 0,
    createdAt: stored?.createdAt ?? now,
    updatedAt: now,
    verifiedAt: status === 'verified' ? (verification?.verifiedAt ?? stored?.verifiedAt ?? now) : undefined,
    verification: verification ?? stored?.verification,
    canvasTransaction: stored?.canvasTransaction,
    mutationUndo: (options.mutationUndo as UnknownRecord | undefined) ?? stored?.mutationUndo,
  })

  // The last result changes only when the receipt is final, so a step under way does not hide the
  // previous outcome. An 'authorized' or 'executing' receipt puts the ledger on 'waiting'.
  return withoutAbsent<AssistantTaskLedger>({
    ...current,
    executionReceipts: withReceipt(current.executionReceipts, receipt),
    lastActionResult: isFinal(receipt) ? resultOf(receipt, now) : current.lastActionResult,
    pending: settlePending(current.pending, receipt, proposal),
    workflowPlan: signPlanStep(current.workflowPlan, receipt, proposal),
    status: status === 'blocked' ? 'blocked' : status === 'verified' ? 'done' : 'waiting',
    updatedAt: now,
    version: 1,
  })
}

/**
 * Called for final receipts only, so whatever is not verified is blocked. A step blocked before
 * anything ran reports the expected actions instead, and takes `now` because a blocked receipt has
 * no verification time.
 */
function resultOf(receipt: ExecutionReceipt, now: number): LastActionResult {
  const { executedActionTypes, expectedActionTypes, status, summaries, targets, verifiedAt = now } = receipt
  return withoutAbsent<LastActionResult>({
    actionTypes: executedActionTypes.length > 0 ? executedActionTypes : expectedActionTypes,
    status: status === 'verified' ? 'done' : 'blocked',
    summaries,
    targets,
    verifiedAt,
  })
}

function settlePending(
  pending: PendingAction | undefined,
  receipt: ExecutionReceipt,
  proposal: AssistantProposal | undefined,
): PendingAction | undefined {
  if (!pending) return undefined
  // A pending action with another key is left alone unless it is itself the proposal being
  // settled; in that case it takes over the receipt's key.
  if (pending.executionKey !== receipt.executionKey && proposal?.kind !== 'pending-action') return pending
  return withoutAbsent<PendingAction>({
    ...pending,
    canonicalGoal: proposal?.canonicalGoal || pending.canonicalGoal || pending.sourceUserMessage,
    executionKey: receipt.executionKey,
    hostRoleId: receipt.hostRoleId,
    id: receipt.proposalId,
    parentWorkflowStepId: receipt.stepId ?? pending.parentWorkflowStepId,
    sourceRoleId: receipt.sourceRoleId,
    status: receipt.status,
  })
}

function signPlanStep(
  plan: WorkflowPlan | undefined,
  { executionKey }: ExecutionReceipt,
  proposal: AssistantProposal | undefined,
): WorkflowPlan | undefined {
  // The plan may have been replaced since the proposal was made, so its id must still match before
  // a step gets the key.
  if (proposal?.kind !== 'workflow-plan' || plan?.id !== proposal.proposalId) return plan
  const steps = plan.steps.map((step) => (step.id === proposal.stepId ? { ...step, executionKey } : step))
  return { ...plan, steps }
}
