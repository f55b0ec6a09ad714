/*
 * Starts tasks and carries each through to its end. The options are checked once, then the
 * register of active runs, the writes and the course are wired together around one notifier. A
 * task is cleaned, bound to its thread as a run and handed to the course, while the caller learns
 * the run id as soon as the binding is done. The controls of the active runs are offered on the
 * same object.
 */
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { asList, type UnknownRecord } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import { createAssistantModelRunActivityV1 } from '../../context/run-activity.ts'
import type { EphemeralContext, ModelTaskInput, TaskLifecycle } from '../../tasks/model-task-runtime.ts'
import { cleanAssistantTaskStartLifecycleV1, prepareAssistantTaskRunV1 } from '../../tasks/start/task-run-lifecycle.ts'
import { cleanAssistantModelTaskInputV1 } from '../../tasks/task-input.ts'
import { createActiveRuns, threadKeyOf } from './active-runs.ts'
import { createTaskCourse, type TaskEnd } from './task-course.ts'
import { TASK_CODE } from './failure-classes.ts'
import { exactAssistantModelTaskRuntimeOptionsV1, invalidTask, type TaskRuntimeOptions } from './task-options.ts'
import { createTaskWrites } from './task-writes.ts'

export interface TaskControl {
  /** Cleaned. */
  readonly taskLifecycle: TaskLifecycle
  /** Called once, when the run is bound to its thread. */
  readonly onBound: (runId: string) => void
}

/**
 * Further assets are dropped without an error: of six given, the first four are used.
 */
const MAX_ASSETS = 4

/** Carries out tasks as runs of the cloud service. It writes to the conversation alone: the canvas has owners of its own. */
export function createAssistantModelTaskRuntimeV1(given: TaskRuntimeOptions) {
  const options = exactAssistantModelTaskRuntimeOptionsV1(given)
  const { createId, runtimeStore } = options
  const { active, notify, ...controls } = createActiveRuns({
    runtimeStore,
    code: `${TASK_CODE}INVALID`,
    // Must stay a function of its own. The writes are created just below because they need the
    // notifier from here, and reading them at this point would throw a ReferenceError.
    requestStop: (scope) => writes.requestStop(scope),
  })
  const writes = createTaskWrites(options, notify)
  const course = createTaskCourse(options, writes, notify)

  // Resolves with the end of the task, not with its start. The input is cleaned first, so a bad
  // one fails before a run id is created or anything is stored.
  async function runComplexReadonly(
    taskInput: ModelTaskInput,
    { onBound, taskLifecycle: lifecycle }: TaskControl,
    context?: Partial<EphemeralContext>,
  ): Promise<TaskEnd> {
    const input = cleanAssistantModelTaskInputV1(taskInput)
    const referenceAssets = asList(context?.referenceAssets).slice(0, MAX_ASSETS) as readonly UnknownRecord[]
    // A lifecycle that already names a run keeps that id; otherwise a new one is made.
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
      // Comes after the preparation, so a failure there never reports a bound run. It also
      // precedes the notification and the course, so the run id is out before the model is asked.
      onBound(scope.runId)
      notify(scope, 'run')
      return course(activity, { run, thread, input, lifecycle, referenceAssets }, previousCheckpointId)
    })
  }

  return Object.freeze({
    runComplexReadonly,

    // Returns once the run is bound, leaving the completion to be awaited separately.
    async startComplexReadonly(
      input: ModelTaskInput,
      lifecycle?: TaskLifecycle,
      context?: Partial<EphemeralContext>,
    ): Promise<{ readonly runId: string; readonly completion: Promise<TaskEnd> }> {
      const taskLifecycle = cleanAssistantTaskStartLifecycleV1(lifecycle, invalidTask)
      const bound = defer<string>()
      // Not awaited here, but raced against the binding below. A failure before binding rejects
      // the race, where waiting for the binding alone would hang forever. The race also attaches a
      // handler to the completion, so a later failure is seen just by those who await it.
      const completion = runComplexReadonly(input, { taskLifecycle, onBound: bound.resolve }, context)
      // Once it is bound, whoever waits for the completion hears of a failure.
      const runId = await Promise.race([bound.promise, completion.then(() => bound.promise)])
      return Object.freeze({ runId, completion })
    },

    ...controls,
  })
}

export type CloudTaskRuntime = ReturnType<typeof createAssistantModelTaskRuntimeV1>
