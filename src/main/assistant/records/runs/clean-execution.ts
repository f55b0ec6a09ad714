/*
 * Turns unknown values into frozen execution references, or throws when their evidence is
 * incomplete or contradicts itself. A reference is cleaned in stages: first its own members, then
 * the undo recovery against those members, then the mutation proof against both. The proof check
 * rebuilds the readback from the reference and compares its digest, so the proof cannot be moved
 * to another change. What passes can be reduced to one digest by executionDigestOf.
 */
import { deepFreeze, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import { isBoundedText, rulesFor, whenGiven } from './fields.ts'
import type { ExecutionReference, ExecutionState, MutationExecutionProof } from './types.ts'

/**
 * Failures raised through these rules carry this code, while those of a mutation proof carry
 * PROOF_CODE.
 */
const { exact, text, hex64, oneOf, fail } = rulesFor('EXECUTION_EVIDENCE_MISSING')

const OWNERS = ['canvas-action', 'generation-task', 'local-media-task'] as const
const STATES = ['prepared', 'authorized', 'committed', 'verified', 'failed', 'recovery-required'] as const
/**
 * Optional on a reference as such, but a reference with a mutation proof needs all five.
 */
const IDS = ['actionId', 'executionKey', 'receiptId', 'canvasTransactionId', 'undoTransactionId'] as const
const PROOF_CODE = 'ASSISTANT_MUTATION_EXECUTION_PROOF_V2_INVALID'
const PROOF_SCHEMA = 'assistant-canvas-mutation-execution-proof-v2'

/** External work may still be in flight. */
export const isInFlight = ({ state }: { readonly state: ExecutionState }) => isOneOf(state, ['authorized', 'committed'])
/** Holds whatever becomes of the run's goal. */
export const isExecutionTruth = ({ state }: { readonly state: ExecutionState }) =>
  isOneOf(state, ['committed', 'verified', 'failed', 'recovery-required'])

/** Of a change whose evidence does not hold. */
export const proofError = (reason: string) => codedError(PROOF_CODE, reason)

/** A canvas change of several steps is proven by the digest of exactly the facts that it changed. */
export function cleanAssistantCanvasMutationExecutionProofV2(
  value: unknown,
  reference: Omit<ExecutionReference, 'mutationProof'>,
): MutationExecutionProof {
  const keys = ['schema', 'intentDigest', 'changedFactsDigest', 'undoPolicy'] as const
  const proof = snapshotExact(value, keys, { code: PROOF_CODE, label: 'mutation execution proof' })
  const { intentDigest, changedFactsDigest, undoPolicy } = proof
  const { receiptId, canvasTransactionId, undoTransactionId, undoRecovery } = reference
  // The proof holds only for a verified canvas action. The undo policy and the recovery must agree
  // both ways: project-ledger-v1 without undoRecovery fails, and so does session-history-only with
  // one.
  const isWhole =
    proof.schema === PROOF_SCHEMA &&
    isOneOf(undoPolicy, ['session-history-only', 'project-ledger-v1']) &&
    matches(intentDigest, HEX64_PATTERN) &&
    matches(changedFactsDigest, HEX64_PATTERN) &&
    reference.owner === 'canvas-action' &&
    reference.state === 'verified' &&
    (undoPolicy === 'project-ledger-v1') === (undoRecovery !== undefined) &&
    IDS.every((key) => isBoundedText(reference[key], 256))
  if (!isWhole) throw proofError('incomplete or mixed execution evidence')
  // The recovery must name the same action, receipt and intent, or undoing could be tied to a
  // different change.
  if (undoRecovery) {
    const isOfChange =
      undoRecovery.schema === 'assistant-mutation-undo-recovery-v1' &&
      undoRecovery.actionId === reference.actionId &&
      undoRecovery.receiptId === receiptId &&
      undoRecovery.intentDigest === intentDigest
    if (!isOfChange) throw proofError('mutation inverse reference differs')
  }
  // The facts as they must have been hashed for the reference's readbackDigest. Adding, dropping
  // or renaming a member makes digests taken over the present set stop matching. undoRecovery is
  // spread in only when there is one, so its absence leaves no key behind.
  const readback = {
    intentDigest,
    receiptId,
    canvasTransactionId,
    undoTransactionId,
    changedFactsDigest,
    continuationState: 'reread-required',
    ...(undoRecovery && { undoRecovery }),
  }
  if (reference.readbackDigest !== digest('assistant-provider-canvas-mutation-readback-v2', readback)) {
    throw proofError('mutation readback differs from exact changed facts')
  }
  return deepFreeze({ schema: PROOF_SCHEMA, intentDigest, changedFactsDigest, undoPolicy })
}

/**
 * Every member allowed here is taken out by name, so others should hold just owner. With a
 * canvasTransactionId it would hold two keys, and the reference is refused.
 */
function assertLocalMedia(reference: ExecutionReference): void {
  const { state, actionId, executionKey, receiptId, readbackDigest, ...others } = reference
  const isWhole = state === 'verified' && actionId && executionKey && receiptId && readbackDigest
  if (!isWhole || Object.keys(others).length > 1) fail('local media needs its own complete verified reference')
}

export function cleanExecutionReference(value: unknown): ExecutionReference {
  const optionalKeys = [...IDS, 'readbackDigest', 'undoRecovery', 'mutationProof'] as const
  const given = exact(value, ['owner', 'state'], 'execution reference', optionalKeys)
  // Spreads an id into the reference if it was given, limited to 256.
  const id = (key: (typeof IDS)[number]) => whenGiven(given, key, (member) => text(member, 256, key))
  const owner = oneOf(given.owner, OWNERS, 'execution owner')
  const state = oneOf(given.state, STATES, 'execution reference state')
  const reference = {
    owner,
    ...id('actionId'),
    ...id('executionKey'),
    ...id('receiptId'),
    ...whenGiven(given, 'readbackDigest', (hash) => hex64(hash, 'readback digest')),
    ...id('canvasTransactionId'),
    ...id('undoTransactionId'),
    ...whenGiven(given, 'undoRecovery', (proof) => cleanAssistantRuntimeUndoRecoveryProofV1(proof, fail)),
  }
  // Only a canvas action may carry a recovery, and not one of the task canvas schema. If the
  // reference lacks an action or receipt id that the recovery names, the comparison fails too.
  const recovery = reference.undoRecovery
  if (recovery) {
    const isOfReference =
      owner === 'canvas-action' &&
      recovery.schema !== 'assistant-task-canvas-recovery-v1' &&
      recovery.actionId === reference.actionId &&
      recovery.receiptId === reference.receiptId
    if (!isOfReference) fail('undo recovery proof does not match its execution reference')
  }
  // The proof comes last because it is judged against the cleaned ids, digest and recovery, not
  // against the raw input. State is passed along, since a proof needs it to be verified.
  const cleaned: ExecutionReference = {
    ...reference,
    ...whenGiven(given, 'mutationProof', (proof) =>
      cleanAssistantCanvasMutationExecutionProofV2(proof, { ...reference, state }),
    ),
    state,
  }
  // Runs on the finished reference, so a recovery or mutation proof is also counted as a member
  // too many.
  if (owner === 'local-media-task') assertLocalMedia(cleaned)
  return deepFreeze(cleaned)
}

/**
 * Expects a reference that cleanExecutionReference has already accepted, because nothing is
 * checked here.
 */
export const executionDigestOf = (reference: ExecutionReference): string =>
  digest('assistant-execution-reference-v1', reference)
