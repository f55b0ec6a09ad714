/*
 * Builds matching fixtures for one image run, from the prepared request to its result, along with
 * the events that lead to a known task. Later values are derived from earlier ones, so that
 * digests, ids and amounts agree across records. stateAfter and memoryPort put events through
 * submissionEvents.advance instead of assembling states by hand. The constants are evaluated on
 * import from top to bottom, so one that uses another must stand below it.
 */
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import {
  type ExecutionObservation,
  type GenerationRunQuote,
  type GenerationRunStatus,
  type GenerationRunV2Result,
  quoteDigest,
  type QuoteTerms,
  type ResultAsset,
  resultDigest,
  type ResultOutput,
  type TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { capabilityOf, HEX, IMAGE_BODY, IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import type { ManualGenerationTarget } from '../../records/results/section-types.ts'
import { APPROVAL_SCHEMA } from '../../records/run-v2/manual-record.ts'
import { type PreparedRequest, prepareRequest, profileOf, taskHandle } from '../../records/run-v2/request.ts'
import type { KnownTask } from '../../records/run-v2/status.ts'
import * as submissionEvents from '../../records/run-v2/submission-events.ts'
import type { SubmissionEvent } from '../../records/run-v2/submission-events.ts'
import * as submissionState from '../../records/run-v2/submission-state.ts'
import type { SubmissionState } from '../../records/run-v2/submission-state.ts'
import type { StatePort } from './run/run-context.ts'

// One small valid run, record by record, for tests to change.

export const START = Date.parse('2026-01-01T00:00:00.000Z')
export const API_ORIGIN = 'https://api.example'

/**
 * Times are offsets in seconds from START, so at(60) lies one minute after it, as ISO text.
 */
export const at = (seconds: number): string => new Date(START + seconds * 1000).toISOString()

/** With the profile's default parameters, unless the changes bring an input. */
export function preparedFor(profile: RunInputProfile, changes: Partial<RequestBody> = {}): PreparedRequest {
  const defaults = Object.entries(profile.parameterSchema).map(([name, parameter]) => [name, parameter.default])
  const input = { ...IMAGE_BODY.input, parameters: Object.fromEntries(defaults) }
  // The spread is shallow: an input in the changes must be complete, as nothing of the default one
  // is merged into it.
  const body = { ...IMAGE_BODY, profileId: profile.id, specId: profile.specId, input, ...changes }
  // Read back from the finished body, so a changed modelId or profileId reaches both arguments of
  // prepareRequest and they still agree. The capability keeps following the profile argument.
  const { appId, modelId, specId, profileId, selection } = body
  return prepareRequest(body, { appId, modelId, specId, profileId, selection, capability: capabilityOf(profile) })
}

export function quoteFor(prepared: PreparedRequest, changes: Partial<QuoteTerms> = {}): GenerationRunQuote {
  const { requestDigest, body } = prepared
  const terms = {
    id: 'quote-1',
    expiresAt: at(60),
    pricingRevision: 'p1',
    billingMode: 'fixed',
    currency: 'points',
    quoteKind: 'exact',
    chargeMode: 'wallet',
    publicChargeLimitPoints: '1.5',
    userChargeLimitPoints: '1.5',
    exactPublicSalePoints: '1.5',
    exactUserChargePoints: '1.5',
    maxCreateRequests: 1,
    maxPollRequests: profileOf(prepared).limits.maxPollRequests,
    ...changes,
  } as const
  // The digest is taken after the changes are merged, so a quote with altered terms still matches
  // its own digest. A test that wants a mismatch has to overwrite quoteDigest afterwards.
  const quote = { ...terms, quoteDigest: quoteDigest(requestDigest, terms) }
  return { ok: true, protocol: 'generation-run-v2', clientRunId: body.clientRunId, requestDigest, quote }
}

export const PREPARED = preparedFor(IMAGE_PROFILE)
export const QUOTE = quoteFor(PREPARED)

export const ACK: TaskAcknowledgement = {
  ok: true,
  protocol: 'generation-run-v2',
  taskId: 'task-1',
  clientRunId: 'run-1',
  outputKind: 'image',
  requestDigest: PREPARED.requestDigest,
  state: 'queued',
  createdAt: at(0),
}

/**
 * The handle comes from the same taskHandle that rememberTask uses for onTask, so tests and hooks
 * see one shape.
 */
export const TASK: KnownTask = [PREPARED, QUOTE, taskHandle(ACK)]

/**
 * The url is built from the id argument; an id given through the changes would leave the address
 * on the old one.
 */
export function picture(id: string, changes: Partial<ResultAsset> = {}): ResultAsset {
  const url = `${API_ORIGIN}/runtime/assets/${id}/image.png?token=t`
  return {
    id,
    kind: 'image',
    mimeType: 'image/png',
    sizeBytes: 3,
    sha256: HEX,
    width: 1024,
    height: 1024,
    expiresAt: at(610),
    url,
    ...changes,
  }
}

/**
 * Identity and createdAt come from ACK, and the state is then overridden. The points balance: of
 * 1.5 reserved, 1.5 are held, 0 released and none charged yet, which is null here and not '0'.
 */
export const RUNNING: GenerationRunStatus = {
  ...ACK,
  state: 'running',
  revision: 2,
  observedAt: at(5),
  stopRequested: false,
  completedAt: null,
  requests: { createLimit: 1, createClaims: 1, createResponses: 1, createUncertain: 0, pollLimit: 120, pollClaims: 1 },
  billing: {
    currency: 'points',
    quoteKind: 'exact',
    chargeMode: 'wallet',
    publicChargeLimitPoints: '1.5',
    userChargeLimitPoints: '1.5',
    maxUserChargePoints: '1.5',
    reservedPoints: '1.5',
    chargedPoints: null,
    releasedPoints: '0',
    heldPoints: '1.5',
    state: 'reserved',
  },
  resultReady: false,
  resultDigest: null,
  resultExpiresAt: null,
  statusExpiresAt: at(600),
}

/**
 * Common base of the finished statuses: completed at second 10, observed one second later, with a
 * revision above that of RUNNING. It still carries the running state and the reserved billing, so
 * whoever spreads it must replace both.
 */
const ENDED = {
  ...RUNNING,
  revision: 3,
  observedAt: at(11),
  completedAt: at(10),
  resultExpiresAt: at(610),
  statusExpiresAt: at(610),
}

/**
 * The whole hold goes back: 0 charged, 1.5 released and 0 held account for the 1.5 reserved.
 */
export const FAILED: GenerationRunStatus = {
  ...ENDED,
  state: 'failed',
  billing: { ...RUNNING.billing, chargedPoints: '0', releasedPoints: '1.5', heldPoints: '0', state: 'released' },
}

/**
 * Spreads RUNNING and not ENDED, so completedAt stays null and the 1.5 points stay held. watchTask
 * stops polling at this state.
 */
export const UNDER_REVIEW: GenerationRunStatus = {
  ...RUNNING,
  revision: 3,
  state: 'review_required',
  billing: { ...RUNNING.billing, state: 'review_required' },
}

/** The result with these outputs, and the status that announces it. */
export function success(
  outputs: readonly ResultOutput[],
  { requestDigest }: PreparedRequest = PREPARED,
  outputKind = ACK.outputKind,
) {
  const { ok, protocol, taskId } = ACK
  // Spread into both records, so the status announces exactly the digest that the result carries.
  // The expiry is no part of what is digested.
  const end = { outputKind, state: 'succeeded', resultDigest: resultDigest(taskId, outputKind, outputs) } as const
  const result: GenerationRunV2Result = { ok, protocol, taskId, ...end, outputs, expiresAt: at(610) }
  // The whole hold is charged: 1.5 charged and 0 held, with 0 released kept from RUNNING.
  const billing = { ...RUNNING.billing, chargedPoints: '1.5', heldPoints: '0', state: 'captured' } as const
  // requestDigest follows the prepared argument, so a test can end a different request; task id
  // and client run id remain those of ACK.
  const status: GenerationRunStatus = { ...ENDED, ...end, requestDigest, resultReady: true, billing }
  return { result, status }
}

export const { result: RESULT, status: SUCCEEDED } = success([{ role: 'main', index: 0, asset: picture('a') }])

/**
 * The proof has to agree with the status beside it: the ids and digest come from ACK, while
 * revision 3 and the end at second 10 are those of FAILED. A test that changes one side must
 * change the other to keep the record consistent.
 */
export const FAILURE_OBSERVATION: ExecutionObservation = {
  ok: true,
  protocol: 'generation-overview-v3',
  status: FAILED,
  execution: {
    outcome: 'failed',
    terminalAt: at(10),
    failure: { code: 'CONTENT_POLICY_VIOLATION', stage: 'generation', subject: 'unspecified' },
    proof: {
      protocol: 'generation-execution-proof-v1',
      taskId: ACK.taskId,
      clientRunId: ACK.clientRunId,
      requestDigest: ACK.requestDigest,
      statusRevision: 3,
      outcome: 'failed',
      terminalAt: at(10),
      basis: 'task-terminal',
      reference: HEX,
    },
    canStartNewAttempt: true,
  },
  recovery: { mode: 'none', retryAfterMs: null },
}

/**
 * The order counts: the approval names the digest of the quote recorded just before it.
 */
export const TO_APPROVAL: readonly SubmissionEvent[] = [
  { type: 'quote-claimed', ordinal: 1 },
  { type: 'quoted', quote: QUOTE },
  { type: 'approved', quoteDigest: QUOTE.quote.quoteDigest },
]

/**
 * Continues with the two events that createTask writes on success, the dispatch mark before the
 * request and the acknowledgement after it.
 */
export const TO_TASK: readonly SubmissionEvent[] = [
  ...TO_APPROVAL,
  { type: 'dispatch-requested' },
  { type: 'task-ack', ack: ACK },
]

export function stateAfter(
  events: readonly SubmissionEvent[],
  state = submissionState.initial(PREPARED, HEX),
): SubmissionState {
  // Each event is applied to the state left by the one before, at the fixed time START. Passing a
  // state continues from there and not from a new submission.
  return events.reduce((held, event) => submissionEvents.advance(held, event, { now: START, guard: () => true }), state)
}

/** Keeps the state as text, so that every read is one from storage. */
export function memoryPort(first: SubmissionState, now: () => number = () => START) {
  // Parsing afresh means that a caller who mutates what it read cannot alter the stored state, and
  // that undefined fields disappear as they would in a file.
  let stored = JSON.stringify(first)
  const read = (): SubmissionState => JSON.parse(stored)
  const append: StatePort['append'] = (version, event) => {
    // A writer must name the version it last read. After another write has raised it, the stale
    // append fails before anything is stored.
    if (version !== read().version) fail('MANUAL_JOURNAL_CONFLICT')
    // If advance throws, the assignment never happens and the earlier text stays.
    stored = JSON.stringify(submissionEvents.advance(read(), event, { now: now(), guard: () => true }))
    return read()
  }
  return { read, append }
}

export const TARGET: ManualGenerationTarget = {
  kind: 'project',
  storageIdentity: '1:1',
  workflowId: 'canvas',
  workflowFileName: 'canvas.json',
  workflowScopeKey: 'scope',
  nodeId: 'node',
  nodeType: 'image',
  inputSignature: 'signature',
  generationAttemptId: ACK.clientRunId,
  executionRequestId: 'request',
}

export const PREVIEW = {
  offerId: 'offer',
  actorDigest: HEX,
  maxQuotePoints: '1.5',
  display: { nodeTitle: '图片', modelTitle: '画师' },
}

/**
 * Ids and digests are taken from PREVIEW, PREPARED and QUOTE, so the approval fits the approved
 * event in TO_APPROVAL, which carries the same quote digest.
 */
export const APPROVAL = {
  schema: APPROVAL_SCHEMA,
  source: 'manual-action',
  offerId: PREVIEW.offerId,
  actorDigest: HEX,
  requestDigest: PREPARED.requestDigest,
  quoteId: QUOTE.quote.id,
  quoteDigest: QUOTE.quote.quoteDigest,
  userChargeLimitPoints: '1.5',
  maxCreateRequests: 1,
  sourceFileDigest: HEX,
  at: START,
}
