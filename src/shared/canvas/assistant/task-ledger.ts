/*
 * Rebuilds a whole task ledger from stored data of unknown shape. Each part goes to its own
 * reader, which checks, cuts or defaults its fields and gives undefined when the part cannot be
 * used; those parts are then left out. Only a missing ledger time refuses the whole. The readers
 * here cover source reads, artifacts, work state and the last result, while receipts, plans,
 * failures and runs are read by their own modules.
 */
import { asList, asRecord, choiceOr, isRecord, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { orNull } from '#shared/kit/records.ts'
import { clonePlainData, filled, onlyTrue, positive } from '../draft/fields.ts'
import { readExecutionReceipts, RECEIPT_SUMMARY_LENGTH, MAX_RECEIPT_SUMMARIES } from './execution-receipt.ts'
import { normalizeHarnessRun } from './harness-run.ts'
import { normalizePendingAction } from './pending-action.ts'
import { readProtocolFailures } from './protocol-failures.ts'
import { READ_SCOPES } from './quick-actions.ts'
import { objectId, receiptActionTypes, shortText, shortTexts } from './readers.ts'
import { normalizeRunStore } from './thread-runs/run-store.ts'
import type {
  AnalysisArtifact,
  AssistantTaskLedger,
  CurrentWorkState,
  LastActionResult,
  SourceReadReceipt,
} from './types.ts'
import { normalizeWorkflowPlan } from './workflow-plan.ts'

const MAX_SOURCE_READS = 64
const MAX_ARTIFACTS = 64
const MAX_TARGETS = 512
const MAX_RUN_REQUESTS = 12
const LEDGER_STATUSES = ['idle', 'waiting', 'done', 'blocked'] as const
const WORK_PHASES = ['idle', 'planning', 'reading', 'executing', 'waiting-confirmation', 'blocked', 'done'] as const

/**
 * Blank entries are dropped before the limit counts, so these are the first eight usable ids, each
 * cut to 160 characters.
 */
const recordIds = (value: unknown) => filled(shortTexts(value, 160, 8))
const plainRecord = (value: unknown): UnknownRecord | undefined => {
  // The check is made on the copy, so a value whose copy is not a record is dropped too.
  const copy = clonePlainData(value)
  return isRecord(copy) ? copy : undefined
}

export function normalizeSourceReadReceipt(value: unknown): SourceReadReceipt | undefined {
  const read = asRecord(value)
  const [id, sourceId, sourceAlias] = [
    shortText(read.id, 160),
    shortText(read.sourceId, 160),
    shortText(read.sourceAlias, 80),
  ]
  const sourceVersionMarker = shortText(read.sourceVersionMarker, 160)
  const createdAt = positive(read.createdAt)
  // Without its ids, version marker or time, a read could not be tied to one version of a source,
  // so no defaults are put in for these.
  if (!id || !sourceId || !sourceAlias || !sourceVersionMarker || !createdAt) return undefined
  // Defaults claim the least: an unknown scope becomes 'unavailable', and any delivery status but
  // 'delivered' becomes 'available'. A damaged entry therefore never counts as content that
  // reached the model.
  return withoutAbsent<SourceReadReceipt>({
    id,
    sourceId,
    sourceAlias,
    sourceTitle: shortText(read.sourceTitle, 160) ?? '',
    sourceVersionMarker,
    sourceKind: shortText(read.sourceKind, 40) ?? 'unknown',
    readScope: choiceOr(read.readScope, READ_SCOPES, 'unavailable'),
    createdAt,
    characterCount: positive(read.characterCount),
    excerptCharacterCount: positive(read.excerptCharacterCount),
    deliveredAt: positive(read.deliveredAt),
    deliveryStatus: read.deliveryStatus === 'delivered' ? 'delivered' : 'available',
    roleId: shortText(read.roleId, 80),
    workflowId: shortText(read.workflowId, 160),
    summary: shortText(read.summary, 300),
    stale: onlyTrue(read.stale),
  })
}

export function normalizeAnalysisArtifact(value: unknown): AnalysisArtifact | undefined {
  const artifact = asRecord(value)
  const [id, title] = [shortText(artifact.id, 160), shortText(artifact.title, 160)]
  const [createdAt, updatedAt] = [positive(artifact.createdAt), positive(artifact.updatedAt)]
  // Both times are needed; a missing update time is not filled from the creation time.
  if (!id || !title || !createdAt || !updatedAt) return undefined
  // Kind and status are free text here, not chosen from a list, so an unfamiliar value is kept up
  // to 40 characters. Only a missing one gets the default.
  return withoutAbsent<AnalysisArtifact>({
    id,
    title,
    kind: shortText(artifact.kind, 40) ?? 'note',
    status: shortText(artifact.status, 40) ?? 'written',
    createdAt,
    updatedAt,
    sourceReceiptIds: recordIds(artifact.sourceReceiptIds),
    summary: shortText(artifact.summary, 300),
    targetId: shortText(artifact.targetId, 160),
  })
}

export function normalizeCurrentWorkState(value: unknown): CurrentWorkState | undefined {
  const state = asRecord(value)
  const updatedAt = positive(state.updatedAt)
  // The time is the one required field. A state with nothing else readable is still kept, with
  // phase 'idle'.
  if (!updatedAt) return undefined
  return withoutAbsent<CurrentWorkState>({
    updatedAt,
    phase: choiceOr(state.phase, WORK_PHASES, 'idle'),
    objective: shortText(state.objective, 260),
    nextAction: shortText(state.nextAction, 260),
    staleReason: shortText(state.staleReason, 260),
    currentStepId: objectId(state.currentStepId, 120),
    needsUserInput: onlyTrue(state.needsUserInput),
    sourceReceiptIds: recordIds(state.sourceReceiptIds),
    artifactIds: recordIds(state.artifactIds),
  })
}

function readLastActionResult(value: unknown): LastActionResult | undefined {
  // Needed because the fields below have defaults: without this guard, a ledger with no last
  // result would gain an 'idle' one with empty lists.
  if (!isRecord(value)) return undefined
  // Action types outside the known receipt types are filtered out one by one, so the result can
  // remain with an empty list. Run requests are kept as plain records without a check of their
  // fields, at most twelve.
  return withoutAbsent<LastActionResult>({
    actionTypes: receiptActionTypes(value.actionTypes),
    status: choiceOr(value.status, LEDGER_STATUSES, 'idle'),
    summaries: shortTexts(value.summaries, RECEIPT_SUMMARY_LENGTH, MAX_RECEIPT_SUMMARIES),
    targets: filled(shortTexts(value.targets, 512, MAX_TARGETS)),
    runRequests: filled(
      asList(value.runRequests)
        .flatMap<UnknownRecord>((request) => plainRecord(request) ?? [])
        .slice(0, MAX_RUN_REQUESTS),
    ),
    verifiedAt: positive(value.verifiedAt),
  })
}

/** Gives null only for a ledger without a time. Each part that cannot be read is left out by itself. */
export function normalizeTaskLedger(stored: unknown): AssistantTaskLedger | null {
  const ledger = asRecord(stored)
  const updatedAt = positive(ledger.updatedAt)
  // A value that is not a record at all ends here too, as it has no time to read.
  if (!updatedAt) return null
  const kernel = asRecord(ledger.threadKernel)
  // Reads first and cuts afterwards, so unreadable entries take no place: of 70 stored with 10
  // bad, all 60 good ones stay. Nothing is sorted, so beyond the limit it is the stored order that
  // decides which are kept.
  const list = <Item>(value: unknown, read: (item: unknown) => Item | undefined, limit: number) =>
    filled(
      asList(value)
        .flatMap((item) => read(item) ?? [])
        .slice(0, limit),
    )
  // The run store is read only for kernel version 2 with a scope, and a null result leaves out the
  // kernel alone. It gets the ledger's own time as `now`, not the clock, so when the ledger is
  // read does not enter into it.
  return withoutAbsent<AssistantTaskLedger>({
    version: 1,
    updatedAt,
    status: choiceOr(ledger.status, LEDGER_STATUSES, 'idle'),
    goal: shortText(ledger.goal, 360),
    lastUserMessage: shortText(ledger.lastUserMessage, 360),
    lastModelReply: shortText(ledger.lastModelReply, 600),
    lastReusablePrompt: shortText(ledger.lastReusablePrompt, 2000),
    plan: filled(shortTexts(ledger.plan, 180, 8)),
    currentWorkState: normalizeCurrentWorkState(ledger.currentWorkState),
    pending: normalizePendingAction(ledger.pending),
    workflowPlan: normalizeWorkflowPlan(ledger.workflowPlan),
    preflightPlan: plainRecord(ledger.preflightPlan),
    lastActionResult: readLastActionResult(ledger.lastActionResult),
    executionReceipts: filled(readExecutionReceipts(ledger.executionReceipts)),
    protocolFailures: filled(readProtocolFailures(ledger.protocolFailures)),
    sourceReadReceipts: list(ledger.sourceReadReceipts, normalizeSourceReadReceipt, MAX_SOURCE_READS),
    analysisArtifacts: list(ledger.analysisArtifacts, normalizeAnalysisArtifact, MAX_ARTIFACTS),
    harnessRun: normalizeHarnessRun(ledger.harnessRun),
    threadKernel:
      kernel.version === 2 && kernel.scope
        ? (orNull(() => normalizeRunStore(kernel, { canvasScope: kernel.scope, now: updatedAt })) ?? undefined)
        : undefined,
  })
}
