/*
 * Turns a verified readback of the canvas into an execution reference and a tool outcome, and can
 * later check that a recorded pair of them holds together. The check cleans the plan, takes the
 * readback out of the receipt and runs the same building steps again. It therefore works from
 * recorded values alone, and both builders must give equal output for equal input.
 */
import { sha256 } from '#primitives'
import { createAssistantCanvasMutationProofV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import type { MutationReadback, MutationReadbackProof } from '#shared/assistant/plans/types.ts'
import { canonicalJson, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import type { ExecutionReference } from '../runs/types.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { cleanMainNodeMutationPlan, isMutationPlan, mainMutationResultData, observationResult } from './plan-records.ts'
import type { MutationPlan } from './write-plan.ts'

// A change counts only by what the saved canvas shows of it, and by what a run kept of that.

export const mutationProof = createAssistantCanvasMutationProofV2(DIGEST_PORTS)

/**
 * Null and undefined count as equal here; otherwise the order of keys does not matter, as both
 * sides are compared in canonical form.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

function referenceOf(
  { actionId, executionKey }: MutationPlan,
  { receiptId, canvasTransactionId, undoTransactionId, readbackDigest, undoRecovery }: MutationReadbackProof,
): ExecutionReference {
  return frozenJsonClone<ExecutionReference>({
    owner: 'canvas-action',
    state: 'verified',
    actionId,
    executionKey,
    receiptId,
    canvasTransactionId,
    undoTransactionId,
    readbackDigest,
    undoRecovery: undoRecovery as never,
  })
}

export const mutationExecutionReference = (plan: MutationPlan, readback: MutationReadback): ExecutionReference =>
  referenceOf(plan, mutationProof.verifyReadback(readback, plan))

/** The outcome of a change that the saved canvas proves. */
export function writtenOutcome(
  plan: MutationPlan,
  readback: MutationReadback,
  { receiptId }: ExecutionReference,
): HarnessToolOutcome {
  // The readback is stored whole, since `isRetained` parses it from the receipt to verify it
  // again.
  const receiptJson = canonicalJson(readback)
  return frozenJsonClone<HarnessToolOutcome>({
    status: 'completed',
    effects: 'committed',
    receiptRef: receiptId as string,
    receiptJson,
    receiptSha256: sha256(receiptJson),
    mutationIntentDigest: plan.intentDigest,
    ...(mainMutationResultData(plan) as unknown as Pick<HarnessToolOutcome, 'content'>),
  })
}

function isRetained(value: unknown, result: HarnessToolOutcome, references: readonly ExecutionReference[]): boolean {
  const plan = cleanMainNodeMutationPlan(value)
  const observed = observationResult(plan)
  // A call without a write has no readback, so its outcome only has to equal the one derived from
  // the plan; the references are not consulted.
  if (observed || !isMutationPlan(plan)) return same(observed, result)
  const { receiptJson } = result
  if (typeof receiptJson !== 'string') return false
  const readback = JSON.parse(receiptJson) as MutationReadback
  const reference = mutationExecutionReference(plan, readback)
  // Exactly one reference may carry this execution key. None at all fails, and so do two, even if
  // they are identical.
  const ofCall = references.filter(({ executionKey }) => executionKey === plan.executionKey)
  return same(writtenOutcome(plan, readback, reference), result) && ofCall.length === 1 && same(ofCall[0], reference)
}

/** Whether a change that the run recorded was proven then. It says nothing of the canvas as it is now. */
export const verifyRetainedMutationResult = (
  plan: unknown,
  result: HarnessToolOutcome | undefined,
  references: readonly ExecutionReference[],
): boolean => result?.status === 'completed' && orNull(() => isRetained(plan, result, references)) === true
