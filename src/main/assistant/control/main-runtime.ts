/*
 * Builds the parts behind the assistant's page channel and connects them through one router. That
 * router is wrapped first, so that the runs created, taken up or just starting in this process are
 * remembered. Commands go from the channel through the command execution to the product, the task
 * starter and the model runtime; progress comes back as notices, and pages read the state through
 * the projection reader. Whether a run is alive is answered from the model runtime's ownership
 * together with the remembered runs.
 */
import { randomUUID } from 'node:crypto'
import { type CanvasScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { createMainThreadAnswerPresenter } from '../loop/presentation/thread-answers.ts'
import { readHarnessTaskUndoEvidence } from '../loop/presentation/undo-evidence.ts'
import type { OwnedRuntimeRouter } from '../store/router-types.ts'
import { canvasScopeOf, threadScopeOf } from '../store/thread-of-run.ts'
import type { ModelTaskRuntime } from '../tasks/model-task-runtime.ts'
import { createAssistantRuntimeTaskStarterV1, type TaskStarter } from '../tasks/start/task-starter.ts'
import {
  createAssistantRuntimeProductCoordinatorV1,
  type ProductCoordinatorNeeds,
} from './actions/product-coordinator.ts'
import { createCommandExecution, type LegacyImport } from './channel/commands.ts'
import { createProjectionNotices } from './channel/notices.ts'
import { createProjectionReader } from './channel/projection-reader.ts'
import { registerAssistantRuntimeIpc, type RuntimeChannelNeeds } from './channel/runtime-channel.ts'
import { createAssistantRuntimeChoiceOwnershipV1 } from './choice-ownership.ts'
import { createAssistantProviderCanvasRecoveryProjectionV2 } from '../cloud-agent/actions/recovery-projection.ts'
import { createAssistantRuntimeControlProductV1 } from './product/control-product.ts'
import type { ProviderRunCoordinator } from './product/product-context.ts'
import { readCanvasRuntimeReference } from './projection/canvas-reference.ts'
import { createRunDetailReader, type DetailNeeds, type DetailStore } from './projection/run-detail.ts'
import { createTerminalRecoveryReader, type ReadTerminalRecoveries } from './projection/terminal-recoveries.ts'
import { createAssistantRuntimeStartupReconcilerV1, type StartupReconcilerNeeds } from './startup-reconciliation.ts'

export interface MainRuntimeNeeds
  extends
    Pick<RuntimeChannelNeeds, 'registrar' | 'canvasStorageRuntime' | 'captureSendDiagnostic' | 'onBound'>,
    Pick<DetailNeeds, 'readGenerationRecovery'>,
    Pick<ProductCoordinatorNeeds, 'executions' | 'providerCanvas' | 'versionedCanvas'> {
  readonly router: OwnedRuntimeRouter
  /** Null while nothing here can carry out a task: threads can be read all the same. */
  readonly createModelTaskRuntime: (router: OwnedRuntimeRouter) => ModelTaskRuntime | null
  readonly legacyImport?: LegacyImport
  /** Of the runs that the service carries out. */
  readonly providerRunCoordinator?: ProviderRunCoordinator & StartupReconcilerNeeds['providerRunCoordinator']
  readonly clock?: () => number
  readonly createId?: (kind: string) => string
}

/** Runs of this process: what they leave open is nobody's earlier work. */
function followRuns(router: OwnedRuntimeRouter) {
  // Keyed by digest, since two equal scope objects would be different keys in a Map. Entries are
  // not removed when a run ends, so being listed here does not mean that a run is still worked on.
  const created = new Map<string, RunScope>()
  /** Taken up again after a restart. */
  const resumed = new Map<string, RunScope>()
  // Holds digests of threads, not of runs: a start is given a thread scope, and a new run may have
  // no id yet. isStarting therefore reduces the run's scope to its thread before it looks.
  const starting = new Set<string>()
  const createAndBindRun: OwnedRuntimeRouter['createAndBindRun'] = (input) => {
    // Noted before the router is called, so that whoever sees the stored run already finds it as
    // created here. A failed call leaves the entry behind.
    created.set(scopeDigest(input.run.scope), input.run.scope)
    return router.createAndBindRun(input)
  }
  // The router is a copy with one method replaced. Only code that is given this copy has its new
  // runs noted.
  return {
    router: Object.freeze({ ...router, createAndBindRun }),
    noteRun: (scope: RunScope) => void resumed.set(scopeDigest(scope), scope),
    runsOf(canvas: CanvasScope): readonly RunScope[] {
      const owner = scopeDigest(canvas)
      // A run in both maps is listed twice, which makes no difference to the some() in isAtWork.
      return [...created.values(), ...resumed.values()].filter((scope) => scopeDigest(canvasScopeOf(scope)) === owner)
    },
    wasCreatedHere: (scope: RunScope) => created.has(scopeDigest(scope)),
    isStarting: (scope: RunScope) => starting.has(scopeDigest(threadScopeOf(scope))),
    /** Between the binding of a run and the moment when its runtime says that it owns it. */
    following: ({ start }: TaskStarter): TaskStarter =>
      Object.freeze<TaskStarter>({
        async start(task, context) {
          const key = scopeDigest(task.scope)
          starting.add(key)
          try {
            // The await matters: without it the finally block would remove the key as soon as the
            // promise was returned, while the start was still going on.
            return await start(task, context)
          } finally {
            starting.delete(key)
          }
        },
      }),
  }
}

export interface MainRuntime {
  /** Null when new tasks have no choice of their spending. */
  readonly readExecutionModes: () => Promise<ExecutionModeOffer | null>
  /** A runtime of this process works on a run of the canvas, or waits for its user. */
  readonly isAtWork: (canvas: CanvasScope) => boolean
  readonly dispose: Release
}

/** Puts the assistant's control together: one set of stores, one runtime, one way in for the pages. */
export function registerAssistantRuntimeMainV1(needs: MainRuntimeNeeds): MainRuntime {
  const { legacyImport = null, executions, providerRunCoordinator } = needs
  const ofProvider = providerRunCoordinator && { providerRunCoordinator }
  // Tests can pass their own clock and ids. By default an id is its kind followed by a random
  // UUID.
  const { clock = Date.now, createId = (kind: string) => `${kind}-${randomUUID()}` } = needs
  // Must come before the model runtime is made, so that runs it binds go through the wrapped
  // router and are noted.
  const { router, runsOf, noteRun, wasCreatedHere, isStarting, following } = followRuns(needs.router)
  const modelTaskRuntime = needs.createModelTaskRuntime(router)
  const { threadStore } = router
  const runStore = router.runStore as DetailStore
  // No model runtime, or one without ownsRun, counts as owning nothing.
  const ownsRun = (scope: RunScope) => modelTaskRuntime?.ownsRun?.({ scope }) === true
  const productCoordinator = createAssistantRuntimeProductCoordinatorV1({
    ...needs,
    runtimeStore: router,
    clock,
    createId,
    executions,
    readHarnessUndo: (run) => readHarnessTaskUndoEvidence(router.runStore, run),
  })
  const notices = createProjectionNotices({ router, threadStore })
  const choices = createAssistantRuntimeChoiceOwnershipV1()
  // Product and command execution share this one wrapped starter, so isStarting knows of a start
  // from either side.
  const taskStarter = following(
    createAssistantRuntimeTaskStarterV1({
      canvasRuntimeReference: (scope) => readCanvasRuntimeReference(threadStore, scope),
      modelTaskRuntime,
      productCoordinator,
    }),
  )
  const product = createAssistantRuntimeControlProductV1({
    clock,
    createId,
    modelTaskRuntime,
    runtimeStore: router,
    taskStarter,
    submissionChoiceOwnership: choices,
    ...ofProvider,
    // Progress is reported per run, but the notice is addressed to the run's thread, with the run
    // id beside it.
    onProgress: ({ scope, reason }) => notices.invalidate({ scope: threadScopeOf(scope), runId: scope.runId, reason }),
  })
  const readRunDetail = createRunDetailReader({
    ...needs,
    runStore,
    readUndo: productCoordinator.readUndo,
    // Ownership alone would miss a run that is already bound while its start is still under way,
    // and it would look abandoned.
    isDriven: (scope) => ownsRun(scope) || isStarting(scope),
  })
  const recoveries = createAssistantProviderCanvasRecoveryProjectionV2({
    runtime: { runStore },
    product: needs.versionedCanvas ?? {},
  })
  // Reduces a canvas or thread scope to its canvas first, so that reading and pruning recoveries
  // use the same key.
  const canvasKeyOf = (scope: CanvasScope) => scopeDigest(canvasScopeOf(scope))
  const execute = createCommandExecution({
    router,
    product,
    taskStarter,
    modelTaskRuntime,
    productActions: productCoordinator,
    legacyImport,
    clock,
    createId,
  })
  // The entries after the spread have to win: needs.router is the unwrapped router, and runs
  // created through it would not be noted.
  const channel = registerAssistantRuntimeIpc({
    ...needs,
    router,
    notices,
    modelTaskRuntime,
    startupReconciler: createAssistantRuntimeStartupReconcilerV1({
      clock,
      // Wider than isDriven above: a run created in this process is not left over from an earlier
      // one, even when the runtime has let go of it.
      ownsRun: (scope) => ownsRun(scope) || wasCreatedHere(scope),
      ownsSubmissionChoice: choices.owns,
      runtimeStore: router,
      ...ofProvider,
    }),
    async execute(command, context) {
      const outcome = await execute(command, context)
      // Looking at an old run does not take it up, so reads are left out. Any other command that
      // names a run makes it count among the runs of this process.
      if (outcome.run && !outcome.isRead) noteRun(outcome.run)
      return outcome
    },
    readProjection: createProjectionReader({
      router,
      threadStore,
      runStore: router.runStore,
      presentAnswers: createMainThreadAnswerPresenter(router.runStore),
      readTerminalRecoveries: createTerminalRecoveryReader({
        runStore,
        readRecovery: needs.providerCanvas?.readTerminalProviderCanvasRecovery,
      }),
      // They are read again with the next projection; the thread itself can be shown without them.
      readProviderRecoveries: (thread) =>
        recoveries.read(thread, canvasKeyOf(thread.scope)).catch(() => []) as ReturnType<ReadTerminalRecoveries>,
      forgetOtherThreads: (canvas, threads) =>
        recoveries.prune(canvasKeyOf(canvas), new Set(threads.map((scope) => scopeDigest(scope)))),
      readRunDetail,
      notices,
      // Asked anew at each call rather than fixed at startup; without a model runtime it is false.
      routesNewTasks: () => modelTaskRuntime?.routesNewTasks === true,
    }),
  })
  return Object.freeze<MainRuntime>({
    // A missing runtime, a missing method and an empty result all become null.
    readExecutionModes: async () => (await modelTaskRuntime?.readExecutionModes?.()) ?? null,
    // The remembered runs are only candidates; the model runtime says for each whether it owns it
    // now, so ended runs may stay in the maps.
    isAtWork: (canvas) => runsOf(canvas).some(ownsRun),
    dispose: channel.dispose,
  })
}
