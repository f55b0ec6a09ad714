/*
 * Assembles what one run needs to work: its tools, budget, message contents, model port,
 * continuation and driver, bound to the same scope and revision. The registry revision decides
 * which features are switched on, so a recovered run behaves by its own revision. Model turns pass
 * from the driver through the recovery wrapper to the turn port, which asks the budget owner for
 * authorization and the run tools to verify outcomes. The storage owner is captured first and
 * stays with the entry until whoever holds the entry releases it.
 */
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type { TaskBudget } from '#shared/assistant/model/wire-records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { hasCompletedCanvasWrites } from '../../records/journal/business-outcome.ts'
import type { HarnessModelPort } from '../../records/model/port.ts'
import { approvesCharges } from '../../records/policy/turn-approval.ts'
import type { PolicyFacts } from '../../records/policy/execution-policy.ts'
import type { ExecutionMode } from '../../records/policy/types.ts'
import {
  harnessRegistryPolicy,
  harnessUsesGoalContinuation,
  harnessUsesModelWaitRecovery,
  harnessUsesPreparationProgress,
  harnessUsesReliableContext,
} from '../../records/registry/revisions.ts'
import type { CapturedRunStorageOwner, OwnedRuntimeRouter } from '../../store/router-types.ts'
import type { MainCanvasApp, RunTools } from '../canvas-tools/types.ts'
import { createHarnessTaskModelRecovery } from '../driver/model-recovery.ts'
import { createMainHarnessDriverV1, type DriverNotice, type MainHarnessDriver } from '../driver/run-driver.ts'
import { readTaskFacts } from '../driver/task-facts.ts'
import { createHarnessTaskProjector } from '../driver/task-projector.ts'
import { createGoalContinuationOwner } from '../goals/continuation-owner.ts'
import type { GoalPort } from '../kernel/kernel.ts'
import { createToolRegistry } from '../kernel/tool-source.ts'
import { createMediaEvidenceOwner } from '../media/evidence-owner.ts'
import { createMessageMediaInput } from '../media/message-input.ts'
import type { PreparationHandle } from '../media/preparation-run.ts'
import { createHarnessModelBudgetOwner, type HarnessModelBudgetOwner } from '../model/budget-owner.ts'
import { buildHarnessInitialMessages } from '../model/initial-messages.ts'
import type { CloudModelSelection, EligibleSelection } from '../model/model-selection.ts'
import { createHarnessModelTurnPort } from '../model/turn-port.ts'
import { createUserReferenceInput } from '../model/user-reference-input.ts'
import { failTask } from './failure.ts'

// Everything that works on one run, from its model to its tools. It holds the run's storage for as long as it lives.

export interface EntryNeeds {
  readonly runtimeStore: OwnedRuntimeRouter
  readonly canvasApp: Pick<MainCanvasApp, 'createRunTools'>
  readonly modelSelection: Pick<CloudModelSelection, 'nameSettings'>
  readonly clock: () => number
  readonly notify: (scope: RunScope) => void
}

/** What the run was born with; none of it changes later. */
export interface EntryTerms {
  readonly scope: RunScope
  readonly selection: EligibleSelection
  readonly initialContext: unknown
  readonly budget: TaskBudget
  readonly revision: string
  readonly executionMode?: ExecutionMode
  readonly generationBudget?: PolicyFacts['generationBudget']
}

/**
 * The readonly parts are fixed at creation. The optional mutable fields are working state that the
 * code driving, stopping or reading back the run sets and clears on the shared object, so the
 * entry must not be copied.
 */
export interface HarnessTaskEntry {
  readonly scope: RunScope
  readonly owner: CapturedRunStorageOwner
  readonly revision: string
  readonly model: HarnessModelPort
  readonly budgetOwner: HarnessModelBudgetOwner
  readonly driver: MainHarnessDriver
  readonly runTools: RunTools
  readonly selection: EligibleSelection
  readonly continuation?: GoalPort
  /** Brings the media of the task's message into the run. */
  sourcePreparation?: PreparationHandle
  /** The media of messages that are being sent to the working task. */
  readonly submissionCaptures: Set<AbortController>
  /** The drive in progress. */
  completion?: Promise<unknown>
  /** Somebody asked for a drive while one was in progress. */
  resumeRequested?: boolean
  /** Reads back what tools had done before the run's outcome became uncertain. */
  reconciling?: { readonly controller: AbortController; readonly work: Promise<unknown> }
}

/** Ends what still comes into a run that nobody works on any more. */
export function abortCaptures({ sourcePreparation, submissionCaptures }: HarnessTaskEntry): void {
  // Sends the abort signals and does not wait for the captures to end. An entry without a source
  // preparation skips the first step.
  sourcePreparation?.abort()
  for (const capture of submissionCaptures) capture.abort()
}

export async function createTaskEntry(needs: EntryNeeds, terms: EntryTerms): Promise<HarnessTaskEntry> {
  const { runtimeStore, canvasApp, clock, notify } = needs
  const { scope, selection, revision, budget, executionMode, generationBudget, initialContext } = terms
  const { runStore } = runtimeStore
  const policy = harnessRegistryPolicy(revision)
  // Captured before the first await, so the storage is held during the whole assembly. On failure
  // the catch block gives it back; on success the entry takes it over.
  const owner = runtimeStore.captureRunStorageOwner(scope)
  try {
    const tell = () => notify(scope)
    const readRun = async () => (await owner.run(() => runStore.getRun({ scope }))) ?? failTask('RUN_MISSING')
    // Reads the store on each call instead of keeping a flag, so a stop or an end written
    // elsewhere is seen the next time a tool asks.
    const isActive = async () => {
      const { terminal, stopIntent } = await readRun()
      return !terminal && !stopIntent
    }
    const runTools = await canvasApp.createRunTools({
      scope,
      registryRevision: revision,
      mediaCapability: cleanModelTurnMediaCapability(selection.processInput, selection.capability),
      isActive,
      notify: tell,
    })
    const budgetOwner = createHarnessModelBudgetOwner({
      runtimeStore,
      scope,
      clock,
      selection,
      budget,
      registryRevision: revision,
      executionMode,
      generationBudget,
      initialContext,
    })
    const shown = { runtimeStore, scope, selection, clock, notify: tell }
    // Falsy when the selection has no processInput. The spreads below then leave out the media
    // input and the evidence observer, and the run works without media.
    const media =
      selection.processInput &&
      createMessageMediaInput({
        ...shown,
        historicalMedia: policy.historicalMedia,
        onDemandHistoricalMedia: policy.onDemandHistoricalMedia,
      })
    // The run is read for its digest only if the policy wants stable references; for other
    // revisions the key is left out.
    const contents = createUserReferenceInput({
      scope,
      ...(media && { media }),
      groupReferences: policy.userTextReferences,
      ...(policy.stableUserReferences && { referenceRunDigest: (await readRun()).runDigest }),
    })
    const port = createHarnessModelTurnPort({
      runtimeStore,
      scope,
      clock,
      http: selection.http,
      appId: selection.appId,
      modelId: selection.modelId,
      capability: selection.capability,
      registry: createToolRegistry(revision, runTools.tools),
      readAuthorization: budgetOwner.readAuthorization,
      // The scope argument is dropped because these run tools were created for this one scope.
      verifyToolOutcome: (_scope, callId, outcome) => runTools.verifyOutcome(callId, outcome),
      notify: tell,
      ...(media && { mediaInput: media.adapter, observeMedia: createMediaEvidenceOwner(shown).observe }),
      nameSettings: needs.modelSelection.nameSettings,
      // A message that resolves to nothing becomes an empty list, so the port receives an array in
      // both cases.
      resolveGoalInput: async (message, signal) =>
        (await owner.run(() => contents.resolve(message, { current: true, signal }))) ?? [],
      buildInitialMessages: ({ run, signal }) =>
        owner.run(async () => {
          // The initial context comes from the offer stored in the session, not from the terms
          // passed in. The assertion on budgetOffer means that an offer must be recorded before
          // the first messages are built.
          const { state: session } = await runStore.readHarnessModelSession({ scope })
          // Task facts are read only for revisions with reliable context; for the others the key
          // is absent, not empty.
          const usesFacts = harnessUsesReliableContext(revision)
          return buildHarnessInitialMessages({
            runtimeStore,
            run,
            capability: selection.capability,
            signal,
            initialContext: session.budgetOffer!.initialContext,
            ...(usesFacts && { taskFacts: await readTaskFacts({ runtimeStore, scope, run, signal }) }),
            contents,
          })
        }),
    })
    const modelWaitRecovery = harnessUsesModelWaitRecovery(revision)
    // The wrapper stands in front of the port. The driver and the entry both get the wrapped
    // model, so a caller that used the bare port would bypass the recovery.
    const model = createHarnessTaskModelRecovery({ model: port, runtimeStore, scope, clock, modelWaitRecovery })
    // Undefined for revisions without goal continuation. The entries take that as having no
    // pending messages and do not drive again for news.
    const continuation = harnessUsesGoalContinuation(revision)
      ? createGoalContinuationOwner(runtimeStore, scope, clock)
      : undefined
    const driver = createMainHarnessDriverV1({
      runtimeStore,
      projector: createHarnessTaskProjector({ runtimeStore, scope, clock }),
      clock,
      model,
      tools: runTools.tools,
      policy: { beforeTurn: () => undefined, beforeExecute: () => undefined },
      // What the notice says is dropped. Listeners learn only that the run has moved and read the
      // details themselves.
      notify: (_notice: DriverNotice) => tell(),
      continuation,
      hasCompletedWork: hasCompletedCanvasWrites,
      modelConfirmation: approvesCharges(revision),
      preparationProgress: harnessUsesPreparationProgress(revision),
      modelWaitRecovery,
    })
    // The entry starts with no preparation, drive or readback; those fields stay unset until
    // somebody begins one.
    return {
      scope,
      owner,
      revision,
      selection,
      model,
      budgetOwner,
      driver,
      runTools,
      continuation,
      submissionCaptures: new Set(),
    }
  } catch (error) {
    // No entry exists yet to release the storage later, so it must be given back here before the
    // error goes on.
    owner.release()
    throw error
  }
}
