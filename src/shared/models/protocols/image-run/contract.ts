/*
 * Builds the set of image-run validators for one protocol version by fixing the version's core as
 * the first argument of each. Callers then pass just the values to check and cannot mix the rules
 * of two versions. The status check is not bound here and takes a core itself.
 */
import { STATES } from '../value-rules.ts'
import { createImageCore } from './core.ts'
import { cleanError } from './errors.ts'
import {
  ACK_KEYS,
  ackFields,
  assertConfirmedQuote,
  cleanAck,
  cleanHandle,
  cleanQuote,
  cleanStop,
  taskHandle,
} from './replies.ts'
import { assertPrepared, cleanCapability, prepareRequest } from './request.ts'

export type ImageContract = ReturnType<typeof createImageContract>

/** The value rules and validators of one version. It holds no state. */
export function createImageContract(protocol: unknown) {
  // Throws for an unknown protocol, so a contract exists only for a listed version.
  const core = createImageCore(protocol)
  return Object.freeze({
    ...core,
    STATES,
    ACK_KEYS,
    cleanCapability: cleanCapability.bind(undefined, core),
    prepareRequest: prepareRequest.bind(undefined, core),
    assertPrepared: assertPrepared.bind(undefined, core),
    cleanQuote: cleanQuote.bind(undefined, core),
    assertConfirmedQuote: assertConfirmedQuote.bind(undefined, core),
    ackFields: ackFields.bind(undefined, core),
    cleanAck: cleanAck.bind(undefined, core),
    cleanHandle: cleanHandle.bind(undefined, core),
    taskHandle: taskHandle.bind(undefined, core),
    cleanStop: cleanStop.bind(undefined, core),
    cleanError: cleanError.bind(undefined, core),
  })
}
