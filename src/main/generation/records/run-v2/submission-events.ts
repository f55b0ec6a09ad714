/*
 * Turns a held submission state and one event into the next state, or throws. `advance` is the way
 * in: it cleans the held state, finds the event's step in a table, checks the event's exact
 * fields, asks the caller's guard, tests whether the step applies, then merges the step's changes
 * and cleans the whole again. Rules that span several fields are left to that last cleaning, so a
 * step's own test is often looser than what really passes. Nothing is stored here; the caller
 * keeps the returned record.
 */
import { clone, exact, fail, integer } from '#shared/models/protocols/run-v2/core.ts'
import type { ErrorReply } from '#shared/models/protocols/run-v2/error-replies.ts'
import type {
  ExecutionObservation,
  GenerationRunQuote,
  GenerationRunStatus,
  StableResult,
  StopAcknowledgement,
  TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import type { CandidatesOnlyValidation } from './candidates-only.ts'
import * as observation from './observation.ts'
import { assertAdvance } from './observation.ts'
import { cleanAck, cleanQuote, sameJson, taskHandle } from './request.ts'
import { assertStatusAdvance, type KnownTask } from './status.ts'
import * as submissionState from './submission-state.ts'
import {
  cancelId,
  MAX_QUOTE_CLAIMS,
  maxDownloadClaims,
  OBSERVED_SCHEMA,
  type ResultUnavailableCode,
  type SubmissionState,
} from './submission-state.ts'

// The only way in which a submission state changes. Each step says when it applies; `clean` holds the rest.

export type SubmissionEvent =
  | { readonly type: 'quote-claimed'; readonly ordinal: number }
  | { readonly type: 'quoted'; readonly quote: GenerationRunQuote }
  | { readonly type: 'approved'; readonly quoteDigest: string }
  | { readonly type: 'dispatch-requested' }
  | { readonly type: 'create-rejected'; readonly rejection: ErrorReply }
  | { readonly type: 'task-ack'; readonly ack: TaskAcknowledgement }
  | { readonly type: 'status'; readonly status: GenerationRunStatus }
  | { readonly type: 'execution-observed'; readonly observation: ExecutionObservation }
  | { readonly type: 'result'; readonly result: StableResult; readonly resultValidation?: CandidatesOnlyValidation }
  | { readonly type: 'result-unavailable'; readonly code: ResultUnavailableCode }
  | { readonly type: 'task-lost' }
  | { readonly type: 'delivery-claimed'; readonly recoveryId?: string }
  | { readonly type: 'stop-requested' }
  | { readonly type: 'stop-ack'; readonly ack: StopAcknowledgement }
  | { readonly type: 'recovery-authorized'; readonly recoveryId: string }
  | { readonly type: 'recovery-ended'; readonly recoveryId: string }
  | { readonly type: 'saved'; readonly outcomeDigest: string }

/**
 * Several event types share a kind, so a guard that must tell `quote-claimed` from `quoted` has to
 * look at the event it is also given.
 */
export type GuardKind = 'prepare' | 'approve' | 'dispatch' | 'observe' | 'stop' | 'recover' | 'deliver' | 'saved'

export interface AdvanceContext {
  readonly now: number
  /** Refuses by throwing or by answering false; it must answer at once. */
  readonly guard: (kind: GuardKind, state: SubmissionState, event: SubmissionEvent) => unknown
}

/**
 * `applies` is judged by truthiness and may answer a string or an object. It runs before
 * `changes`, which relies on it: `dispatch-requested` needs no test for a quote because a cleaned
 * state with an approved digest has one.
 */
interface Step<Event> {
  readonly kind: GuardKind
  readonly fields: readonly string[]
  readonly optionalFields?: readonly string[]
  readonly applies: (state: SubmissionState, event: Event) => unknown
  /**
   * A key given as undefined still overrides the held value in the merge, which is how `status`
   * clears `observation`.
   */
  readonly changes: (state: SubmissionState, event: Event, now: number) => Partial<SubmissionState>
}

/**
 * Fails until both a quote and an acknowledgement are held, so a `status` event cannot land ahead
 * of `task-ack` although its own `applies` does not ask for one.
 */
export function knownTask({ prepared, quote, ack }: SubmissionState): KnownTask {
  return quote && ack ? [prepared, quote, taskHandle(ack)] : fail('SUBMISSION_STATE')
}

/** After a stop, only a recovery that the user started may still fetch the result. */
export function mayDeliver(state: SubmissionState, recoveryId?: string): boolean {
  const { stop, recovery, savedOutcomeDigest, downloadClaims } = state
  // Without an id, a stop bars delivery whether or not it was answered. With an id the stop is
  // ignored, but the held recovery must be active and carry that very id.
  const isPermitted = recoveryId === undefined ? !stop : recovery?.active === true && recovery.id === recoveryId
  // The limit is tested before the count rises: with a limit of 2, counts 0 and 1 pass and 2 does
  // not.
  return isPermitted && savedOutcomeDigest === null && downloadClaims < maxDownloadClaims(state)
}

/**
 * The first acknowledgement is recorded; a later one with the same `taskId` and `createdAt`
 * changes nothing but the version, and a different one fails, so a run cannot move to a second
 * task.
 */
function acknowledged({ prepared, ack: held, stop }: SubmissionState, given: TaskAcknowledgement) {
  const ack = cleanAck(given, prepared)
  if (held) return held.taskId === ack.taskId && held.createdAt === ack.createdAt ? {} : fail('IDENTITY')
  // A stop that the service could tie to no task must not bar the task's record; it is open again.
  const isUntied = stop?.ack?.stopState === 'unknown' && stop.ack.taskId === null
  // Spreading false adds no key, so an ordinary stop stays as it is. A reopened stop keeps its
  // `clientCancelId` and gets a null `ack`, which lets a later `stop-ack` apply.
  return { ack, ...(isUntied && { stop: { ...stop, ack: null } }) }
}

/**
 * The new observation must fit the task and must also advance on what is held, first as a whole
 * and then by its status.
 */
function observed(state: SubmissionState, given: ExecutionObservation): Partial<SubmissionState> {
  const task = knownTask(state)
  const next = observation.clean(given, ...task)
  const { protocol, status, execution, recovery } = next
  assertAdvance(observation.fromState(state), next)
  assertStatusAdvance(state.status, status, ...task, { previous: state.observation?.protocol, next: protocol })
  // The status goes to its own field and the rest into `observation`. The schema has to rise in
  // the same step, since the first one forbids that key.
  return { schema: OBSERVED_SCHEMA, status, observation: { protocol, execution, recovery } }
}

const STEPS: { readonly [Event in SubmissionEvent as Event['type']]: Step<Event> } = {
  'quote-claimed': {
    kind: 'prepare',
    fields: ['ordinal'],
    // Ordinals climb by one from the held count: at 0 only 1 passes, then only 2, and 3 exceeds
    // the maximum. A repeated claim is refused, not counted twice.
    applies: ({ quote, stop, quoteClaims }, { ordinal }) =>
      !quote && !stop && ordinal === quoteClaims + 1 && ordinal <= MAX_QUOTE_CLAIMS,
    changes: (_state, { ordinal }) => ({ quoteClaims: ordinal }),
  },
  quoted: {
    kind: 'prepare',
    fields: ['quote'],
    // A stop does not block this, unlike the claim: a quote already asked for may still be
    // recorded. `clean` refuses it while `quoteClaims` is 0.
    applies: ({ quote }) => !quote,
    changes: ({ prepared }, { quote }, now) => ({ quote: cleanQuote(quote, prepared, now) }),
  },
  approved: {
    kind: 'approve',
    fields: ['quoteDigest'],
    applies: ({ quote, stop, dispatched }, { quoteDigest }) =>
      !stop && !dispatched && quote?.quote.quoteDigest === quoteDigest,
    // The held quote goes through `cleanQuote` again with the present time, as it does at
    // dispatch. `clean` gives `cleanAcceptedQuote` no time, so reading an old record does not hang
    // on the clock.
    changes: ({ quote, prepared }, _event, now) => ({
      approvedQuoteDigest: cleanQuote(quote, prepared, now).quote.quoteDigest,
    }),
  },
  'dispatch-requested': {
    kind: 'dispatch',
    fields: [],
    // No step sets `dispatched` back to false, so this passes once in a run.
    applies: ({ approvedQuoteDigest, dispatched, stop }) => approvedQuoteDigest && !dispatched && !stop,
    changes: ({ quote, prepared }, _event, now) => ({ quote: cleanQuote(quote, prepared, now), dispatched: true }),
  },
  'create-rejected': {
    kind: 'observe',
    fields: ['rejection'],
    // `clean` adds that the run was dispatched and has no `ack`, so of a rejection and an
    // acknowledgement only the first to arrive is accepted.
    applies: ({ createRejection }, { rejection }) => !createRejection && rejection,
    changes: (_state, { rejection }) => ({ createRejection: rejection }),
  },
  'task-ack': {
    kind: 'observe',
    fields: ['ack'],
    applies: ({ dispatched }) => dispatched,
    changes: (state, { ack }) => acknowledged(state, ack),
  },
  status: {
    kind: 'observe',
    fields: ['status'],
    // An observation belongs to its status: a bare status may replace the pair only while nothing was proven.
    applies: ({ observation }) => !observation?.execution.proof,
    // The schema is not lowered when the observation goes, so a record once observed stays under
    // `OBSERVED_SCHEMA`.
    changes: (state, { status }) => ({
      status: assertStatusAdvance(state.status, status, ...knownTask(state), { previous: state.observation?.protocol }),
      observation: undefined,
    }),
  },
  'execution-observed': {
    kind: 'observe',
    fields: ['observation'],
    applies: ({ ack }) => ack,
    changes: (state, { observation }) => observed(state, observation),
  },
  result: {
    kind: 'observe',
    fields: ['result'],
    optionalFields: ['resultValidation'],
    // The same result may come again; a different one is refused.
    applies: ({ result: held }, { result }) => result && (!held || sameJson(held, result)),
    // A validation already held wins, so a repeat cannot swap it but may supply a missing one.
    changes: (state, { result, resultValidation }) => ({
      result,
      resultValidation: state.resultValidation ?? resultValidation,
    }),
  },
  'result-unavailable': {
    kind: 'observe',
    fields: ['code'],
    // `clean` further demands a 'succeeded' status beside the code.
    applies: ({ ack }) => ack,
    changes: (_state, { code }) => ({ schema: OBSERVED_SCHEMA, resultReadFailure: code }),
  },
  'task-lost': {
    kind: 'observe',
    fields: [],
    applies: ({ dispatched }) => dispatched,
    changes: () => ({ schema: OBSERVED_SCHEMA, taskLost: true }),
  },
  'delivery-claimed': {
    kind: 'deliver',
    fields: [],
    optionalFields: ['recoveryId'],
    applies: (state, { recoveryId }) => mayDeliver(state, recoveryId),
    // The claim itself is counted, not its success, so a failed download has still used one.
    changes: ({ downloadClaims }) => ({ downloadClaims: downloadClaims + 1 }),
  },
  'stop-requested': {
    kind: 'stop',
    fields: [],
    // A stop needs no dispatch. Held early, it shuts quote claims, approval and dispatch.
    applies: ({ stop }) => !stop,
    changes: ({ prepared }) => ({ stop: { clientCancelId: cancelId(prepared), ack: null } }),
  },
  'stop-ack': {
    kind: 'observe',
    fields: ['ack'],
    // Without a stop the chain gives undefined, not null, so this refuses both a missing stop and
    // an answered one.
    applies: ({ stop }, { ack }) => stop?.ack === null && ack,
    changes: ({ prepared }, { ack }) => ({ stop: { clientCancelId: cancelId(prepared), ack } }),
  },
  'recovery-authorized': {
    kind: 'recover',
    fields: ['recoveryId'],
    // A new authorization replaces the held recovery, active or not, so only the latest id can
    // deliver or be ended.
    applies: ({ dispatched }) => dispatched,
    changes: (_state, { recoveryId }) => ({ recovery: { id: recoveryId, active: true, source: 'user' } }),
  },
  'recovery-ended': {
    kind: 'observe',
    fields: ['recoveryId'],
    applies: ({ recovery }, { recoveryId }) => recovery?.id === recoveryId,
    changes: (_state, { recoveryId }) => ({ recovery: { id: recoveryId, active: false, source: 'user' } }),
  },
  saved: {
    kind: 'saved',
    fields: ['outcomeDigest'],
    // With nothing saved the digest is compared with itself and passes; afterwards only the same
    // digest does.
    applies: ({ savedOutcomeDigest }, { outcomeDigest }) =>
      outcomeDigest && (savedOutcomeDigest ?? outcomeDigest) === outcomeDigest,
    changes: (_state, { outcomeDigest }) => ({ savedOutcomeDigest: outcomeDigest }),
  },
}

/**
 * The guard is asked before `applies`, so a refused caller gets `SUBMISSION_OWNER` even for an
 * event that would not fit.
 */
export function advance(held: unknown, given: unknown, { now, guard }: AdvanceContext): SubmissionState {
  const state = submissionState.clean(held)
  const type = asText(asRecord(given).type)
  // An own-property test, so a type such as 'toString' does not reach an inherited member of the
  // table.
  if (!Object.hasOwn(STEPS, type)) fail('SUBMISSION_EVENT')
  const step = STEPS[type as SubmissionEvent['type']] as Step<SubmissionEvent>
  const event = exact(clone(given), ['type', ...step.fields], step.optionalFields) as SubmissionEvent
  // A guard that is not a function counts as false and refuses.
  const answer = typeof guard === 'function' && guard(step.kind, state, event)
  if (answer === false || isPending(answer)) fail('SUBMISSION_OWNER')
  if (!step.applies(state, event)) fail('SUBMISSION_EVENT')
  // Later spreads win: the step's changes override held fields, and the raised version overrides
  // both.
  return submissionState.clean(
    withoutAbsent({ ...state, ...step.changes(state, event, integer(now)), version: state.version + 1 }),
  )
}
