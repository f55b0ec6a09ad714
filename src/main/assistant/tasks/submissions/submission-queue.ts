/*
 * Keeps the submissions that wait in a thread: takes them in, records what the user chose,
 * reorders or cancels them, and starts the first in the queue. Each change is sent to the store
 * with the cursor of a thread read beforehand, which tells the store what state the change was
 * based on. Starting goes from finding the head through reserving a run id and starting the run to
 * marking the submission consumed. Nothing is remembered between calls, so a repeated call works
 * out from the stored state how far the last one came.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { MAX_MESSAGE_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import type { ExecutionModeChoice } from '#shared/assistant/runtime/execution-modes.ts'
import type { AssistantSubmission, AssistantThread } from '../../records/threads/types.ts'
import { readAssistantRuntimeSubmissionsV1 } from '../../store/submission-reader.ts'
import type { SharedThreadStore, SubmissionTransition } from '../../store/types.ts'
import { fieldText } from '../task-fields.ts'

// Tasks that wait in a thread. The id of a task's run stands in the journal before the run is started, so a start that
// was interrupted goes on with the same run and never makes a second one.

const MAX_ID = 128
/**
 * Serves twice: it picks the store methods for the type of the options and drives the check at run
 * time. A method added here is thus demanded in both places.
 */
const STORE_OPERATIONS = [
  'getThread',
  'appendSubmission',
  'updateSubmission',
  'reorderSubmission',
  'readSubmissions',
] as const
const OPTION_KEYS = ['threadStore', 'createId', 'clock', 'readCanvasReference', 'startFreshRun'] as const
/**
 * Maps the user's choice to the name of the store transition: 'queued-task' becomes
 * 'choose-queue'.
 */
const CHOICES = { steer: 'choose-steer', 'queued-task': 'choose-queue', 'new-thread': 'choose-new-thread' } as const

export type SubmissionChoice = keyof typeof CHOICES

export interface FreshRun<CanvasReference> {
  readonly scope: ThreadScope
  readonly submissionId: string
  /**
   * The reserved id. The started run must report this same id, or consumeNext fails.
   */
  readonly runId: string
  readonly body: string
  readonly canvasReference: CanvasReference
  readonly executionMode?: ExecutionModeChoice
}

export interface BoundRun {
  readonly runId: string
}

export interface QueueNeeds<CanvasReference> {
  readonly threadStore: Pick<SharedThreadStore, (typeof STORE_OPERATIONS)[number]>
  readonly createId: (kind: 'submission' | 'run') => string
  readonly clock: () => number
  readonly readCanvasReference: (input: { readonly scope: ThreadScope }) => Promise<CanvasReference>
  readonly startFreshRun: (input: FreshRun<CanvasReference>) => Promise<BoundRun>
}

/**
 * 'active-run' means that the thread is busy with a run other than the one reserved for the head;
 * 'empty' means that no head can be started.
 */
export type QueueStart =
  | { readonly status: 'empty' | 'active-run' }
  | { readonly status: 'started'; readonly submission: AssistantSubmission; readonly run: BoundRun }

interface OfThread {
  readonly scope: ThreadScope
}

interface OfSubmission extends OfThread {
  readonly submissionId: string
}

export interface SubmissionQueue {
  readonly receive: (
    input: OfThread & { readonly body: string; readonly classification: 'waiting-choice' | 'queued-task' },
  ) => Promise<AssistantSubmission>
  readonly choose: (input: OfSubmission & { readonly choice: SubmissionChoice }) => Promise<AssistantSubmission>
  readonly reorder: (
    input: OfSubmission & { readonly command: 'move-up' | 'move-down' },
  ) => Promise<AssistantSubmission>
  readonly cancel: (input: OfSubmission) => Promise<AssistantSubmission>
  readonly consumeNext: (input: OfThread) => Promise<QueueStart>
}

const queueError = (reason: string, text: string) => codedError(`ASSISTANT_RUNTIME_QUEUE_${reason}`, text)

function refuse(text: string): never {
  throw queueError('INVALID', text)
}

function queueText(value: unknown, label: string, max = MAX_ID): string {
  const text = fieldText(value, label, refuse, max)
  // Outer white space is refused, not trimmed: 'run-1' passes and ' run-1' fails. An id is thus
  // stored exactly as it was given.
  return text === text.trim() ? text : refuse(`${label} is invalid`)
}

const readInput = <const Key extends string>(input: unknown, keys: readonly Key[], label: string) =>
  snapshotExact(input, keys, { code: 'ASSISTANT_RUNTIME_QUEUE_INVALID', label })

function checkNeeds(needs: object): void {
  if (!isPlainObject(needs)) refuse('queue options must be a plain object')
  const keys = Object.keys(needs)
  if (keys.length !== OPTION_KEYS.length || !OPTION_KEYS.every((key) => keys.includes(key))) {
    refuse('queue options are incomplete or contain unknown keys')
  }
  const { threadStore, ...ports } = needs as UnknownRecord & { readonly threadStore?: UnknownRecord }
  // Five store methods and four other ports make nine values, and each must be a function. A
  // missing store gives undefined for its five and fails the same check instead of raising a
  // TypeError.
  const operations = [...STORE_OPERATIONS.map((name) => threadStore?.[name]), ...Object.values(ports)]
  if (!operations.every((operation) => typeof operation === 'function')) refuse('queue ports are incomplete')
}

export function createAssistantRuntimeQueueV1<CanvasReference>(needs: QueueNeeds<CanvasReference>): SubmissionQueue {
  checkNeeds(needs)
  const { threadStore, createId, clock, readCanvasReference, startFreshRun } = needs

  function now(): number {
    const time = clock()
    // Zero is accepted; fractions, negative numbers and NaN are refused before they can reach a
    // record.
    return Number.isSafeInteger(time) && time >= 0 ? time : refuse('queue clock is invalid')
  }

  async function readThread(scope: ThreadScope): Promise<AssistantThread> {
    const thread = await threadStore.getThread({ scope })
    if (thread?.state !== 'active') throw queueError('SCOPE_INVALID', 'queue thread is unavailable')
    return thread
  }

  // The thread passed in supplies the expected cursor. Hand over the one on which the decision was
  // based, and read it again after any write, because a write in between makes its cursor stale.
  function transition(
    { scope, cursor: expected }: AssistantThread,
    submissionId: string,
    name: SubmissionTransition,
    target: { readonly targetRunId?: string } = {},
  ): Promise<AssistantSubmission> {
    return threadStore.updateSubmission({ expected, scope, submissionId, transition: name, now: now(), ...target })
  }

  /** The run may have ended before its task was marked; its settlement has marked it then. */
  async function readBack(task: AssistantSubmission, run: BoundRun): Promise<QueueStart | null> {
    const { scope, submissionId, targetRunId } = task
    const [thread, submissions] = await Promise.all([
      threadStore.getThread({ scope }),
      readAssistantRuntimeSubmissionsV1({ threadStore, scope }),
    ])
    const submission = submissions.find((candidate) => candidate.submissionId === submissionId)
    // State alone would not do: the submission must have been consumed as a queued task and by
    // this very run.
    const isConsumed =
      submission?.state === 'consumed' &&
      submission.classification === 'queued-task' &&
      submission.targetRunId === targetRunId
    // The list of the thread's runs is asked, not the active run, since a run that has ended is no
    // longer active. Null tells the caller that the start could not be confirmed.
    const isBound = targetRunId !== undefined && thread?.runIds.includes(targetRunId)
    return isConsumed && isBound ? Object.freeze({ status: 'started', submission, run }) : null
  }

  async function complete(thread: AssistantThread, task: AssistantSubmission, run: BoundRun): Promise<QueueStart> {
    // Either the run ended so fast that it is no longer active, or it was never bound. Only the
    // stored records can tell the two apart.
    if (thread.activeRunId !== task.targetRunId) {
      const found = await readBack(task, run)
      if (found) return found
      throw queueError('READBACK_FAILED', 'thread did not bind the reserved run identity')
    }
    try {
      const submission = await transition(thread, task.submissionId, 'complete-consume')
      return Object.freeze({ status: 'started', submission, run })
    } catch (error) {
      // Another writer may have marked the task first and so made this transition fail. If the
      // records show the wanted result, that counts as success; otherwise the first error goes on
      // to the caller.
      const found = await readBack(task, run)
      if (found) return found
      throw error
    }
  }

  // Looks only at the first id of the queue. If that submission is neither queued nor starting,
  // the answer is undefined and later entries are not tried.
  async function findHead({ scope, queueOrder }: AssistantThread): Promise<AssistantSubmission | undefined> {
    const [headId] = queueOrder
    if (!headId) return undefined
    const submissions = await readAssistantRuntimeSubmissionsV1({ threadStore, scope })
    return submissions.find(
      ({ submissionId, state }) => submissionId === headId && (state === 'queued' || state === 'starting'),
    )
  }

  // A queued head gets a new run id, written together with its move to starting. A head that is
  // already starting keeps the id it has, which lets a repeated call aim at the same run. A
  // starting head without an id cannot be matched to a run, so it is an error.
  function reserve(thread: AssistantThread, head: AssistantSubmission): Promise<AssistantSubmission> {
    if (head.state === 'queued') {
      const targetRunId = queueText(createId('run'), 'reserved run id')
      return transition(thread, head.submissionId, 'begin-consume', { targetRunId })
    }
    if (head.targetRunId) return Promise.resolve(head)
    throw queueError('RECOVERY_REQUIRED', 'starting queue item has no reserved run identity')
  }

  async function consumeNext(input: OfThread): Promise<QueueStart> {
    const scope = threadScope(readInput(input, ['scope'], 'queue consume input').scope)
    const thread = await readThread(scope)
    const head = await findHead(thread)
    if (thread.activeRunId) {
      // Suppose the head is starting with run r7 and r7 is the active run: the earlier call got as
      // far as binding the run but not to the mark, so only complete is left to do.
      const isStarted = head?.state === 'starting' && head.targetRunId === thread.activeRunId
      return isStarted ? complete(thread, head, { runId: thread.activeRunId }) : Object.freeze({ status: 'active-run' })
    }
    if (!head) return Object.freeze({ status: 'empty' })
    const canvasReference = await readCanvasReference({ scope })
    // Time passed while the canvas reference was read. The thread is read again, and a new active
    // run or another head stops the start before an id is reserved.
    const current = await readThread(scope)
    if (current.activeRunId || current.queueOrder[0] !== head.submissionId) {
      throw queueError('CONFLICT', 'queue head changed before consumption')
    }
    // Must come before startFreshRun: if the process ends in between, the stored id is what the
    // next call uses.
    const task = await reserve(current, head)
    const { submissionId, body, executionMode } = task
    // The assertion rests on reserve, which either sends a new id to the store or insists on an
    // existing one.
    const runId = task.targetRunId!
    const run = await startFreshRun({
      scope,
      submissionId,
      runId,
      body,
      canvasReference,
      ...(executionMode && { executionMode }),
    })
    // Also catches an empty answer. The submission then stays in the state starting, with its id.
    if (run?.runId !== runId) {
      throw queueError('READBACK_FAILED', 'fresh run did not bind the reserved identity')
    }
    // Starting the run changes the thread, so complete needs a new read for both the active run
    // and the cursor.
    return complete(await readThread(scope), task, run)
  }

  return Object.freeze<SubmissionQueue>({
    async receive(input) {
      const fields = readInput(input, ['scope', 'body', 'classification'], 'queue receive input')
      const scope = threadScope(fields.scope)
      const body = queueText(fields.body, 'queue body', MAX_MESSAGE_CODE_POINTS)
      const { classification } = fields
      if (classification !== 'waiting-choice' && classification !== 'queued-task') {
        return refuse('initial queue classification is invalid')
      }
      const createdAt = now()
      const submissionId = queueText(createId('submission'), 'submission id')
      // The record is pending in both cases, and the wanted classification only selects the first
      // state: 'queued-task' gives 'received' and 'waiting-choice' stays as it is.
      const submission = await threadStore.appendSubmission({
        expected: (await readThread(scope)).cursor,
        submission: {
          schema: 'assistant-submission-v1',
          scope,
          submissionId,
          body,
          classification: 'pending',
          state: classification === 'queued-task' ? 'received' : 'waiting-choice',
          createdAt,
          updatedAt: createdAt,
        },
      })
      if (classification === 'waiting-choice') return submission
      // A second write puts the task in the queue. It needs a thread read after the append, as the
      // cursor used there is used up. Between the two writes the record stands as 'received'.
      return transition(await readThread(scope), submissionId, 'choose-queue')
    },
    async choose(input) {
      const fields = readInput(input, ['scope', 'submissionId', 'choice'], 'queue choice input')
      const scope = threadScope(fields.scope)
      const submissionId = queueText(fields.submissionId, 'submission id')
      const thread = await readThread(scope)
      const { choice } = fields
      // Object.hasOwn keeps inherited names such as 'toString' from passing as a choice.
      if (typeof choice !== 'string' || !Object.hasOwn(CHOICES, choice)) return refuse('queue choice is invalid')
      return transition(thread, submissionId, CHOICES[choice as SubmissionChoice])
    },
    async reorder(input) {
      const fields = readInput(input, ['scope', 'submissionId', 'command'], 'queue reorder input')
      const direction = fields.command
      // The command is checked before the store is touched, so a wrong one costs no read.
      if (direction !== 'move-up' && direction !== 'move-down') return refuse('queue reorder command is invalid')
      const scope = threadScope(fields.scope)
      const { cursor: expected } = await readThread(scope)
      const submissionId = queueText(fields.submissionId, 'submission id')
      return threadStore.reorderSubmission({ expected, scope, submissionId, direction, now: now() })
    },
    async cancel(input) {
      const fields = readInput(input, ['scope', 'submissionId'], 'queue cancel input')
      const thread = await readThread(threadScope(fields.scope))
      // Only the id is checked here; whether the submission can still be cancelled is left to the
      // store's transition.
      return transition(thread, queueText(fields.submissionId, 'submission id'), 'cancel')
    },
    consumeNext,
  })
}
