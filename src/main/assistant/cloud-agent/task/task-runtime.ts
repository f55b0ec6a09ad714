import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asList, type UnknownRecord } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import {
  type ActiveModelRuns,
  createAssistantModelRunActivityV1,
  type ModelRunActivity,
  withRetainedModelRunStorageV1,
} from '../../context/run-activity.ts'
import type { GoalRevisionTransition } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { EphemeralContext, ModelTaskInput, RunProgress, TaskLifecycle } from '../../tasks/model-task-runtime.ts'
import { cleanAssistantTaskStartLifecycleV1, prepareAssistantTaskRunV1 } from '../../tasks/start/task-run-lifecycle.ts'
import { cleanAssistantModelTaskInputV1 } from '../../tasks/task-input.ts'
import { createTaskCourse, type TaskEnd } from './task-course.ts'
import { TASK_CODE } from './failure-classes.ts'
import { exactAssistantModelTaskRuntimeOptionsV1, invalidTask, type TaskRuntimeOptions } from './task-options.ts'
import { createTaskWrites, type NotifyTask } from './task-writes.ts'

export interface TaskControl {
  /** Cleaned. */
  readonly taskLifecycle: TaskLifecycle
  /** Called once, when the run is bound to its thread. */
  readonly onBound: (runId: string) => void
}

const MAX_ASSETS = 4
const answerOf = <Status extends string>(ok: boolean, status: Status) => Object.freeze({ ok, status })
const threadKeyOf = (scope: RunScope): string => scopeDigest(threadScopeOf(scope))

const exact = <const Key extends string>(value: unknown, keys: readonly Key[], label: string) =>
  snapshotExact(value, keys, { code: `${TASK_CODE}INVALID`, label })

/** Carries out tasks as runs of the cloud service. It writes to the conversation alone: the canvas has owners of its own. */
export function createAssistantModelTaskRuntimeV1(given: TaskRuntimeOptions) {
  const options = exactAssistantModelTaskRuntimeOptionsV1(given)
  const { createId, runtimeStore } = options
  const { runStore } = runtimeStore
  const active: ActiveModelRuns = new Map()
  const listeners = new Set<(progress: RunProgress) => void>()
  const notify: NotifyTask = (scope, reason) => {
    for (const listener of Array.from(listeners)) {
      try {
        listener({ scope: threadScopeOf(scope), runId: scope.runId, reason })
      } catch {}
    }
  }
  const writes = createTaskWrites(options, notify)
  const course = createTaskCourse(options, writes, notify)

  function findActive(scope: RunScope): ModelRunActivity | undefined {
    const activity = active.get(threadKeyOf(scope))
    return activity && scopeDigest(activity.scope) === scopeDigest(scope) ? activity : undefined
  }

  async function runComplexReadonly(
    taskInput: ModelTaskInput,
    { onBound, taskLifecycle: lifecycle }: TaskControl,
    context?: Partial<EphemeralContext>,
  ): Promise<TaskEnd> {
    const input = cleanAssistantModelTaskInputV1(taskInput)
    const referenceAssets = asList(context?.referenceAssets).slice(0, MAX_ASSETS) as readonly UnknownRecord[]
    const scope = runScope({ ...input.scope, runId: lifecycle.runId ?? createId('run') })
    const activity = createAssistantModelRunActivityV1(runtimeStore, scope)
    return activity.run(active, threadKeyOf(scope), async () => {
      const { previousCheckpointId, run, thread } = await prepareAssistantTaskRunV1({
        runtimeStore,
        threadIdentity: input.scope,
        runIdentity: scope,
        lifecycle,
        sourceMessageId: input.sourceMessageId,
        userMessage: input.userMessage,
        attachmentRefs: input.attachmentRefs,
        createdAt: writes.now(),
        onUnavailable: invalidTask,
      })
      onBound(scope.runId)
      notify(scope, 'run')
      return course(activity, { run, thread, input, lifecycle, referenceAssets }, previousCheckpointId)
    })
  }

  return Object.freeze({
    runComplexReadonly,

    async startComplexReadonly(
      input: ModelTaskInput,
      lifecycle?: TaskLifecycle,
      context?: Partial<EphemeralContext>,
    ): Promise<{ readonly runId: string; readonly completion: Promise<TaskEnd> }> {
      const taskLifecycle = cleanAssistantTaskStartLifecycleV1(lifecycle, invalidTask)
      const bound = defer<string>()
      const completion = runComplexReadonly(input, { taskLifecycle, onBound: bound.resolve }, context)
      // Once it is bound, whoever waits for the completion hears of a failure.
      const runId = await Promise.race([bound.promise, completion.then(() => bound.promise)])
      return Object.freeze({ runId, completion })
    },

    async cancelRun(input: { readonly scope: RunScope }) {
      const scope = runScope(exact(input, ['scope'], 'cancel input').scope)
      const activity = findActive(scope)
      if (!activity) return answerOf(false, 'not-found')
      const isOpen = await withRetainedModelRunStorageV1(activity, async () => {
        const run = await runStore.getRun({ scope })
        if (!run || run.terminal) return false
        await writes.requestStop(scope)
        return true
      })
      if (!isOpen) return answerOf(false, 'not-found')
      activity.controller.abort()
      await activity.settled
      return answerOf(true, 'cancel-requested')
    },

    /** The run goes on under its new goal, in a call that its caller begins. */
    async supersedeRun(input: { readonly scope: RunScope; readonly transition: GoalRevisionTransition }) {
      const fields = exact(input, ['scope', 'transition'], 'supersede input')
      const scope = runScope(fields.scope)
      const activity = findActive(scope)
      if (!activity) return answerOf(false, 'not-owned')
      activity.superseded = true
      try {
        await withRetainedModelRunStorageV1(activity, async () => {
          const expected = (await runStore.getRun({ scope }))!.cursor
          return runStore.reviseGoal({ expected, scope, transition: fields.transition as GoalRevisionTransition })
        })
      } catch (error) {
        activity.superseded = false
        throw error
      }
      activity.controller.abort('steer')
      await activity.settled
      return answerOf(true, 'superseded')
    },

    ownsRun: ({ scope }: { readonly scope: RunScope }): boolean => findActive(runScope(scope)) !== undefined,

    subscribeProgress(listener: (progress: RunProgress) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  })
}

export type CloudTaskRuntime = ReturnType<typeof createAssistantModelTaskRuntimeV1>
