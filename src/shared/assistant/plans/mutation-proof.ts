/*
 * Two steps lead from a saved canvas to a proof. readDraft picks the single receipt of the intent,
 * checks it, and compares the changed objects and the receipt's post-state evidence with what the
 * canvas holds now. verifyReadback takes that result as unknown data, repeats the checks that need
 * no canvas, and condenses it into digests. The report builder then adds fixed fields to a proof
 * it is given and checks nothing itself. No state is kept between calls, so the same intent has to
 * be passed to both steps.
 */
import { exactRecord, hex64, list, literal, matching, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import { buildAssistantExecutionPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import { unique } from '#shared/kit/values.ts'
import { createAssistantCanvasMutationUndoV1, objectsOf, type UndoDraft } from './mutation-undo.ts'
import {
  PROJECT_UNDO_POLICY,
  type ChangedFact,
  type DigestPorts,
  type MutationIntent,
  type MutationReadback,
  type MutationReadbackProof,
} from './types.ts'

// Proves from a canvas that was read from its file that a planned change was made: exactly this change, once. A report
// of the page is never evidence. The calculator itself reads, saves and permits nothing.

export const ASSISTANT_CANVAS_MUTATION_REPORT_V2_MAX_BYTES = 131_072
/**
 * The receipt's evidence must hold the digest of intent.changes made under this same string.
 * Changing it makes receipts that were already saved fail.
 */
export const CHANGES_DOMAIN = 'assistant-provider-canvas-mutation-changes-v2'
const FACTS_DOMAIN = 'assistant-provider-canvas-mutation-changed-facts-v2'
const READBACK_DOMAIN = 'assistant-provider-canvas-mutation-readback-v2'
const REPORT_PROTOCOL = 'assistant-provider-canvas-mutation-report-v2'

const RECEIPT_KEYS = [
  'id',
  'proposalId',
  'executionKey',
  'status',
  'correctionCount',
  'createdAt',
  'updatedAt',
  'executedActionTypes',
  'expectedActionTypes',
  'hostRoleId',
  'sourceRoleId',
  'summaries',
  'canvasTransaction',
  'verification',
] as const
const VERIFICATION_KEYS = [
  'status',
  'mutationCount',
  'actionTypes',
  'createdTargets',
  'changedTargets',
  'verifiedAt',
  'evidence',
] as const
/**
 * These three can only be recomputed with the canvas at hand. assertReceipt therefore demands just
 * their presence, and readDraft compares their values.
 */
const POST_STATE_KEYS = ['postStateProofVersion', 'postStateFingerprint', 'postStateTargetCount'] as const
const EVIDENCE_KEYS = [
  ...POST_STATE_KEYS,
  'assistantMutationIntentDigestV2',
  'assistantMutationChangesDigestV2',
] as const

const fail = refuseBare('ASSISTANT_CANVAS_MUTATION_PROOF_V2_UNKNOWN')
const time = (value: unknown) => safeInteger(value, { min: 0 }, fail)

export interface MutationProofCodec {
  readonly readDraft: (draft: UndoDraft, intent: MutationIntent) => MutationReadback
  readonly verifyReadback: (readback: unknown, intent: MutationIntent) => MutationReadbackProof
}

export function createAssistantCanvasMutationProofV2(ports: DigestPorts): MutationProofCodec {
  const { digest, canonical } = ports
  const undo = createAssistantCanvasMutationUndoV1(ports)

  // A node and an edge that share an id count as one target here.
  const targetsOf = ({ changes }: MutationIntent) => unique(changes.map(({ id }) => id))
  // A null beforeDigest means the object did not exist before the change, so it counts as created.
  const createdOf = ({ changes }: MutationIntent) =>
    unique(changes.filter(({ beforeDigest }) => beforeDigest === null).map(({ id }) => id))
  // undefined is refused before canonical sees it. This makes receipt.targets required in effect,
  // although exactRecord lists it as optional.
  function same(value: unknown, expected: unknown): void {
    if (value === undefined || canonical(value) !== canonical(expected)) fail()
  }

  // Compares the receipt with the intent alone and needs no canvas, which is why both codec
  // methods can call it.
  function assertReceipt(value: unknown, intent: MutationIntent): void {
    const receipt = exactRecord(value, RECEIPT_KEYS, fail, ['stepId', 'targets', 'verifiedAt', 'mutationUndo'])
    const transaction = exactRecord(
      receipt.canvasTransaction,
      ['transactionId', 'executionKey', 'baseRevision', 'nextRevision'],
      fail,
    )
    const verification = exactRecord(receipt.verification, VERIFICATION_KEYS, fail, ['warnings'])
    const evidence = exactRecord(verification.evidence, EVIDENCE_KEYS, fail)
    const { actionTypes, executionKey } = intent

    matching(receipt.id, /^[A-Za-z0-9._:-]{1,180}$/, fail)
    literal(receipt.proposalId, intent.actionId, fail)
    literal(receipt.executionKey, executionKey, fail)
    literal(receipt.status, 'verified', fail)
    literal(receipt.correctionCount, 0, fail)
    same(receipt.expectedActionTypes, actionTypes)
    same(receipt.executedActionTypes, actionTypes)
    same(receipt.targets, targetsOf(intent))
    time(receipt.createdAt)
    time(receipt.updatedAt)
    // This time may be missing or null, whereas verification.verifiedAt further down must be a
    // valid time.
    if (receipt.verifiedAt !== undefined && receipt.verifiedAt !== null) time(receipt.verifiedAt)
    text(receipt.hostRoleId, { maxLength: 180 }, fail)
    text(receipt.sourceRoleId, { maxLength: 180 }, fail)
    list(receipt.summaries, { max: 100 }, (item) => text(item, { maxLength: 1000, allowEmpty: true }, fail), fail)

    literal(transaction.transactionId, intent.canvasTransactionId, fail)
    literal(transaction.executionKey, executionKey, fail)
    // A camera move between plan and commit raises the revision and changes nothing that was planned.
    const baseRevision = safeInteger(transaction.baseRevision, { min: intent.binding.sceneRevision }, fail)
    // A plan made at revision 3 and committed at 8 must end at 9. A base of 2 has already failed
    // on the minimum above.
    literal(transaction.nextRevision, baseRevision + 1, fail)

    literal(verification.status, 'verified', fail)
    literal(verification.mutationCount, 1, fail)
    same(verification.actionTypes, actionTypes)
    same(verification.changedTargets, targetsOf(intent))
    same(verification.createdTargets, createdOf(intent))
    time(verification.verifiedAt)
    // Warnings may be absent or an empty list; a single entry refuses the receipt.
    if (verification.warnings !== undefined) list(verification.warnings, { max: 0 }, () => fail(), fail)
    literal(evidence.assistantMutationIntentDigestV2, intent.intentDigest, fail)
    literal(evidence.assistantMutationChangesDigestV2, digest(CHANGES_DOMAIN, intent.changes), fail)
    // Passing the intent ties the record to this very plan. A bad record ends with the error code
    // of the undo codec, not with the one used here.
    if (intent.undoPolicy === PROJECT_UNDO_POLICY) undo.validate(receipt.mutationUndo, intent)
  }

  // Facts and changes are matched by position, so the list must have the same length and order as
  // intent.changes.
  function assertFacts(value: unknown, { changes }: MutationIntent): string {
    const facts = list(value, { min: changes.length, max: changes.length }, (item) => item, fail)
    for (const [index, { kind, id, afterDigest }] of changes.entries()) {
      const changed = exactRecord(facts[index], ['kind', 'id', 'fact'], fail)
      literal(changed.kind, kind, fail)
      literal(changed.id, id, fail)
      const fact = changed.fact as ChangedFact['fact']
      // A null fact stands for an object that is gone, and then afterDigest must be null too. An
      // undefined fact has no id and fails here.
      if (fact !== null) literal(fact?.id, id, fail)
      literal(fact && digest(`canvas-mutation-${kind}-v2`, fact), afterDigest, fail)
    }
    return digest(FACTS_DOMAIN, facts)
  }

  // An object missing from the canvas becomes a null fact. Two objects with one id are refused,
  // because either could be the changed one.
  function factsOf(draft: UndoDraft, { changes }: MutationIntent): ChangedFact[] {
    return changes.map(({ kind, id }) => {
      const [fact = null, ...others] = objectsOf(draft, kind).filter((object) => object.id === id)
      return others.length > 0 ? fail() : { kind, id, fact }
    })
  }

  return Object.freeze<MutationProofCodec>({
    readDraft(draft, intent) {
      const receipts = draft.assistantTaskLedger?.executionReceipts ?? []
      // Matching on either key brings in a receipt that shares only one of them. Such a receipt
      // fails as a second match or, when it stands alone, in assertReceipt, which wants both.
      const [receipt, ...others] = receipts.filter(
        ({ executionKey, proposalId }) => executionKey === intent.executionKey || proposalId === intent.actionId,
      )
      if (!receipt || others.length > 0) return fail()
      // The filter above misses a receipt of another execution that reuses this id. The proof
      // names the receipt by id, so the id must be unique in the whole ledger.
      if (receipts.filter(({ id }) => id === receipt.id).length !== 1) return fail()
      assertReceipt(receipt, intent)
      const changedFacts = factsOf(draft, intent)
      const evidence = buildAssistantExecutionPostStateEvidence({
        draft,
        actionTypes: intent.actionTypes,
        stableTargetIds: targetsOf(intent),
      })
      // The receipt's claims about the state after the change must equal those just rebuilt from
      // the canvas.
      for (const key of POST_STATE_KEYS) literal(receipt.verification?.evidence?.[key], evidence[key], fail)
      assertFacts(changedFacts, intent)
      return { receipt, changedFacts }
    },
    verifyReadback(value, intent) {
      const readback = exactRecord(value, ['receipt', 'changedFacts'], fail)
      assertReceipt(readback.receipt, intent)
      const receipt = readback.receipt as ExecutionReceipt
      // The spread adds undoRecovery only under the project undo policy; otherwise the key is
      // absent rather than undefined.
      const proof = {
        receiptId: receipt.id,
        canvasTransactionId: intent.canvasTransactionId,
        undoTransactionId: intent.undoTransactionId,
        changedFactsDigest: hex64(assertFacts(readback.changedFacts, intent), fail),
        continuationState: 'reread-required' as const,
        ...(intent.undoPolicy === PROJECT_UNDO_POLICY && { undoRecovery: undo.reference(receipt, intent) }),
      }
      // readbackDigest also covers intentDigest, which is not a field of the proof. Equal facts
      // under two intents therefore do not share a digest input.
      return Object.freeze({
        ...proof,
        readbackDigest: digest(READBACK_DOMAIN, { intentDigest: intent.intentDigest, ...proof }),
      })
    },
  })
}

export interface MutationVerifiedReport extends MutationReadbackProof {
  readonly protocol: typeof REPORT_PROTOCOL
  readonly tool: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly status: 'verified'
  readonly mutationCount: 1
  readonly summary: string
}

export function buildAssistantCanvasMutationVerifiedReportV2(
  { toolName = '', executionKey, intentDigest }: MutationIntent,
  proof: MutationReadbackProof,
): MutationVerifiedReport {
  // The proof is spread before status, mutationCount and summary, so it cannot override these
  // three.
  return Object.freeze({
    protocol: REPORT_PROTOCOL,
    tool: toolName,
    executionKey,
    intentDigest,
    ...proof,
    status: 'verified',
    mutationCount: 1,
    summary: '已完成画布操作并核对保存结果。',
  })
}
