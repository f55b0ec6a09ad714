/*
 * Writes the ledger that follows a set of actions, whether they were carried out or refused.
 * recordExecutedTurn rebuilds the preflight plan from the actions and turns the verifications into
 * a last result and into artifacts. The status of that result then decides whether the work state
 * reads blocked or done. The new ledger starts from the records carried over from the current one,
 * and one clock value is used throughout so that the times agree.
 */
import { MAX_RECEIPT_SUMMARIES, RECEIPT_SUMMARY_LENGTH } from '#shared/canvas/assistant/execution-receipt.ts'
import { hashText, uniqueStrings } from '#shared/canvas/assistant/post-state.ts'
import { shortText, shortTexts } from '#shared/canvas/assistant/readers.ts'
import { normalizeAnalysisArtifact } from '#shared/canvas/assistant/task-ledger.ts'
import type {
  AnalysisArtifact,
  AssistantCanvasAction,
  AssistantTaskLedger,
  CanvasActionType,
  LastActionResult,
  LedgerStatus,
} from '#shared/canvas/assistant/types.ts'
import { clonePlainData, filled } from '#shared/canvas/draft/fields.ts'
import { firstText, trimmedText, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { ActionVerification } from '../types.ts'
import { cleanReplyText } from '../words/reply-text.ts'
import { extractReusablePrompt, MAX_PROMPT_LENGTH } from '../words/reusable-prompt.ts'
import { verificationBatchStatus } from '../words/turn-outcome.ts'
import { buildPreflightPlan, preflightTitles } from './action-texts.ts'
import {
  carryLedgerRecords,
  changedWorkState,
  goalText,
  type MaybeLedger,
  resolveLedgerGoal,
  writtenLedger,
} from './ledger-records.ts'

const MAX_ARTIFACTS = 64
const MAX_RECORDS = 8
const MAX_RUN_REQUESTS = 12

/**
 * Types that are not listed are recorded as 'node'.
 */
const ARTIFACT_KINDS: Partial<Record<CanvasActionType, string>> = {
  v2_create_asset_group_from_table_row: 'group',
  v2_update_group_category: 'group',
  v2_create_table_node: 'table',
  v2_update_table_rows: 'table',
  v2_import_resource: 'resource',
  v2_set_resource_favorite: 'resource',
  v2_update_resource_metadata: 'resource',
}

export function recordAnalysisArtifacts({
  current = [],
  now = Date.now(),
  sourceReceiptIds = [],
  verifications,
}: {
  readonly current?: readonly AnalysisArtifact[]
  readonly sourceReceiptIds?: readonly string[]
  readonly verifications: readonly ActionVerification[]
  readonly now?: number
}): readonly AnalysisArtifact[] {
  // Only verified actions leave artifacts, one for each target. When there are no ids, the names
  // in targets serve as ids; otherwise they only supply the titles, matched by position.
  const written = verifications
    .filter(({ status }) => status === 'verified')
    .flatMap(({ actionType, summary, targetIds = [], targets }) =>
      (targetIds.length > 0 ? targetIds : targets).flatMap((targetId, index) => {
        // The id depends on target, summary and time. The same result recorded twice with the same
        // now gets the same id and is merged below, while a later now makes a new artifact.
        const artifact = normalizeAnalysisArtifact({
          id: `analysis-artifact-${hashText(`${targetId}|${summary}|${now}`)}`,
          kind: ARTIFACT_KINDS[actionType] ?? 'node',
          title: shortText(firstText(targets[index], targetId, '助手产物'), 120),
          summary,
          targetId,
          sourceReceiptIds,
          status: 'written',
          createdAt: now,
          updatedAt: now,
        })
        // flatMap flattens the empty list away, so an artifact that the normalizer turns down
        // leaves no gap.
        return artifact ?? []
      }),
    )
  // Hands back the very same array, neither merged nor cut.
  if (written.length === 0) return current
  // Reversing lets new artifacts overwrite old ones with the same id, while a Map keeps the place
  // of the first insertion. New [a2, b] before old [a1, c], where a2 and a1 share an id, is read
  // as c, a1, b, a2 and ends as [b, a2, c].
  const byId = new Map([...written, ...current].toReversed().map((artifact) => [artifact.id, artifact]))
  // New artifacts stand in front, so the cut falls on the far end of the list.
  return [...byId.values()].toReversed().slice(0, MAX_ARTIFACTS)
}

export interface ExecutedTurn {
  readonly current: MaybeLedger
  readonly actions: readonly AssistantCanvasAction[]
  /** All "blocked", with the reason, when the execution was refused. */
  readonly verifications: readonly ActionVerification[]
  readonly summaries: readonly string[]
  readonly modelVisibleBody: string
  readonly userMessage: string
  readonly runRequests?: readonly UnknownRecord[]
  readonly now?: number
}

/** Half done is not done. */
function ledgerStatusOf(verifications: readonly ActionVerification[]): LedgerStatus {
  const status = verificationBatchStatus(verifications)
  return status === 'partial' ? 'blocked' : status
}

/**
 * Other actions give an empty string, which the search for the last prompt skips.
 */
const promptOf = (action: AssistantCanvasAction): string =>
  action.type === 'v2_create_node' || action.type === 'v2_update_node' ? trimmedText(action.prompt) : ''

function resultOf(turn: ExecutedTurn, actionTypes: readonly CanvasActionType[], now: number): LastActionResult {
  const { runRequests = [], summaries, verifications } = turn
  // The caller's summaries count only when there are no verifications; otherwise the verified
  // wording is kept.
  const told = verifications.length > 0 ? verifications.map(({ summary }) => summary) : summaries
  // Duplicates go before the cut, so a target that was touched twice takes up one of the eight
  // places.
  const targets = uniqueStrings(verifications.flatMap((each) => each.targets))
  return withoutAbsent<LastActionResult>({
    actionTypes,
    runRequests: filled(
      runRequests.slice(0, MAX_RUN_REQUESTS).map((request) => clonePlainData(request) as UnknownRecord),
    ),
    status: ledgerStatusOf(verifications),
    summaries: shortTexts(told, RECEIPT_SUMMARY_LENGTH, MAX_RECEIPT_SUMMARIES),
    targets: filled(shortTexts(targets, 512, MAX_RECORDS)),
    verifiedAt: now,
  })
}

/** Actions were carried out or refused, and what became of them is known. */
export function recordExecutedTurn(turn: ExecutedTurn): AssistantTaskLedger {
  const { actions, current, modelVisibleBody, now = Date.now(), userMessage, verifications } = turn
  const preflightPlan = buildPreflightPlan(actions)
  const lastActionResult = resultOf(turn, preflightPlan.actionTypes, now)
  const { status } = lastActionResult
  const isBlocked = status === 'blocked'
  // May be undefined. In that case no work state is created further down, and the artifacts get no
  // source receipts.
  const state = current?.currentWorkState
  const artifacts = recordAnalysisArtifacts({
    current: current?.analysisArtifacts,
    sourceReceiptIds: state?.sourceReceiptIds,
    verifications,
    now,
  })
  // Any status other than blocked gives the phase 'done'. The artifact ids are the first eight of
  // the merged list, so this turn's new ones come before older ones.
  const change = {
    artifactIds: artifacts.slice(0, MAX_RECORDS).map(({ id }) => id),
    needsUserInput: isBlocked,
    nextAction: isBlocked ? '调整目标后再继续。' : '等待下一步指令。',
    phase: isBlocked ? 'blocked' : 'done',
  } as const
  // The last action with a prompt wins, then a prompt found in the reply, then the one already
  // stored. Creating nodes with the prompts "雨夜" and "海边" keeps "海边".
  const prompt = firstText(
    actions.map(promptOf).findLast(Boolean),
    extractReusablePrompt(modelVisibleBody),
    current?.lastReusablePrompt,
  )
  // Fields named after the spread replace the carried ones. pending and workflowPlan are not among
  // the carried records, so they would be lost if they were not passed on here. The user's message
  // is only the last resort for the goal, so a bare "继续" does not displace an existing one.
  return writtenLedger(
    {
      ...carryLedgerRecords(current),
      analysisArtifacts: filled(artifacts),
      currentWorkState: state && changedWorkState(state, change, now),
      goal: goalText(resolveLedgerGoal(current, userMessage)) ?? current?.goal,
      lastActionResult,
      lastModelReply: shortText(cleanReplyText(modelVisibleBody), 600) ?? current?.lastModelReply,
      lastReusablePrompt: shortText(prompt, MAX_PROMPT_LENGTH),
      lastUserMessage: goalText(userMessage) ?? current?.lastUserMessage,
      pending: current?.pending,
      plan: filled(preflightTitles(preflightPlan)),
      preflightPlan,
      status,
      workflowPlan: current?.workflowPlan,
    },
    now,
  )
}
