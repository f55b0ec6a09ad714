/*
 * Records the progress and the end of one task in its run and its thread, and calls notify once an
 * event or the end is stored. The functions share only the clock, the stores and the id labels;
 * what they know of a run or thread is read afresh from the store. Each append and each checkpoint
 * write reads its cursor inside the callback given to atCurrentCursor, so a repeated callback
 * works with a new cursor. A checkpoint goes through prepare, event, finalize, event. A failed run
 * goes through explanation, beforeEnd, settlement, with a look before and after at whether it is
 * still open.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  type AssembledContext,
  assistantContextNeedsHistorySummaryV1,
  finalizeAssistantRuntimeContextV1,
} from '../../context/assembly/assemble-context.ts'
import type { InputLimitExtras } from '../../records/failures/input-limit.ts'
import type { AssistantRun, CallerEventKind, ToolFailureEvidence } from '../../records/runs/types.ts'
import type { CheckpointFinalization } from '../../records/threads/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { appendAssistantPublicFailureResultV1 } from '../../tasks/failure-result.ts'
import type { RunProgress } from '../../tasks/model-task-runtime.ts'
import type { FailureClass } from './failure-classes.ts'
import type { EventExtras } from './recovery-events.ts'
import { failTask, invalidTask, type TaskRuntimeOptions } from './task-options.ts'

const ATTEMPTS = 3

/**
 * The parts of inputLimit are spread into the failure event; null or undefined adds nothing there.
 */
export interface TaskFailure extends FailureClass {
  readonly inputLimit?: InputLimitExtras | null
  readonly toolFailureEvidence?: ToolFailureEvidence
}

export type NotifyTask = (scope: RunScope, reason: RunProgress['reason']) => void

/** What the ids of a task's events and of its stop are made of. */
export interface TaskLabels {
  /**
   * The two names go into the digest, so another name gives the same step another id. The digits
   * say how many characters of the event digest are kept.
   */
  readonly event: string
  readonly eventDigits: number
  readonly stop: string
}
const LABELS: TaskLabels = {
  event: 'assistant-model-task-event-v1',
  eventDigits: 32,
  stop: 'assistant-model-task-stop-v1',
}

/** What a task writes into its run and its thread. */
export function createTaskWrites(
  options: Pick<TaskRuntimeOptions, 'clock' | 'runtimeStore'>,
  notify: NotifyTask,
  labels = LABELS,
) {
  const { clock, runtimeStore } = options
  const { runStore, settleRunAndThread, threadStore } = runtimeStore

  // Zero is a valid time. NaN, 1.5 and -1 are refused before they can reach a stored record.
  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : invalidTask('runtime clock is invalid')
  }

  /** What says the same of the same step has the same id. */
  function eventIdOf(scope: RunScope, kind: CallerEventKind, revision: number, extras: EventExtras): string {
    const { contextCheckpointId, evidenceDigest, itemId, modelCallRef, reasonCode } = extras
    // The first member that is not null or undefined wins, in this order, and the others do not
    // count. With revision 2, itemId 'i-1' and reasonCode 'LOST' the discriminator is '2:i-1', so
    // another reason for that item gives the same id. The time is left out as well.
    const subject = modelCallRef ?? contextCheckpointId ?? itemId ?? evidenceDigest ?? reasonCode ?? ''
    const discriminator = `${revision}:${subject}`
    return `${kind}-${digest(labels.event, { kind, scope, discriminator }).slice(0, labels.eventDigits)}`
  }

  async function appendRunEvent(
    scope: RunScope,
    kind: CallerEventKind,
    extras: EventExtras = {},
  ): Promise<AssistantRun> {
    const run = await atCurrentCursor(ATTEMPTS, async () => {
      const missing = 'run disappeared before its event was recorded'
      // The cursor and the goal revision come from the same read, so the id and the event belong
      // to the state the append expects.
      const { cursor: expected, goal } = (await runStore.getRun({ scope })) ?? failTask('RUN_MISSING', missing)
      const goalRevision = goal.revision
      const eventId = eventIdOf(scope, kind, goalRevision, extras)
      const event = deepFreeze({ eventId, scope, goalRevision, kind, at: now(), ...extras })
      return runStore.appendEvent({ expected, event })
    })
    // Reached only when the append succeeded; a failed append rejects without a notice.
    notify(scope, 'run')
    return run
  }

  async function requestStop(scope: RunScope): Promise<void> {
    const run = await runStore.getRun({ scope })
    // A run that is missing, ended or already stopping is left as it is, so the first stop keeps
    // its time and revision.
    if (!run || run.terminal || run.stopIntent) return
    // Only the scope goes into the id, so two requests that race for one run carry the same stop
    // id.
    const stopId = `stop-${digest(labels.stop, scope).slice(0, 24)}`
    const stop = { stopId, goalRevision: run.goal.revision, reason: 'user-stop', requestedAt: now() } as const
    await runStore.requestStop({ scope, stop })
  }

  return Object.freeze({
    now,
    appendRunEvent,
    requestStop,

    async persistContextCheckpoint(scope: RunScope, assembled: AssembledContext): Promise<CheckpointFinalization> {
      const { checkpoint, summaryPlan } = assembled
      const { checkpointId: contextCheckpointId } = checkpoint
      // Checked before the first write, so a context that lacks its summary plan leaves neither a
      // checkpoint nor an event behind.
      if (assistantContextNeedsHistorySummaryV1(checkpoint) && !summaryPlan) {
        const text = 'omitted history cannot be represented by one verified local checkpoint'
        failTask('CONTEXT_COMPACTION_INSUFFICIENT', text)
      }
      // Used once for prepare and once for finalize, because the thread may have moved on between
      // the two.
      const atThread = <Result>(write: (expected: AssistantRun['cursor']) => Promise<Result>) =>
        atCurrentCursor(ATTEMPTS, async () => {
          const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
          return write(thread!.cursor)
        })
      await atThread((expected) => threadStore.prepareContextCheckpoint({ expected, checkpoint }))
      await appendRunEvent(scope, 'context-checkpoint-prepared', { contextCheckpointId })
      // One reading serves both the computed finalization and its storage, so the two times cannot
      // differ.
      const at = now()
      const outcome = summaryPlan && ({ status: 'local-completed' } as const)
      const { finalization: result } = finalizeAssistantRuntimeContextV1(assembled, outcome, at)
      await atThread((expected) =>
        threadStore.finalizeContextCheckpoint({ expected, scope, checkpointId: contextCheckpointId, result, now: at }),
      )
      await appendRunEvent(scope, 'context-checkpoint-finalized', { contextCheckpointId })
      return result
    },

    /** `beforeEnd` may fail: that the run ends matters more. */
    async settleFailed(
      scope: RunScope,
      failure: TaskFailure,
      beforeEnd: () => Promise<unknown> = async () => {},
    ): Promise<void> {
      const { aborted, inputLimit, reasonCode, recoveryRequired, status, toolFailureEvidence } = failure
      // Read from the store at each call, since the run can be ended by others during any of the
      // awaits below.
      const isOpen = async () => {
        const run = await runStore.getRun({ scope })
        return run !== null && !run.terminal
      }
      if (!(await isOpen())) return
      // An aborted task gets a stop intent in place of the failure event and the public failure
      // text.
      if (aborted) await requestStop(scope)
      else {
        const evidence = toolFailureEvidence && { toolFailureEvidence }
        // The reasons are for the reader. That the run ends matters more.
        await appendRunEvent(scope, 'model-request-failed', { reasonCode, ...inputLimit, ...evidence }).catch(() => {})
        const explained = { clock, reasonCode, runtimeStore, scope, ...evidence }
        await appendAssistantPublicFailureResultV1(explained).catch(() => {})
      }
      await beforeEnd().catch(() => {})
      // The steps above take time. If the run ended meanwhile, its terminal state stands and no
      // notice is sent from here.
      if (!(await isOpen())) return
      const settledAt = now()
      try {
        await settleRunAndThread({ scope, terminal: { status, reasonCode, settledAt }, now: settledAt })
      } catch (error) {
        // A stop is also followed by the owner of the cloud runs, who may have been first.
        if (await isOpen()) throw error
      }
      // Also reached when the settlement failed but the run turned out to be ended. An abort gives
      // 'run' even where recovery was required.
      notify(scope, recoveryRequired && !aborted ? 'recovery' : 'run')
    },
  })
}

export type TaskWrites = ReturnType<typeof createTaskWrites>
