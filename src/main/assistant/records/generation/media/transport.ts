import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { clone, exact, fail, PROTOCOL } from '#shared/models/protocols/run-v1/core.ts'
import { cleanAck, cleanQuote, cleanStop, taskHandle } from '#shared/models/protocols/run-v1/replies.ts'
import { assertStatusAdvance } from '#shared/models/protocols/run-v1/status.ts'
import { cleanStableResult } from '#main/generation/runs/older/media-results.ts'
import { validRecoveryId } from '../../presentation/recovered-focus.ts'
import { assertMediaFundingParent } from '../submission/funding-parent.ts'
import type { GenerationEvent, GenerationOperation, GenerationReduction } from '../types.ts'
import { cancelIdOf, cleanMediaRunBinding } from './run-binding.ts'
import type { MediaRunBinding, MediaRunEvent, MediaTransportState } from './run.ts'

// How far the clip of one call has come with the service: what was sent, and what was heard of it.

export const initial: MediaTransportState = Object.freeze({
  dispatched: false,
  dispatchBlocked: false,
  createRejection: null,
  ack: null,
  status: null,
  result: null,
  stop: null,
  downloadClaims: 0,
  recovery: null,
})

type Context = GenerationReduction<Extract<GenerationEvent, { readonly type: 'media' }>>

interface Step<Event> {
  readonly context: Context
  readonly operation: GenerationOperation
  readonly binding: MediaRunBinding
  readonly held: MediaTransportState
  readonly event: Event
}

function demand(holds: unknown, reason = 'TRANSPORT'): asserts holds {
  if (!holds) fail(reason)
}

/** The one step that can cost points. */
function claim({ context, operation, binding, held }: Step<unknown>): Partial<MediaTransportState> {
  const { derived, now, live } = context
  const { plan, stage, confirmation } = operation
  live()
  const isCurrent =
    stage?.phase === 'dispatched' &&
    now < confirmation.expiresAt &&
    plan.source.goalRevision === derived.record.goal.revision
  demand(isCurrent && !held.dispatched && !held.stop, 'DISPATCH')
  cleanQuote(binding.quote, binding.prepared, now)
  assertMediaFundingParent(derived.modelSession, binding, { now, newCharge: true })
  return { dispatched: true }
}

const STEPS: {
  readonly [Event in MediaRunEvent as Event['type']]: {
    readonly fields: readonly string[]
    readonly changes: (step: Step<Event>) => Partial<MediaTransportState>
  }
} = {
  'dispatch-requested': { fields: [], changes: claim },
  'dispatch-blocked': {
    fields: [],
    changes({ held }) {
      demand(held.dispatched && !held.ack && !held.createRejection)
      return { dispatchBlocked: true }
    },
  },
  'create-rejected': {
    fields: ['rejection'],
    changes({ held, event: { rejection }, binding }) {
      const isOwn = rejection.protocol === PROTOCOL && rejection.clientRunId === binding.prepared.body.clientRunId
      demand(held.dispatched && !held.ack && !held.createRejection && !held.dispatchBlocked)
      demand(isOwn && rejection.ok === false && rejection.requestState === 'not_created')
      return { createRejection: rejection }
    },
  },
  'task-ack': {
    fields: ['ack'],
    changes({ operation: { stage }, binding, held, event }) {
      const ack = cleanAck(event.ack, binding.prepared)
      const known = stage && 'taskId' in stage ? stage.taskId : held.ack?.taskId
      demand(held.dispatched && !held.dispatchBlocked && !held.createRejection)
      demand((known ?? ack.taskId) === ack.taskId, 'IDENTITY')
      return { ack }
    },
  },
  status: {
    fields: ['status'],
    changes({ binding, held, event }) {
      demand(held.ack)
      const { prepared, quote } = binding
      return { status: assertStatusAdvance(held.status, event.status, prepared, quote, taskHandle(held.ack)) }
    },
  },
  result: {
    fields: ['result'],
    changes({ binding, held, event }) {
      demand(held.status)
      const result = cleanStableResult(event.result, held.status, binding.prepared)
      demand(held.result === null || canonicalJson(held.result) === canonicalJson(result))
      return { result }
    },
  },
  'download-claimed': {
    fields: [],
    changes({ held }) {
      demand(held.result)
      return { downloadClaims: held.downloadClaims + 1 }
    },
  },
  'stop-requested': {
    fields: ['clientCancelId'],
    changes({ context, operation, held, event: { clientCancelId } }) {
      demand(context.derived.record.stopIntent && !held.stop, 'STOP_OWNER')
      demand(clientCancelId === cancelIdOf(operation.plan), 'STOP')
      return { stop: { clientCancelId, ack: null } }
    },
  },
  'stop-ack': {
    fields: ['ack'],
    changes({ binding, held, event }) {
      demand(held.stop && !held.stop.ack, 'STOP')
      const { clientCancelId } = held.stop
      const { clientRunId } = binding.prepared.body
      const ack = cleanStop(event.ack, { clientRunId, clientCancelId, taskId: held.ack?.taskId })
      return { stop: { clientCancelId, ack } }
    },
  },
  'recovery-authorized': {
    fields: ['recoveryId', 'source'],
    changes({ context, event: { recoveryId, source } }) {
      const isAsked = source === 'user' && context.derived.record.terminal?.status === 'recovery-required'
      demand(isAsked && validRecoveryId(recoveryId), 'RECOVERY_OWNER')
      return { recovery: { id: recoveryId, active: true } }
    },
  },
  'recovery-ended': {
    fields: ['recoveryId'],
    changes({ held, event: { recoveryId } }) {
      demand(held.recovery?.id === recoveryId, 'RECOVERY_OWNER')
      return { recovery: { id: recoveryId, active: false } }
    },
  },
}

export function applyMediaRunEvent(context: Context): void {
  const { state, event: outer, kernel } = context
  const operation = state.operations[outer.callId]
  const isRunning = operation?.decision?.decision === 'approve' && kernel.toolCalls[outer.callId]?.started
  if (!operation || !isRunning) return fail('JOURNAL_OWNER')
  const { type } = asRecord(outer.event)
  if (!isOneOf(type, Object.keys(STEPS))) return fail('TRANSPORT')
  const { fields, changes } = STEPS[type as MediaRunEvent['type']]
  const event = exact(clone(outer.event), ['type', ...fields]) as unknown as MediaRunEvent
  const held = (operation.mediaTransport ?? initial) as MediaTransportState
  const step = { context, operation, binding: cleanMediaRunBinding(operation.plan), held, event } as Step<never>
  const mediaTransport = { ...held, ...changes(step) }
  state.operations = { ...state.operations, [outer.callId]: { ...operation, mediaTransport } }
}
