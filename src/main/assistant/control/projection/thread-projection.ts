/*
 * Projects a canvas's thread list and one opened thread for the page. Opening a thread reads its
 * messages and submissions in full, cuts out one page of messages and ties each message to the run
 * or thread it led to. Runs are listed only when a shown message does not name its own. Absent
 * optional IDs mostly leave here as null, and the two kinds of canvas recovery come from readers
 * that are passed in.
 */
import type {
  CanvasProjection,
  OpenThread,
  ProjectedMessage,
  ProjectedSubmission,
  ThreadSummary,
} from '#shared/bridge/assistant-projection.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { PresentThreadAnswers } from '../../loop/presentation/thread-answers.ts'
import { isOpenSubmission } from '../../records/threads/clean-submission.ts'
import type { AssistantSubmission, AssistantThread, ThreadMessage } from '../../records/threads/types.ts'
import { readAssistantThreadMessagesV1 } from '../../store/message-reader.ts'
import { MAX_PAGE_LIMIT } from '../../store/page-cursors.ts'
import { readAssistantRuntimeSubmissionsV1 } from '../../store/submission-reader.ts'
import type { CanvasThreads, RuntimeStore } from '../../store/types.ts'
import type { ReadTerminalRecoveries } from './terminal-recoveries.ts'

export const MESSAGE_PAGE = 50

const summaryOf = ({ scope, title, state, updatedAt, activeRunId }: AssistantThread): ThreadSummary => ({
  threadId: scope.threadId,
  title,
  state,
  updatedAt,
  activeRunId: activeRunId ?? null,
})

export function projectCanvas(
  { threads, activeThreadId, unreadableThreadCount }: CanvasThreads,
  state: Pick<CanvasProjection, 'migrationRequired' | 'routesNewTasks'>,
): CanvasProjection {
  // Threads in any other state are left out of the list, while the count of unreadable ones is
  // passed on separately.
  const listed = threads.filter((thread) => thread.state === 'active' || thread.state === 'archived')
  return { threads: listed.map(summaryOf), activeThreadId: activeThreadId ?? null, unreadableThreadCount, ...state }
}

const projectSubmission = (submission: AssistantSubmission): ProjectedSubmission => {
  const { submissionId, body, classification, state, targetRunId, createdAt } = submission
  return { submissionId, body, classification, state, targetRunId: targetRunId ?? null, createdAt }
}

/** A message that was sent while a run worked belongs to the run that it steered or became. */
function runOf(
  { messageId, sourceRunId }: ThreadMessage,
  submissions: readonly AssistantSubmission[],
  { runIds }: AssistantThread,
  runsByGoal: RunsByGoal,
): string | null {
  // A message names the run that it is to start; that start may have failed.
  if (sourceRunId !== undefined && runIds.includes(sourceRunId)) return sourceRunId
  // A submission and the message that it became share one ID, which is what links them here.
  const submission = submissions.find(({ submissionId }) => submissionId === messageId)
  const isTaken = submission?.state === 'consumed' && submission.classification !== 'new-thread'
  const ownRun = runsByGoal.get(messageId) ?? null
  // The target of a consumed submission goes before the run found by goal. The latter counts only
  // if the thread lists it, and otherwise the message stands without a run.
  return (isTaken ? submission.targetRunId : undefined) ?? (ownRun && runIds.includes(ownRun) ? ownRun : null)
}

/** By the message that a run is there for. */
type RunsByGoal = ReadonlyMap<string, string>

/** Only a run of the service leaves its message unmarked. */
async function readRunsByGoal(
  { runStore }: Pick<ThreadReaderNeeds, 'runStore'>,
  messages: readonly ThreadMessage[],
  threadScope: ThreadScope,
): Promise<RunsByGoal> {
  // Spares the run listing when every user message on the page already names its run.
  const isUnmarked = messages.some(({ source, sourceRunId }) => source === 'user-input' && sourceRunId === undefined)
  const { items } = isUnmarked ? await runStore.listRuns({ threadScope, limit: MAX_PAGE_LIMIT }) : { items: [] }
  // If two listed runs share a source message, the one listed later takes the entry.
  return new Map(items.map(({ goal, scope }) => [goal.sourceMessageId, scope.runId]))
}

/** The thread that a message began instead. */
function newThreadOf({ messageId }: ThreadMessage, submissions: readonly AssistantSubmission[]): string | undefined {
  const submission = submissions.find(({ submissionId }) => submissionId === messageId)
  // The counterpart of the test in runOf: a consumed submission points either to a run of this
  // thread or to the thread it opened, by its classification.
  const isMoved = submission?.state === 'consumed' && submission.classification === 'new-thread'
  return isMoved ? submission.targetThreadId : undefined
}

function projectMessage(
  message: ThreadMessage,
  submissions: readonly AssistantSubmission[],
  thread: AssistantThread,
  runsByGoal: RunsByGoal,
): ProjectedMessage {
  const movedToThreadId = newThreadOf(message, submissions)
  const { messageId, role, source, body, attachmentRefs, createdAt, presentationArtifacts } = message
  return {
    messageId,
    role,
    source,
    body,
    attachmentRefs,
    createdAt,
    runId: runOf(message, submissions, thread, runsByGoal),
    ...(movedToThreadId && { movedToThreadId }),
    ...(presentationArtifacts && { presentationArtifacts }),
  }
}

export interface ThreadReaderNeeds {
  readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread' | 'readMessages' | 'readSubmissions'>
  readonly runStore: Pick<RuntimeStore['runStore'], 'listRuns'>
  readonly presentAnswers: PresentThreadAnswers
  /**
   * Called with the whole thread, since it works from the scope and the run IDs.
   */
  readonly readTerminalRecoveries: ReadTerminalRecoveries
  /** Of calls that name a version of their protocol. */
  readonly readProviderRecoveries: ReadTerminalRecoveries
}

/** Null for a thread that does not exist. */
export async function readOpenThread(
  needs: ThreadReaderNeeds,
  scope: ThreadScope,
  beforeMessageId?: string,
): Promise<OpenThread | null> {
  const { threadStore, presentAnswers, readTerminalRecoveries, readProviderRecoveries } = needs
  const thread = await threadStore.getThread({ scope })
  if (!thread) return null
  // Consumed submissions are needed as well, to find the run or thread of a message; only the open
  // ones go out to the page.
  const [all, submissions] = await Promise.all([
    readAssistantThreadMessagesV1(threadStore, scope),
    readAssistantRuntimeSubmissionsV1({ threadStore, scope }),
  ])
  // An unknown ID gives -1, just as no ID does, and both lead to the newest page.
  const found = beforeMessageId ? all.findIndex(({ messageId }) => messageId === beforeMessageId) : -1
  const end = found === -1 ? all.length : found
  // With 120 messages and no ID the page is 70 to 119. Asking for what comes before message 70
  // gives 20 to 69, and before message 20 gives 0 to 19, where hasEarlier turns false.
  const start = Math.max(0, end - MESSAGE_PAGE)
  // The thread ID is taken out because the scope next to it already carries it.
  const { threadId: _threadId, ...summary } = summaryOf(thread)
  const shown = all.slice(start, end)
  // Works on the shown page only, so unmarked messages further back do not cause a listing.
  const runsByGoal = await readRunsByGoal(needs, shown, scope)
  return {
    scope: thread.scope,
    ...summary,
    runIds: thread.runIds,
    messages: (await presentAnswers(shown)).map((message) => projectMessage(message, submissions, thread, runsByGoal)),
    hasEarlier: start > 0,
    submissions: submissions.filter(isOpenSubmission).map(projectSubmission),
    queueOrder: thread.queueOrder,
    terminalCanvasRecoveries: await readTerminalRecoveries(thread),
    providerCanvasRecoveries: await readProviderRecoveries(thread),
  }
}
