/*
 * Defines the record of a run and decides whether a value is a consistent one. `clean` clones the
 * value, checks its keys, then runs five checks in a fixed order: form, quote and dispatch, task,
 * stop, delivery. The later checks reach into fields whose shape the first has proven, so the
 * order matters. `initial` builds version 0 and sends it through the same path. States that pass
 * are remembered in a weak set shared by the whole module.
 */
import { clone, exact, fail, id, integer, sha } from '#shared/models/protocols/run-v2/core.ts'
import { cleanCreateRejection, type ErrorReply } from '#shared/models/protocols/run-v2/error-replies.ts'
import type {
  GenerationRunQuote,
  GenerationRunStatus,
  StableResult,
  StopAcknowledgement,
  TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { isOneOf, isRecord } from '#shared/kit/values.ts'
import { type CandidatesOnlyValidation, profileFor } from './candidates-only.ts'
import { assertProfileDeliverable } from './delivery-limits.ts'
import * as observations from './observation.ts'
import { type KeptObservation, PROTOCOL as FIRST_OVERVIEW } from './observation.ts'
import { assertPrepared, cleanAcceptedQuote, cleanAck, cleanStop, type PreparedRequest, taskHandle } from './request.ts'
import { cleanStableResult } from './result.ts'
import { cleanStatus } from './status.ts'

// The one durable record of a paid run. It says how far the run has come, and so what may still be sent.

export const SCHEMA = 'generation-run-v2-submission-state-v1'
/**
 * The wider form allows the successor fields but does not require them, so a record that loses its
 * observation remains valid under it.
 */
export const OBSERVED_SCHEMA = 'generation-run-v2-submission-state-v2'
export const MAX_QUOTE_CLAIMS = 2
/**
 * `ResultUnavailableCode` is drawn from this list, so the type and the run-time check cannot drift
 * apart.
 */
export const RESULT_UNAVAILABLE_CODES = Object.freeze([
  'GENERATION_RESULT_EXPIRED',
  'GENERATION_RUN_EXPIRED',
  'GENERATION_RUN_NOT_FOUND',
] as const)

const MAX_DOWNLOAD_CLAIMS = 2
/**
 * Each of these keys must be present, holding null or a record.
 */
const RECORD_KEYS = ['quote', 'createRejection', 'ack', 'status', 'result', 'stop', 'recovery'] as const
/**
 * When unused these are absent, not null, since `checkForm` looks for the key itself.
 */
const SUCCESSOR_KEYS = ['observation', 'resultReadFailure', 'taskLost'] as const
const STATE_KEYS = [
  ...RECORD_KEYS,
  'schema',
  'version',
  'accountDigest',
  'prepared',
  'quoteClaims',
  'approvedQuoteDigest',
  'dispatched',
  'downloadClaims',
  'savedOutcomeDigest',
] as const

export type ResultUnavailableCode = (typeof RESULT_UNAVAILABLE_CODES)[number]

export interface SubmissionState {
  readonly schema: typeof SCHEMA | typeof OBSERVED_SCHEMA
  /** The compare-and-set counter. */
  readonly version: number
  readonly accountDigest: string
  readonly prepared: PreparedRequest
  /**
   * Counts claims to ask for a quote, so it can be above 0 while `quote` is still null.
   */
  readonly quoteClaims: number
  readonly quote: GenerationRunQuote | null
  /**
   * Once set, it must equal the held quote's own digest, so that quote cannot be exchanged for
   * another.
   */
  readonly approvedQuoteDigest: string | null
  /** The create may have been sent: from here on the run is only ever looked up. */
  readonly dispatched: boolean
  readonly createRejection: ErrorReply | null
  readonly ack: TaskAcknowledgement | null
  readonly status: GenerationRunStatus | null
  readonly result: StableResult | null
  readonly stop: { readonly clientCancelId: string; readonly ack: StopAcknowledgement | null } | null
  /**
   * Counts claims, not finished downloads.
   */
  readonly downloadClaims: number
  readonly recovery: { readonly id: string; readonly active: boolean; readonly source: 'user' } | null
  readonly savedOutcomeDigest: string | null
  readonly resultValidation?: CandidatesOnlyValidation
  /** These three only under `OBSERVED_SCHEMA`. */
  readonly observation?: KeptObservation
  readonly resultReadFailure?: ResultUnavailableCode
  /** The service will never report this run's task again. It says nothing about the charge. */
  readonly taskLost?: true
}

/** Frozen records that have passed, so that handing one on costs no second check. */
const checkedStates = new WeakSet<object>()

/**
 * Depends on the request digest alone, so `checkStop` can derive it anew and compare it with the
 * stored one.
 */
export const cancelId = ({ requestDigest }: PreparedRequest): string => `generation-stop-${requestDigest.slice(0, 48)}`

/**
 * The limit is 2 while there is no observation or it uses the first protocol; otherwise it is
 * practically lifted. `clean` holds the count to this limit, so a record with 3 claims would
 * become invalid if it lost such an observation.
 */
export function maxDownloadClaims({ observation }: SubmissionState): number {
  return observation && observation.protocol !== FIRST_OVERVIEW ? Number.MAX_SAFE_INTEGER : MAX_DOWNLOAD_CLAIMS
}

function demand(holds: unknown, reason = 'SUBMISSION_STATE'): asserts holds {
  if (!holds) fail(reason)
}

function checkForm(state: SubmissionState): void {
  // `in` also finds a key whose value is undefined, so such a key must be dropped, not blanked,
  // under the first schema.
  const hasSuccessorFields = SUCCESSOR_KEYS.some((key) => key in state)
  demand(state.schema === OBSERVED_SCHEMA || (state.schema === SCHEMA && !hasSuccessorFields))
  demand(
    typeof state.dispatched === 'boolean' && RECORD_KEYS.every((key) => state[key] === null || isRecord(state[key])),
  )
  integer(state.version)
  sha(state.accountDigest)
  assertPrepared(state.prepared)
  integer(state.quoteClaims, 0, MAX_QUOTE_CLAIMS)
}

function checkSubmission(state: SubmissionState): void {
  const { prepared, quote, approvedQuoteDigest, dispatched, createRejection, ack } = state
  // A quote can only follow a claim.
  if (quote) demand(cleanAcceptedQuote(quote, prepared) && state.quoteClaims > 0)
  // Without an approval the run cannot be dispatched. With one, the digest must match the held
  // quote, which also proves that there is a quote, since a missing one gives undefined.
  demand(approvedQuoteDigest === null ? !dispatched : approvedQuoteDigest === quote?.quote.quoteDigest)
  // A rejection and an acknowledgement exclude each other, and each needs a dispatch.
  if (createRejection) demand(cleanCreateRejection(createRejection, prepared) && dispatched && !ack)
  if (ack) demand(cleanAck(ack, prepared) && dispatched)
}

function checkTask(state: SubmissionState): void {
  const { prepared, quote, ack, status, result, resultValidation, resultReadFailure } = state
  const observation = observations.fromState(state)
  // Tests the key's presence, so an explicit false is refused; a task that is not lost has no such
  // key.
  if ('taskLost' in state) demand(state.taskLost === true && state.dispatched)
  if (resultReadFailure !== undefined) {
    demand(
      isOneOf(resultReadFailure, RESULT_UNAVAILABLE_CODES) && status?.state === 'succeeded',
      'RESULT_UNAVAILABLE_OWNER',
    )
  }
  // Without a status neither a result nor its validation may be held, and the remaining checks
  // have nothing to compare.
  if (!status) return demand(!result && resultValidation === undefined)
  demand(quote && ack)
  // Only a bare status is cleaned here; a state with an observation has gone through
  // `observations.fromState` above.
  if (!observation) cleanStatus(status, prepared, quote, taskHandle(ack))
  // Equal creation times tie the status to the acknowledged task.
  demand(status.createdAt === ack.createdAt, 'IDENTITY')
  profileFor(prepared, resultValidation, status)
  if (result) cleanStableResult(result, status, prepared, resultValidation)
}

function checkStop({ stop, prepared, ack }: SubmissionState): void {
  if (!stop) return
  const clientCancelId = cancelId(prepared)
  // The id must be the derived one, so a stop copied from another request fails.
  demand(exact(stop, ['clientCancelId', 'ack']).clientCancelId === clientCancelId, 'STOP')
  // Before a task is known, `taskId` is passed as undefined. Once it is known it takes part in the
  // check, which is why `acknowledged` in submission-events.ts reopens a stop whose answer named
  // no task.
  if (stop.ack !== null)
    cleanStop(stop.ack, { clientRunId: prepared.body.clientRunId, clientCancelId, taskId: ack?.taskId })
}

function checkDelivery(state: SubmissionState): void {
  const { recovery, result, downloadClaims, savedOutcomeDigest } = state
  if (recovery) {
    id(exact(recovery, ['id', 'active', 'source']).id)
    demand(typeof recovery.active === 'boolean' && recovery.source === 'user', 'RECOVERY_OWNER')
  }
  // The bound depends on the observation, and a count above 0 demands a succeeded result.
  if (integer(downloadClaims, 0, maxDownloadClaims(state)) > 0) demand(result?.state === 'succeeded')
  // A saved outcome needs at least one claim, and through the line above a succeeded result too.
  if (savedOutcomeDigest !== null) demand(sha(savedOutcomeDigest) && downloadClaims > 0)
}

export function clean(value: unknown): SubmissionState {
  const state = exact(clone(value), STATE_KEYS, ['resultValidation', ...SUCCESSOR_KEYS]) as SubmissionState
  // The lookup is by identity: it hits only when `clone` and `exact` hand back the very object
  // that passed before. An equal copy is checked in full.
  if (checkedStates.has(state)) return state
  for (const check of [checkForm, checkSubmission, checkTask, checkStop, checkDelivery]) check(state)
  // Added after the last check, so a state that throws is not remembered.
  checkedStates.add(state)
  return state
}

/**
 * The profile is tested before a record exists, so a request whose result could not be delivered
 * fails ahead of the first quote claim.
 */
export function initial(prepared: unknown, accountDigest: string): SubmissionState {
  return clean({
    schema: SCHEMA,
    version: 0,
    accountDigest,
    prepared: assertProfileDeliverable(prepared),
    quoteClaims: 0,
    quote: null,
    approvedQuoteDigest: null,
    dispatched: false,
    createRejection: null,
    ack: null,
    status: null,
    result: null,
    stop: null,
    downloadClaims: 0,
    recovery: null,
    savedOutcomeDigest: null,
  })
}
