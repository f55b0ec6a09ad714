/*
 * Turns a visible node reference back into a text node when a finished transcription in the same
 * run produced that node. It walks the run's stored generation operations until a verified
 * transcript has the same reference, then checks that operation against the journal, the tool's
 * recorded outcome and the references held on the run. Null means that there is nothing to
 * resolve, while a match whose records disagree throws.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { completed, transcriptOf, visibleNodeRef } from '../../records/generation/outcomes.ts'
import { generationSuccessReference } from '../../records/generation/plan-record.ts'
import type { GenerationMethods } from '../../records/harness/run-methods.ts'
import type { HarnessJournalState } from '../../records/journal/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { ResolvedNode } from '../canvas-tools/reading/types.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

export interface TranscriptQuestion {
  readonly runtimeStore: {
    readonly runStore: Partial<Pick<GenerationMethods, 'readHarnessGenerations'>> & {
      readonly getRun: (input: { readonly scope: RunScope }) => Promise<AssistantRun | null>
    }
  }
  readonly scope: RunScope
  readonly state: HarnessJournalState
  readonly sourceReader: Pick<HarnessToolSource, 'readOutcome'>
  readonly nodeRef: string
}

/** The text node behind a reference that a finished transcription gave. Null: the reference is of something else. */
export async function resolveTranscript(question: TranscriptQuestion): Promise<ResolvedNode | null> {
  const { runtimeStore, scope, state, sourceReader, nodeRef } = question
  const { runStore } = runtimeStore
  // A store without this optional method, or one with no generation state, yields no operations,
  // so the answer is null.
  const { operations = {} } = (await runStore.readHarnessGenerations?.({ scope }))?.state ?? {}
  for (const [toolCallId, operation] of Object.entries(operations)) {
    const { plan, stage, materialized } = operation
    const transcript = stage?.phase === 'verified' ? transcriptOf(operation) : undefined
    if (!transcript || visibleNodeRef(scope, transcript.nodeId) !== nodeRef) continue
    const result = state.toolCalls[toolCallId]?.result
    const turn = state.turns.find(({ response }) => response?.toolCalls.some(({ id }) => id === toolCallId))
    // A match whose call has no journaled result or turn yet counts as not resolvable, and later
    // operations are not tried.
    if (!result || !turn) return null
    const reference = generationSuccessReference(plan, materialized!)
    const source = await sourceReader.readOutcome({ scope, toolCallId, localTurnId: turn.id })
    const run = await runStore.getRun({ scope })
    // All three records must agree before the node is given out, because a matching reference
    // alone does not prove that the result was completed and kept by the run.
    const isProven =
      same(source, plan.source) &&
      same(result, completed(operation, reference)) &&
      run?.executionTruthRefs.some((held) => same(held, reference))
    if (!isProven) throw new Error('HARNESS_QUERY_REFERENCE_UNAVAILABLE')
    return { nodeId: transcript.nodeId, kind: 'text', nodeRef }
  }
  return null
}
