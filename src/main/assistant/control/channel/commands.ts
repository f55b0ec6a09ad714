/*
 * Carries out the commands of a page against the stores, the task starter, the model runtime and
 * the product operations. A table maps each command type to a handler, and the returned function
 * picks the handler and passes it the remaining fields. Handlers return no projection: an outcome
 * holds a status and the scopes to look at, from which the projection is read later. Operations
 * that replace thread state pass the cursor they have just read as the expected one. Failures are
 * thrown, not returned as a status.
 */
import type { RuntimeCommand, RuntimeCommands } from '#shared/bridge/assistant-runtime.ts'
import type { CanvasScope, RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import { isOpenSubmission } from '../../records/threads/clean-submission.ts'
import { resolveAssistantThreadCopyThroughMessageIdV1 } from '../../store/message-reader.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { readAssistantRuntimeSubmissionsV1 } from '../../store/submission-reader.ts'
import { canvasScopeOf, threadScopeOf } from '../../store/thread-of-run.ts'
import type { EphemeralContext, Handled, ModelTaskRuntime } from '../../tasks/model-task-runtime.ts'
import { findMessage } from '../../tasks/start/task-run-lifecycle.ts'
import type { TaskStarter } from '../../tasks/start/task-starter.ts'
import { createActiveSubmissionReceiver } from '../../tasks/submissions/active-submission.ts'
import type { AssistantRuntimeProductCoordinator } from '../actions/product-coordinator.ts'
import type { ControlProduct } from '../product/control-product.ts'
import { atThreadCursor, failProduct } from '../product/product-context.ts'
import { channelError } from './command-binding.ts'

// One entry for each command: the operation that it reaches, and what the page is to see of it.

/** Changes of the canvas that the page makes itself. */
export type ProductActions = Pick<
  AssistantRuntimeProductCoordinator,
  'confirmAction' | 'reportActionResult' | 'requestUndo' | 'reportUndoResult'
>

export interface LegacyImport {
  readonly migrate: (input: {
    readonly source: UnknownRecord & { readonly canvasScope: CanvasScope }
    readonly now: number
  }) => Promise<unknown>
}

export interface CommandNeeds {
  readonly router: OwnedRuntimeRouter
  readonly product: ControlProduct
  readonly taskStarter: TaskStarter
  /**
   * Null or a missing method means that no agent loop can take the command. Handlers then either
   * fail as unavailable or turn to the product actions.
   */
  readonly modelTaskRuntime: Partial<ModelTaskRuntime> | null
  readonly productActions: ProductActions
  readonly legacyImport: LegacyImport | null
  readonly clock: () => number
  readonly createId: (kind: string) => string
}

/** What a command has done, and where the page is to look. */
export interface Outcome {
  readonly status: string
  readonly canvasScope: CanvasScope
  /**
   * Left out when the command concerns the canvas alone. With withCanvas set, the reader then
   * falls back to the canvas's active thread.
   */
  readonly thread?: ThreadScope
  readonly run?: RunScope
  /** Nothing has changed, so nobody is told. */
  readonly isRead?: true
  readonly withCanvas?: true
  readonly beforeMessageId?: string
  /**
   * Its presence narrows the answer to the items of the run; neither the canvas nor the thread is
   * read with it.
   */
  readonly page?: { readonly limit: number; readonly before?: string }
}

export type ExecuteCommand = (
  command: RuntimeCommand<keyof RuntimeCommands>,
  context: Partial<EphemeralContext>,
) => Promise<Outcome>

/**
 * Longest wait for a stopped task, in milliseconds. With a check each 200 ms this makes about 150
 * reads of the thread at most.
 */
const STOP_PATIENCE_MS = 30_000
const STOP_CHECK_MS = 200

/**
 * Mapped over the command table, so a command type without a handler, or a handler with the wrong
 * fields, does not compile.
 */
type Handlers = {
  readonly [Type in keyof RuntimeCommands]: (
    fields: RuntimeCommands[Type]['fields'],
    context: Partial<EphemeralContext>,
  ) => Promise<Outcome>
}

/**
 * The canvas is derived from the thread, so the two scopes of an outcome cannot disagree.
 */
const onThread = (status: string, thread: ThreadScope): Outcome => ({
  status,
  thread,
  canvasScope: canvasScopeOf(thread),
})
const onRun = (status: string, run: RunScope): Outcome => ({ ...onThread(status, threadScopeOf(run)), run })

/**
 * Returns never, which lets it stand as the last operand of ?? or a conditional without widening
 * the type.
 */
const unavailable = (text: string): never => {
  throw channelError('UNAVAILABLE', text)
}

export function createCommandExecution(needs: CommandNeeds): ExecuteCommand {
  const { router, product, taskStarter, modelTaskRuntime, productActions, legacyImport, clock, createId } = needs
  const { threadStore, runStore } = router

  /** The page sends a message again when the first answer was lost. */
  async function findSent(scope: ThreadScope, messageId: string): Promise<string | null> {
    const thread = await threadStore.getThread({ scope })
    // Only the newest run is compared. A message that started an earlier run is not recognised
    // here.
    const runId = thread?.runIds.at(-1)
    const run = runId && (await runStore.getRun({ scope: { ...scope, runId } }))
    if (run && run.goal.sourceMessageId === messageId) return 'started'
    const submissions = thread ? await readAssistantRuntimeSubmissionsV1({ threadStore, scope }) : []
    // Submissions are stored under the id of the message that brought them, see createId in
    // submit, so the message id finds them.
    const submission = submissions.find(({ submissionId }) => submissionId === messageId)
    // A queued one waits also while no task works.
    return submission && (thread?.activeRunId || isOpenSubmission(submission)) ? 'waiting-choice' : null
  }

  async function submit(
    fields: RuntimeCommands['submit']['fields'],
    context: Partial<EphemeralContext>,
  ): Promise<Outcome> {
    const { scope, sourceMessageId, body, attachmentRefs, safeCanvasSummary, assistantModeId, executionMode } = fields
    // Comes before anything is written: a message that is already known changes nothing and is
    // answered with the state it has reached. For a started one the outcome names no run, and the
    // reader takes the last run of the thread.
    const sent = await findSent(scope, sourceMessageId)
    if (sent) return onThread(sent, scope)
    // The first message of a thread creates it, so a missing thread is no error here, unlike in
    // the handlers that copy, rename, archive or delete.
    const thread = (await threadStore.getThread({ scope })) ?? (await threadStore.createThread({ scope, now: clock() }))
    const message = { scope, body, attachmentRefs, ...(executionMode && { executionMode }) }
    // A working task is not joined by a second one. The message goes to the receiver instead,
    // whose status tells the page what became of it, such as waiting for a choice.
    if (thread.activeRunId) {
      const { receiveActive } = createActiveSubmissionReceiver({
        runtimeStore: router,
        modelTaskRuntime,
        createId: () => sourceMessageId,
        now: clock,
        fail: failProduct,
      })
      return onThread((await receiveActive(message, context)).status, scope)
    }
    const task = { ...message, safeCanvasSummary, sourceMessageId, ...(assistantModeId && { assistantModeId }) }
    // A failed start is looked into before it is reported. If the message is stored with the same
    // body and names a run, that run is used: either it is already in the thread, or it is started
    // under its stored id. A fresh id would leave the message naming a run that does not exist.
    const { runId } = await taskStarter.start(task, context).catch(async (error) => {
      // The message may stand already, and name the run that it was to start before something came in between.
      const stored = await findMessage(threadStore, scope, sourceMessageId)
      // The body is compared because an equal id alone does not show that the stored message is
      // this one. With a different body, or no run named, the first error goes on to the caller.
      const named = stored?.body === body ? stored.sourceRunId : undefined
      if (!named) throw error
      // The run was registered before the error came, so starting it once more would double it.
      if ((await threadStore.getThread({ scope }))?.runIds.includes(named)) return { runId: named }
      return taskStarter.start({ ...task, lifecycle: { mode: 'queued', runId: named } }, context)
    })
    return onRun('started', { ...scope, runId })
  }

  /** Only the agent loop knows these; it says whether the run is its own. */
  async function reachOwner(run: RunScope, answer: Promise<Handled> | undefined, text: string): Promise<Outcome> {
    // An undefined answer, from a missing runtime or method, counts the same as a run that the
    // loop does not own.
    return (await answer)?.handled ? onRun('updated', run) : unavailable(text)
  }

  const EDIT_UNAVAILABLE = 'generation edit owner is unavailable'

  async function confirmAction(fields: RuntimeCommands['confirm-action']['fields']): Promise<Outcome> {
    const { scope, decision } = fields
    // The agent loop is asked first, and the decision counts as the user's. If it handles the
    // action, the status is made here: approve gives execute, any other decision gives rejected.
    // Otherwise the product actions decide and supply the status.
    const answer = await modelTaskRuntime?.confirmAction?.({ ...fields, source: 'user' })
    if (answer?.handled) return onRun(decision === 'approve' ? 'execute' : 'rejected', scope)
    return onRun((await productActions.confirmAction(fields)).status, scope)
  }

  async function copyThread(fields: RuntimeCommands['copy-thread']['fields']): Promise<Outcome> {
    const { sourceScope, targetCanvasScope, throughMessageId: explicitThroughMessageId } = fields
    const throughMessageId = await resolveAssistantThreadCopyThroughMessageIdV1({
      threadStore,
      sourceScope,
      targetCanvasScope,
      ...(explicitThroughMessageId && { explicitThroughMessageId }),
    })
    // The id is made outside the callback below, so however often that runs, it names the same
    // target thread.
    const targetScope = { ...targetCanvasScope, threadId: createId('thread') }
    // The thread is read and its cursor handed back as the expected one, so the copy is tied to
    // the state that was read. A missing thread is a conflict.
    await atThreadCursor({ runtimeStore: router }, sourceScope, async (thread) => {
      const { cursor: expected } = thread ?? failProduct('CONFLICT', 'thread is unavailable')
      return threadStore.copyThreadToCanvas({ expected, sourceScope, targetScope, throughMessageId, now: clock() })
    })
    // The outcome names the source thread, so the page stays where it is and has to open the
    // target canvas to see the copy.
    return onThread('updated', sourceScope)
  }

  /** Whoever works on the thread's task ends it in their own time. */
  async function stopTask(scope: ThreadScope): Promise<void> {
    const readActive = async () => (await threadStore.getThread({ scope }))?.activeRunId
    const runId = await readActive()
    // Without an active task there is nothing to stop, and the caller goes on at once.
    if (!runId) return
    // It may end by itself meanwhile.
    await product.cancelRun({ scope: { ...scope, runId } }).catch(() => {})
    // Measured with the monotonic timer and not with the injected clock, so a change of the system
    // time neither cuts the wait short nor extends it.
    const until = performance.now() + STOP_PATIENCE_MS
    // Cancelling only asks for the end; the task is over when the thread has no active run any
    // more. When the time runs out the function returns normally, without an error, and the caller
    // goes on.
    while ((await readActive()) && performance.now() < until) await pause(STOP_CHECK_MS)
  }

  const putAway =
    (operation: 'archiveThread' | 'deleteThread') =>
    async ({ scope }: { readonly scope: ThreadScope }): Promise<Outcome> => {
      // Must come before the cursor is read. The ending task writes to the thread, and a cursor
      // taken earlier would be out of date by the time of the operation. The queue is cancelled
      // along with it, so no waiting message starts a task in a thread that was put away.
      await stopTask(scope)
      await atThreadCursor({ runtimeStore: router }, scope, async (thread) => {
        const { cursor: expected } = thread ?? failProduct('CONFLICT', 'thread is unavailable')
        return threadStore[operation]({ expected, scope, queueDisposition: 'cancel-all', now: clock() })
      })
      return onThread('updated', scope)
    }

  const HANDLERS: Handlers = {
    submit,
    async 'choose-submission'(fields) {
      // A result with a runId has started a task, possibly in a thread of its own, so the list of
      // the canvas is read too. Without a runId only the thread is shown.
      const result = await product.choose(fields)
      // A new thread is shown beside the one that the message came from.
      return 'runId' in result
        ? { ...onRun(result.status, { ...result.scope, runId: result.runId }), withCanvas: true }
        : onThread(result.status, result.scope)
    },
    'update-queue': async (fields) => onThread((await product.updateQueue(fields)).status, fields.scope),
    'start-next': async (fields) => onThread((await product.startNext(fields)).status, fields.scope),
    // Besides submit, this is the handler that passes the context on, since the answer can set a
    // task to work.
    async 'answer-clarification'(fields, context) {
      return onRun((await product.answerClarification(fields, context)).status, fields.scope)
    },
    'cancel-run': async (fields) => onRun((await product.cancelRun(fields)).status, fields.scope),
    'resume-run': async (fields) => onRun((await product.resumeRun(fields)).status, fields.scope),
    'amend-generation': (fields) =>
      reachOwner(fields.scope, modelTaskRuntime?.amendGeneration?.(fields), EDIT_UNAVAILABLE),
    'refresh-generation-quote': (fields) =>
      reachOwner(fields.scope, modelTaskRuntime?.refreshGenerationQuote?.(fields), EDIT_UNAVAILABLE),
    'amend-material-limit': (fields) =>
      reachOwner(fields.scope, modelTaskRuntime?.amendMaterialLimit?.(fields), 'material limit owner is unavailable'),
    'confirm-action': confirmAction,
    'report-action-result': async (fields) =>
      onRun((await productActions.reportActionResult(fields)).status, fields.scope),
    async 'request-undo'(fields) {
      const { status, scope } = await productActions.requestUndo(fields)
      return onRun(status, scope)
    },
    'report-undo-result': async (fields) => onRun((await productActions.reportUndoResult(fields)).status, fields.scope),
    'copy-thread': copyThread,
    // The outcome has no thread, since an import concerns the canvas as a whole. The page gets the
    // canvas read anew, with its active thread if there is one.
    async 'import-legacy'({ source }) {
      const owner = legacyImport ?? unavailable('legacy conversation import is unavailable')
      await owner.migrate({ source, now: clock() })
      return { status: 'updated', canvasScope: source.canvasScope, withCanvas: true }
    },
    'read-run': async ({ scope, ...page }) => ({ ...onRun('ready', scope), page, isRead: true }),
    // Without a threadId the thread is left out, and the reader shows the one that the canvas has
    // as active. A given threadId goes before it.
    async 'open-canvas'({ canvasScope, threadId }) {
      const thread = threadId && { thread: { ...canvasScope, threadId } }
      return { status: 'ready', canvasScope, ...thread, withCanvas: true, isRead: true }
    },
    'read-thread': async ({ scope, beforeMessageId }) => ({
      ...onThread('ready', scope),
      ...(beforeMessageId && { beforeMessageId }),
      isRead: true,
    }),
    // The title is changed against the cursor just read, as with the copy. A thread that does not
    // exist gives CONFLICT and is not created.
    async 'rename-thread'({ scope, title }) {
      await atThreadCursor({ runtimeStore: router }, scope, async (thread) => {
        const { cursor: expected } = thread ?? failProduct('CONFLICT', 'thread is unavailable')
        return threadStore.renameThread({ expected, scope, title, now: clock() })
      })
      return onThread('updated', scope)
    },
    'archive-thread': putAway('archiveThread'),
    'delete-thread': putAway('deleteThread'),
  }

  // Takes the type off, so handlers get the bare fields and can pass them on whole. The cast is
  // needed because the compiler cannot tie the picked handler to the fields of the same type; the
  // mapped type of the table vouches for the pairing.
  return async ({ type, ...fields }, context) => {
    const handler = HANDLERS[type] as (fields: unknown, context: unknown) => Promise<Outcome>
    return handler(fields, context)
  }
}
