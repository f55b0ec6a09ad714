/*
 * Reads and writes the assistant's ledger, which lives inside the canvas draft, together with the
 * run store nested in it as threadKernel. Most changes go through changeLedger, which fetches the
 * draft, applies a pure change and commits when a different ledger comes back. Work on runs first
 * asks the host for the canvas scope, normalizes the stored runs to it and writes the outcome back
 * through writeKernel. Nothing is cached between calls, so the draft stays the single source.
 */
import { normalizeHarnessRun } from '#shared/canvas/assistant/harness-run.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { emptyLedger } from '#shared/canvas/assistant/protocol-failures.ts'
import { hasEnded } from '#shared/canvas/assistant/thread-runs/run-rules.ts'
import {
  canReplaceStoredRun,
  type LiveCanvasContext,
  normalizeRunStore,
  upsertStoredRun,
} from '#shared/canvas/assistant/thread-runs/run-store.ts'
import type { AssistantRunStoreV2 } from '#shared/canvas/assistant/thread-runs/types.ts'
import type { AssistantTaskLedger } from '#shared/canvas/assistant/types.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { applyWorkflowPlanOutcome } from '../engine/ledger/plan-progression.ts'
import { markSourceReadsDelivered } from '../engine/ledger/source-reads.ts'
import { applyTurnRoute } from '../engine/ledger/turn-route.ts'
import { asStoredLedger } from '../engine/runner/commit-batch.ts'
import { blockExecutionReceipt, reobserveTaskLedger } from '../engine/runner/receipts.ts'
import { invalidatePendingConfirmation, type LapsedConfirmation } from '../engine/turns/thread-runs/confirmations.ts'
import {
  type PersistedAnswer,
  type ReconciledRun,
  reconcileRunOnLoad,
} from '../engine/turns/thread-runs/reconciliation.ts'
import { createStopRunHandler } from '../engine/turns/thread-runs/stops.ts'
import type { LedgerWrites } from '../engine/types.ts'
import { failureTextForKind } from '../engine/words/turn-outcome.ts'
import type { AssistantCanvasHost, CanvasRuntimeGateway } from '../gateway/types.ts'

export interface LedgerNeeds {
  readonly host: AssistantCanvasHost
  readonly gateway: Pick<CanvasRuntimeGateway, 'adoptMetadataDraft' | 'workflowScopeKey'>
}

export type AssistantLedgerOperations = ReturnType<typeof createLedgerOperations>

/** What is done with the record that the assistant keeps in the canvas. No change of it is a step of the user's undo. */
export function createLedgerOperations({ gateway, host }: LedgerNeeds) {
  const { getDraft } = host
  const readLedger = () => getDraft().assistantTaskLedger ?? null

  // The whole draft is spread into what is handed over, not just the ledger, so callers must pass
  // a draft they have just read or older fields would be written back. The scope key is likewise
  // read at each commit, since the gateway may have moved on.
  const commitLedger: LedgerWrites['commitLedger'] = (draft, ledger) => {
    const { workflowScopeKey } = gateway
    gateway.adoptMetadataDraft({ workflowScopeKey, draft: { ...draft, assistantTaskLedger: asStoredLedger(ledger) } })
  }

  /** Writes what the change answers, unless that is the very ledger that it was given. */
  function changeLedger<Ledger extends AssistantTaskLedger | null>(
    change: (ledger: AssistantTaskLedger | null) => Ledger,
  ): AssistantTaskLedger | null {
    const draft = getDraft()
    const stored = draft.assistantTaskLedger ?? null
    const changed = change(stored)
    // The comparison is by identity: a callback signals "no change" by returning the ledger it
    // received, or null. An equal copy still counts as a change and is committed. Callers get the
    // ledger read back from the draft, not the value the callback built.
    if (changed && changed !== stored) commitLedger(draft, changed)
    return readLedger()
  }

  // Computes the new ledger without writing it, so a caller can put it in its own commit;
  // recordWorkflowPlanOutcome is the form that writes.
  const withWorkflowPlanOutcome: LedgerWrites['withWorkflowPlanOutcome'] = (current, outcome, summary) =>
    applyWorkflowPlanOutcome({ current, outcome, summary })

  const kernelIn = (canvasScope: CanvasScope): AssistantRunStoreV2 =>
    normalizeRunStore(readLedger()?.threadKernel, { canvasScope })

  // Always builds a new ledger object, so every call commits, even when the store equals the old
  // one. Callers decide beforehand whether there is something to write.
  const writeKernel = (threadKernel: AssistantRunStoreV2) =>
    changeLedger((ledger) => {
      const current = ledger ?? emptyLedger(threadKernel.updatedAt)
      // The ledger's time never goes backwards: a ledger at 200 that takes a store at 150 stays at
      // 200, while a store at 250 moves it to 250.
      return { ...current, threadKernel, updatedAt: Math.max(current.updatedAt, threadKernel.updatedAt) }
    })

  function lookAtCanvas({ workflowScopeKey }: CanvasScope): LiveCanvasContext {
    const nodes = getDraft().nodes.map(({ id, position: { x, y }, type }) => ({ id, type, x, y }))
    return { workflowScopeKey, nodes, selectedNodeIds: host.getCurrentCanvasTargetIds?.() ?? [] }
  }

  return Object.freeze({
    commitLedger,
    withWorkflowPlanOutcome,
    // Without a ledger the callback answers null, so nothing is written and no empty ledger is
    // created just to hold an outcome.
    recordWorkflowPlanOutcome: ({ outcome, summary }: { readonly outcome: string; readonly summary: string }): void =>
      void changeLedger((ledger) => ledger && withWorkflowPlanOutcome(ledger, outcome, summary)),

    getAssistantTaskLedger: readLedger,
    /** Null while no canvas of a project is shown. */
    getAssistantThreadKernel(): AssistantRunStoreV2 | null {
      const scope = host.getAssistantCanvasScope?.()
      return scope ? kernelIn(scope) : null
    },

    /** Whatever has been allowed and has not ended is called off, with its step. */
    abortAssistantExecution: (summary = failureTextForKind('stopped')) =>
      changeLedger((ledger) =>
        (ledger?.executionReceipts ?? [])
          .filter(({ status }) => status === 'authorized' || status === 'executing')
          .reduce(
            (current, receipt) => current && blockExecutionReceipt(current, receipt, summary, Date.now()),
            ledger,
          ),
      ),
    prepareAssistantTurnRoute: (turn: { readonly routeKind: string; readonly userMessage: string }) =>
      changeLedger((current) => applyTurnRoute({ current, ...turn })),
    reobserveAssistantTaskLedger: (isExecutionActive?: (executionKey: string) => boolean) =>
      changeLedger(() => reobserveTaskLedger(withoutAbsent({ draft: getDraft(), isExecutionActive }))),
    recordReferenceDelivery(delivered: {
      readonly sourceNodeIds?: readonly string[]
      readonly deliveryProofIds?: readonly string[]
    }): boolean {
      const { changed, draft } = markSourceReadsDelivered({ draft: getDraft(), ...delivered })
      // The marking returns a whole draft, so that draft is committed directly instead of going
      // through changeLedger, which would keep just the ledger from it.
      if (changed && draft.assistantTaskLedger) commitLedger(draft, draft.assistantTaskLedger)
      return changed
    },

    /** Null ends the record of the run; one that cannot be read changes nothing. */
    updateAssistantHarnessRun: (value: unknown) =>
      changeLedger((ledger) => {
        const harnessRun = normalizeHarnessRun(value)
        // Returning the same ledger stops the write. That covers an unreadable value, and null
        // when no run is recorded; null with a recorded run passes on, so that the run can be
        // removed below.
        if (!harnessRun && (value !== null || !ledger?.harnessRun)) return ledger
        const now = Date.now()
        return withoutAbsent<AssistantTaskLedger>({ ...(ledger ?? emptyLedger(now)), harnessRun, updatedAt: now })
      }),
    /** Takes over newer records of runs. What has ended stays as it ended, and no new run displaces an open one. */
    updateAssistantThreadKernel(value: unknown): AssistantRunStoreV2 | null {
      const canvasScope = host.getAssistantCanvasScope?.()
      if (!canvasScope) return null
      // Both sides are normalized to the same scope first, so the comparison below works on
      // records of one shape.
      const [stored, given] = [kernelIn(canvasScope), normalizeRunStore(value, { canvasScope })]
      const newer = Object.entries(given.runsById).filter(([runId, run]) => {
        const known = stored.runsById[runId]
        return !known || canReplaceStoredRun(known, run)
      })
      // Accepted records are laid over the stored ones, so a stored run that the given store
      // doesn't mention is kept.
      const runsById = { ...stored.runsById, ...Object.fromEntries(newer) }
      // The status is looked up in the merged runs, so an end that has just been accepted already
      // frees its thread. Each active id must have its run in that map; an id without one would
      // throw here.
      const stillOpen = Object.entries(stored.activeRunIdByThread).filter(([, id]) => !hasEnded(runsById[id]!.status))
      // Spread last, open stored runs win their thread. If r1 is stored as open and r2 arrives as
      // active for the same thread, r1 stays active; if r1 also arrives as ended and is accepted,
      // r2 takes the thread.
      const activeRunIdByThread = { ...given.activeRunIdByThread, ...Object.fromEntries(stillOpen) }
      writeKernel(normalizeRunStore({ ...given, runsById, activeRunIdByThread }, { canvasScope }))
      return kernelIn(canvasScope)
    },
    stopAssistantThreadRun: createStopRunHandler({ ...host, commitLedger }),
    /** What the user was asked in a thread no longer holds. */
    invalidateAssistantThreadGrant({ reason, threadId }: Pick<LapsedConfirmation, 'reason' | 'threadId'>) {
      const canvasScope = host.getAssistantCanvasScope?.()
      if (!canvasScope) return { status: 'scope-mismatch' } as const
      const liveContext = lookAtCanvas(canvasScope)
      const lapsed = invalidatePendingConfirmation(kernelIn(canvasScope), {
        canvasScope,
        liveContext,
        reason,
        threadId,
      })
      // Other statuses go back to the caller with the ledger untouched.
      if (lapsed.status === 'invalidated') writeKernel(lapsed.kernel)
      return lapsed
    },
    reconcileAssistantThreadRunsOnLoad(answers: readonly PersistedAnswer[] = []): readonly ReconciledRun[] {
      const canvasScope = host.getAssistantCanvasScope?.()
      if (!canvasScope) return []
      const liveContext = lookAtCanvas(canvasScope)
      const kernel = kernelIn(canvasScope)
      // One look at the canvas serves all runs, so they are judged against the same state. A run
      // is matched with the first answer carrying its id, and with a receipt through the execution
      // key of its action, if it has one.
      const reconciled = Object.values(kernel.runsById).map((run) =>
        reconcileRunOnLoad(run, {
          canvasScope,
          liveContext,
          persistedAnswer: answers.find(({ runId }) => runId === run.runId) ?? null,
          receipt: (run.action && findExecutionReceipt(readLedger(), run.action.executionKey)) ?? null,
        }),
      )
      const changed = reconciled.filter((each) => each.changed)
      // The changed runs are folded into the store read above and written in one commit. The
      // caller still receives the unchanged ones too.
      if (changed.length > 0) writeKernel(changed.reduce((store, { run }) => upsertStoredRun(store, run), kernel))
      return reconciled
    },
  })
}
