/*
 * Sums up how far a run that ended needing recovery has been settled. It replays the journal,
 * picks the started calls whose result is uncertain, derives for each the proof that would confirm
 * its write, and looks for that proof among the run's verified references. The counts are added to
 * those already known for generations.
 */
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { RecoverySummary } from '#shared/bridge/assistant-projection.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { JournalMethods } from '../harness/run-methods.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import type { AssistantRun, ExecutionReference } from '../runs/types.ts'
import { FRAME_PLAN_SCHEMA } from '../canvas-plans/frame-plan.ts'

// How much of what a run left open on the canvas has been confirmed since.

const WRITE_SCHEMAS = [
  'assistant-main-node-mutation-plan-v1',
  'assistant-main-media-prompt-plan-v1',
  'assistant-main-layout-plan-v1',
  'assistant-main-auto-layout-plan-v1',
  'assistant-main-text-replace-plan-v1',
  'assistant-main-literal-text-replace-plan-v1',
  'assistant-main-table-mutation-plan-v1',
  'assistant-main-graph-mutation-plan-v1',
  'assistant-main-node-settings-plan-v1',
  'assistant-main-node-settings-plan-v2',
  'assistant-main-node-settings-plan-v3',
  'assistant-main-node-settings-plan-v4',
  'assistant-main-node-settings-plan-v5',
] as const

const NOTHING = { recovered: 0, failed: 0, pending: 0, canRecover: false }

type Proof = Pick<ExecutionReference, 'owner' | 'executionKey' | 'actionId'>

/** What would prove the write; null for a call that writes nothing on the canvas. */
function proofOf(prepared: UnknownRecord): Proof | null {
  // Frame extraction is recognised first by its own schema and proven by a media task; other
  // writes are proven by a canvas action.
  const frames = asRecord(prepared.framePlan)
  if (frames.schema === FRAME_PLAN_SCHEMA) {
    const executionKey = frames.operationId as string
    return { owner: 'local-media-task', executionKey, actionId: `frame-action-${String(frames.planDigest)}` }
  }
  const { schema, executionKey, actionId } = asRecord(prepared.plan) as UnknownRecord & Partial<Proof>
  // A null is dropped by the `flatMap` below, so reads and unlisted schemas never count as open. A
  // new kind of write plan has to be added to the list to be counted.
  return isOneOf(schema, WRITE_SCHEMAS) ? { owner: 'canvas-action', executionKey, actionId } : null
}

export async function readExecutionRecoveryProjection(
  runStore: Pick<JournalMethods, 'readHarnessJournal'>,
  run: AssistantRun,
  generations?: RecoverySummary,
): Promise<RecoverySummary | undefined> {
  if (run.runtimeProtocol !== MAIN_HARNESS_PROTOCOL || run.terminal?.status !== 'recovery-required') return undefined
  const { state: journal } = await runStore.readHarnessJournal({ scope: run.scope })
  const open = Object.values(replayHarnessJournal(journal, run.scope.runId).toolCalls)
    .filter(({ started, result }) => started && result?.status === 'uncertain')
    .flatMap(({ prepared }) => proofOf(asRecord(prepared)) ?? [])
  // With no open canvas write the generation summary passes through unchanged, even when it is
  // undefined.
  if (open.length === 0) return generations
  // Owner, execution key and action id must agree on one verified reference; a match on the key
  // alone proves nothing.
  const recovered = open.filter(({ owner, executionKey, actionId }) =>
    run.executionTruthRefs.some(
      (reference) =>
        reference.state === 'verified' &&
        reference.owner === owner &&
        reference.executionKey === executionKey &&
        reference.actionId === actionId,
    ),
  ).length
  const before = generations ?? NOTHING
  // With one generation recovered before and three open writes, one of them verified, this gives 2
  // recovered and 2 pending.
  const counts = {
    recovered: before.recovered + recovered,
    failed: before.failed,
    pending: before.pending + open.length - recovered,
  }
  // A single pending item outranks whatever has been recovered.
  const state = counts.pending > 0 ? 'pending' : counts.recovered > 0 ? 'recovered' : 'failed'
  // An unproven write is enough to offer recovery, whatever the generations say.
  return Object.freeze({ state, ...counts, canRecover: before.canRecover || recovered < open.length })
}
