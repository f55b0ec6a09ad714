/*
 * Decides whether a run can go on after an interruption, and from which point. A look goes from
 * the run and its thread over the history and the final answer to the provider, the run
 * coordinator and the executions. The first check that fails throws a Refusal, which preflight
 * turns into a 'recovery-required' answer with a reason code. The stores must agree before the
 * provider or the executions are asked. A second factory builds the same check for read-only tasks
 * with fixed answers in place of the provider and the executions.
 */
import { deepFreeze, type JsonObject, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, isPlainObject, matches, orNull } from '#shared/kit/records.ts'
import { type CanvasScope, type RunScope, runScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf, isRecord } from '#shared/kit/values.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import { TERMINAL_EVENT_KINDS } from '../../records/runs/run-event.ts'
import type { AssistantRun, ExecutionReference, RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import { messageDigestOf } from '../../records/threads/clean-message.ts'
import type { AssistantThread, ThreadMessage } from '../../records/threads/types.ts'
import { readAllPages } from '../../store/page-cursors.ts'
import { canvasScopeOf, threadScopeOf } from '../../store/thread-of-run.ts'
import type { Page, RuntimeStore } from '../../store/types.ts'
import {
  completedFinalItemsForCurrentAttemptV1,
  modelRequestResumePointForCurrentAttemptV1,
  type ResumePoint,
} from './current-attempt.ts'

// Whether a run's memory is whole enough for it to go on, and from where. Nothing that costs anything is done again: a
// doubt is left to the user.

const CODE = 'ASSISTANT_RUNTIME_RECOVERY'
const MAX_SOURCES = 10_000
/**
 * Counts comparisons of the thread's tail, the first one included.
 */
const MAX_LOOKS = 3

/**
 * Only the status 'ready' lets the look go on. A reason code may come with it too, as for a
 * provider that was never started.
 */
export interface ProviderRecoveryAnswer {
  readonly status: string
  /** Of the provider's stream, 0 when none. */
  readonly consumedSequence: number
  readonly reasonCode?: string
}

export type ExecutionRecoveryAnswer =
  | {
      readonly status: 'ready'
      readonly references: readonly ExecutionReference[]
      readonly undoAvailable: boolean
      /**
       * Heeded only when the run has references; otherwise the events decide.
       */
      readonly resumePoint: ResumePoint
    }
  | { readonly status: 'recovery-required'; readonly reasonCode: string }

export interface RecoveryOptions {
  readonly readCanvasReference: (canvas: CanvasScope) => Promise<unknown>
  /**
   * The lists of names here and in METHODS belong together: a method that is added to one must be
   * added to the other, or it goes unchecked at run time.
   */
  readonly runtimeStore: {
    readonly threadStore: Pick<
      RuntimeStore['threadStore'],
      'getThread' | 'verifyTail' | 'verifyRunBinding' | 'getContextCheckpoint' | 'readMessages' | 'verifyMessageCommit'
    >
    readonly runStore: Pick<
      RuntimeStore['runStore'],
      'getRun' | 'verifyTail' | 'getBindingProof' | 'readEvents' | 'readItems'
    >
  }
  readonly providerRecovery: { readonly recoverRun: (scope: RunScope) => Promise<ProviderRecoveryAnswer> }
  readonly executionRecovery: {
    readonly reconcile: (input: {
      readonly references: readonly ExecutionReference[]
    }) => Promise<ExecutionRecoveryAnswer>
  }
  /**
   * May be left out. When given, recover is called only for a run that it says it has.
   */
  readonly providerRunCoordinator?: {
    readonly hasRun: (scope: RunScope) => Promise<boolean> | boolean
    readonly recover: (scope: RunScope) => Promise<unknown>
  }
}

const SCHEMA = 'assistant-runtime-recovery-v1'

export type RecoveryAnswer = { readonly schema: typeof SCHEMA } & (
  | {
      readonly status: 'ready' | 'terminal'
      readonly scope: RunScope
      readonly resumePoint: ResumePoint
      readonly undoAvailable: boolean
      readonly consumedSequence: number
    }
  | { readonly status: 'recovery-required'; readonly scope?: RunScope; readonly reasonCode: string }
)

const METHODS = {
  threadStore: [
    'getThread',
    'verifyTail',
    'verifyRunBinding',
    'getContextCheckpoint',
    'readMessages',
    'verifyMessageCommit',
  ],
  runStore: ['getRun', 'verifyTail', 'getBindingProof', 'readEvents', 'readItems'],
} as const

/**
 * Runs once when the recovery is made, so that a missing method shows there. Inside a look it
 * would be caught and reported as a doubt about the run.
 */
function checkOptions(options: RecoveryOptions): void {
  const offers = (owner: unknown, names: readonly string[]) =>
    names.every((name) => typeof (owner as Record<string, unknown> | undefined)?.[name] === 'function')
  const isWhole =
    isPlainObject(options) &&
    offers(options, ['readCanvasReference']) &&
    offers(options.runtimeStore?.threadStore, METHODS.threadStore) &&
    offers(options.runtimeStore?.runStore, METHODS.runStore) &&
    offers(options.providerRecovery, ['recoverRun']) &&
    offers(options.executionRecovery, ['reconcile']) &&
    (!options.providerRunCoordinator || offers(options.providerRunCoordinator, ['hasRun', 'recover']))
  if (!isWhole) throw codedError(`${CODE}_INVALID`, 'recovery ports are incomplete')
}

/**
 * Reads page after page into one list and gives faults of the paging a code of this module, which
 * preflight then passes on as the reason.
 */
const readAll = <Item>(read: (page: { limit: number; before?: string }) => Promise<Page<Item>>) =>
  readAllPages(read, (fault) => {
    throw codedError(`${CODE}_PAGE_${fault === 'limit' ? 'LIMIT' : 'INVALID'}`)
  })

/**
 * Two cursors match only if both sequence and digest are present and equal. The type checks
 * matter: without them two missing cursors would compare as equal.
 */
const isAt = (verified: JournalCursor | undefined, own: JournalCursor | undefined): boolean =>
  Number.isSafeInteger(verified?.sequence) &&
  verified!.sequence === own?.sequence &&
  typeof verified!.lastDigest === 'string' &&
  verified!.lastDigest === own.lastDigest

/**
 * The canvas reference must belong to the run's canvas and list its thread with a title and a
 * time. A thread that isn't listed fails at the title.
 */
function namesThread(value: unknown, scope: RunScope): boolean {
  const { schema, storeVersion, scopeDigest: owner, threadSummaries } = asRecord(value)
  const isOfCanvas =
    schema === 'assistant-runtime-canvas-ref-v1' && storeVersion === 1 && owner === scopeDigest(canvasScopeOf(scope))
  if (!isOfCanvas || !Array.isArray(threadSummaries)) return false
  const own = asRecord(threadSummaries.find((summary) => asRecord(summary).threadId === scope.threadId))
  return typeof own.title === 'string' && Number.isSafeInteger(own.updatedAt) && (own.updatedAt as number) >= 0
}

/**
 * Tells whether a stored checkpoint is the finalized one that the event speaks of, for the same
 * run and goal revision. It needs at least one source and at most MAX_SOURCES; one malformed
 * source is enough to turn it down.
 */
function isCheckpoint(value: unknown, scope: RunScope, checkpointId: string, goalRevision: number): boolean {
  const checkpoint = asRecord(value)
  const { sources } = checkpoint
  const isSource = (source: unknown): boolean => {
    const { sourceType, sourceId, sourceDigest, included } = asRecord(source)
    const isNamed = typeof sourceType === 'string' && typeof sourceId === 'string' && sourceId !== ''
    return isNamed && matches(sourceDigest, HEX64_PATTERN) && typeof included === 'boolean'
  }
  return (
    checkpoint.schema === 'assistant-context-checkpoint-v1' &&
    checkpoint.checkpointId === checkpointId &&
    checkpoint.state === 'finalized' &&
    checkpoint.goalRevision === goalRevision &&
    orNull(() => scopeDigest(runScope(checkpoint.scope))) === scopeDigest(scope) &&
    Array.isArray(sources) &&
    sources.length >= 1 &&
    sources.length <= MAX_SOURCES &&
    sources.every(isSource)
  )
}

/**
 * The run record and its events must tell the same end. An open run has no terminal event; an
 * ended one has exactly one, in last place, with the same status in both fields of the run. So a
 * terminal event followed by any other event fails.
 */
function hasSoundEnd({ terminal, status }: AssistantRun, events: readonly RuntimeEvent[]): boolean {
  const ends = events.filter(({ kind }) => isOneOf(kind, TERMINAL_EVENT_KINDS))
  if (!terminal) return ends.length === 0
  return ends.length === 1 && ends[0] === events.at(-1) && status === terminal.status
}

function answerOf({ content }: RunItem, runId: string, messages: readonly ThreadMessage[]): ThreadMessage | undefined {
  const found = messages.filter(
    ({ role, source, sourceRunId, body }) =>
      role === 'assistant' && source === 'run-final-answer' && sourceRunId === runId && body === content,
  )
  // Two messages with the same text from the same run are as doubtful as none, since it can't be
  // told which one is the answer.
  return found.length === 1 ? found[0] : undefined
}

/**
 * Carries the reason code as its message and lets preflight tell a failed check from an error
 * thrown by a store.
 */
class Refusal extends Error {}

/** The first doubt ends the look. */
function demand(holds: unknown, reasonCode: string): asserts holds {
  if (!holds) throw new Refusal(reasonCode)
}

export function createAssistantRuntimeRecoveryV1(options: RecoveryOptions) {
  checkOptions(options)
  const { readCanvasReference, runtimeStore, providerRecovery, executionRecovery, providerRunCoordinator } = options
  const { threadStore, runStore } = runtimeStore

  // Also used for the repeated reads in untilVerified, so a thread that vanishes in between is
  // refused as missing.
  async function findThread(scope: ThreadScope): Promise<AssistantThread> {
    const thread = await threadStore.getThread({ scope })
    demand(thread, 'thread-missing')
    return thread
  }

  /** Others write to the thread at any time: what waited in the queue is marked as taken up while its task begins. */
  async function untilVerified(
    thread: AssistantThread,
    scope: ThreadScope,
    looks = MAX_LOOKS,
  ): Promise<AssistantThread> {
    if (isAt((await threadStore.verifyTail({ scope })).cursor, thread.cursor)) return thread
    // With three looks the count goes 3, 2, 1: two mismatches each lead to a new read, and the
    // third is refused.
    demand(looks > 1, 'thread-tail-mismatch')
    // The thread must be read again, not just verified again, because its own cursor is what has
    // fallen behind.
    return untilVerified(await findThread(scope), scope, looks - 1)
  }

  async function readOwners(scope: RunScope): Promise<{ run: AssistantRun; thread: AssistantThread }> {
    const threadScope = threadScopeOf(scope)
    const run = await runStore.getRun({ scope })
    demand(run, 'run-missing')
    const found = await findThread(threadScope)
    // Unlike the thread, the run gets one comparison only: a tail that differs from the record
    // just read is refused at once.
    demand(isAt((await runStore.verifyTail({ scope })).cursor, run.cursor), 'run-tail-mismatch')
    const thread = await untilVerified(found, threadScope)
    // The link is checked from both sides: the run must offer a proof, and the thread must confirm
    // it.
    const binding = await runStore.getBindingProof({ scope })
    demand(binding && (await threadStore.verifyRunBinding({ scope: threadScope, ...binding })), 'run-binding-missing')
    demand(namesThread(await readCanvasReference(canvasScopeOf(scope)), scope), 'canvas-reference-mismatch')
    return { run, thread }
  }

  async function readHistory(scope: RunScope, run: AssistantRun) {
    const owner = scopeDigest(scope)
    // An entry whose scope can't be read gives null, which differs from the owner, so it is
    // refused like one of another run.
    const isOwn = (entry: unknown) => isRecord(entry) && orNull(() => scopeDigest(runScope(entry.scope))) === owner
    const events = await readAll((page) => runStore.readEvents({ scope, ...page }))
    const items = await readAll((page) => runStore.readItems({ scope, ...page }))
    demand(events.every(isOwn) && items.every(isOwn), 'run-history-scope-mismatch')
    demand(hasSoundEnd(run, events), 'run-terminal-tail-invalid')
    // The newest event that names a checkpoint decides. If it is anything but a finalized one,
    // such as a checkpoint that is only prepared, no stored checkpoint is demanded.
    const prepared = events.findLast(({ contextCheckpointId }) => contextCheckpointId !== undefined)
    if (prepared?.kind === 'context-checkpoint-finalized') {
      const checkpointId = prepared.contextCheckpointId!
      const checkpoint = await threadStore.getContextCheckpoint({ scope, checkpointId })
      demand(isCheckpoint(checkpoint, scope, checkpointId, prepared.goalRevision), 'context-checkpoint-invalid')
    }
    return { events, items }
  }

  /** An answer that was given whole must stand in the thread too. */
  async function assertAnswer(scope: RunScope, answers: readonly RunItem[]): Promise<void> {
    // Without a completed final answer in the current attempt there is nothing that the thread
    // would have to hold.
    if (answers.length === 0) return
    demand(answers.length === 1, 'final-answer-ambiguous')
    const threadScope = threadScopeOf(scope)
    const messages = await readAll((page) => threadStore.readMessages({ scope: threadScope, ...page }))
    const message = answerOf(answers[0]!, scope.runId, messages)
    demand(message, 'final-answer-message-missing')
    const { messageId, body } = message
    // Finding the text among the messages isn't enough; the thread store must also confirm the
    // commit of that very message by its digest.
    const proof = { messageId, messageDigest: messageDigestOf(message), sourceRunId: scope.runId, body }
    const isCommitted = await threadStore.verifyMessageCommit({ scope: threadScope, ...proof })
    demand(isCommitted, 'final-answer-message-missing')
  }

  // The order matters: the checks of the stored run come first, so a run with a doubtful history
  // never reaches the coordinator or the reconciler.
  async function look(scope: RunScope): Promise<RecoveryAnswer> {
    const { run } = await readOwners(scope)
    const { events, items } = await readHistory(scope, run)
    await assertAnswer(scope, completedFinalItemsForCurrentAttemptV1(items, events))
    const provider = await providerRecovery.recoverRun(scope)
    demand(provider.status === 'ready', provider.reasonCode ?? 'provider-recovery-required')
    if (await providerRunCoordinator?.hasRun(scope)) await providerRunCoordinator!.recover(scope)
    const execution = await executionRecovery.reconcile({ references: run.executionTruthRefs })
    // Thrown by hand because an argument to demand would read the reason code before the type is
    // narrowed to the refusing answer.
    if (execution.status !== 'ready') throw new Refusal(execution.reasonCode)
    const { references, undoAvailable, resumePoint } = execution
    // A run without references takes its resume point from the events: a task request prepared or
    // accepted since the last routing gives 'resume-runtime', otherwise 'before-model-request'.
    // With references, the reconciler's point holds.
    return {
      schema: SCHEMA,
      status: run.terminal ? 'terminal' : 'ready',
      scope,
      resumePoint: references.length > 0 ? resumePoint : modelRequestResumePointForCurrentAttemptV1(events),
      undoAvailable,
      consumedSequence: provider.consumedSequence,
    }
  }

  return Object.freeze({
    async preflight(input: { readonly scope: RunScope }): Promise<RecoveryAnswer> {
      // Input and scope are checked outside the try, so a malformed call rejects. Only doubts
      // found during the look become an answer.
      const { scope: given } = snapshotExact(input, ['scope'], { code: `${CODE}_INVALID`, label: 'preflight input' })
      const scope = runScope(given)
      try {
        return deepFreeze(await look(scope))
      } catch (error) {
        // A failed check such as 'run-missing' gives its own reason, a coded error gives its code,
        // and whatever else was thrown becomes 'recovery-read-failed'.
        const reasonCode = error instanceof Refusal ? error.message : (errorCode(error) ?? 'recovery-read-failed')
        return deepFreeze<RecoveryAnswer>({ schema: SCHEMA, status: 'recovery-required', scope, reasonCode })
      }
    },
  })
}

const NOT_STARTED: ProviderRecoveryAnswer = Object.freeze({
  status: 'ready',
  consumedSequence: 0,
  reasonCode: 'provider-not-started',
})

/** For tasks that only read: they have no run on the service, and must never have touched the canvas. */
export function createReadOnlyModelRecoveryPreflight(
  runtimeStore: RecoveryOptions['runtimeStore'],
  providerRunCoordinator?: RecoveryOptions['providerRunCoordinator'],
) {
  return Object.freeze({
    // The recovery is built anew for each call because the canvas reference comes with the call.
    // Incomplete stores are therefore noticed only here, and as a direct throw, since this
    // function isn't async.
    preflight: ({ scope, canvasReference }: { readonly scope: RunScope; readonly canvasReference: JsonObject }) =>
      createAssistantRuntimeRecoveryV1({
        runtimeStore,
        // Gives back the caller's reference for whatever canvas is asked; namesThread still checks
        // that it fits the run.
        readCanvasReference: async () => canvasReference,
        providerRecovery: { recoverRun: async () => NOT_STARTED },
        executionRecovery: {
          // One recorded reference is enough to refuse. With none, the resume point given here has
          // no effect, since the look then goes by the events.
          reconcile: async ({ references }) =>
            Array.isArray(references) && references.length === 0
              ? { status: 'ready', references, undoAvailable: false, resumePoint: 'after-execution' }
              : { status: 'recovery-required', reasonCode: 'readonly-preflight-found-execution-reference' },
        },
        ...(providerRunCoordinator && { providerRunCoordinator }),
      }).preflight({ scope }),
  })
}
