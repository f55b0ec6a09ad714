/*
 * Applies one journal event to the transport state of an image run. applyImageEvent rebuilds the
 * binding from the operation's plan, packs the image protocol's checks into a set of rules and
 * hands them to advanceTransport, which works out the next state. What it returns is stored under
 * the event's call id.
 */
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { fail } from '#shared/models/protocols/image-run/core.ts'
import { cleanStatus } from '#shared/models/protocols/image-run/status.ts'
import { terminal } from '#shared/models/protocols/value-rules.ts'
import { createImageResultContract } from '#main/generation/runs/older/image-results.ts'
import { advanceTransport, runningOperation, type TransportRules } from '../run-transport.ts'
import type { GenerationEvent, GenerationReduction } from '../types.ts'
import { assertImageParentBinding, cancelIdOf, cleanImageBinding } from './run-binding.ts'
import type { ImageReplies, ImageTransportState } from './run.ts'

/**
 * The starting point for an operation without transport state; frozen because all such operations
 * share it.
 */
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

export function applyImageEvent(context: Context): void {
  const { state, event, derived, now } = context
  const operation = runningOperation(context)
  // An event needs a running operation whose plan carries an image run; otherwise it has no owner.
  if (!operation?.plan.imageRun) return fail('JOURNAL_OWNER')
  const binding = cleanImageBinding(operation.plan)
  const { prepared, quote } = binding
  const { protocol, clientRunId } = prepared.body
  const contract = createImageContract(protocol)

  const rules: TransportRules<ImageReplies> = {
    protocol,
    clientRunId,
    clientCancelId: cancelIdOf(operation.plan),
    findsUnsent: true,
    fail,
    exact: (value, keys) => contract.exact(contract.clone(value), keys),

    // Both checks use the event's time: the quote must still hold, and the model session must
    // still be the payer for a new charge.
    assertPayable() {
      contract.cleanQuote(quote, prepared, now)
      assertImageParentBinding(derived.modelSession, binding, { now, newCharge: true })
    },
    cleanAck: (ack) => contract.cleanAck(ack, prepared),

    cleanStatus(value, ack, previous) {
      const status = cleanStatus(contract, value, prepared, quote, contract.taskHandle(ack))
      // Revisions may repeat but not go back: after 4, another 4 is accepted and 3 is not. Once a
      // state is terminal, a higher revision may still arrive, but only with that same state.
      const isLater =
        !previous ||
        (status.revision >= previous.revision && (!terminal(previous.state) || status.state === previous.state))
      // A differing creation time means that the status is not for the acknowledged task.
      return status.createdAt === ack.createdAt && isLater ? status : fail('STATUS')
    },
    cleanResult: createImageResultContract(contract).cleanStableResult,
    cleanStop: contract.cleanStop,
  }
  const imageTransport = advanceTransport(context, operation, operation.imageTransport ?? NO_TRANSPORT, rules)
  // Builds new objects instead of writing into the old ones, so an earlier reference to operations
  // stays as it was.
  state.operations = { ...state.operations, [event.callId]: { ...operation, imageTransport } }
}
