/*
 * Gathers what the tasks before the current one did, in a form small enough to hand on.
 * readTaskFacts lists the thread's runs, checks that they belong together, reads an observation
 * for each earlier one and lets withinBytes cut the result to size. Trouble with reading lowers
 * the availability, whereas a malformed or foreign list and an abort throw.
 */
import { scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { HarnessRunMethods } from '../../records/harness/store-methods.ts'
import { projectTaskObservation, publicExcerpt, type TaskObservation } from '../../records/journal/task-observation.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { CoreRunStore } from '../../store/types.ts'

const MAX_TASKS = 4
/**
 * Counted in UTF-8 bytes of the whole JSON, not in characters.
 */
const MAX_BYTES = 16_384
const REQUEST_CHARACTERS = 1_200

export interface TaskFacts {
  readonly schema: 'assistant-task-facts-v1'
  /** "partial": an earlier task could not be read whole. */
  readonly availability: 'available' | 'partial' | 'unavailable'
  readonly currentRequest: string
  /** Newest first. */
  readonly recentTasks: readonly TaskObservation[]
  readonly moreTasks: boolean
}

export interface TaskFactsInput {
  readonly runtimeStore: {
    readonly runStore: Pick<CoreRunStore, 'listRuns'> & Pick<HarnessRunMethods, 'readThreadRunObservation'>
  }
  readonly scope: RunScope
  readonly run: AssistantRun
  readonly signal?: AbortSignal
}

function fail(reason: string): never {
  throw codedError(`HARNESS_TASK_FACTS_${reason}`)
}

/** Leaves out the oldest steps of the oldest task first. */
function withinBytes(facts: TaskFacts): TaskFacts {
  if (Buffer.byteLength(JSON.stringify(facts)) <= MAX_BYTES) return facts
  // The list is newest first, so the last task that still has steps is the oldest. With no steps
  // left the index is -1, no task is found and the call fails with LIMIT.
  const index = facts.recentTasks.findLastIndex(({ operations }) => operations.length > 0)
  const task = facts.recentTasks[index] ?? fail('LIMIT')
  // Each pass drops one step and counts it, so the recursion ends and the reader can tell how many
  // are gone.
  const shorter = { ...task, operations: task.operations.slice(1), operationsOmitted: task.operationsOmitted + 1 }
  return withinBytes({ ...facts, recentTasks: facts.recentTasks.with(index, shorter) })
}

/** What earlier tasks of the thread have done, read anew each time. */
export async function readTaskFacts({ runtimeStore, scope, run, signal }: TaskFactsInput): Promise<TaskFacts> {
  const { runStore } = runtimeStore
  const threadScope = threadScopeOf(scope)
  const empty: TaskFacts = {
    schema: 'assistant-task-facts-v1',
    availability: 'available',
    currentRequest: publicExcerpt(run.goal.summary, REQUEST_CHARACTERS),
    recentTasks: [],
    moreTasks: false,
  }
  const assertRunning = () => (signal?.aborted ? fail('STOPPED') : undefined)
  // Six at most: the current run, four earlier ones, and one more that shows there are others.
  const listed = await runStore.listRuns({ threadScope, limit: MAX_TASKS + 2 }).catch(() => null)
  assertRunning()
  if (!listed) return Object.freeze({ ...empty, availability: 'unavailable' })
  if (!Array.isArray(listed.items)) return fail('INVALID')
  const owner = scopeDigest(threadScope)
  const isOfThread = listed.items.every((item) => scopeDigest(threadScopeOf(item.scope)) === owner)
  const areDistinct = new Set(listed.items.map((item) => item.scope.runId)).size === listed.items.length
  if (!isOfThread || !areDistinct) fail('SCOPE')

  // Runs created later than this one are left out, so a resumed task does not take newer work for
  // its past.
  const earlier = listed.items.filter((item) => item.scope.runId !== scope.runId && item.createdAt <= run.createdAt)
  let isPartial = false
  const recentTasks: TaskObservation[] = []
  for (const item of earlier.slice(0, MAX_TASKS)) {
    assertRunning()
    // The cursor from the listing lets the store refuse a run that was written to since. That task
    // then counts as unreadable.
    const question = { threadScope, runId: item.scope.runId, expectedCursor: item.cursor }
    const observed = await runStore.readThreadRunObservation(question).catch(() => null)
    isPartial ||= !observed?.factsAvailable
    // An unreadable task keeps its place, projected from the run alone, so the gap stays visible.
    recentTasks.push(observed ?? projectTaskObservation(item, null))
  }
  const moreTasks = listed.nextCursor !== undefined || earlier.length > MAX_TASKS
  const availability = isPartial ? 'partial' : 'available'
  return Object.freeze(withinBytes({ ...empty, availability, recentTasks, moreTasks }))
}
