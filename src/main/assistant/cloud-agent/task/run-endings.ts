/*
 * Settles run and thread as failed or canceled and then moves the provider state to its finalized
 * phase. A cancellation first stores a stop intent on the run, because that step leaves an ended
 * run alone and would do nothing afterwards. If another writer ends the run first, its terminal is
 * the one that is reported.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { RunTerminal } from '../../records/runs/types.ts'
import type { ProviderProcessRunState } from '../types.ts'
import type { CoordinatorPorts, RecoveryAnswer } from './coordinator-ports.ts'

/** How a run ends here after the service, or the user, has ended it. */
export function createRunEndings({ now, passPhase, runtimeStore }: CoordinatorPorts) {
  const { runStore, settleRunAndThread } = runtimeStore

  async function settle(
    scope: RunScope,
    state: ProviderProcessRunState,
    end: Pick<RunTerminal, 'status' | 'reasonCode'>,
  ): Promise<RecoveryAnswer> {
    const settledAt = now()
    const terminal = { ...end, settledAt }
    const settled = await settleRunAndThread({ scope, terminal, now: settledAt }).then(
      () => terminal,
      async (error: unknown) => {
        // The task that was stopped may have ended the run first.
        const known = (await runStore.getRun({ scope }))?.terminal
        // A failed settling is forgiven when the run turns out to have an end; otherwise the error
        // goes on and the provider state is not finalized.
        if (!known) throw error
        return known
      },
    )
    // This also runs when someone else ended the run, so the provider state does not stay behind.
    const providerState = await passPhase(state, 'finalized')
    return Object.freeze({ status: settled.status, scope, terminal: settled, providerState })
  }

  async function requestStop(scope: RunScope): Promise<void> {
    const run = await runStore.getRun({ scope })
    if (!run || run.terminal || run.stopIntent) return
    // The id is derived from the scope, so two recoveries of one run ask for the same stop.
    const stopId = `stop-${digest('assistant-provider-recovery-stop-v1', scope).slice(0, 24)}`
    const stop = { stopId, goalRevision: run.goal.revision, reason: 'user-stop', requestedAt: now() } as const
    await runStore.requestStop({ scope, stop })
  }

  return Object.freeze({
    settle,

    async settleProviderFailure(scope: RunScope, state: ProviderProcessRunState): Promise<RecoveryAnswer> {
      const run = await runStore.getRun({ scope })
      if (!run || run.terminal) return Object.freeze({ status: run?.terminal?.status ?? 'not-found', scope })
      const { reasonCode, type } = state.terminal ?? {}
      // Any type but 'cancel' counts as a failure, a missing terminal included, which then takes
      // the fallback reason.
      if (type !== 'cancel') {
        return settle(scope, state, { status: 'failed', reasonCode: reasonCode ?? 'PROVIDER_STREAM_FAILED' })
      }
      await requestStop(scope)
      return settle(scope, state, { status: 'canceled', reasonCode: reasonCode ?? 'PROVIDER_CANCELLED' })
    },

    // The run is not checked for an end here; settle copes with one that came first.
    async settleRecoveredStop(scope: RunScope, state: ProviderProcessRunState): Promise<RecoveryAnswer> {
      await requestStop(scope)
      return settle(scope, state, { status: 'canceled', reasonCode: 'user-stop-canceled' })
    },
  })
}

export type RunEndings = ReturnType<typeof createRunEndings>
