/*
 * Applies one event of a media run to the operation that it belongs to. The binding is cleaned
 * again from the plan, and its request and quote are closed over by a set of rules. The shared
 * transport code then takes the held state through those rules to the next one, which is stored
 * back under the call id.
 */
import { clone, exact, fail, PROTOCOL } from '#shared/models/protocols/run-v1/core.ts'
import { cleanAck, cleanQuote, cleanStop, taskHandle } from '#shared/models/protocols/run-v1/replies.ts'
import { assertStatusAdvance } from '#shared/models/protocols/run-v1/status.ts'
import { cleanStableResult } from '#main/generation/runs/older/media-results.ts'
import { advanceTransport, runningOperation, type TransportRules } from '../run-transport.ts'
import { assertMediaFundingParent } from '../submission/funding-parent.ts'
import type { GenerationEvent, GenerationReduction } from '../types.ts'
import { cancelIdOf, cleanMediaRunBinding } from './run-binding.ts'
import type { MediaReplies, MediaTransportState } from './run.ts'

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

export function applyMediaRunEvent(context: Context): void {
  const { state, event, derived, now } = context
  const operation = runningOperation(context) ?? fail('JOURNAL_OWNER')
  const binding = cleanMediaRunBinding(operation.plan)
  const { prepared, quote } = binding

  const rules: TransportRules<MediaReplies> = {
    protocol: PROTOCOL,
    clientRunId: prepared.body.clientRunId,
    clientCancelId: cancelIdOf(operation.plan),
    findsUnsent: false,
    fail,
    // The value is copied before its keys are checked, so what comes back is not the caller's
    // object.
    exact: (value, keys) => exact(clone(value), keys),

    // Cleaning the binding leaves expiry aside, so the quote is checked here against the present
    // time, together with the funding for a new charge.
    assertPayable() {
      cleanQuote(quote, prepared, now)
      assertMediaFundingParent(derived.modelSession, binding, { now, newCharge: true })
    },
    cleanAck: (ack) => cleanAck(ack, prepared),
    // A status is judged against the one before it and against the task handle in the
    // acknowledgement, not by itself.
    cleanStatus: (status, ack, previous) => assertStatusAdvance(previous, status, prepared, quote, taskHandle(ack)),
    cleanResult: (result, status) => cleanStableResult(result, status, prepared),
    cleanStop,
  }
  // An operation without transport state starts from the frozen initial one, which all runs share
  // and none may change.
  const held = (operation.mediaTransport ?? initial) as MediaTransportState
  const mediaTransport = advanceTransport(context, operation, held, rules)
  // New objects replace the old ones, so an operation read earlier keeps its former state.
  state.operations = { ...state.operations, [event.callId]: { ...operation, mediaTransport } }
}
