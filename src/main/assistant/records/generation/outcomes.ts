/*
 * Builds the tool outcome for a generation that has ended: a short JSON text for the model, and a
 * receipt with its hash for the run. Success takes its reference from the caller, while the other
 * endings derive theirs from the plan and its stage. Both go through the same proof, so the two
 * kinds of outcome have the same fields.
 */
import { sha256 } from '#primitives'
import { cleanTranscriptRecord } from '#shared/canvas/derived/transcript-identity.ts'
import type { DerivedTranscriptIdentity } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ExecutionReference } from '../runs/types.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { generationApprovalObservation } from './confirmation-review.ts'
import { policyOf } from './plan-identity.ts'
import { generationTerminalReference } from './plan-record.ts'
import type { GenerationOperation } from './types.ts'

// What the model is told of a generation that has ended, with the proof that the run keeps.

export const visibleNodeRef = (scope: RunScope, nodeId: string): string => graphObjectRef(digest, scope, 'node', nodeId)

/** The text node that a transcription made. */
export function transcriptOf({
  plan,
  materialized,
}: Pick<GenerationOperation, 'plan' | 'materialized'>): DerivedTranscriptIdentity | undefined {
  // Undefined for any other result policy, and also before the result has been materialized.
  const isText = plan.request.generationCommitBinding?.resultPolicy === 'text-result-v1'
  return isText && materialized ? cleanTranscriptRecord(materialized.expected.fields.transcriptionResult) : undefined
}

function proofOf({ plan }: GenerationOperation, reference: ExecutionReference, generationOutcome: string) {
  // The hash is taken over this exact string, which is stored beside it; writing the receipt in
  // another form would no longer match.
  const receiptJson = canonicalJson(reference)
  return {
    receiptRef: reference.receiptId!,
    receiptJson,
    receiptSha256: sha256(receiptJson),
    generationNodeId: plan.nodeId,
    generationPlanDigest: plan.planDigest,
    generationOutcome,
  }
}

export function completed(operation: GenerationOperation, reference: ExecutionReference): HarnessToolOutcome {
  const { plan } = operation
  const transcript = transcriptOf(operation)
  // The approval facts are added only where the policy of the plan's registry revision asks for
  // them.
  const approval = policyOf(plan).generationApprovalFacts ? generationApprovalObservation(operation) : undefined
  // For a transcription the model is pointed to the new text node, while the proof goes on naming
  // the node that was generated from.
  const told = transcript
    ? { nodeRef: visibleNodeRef(plan.source.scope, transcript.nodeId), kind: 'text', state: 'transcribed' }
    : { nodeRef: plan.nodeRef, kind: plan.kind, state: 'generated' }
  return {
    status: 'completed',
    effects: 'committed',
    content: JSON.stringify({ ...told, ...(approval && { approval }) }),
    ...proofOf(operation, reference, 'succeeded'),
  }
}

export type EndedPhase = 'failed' | 'rejected' | 'released'

/** A cloud task that failed has had its effect; one that never was has none. */
export function ended(operation: GenerationOperation, phase: EndedPhase, reason?: string): HarnessToolOutcome {
  // The terminal receipt is digested from the stage, so the operation must have reached one.
  const { plan, stage } = operation
  // Only 'failed' counts as completed and committed. 'rejected' and 'released' both become a
  // rejected call without effects.
  const wasSent = phase === 'failed'
  const told = { nodeRef: plan.nodeRef, kind: plan.kind, state: phase, ...(reason && { reason }) }
  return {
    status: wasSent ? 'completed' : 'rejected',
    effects: wasSent ? 'committed' : 'none',
    content: JSON.stringify(told),
    ...proofOf(operation, generationTerminalReference(plan, stage!), phase),
  }
}
