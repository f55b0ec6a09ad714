/*
 * Brings an answer to a confirmation back to the run that asked for it. On a run that has not
 * ended, the answer goes to the model turn, then to the tools, then to the budget, and the task is
 * stopped or driven on accordingly. On an ended run nothing changes any more: the answer is only
 * compared with what the stored records say was decided.
 */
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { UserDecision } from '../../records/confirmations/types.ts'
import type { HarnessRunMethods } from '../../records/harness/store-methods.ts'
import { type Action, type ActionNeeds, driveOn, isOfThisLoop, stopEntry } from './actions.ts'
import { failTask } from './failure.ts'

type Reads = Pick<
  HarnessRunMethods,
  'readHarnessMutationConfirmations' | 'readHarnessGenerations' | 'readHarnessModelSession'
>

/** What the user answered to a question of this run, wherever it was asked. */
async function recordedDecision(store: Reads, scope: RunScope, id: string): Promise<UserDecision | undefined> {
  const [{ state: mutations }, { state: generations }, { state: session }] = await Promise.all([
    store.readHarnessMutationConfirmations({ scope }),
    store.readHarnessGenerations({ scope }),
    store.readHarnessModelSession({ scope }),
  ])
  const { operations, voiceConsents = {} } = generations
  // Brings four kinds of record to one shape of id and decision. A question still open has its id
  // but no decision, so it is found and yields undefined, just like an unknown id.
  const decisions = [
    ...[...Object.values(mutations.operations), ...Object.values(operations)].map((operation) => ({
      id: operation.confirmation.confirmationId,
      decision: operation.decision,
    })),
    ...Object.values(voiceConsents).map(({ record }) => ({
      id: record.id,
      decision: record.decision && { decision: record.decision.value },
    })),
    ...[...Object.values(session.turns).map(({ approval }) => approval?.decision), session.budgetDecision].map(
      (decision) => ({ id: decision?.confirmationId, decision }),
    ),
  ]
  const found = decisions.find((each) => each.id === id)?.decision
  // What a task's mode decided is no answer of the user.
  return found && !('source' in found && found.source === 'task-mode') ? found.decision : undefined
}

/** Offers the answer to everybody who may have asked; the task's budget comes last and must take it. */
export function createConfirmAction(needs: ActionNeeds): Action<'confirmAction'> {
  const { runtimeStore, entries, notify } = needs
  const { runStore } = runtimeStore

  return async ({ confirmationId, decision, source = 'user', ...input }) => {
    const scope = runScope(input.scope)
    const run = await runStore.getRun({ scope })
    if (!isOfThisLoop(run)) return { handled: false }
    if (run.terminal) {
      // Sending the same answer twice is harmless: if approve is on record and approve comes
      // again, it counts as handled. A different answer, an unknown id or an answer from another
      // source than the user is a conflict.
      const isRepeat = source === 'user' && (await recordedDecision(runStore, scope, confirmationId)) === decision
      return isRepeat ? { handled: true } : failTask('CONFIRMATION_CONFLICT')
    }
    const entry = await entries.recover(scope)
    const answer = { confirmationId, decision, source: source as 'user' }

    async function decide(): Promise<{ readonly stopTask?: boolean }> {
      // The first to report the answer as handled ends the search, and its own stopTask decides
      // what follows.
      const ofTurn = await entry.owner.run(() => entry.model.confirmTurn(answer))
      if (ofTurn.handled) return ofTurn
      const ofTool = await entry.runTools.confirmTool(answer)
      if (ofTool.handled) return ofTool
      await entry.owner.run(() => entry.budgetOwner.decide(answer))
      // Reached only for the budget question, where anything but an approval ends the task.
      return { stopTask: decision !== 'approve' }
    }

    const { stopTask } = await decide()
    notify(scope)
    if (stopTask) await stopEntry(needs, entry)
    else driveOn(entries, entry)
    return { handled: true }
  }
}
