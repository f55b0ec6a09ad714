/*
 * Finds the binding of a picture that a completed frame extraction in this run's journal lists
 * under a node reference. The journal's tool calls are searched first. A hit must then be proven
 * by comparing three things: the cleaned plan, the recorded source of the call and the references
 * stored with the run. No hit gives null, while a hit that can't be proven throws.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { clean, type FrameBinding, isRetained } from '#main/assistant/records/canvas-plans/frame-plan.ts'
import type { HarnessJournalState } from '#main/assistant/records/journal/types.ts'
import type { CoreRunStore } from '#main/assistant/store/types.ts'
import type { HarnessToolSource } from '../../kernel/tool-source.ts'

export interface FrameReferenceQuery {
  readonly runStore: Pick<CoreRunStore, 'getRun'>
  readonly scope: RunScope
  readonly state: HarnessJournalState
  readonly sourceReader: HarnessToolSource
  readonly nodeRef: string
}

/** The picture that an extraction of this run has left under a reference; null when none has. */
export async function resolveFrameReference({
  runStore,
  scope,
  state,
  sourceReader,
  nodeRef,
}: FrameReferenceQuery): Promise<FrameBinding | null> {
  const bindingIn = (callId: string) => {
    const { prepared, result } = state.toolCalls[callId]!
    // A call without a result, or with a result that has no bindings, counts as a miss because of
    // these two defaults.
    const { frameBindings = [] } = (result ?? {}) as unknown as { readonly frameBindings?: readonly FrameBinding[] }
    const isShown = result?.status === 'completed' && prepared?.framePlan !== undefined
    return isShown ? frameBindings.find((binding) => binding.nodeRef === nodeRef) : undefined
  }
  const callId = Object.keys(state.toolCalls).find((id) => bindingIn(id) !== undefined)
  if (callId === undefined) return null

  const { prepared, result } = state.toolCalls[callId]!
  const plan = orNull(() => clean(prepared!.framePlan))
  const turn = state.turns.find(({ response }) => response?.toolCalls.some(({ id }) => id === callId))
  const source = turn && (await sourceReader.readOutcome({ scope, localTurnId: turn.id, toolCallId: callId }))
  const { executionTruthRefs = [] } = (await runStore.getRun({ scope })) ?? {}
  // The null test comes first because the next operand reads plan.source. A call that belongs to
  // no turn leaves source undefined, which is compared as null.
  const isProven =
    plan !== null &&
    canonicalJson(source ?? null) === canonicalJson(plan.source) &&
    isRetained(plan, result, executionTruthRefs)
  if (!isProven) throw codedError('HARNESS_QUERY_REFERENCE_UNAVAILABLE')
  return bindingIn(callId)!
}
