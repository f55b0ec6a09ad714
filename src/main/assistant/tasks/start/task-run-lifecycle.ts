/*
 * Checks the lifecycle that a task start carries and then yields the thread and the run in which
 * the task works. A continued task gets its existing run back once the thread, the run's goal and
 * the stored message agree with the input. A queued task must find its message already stored,
 * while a new one appends it; both then go through the same create-and-bind call. Refusals pass
 * through a callback, so a caller sees its own kind of error.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { goalSummaryOf } from '#shared/assistant/runtime/goal-summary.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { AssistantThread, ThreadMessage } from '../../records/threads/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { TaskLifecycle } from '../model-task-runtime.ts'
import { fieldId, type RefuseField } from '../task-fields.ts'

// Every runtime gets its run in the same way: the user's message first, then the run that answers it, bound to an idle
// thread.

const MODES = ['new', 'queued', 'continue'] as const
const MESSAGE_PAGE = 200
/**
 * With 200 messages asked for per page, the search in findMessage reaches at most 6,400 messages.
 */
const MAX_PAGES = 32
const MAX_ATTEMPTS = 4

/** Is to throw the caller's own error. */
export type OnRefused = (text: string) => unknown

const refusing =
  (onRefused: OnRefused): RefuseField =>
  (text) => {
    onRefused(text)
    // Reached only when the callback returned instead of throwing. Without it the code after a
    // refusal would go on with an invalid value.
    throw new Error(`ASSISTANT_TASK_RUN_LIFECYCLE_INVALID: ${text}`)
  }

/**
 * An absent value means a new task. A new task may bring a run id but needs none; { mode: 'queued'
 * } without one is refused, because the run of a queued or continued task has been fixed
 * beforehand.
 */
export function cleanAssistantTaskStartLifecycleV1(value: unknown, onInvalid: OnRefused): TaskLifecycle {
  const refuse = refusing(onInvalid)
  if (value === undefined) return Object.freeze({ mode: 'new' })
  let record
  try {
    record = snapshotExact(value, ['mode', 'runId'], { requiredKeys: ['mode'], label: 'task lifecycle' })
  } catch (error) {
    // The snapshot throws an error of its own, which is turned into the caller's here.
    return refuse(errorMessage(error, 'task lifecycle is invalid'))
  }
  const { mode } = record
  if (!isOneOf(mode, MODES)) return refuse('task lifecycle mode is invalid')
  const runId = record.runId === undefined ? '' : fieldId(record.runId, 'task lifecycle run id', refuse)
  if (!runId && mode !== 'new') return refuse('queued and continued tasks require a reserved run id')
  // Spreading the empty string adds nothing, so a task without a run id has no runId key at all
  // rather than an empty one.
  return Object.freeze({ mode, ...(runId && { runId }) })
}

export interface CommittedMessageQuery {
  readonly sourceMessageId: string
  readonly body: string
  /** Not compared when absent. */
  readonly attachmentRefs?: readonly string[]
}

/** The message that a queued or continued task answers, exactly as the user sent it. */
export async function findCommittedUserMessageV1(
  threadStore: Pick<RuntimeStore['threadStore'], 'readMessages'>,
  scope: ThreadScope,
  { sourceMessageId, body, attachmentRefs }: CommittedMessageQuery,
  onUnavailable: OnRefused,
): Promise<ThreadMessage> {
  const refuse = refusing(onUnavailable)
  const message = await findMessage(threadStore, scope, sourceMessageId)
  if (!message) return refuse('committed user message is missing')
  // The id alone is not enough: role, source and text must agree too. The attachment lists are
  // compared as canonical text, since two separate arrays are not equal under ===.
  const isSame =
    message.role === 'user' &&
    message.source === 'user-input' &&
    message.body === body &&
    (!attachmentRefs || canonicalJson(message.attachmentRefs) === canonicalJson(attachmentRefs))
  return isSame ? message : refuse('committed user message does not match the task input')
}

/**
 * Follows the store's cursors from page to page and stops at the first hit or at a page without a
 * next cursor. Undefined therefore means either that the pages ran out or that the page limit was
 * reached.
 */
export async function findMessage(
  threadStore: Pick<RuntimeStore['threadStore'], 'readMessages'>,
  scope: ThreadScope,
  messageId: string,
): Promise<ThreadMessage | undefined> {
  let before: string | undefined
  for (let pages = 0; pages < MAX_PAGES; pages += 1) {
    const page = await threadStore.readMessages({ scope, limit: MESSAGE_PAGE, ...(before && { before }) })
    const message = page.items.find((candidate) => candidate.messageId === messageId)
    if (message || !page.nextCursor) return message
    before = page.nextCursor
  }
  return undefined
}

export interface TaskRunPreparation {
  readonly runtimeStore: Pick<RuntimeStore, 'createAndBindRun'> & {
    readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread' | 'readMessages' | 'appendMessage'>
    readonly runStore: Pick<RuntimeStore['runStore'], 'getRun'>
  }
  readonly threadIdentity: ThreadScope
  readonly runIdentity: RunScope
  readonly lifecycle: TaskLifecycle
  readonly sourceMessageId: string
  readonly userMessage: string
  readonly attachmentRefs: readonly string[]
  /**
   * Time of birth of the message and of a run made here; also handed to the binding as the current
   * time.
   */
  readonly createdAt: number
  readonly onUnavailable: OnRefused
  readonly runtimeProtocol?: typeof MAIN_HARNESS_PROTOCOL
  /** The message names the run that it starts. */
  readonly sourceRunLink?: boolean
}

/**
 * For a continued task the thread is the one read at the start; otherwise it is the one that the
 * binding returned.
 */
export interface PreparedTaskRun {
  readonly thread: AssistantThread
  readonly run: AssistantRun
  /** As it was before this task. */
  readonly previousCheckpointId?: string
}

export async function prepareAssistantTaskRunV1(input: TaskRunPreparation): Promise<PreparedTaskRun> {
  const { runtimeStore, threadIdentity, runIdentity, lifecycle, runtimeProtocol, sourceRunLink = false } = input
  const { threadStore, runStore } = runtimeStore
  const { sourceMessageId, userMessage, attachmentRefs, createdAt, onUnavailable } = input
  const refuse = refusing(onUnavailable)
  if (!isOneOf(runtimeProtocol, [undefined, MAIN_HARNESS_PROTOCOL])) return refuse('task protocol is invalid')
  // A link from the message to its run is accepted only together with a protocol: true with an
  // undefined protocol is refused.
  if (typeof sourceRunLink !== 'boolean' || (sourceRunLink && !runtimeProtocol)) {
    return refuse('source run locator is invalid')
  }
  async function readActive(): Promise<AssistantThread> {
    const current = await threadStore.getThread({ scope: threadIdentity })
    return current?.state === 'active' ? current : refuse('task requires one active thread')
  }
  const thread = await readActive()
  // Taken before anything is written, so the answer still names the earlier checkpoint when the
  // thread it carries is a later one.
  const { contextCheckpointId } = thread
  const answer = (current: AssistantThread, run: AssistantRun): PreparedTaskRun => ({
    thread: current,
    run,
    ...(contextCheckpointId && { previousCheckpointId: contextCheckpointId }),
  })
  const findCommitted = () =>
    findCommittedUserMessageV1(
      threadStore,
      threadIdentity,
      { sourceMessageId, body: userMessage, attachmentRefs },
      onUnavailable,
    )

  if (lifecycle.mode === 'continue') {
    const run = await runStore.getRun({ scope: runIdentity })
    // A missing run passes this check and is refused by the next one, as it is not open.
    if (run && run.runtimeProtocol !== runtimeProtocol) {
      return refuse('continued task cannot change its birth protocol')
    }
    const isOpen = run && !run.terminal && !run.stopIntent && thread.activeRunId === runIdentity.runId
    // The goal must already name this message and its summary. Nothing here revises it, so the
    // revision has to come before this call.
    const isRevised = run?.goal.summary === goalSummaryOf(userMessage) && run.goal.sourceMessageId === sourceMessageId
    if (!isOpen || !isRevised) return refuse('continued task does not match the active revised run')
    await findCommitted()
    return answer(thread, run)
  }

  const refuseBusy = () => refuse('new task requires one idle thread')
  // Checked before the message is appended, so that a thread found busy here does not gain a
  // message without a run.
  if (thread.activeRunId) return refuseBusy()
  if (lifecycle.mode === 'queued') await findCommitted()
  else {
    const message: ThreadMessage = {
      schema: 'assistant-thread-message-v1',
      scope: threadIdentity,
      messageId: sourceMessageId,
      role: 'user',
      body: userMessage,
      source: 'user-input',
      attachmentRefs,
      createdAt,
      ...(sourceRunLink && { sourceRunId: runIdentity.runId }),
    }
    // Right after an earlier task, words and a name of it may still be written to the thread.
    await atCurrentCursor(MAX_ATTEMPTS, async () => {
      // Run and cursor come from one read inside the attempt, so the append expects the very state
      // in which no run was active.
      const { activeRunId, cursor: expected } = await readActive()
      return activeRunId ? refuseBusy() : threadStore.appendMessage({ expected, message })
    })
  }
  // A start that was interrupted may have made the run already; with another time of birth it would be another run.
  const made = await runStore.getRun({ scope: runIdentity })
  // Take a run made at 1000 whose start is repeated at 1500: createdAt stays 1000, while now is
  // 1500.
  const bound = await runtimeStore.createAndBindRun({
    run: {
      scope: runIdentity,
      kind: 'model-task',
      goal: { revision: 1, summary: goalSummaryOf(userMessage), sourceMessageId },
      createdAt: made?.createdAt ?? createdAt,
      ...(runtimeProtocol && { runtimeProtocol }),
    },
    now: createdAt,
  })
  // The run is read again after the binding; the binding's own copy serves only when that read
  // finds nothing.
  return answer(bound.thread, (await runStore.getRun({ scope: runIdentity })) ?? bound.run)
}
