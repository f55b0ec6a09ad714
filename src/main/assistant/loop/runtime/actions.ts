/*
 * Carries out what a user asks of a running task: steering it with a new message, raising a
 * material limit, editing a generation or refreshing its quote, and it also holds the shared stop
 * step. An action first checks the stored run, then recovers or reuses the run's entry and writes
 * the change through the run store or the run tools. Except for a quote refresh, it then notifies
 * listeners and starts a drive without waiting for it. Refusals are thrown through failTask, but
 * steering answers handled: false for a run of another protocol.
 */
import { randomUUID } from 'node:crypto'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { GoalInputMessage } from '../../records/goals/types.ts'
import { harnessUsesGoalContinuation } from '../../records/registry/revisions.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { revisionOf } from '../../records/policy/budget-offer.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import type { ModelTaskRuntime } from '../../tasks/model-task-runtime.ts'
import type { HarnessSettlementResult } from '../driver/run-driver.ts'
import { resumeGenerationEdits } from '../generation/edit-continuation.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import type { TaskEntries } from './entries.ts'
import { failTask } from './failure.ts'
import type { HarnessTaskEntry } from './task-entry.ts'

// What the user does to a task that runs. Each action writes what he wants; the task's driver acts on it.

export interface ActionNeeds {
  readonly runtimeStore: OwnedRuntimeRouter
  readonly entries: TaskEntries
  readonly clock: () => number
  readonly notify: (scope: RunScope) => void
}

/**
 * NonNullable takes undefined away from methods that are optional on the runtime port, so an
 * implementation typed this way can be called directly.
 */
export type Action<Name extends keyof ModelTaskRuntime> = NonNullable<ModelTaskRuntime[Name]>

export const isOfThisLoop = (run: AssistantRun | null): run is AssistantRun =>
  run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL

/**
 * A stop intent closes the run here even before a terminal is written, so no action can revive a
 * run that is about to stop.
 */
const isOpen = (run: AssistantRun | null): run is AssistantRun => isOfThisLoop(run) && !run.terminal && !run.stopIntent

/** Nobody waits for it: whoever shows the run hears of its progress. */
export function driveOn(entries: TaskEntries, entry: HarnessTaskEntry): void {
  // A rejected drive is swallowed here because the promise has no other reader; without the catch
  // it would surface as an unhandled rejection.
  entries.drive(entry).catch(() => {})
}

export async function stopEntry(
  { entries, notify }: Pick<ActionNeeds, 'entries' | 'notify'>,
  entry: HarnessTaskEntry,
): Promise<HarnessSettlementResult> {
  // The stop runs inside the entry's storage owner. Listeners are told once it has settled, and
  // the entry goes away when the driver is idle, not at once.
  const result = await entry.owner.run(() => entry.driver.stop({ scope: entry.scope }))
  notify(entry.scope)
  entries.releaseWhenIdle(entry)
  return result
}

export interface TaskActions {
  readonly steerRun: Action<'steerMainRun'>
  readonly amendMaterialLimit: Action<'amendMaterialLimit'>
  readonly amendGeneration: Action<'amendGeneration'>
  readonly refreshGenerationQuote: Action<'refreshGenerationQuote'>
}

export function createTaskActions({ runtimeStore, entries, clock, notify }: ActionNeeds): TaskActions {
  const { runStore } = runtimeStore

  // The refuse callback returns never, so code after the check can count on an open run. With a
  // status given, the run must also be in exactly that status: a quote refresh passes
  // waiting-confirmation and is refused while the run is in another one.
  async function openEntry(scope: RunScope, refuse: () => never, status?: AssistantRun['status']) {
    const run = await runStore.getRun({ scope })
    if (!isOpen(run) || (status && run.status !== status)) refuse()
    return entries.recover(scope)
  }

  function goOn(entry: HarnessTaskEntry): void {
    notify(entry.scope)
    driveOn(entries, entry)
  }

  const steerRun: Action<'steerMainRun'> = async (input) => {
    const fields = snapshotExact(input, ['scope', 'message'])
    const scope = runScope(fields.scope)
    const message = fields.message as GoalInputMessage
    // A live entry shares its owner through retain; otherwise a new one is captured. Either way
    // this call holds its own claim, which the finally block gives back, so the storage outlasts a
    // release of the entry in the meantime.
    const owner = entries.get(scope)?.owner.retain() ?? runtimeStore.captureRunStorageOwner(scope)
    try {
      return await owner.run(async () => {
        const run = await runStore.getRun({ scope })
        if (!isOfThisLoop(run)) return { handled: false }
        const { state } = await runStore.readHarnessModelSession({ scope })
        // Support for continuation is read from the revision in the run's stored offer, so a run
        // without an offer is refused as not connected. That check comes before the one for an
        // ended or stopping run.
        const canContinue = state.budgetOffer && harnessUsesGoalContinuation(revisionOf(state.budgetOffer))
        if (!canContinue) failTask('GOAL_CONTINUATION_NOT_CONNECTED')
        if (!isOpen(run)) return failTask('GOAL_CONTINUATION_INACTIVE')
        const entry = await entries.recover(scope)
        // The message is stored before the drive starts, so the drive can find it. If storing
        // fails, nothing is driven and the caller gets the error.
        await withRunCursor(() => runStore.acceptHarnessGoalInput({ scope, message, now: clock() }))
        goOn(entry)
        return { handled: true, runId: scope.runId, status: 'running' }
      })
    } finally {
      owner.release()
    }
  }

  const amendMaterialLimit: Action<'amendMaterialLimit'> = async ({ scope, pauseId, limitPoints }) => {
    const entry = await openEntry(runScope(scope), () => failTask('MATERIAL_LIMIT_UNAVAILABLE'))
    // A falsy answer means the limit was not raised; the action then fails with a conflict and the
    // run is not driven on.
    const isRaised = await entry.runTools.amendMaterialLimit({ pauseId, limitPoints, source: 'user' })
    if (!isRaised) failTask('MATERIAL_LIMIT_CONFLICT')
    goOn(entry)
    return { handled: true }
  }

  const amendGeneration: Action<'amendGeneration'> = async (input) => {
    const scope = runScope(input.scope)
    const entry = await openEntry(scope, () => failTask('GENERATION_EDIT_UNAVAILABLE'))
    const { confirmationId } = input
    // The presence of the supplement key decides the kind of edit, not its value: an input with
    // supplement: undefined still counts as a supplement and its selection is not read.
    const edit = 'supplement' in input ? { supplement: input.supplement } : { selection: input.selection }
    await entry.runTools.amendGeneration({ confirmationId, ...edit, messageId: `generation-edit-${randomUUID()}` })
    try {
      await entry.owner.run(() => resumeGenerationEdits({ runtimeStore, scope, clock }))
    } finally {
      // The edit stands in any case; the drive makes up for a message that could not be written.
      goOn(entry)
    }
    return { handled: true }
  }

  /** A new price moves neither the model nor a tool. */
  const refreshGenerationQuote: Action<'refreshGenerationQuote'> = async ({ scope, confirmationId }) => {
    const refuse = () => failTask('GENERATION_QUOTE_REFRESH_UNAVAILABLE')
    const entry = await openEntry(runScope(scope), refuse, 'waiting-confirmation')
    // Listeners hear of the quote only if the refresh reports a truthy result. The caller gets
    // handled: true in both cases.
    if (await entry.runTools.refreshGenerationQuote(confirmationId)) notify(entry.scope)
    return { handled: true }
  }

  return { steerRun, amendMaterialLimit, amendGeneration, refreshGenerationQuote }
}
