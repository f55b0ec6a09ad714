/*
 * Turns what the user does with runs, queues and threads into runtime commands, and keeps two
 * watchers on the conversation's snapshots. User commands share one path that clears `problem`,
 * sends, words a failure and asks for a refresh, so callers get only true or false. One watcher
 * rereads threads that have just settled and may start their next queued task. The other carries
 * out the undos that runs hold as their pending action and reports the outcome. The set of stopped
 * runs ties the halves together: `stop` writes it and the queue watcher reads it.
 */
import type { RuntimeCommands } from '#shared/bridge/assistant-runtime.ts'
import type { GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import type { UndoAction } from '#shared/assistant/undo/types.ts'
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import type { UndoOutcome } from '#pages/assistant/gateway/undo/run-undo.ts'
import { type Answer, type Conversation, settledThreads } from './conversation.ts'
import type { AssistantPlace } from './port.ts'
import { hasEnded } from './projection-state.ts'
import { failureSentence, isPassing } from './sentences.ts'

/**
 * True once the runtime has accepted the command. On false the sentence is already in `problem`,
 * unless the place changed while the answer was awaited.
 */
type Succeeded = Promise<boolean>

/** What the user does with tasks and threads. A failure stands in the conversation's `problem`. */
export interface Tasks {
  readonly choose: (submissionId: string, choice: 'steer' | 'queued-task' | 'new-thread') => Succeeded
  readonly changeQueue: (submissionId: string, command: 'cancel' | 'move-up' | 'move-down') => Succeeded
  readonly startNext: () => Succeeded
  readonly stop: (runId: string) => Succeeded
  readonly resume: (runId: string) => Succeeded
  readonly decide: (runId: string, confirmationId: string, decision: 'approve' | 'reject') => Succeeded
  readonly setLimit: (runId: string, pauseId: string, limitPoints: string) => Succeeded
  readonly editGeneration: (runId: string, confirmationId: string, selection: GenerationEdit) => Succeeded
  readonly supplement: (runId: string, confirmationId: string, supplement: string) => Succeeded
  readonly refreshQuote: (runId: string, confirmationId: string) => Succeeded
  readonly answer: (
    runId: string,
    clarificationId: string,
    answer: { readonly optionId: string; readonly text?: string },
  ) => Succeeded
  readonly undo: (runId: string) => Succeeded
  readonly rename: (threadId: string, title: string) => Succeeded
  readonly archive: (threadId: string) => Succeeded
  readonly remove: (threadId: string) => Succeeded
  readonly copyTo: (threadId: string, targetCanvasScope: CanvasScope) => Succeeded
}

/**
 * Tells undos by the end of the schema name: `x-undo-v1` passes, while `x-undo-v2` or a missing
 * schema does not.
 */
const isUndo = (action: { readonly schema?: string }): action is UndoAction => !!action.schema?.endsWith('-undo-v1')

/**
 * Call this once for each conversation. Both watchers subscribe here and are not released, so a
 * second call would follow the same queues and undos twice.
 */
export function createTasks(conversation: Conversation, getAssistantMode: () => AssistantRuntimeMode): Tasks {
  const { command, getSnapshot, patch, runScope, threadScope } = conversation
  // Gathered anew for each command that needs it, so the summary and the mode are those of the
  // moment of sending.
  const context = async () => ({
    safeCanvasSummary: await conversation.summarizeCanvas(),
    assistantModeId: getAssistantMode(),
  })

  async function answerOf<Type extends keyof RuntimeCommands>(
    type: Type,
    fields: RuntimeCommands[Type]['fields'],
  ): Promise<Answer<Type> | null> {
    patch({ problem: '' })
    const { place } = getSnapshot()
    // A rejected command counts as a lost answer: null, which `failureSentence` words as
    // unavailable.
    const answer = await command(type, fields).catch(() => null)
    // The user may have switched canvases during the wait. The caller still gets its answer, but
    // neither the failure nor a refresh may touch what is shown now.
    if (getSnapshot().place !== place) return answer
    if (!answer?.ok) patch({ problem: failureSentence(answer) })
    conversation.refresh()
    return answer
  }

  const run = async <Type extends keyof RuntimeCommands>(type: Type, fields: RuntimeCommands[Type]['fields']) =>
    (await answerOf(type, fields))?.ok === true

  /** Of an earlier run the answer brings nothing. */
  async function changeRun(type: 'request-undo' | 'resume-run', runId: string): Succeeded {
    const isDone = await run(type, { scope: runScope(runId) })
    // The command has already gone through, so a failed read is swallowed and the result stays
    // true.
    if (isDone) await conversation.readRun(runId).catch(() => {})
    return isDone
  }

  async function choose(submissionId: string, choice: 'steer' | 'queued-task' | 'new-thread'): Succeeded {
    // Fields are evaluated in order: the scope is fixed before `context` waits for the canvas
    // summary, so opening another thread meanwhile does not redirect the choice.
    const answer = await answerOf('choose-submission', {
      scope: threadScope(),
      submissionId,
      choice,
      ...(await context()),
    })
    if (!answer?.ok) return false
    const { projection } = answer
    // An unreadable projection only means that there is no thread to open. The choice itself was
    // accepted, so the result is still true.
    const answered = projection.readFailed ? undefined : projection.thread?.scope.threadId
    if (choice === 'new-thread' && answered) conversation.openThread(answered)
    return true
  }

  async function startNext(threadId?: string): Succeeded {
    // Taken before the wait for the summary, for the same reason as in `choose`.
    const scope = threadScope(threadId)
    return run('start-next', { scope, ...(await context()) })
  }

  async function leaveThread(type: 'archive-thread' | 'delete-thread', threadId: string): Succeeded {
    if (!(await run(type, { scope: threadScope(threadId) }))) return false
    // Read after the command, not before: a user who moved to another thread during the wait is
    // left there.
    const { canvas, threadId: shown } = getSnapshot()
    // An archived thread stays on show; only deleting the shown one forces a move.
    if (shown !== threadId || type === 'archive-thread') return true
    // The refresh is not awaited, so the list may still hold the deleted thread and it is left out
    // by id. With no other active thread a new one opens.
    const next = canvas?.threads.find((each) => each.threadId !== threadId && each.state === 'active')
    if (next) conversation.openThread(next.threadId)
    else conversation.newThread()
    return true
  }

  /** The user has asked to end these, even if they were done just before. */
  const stopped = new Set<string>()
  followQueues(conversation, startNext, stopped)
  carryOutUndos(conversation)

  return Object.freeze<Tasks>({
    choose,
    changeQueue: (submissionId, change) => run('update-queue', { scope: threadScope(), submissionId, command: change }),
    // Wrapped so that nothing a caller passes, such as a click event, can be taken for a thread
    // id.
    startNext: () => startNext(),
    stop(runId) {
      // Marked before the command goes out, so a settling seen during the wait already finds it.
      // The mark stays even if the cancellation fails: a run that then succeeds still does not
      // start the next task.
      stopped.add(runId)
      return run('cancel-run', { scope: runScope(runId) })
    },
    resume: (runId) => changeRun('resume-run', runId),
    decide: (runId, confirmationId, decision) =>
      run('confirm-action', { scope: runScope(runId), confirmationId, decision }),
    setLimit: (runId, pauseId, limitPoints) =>
      run('amend-material-limit', { scope: runScope(runId), pauseId, limitPoints }),
    editGeneration: (runId, confirmationId, selection) =>
      run('amend-generation', { scope: runScope(runId), confirmationId, selection }),
    // The same command as `editGeneration`, told apart by the field it carries: free text here, a
    // selection there.
    supplement: (runId, confirmationId, supplement) =>
      run('amend-generation', { scope: runScope(runId), confirmationId, supplement }),
    refreshQuote: (runId, confirmationId) =>
      run('refresh-generation-quote', { scope: runScope(runId), confirmationId }),
    async answer(runId, clarificationId, { optionId, text }) {
      // Without a text the key is left out altogether; an empty text is still sent.
      const answered = { scope: runScope(runId), clarificationId, optionId, ...(text !== undefined && { text }) }
      return run('answer-clarification', { ...answered, ...(await context()) })
    },
    undo: (runId) => changeRun('request-undo', runId),
    rename: (threadId, title) => run('rename-thread', { scope: threadScope(threadId), title }),
    archive: (threadId) => leaveThread('archive-thread', threadId),
    remove: (threadId) => leaveThread('delete-thread', threadId),
    copyTo: (threadId, targetCanvasScope) =>
      run('copy-thread', { sourceScope: threadScope(threadId), targetCanvasScope }),
  })
}

/**
 * After a task that succeeded while the page was watching, the next queued one starts. After a stop, a failure or a
 * restart the queue waits for the user.
 */
function followQueues(
  conversation: Conversation,
  startNext: (threadId: string) => Succeeded,
  stopped: ReadonlySet<string>,
): void {
  // Starting from the present snapshot means that threads which settled before the watch began set
  // nothing off.
  let last = conversation.getSnapshot()

  // Reads the thread anew instead of trusting the snapshot. It calls `command` directly, so a
  // failed read leaves the queue waiting and puts nothing into `problem`.
  async function goOn(threadId: string): Promise<void> {
    const answer = await conversation
      .command('read-thread', { scope: conversation.threadScope(threadId) })
      .catch(() => null)
    if (!answer?.ok || answer.projection.readFailed) return
    const { thread, runs = {} } = answer.projection
    // Only the last run counts: with runs `a` and `b`, a success of `a` starts nothing if `b`
    // failed.
    const runId = thread?.runIds.at(-1) ?? ''
    const detail = runs[runId]
    const run = detail && !detail.readFailed ? detail.projection : undefined
    // An undo is no task: what waited before it goes on waiting.
    const hasSucceeded = run?.status === 'succeeded' && run.kind !== 'run-control' && !stopped.has(runId)
    // An active run means that someone has already gone on. One settling starts one task, so a
    // queue of three moves on one success at a time.
    if (hasSucceeded && thread && !thread.activeRunId && thread.queueOrder.length > 0) await startNext(threadId)
  }

  conversation.subscribe(() => {
    const state = conversation.getSnapshot()
    // Snapshots of two places are not compared: a thread missing after a canvas switch has not
    // settled.
    const settled = state.place === last.place ? settledThreads(last, state) : []
    // Moved on before any thread is followed, so a notification set off by `goOn` does not count
    // the same settling twice.
    last = state
    for (const threadId of settled) void goOn(threadId)
  })
}

const MOST_REPORTS = 4
const REPORT_AFTER_MS = 500
const UNPROVEN = '画布上的修改已经撤销，但结果没有核对成功，请检查画布。'

/** The main process proves an undo; the page carries it out on its canvas and reports what came of it. */
function carryOutUndos(conversation: Conversation): void {
  const started = new Set<string>()

  async function carryOut(undo: NonNullable<AssistantPlace['undo']>, action: UndoAction, scope: RunScope) {
    const { undoTransactionId } = action
    const report = (result: UndoOutcome) =>
      withRetries({
        // Only the report is repeated, not the undo. A pause is granted just for a refusal that
        // may pass, and while `count` is below the limit; a rejected command gets none.
        attempt: () => conversation.command('report-undo-result', { scope, undoTransactionId, result }),
        pauseAfter: (outcome, count) =>
          outcome.status === 'fulfilled' && isPassing(outcome.value) && count < MOST_REPORTS
            ? REPORT_AFTER_MS
            : undefined,
      })
    const result = await undo(action)
    const answer = await report(result)
    // Any other result than `verified` has no weaker form to fall back on, so its refusal ends the
    // matter.
    if (answer.ok || result.status !== 'verified') return
    // The thread must not stay at work for a proof that nobody accepts.
    const { mutationCount } = result
    await report({ status: 'recovery-required', mutationCount, summary: UNPROVEN })
  }

  conversation.subscribe(() => {
    const { place, runs } = conversation.getSnapshot()
    for (const run of Object.values(runs)) {
      const action = run.pendingAction
      // A snapshot shows the same pending action again and again, so its transaction id is marked
      // before the work begins. A rejection clears the mark, and a later snapshot that still holds
      // the action starts it again.
      if (!place?.undo || !action || !isUndo(action) || hasEnded(run) || started.has(action.undoTransactionId)) continue
      started.add(action.undoTransactionId)
      void carryOut(place.undo, action, conversation.runScope(run.runId)).catch(() =>
        started.delete(action.undoTransactionId),
      )
    }
  })
}
