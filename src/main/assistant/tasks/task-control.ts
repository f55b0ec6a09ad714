/*
 * Settles or resumes a run on request and answers with a status and the scope of its thread. A
 * stop that nobody confirmed is written to the store as a terminal state, while a resume is left
 * to the model task runtime, whose answer gives the status. Both paths build their result in the
 * same way, without the run's id.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { RunTerminal } from '../records/runs/types.ts'
import type { RuntimeStore } from '../store/types.ts'

export interface TaskControlResult {
  readonly status: string
  readonly scope: ThreadScope
}

/**
 * Takes the run's id out of the scope, so that callers get the thread alone.
 */
const resultOf = (status: string, { runId: _, ...scope }: RunScope): TaskControlResult =>
  Object.freeze({ status, scope: Object.freeze(scope) })

/**
 * Nobody confirmed the stop, so the run's model task may still be at work: the run ends "recovery-required", never
 * "canceled".
 */
export async function settleUnknownMainStop(input: {
  readonly runtimeStore: {
    readonly runStore: Pick<RuntimeStore['runStore'], 'getRun'>
    readonly settleRunAndThread: RuntimeStore['settleRunAndThread']
  }
  readonly scope: RunScope
  readonly now: number
}): Promise<TaskControlResult> {
  const { runtimeStore, scope, now } = input
  const run = await runtimeStore.runStore.getRun({ scope })
  // A run that does not exist fails here too, since its protocol reads as undefined.
  if (run?.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) throw new Error('MAIN_TASK_CONTROL_PROTOCOL')
  // A run that has already ended keeps its first outcome: nothing is written, and a repeated call
  // gives the same status.
  if (run.terminal) return resultOf(run.terminal.status, scope)
  const terminal: RunTerminal = {
    status: 'recovery-required',
    reasonCode: 'main-harness-stop-unconfirmed',
    settledAt: now,
  }
  await runtimeStore.settleRunAndThread({ scope, terminal, now })
  return resultOf(terminal.status, scope)
}

export interface MainRunRecovery {
  readonly recoverRun: (
    scope: RunScope,
    trigger: 'user-resume',
  ) => Promise<{ readonly handled: boolean; readonly status?: string } | undefined>
}

/** Also for a run that has ended "recovery-required". */
export async function resumeMainTask(input: {
  readonly modelTaskRuntime: MainRunRecovery
  readonly scope: RunScope
}): Promise<TaskControlResult> {
  const answer = await input.modelTaskRuntime.recoverRun(input.scope, 'user-resume')
  // No answer and an answer that was not handled are treated alike.
  if (!answer?.handled) throw codedError('MAIN_TASK_RECOVERY_REQUIRED')
  return resultOf(answer.status!, input.scope)
}
