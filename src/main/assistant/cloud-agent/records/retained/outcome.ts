/*
 * Seals an answer and its preparation under one digest, and tells the receipt records how to treat
 * such an outcome. sealOutcome passes what it builds through cleanOutcome, so a new outcome meets
 * the same checks as one read from a journal. Those checks cover form and digest; assertResult
 * covers the content, for which it needs the start descriptor. receiptSchema gives
 * createReceiptSchema the reference, the result item and the field names that belong to this kind
 * of outcome.
 */
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cleanAssistantProviderAcceptedToolIdentityV2 as cleanIdentity } from '../../../records/tools/accepted-identity.ts'
import { DIGEST, exact, fail, safeId, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { OutcomeReference, ProviderStartDescriptor } from '../../types.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import { createReceiptSchema } from '../receipt-records.ts'
import type { ToolOutcome } from '../result-items.ts'
import { argumentsTextOf, cleanPreparation, type RetainedPreparation } from './preparation.ts'
import {
  cleanArguments,
  committedBody,
  type FailureReason,
  failureBody,
  readBody,
  READING_NAMES,
  type ResultBody,
} from './contract.ts'
import { PRESENT_PROMPT_TOOL_NAME } from '../../catalogue/tool-names.ts'

// An answer of the main process with the request that it answers, sealed once.

const SCHEMA = 'assistant-provider-retained-outcome-v2'
export const OWNER_SCHEMA = 'assistant-provider-retained-owner-v2'
export const OWNER_STATE = 'retained-sealed'
/**
 * Counts the UTF-8 bytes of the canonical JSON, without the outcome digest.
 */
const MAX_BYTES = 393_216

export const IDENTITY_FIELDS = ['scope', 'requestId', 'providerRunId', 'modelCallRef', 'toolCallId'] as const

export const OUTCOME_KIND = 'provider-process-tool-retained-outcome-v2'

export interface RetainedOutcome {
  readonly schema: typeof SCHEMA
  readonly preparation: RetainedPreparation
  readonly result: ResultBody
  readonly sealedAt: number
  readonly outcomeDigest: string
}

const changed = (): never => fail('IDENTITY_CONFLICT', 'provider retained outcome changed')

function clean(value: unknown): RetainedOutcome {
  const label = 'provider retained outcome'
  const given = exact(value, ['schema', 'preparation', 'result', 'sealedAt', 'outcomeDigest'], [], label)
  if (given.schema !== SCHEMA) fail('INVALID', `${label} is invalid`)
  // The digest cannot cover itself, so it is taken off before the body is hashed again.
  const { outcomeDigest, ...rest } = given
  // The preparation goes through all its own checks here. The result is carried over as it stands,
  // because judging it takes the start descriptor, which only assertResult has.
  const body = { ...rest, preparation: cleanPreparation(given.preparation), sealedAt: safeTime(given.sealedAt) }
  const isWhole = utf8Length(canonicalJson(body)) <= MAX_BYTES && digest(SCHEMA, body) === outcomeDigest
  return isWhole ? (deepFreeze({ ...body, outcomeDigest }) as RetainedOutcome) : changed()
}

export const cleanOutcome = (value: unknown): RetainedOutcome => cleanImmutableQueryData(SCHEMA, value, clean)

export function sealOutcome(preparation: RetainedPreparation, result: ResultBody, sealedAt: number): RetainedOutcome {
  const body = { schema: SCHEMA, preparation, result, sealedAt }
  return cleanOutcome({ ...body, outcomeDigest: digest(SCHEMA, body) })
}

/** Only what the tool itself would answer, worked out again. */
export function assertResult(
  preparation: RetainedPreparation,
  result: ResultBody,
  start: ProviderStartDescriptor,
): void {
  const { toolName } = preparation
  const given = cleanArguments(toolName, argumentsTextOf(preparation))
  const failures = (...reasons: readonly FailureReason[]) => reasons.map((reason) => failureBody(toolName, reason))
  // Lists the bodies that this tool could have given for these arguments. Refused arguments and
  // the reading tools leave exactly one.
  const answers = (): readonly ResultBody[] => {
    if (!given) return failures('ARGUMENTS_INVALID')
    if (isOneOf(toolName, READING_NAMES)) return [readBody(start, toolName, given)]
    // Whether the thread took the call does not follow from the arguments, so the claimed status
    // chooses the side: a success must equal the one committed body, anything else must equal one
    // of the refusals that the tool can give.
    if (result.status === 'succeeded') return [committedBody(toolName, given)]
    return failures(
      'THREAD_NOT_ELIGIBLE',
      ...(toolName === PRESENT_PROMPT_TOOL_NAME ? (['THREAD_COMMIT_ABSENT'] as const) : []),
    )
  }
  // The whole body is compared, not just the status. A call that asked for the title '海报配色' cannot
  // hold a success with a different title.
  if (!answers().some((answer) => sameCanonical(answer, result))) changed()
}

function cleanReference(value: unknown): OutcomeReference {
  const label = 'provider retained reference'
  // The identity is split from the digest because each has its own check; the result is one flat
  // object again, the same shape that referenceFor builds.
  const { outcomeDigest, ...identity } = exact(value, [...IDENTITY_FIELDS, 'outcomeDigest'], [], label)
  const cleaned = safeId(outcomeDigest, DIGEST, 'provider retained outcome digest')
  return Object.freeze({ ...cleanIdentity(identity), outcomeDigest: cleaned })
}

export const referenceFor = ({ outcomeDigest, preparation }: RetainedOutcome): OutcomeReference =>
  Object.freeze({ ...preparation.identity, outcomeDigest })

function resultFor(outcome: RetainedOutcome): ToolOutcome {
  // Canonical text makes equal results equal character by character, and so gives them the same
  // content digest.
  const resultText = canonicalJson(outcome.result)
  // Both ids below are cut from digests and not drawn at random. Asking for a receipt twice
  // therefore names the same item, and writeResultItem can take over the one that an earlier
  // attempt left. The receipt id takes the first 40 characters of the outcome digest, the item id
  // the first 36 of this one.
  const itemDigest = digest('assistant-provider-retained-result-item-v2', referenceFor(outcome))
  return Object.freeze({
    status: outcome.result.status,
    receiptId: `retained-receipt-${outcome.outcomeDigest.slice(0, 40)}`,
    resultItemId: `provider-retained-v2-${itemDigest.slice(0, 36)}`,
    resultText,
    resultDigest: digest('assistant-realtime-item-content-v1', { content: resultText }),
  })
}

/**
 * The names under entry must agree with the fields that foldOutcome sets and projectTool reads, as
 * those spell them out for themselves. The same holds for privateOwner and privateOutcome, which
 * name the members that projectTool puts into the private view.
 */
export const receiptSchema = createReceiptSchema<OutcomeReference, RetainedOutcome>({
  fields: [...IDENTITY_FIELDS, 'outcomeDigest'],
  cleanReference,
  referenceFor,
  resultFor,
  ownerState: OWNER_STATE,
  privateOwner: 'ownerRetainedV2',
  privateOutcome: 'outcome',
  entry: {
    outcome: 'retainedOutcomeV2',
    receipt: 'retainedReceiptV2',
    acknowledgement: 'retainedAcknowledgementV2',
  },
  outcomeTime: ({ sealedAt }) => sealedAt,
  receiptKind: 'provider-process-tool-retained-receipt-v2',
  ackKind: 'provider-process-tool-retained-acknowledged-v2',
  receiptSchema: 'assistant-provider-retained-receipt-v2',
  acknowledgementSchema: 'assistant-provider-retained-acknowledgement-v2',
})
