/*
 * Settles a run as failed when its preparation broke off before the first turn. Each attempt reads
 * the evidence afresh: a run with a stop intent is left alone, one with a terminal is settled with
 * that terminal, and one that may have been dispatched causes an error. Otherwise the preparation
 * is marked failed before run and thread are settled.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MessagePreparationMethods } from '../../records/harness/run-methods.ts'
import type { MediaPreparationFailure } from '../../records/media/types.ts'
import type { RunTerminal } from '../../records/runs/types.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { HarnessSettlementResult } from '../driver/run-driver.ts'

const MAX_ATTEMPTS = 4

export type PreparationEnd =
  | { readonly ready: false; readonly stopped: true }
  | { readonly ready: false; readonly stopped?: undefined; readonly result: HarnessSettlementResult }

export interface PreparationStore extends Pick<RuntimeStore, 'settleRunAndThread'> {
  readonly runStore: Pick<RuntimeStore['runStore'], 'getRun'> & MessagePreparationMethods
}

export interface PreparationFailure {
  readonly runtimeStore: PreparationStore
  readonly scope: RunScope
  readonly clock: () => number
  readonly reason: MediaPreparationFailure
  /** When something else than the message's media failed. */
  readonly reasonCode?: string
}

/** Ends a task that could not begin. One that may have sent anything is never ended here. */
export async function settleMessageMediaPreparationFailure({
  runtimeStore,
  scope,
  clock,
  reason,
  reasonCode = `main-message-media-${reason}`,
}: PreparationFailure): Promise<PreparationEnd> {
  const { runStore } = runtimeStore
  const stopped = { ready: false, stopped: true } as const

  async function settle(terminal: RunTerminal): Promise<PreparationEnd> {
    const settled = await runtimeStore.settleRunAndThread({ scope, terminal })
    // The terminal in the store wins over the one asked for, so if another writer settled the run
    // first, the caller is told that outcome.
    const held = settled.run.terminal ?? terminal
    return { ready: false, result: { status: held.status, scope, terminal: held } }
  }

  for (let attempt = 1; ; attempt += 1) {
    const { run, session, journal, preparation } = await runStore.readHarnessMessageMediaPreparationEvidence({ scope })
    if (run.stopIntent) return stopped
    if (run.terminal) return settle(run.terminal)
    const mayHaveSent =
      session.dispatched ||
      run.executionTruthRefs.length > 0 ||
      journal.events.some(({ type }) => type === 'turn-started')
    // Any one of the three signs is enough. Thrown outside the try block, this error is not
    // retried.
    if (mayHaveSent) throw new Error('HARNESS_MESSAGE_MEDIA_PREPARATION_DISPATCH_UNCONFIRMED')
    try {
      // If an earlier attempt marked the preparation and then failed to settle, the phase has
      // moved on and this step is skipped.
      if (preparation.phase === 'preparing') {
        await runStore.finishHarnessMessageMediaPreparation({ scope, status: 'failed', reason, now: clock() })
      }
      return await settle({ status: 'failed', reasonCode, settledAt: clock() })
    } catch (error) {
      const current = await runStore.getRun({ scope })
      if (current?.stopIntent) return stopped
      // A terminal that appeared meanwhile leads to another round, which settles with it. A cursor
      // conflict is retried too, and the fourth failure is thrown on.
      const mayTryAgain = current?.terminal || errorCode(error)?.includes('CURSOR_CONFLICT')
      if (!mayTryAgain || attempt === MAX_ATTEMPTS) throw error
    }
  }
}
