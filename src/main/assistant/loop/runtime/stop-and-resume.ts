/*
 * Ends runs at the user's wish and takes up runs that were left unfinished. Canceling stops a live
 * entry directly, settles a run that was never dispatched in the store alone, and recovers an
 * entry for the rest so that its driver can stop it. Recovering looks at the stored run first: an
 * ended run reports its status, one with an uncertain outcome has its tools read back, one with a
 * stop intent is canceled, and the others are driven on. Both work on the shared entries, where a
 * readback in progress is marked by the reconciling field.
 */
import { randomUUID } from 'node:crypto'
import { startTimeLimit } from '#shared/kit/waiting.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantRun, RunTerminal } from '../../records/runs/types.ts'
import type { ModelTaskRuntime } from '../../tasks/model-task-runtime.ts'
import { type Action, type ActionNeeds, driveOn, isOfThisLoop, stopEntry } from './actions.ts'
import { recoverMessageMediaPreparation } from '../media/preparation-run.ts'
import { abortCaptures, type HarnessTaskEntry } from './task-entry.ts'

/**
 * Thirty seconds for one readback, from its start to the signal that tells the tools to give up.
 */
const READBACK_MS = 30_000

/** Reads what tools had done before the outcome of their run became uncertain. It is in progress at most once. */
function readBackOutcomes(
  { entries, notify }: Pick<ActionNeeds, 'entries' | 'notify'>,
  entry: HarnessTaskEntry,
  isAskedByUser: boolean,
): Promise<unknown> {
  // A later caller joins the readback in progress with its own isAskedByUser ignored: a user's
  // request that arrives during an automatic readback does not authorize an image recovery.
  if (entry.reconciling) return entry.reconciling.work
  const { runTools, scope } = entry
  const controller = new AbortController()
  const limit = startTimeLimit(READBACK_MS, controller.signal)
  // One object goes to authorize, reconcile and finish, so the three steps carry the same recovery
  // id. An automatic readback passes an empty object and skips authorize and finish.
  const recovery = isAskedByUser ? { recoveryId: `user-recovery-${randomUUID()}` } : {}

  async function read(): Promise<void> {
    try {
      if (isAskedByUser) await runTools.authorizeImageRecovery(recovery)
      await runTools.reconcileOutcomes(limit.signal, recovery)
    } finally {
      limit.lift()
      // The inner finally clears the mark and releases the entry even when finishing the image
      // recovery fails. Otherwise the entry would look busy for good and later calls would join a
      // readback that had already ended.
      try {
        if (isAskedByUser) await runTools.finishImageRecovery(recovery)
      } finally {
        entry.reconciling = undefined
        notify(scope)
        entries.release(entry)
      }
    }
  }

  const work = entry.owner.run(read)
  // The mark keeps releaseWhenIdle from dropping the entry during the readback, and gives
  // cancelRun the controller to abort it with.
  entry.reconciling = { controller, work }
  return work
}

export interface StopAndResume {
  readonly cancelRun: ModelTaskRuntime['cancelRun']
  readonly recoverRun: Action<'recoverMainRun'>
}

export function createStopAndResume(needs: ActionNeeds): StopAndResume {
  const { runtimeStore, entries, clock, notify } = needs
  // Taken once, when the runtime is created. A run created earlier comes from before this start:
  // with launchedAt at 1000, a run created at 900 counts as abandoned and one created at 1000 does
  // not.
  const launchedAt = clock()
  const { runStore } = runtimeStore

  const end = async (entry: HarnessTaskEntry) => ({ ok: true, status: (await stopEntry(needs, entry)).status })

  /** A run that never reached the service is settled without asking it. */
  async function cancelUndispatched(scope: RunScope): Promise<boolean> {
    const owner = runtimeStore.captureRunStorageOwner(scope)
    try {
      return await owner.run(async () => {
        const { state: session } = await runStore.readHarnessModelSession({ scope })
        const run = await runStore.getRun({ scope })
        // False sends the caller on to a stop through the driver. One execution truth ref is
        // enough for that, even when the session was not marked as dispatched.
        if (!run || session.dispatched || run.executionTruthRefs.length > 0) return false
        const now = clock()
        // The stop is recorded before the run is settled, and an existing stop intent is kept
        // rather than replaced by a second id.
        if (!run.stopIntent && !run.terminal) {
          const goalRevision = run.goal.revision
          const stop = { stopId: `stop-${randomUUID()}`, goalRevision, reason: 'user-stop', requestedAt: now } as const
          await runStore.requestStop({ scope, stop })
        }
        const terminal: RunTerminal = {
          status: 'canceled',
          reasonCode: 'user-stop-before-dispatch',
          settledAt: now,
        }
        if (!run.terminal) await runtimeStore.settleRunAndThread({ scope, terminal, now })
        notify(scope)
        return true
      })
    } finally {
      owner.release()
    }
  }

  const cancelRun: ModelTaskRuntime['cancelRun'] = async (input) => {
    const scope = runScope(input.scope)
    const known = entries.get(scope)
    // A live entry that is not being read back is stopped without first reading the run. One under
    // readback takes the longer way below, where the readback is aborted.
    if (known && !known.reconciling) {
      // The stop keeps the run's storage, also when the entry is released meanwhile.
      const owner = known.owner.retain()
      abortCaptures(known)
      try {
        return await end(known)
      } finally {
        owner.release()
      }
    }
    const run = await runStore.getRun({ scope })
    if (!isOfThisLoop(run)) return { ok: false, status: 'not-owned' }
    // Comes before the terminal check on purpose: a run under readback usually has a terminal
    // already, and returning first would leave the readback going.
    known?.reconciling?.controller.abort()
    if (run.terminal) return { ok: true, status: run.terminal.status }
    // Tried only without a live entry. When it declines, an entry is recovered so that the driver
    // can stop the run.
    if (!known && (await cancelUndispatched(scope))) return { ok: true, status: 'canceled' }
    return end(await entries.recover(scope))
  }

  /** What became of the message's media when the program ended before the first turn. Null: the run goes on. */
  async function endUnprepared({ scope, createdAt }: AssistantRun): Promise<{ readonly status: string } | null> {
    const owner = runtimeStore.captureRunStorageOwner(scope)
    try {
      return await owner.run(async () => {
        const isAbandoned = createdAt < launchedAt
        const end = await recoverMessageMediaPreparation({ runtimeStore, scope, clock, isAbandoned })
        // A preparation that was stopped becomes a full cancel, so the run ends in the store as
        // well. Another ending just passes on its status, and null lets resume continue.
        if (end?.stopped) return cancelRun({ scope })
        if (end) notify(scope)
        return end && { status: end.result.status }
      })
    } finally {
      owner.release()
    }
  }

  async function resume(run: AssistantRun): Promise<{ readonly status: string }> {
    const { scope } = run
    // A live entry looks after its own media preparation, so only a run without one is checked
    // here.
    const ended = entries.get(scope) ? null : await endUnprepared(run)
    if (ended) return ended
    const entry = await entries.recover(scope)
    const { decision } = await entry.owner.run(() => entry.budgetOwner.offer())
    // The budget offer still waits for the user's answer, so nothing is driven yet.
    if (!decision) return { status: 'waiting-confirmation' }
    const { state: session } = await entry.owner.run(() => runStore.readHarnessModelSession({ scope }))
    // Only turns that were not dispatched count. A rejection on such a turn ends the run just as a
    // rejected budget does.
    const isTurnRejected = Object.values(session.turns).some(
      ({ dispatched, approval }) => !dispatched && approval?.decision?.decision === 'reject',
    )
    if (decision === 'reject' || isTurnRejected) return end(entry)
    driveOn(entries, entry)
    return { status: 'recovering' }
  }

  const recoverRun: Action<'recoverMainRun'> = async ({ trigger, ...input }) => {
    const scope = runScope(input.scope)
    const run = await runStore.getRun({ scope })
    if (!isOfThisLoop(run)) return { handled: false }
    if (run.terminal && run.terminal.status !== 'recovery-required') {
      return { handled: true, status: run.terminal.status }
    }
    // The check above returned for the other terminals, so this one is recovery-required. The call
    // waits until the readback is over before it answers.
    if (run.terminal) {
      await readBackOutcomes(needs, await entries.recover(scope), trigger === 'user-resume')
      return { handled: true, status: 'generation-readback-completed' }
    }
    if (run.stopIntent) return { handled: true, ...(await cancelRun({ scope })) }
    return { handled: true, ...(await resume(run)) }
  }

  return { cancelRun, recoverRun }
}
