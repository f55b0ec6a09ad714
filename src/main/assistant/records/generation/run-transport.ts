/*
 * Advances the record of one run by one event at a time. The event's type picks a step from a
 * table, the step checks the event against what is held, and the fields it returns are merged into
 * a copy of the transport. A sent create ends in an acknowledgement, a rejection or a block, and
 * these exclude one another. A status needs an acknowledgement, a result needs a status, and a
 * download claim needs a result. What differs between protocols is supplied through the rules.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { ExpectedStop } from '#shared/models/protocols/run-checks.ts'
import { validRecoveryId } from '../presentation/recovered-focus.ts'
import type { GenerationEvent, GenerationOperation, GenerationReduction } from './types.ts'

// How far the run of one call has come with the service, in the protocols before the second: what was sent, and what
// was heard of it.

/** What one protocol answers. */
export interface RunReplies {
  readonly refusal: {
    readonly ok: false
    readonly protocol: string
    readonly clientRunId: string | null
    readonly requestState: string
  }
  readonly ack: { readonly taskId: string }
  readonly status: object
  readonly result: unknown
  readonly stop: { readonly stopState: string; readonly taskId: string | null }
}

/**
 * No step sets dispatched back to false, not even when the dispatch proves blocked, so a run can
 * be claimed for sending once at most.
 */
export interface RunTransport<Replies extends RunReplies = RunReplies> {
  /** The create may have been sent. */
  readonly dispatched: boolean
  /** Proven: the create was never sent. */
  readonly dispatchBlocked: boolean
  readonly createRejection: Replies['refusal'] | null
  readonly ack: Replies['ack'] | null
  readonly status: Replies['status'] | null
  readonly result: Replies['result'] | null
  /**
   * Null means no stop was requested; a stop whose ack is null was requested and still awaits its
   * answer.
   */
  readonly stop: { readonly clientCancelId: string; readonly ack: Replies['stop'] | null } | null
  readonly recovery: { readonly id: string; readonly active: boolean } | null
  /** Only of clips. */
  readonly downloadClaims?: number
}

export type RunEvent<Replies extends RunReplies = RunReplies> =
  | { readonly type: 'dispatch-requested' | 'dispatch-blocked' | 'download-claimed' }
  | { readonly type: 'create-rejected'; readonly rejection: Replies['refusal'] }
  | { readonly type: 'task-ack'; readonly ack: Replies['ack'] }
  | { readonly type: 'status'; readonly status: Replies['status'] }
  | { readonly type: 'result'; readonly result: Replies['result'] }
  | { readonly type: 'stop-requested'; readonly clientCancelId: string }
  | { readonly type: 'stop-ack'; readonly ack: Replies['stop'] }
  | { readonly type: 'recovery-authorized'; readonly recoveryId: string; readonly source: 'user' }
  | { readonly type: 'recovery-ended'; readonly recoveryId: string }

/** How one protocol checks what it hears of one plan. */
export interface TransportRules<Replies extends RunReplies = RunReplies> {
  readonly protocol: string
  readonly clientRunId: string
  readonly clientCancelId: string
  /**
   * Returning never lets an expression such as held.ack ?? rules.fail('TRANSPORT') have a non-null
   * type. An implementation must throw, because the steps rely on not continuing.
   */
  readonly fail: (reason: string) => never
  readonly exact: (value: unknown, keys: readonly string[]) => UnknownRecord
  /** Throws unless the price holds now and its payer may be charged. */
  readonly assertPayable: () => void
  /**
   * The steps store what these four functions return, not the raw reply, so they decide what
   * enters the record.
   */
  readonly cleanAck: (ack: unknown) => Replies['ack']
  readonly cleanStatus: (status: unknown, ack: Replies['ack'], previous: Replies['status'] | null) => Replies['status']
  readonly cleanResult: (result: unknown, status: Replies['status']) => Replies['result']
  readonly cleanStop: (ack: unknown, expected: ExpectedStop) => Replies['stop']
  /** A run that this record never sent may still be known to the service. */
  readonly findsUnsent: boolean
}

type Context = GenerationReduction<Extract<GenerationEvent, { readonly type: 'image' | 'media' }>>

interface Step<Event> {
  readonly context: Context
  readonly operation: GenerationOperation
  readonly rules: TransportRules
  readonly held: RunTransport
  readonly event: Event
  readonly demand: (holds: unknown, reason?: string) => void
}

/** The one step that can cost points. */
function claim({ context, operation, rules, held, demand }: Step<unknown>): Partial<RunTransport> {
  const { derived, now, live } = context
  const { plan, stage, confirmation } = operation
  live()
  // The comparison is strict: with expiresAt 1000 a claim at 999 can pass and one at 1000 is
  // refused. A changed goal revision also voids the confirmation.
  const isCurrent =
    stage?.phase === 'dispatched' &&
    now < confirmation.expiresAt &&
    plan.source.goalRevision === derived.record.goal.revision
  // A stop requested before sending bars the dispatch for good, as no step removes a stop.
  demand(isCurrent && !held.dispatched && !held.stop, 'DISPATCH')
  // Must come before the return: if it throws, dispatched is never recorded as true.
  rules.assertPayable()
  return { dispatched: true }
}

/**
 * Doesn't look at dispatchBlocked, so a step that must exclude a blocked dispatch has to test that
 * itself.
 */
const isUnanswered = ({ dispatched, ack, createRejection }: RunTransport): boolean =>
  dispatched && !ack && !createRejection

/**
 * The mapped type demands an entry for every event type, so a new event won't compile without its
 * step. The fields list names the keys the event has besides type and must agree with the event's
 * declaration.
 */
const STEPS: {
  readonly [Event in RunEvent as Event['type']]: {
    readonly fields: readonly string[]
    readonly changes: (step: Step<Event>) => Partial<RunTransport>
  }
} = {
  'dispatch-requested': { fields: [], changes: claim },
  'dispatch-blocked': {
    fields: [],
    changes({ held, demand }) {
      // A dispatch can be declared unsent only while neither an acknowledgement nor a rejection
      // contradicts it.
      demand(isUnanswered(held))
      return { dispatchBlocked: true }
    },
  },
  'create-rejected': {
    fields: ['rejection'],
    changes({ rules, held, event: { rejection }, demand }) {
      // The refusal must name this protocol and this run; one meant for another run must not close
      // this record.
      const isOwn = rejection.protocol === rules.protocol && rejection.clientRunId === rules.clientRunId
      demand(isUnanswered(held) && !held.dispatchBlocked)
      demand(isOwn && rejection.ok === false && rejection.requestState === 'not_created')
      return { createRejection: rejection }
    },
  },
  'task-ack': {
    fields: ['ack'],
    changes({ operation: { stage }, rules, held, event, demand }) {
      const ack = rules.cleanAck(event.ack)
      // The task id in the operation's stage takes precedence over the one held here, and both may
      // be missing.
      const known = stage && 'taskId' in stage ? stage.taskId : held.ack?.taskId
      demand((held.dispatched || rules.findsUnsent) && !held.dispatchBlocked && !held.createRejection)
      // A first acknowledgement is compared with itself and passes. Later ones must repeat the id:
      // with 't1' known, 't1' passes and 't2' fails.
      demand((known ?? ack.taskId) === ack.taskId, 'IDENTITY')
      // A stop that the service could tie to no task must not bar the task's record; it is open again.
      const isUntied = held.stop?.ack?.stopState === 'unknown' && held.stop.ack.taskId === null
      // Clearing the stop's answer lets a later stop-ack through, which is refused while an answer
      // is held. The cancel id is kept, so it remains the same stop.
      return { ack, ...(isUntied && { stop: { ...held.stop, ack: null } }) }
    },
  },
  status: {
    fields: ['status'],
    changes({ rules, held, event }) {
      // The previous status goes along so that the protocol's rules can judge whether the new one
      // may follow it.
      return { status: rules.cleanStatus(event.status, held.ack ?? rules.fail('TRANSPORT'), held.status) }
    },
  },
  result: {
    fields: ['result'],
    changes({ rules, held, event, demand }) {
      const result = rules.cleanResult(event.result, held.status ?? rules.fail('TRANSPORT'))
      // A repeated result is accepted if its canonical JSON is equal, so key order doesn't matter;
      // a differing one can't replace the first.
      demand(held.result === null || canonicalJson(held.result) === canonicalJson(result))
      return { result }
    },
  },
  'download-claimed': {
    fields: [],
    changes({ held: { result, downloadClaims }, rules }) {
      // Tests for undefined and not for falsy, because a count of 0 is valid and becomes 1. A
      // transport without the counter refuses the claim.
      return result && downloadClaims !== undefined ? { downloadClaims: downloadClaims + 1 } : rules.fail('TRANSPORT')
    },
  },
  'stop-requested': {
    fields: ['clientCancelId'],
    changes({ context, rules, held, event: { clientCancelId }, demand }) {
      // The record must already carry the intent to stop, and one request is the limit for a run.
      demand(context.derived.record.stopIntent && !held.stop, 'STOP_OWNER')
      demand(clientCancelId === rules.clientCancelId, 'STOP')
      return { stop: { clientCancelId, ack: null } }
    },
  },
  'stop-ack': {
    fields: ['ack'],
    changes({ rules, held: { stop, ack: task }, event }) {
      if (!stop || stop.ack) return rules.fail('STOP')
      const { clientCancelId } = stop
      // The task id is undefined when the stop is answered before any task was acknowledged.
      const expected = { clientRunId: rules.clientRunId, clientCancelId, taskId: task?.taskId }
      return { stop: { clientCancelId, ack: rules.cleanStop(event.ack, expected) } }
    },
  },
  'recovery-authorized': {
    fields: ['recoveryId', 'source'],
    changes({ context, event: { recoveryId, source }, demand }) {
      // Recovery opens only from a terminal status of 'recovery-required' and only at the user's
      // request.
      const isAsked = source === 'user' && context.derived.record.terminal?.status === 'recovery-required'
      demand(isAsked && validRecoveryId(recoveryId), 'RECOVERY_OWNER')
      return { recovery: { id: recoveryId, active: true } }
    },
  },
  'recovery-ended': {
    fields: ['recoveryId'],
    changes({ held, event: { recoveryId }, demand }) {
      // Only the recovery held now can be ended. Its id stays in the record with active false.
      demand(held.recovery?.id === recoveryId, 'RECOVERY_OWNER')
      return { recovery: { id: recoveryId, active: false } }
    },
  },
}

/** The operation of a call that was approved and has begun. */
export function runningOperation({ state, event, kernel }: Context): GenerationOperation | null {
  const operation = state.operations[event.callId]
  // Approval alone is not enough: the kernel must also show the call as started.
  const isRunning = operation?.decision?.decision === 'approve' && kernel.toolCalls[event.callId]?.started
  return operation && isRunning ? operation : null
}

/** The transport after the event; throws when the event cannot follow. */
export function advanceTransport<Replies extends RunReplies, Held extends RunTransport<Replies>>(
  context: Context,
  operation: GenerationOperation,
  held: Held,
  rules: TransportRules<Replies>,
): Held {
  const { fail, exact } = rules
  const { type } = asRecord(context.event.event)
  // Object.keys lists own names only, so a type such as 'constructor' fails here and never reaches
  // an inherited property.
  if (!isOneOf(type, Object.keys(STEPS))) return fail('TRANSPORT')
  const { fields, changes } = STEPS[type as RunEvent['type']]
  const event = exact(context.event.event, ['type', ...fields])
  const demand = (holds: unknown, reason = 'TRANSPORT') => holds || fail(reason)
  // The compiler can't link the looked-up step to its event type, hence the cast; the exact call
  // above is what ties the keys to the step.
  const step = { context, operation, rules, held, event, demand } as unknown as Step<never>
  // The merge is shallow, so a step that changes part of stop or recovery must return the whole
  // object. The held transport is not modified, and a step that throws leaves it as it was.
  return { ...held, ...changes(step) } as Held
}
