/*
 * Pairs the started tool calls of a run with the verified canvas references in its record, one to
 * one, and returns the references in the order in which the calls started. The journal is
 * replayed, each call that may have had effects is traced from its plan back to the model's
 * request, and its reference is looked up by ids. A single failed check throws, and the entry
 * point turns this, like a failed journal read, into the shared unresolved answer. There is no
 * partial result.
 */
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { cleanCanvasDraftPlan } from '../../records/canvas-plans/create-draft-plan.ts'
import { verifyRetainedDraftResult } from '../../records/canvas-plans/created-draft.ts'
import { DRAFT_PLAN_SCHEMAS } from '../../records/canvas-plans/draft-plan.ts'
import { cleanMainNodeMutationPlan, isMutationPlan } from '../../records/canvas-plans/plan-records.ts'
import { verifyRetainedMutationResult } from '../../records/canvas-plans/retained-change.ts'
import type { JournalMethods } from '../../records/harness/run-methods.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { HarnessJournalState, HarnessToolCallState } from '../../records/journal/types.ts'
import type { AssistantRun, ExecutionReference } from '../../records/runs/types.ts'

// Which of a run's verified changes its own journal accounts for, and in which order they were made.

const IDS = ['actionId', 'executionKey', 'canvasTransactionId', 'undoTransactionId'] as const

export interface HarnessUndoEvidence {
  /** Null when a change cannot be accounted for. */
  readonly ordered: readonly ExecutionReference[] | null
  readonly unresolved: boolean
}

interface Write {
  readonly source: ToolSource
  readonly identity: Pick<ExecutionReference, (typeof IDS)[number]>
  readonly isRetained: typeof verifyRetainedDraftResult
}

const UNRESOLVED: HarnessUndoEvidence = Object.freeze({ ordered: null, unresolved: true })

function refuse(): never {
  throw new Error('HARNESS_UNDO_LINEAGE')
}

function demand(holds: unknown): asserts holds {
  if (!holds) refuse()
}

/** Anything that is no plan of these kinds, a paid generation among them, cannot be taken back. */
function writeOf(value: unknown): Write {
  if (isOneOf(asRecord(value).schema, DRAFT_PLAN_SCHEMAS)) {
    const { source, command } = cleanCanvasDraftPlan(value)
    return { source, identity: command, isRetained: verifyRetainedDraftResult }
  }
  const plan = cleanMainNodeMutationPlan(value)
  if (!isMutationPlan(plan)) return refuse()
  return { source: plan.source as ToolSource, identity: plan, isRetained: verifyRetainedMutationResult }
}

/**
 * The plan's source must repeat what the journal says the model asked for: turn, call id, tool
 * name and arguments, and the scope must be the run's own. A plan made for another call or run is
 * thus refused.
 */
function assertAsked(source: ToolSource, callId: string, { turns }: HarnessJournalState, { scope }: AssistantRun) {
  const turn = turns.find(({ response }) => response?.toolCalls.some(({ id }) => id === callId))
  const call = turn?.response?.toolCalls.find(({ id }) => id === callId)
  const { localTurnId, toolCallId, toolName, arguments: args } = source
  // `call` is tested first: once it is found, `turn` must exist too, which is what the assertion
  // relies on.
  demand(call && turn!.id === localTurnId && toolCallId === callId && call.name === toolName)
  demand(canonicalJson(call.args) === canonicalJson(args) && canonicalJson(source.scope) === canonicalJson(scope))
}

function readLineage(run: AssistantRun, state: HarnessJournalState, started: readonly HarnessToolCallState[]) {
  const candidates = run.executionTruthRefs.filter(
    ({ owner, state: proof }) => owner === 'canvas-action' && proof === 'verified',
  )
  const ordered = new Set<ExecutionReference>()
  for (const { callId, prepared, result } of started) {
    // A call that reported no effects needs no reference. One that has no result yet isn't skipped
    // and must pass the checks below.
    if (result?.effects === 'none') continue
    const { source, identity, isRetained } = writeOf(prepared?.plan)
    assertAsked(source, callId, state, run)
    // All four ids have to agree; a reference with the same `actionId` but another
    // `undoTransactionId` is not this call's.
    const own = candidates.filter((candidate) => IDS.every((id) => candidate[id] === identity[id]))
    // Exactly one reference may fit, and no earlier call may have claimed it.
    demand(own.length === 1 && !ordered.has(own[0]!))
    // For an uncertain result the verified reference is proof enough; any other result must also
    // pass the check that belongs to its kind of plan.
    demand(result?.status === 'uncertain' || isRetained(prepared?.plan, result, candidates))
    ordered.add(own[0]!)
  }
  // Catches references that no call claimed: three verified ones with two matching calls are
  // refused. With none on either side the order is an empty list, not null.
  demand(ordered.size === candidates.length)
  return [...ordered]
}

/** Null for a run of another runtime. Every doubt leaves the evidence unresolved. */
export async function readHarnessTaskUndoEvidence(
  runStore: Pick<JournalMethods, 'readHarnessJournal'>,
  run: AssistantRun,
): Promise<HarnessUndoEvidence | null> {
  if (run.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return null
  try {
    const { scope } = run
    const { state: journal } = await runStore.readHarnessJournal({ scope })
    const state = replayHarnessJournal(journal, scope.runId)
    // Walks the events, not the replayed call table, because the position of the start event gives
    // the order of the changes.
    const started = journal.events.flatMap((event) =>
      event.type === 'tool-started' ? [state.toolCalls[event.payload.callId]!] : [],
    )
    return deepFreeze<HarnessUndoEvidence>({ ordered: readLineage(run, state, started), unresolved: false })
  } catch {
    return UNRESOLVED
  }
}
