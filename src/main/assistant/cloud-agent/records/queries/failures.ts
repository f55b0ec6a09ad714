/*
 * Defines the record of a failed canvas read: how it is built, checked, proved against the run,
 * folded into its state and put into words for the model. A failure comes either from an opened
 * read or from a call whose arguments the tool refused, and the reason code has to agree with that
 * source. New and stored failures pass through the same cleaning, which works the digest out
 * again. That shows a record agrees with itself; assertFailureSource then shows that it agrees
 * with the run's accepted events and its start.
 */
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { createProviderStreamV1Event } from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { toolIdentityOf } from '../../plans/plan-fields.ts'
import { DIGEST, exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldRecord, FoldState, OutcomeReference, ProviderStartDescriptor } from '../../types.ts'
import { cleanImmutableQueryData, queryPayloadValue } from '../../wire/verified-queries.ts'
import { assertAcceptedToolEvent } from '../acknowledgements.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import type { ToolOutcome } from '../result-items.ts'
import { assertDescriptor, assertSource, IDENTITY_FIELDS, OTHER_OWNERS, payloadInvalid } from './openings.ts'
import { PROOF_KEYS, READ_TOOLS, type ReadProof } from './preparation.ts'
import { readRecordsOf, type RunView, type ToolView } from './read-records.ts'

// A read that ends without an answer. The model is told why, and that the canvas is as it was.

export const FAILED_KIND = 'provider-process-tool-query-failed-v2'
/**
 * Stands in the record and is also the domain of its digest, so another value here would make
 * stored failures fail their checks.
 */
const SCHEMA = 'assistant-provider-canvas-query-failure-v2'
export const RESULT_CONTENT_DOMAIN = 'assistant-realtime-item-content-v1'

/** Stored receipts were made from these texts: a run with another text could not be read any more. */
export const REASONS = Object.freeze({
  CANVAS_SNAPSHOT_STALE: '画布内容已变化，请重新读取后再试。',
  CANVAS_QUERY_UNAVAILABLE: '暂时无法读取画布内容，请稍后重试。',
  CANVAS_QUERY_SOURCE_UNAVAILABLE:
    '没有与本次 snapshotDigest 对应的成功查询。请重新调用 tessary_canvas_query_nodes，省略 snapshotDigest 和 cursor，仅保留 limit、order 及必要筛选；再用新查询返回的引用读取详情。不要复用画布概要或 read_context 中的摘要。',
  CANVAS_QUERY_LIMIT: '本次读取超出大小限制，请缩小读取范围。',
  CANVAS_QUERY_TIMEOUT: '本次读取等待超时，请稍后重试。',
  ARGUMENTS_INVALID: '读取参数不符合工具要求，请修正参数后重试。',
})
export type ReadFailureReason = keyof typeof REASONS

/**
 * Holds just enough to name the opening; the preparation that is to be proved is taken from the
 * run's state.
 */
export interface OpenedSource {
  readonly kind: 'opened'
  readonly captureId: string
  readonly openedDigest: string
}
/** Carries the call itself, so that nobody has to be believed that its arguments were wrong. */
interface RejectedSource extends ReadProof {
  readonly kind: 'rejected'
  readonly readyEvent: ProviderStreamV1Event
  readonly previousDigest: string
}

export interface ReadFailure {
  readonly schema: typeof SCHEMA
  readonly identity: AcceptedToolIdentity
  readonly source: OpenedSource | RejectedSource
  readonly reasonCode: ReadFailureReason
  readonly failedAt: number
  /**
   * Covers the other fields together, so a change to the source, the reason or the time shows up
   * as a digest conflict.
   */
  readonly outcomeDigest: string
}

const FAILURE_FIELDS = ['schema', 'identity', 'source', 'reasonCode', 'failedAt', 'outcomeDigest'] as const
const OPENED_FIELDS = ['kind', 'captureId', 'openedDigest'] as const
/**
 * The proof keys lie flat beside the event, which lets the whole source be handed on as a proof
 * once the identity is added.
 */
const REJECTED_FIELDS = ['kind', ...PROOF_KEYS, 'readyEvent', 'previousDigest'] as const
export const OUTCOME_FIELDS = [...IDENTITY_FIELDS, 'outcomeDigest'] as const

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

/**
 * Looks at own keys, so a name that objects inherit, such as 'toString', does not pass as a
 * reason.
 */
export const isReadFailureReason = (value: unknown): value is ReadFailureReason =>
  typeof value === 'string' && Object.hasOwn(REASONS, value)

/**
 * The new record goes through cleanFailure like a stored one. Its digest is taken over the facts
 * as given, so an identity that cleaning would alter ends in a conflict.
 */
export function createFailure(
  facts: Pick<ReadFailure, 'identity' | 'source' | 'reasonCode' | 'failedAt'>,
): ReadFailure {
  const body = { schema: SCHEMA, ...facts }
  return cleanFailure({ ...body, outcomeDigest: digest(SCHEMA, body) })
}

const cleanFailure = (value: unknown): ReadFailure =>
  cleanImmutableQueryData(SCHEMA, value, (raw) => {
    const given = exact(raw, FAILURE_FIELDS, [], 'provider query failure')
    const identity = toolIdentityOf(given.identity as AcceptedToolIdentity)
    const { kind } = asRecord(given.source)
    // A kind that is neither of the two is measured against the rejected fields here, and is
    // refused below even if those fit.
    const source = exact<string>(
      given.source,
      kind === 'opened' ? OPENED_FIELDS : REJECTED_FIELDS,
      [],
      'failure source',
    )
    // Source and reason must match both ways. A rejected source with CANVAS_QUERY_TIMEOUT compares
    // true with false and is refused; so is an opened source with ARGUMENTS_INVALID, which
    // compares false with true.
    const isRejected = kind === 'rejected'
    const isSound =
      given.schema === SCHEMA &&
      isReadFailureReason(given.reasonCode) &&
      (isRejected || kind === 'opened') &&
      isRejected === (given.reasonCode === 'ARGUMENTS_INVALID')
    if (!isSound) fail('INVALID', 'provider query failure is invalid')
    safeTime(given.failedAt, 'provider query failure time')
    const { outcomeDigest, ...members } = given
    // The digest is worked out over the cleaned identity and source, the same values that are
    // returned.
    const body = { ...members, identity, source }
    if (digest(SCHEMA, body) !== outcomeDigest) conflict('provider query failure digest differs')
    return deepFreeze({ ...body, outcomeDigest }) as unknown as ReadFailure
  })

/** Valid arguments are never recorded as refused. */
export function assertInvalidArguments(toolName: string, argumentsText: unknown): void {
  const tool = READ_TOOLS.find((each) => each.toolName === toolName) ?? conflict('provider tool reads no canvas')
  // Only the tool's own code for invalid arguments counts as a refusal. Any other error is thrown
  // on, so that a fault in the cleaning is not taken for a fault in the call. If nothing is
  // thrown, the arguments are valid and the conflict below follows.
  try {
    tool.cleanArguments(argumentsText)
  } catch (error) {
    if (errorCode(error) === tool.argumentsInvalid) return
    throw error
  }
  conflict('provider query arguments are valid')
}

/**
 * Finds the opening that the failure names and returns its preparation, which the caller proves in
 * turn. A failure dated before the opening is refused; the same moment is allowed.
 */
function assertOpenedSource(
  { failedAt, identity, source }: ReadFailure,
  tool: ToolView,
): ReadProof & { readonly identity: AcceptedToolIdentity } {
  const { opened } = readRecordsOf(tool)
  const { captureId, openedDigest } = source as OpenedSource
  const isOwn =
    opened &&
    sameCanonical(opened.preparation.identity, identity) &&
    opened.captureId === captureId &&
    opened.openedDigest === openedDigest &&
    failedAt >= opened.openedAt
  return isOwn ? opened.preparation : conflict('provider query failure belongs to another opening')
}

/**
 * Follows a chain from the journal to the arguments: the event is bound again to get its digest,
 * that digest has to be the accepted one, and the argument text inside the event has to give the
 * recorded arguments digest. The text is then put to the tool once more.
 */
function assertRejectedCall({ identity, source }: ReadFailure, records: readonly JournalRecord[]): void {
  const { argumentsDigest, previousDigest, readyEvent, readyEventDigest, readySequence, toolName } =
    source as RejectedSource
  assertAcceptedToolEvent({ identity, sequence: readySequence, eventDigest: readyEventDigest, previousDigest }, records)
  const event = createProviderStreamV1Event(readyEvent)
  const { requestId, scope } = identity
  // The event digest is worked out from the event, the digest before it and the identity, so a
  // copied event from another run or place does not match.
  const bound = bindAssistantProviderStreamV1Event({ event, previousDigest, requestId, scope })
  const { arguments: argumentsText, name, phase, toolCallId } = asRecord(event.payload)
  const { argumentsDomain } = READ_TOOLS.find((tool) => tool.toolName === toolName) ?? conflict('no read tool')
  // Besides the digests, the event must be the completed call itself: a tool event in phase
  // 'call_ready' with the same name, call id, run and sequence.
  const isCall =
    bound.eventDigest === readyEventDigest &&
    event.sequence === readySequence &&
    event.runId === identity.providerRunId &&
    event.type === 'tool' &&
    phase === 'call_ready' &&
    name === toolName &&
    toolCallId === identity.toolCallId &&
    digest(argumentsDomain, { argumentsText }) === argumentsDigest
  if (!isCall) conflict('provider query failure differs from its accepted call')
  assertInvalidArguments(toolName, argumentsText)
}

/** Proves why the read may have failed at all, by what the run accepted and was started with. */
export function assertFailureSource(
  state: RunView,
  failure: ReadFailure,
  records: readonly JournalRecord[],
  start: ProviderStartDescriptor | undefined,
): ToolView {
  const { identity, source } = failure
  const tool: ToolView = callEntryOf(state as FoldState, identity)
  // The opened branch proves the stored preparation, and the other proves the source itself, since
  // a refused call has no preparation in the state.
  if (source.kind === 'opened') {
    const preparation = assertOpenedSource(failure, tool)
    assertSource(state, preparation, records)
    assertDescriptor(preparation, start)
    return tool
  }
  // A call that was opened has to fail by way of its opening, so a rejected source is refused as
  // soon as one exists. The permission is compared too, because it comes from the record and not
  // from the tool list.
  const isUnopened = !readRecordsOf(tool).opened
  const isPermitted = READ_TOOLS.some(
    ({ permission, toolName }) => toolName === source.toolName && permission === source.permission,
  )
  if (!isUnopened || !isPermitted) conflict('provider query was opened or has another permission')
  const proof = { ...source, identity }
  assertSource(state, proof, records)
  assertDescriptor(proof, start)
  assertRejectedCall(failure, records)
  return tool
}

/**
 * Identity and digest are enough to name a failure without repeating its source or reason.
 */
export const failureReferenceFor = ({ identity, outcomeDigest }: ReadFailure): OutcomeReference => ({
  ...identity,
  outcomeDigest,
})

/**
 * Checks the form alone; whether such a failure exists has to be settled against the run by
 * whoever uses the reference.
 */
export function cleanFailureReference(value: unknown): OutcomeReference {
  const { outcomeDigest, ...identity } = exact(value, OUTCOME_FIELDS, [], 'provider query failure reference')
  if (!matches(outcomeDigest, DIGEST)) return fail('INVALID', 'provider query failure reference is invalid')
  return Object.freeze({ ...toolIdentityOf(identity as AcceptedToolIdentity), outcomeDigest })
}

/** What the model is told. */
export function failureResultFor(failure: ReadFailure): ToolOutcome {
  const { outcomeDigest, reasonCode } = failure
  // Canonical JSON gives the same text for the same failure, and so the same result digest however
  // often it is built.
  const resultText = canonicalJson({
    schema: 'assistant-canvas-read-failure-v2',
    status: 'failed',
    canvasChanged: false,
    reasonCode,
    summary: REASONS[reasonCode],
  })
  // The item id is cut from a digest of the whole failure under its own domain, while the receipt
  // id is cut from outcomeDigest. Both follow from the record alone, so repeating the step gives
  // the same ids.
  const itemDigest = digest('assistant-provider-query-failure-item-v2', failure)
  return Object.freeze({
    status: 'failed',
    receiptId: `query-failure-${outcomeDigest.slice(0, 40)}`,
    resultItemId: `provider-query-failure-v2-${itemDigest.slice(0, 36)}`,
    resultText,
    resultDigest: digest(RESULT_CONTENT_DOMAIN, { content: resultText }),
  })
}

/**
 * All checks come before the state is touched, so a refused record leaves the entry as it was.
 * Priors and start prove the source first, then the entry itself has to be ready for a failure.
 */
const foldFailure: FoldRecord = (state, { occurredAt, payload }, _scope, priorRecords, start) => {
  const failure = cleanFailure(queryPayloadValue(payload, 'failure', payloadInvalid))
  assertFailureSource(state, failure, priorRecords(), start)
  const tool = callEntryOf(state, failure.identity)
  const { failure: earlier, sealed } = readRecordsOf(tool)
  // The entry must be in the state that the source calls for, belong to no other family, and have
  // neither failure, seal nor answer. The time may not lie before the run was created and has to
  // be the record's own.
  const isDue =
    tool.ownerState === ownerStateBefore(failure.source) &&
    !OTHER_OWNERS.some((owner) => tool[owner] !== undefined) &&
    !earlier &&
    !sealed &&
    isUnanswered(state, tool) &&
    failure.failedAt >= state.identity!.createdAt &&
    failure.failedAt === occurredAt
  if (!isDue) misfit('provider query cannot fail here')
  // Record and state change together, because bindFailure treats a failure without 'query-failed'
  // as a conflict.
  Object.assign(tool, { queryFailureV2: failure, ownerState: 'query-failed' })
  return true
}

/**
 * The store asks this before it appends and the fold asks it again, so both expect the same state:
 * 'query-opened' for an opened source, 'none' for a rejected one.
 */
export const ownerStateBefore = ({ kind }: Pick<ReadFailure['source'], 'kind'>): string =>
  kind === 'opened' ? 'query-opened' : 'none'

export const FAILURE_RECORDS = { [FAILED_KIND]: foldFailure } as const
