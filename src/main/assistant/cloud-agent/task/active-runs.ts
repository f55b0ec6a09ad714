/*
 * Keeps track of the model runs at work in one runtime and lets others stop, steer or watch them.
 * The map of active runs is handed out as `active`; nothing here adds or removes an entry.
 * Cancelling and superseding follow the same path: find the activity, write the intent to storage,
 * abort the controller, then wait until the run has settled. Progress goes the other way, from
 * `notify` to the subscribed listeners.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import {
  type ActiveModelRuns,
  type ModelRunActivity,
  withRetainedModelRunStorageV1,
} from '../../context/run-activity.ts'
import type { GoalRevisionTransition } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { RunProgress } from '../../tasks/model-task-runtime.ts'
import type { NotifyTask } from './task-writes.ts'

export interface ActiveRunsNeeds {
  readonly runtimeStore: { readonly runStore: Pick<RuntimeStore['runStore'], 'getRun' | 'reviseGoal'> }
  /** Of malformed input. */
  readonly code: string
  readonly requestStop: (scope: RunScope) => Promise<void>
}

/**
 * Runs of the same thread share this key, which is what limits the map to one run for each thread.
 */
export const threadKeyOf = (scope: RunScope): string => scopeDigest(threadScopeOf(scope))
const answerOf = <Status extends string>(ok: boolean, status: Status) => Object.freeze({ ok, status })

/** The runs that one runtime works on, at most one for each thread, and how they are stopped, steered and watched. */
export function createActiveRuns({ code, requestStop, runtimeStore: { runStore } }: ActiveRunsNeeds) {
  const active: ActiveModelRuns = new Map()
  const listeners = new Set<(progress: RunProgress) => void>()
  const notify: NotifyTask = (scope, reason) => {
    // Works on a copy, so a listener may unsubscribe or add others during the round. One that
    // throws is skipped and the rest still hear.
    for (const listener of Array.from(listeners)) {
      try {
        listener({ scope: threadScopeOf(scope), runId: scope.runId, reason })
      } catch {}
    }
  }
  const exact = <const Key extends string>(value: unknown, keys: readonly Key[], label: string) =>
    snapshotExact(value, keys, { code, label })

  // The thread key may lead to a different run of the same thread, so the full scope is compared
  // too. Asking for run-1 while run-2 holds the thread gives undefined.
  function findActive(scope: RunScope): ModelRunActivity | undefined {
    const activity = active.get(threadKeyOf(scope))
    return activity && scopeDigest(activity.scope) === scopeDigest(scope) ? activity : undefined
  }

  return Object.freeze({
    active,
    notify,

    async cancelRun(input: { readonly scope: RunScope }) {
      const scope = runScope(exact(input, ['scope'], 'cancel input').scope)
      const activity = findActive(scope)
      if (!activity) return answerOf(false, 'not-found')
      // The stop is requested in storage before anything is aborted. If that fails, the error
      // reaches the caller and the run keeps working.
      const isOpen = await withRetainedModelRunStorageV1(activity, async () => {
        const run = await runStore.getRun({ scope })
        // A run that has already ended is answered like one that is not here, and its controller
        // is left alone.
        if (!run || run.terminal) return false
        await requestStop(scope)
        return true
      })
      if (!isOpen) return answerOf(false, 'not-found')
      activity.controller.abort()
      // The answer comes after the run has settled. Code that the run itself waits for must not
      // await this call, or neither would end.
      await activity.settled
      return answerOf(true, 'cancel-requested')
    },

    /** The run goes on under its new goal, in a call that its caller begins. */
    async supersedeRun(input: { readonly scope: RunScope; readonly transition: GoalRevisionTransition }) {
      const fields = exact(input, ['scope', 'transition'], 'supersede input')
      const scope = runScope(fields.scope)
      const activity = findActive(scope)
      if (!activity) return answerOf(false, 'not-owned')
      // Set before the goal is revised and the run aborted, so that the run finds the mark when it
      // stops. If the revision fails, the mark is taken back and the run goes on under its old
      // goal.
      activity.superseded = true
      try {
        await withRetainedModelRunStorageV1(activity, async () => {
          // The cursor is read in the same storage step as the revision that expects it.
          const expected = (await runStore.getRun({ scope }))!.cursor
          return runStore.reviseGoal({ expected, scope, transition: fields.transition as GoalRevisionTransition })
        })
      } catch (error) {
        activity.superseded = false
        throw error
      }
      // The reason tells this abort from that of `cancelRun`, which gives none.
      activity.controller.abort('steer')
      await activity.settled
      return answerOf(true, 'superseded')
    },

    /** Of whatever it is asked: it never fails. */
    ownsRun: (input: { readonly scope: RunScope }): boolean => Boolean(orNull(() => findActive(runScope(input.scope)))),

    subscribeProgress(listener: (progress: RunProgress) => void): () => void {
      // A function subscribed twice is held once, and the first unsubscribe removes it.
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  })
}
