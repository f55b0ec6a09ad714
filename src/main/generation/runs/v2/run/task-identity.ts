/*
 * Obtains the task of a run and writes its acknowledgement before the onTask hook hears of it.
 * createTask writes the dispatch mark, sends the create and sorts the answer into acknowledgement,
 * rejection or uncertainty, while recoverTask starts from the stored state and sends no create. An
 * uncertain case in either ends in the same time-limited lookup, and when that finds nothing the
 * state is returned as it is stored.
 */
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import { cleanCreateRejection } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { GenerationTaskHandle, TaskAcknowledgement } from '#shared/models/protocols/run-v2/replies.ts'
import { orNull } from '#shared/kit/records.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { type PreparedRequest, taskHandle } from '#main/generation/records/run-v2/request.ts'
import type { SubmissionState } from '#main/generation/records/run-v2/submission-state.ts'
import { isClosedWithoutTask } from '#main/generation/records/run-v2/outcomes.ts'
import { isTransferFailure } from './read-retry.ts'
import type { RunContext } from './run-context.ts'
import type { SubmitHook } from './run-request.ts'

// How a run comes by its task: one create, and after that only lookups by its client run id.

const LOOKUP_LIMIT_MS = 3000
const LOOKUP_ATTEMPTS = 3
/**
 * Multiplied by the attempt number, so the pauses are at least 250 ms and then 500 ms; none
 * follows the third attempt.
 */
const LOOKUP_PAUSE_STEP_MS = 250

export interface TaskHooks {
  readonly onTask?: (handle: GenerationTaskHandle) => unknown
  readonly signal?: AbortSignal
  readonly withRuntimeSubmit?: SubmitHook
}

async function rememberTask({ write }: RunContext, ack: TaskAcknowledgement, { onTask }: TaskHooks) {
  // Written before the hook is even checked, so a missing or throwing onTask cannot lose the task.
  const state = await write({ type: 'task-ack', ack })
  if (typeof onTask !== 'function') return fail('TASK_SAVE_PORT')
  await onTask(taskHandle(ack))
  return state
}

async function findTask({ http, wait }: RunContext, prepared: PreparedRequest, signal: AbortSignal) {
  for (let attempt = 1; attempt <= LOOKUP_ATTEMPTS && !signal.aborted; attempt += 1) {
    let pause = LOOKUP_PAUSE_STEP_MS * attempt
    try {
      const answer = await http.lookup(prepared, signal)
      if (answer.ok) return answer
      // Not found is tried again even when the answer is not marked retryable; any other final
      // answer ends the search.
      if (answer.code !== 'GENERATION_RUN_NOT_FOUND' && !answer.retryable) break
      // The longer wait wins: on attempt 1 a retryAfterMs of 800 gives 800 ms, while one of 100
      // leaves 250.
      pause = Math.max(pause, answer.retryAfterMs ?? 0)
    } catch (failure) {
      if (!isTransferFailure(failure)) break
    }
    // A rejected pause is swallowed; if the signal was aborted, the loop condition ends the search
    // with null.
    if (attempt < LOOKUP_ATTEMPTS) await wait(pause, signal).catch(() => {})
  }
  return null
}

/** Without an acknowledgement in the answer, the create stays uncertain. */
async function lookup(context: RunContext, hooks: TaskHooks): Promise<SubmissionState> {
  const { prepared } = await context.read()
  const ack = await withTimeLimit(LOOKUP_LIMIT_MS, hooks.signal, (signal) => findTask(context, prepared, signal))
  return ack ? rememberTask(context, ack, hooks) : context.read()
}

export async function recoverTask(context: RunContext, hooks: TaskHooks): Promise<SubmissionState> {
  const state = await context.read()
  if (isClosedWithoutTask(state)) return state
  // A stored acknowledgement needs no request, but onTask is called again, so the hook must bear
  // hearing of the same task twice.
  return state.ack ? rememberTask(context, state.ack, hooks) : lookup(context, hooks)
}

/** The dispatch mark is written first and cannot be written twice: whoever loses that write sends nothing. */
export async function createTask(context: RunContext, hooks: TaskHooks): Promise<SubmissionState> {
  if (hooks.signal?.aborted) fail('HTTP_ABORTED')
  const { prepared, quote } = await context.write({ type: 'dispatch-requested' })
  const answer = await context.http
    .createOwned(prepared, quote!, hooks.signal, hooks.withRuntimeSubmit)
    .catch(() => null)
  if (answer?.ok) return rememberTask(context, answer, hooks)
  // A lost answer, or one that yields no clean rejection, does not prove that no task exists, so
  // it leads to the lookup and is not recorded as rejected.
  const rejection = answer && orNull(() => cleanCreateRejection(answer, prepared))
  return rejection ? context.write({ type: 'create-rejected', rejection }) : lookup(context, hooks)
}
