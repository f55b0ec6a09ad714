/*
 * Turns evidence into the outcome of a call, the answer for the model and the records that confirm
 * its delivery. createOutcome derives everything from cleaned evidence, and cleanOutcome repeats
 * that derivation to check a stored copy. resultFor and referenceFor feed receiptSchema, which the
 * fold uses for receipts and acknowledgements. Form is checked when an outcome is built or read;
 * assertSource adds the comparison with the run.
 */
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { cleanAssistantProviderAcceptedToolIdentityV2 as cleanIdentity } from '../../../records/tools/accepted-identity.ts'
import { CREATE_NODE_TOOL_NAME, RUN_GENERATION_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { IDENTITY_KEYS as IDENTITY } from '../../plans/plan-fields.ts'
import { DIGEST, exact, fail, safeId } from '../../schema/fields.ts'
import type { OutcomeReference } from '../../types.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import { createReceiptSchema } from '../receipt-records.ts'
import type { ToolOutcome } from '../result-items.ts'
import { toolNameDigest } from '../tool-families.ts'
import { assertReadyAccepted, cleanPreclaimEvidence as cleanEvidence, type PreclaimEvidence } from './evidence.ts'
import type { RunEvidence } from './recorded-update.ts'
import { assertArgumentIssueSourceV1, assertMutationPreclaimSourceV2 } from './source-checks.ts'

export { IDENTITY }
export const OUTCOME_KIND = 'provider-process-tool-preclaim-outcome-v2'
const SCHEMA = 'assistant-provider-canvas-preclaim-outcome-v2'

/** A call that changed nothing, and why. It holds no time and no id, so whoever records it writes the same. */
export interface PreclaimOutcome {
  readonly schema: typeof SCHEMA
  readonly status: 'rejected' | 'failed'
  readonly mutationCount: 0
  readonly evidence: PreclaimEvidence
  /**
   * Covers the other four fields, so it also changes with any detail of the evidence.
   */
  readonly outcomeDigest: string
}

/**
 * The status follows from the reason and is not a choice of whoever records the outcome.
 */
const STATUSES = { CONFIRMATION_REJECTED: 'rejected', INVALID_ARGUMENTS: 'failed' } as const

export function createOutcome(value: unknown): PreclaimOutcome {
  const evidence = cleanEvidence(value)
  // The digest is taken over this body before outcomeDigest joins it, since it cannot cover
  // itself.
  const body = { schema: SCHEMA, status: STATUSES[evidence.reasonCode], mutationCount: 0, evidence } as const
  return deepFreeze({ ...body, outcomeDigest: digest(SCHEMA, body) })
}

export const cleanOutcome = (stored: unknown): PreclaimOutcome =>
  cleanImmutableQueryData(SCHEMA, stored, (value) => {
    const keys = ['schema', 'status', 'mutationCount', 'evidence', 'outcomeDigest'] as const
    const given = exact(value, keys, [], 'canvas preclaim outcome')
    const outcome = createOutcome(given.evidence)
    // Evidence is skipped because the rebuilt object is another reference; a difference in it
    // shows in outcomeDigest. A stored status of rejected beside INVALID_ARGUMENTS fails here, as
    // the rebuilt status is failed.
    const isSame = keys.every((key) => key === 'evidence' || given[key] === outcome[key])
    return isSame ? outcome : fail('IDENTITY_CONFLICT', 'canvas preclaim outcome changed')
  })

export function cleanReference(value: unknown): OutcomeReference {
  // What remains after taking out the digest is exactly the identity, which has its own cleaner.
  const { outcomeDigest, ...identity } = exact(value, [...IDENTITY, 'outcomeDigest'], [], 'canvas preclaim reference')
  return Object.freeze({
    ...cleanIdentity(identity),
    outcomeDigest: safeId(outcomeDigest, DIGEST, 'canvas preclaim outcome digest'),
  })
}

export const referenceFor = ({ evidence, outcomeDigest }: PreclaimOutcome): OutcomeReference =>
  Object.freeze({ ...evidence.identity, outcomeDigest })

function summaryOf({ evidence: { toolName }, status }: PreclaimOutcome): string {
  if (status === 'rejected') {
    return toolName === RUN_GENERATION_TOOL_NAME
      ? '用户没有同意本次生成，没有提交生成任务。'
      : '用户没有同意这次操作，本次没有修改画布。'
  }
  // Generation does not reach this point, because its evidence is admitted for a refusal alone.
  // The second sentence serves the tools that change existing nodes.
  return toolName === CREATE_NODE_TOOL_NAME
    ? '创建请求的参数不符合要求，本次没有修改画布。'
    : '画布操作的参数不符合要求，本次没有修改画布。'
}

/** What the model is told. Stored runs are compared with it byte by byte. */
export function resultFor(outcome: PreclaimOutcome): ToolOutcome {
  const { evidence, mutationCount, outcomeDigest, status } = outcome
  const { argumentIssue, reasonCode } = evidence
  // Rewording a summary changes this text and its digest, so stored runs would no longer match.
  // The argumentIssue key is left out entirely when there is none.
  const resultText = canonicalJson({
    schema: 'assistant-provider-canvas-preclaim-result-v2',
    status,
    reasonCode,
    mutationCount,
    summary: summaryOf(outcome),
    ...(argumentIssue && { argumentIssue }),
  })
  // Both ids come from digests, so telling the same outcome again gives the same ids. The receipt
  // id takes the first 40 characters of the outcome digest, the item id 36 of a digest that also
  // covers the call's identity.
  const itemDigest = digest('assistant-provider-preclaim-result-item-v2', referenceFor(outcome))
  return Object.freeze({
    status,
    receiptId: `tool-preclaim-${outcomeDigest.slice(0, 40)}`,
    resultItemId: `provider-tool-result-v2-${itemDigest.slice(0, 36)}`,
    resultText,
    resultDigest: digest('assistant-realtime-item-content-v1', { content: resultText }),
  })
}

/**
 * The entry names must stay the same as the fields that foldOutcome writes and
 * projectPreclaimToolV2 reads.
 */
export const receiptSchema = createReceiptSchema<OutcomeReference, PreclaimOutcome>({
  fields: [...IDENTITY, 'outcomeDigest'],
  cleanReference,
  referenceFor,
  resultFor,
  privateOwner: 'preclaimExecutionV2',
  privateOutcome: 'outcome',
  entry: {
    outcome: 'preclaimOutcomeV2',
    receipt: 'preclaimReceiptV2',
    acknowledgement: 'preclaimAcknowledgementV2',
  },
  // The outcome has no time field that could be read here.
  outcomeTime: () => 0,
  finishReason: 'failed',
  receiptKind: 'provider-process-tool-preclaim-receipt-v2',
  ackKind: 'provider-process-tool-preclaim-acknowledged-v2',
  receiptSchema: 'assistant-provider-preclaim-receipt-v2',
  acknowledgementSchema: 'assistant-provider-preclaim-acknowledgement-v2',
})

/** Proves an outcome against its call, the records before it and what the run was started with. */
export function assertSource(
  { evidence }: PreclaimOutcome,
  tool: { readonly nameDigest: string; readonly requestSequence: number },
  run: RunEvidence,
): void {
  // The call keeps a digest of its tool name, so the name from the evidence is hashed before the
  // comparison.
  const isOfCall =
    tool.nameDigest === toolNameDigest(evidence.toolName) && tool.requestSequence === evidence.requestSequence
  if (!isOfCall) fail('IDENTITY_CONFLICT', 'canvas preclaim outcome belongs to another call')
  // The event must be accepted before the arguments it carried can say anything about the reason.
  assertReadyAccepted(evidence, run.records)
  assertArgumentIssueSourceV1(evidence, run)
  assertMutationPreclaimSourceV2(evidence, run)
}
