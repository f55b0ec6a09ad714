/*
 * Lets the user stop a run or take it up again, and answers with a status and the scope of the
 * thread. Both commands read the run from the store first and refuse one that has ended, except a
 * run of the agent loop whose end is `recovery-required`. Such runs are settled and resumed
 * through the shared task control. For other runs the model runtime and the provider coordinator
 * are asked to stop, and the coordinator alone can resume.
 */
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { resumeMainTask, settleUnknownMainStop, type TaskControlResult } from '../../tasks/task-control.ts'
import { hasUnresolvedAssistantExecutionV1 } from '../../tasks/unresolved-executions.ts'
import { atThreadCursor, failProduct, type ProductContext, readCommand } from './product-context.ts'

// The user's stop is written first and carried out by whoever drives the run. Only a run that nobody drives is ended
// here, and never as "canceled" while something it has started may still be under way.

const STOPPED = '已停止当前任务。'
const STOP_UNCERTAIN = '停止请求已保存，但已有执行可能在途。系统不会自动重试，请先核对画布结果。'

interface OwnerAnswer {
  readonly ok: boolean
  readonly status: string
}

/**
 * Stands both for an owner that does not exist and for one whose call failed, so the stop goes on
 * in the same way after either.
 */
const UNAVAILABLE: OwnerAnswer = Object.freeze({ ok: false, status: 'unavailable' })

const isMain = (run: AssistantRun) => run.runtimeProtocol === MAIN_HARNESS_PROTOCOL
/** Its work may be taken up again, although it has ended. */
const isUnproven = (run: AssistantRun) => isMain(run) && run.terminal?.status === 'recovery-required'

export function createRunControls(context: ProductContext) {
  const { runtimeStore, modelTaskRuntime, providerRunCoordinator, now, newId, onProgress } = context
  const { threadStore, runStore } = runtimeStore

  const resultOf = (scope: RunScope, status: string): TaskControlResult =>
    Object.freeze({ status, scope: threadScopeOf(scope) })

  const readScope = (input: { readonly scope: RunScope }, label: string) =>
    runScope(readCommand(input, ['scope'], label).scope)

  async function requestStop(run: AssistantRun): Promise<AssistantRun> {
    // A repeated stop keeps the first intent and its id.
    if (run.stopIntent) return run
    const { scope, goal } = run
    const stop = {
      stopId: newId('stop'),
      goalRevision: goal.revision,
      reason: 'user-stop',
      requestedAt: now(),
    } as const
    return runStore.requestStop({ scope, stop })
  }

  /** No message waits for a run that is gone. */
  async function cancelWaitingMessages({ runId, ...rest }: RunScope): Promise<void> {
    // A lifecycle conflict is repeated as well, because the next attempt reads the thread again
    // and may find that the run is no longer its active one.
    const isRepeated = (code: string) => /CURSOR_CONFLICT|LIFECYCLE_CONFLICT/.test(code)
    await atThreadCursor(
      context,
      threadScopeOf({ runId, ...rest }),
      async (thread) => {
        // Once another run is active, or none, its messages are left alone. A failure of the whole
        // step is swallowed, so it cannot hold up the stop.
        if (thread?.activeRunId !== runId) return
        const { cursor: expected, scope } = thread
        await threadStore.cancelRunSubmissions({ expected, scope, mode: 'active-run', runId, now: now() })
      },
      isRepeated,
    ).catch(() => {})
  }

  const askOwner = async (ask: (() => Promise<OwnerAnswer>) | undefined): Promise<OwnerAnswer> =>
    (await ask?.().catch(() => UNAVAILABLE)) ?? UNAVAILABLE

  const stopModelTask = (scope: RunScope) =>
    askOwner(modelTaskRuntime?.cancelRun && (async () => modelTaskRuntime.cancelRun!({ scope })))

  const stopProviderRun = (scope: RunScope) => {
    // When the model runtime's cancel already reaches the provider, the coordinator is not asked
    // as well.
    const isIncluded = modelTaskRuntime?.cancelIncludesProvider === true
    return askOwner(
      isIncluded || !providerRunCoordinator ? undefined : async () => providerRunCoordinator.cancel(scope),
    )
  }

  async function endAbandoned({ scope }: AssistantRun): Promise<TaskControlResult> {
    const events = await readAllAssistantRuntimeEventsV1(runStore, scope)
    // The run is read again, since asking the owners may have changed its references.
    const references = (await runStore.getRun({ scope }))?.executionTruthRefs
    // A start event whose execution is only `committed` leads to `recovery-required`; a run
    // without starts or references is `canceled`.
    const { run } = hasUnresolvedAssistantExecutionV1(events, references)
      ? await context.endRun(
          scope,
          { status: 'recovery-required', reasonCode: 'user-stop-recovery-required' },
          STOP_UNCERTAIN,
        )
      : await context.endRun(scope, { status: 'canceled', reasonCode: 'user-stop-canceled' }, STOPPED)
    return resultOf(scope, run.terminal!.status)
  }

  return {
    async cancelRun(input: { readonly scope: RunScope }): Promise<TaskControlResult> {
      const scope = readScope(input, 'run cancel')
      const found = await runStore.getRun({ scope })
      // This run has ended but may still be driven, so the runtime is asked without writing a new
      // intent. If it does not accept, the next line refuses the command because of the terminal
      // state.
      if (found && isUnproven(found) && (await stopModelTask(scope)).ok) return resultOf(scope, 'stop-requested')
      if (!found || found.terminal) return failProduct('CONFLICT', 'run is no longer active')
      const run = await requestStop(found)
      // Must follow the written intent. Messages waiting on a run of the agent loop are not
      // canceled here.
      if (!isMain(run)) await cancelWaitingMessages(scope)
      const model = await stopModelTask(scope)
      const provider = await stopProviderRun(scope)
      // `cancel-requested` from the provider counts as accepted even when `ok` is false, so the
      // run is not ended here while the provider is still stopping it.
      if (model.ok || provider.ok || provider.status === 'cancel-requested') return resultOf(scope, 'stop-requested')
      return isMain(run) ? settleUnknownMainStop({ runtimeStore, scope, now: now() }) : endAbandoned(run)
    },

    async resumeRun(input: { readonly scope: RunScope }): Promise<TaskControlResult> {
      const scope = readScope(input, 'run resume')
      const run = await runStore.getRun({ scope })
      if (!run || (run.terminal && !isUnproven(run))) return failProduct('CONFLICT', 'run is no longer recoverable')
      if (isMain(run)) {
        // Adapts `recoverMainRun` to the arguments that `resumeMainTask` uses. Without that
        // operation it yields `undefined`, and the resume fails.
        const recoverRun = async (given: RunScope, trigger: string) =>
          modelTaskRuntime?.recoverMainRun?.({ scope: given, trigger })
        return resumeMainTask({ modelTaskRuntime: { recoverRun }, scope })
      }
      if (!providerRunCoordinator) return failProduct('UNAVAILABLE', 'provider run recovery is unavailable')
      // Stays undefined without a listener; otherwise each reason is passed on with the scope of
      // the run, and what the listener returns is dropped.
      const report = onProgress && ((reason: string) => void onProgress({ scope, reason }))
      const recovery = await providerRunCoordinator.resume(scope, 'user-resume', report)
      if (!recovery || recovery.status === 'not-found') {
        return failProduct('CONFLICT', 'provider run recovery identity is unavailable')
      }
      return resultOf(scope, recovery.status)
    },
  }
}
