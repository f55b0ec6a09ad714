/*
 * Puts the loop together behind one frozen object: progress listeners, entries, spending offers,
 * and the start, action, stop, confirm and media functions. They share one set of entries and one
 * notify function, so a run started through one method is found by the others, and its changes
 * reach the same subscribers. Options override default terms, and these terms are checked when the
 * runtime is created. A second function renames two methods to fit the chat's port and adds a
 * variant that waits for the task to complete.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { harnessRegistryPolicy } from '../../records/registry/revisions.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ModelTaskRuntime, RunProgress } from '../../tasks/model-task-runtime.ts'
import type { MainCanvasApp } from '../canvas-tools/types.ts'
import { createSubmissionMediaRuntime, type SubmissionMediaRuntime } from '../media/submission-media-runtime.ts'
import type { CloudModelSelection } from '../model/model-selection.ts'
import { type Action, createTaskActions, type TaskActions } from './actions.ts'
import { createTaskEntries } from './entries.ts'
import { createExecutionOffers } from './execution-offers.ts'
import { failTask } from './failure.ts'
import { createStopAndResume, type StopAndResume } from './stop-and-resume.ts'
import { createTaskStart, type NewTaskTerms } from './task-start.ts'
import { createConfirmAction } from './user-decisions.ts'

// The agent loop of this process, as the rest of the assistant reaches it. A run keeps what it was born with; only new
// tasks take the terms that hold now.

export interface HarnessTaskRuntimeOptions extends Partial<NewTaskTerms> {
  readonly runtimeStore: OwnedRuntimeRouter
  readonly canvasApp: Pick<MainCanvasApp, 'createRunTools'>
  readonly modelSelection: CloudModelSelection
  readonly clock?: () => number
  /** Whether it takes new tasks. */
  readonly enabled?: boolean
}

export interface HarnessTaskRuntime extends TaskActions, StopAndResume, SubmissionMediaRuntime {
  readonly startTask: Action<'startTask'>
  readonly confirmAction: Action<'confirmAction'>
  readonly readExecutionModes: Action<'readExecutionModes'>
  readonly ownsRun: (input: { readonly scope: RunScope }) => boolean
  readonly routesNewTasks: boolean
  readonly subscribeProgress: Action<'subscribeProgress'>
}

/**
 * Used for whatever the options leave out. The null generation budget means that no execution
 * modes are offered until one is given.
 */
const DEFAULT_TERMS: NewTaskTerms = {
  registryRevision: 'main-canvas-tools-v2',
  taskBudget: { currency: 'points', maxChargePoints: '1', maxTurns: 16 },
  generationBudget: null,
  modelTurnProtocol: 'model-turn-v1',
}

/** A listener that fails delays nobody. */
function createProgress() {
  const listeners = new Set<(progress: RunProgress) => void>()
  return {
    notify(scope: RunScope): void {
      const progress: RunProgress = { scope: threadScopeOf(scope), runId: scope.runId, reason: 'run' }
      // Goes over a copy, so a listener that subscribes or unsubscribes during the round does not
      // change who hears of this progress.
      for (const listener of Array.from(listeners)) {
        try {
          listener(progress)
        } catch {}
      }
    },
    subscribe(listener: (progress: RunProgress) => void): () => void {
      listeners.add(listener)
      // The set holds a function once. Subscribing the same function twice gives one call for each
      // notification, and either unsubscribe ends it.
      return () => void listeners.delete(listener)
    },
  }
}

export function createHarnessTaskRuntime(options: HarnessTaskRuntimeOptions): HarnessTaskRuntime {
  const { runtimeStore, canvasApp, modelSelection, clock = Date.now, enabled = false, ...given } = options
  // Given terms win key by key. A key that is present with the value undefined also wins and
  // removes its default, so callers should leave out what they do not set.
  const terms: NewTaskTerms = { ...DEFAULT_TERMS, ...given }
  // An unknown protocol fails when the runtime is created, before a task can start under it.
  if (!isOneOf(terms.modelTurnProtocol, ['model-turn-v1', 'model-turn-v2'])) failTask('MODEL_PROTOCOL')
  harnessRegistryPolicy(terms.registryRevision)

  const progress = createProgress()
  const { notify } = progress
  // Created once and passed on to the others. A second set of entries would let two drivers work
  // on the same run, since the guard against that lies in this map.
  const entries = createTaskEntries({ runtimeStore, canvasApp, modelSelection, clock, notify })
  const needs = { runtimeStore, entries, clock, notify }
  const media = createSubmissionMediaRuntime({
    runtimeStore,
    entryOf: entries.recover,
    readRemoteMedia: terms.readRemoteMedia,
  })
  const offers = createExecutionOffers({ terms, modelSelection, isEnabled: enabled })

  return Object.freeze<HarnessTaskRuntime>({
    startTask: createTaskStart({ ...needs, modelSelection, terms, offers }),
    ...createTaskActions(needs),
    ...createStopAndResume(needs),
    confirmAction: createConfirmAction(needs),
    ...media,
    // A failure while the offer is built, for example when the account identity cannot be read,
    // shows as no choice instead of an error. Accepting a choice has no such cover and throws.
    async readExecutionModes() {
      try {
        return offers.read()
      } catch {
        return null
      }
    },
    // Tells whether a live entry exists right now. A stored run whose entry was released, or is
    // still being created, gives false although it can be recovered.
    ownsRun: ({ scope }) => entries.get(runScope(scope)) !== undefined,
    routesNewTasks: enabled,
    subscribeProgress: progress.subscribe,
  })
}

/** The port of the chat, when no other runtime takes tasks beside this one. */
export function modelTaskRuntimeOf({ steerRun, recoverRun, ...runtime }: HarnessTaskRuntime): ModelTaskRuntime {
  return Object.freeze<ModelTaskRuntime>({
    ...runtime,
    steerMainRun: steerRun,
    recoverMainRun: recoverRun,
    async runComplexReadonly(...task) {
      const started = await runtime.startTask(...task)
      // Returns the same started task, but only after its completion has settled. If the
      // completion rejects, the caller gets that error instead of the task.
      await started.completion
      return started
    },
  })
}
