/*
 * Starts an assistant task on a thread, or takes up one again, and hands back the run id with a
 * promise of the outcome. The returned function cleans the input and holds the thread's key only
 * while the run is being prepared; the rest goes on in the background. A new task is attached to a
 * model, offered its budget and given its media before it is driven, and a failure in those steps
 * is settled on the run itself. A continued task skips them: its entry is recovered and driven.
 */
import { randomUUID } from 'node:crypto'
import type { RemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import type { TaskBudget, TurnProtocol } from '#shared/assistant/model/wire-records.ts'
import { type RunScope, runScope, scopeDigest, threadScope } from '#shared/kit/runtime-scopes.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { harnessRegistryPolicy, harnessUsesMessageMediaPreparation } from '../../records/registry/revisions.ts'
import { classifyUserReferences } from '../../records/media/user-references.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import type { EphemeralContext, ModelTaskInput, ModelTaskRuntime, StartedTask } from '../../tasks/model-task-runtime.ts'
import { prepareAssistantTaskRunV1 } from '../../tasks/start/task-run-lifecycle.ts'
import { cleanAssistantModelTaskInputV1 } from '../../tasks/task-input.ts'
import type { HarnessSettlementResult } from '../driver/run-driver.ts'
import { settleMessageMediaPreparationFailure } from '../media/preparation-failure.ts'
import { captureMessageMedia, startMessageMediaPreparation } from '../media/preparation-run.ts'
import { createMessageMediaPreparationWork } from '../media/preparation-work.ts'
import type { CloudModelSelection } from '../model/model-selection.ts'
import type { TaskEntries } from './entries.ts'
import type { ExecutionOffers } from './execution-offers.ts'
import { failTask } from './failure.ts'
import type { HarnessTaskEntry } from './task-entry.ts'

export interface NewTaskTerms {
  readonly registryRevision: string
  readonly taskBudget: TaskBudget
  /** Null when new tasks may not generate. */
  readonly generationBudget: {
    readonly currency: 'points'
    readonly maxRequests: number
    readonly maxChargePoints?: string
  } | null
  readonly modelTurnProtocol: TurnProtocol
  readonly readTaskSpending?: () => unknown
  readonly readRemoteMedia?: RemoteMediaReader
}

export interface TaskStartNeeds {
  readonly runtimeStore: OwnedRuntimeRouter
  readonly modelSelection: CloudModelSelection
  readonly clock: () => number
  readonly terms: NewTaskTerms
  readonly entries: TaskEntries
  readonly offers: ExecutionOffers
  readonly notify: (scope: RunScope) => void
}

/** Binds the run first, so that the user sees his message answered; everything else may take its time or fail. */
export function createTaskStart(needs: TaskStartNeeds): NonNullable<ModelTaskRuntime['startTask']> {
  const { runtimeStore, modelSelection, clock, terms, offers, entries, notify } = needs
  const { registryRevision: revision, taskBudget: budget, modelTurnProtocol } = terms
  const { runStore } = runtimeStore
  // Digests of the threads whose run is being prepared. The set lives in memory, so it keeps apart
  // only starts that go through the same returned function.
  const starting = new Set<string>()

  async function attach(scope: RunScope, input: ModelTaskInput): Promise<HarnessTaskEntry> {
    const spending = offers.accept(input.executionMode)
    // The v4 task protocol is asked for only when the budget has a funding key; otherwise the
    // field is left out of the request.
    const selection = await modelSelection.negotiate({
      includeMediaCapabilities: true,
      modelTurnProtocol,
      ...('funding' in budget && { modelTaskProtocol: 'model-task-v4' as const }),
      contextProjection: harnessRegistryPolicy(revision).contextProjection === true,
    })
    if (selection.status !== 'eligible') return failTask('MODEL_UNAVAILABLE')
    return entries.attach({
      scope,
      selection,
      initialContext: input.safeCanvasSummary,
      budget,
      revision,
      ...(spending && { executionMode: spending.mode, generationBudget: spending.generationBudget }),
    })
  }

  /** The first turn waits for it; the start does not. */
  async function prepareMedia(entry: HarnessTaskEntry, input: ModelTaskInput, context: EphemeralContext) {
    const { owner, scope, selection } = entry
    const { mediaRefs } = classifyUserReferences(input.attachmentRefs, { groupReferences: true })
    const media = { attachmentRefs: mediaRefs, referenceAssets: context.referenceAssets, selection }
    const work = createMessageMediaPreparationWork(media, terms.readRemoteMedia)
    // The registry revision picks the path. Without message media preparation the capture is
    // awaited here; with it, the work is first recorded on the run, even if there is none to do,
    // and then started without waiting.
    if (!harnessUsesMessageMediaPreparation(revision)) {
      return owner.run(() => captureMessageMedia(work, { runtimeStore, scope, clock }))
    }
    const { remoteAttachmentRefDigests } = work
    await owner.run(() =>
      runStore.beginHarnessMessageMediaPreparation({ scope, remoteAttachmentRefDigests, now: clock() }),
    )
    if (work.count === 0) return
    const tell = () => notify(scope)
    entry.sourcePreparation = startMessageMediaPreparation({ runtimeStore, scope, owner, work, clock, notify: tell })
  }

  async function settleFailure(scope: RunScope, failure: unknown): Promise<HarnessSettlementResult> {
    const reasonCode = 'main-task-preparation-failed'
    // Takes a storage owner of its own: the failure may have come before there was an entry, and
    // begin has released the entry if there was one.
    const owner = runtimeStore.captureRunStorageOwner(scope)
    try {
      return await owner.run(async () => {
        const question = { runtimeStore, scope, clock, reason: 'source-unavailable', reasonCode } as const
        const end = await settleMessageMediaPreparationFailure(question)
        if (!end.stopped) return end.result
        // Whoever stopped the task settles it.
        const terminal = (await runStore.getRun({ scope }))?.terminal
        if (terminal) return { status: terminal.status, scope, terminal }
        return { status: 'needs-review', scope, reason: 'settlement-pending' }
      })
    } catch {
      // The run may have begun after all; its own recovery finds out.
      throw failure
    } finally {
      owner.release()
    }
  }

  async function begin(
    scope: RunScope,
    input: ModelTaskInput,
    context: EphemeralContext,
  ): Promise<HarnessSettlementResult> {
    // Declared outside the try so that the catch knows whether there is an entry to release; a
    // failed attach leaves it undefined.
    let entry: HarnessTaskEntry | undefined
    try {
      entry = await attach(scope, input)
      const { decision } = await entry.budgetOwner.offer()
      await prepareMedia(entry, input, context)
      notify(scope)
      // With no decision on the budget the task is left undriven, its media captured or under way.
      // The confirm action recovers the entry later and drives it on.
      if (!decision) return { status: 'waiting-confirmation', scope }
    } catch (error) {
      if (entry) entries.release(entry)
      return settleFailure(scope, error).finally(() => notify(scope))
    }
    // Stands outside the try, because an error while driving must not be settled as a failed
    // preparation.
    return entries.drive(entry)
  }

  async function start(...[input, lifecycle, context]: Parameters<NonNullable<ModelTaskRuntime['startTask']>>) {
    const thread = threadScope(input.scope)
    const runId = lifecycle.runId ?? `run-${randomUUID()}`
    const scope = runScope({ ...thread, runId })
    await prepareAssistantTaskRunV1({
      runtimeStore,
      threadIdentity: thread,
      runIdentity: scope,
      lifecycle,
      sourceMessageId: input.sourceMessageId,
      userMessage: input.userMessage,
      attachmentRefs: input.attachmentRefs,
      createdAt: clock(),
      onUnavailable: () => failTask('START_REFUSED'),
      runtimeProtocol: MAIN_HARNESS_PROTOCOL,
      sourceRunLink: true,
    })
    notify(scope)
    // Not awaited, so the caller has the run id while the task is still at work.
    const completion =
      lifecycle.mode === 'continue' ? entries.recover(scope).then(entries.drive) : begin(scope, input, context)
    return { runId, completion }
  }

  return async (given, lifecycle, context): Promise<StartedTask> => {
    const input = cleanAssistantModelTaskInputV1(given)
    const key = scopeDigest(threadScope(input.scope))
    // No await stands between this check and the add, so two calls cannot both pass. The refusal
    // comes before the try, since the finally would otherwise delete the key that the other call
    // holds. With calls A and B on one thread, B fails with CONFLICT while A prepares its run;
    // once A has its run id, a third call passes here even if A's task is still going.
    if (starting.has(key)) return failTask('CONFLICT')
    starting.add(key)
    try {
      // The await keeps the key in place until start has settled; a bare return would run the
      // finally at once.
      return await start(input, lifecycle, context)
    } finally {
      starting.delete(key)
    }
  }
}
