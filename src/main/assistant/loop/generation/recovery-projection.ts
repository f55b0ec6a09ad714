/*
 * Sums up what became of the generations in a run that ended needing recovery. It joins the stored
 * operations with the replayed journal, keeps the calls whose outcome is uncertain, and judges
 * each by its stage and by the references the run holds as proof. The counts then give one state
 * for the whole run.
 */
import type { RecoverySummary } from '#shared/bridge/assistant-projection.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { generationTerminalReference } from '../../records/generation/plan-record.ts'
import { type GenerationOperation, TERMINAL_PHASES } from '../../records/generation/types.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { PresentationStore } from '../presentation/presentation-reader.ts'

interface Standing {
  readonly state: 'recovered' | 'failed' | 'pending'
  readonly canRecover: boolean
}

/** Whether the run already holds the proof of how the generation ended. */
function standingOf({ plan, stage, materialized }: GenerationOperation, proofs: ReadonlySet<string>): Standing {
  // The stage is present because the caller filters out operations without one.
  const { phase } = stage!
  if (isOneOf(phase, TERMINAL_PHASES)) {
    const reference = stage!.phase === 'verified' ? stage!.reference : generationTerminalReference(plan, stage!)
    // The generation has ended but the run lacks the matching reference, so it still counts as
    // pending and can be recovered.
    if (!proofs.has(canonicalJson(reference))) return { state: 'pending', canRecover: true }
    return { state: phase === 'verified' ? 'recovered' : 'failed', canRecover: false }
  }
  const hasRun = plan.imageRun !== undefined || plan.generationRun !== undefined
  // A task id or materialized output is enough to go on from. A bare dispatch counts only when the
  // plan has a run of its own, and the two reserve phases count without one.
  const canRecover =
    'taskId' in stage! ||
    materialized !== undefined ||
    (hasRun && phase === 'dispatched') ||
    phase === 'reserve-requested' ||
    phase === 'reserved'
  return { state: 'pending', canRecover }
}

/** What became of the generations that a run left open. */
export async function readGenerationRecoveryProjection(
  runStore: PresentationStore,
  run: AssistantRun,
): Promise<RecoverySummary | undefined> {
  const { scope, runtimeProtocol, terminal, executionTruthRefs } = run
  const isOpen = runtimeProtocol === MAIN_HARNESS_PROTOCOL && terminal?.status === 'recovery-required'
  if (!isOpen || !runStore.readHarnessGenerations || !runStore.readHarnessJournal) return undefined
  const [generations, journal] = await Promise.all([
    runStore.readHarnessGenerations({ scope }),
    runStore.readHarnessJournal({ scope }),
  ])
  const { toolCalls } = replayHarnessJournal(journal.state, scope.runId)
  // Serialized canonically so that references match by content and not by identity or key order.
  const proofs = new Set(executionTruthRefs.map((reference) => canonicalJson(reference)))
  const standings = Object.entries(generations.state.operations)
    .filter(([callId, { stage }]) => {
      // A call that did not start, or whose result is settled, has nothing to recover.
      const call = toolCalls[callId]
      return stage && call?.started && call.result?.status === 'uncertain'
    })
    .map(([, operation]) => standingOf(operation, proofs))
  if (standings.length === 0) return undefined
  const count = (state: Standing['state']) => standings.filter((standing) => standing.state === state).length
  const [recovered, failed, pending] = [count('recovered'), count('failed'), count('pending')]
  // Pending outweighs the rest, then recovered: two recovered and one failed give 'recovered', and
  // one more pending makes it 'pending'.
  return {
    state: pending > 0 ? 'pending' : recovered > 0 ? 'recovered' : 'failed',
    recovered,
    failed,
    pending,
    canRecover: standings.some(({ canRecover }) => canRecover),
  }
}
