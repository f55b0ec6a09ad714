import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { createImageContract, type ImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { fail } from '#shared/models/protocols/image-run/core.ts'
import { cleanStatus } from '#shared/models/protocols/image-run/status.ts'
import { terminal } from '#shared/models/protocols/value-rules.ts'
import { createImageResultContract } from '#main/generation/runs/older/image-results.ts'
import { validRecoveryId } from '../../presentation/recovered-focus.ts'
import type { GenerationEvent, GenerationOperation, GenerationReduction } from '../types.ts'
import { assertImageParentBinding, cancelIdOf, cleanImageBinding } from './run-binding.ts'
import type { ImageEvent, ImageRunBinding, ImageTransportState } from './run.ts'

// How far the picture of one call has come with the service: what was sent, and what was heard of it.

export const NO_TRANSPORT: ImageTransportState = Object.freeze({
  dispatched: false,
  dispatchBlocked: false,
  createRejection: null,
  ack: null,
  status: null,
  result: null,
  stop: null,
  recovery: null,
})

type Context = GenerationReduction<Extract<GenerationEvent, { readonly type: 'image' }>>

interface Step<Event> {
  readonly context: Context
  readonly operation: GenerationOperation
  readonly binding: ImageRunBinding
  readonly contract: ImageContract
  readonly held: ImageTransportState
  readonly event: Event
}

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

function demand(holds: unknown, reason = 'TRANSPORT'): asserts holds {
  if (!holds) fail(reason)
}

/** The one step that can cost points. */
function claim({ context, operation, binding, contract, held }: Step<unknown>): Partial<ImageTransportState> {
  const { derived, now, live } = context
  const { plan, stage, confirmation } = operation
  live()
  const isCurrent =
    stage?.phase === 'dispatched' &&
    now < confirmation.expiresAt &&
    plan.source.goalRevision === derived.record.goal.revision
  demand(isCurrent && !held.dispatched && !held.stop, 'DISPATCH')
  contract.cleanQuote(binding.quote, binding.prepared, now)
  assertImageParentBinding(derived.modelSession, binding, { now, newCharge: true })
  return { dispatched: true }
}

function acknowledge({ operation, binding, contract, held, event }: Step<Extract<ImageEvent, { type: 'task-ack' }>>) {
  const ack = contract.cleanAck(event.ack, binding.prepared)
  const { stage } = operation
  const known = stage && 'taskId' in stage ? stage.taskId : held.ack?.taskId
  demand(!held.dispatchBlocked && !held.createRejection)
  demand((known ?? ack.taskId) === ack.taskId, 'IDENTITY')
  // A stop that the service could tie to no task must not bar the task's record; it is open again.
  const isUntied = held.stop?.ack?.stopState === 'unknown' && held.stop.ack.taskId === null
  return { ack, ...(isUntied && { stop: { ...held.stop!, ack: null } }) }
}

function observe({ binding, contract, held, event }: Step<Extract<ImageEvent, { type: 'status' }>>) {
  demand(held.ack)
  const { prepared, quote } = binding
  const status = cleanStatus(contract, event.status, prepared, quote, contract.taskHandle(held.ack))
  const isLater =
    !held.status ||
    (status.revision >= held.status.revision && (!terminal(held.status.state) || status.state === held.status.state))
  demand(status.createdAt === held.ack.createdAt && isLater, 'STATUS')
  return { status }
}

const STEPS: {
  readonly [Event in ImageEvent as Event['type']]: {
    readonly fields: readonly string[]
    readonly changes: (step: Step<Event>) => Partial<ImageTransportState>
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
      const { protocol, clientRunId } = binding.prepared.body
      const isOwn = rejection.protocol === protocol && rejection.clientRunId === clientRunId
      demand(held.dispatched && !held.ack && !held.createRejection)
      demand(isOwn && rejection.ok === false && rejection.requestState === 'not_created')
      return { createRejection: rejection }
    },
  },
  'task-ack': { fields: ['ack'], changes: acknowledge },
  status: { fields: ['status'], changes: observe },
  result: {
    fields: ['result'],
    changes({ contract, held, event }) {
      demand(held.status)
      const result = createImageResultContract(contract).cleanStableResult(event.result, held.status)
      demand(held.result === null || same(held.result, result))
      return { result }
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
    changes({ contract, binding, held, event }) {
      demand(held.stop && !held.stop.ack, 'STOP')
      const { clientCancelId } = held.stop
      const { clientRunId } = binding.prepared.body
      const ack = contract.cleanStop(event.ack, { clientRunId, clientCancelId, taskId: held.ack?.taskId })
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

export function applyImageEvent(context: Context): void {
  const { state, event: outer, kernel } = context
  const operation = state.operations[outer.callId]
  const isRunning = operation?.decision?.decision === 'approve' && kernel.toolCalls[outer.callId]?.started
  if (!operation?.plan.imageRun || !isRunning) return fail('JOURNAL_OWNER')
  const { type } = asRecord(outer.event)
  if (!isOneOf(type, Object.keys(STEPS))) return fail('TRANSPORT')
  const binding = cleanImageBinding(operation.plan)
  const contract = createImageContract(binding.prepared.body.protocol)
  const { fields, changes } = STEPS[type as ImageEvent['type']]
  const event = contract.exact(contract.clone(outer.event), ['type', ...fields]) as unknown as ImageEvent
  const held = operation.imageTransport ?? NO_TRANSPORT
  const step = { context, operation, binding, contract, held, event } as Step<never>
  const imageTransport = { ...held, ...changes(step) }
  state.operations = { ...state.operations, [outer.callId]: { ...operation, imageTransport } }
}
