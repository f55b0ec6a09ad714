import { cleanDiagnostic } from '#shared/models/execution-diagnostic.ts'
import { clone, exact, fail, terminal, utc } from '#shared/models/protocols/run-v2/core.ts'
import { RETRY_DELAYS } from '#shared/models/protocols/run-errors.ts'
import { HTTP, READ_REFUSALS } from '#shared/models/protocols/run-v2/error-replies.ts'
import {
  allowsNewAttempt,
  type Execution,
  type ExecutionFailure,
  type ExecutionObservation,
  type ExecutionOutcome,
  type ExecutionProof,
  type GenerationRunQuote,
  type GenerationRunStatus,
  type OverviewProtocol,
  recoveryAdvice,
  type TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { HEX64_PATTERN, list, matches, oneOf } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { type PreparedRequest, sameJson, taskHandle } from './request.ts'
import { cleanObservationStatus, type KnownTask } from './status.ts'

// What became of a run's execution. It informs the user; it never changes billing and never allows a second create.

export const PROTOCOL = 'generation-overview-v2'
export const RETENTION_PROTOCOL = 'generation-overview-v3'
export const CURRENT_PROTOCOL = 'generation-overview-v4'
export const CAPABILITY_PROTOCOL = 'generation-observation-capability-v1'
export const RETENTION_CAPABILITY_PROTOCOL = 'generation-observation-capability-v2'
export const CURRENT_CAPABILITY_PROTOCOL = 'generation-observation-capability-v3'

/** Both in the order of preference. */
export const PROTOCOLS = Object.freeze([CURRENT_PROTOCOL, RETENTION_PROTOCOL, PROTOCOL] as const)
export const CAPABILITY_PROTOCOLS = Object.freeze([
  CURRENT_CAPABILITY_PROTOCOL,
  RETENTION_CAPABILITY_PROTOCOL,
  CAPABILITY_PROTOCOL,
] as const)

/**
 * A capability reply may list v1, but PROTOCOLS does not hold it, so a reply that lists v1 alone
 * passes cleanCapability and then fails in preferredProtocol.
 */
const FIRST_OVERVIEWS = ['generation-overview-v1', PROTOCOL]
const OVERVIEWS_OF_CAPABILITY = {
  [CAPABILITY_PROTOCOL]: FIRST_OVERVIEWS,
  [RETENTION_CAPABILITY_PROTOCOL]: [...FIRST_OVERVIEWS, RETENTION_PROTOCOL],
  [CURRENT_CAPABILITY_PROTOCOL]: [...FIRST_OVERVIEWS, RETENTION_PROTOCOL, CURRENT_PROTOCOL],
}

const EXECUTION_KEYS = ['outcome', 'terminalAt', 'failure', 'proof', 'canStartNewAttempt']
const OUTCOMES = ['pending', 'succeeded', 'failed', 'canceled', 'unknown'] as const
/**
 * The status states that may accompany a pending outcome; checkExecution refuses the others.
 */
const PENDING_STATES = ['queued', 'dispatching', 'running', 'delivering']

/**
 * The failure is later compared as a whole, so a policy violation with a null subject is refused,
 * as is another code with a subject.
 */
const failure = (code: ExecutionFailure['code'], stage: ExecutionFailure['stage']): ExecutionFailure => ({
  code,
  stage,
  subject: code === 'CONTENT_POLICY_VIOLATION' ? 'unspecified' : null,
})

/**
 * Replaces the list of the outcome when the proof is a reviewed one. NO_OUTPUT is therefore
 * accepted only with such a proof, and such a proof accepts nothing else.
 */
const REVIEWED_FAILURES = [failure('NO_OUTPUT', 'generation')]
/**
 * A null entry means that the outcome must carry no failure; outcomes without one must name a
 * listed failure.
 */
const FAILURES_OF_OUTCOME: Readonly<Record<ExecutionOutcome, readonly (ExecutionFailure | null)[]>> = {
  pending: [null],
  succeeded: [null],
  unknown: [failure('GENERATION_OUTCOME_UNKNOWN', 'unknown')],
  canceled: [failure('GENERATION_CANCELED', 'unknown')],
  failed: [
    failure('CONTENT_POLICY_VIOLATION', 'generation'),
    failure('INVALID_GENERATION_INPUT', 'generation'),
    failure('GENERATION_SERVICE_UNAVAILABLE', 'generation'),
    failure('FAILURE_REASON_UNAVAILABLE', 'unknown'),
  ],
}

export interface ObservationCapability {
  readonly ok: true
  readonly protocol: (typeof CAPABILITY_PROTOCOLS)[number]
  readonly overviewProtocols: readonly string[]
}

export interface ObservationRefusal {
  readonly ok: false
  readonly protocol: string
  readonly code: (typeof READ_REFUSALS)[number]
  readonly retryable: boolean
  readonly retryAfterMs: number | null
}

/** As a submission state keeps it: its status is the state's own. */
export type KeptObservation = Pick<ExecutionObservation, 'protocol' | 'execution' | 'recovery'>

export interface ObservedState {
  readonly prepared: PreparedRequest
  readonly quote: GenerationRunQuote | null
  readonly ack: TaskAcknowledgement | null
  readonly status: GenerationRunStatus | null
  readonly observation?: KeptObservation
}

export function cleanCapability(value: unknown, httpStatus: number): ObservationCapability {
  const unusable = () => fail('OBSERVATION_CAPABILITY')
  const reply = exact(clone(value), ['ok', 'protocol', 'overviewProtocols'])
  if (httpStatus !== 200 || reply.ok !== true) unusable()
  // The capability version limits which overviews may be announced: a v1 capability that lists
  // overview v3 is refused.
  const allowed = OVERVIEWS_OF_CAPABILITY[oneOf(reply.protocol, CAPABILITY_PROTOCOLS, unusable)]
  // Called for its checks alone; the reply itself is returned, with its list in the order
  // received.
  list(reply.overviewProtocols, { distinct: true }, (protocol) => oneOf(protocol, allowed, unusable), unusable)
  return reply as ObservationCapability
}

/**
 * The order of PROTOCOLS decides, not that of the reply: a list of v2 followed by v4 gives v4.
 */
export const preferredProtocol = ({ overviewProtocols }: ObservationCapability): OverviewProtocol =>
  PROTOCOLS.find((protocol) => overviewProtocols.includes(protocol)) ?? fail('OBSERVATION_CAPABILITY')

export function cleanError(value: unknown, httpStatus: number, protocol: string = PROTOCOL): ObservationRefusal {
  const reply = exact(clone(value), ['ok', 'protocol', 'code'])
  const { code } = reply
  // The code is checked against the known refusals before it is used to look up its HTTP status. A
  // known code that arrives with another status is refused.
  if (reply.ok !== false || reply.protocol !== protocol || !isOneOf(code, READ_REFUSALS) || HTTP[code] !== httpStatus) {
    return fail('OBSERVATION_ERROR')
  }
  // Retry advice comes from the local delay table, since the reply may hold only its three keys. A
  // code without a delay is not retryable and gets null.
  return Object.freeze({
    ok: false,
    protocol,
    code,
    retryable: code in RETRY_DELAYS,
    retryAfterMs: RETRY_DELAYS[code] ?? null,
  })
}

/**
 * A task-terminal proof needs the status to have ended in the same state at the same time. A
 * reviewed one covers only a failure whose status still says review_required.
 */
function basisHolds(
  { basis }: ExecutionProof,
  { outcome, terminalAt }: Execution,
  status: GenerationRunStatus,
): boolean {
  if (basis === 'task-terminal') return status.state === outcome && status.completedAt === terminalAt
  return basis === 'reviewed-execution' && outcome === 'failed' && status.state === 'review_required'
}

function checkProof(execution: Execution, status: GenerationRunStatus): void {
  const { outcome, terminalAt, proof } = execution
  // An outcome that is not terminal must have neither an end time nor a proof.
  if (!terminal(outcome)) return terminalAt === null && proof === null ? undefined : fail('EXECUTION_OBSERVATION')
  const end = utc(terminalAt)
  // Both ends are allowed: a run may end at the instant it was created or observed, but not a
  // millisecond outside that span.
  if (end < utc(status.createdAt) || end > utc(status.observedAt)) fail('EXECUTION_OBSERVATION')
  if (!proof) return fail('EXECUTION_PROOF')
  const { taskId, clientRunId, requestDigest, revision: statusRevision } = status
  const { basis, reference } = proof
  const protocol = 'generation-execution-proof-v1'
  // Everything but basis and reference comes from the status, the execution or a constant. Those
  // two are copied from the proof and would always compare equal, so they get their own checks
  // below.
  const expected = {
    protocol,
    taskId,
    clientRunId,
    requestDigest,
    statusRevision,
    outcome,
    terminalAt,
    basis,
    reference,
  }
  exact(proof, Object.keys(expected))
  const holds = sameJson(proof, expected) && matches(reference, HEX64_PATTERN) && basisHolds(proof, execution, status)
  if (!holds) fail('EXECUTION_PROOF')
}

function checkExecution(protocol: OverviewProtocol, execution: Execution, status: GenerationRunStatus): void {
  const broken = () => fail('EXECUTION_OBSERVATION')
  exact(execution, protocol === CURRENT_PROTOCOL ? [...EXECUTION_KEYS, 'diagnostic'] : EXECUTION_KEYS)
  const outcome = oneOf(execution.outcome, OUTCOMES, broken)
  // The flag is recomputed from the outcome and the result's readiness, so the service cannot
  // grant a new attempt by setting it alone.
  if (execution.canStartNewAttempt !== allowsNewAttempt(protocol, outcome, status.resultReady)) broken()
  // The proof must be checked before its basis is used to choose the list of allowed failures.
  checkProof(execution, status)
  const failures = execution.proof?.basis === 'reviewed-execution' ? REVIEWED_FAILURES : FAILURES_OF_OUTCOME[outcome]
  if (!failures.some((allowed) => sameJson(allowed, execution.failure))) fail('EXECUTION_FAILURE')
  if (outcome === 'pending' && !PENDING_STATES.includes(status.state)) broken()
  if (outcome === 'unknown' && status.state !== 'review_required') broken()
}

export function clean(value: unknown, ...task: KnownTask): ExecutionObservation {
  const reply = exact(clone(value), ['ok', 'protocol', 'status', 'execution', 'recovery']) as ExecutionObservation
  const { ok, protocol, execution, recovery } = reply
  if (ok !== true || !isOneOf(protocol, PROTOCOLS)) fail('EXECUTION_OBSERVATION')
  // The protocol is passed on because newer overviews allow status times that older ones do not.
  // The execution is checked afterwards, as its proof is compared with this status.
  const status = cleanObservationStatus(reply.status, ...task, protocol)
  checkExecution(protocol, execution, status)
  exact(recovery, ['mode', 'retryAfterMs'])
  // Recovery advice must equal what is derived locally from the outcome and the result's
  // readiness; other advice is refused even if well formed.
  if (!sameJson(recovery, recoveryAdvice(execution.outcome, status.resultReady))) fail('EXECUTION_RECOVERY')
  if (protocol !== CURRENT_PROTOCOL) return reply
  // Only the current protocol has a diagnostic, which is replaced by its cleaned form.
  return clone({ ...reply, execution: { ...execution, diagnostic: cleanDiagnostic(execution.diagnostic) } })
}

export function fromState({ prepared, quote, ack, status, observation }: ObservedState): ExecutionObservation | null {
  if (observation === undefined) return null
  // The kept part may not carry a status, so the state's own is the only one that reaches the full
  // check below.
  exact(observation, ['protocol', 'execution', 'recovery'])
  if (!quote || !ack || !status) return fail('EXECUTION_OBSERVATION_OWNER')
  return clean({ ok: true, ...observation, status }, prepared, quote, taskHandle(ack))
}

export function assertAdvance(previous: ExecutionObservation | null, next: ExecutionObservation): void {
  if (!previous) return
  const { proof } = previous.execution
  // A next observation without proof has an undefined outcome here and also conflicts, so a proven
  // outcome cannot be withdrawn. This comes before the revision check, and a higher revision does
  // not excuse it.
  if (proof && next.execution.proof?.outcome !== proof.outcome) fail('EXECUTION_OBSERVATION_CONFLICT')
  if (next.status.revision < previous.status.revision) fail('EXECUTION_OBSERVATION_STALE')
}
