/*
 * Keeps one running promise for each run scope and, when the work ends with a stop wanted, starts
 * a recovery in the background. The `active` map belongs to the caller and is shared with it;
 * `markStop` sets a flag on an entry there, which is read when the work ends. `owns` answers for
 * the follow-up work and not for a run that is still executing.
 */
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { AssistantRun } from '../records/runs/types.ts'
import { STOP_UNCONFIRMED_CODE } from './stop-readback.ts'
import type { RunStorageOwner } from '../store/router-types.ts'
import { createHarnessStopWork } from './stop-work.ts'

/** One cloud agent run that somebody waits for, by the digest of its scope. */
export interface ForegroundRun {
  readonly scope: RunScope
  readonly owner: RunStorageOwner
  readonly promise: Promise<ForegroundOutcome>
  stopRequested: boolean
}

export interface ForegroundOutcome {
  readonly result?: { readonly cancelled?: boolean; readonly recoveryRequired?: boolean } & UnknownRecord
}

export interface ProviderInput {
  readonly signal?: AbortSignal
  readonly onProgress?: (reason: string) => unknown
}

export interface CloudRunState {
  readonly cancelIntent: { readonly state: string }
}

export interface LegacyStopNeeds<State extends CloudRunState> {
  readonly active: Map<string, ForegroundRun>
  /** Recoveries under way. They already see to their run's stop. */
  readonly recoveries: ReadonlyMap<string, unknown>
  readonly runtimeStore: {
    readonly captureRunStorageOwner: (scope: RunScope) => RunStorageOwner
    readonly runStore: { readonly getRun: (input: { readonly scope: RunScope }) => Promise<AssistantRun | null> }
  }
  readonly readState: (scope: RunScope) => Promise<State | null | undefined>
  readonly recover: (order: {
    readonly scope: RunScope
    readonly trigger: 'user-stop'
    readonly onProgress: ProviderInput['onProgress']
  }) => Promise<unknown>
  readonly settleUnconfirmed: (scope: RunScope, state: State, code: string) => Promise<unknown>
}

export interface LegacyStopSupervisor {
  readonly run: (
    scope: RunScope,
    input: ProviderInput,
    execute: () => Promise<ForegroundOutcome>,
  ) => Promise<ForegroundOutcome>
  readonly owns: (scope: RunScope) => boolean
  readonly markStop: (scope: RunScope) => void
}

/** Runs a cloud agent run, and afterwards brings a stop that was asked for meanwhile to its end. */
export function createLegacyStopSupervisor<State extends CloudRunState>(
  needs: LegacyStopNeeds<State>,
): LegacyStopSupervisor {
  const { active, recoveries, runtimeStore, readState } = needs
  const followUps = createHarnessStopWork()

  async function reconcile(scope: RunScope, { onProgress }: ProviderInput): Promise<void> {
    try {
      const run = await runtimeStore.runStore.getRun({ scope })
      const state = await readState(scope)
      if (!run || run.terminal || !state) return
      // Either sign of a stop is enough, the intent on the run or the requested cancel in the
      // cloud state. With neither, the run is left alone.
      if (!run.stopIntent && state.cancelIntent.state !== 'requested') return
      await needs.recover({ scope, trigger: 'user-stop', onProgress })
      // Called inside a promise chain so that a listener that throws or rejects ends in the empty
      // catch. In the outer catch it would settle a recovered run as unconfirmed.
      await Promise.resolve('terminal')
        .then(onProgress)
        .catch(() => {})
    } catch {
      // Read again because the first read may be what failed, and a recovery may have changed the
      // state before it threw.
      const state = await readState(scope)
      if (state) await needs.settleUnconfirmed(scope, state, STOP_UNCONFIRMED_CODE)
    }
  }

  function wasStopped(run: ForegroundRun, { signal }: ProviderInput, outcome: ForegroundOutcome | undefined): boolean {
    const { cancelled, recoveryRequired } = outcome?.result ?? {}
    // A result with `cancelled` alone starts no follow-up; `recoveryRequired` must be true as
    // well. When the execution threw there is no outcome, and the flag and the signal decide.
    return run.stopRequested || signal?.aborted === true || (cancelled === true && recoveryRequired === true)
  }

  function run(scope: RunScope, input: ProviderInput, execute: () => Promise<ForegroundOutcome>) {
    const key = scopeDigest(scope)
    const known = active.get(key)
    // A second caller joins the run under way; its own `input` and `execute` are not used.
    if (known) return known.promise
    const owner = runtimeStore.captureRunStorageOwner(scope)
    const work = async () => {
      let outcome: ForegroundOutcome | undefined
      try {
        outcome = await owner.run(execute)
        return outcome
      } finally {
        // Removes the entry only while it is still this run's own, so that another one under the
        // same key stays.
        if (active.get(key) === foreground) active.delete(key)
        if (wasStopped(foreground, input, outcome) && !recoveries.has(key)) {
          // Not awaited, so the caller gets its outcome without waiting for the recovery. It
          // stands before the release so that the follow-up is handed `retain` while this call
          // still holds the owner.
          void followUps.ensure(key, owner.retain, () => reconcile(scope, input))
        }
        owner.release()
      }
    }
    // The work starts in a later microtask, when `foreground` is assigned and in the map. Called
    // directly, it could run `execute` before `markStop` or a second caller can find the entry.
    const foreground: ForegroundRun = { scope, owner, promise: Promise.resolve().then(work), stopRequested: false }
    active.set(key, foreground)
    return foreground.promise
  }

  return Object.freeze<LegacyStopSupervisor>({
    run,
    owns: (scope) => followUps.has(scopeDigest(scope)),
    markStop(scope) {
      const foreground = active.get(scopeDigest(scope))
      if (foreground) foreground.stopRequested = true
    },
  })
}
