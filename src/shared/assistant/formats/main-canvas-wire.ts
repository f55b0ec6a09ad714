/*
 * Checks the form of the three messages exchanged about a canvas: request, response and claim.
 * Each cleaner first passes its argument through `copyAssistantCanvasWireData` and works on that
 * result from then on, so callers must use the returned message and not the one they handed in.
 */
import { boolean, exactRecord, hex64, id, literal, oneOf, refuseBare } from '#shared/kit/records.ts'
import { operationKindOf } from './canvas-operations.ts'
import {
  CANVAS_REFUSAL_CODES,
  MAIN_CANVAS_RESPONSE_SCHEMA,
  type MainCanvasClaim,
  type MainCanvasRequest,
  type MainCanvasResponse,
} from './main-canvas.ts'
import { cleanMainQueryCapturePayload } from './query-capture.ts'
import { assertWireScope, copyAssistantCanvasWireData } from './wire-data.ts'

// Syntax only, the same in the main process, in the bridge and in the page. Passing it never permits a write: the main
// process still checks the frame, the canvas and the tool call, and reads every result back from the file.

const fail = refuseBare('ASSISTANT_MAIN_CANVAS_WIRE_INVALID')
const WITHOUT_PAYLOAD = ['context', 'focus-state']

export function cleanMainCanvasRequest(value: unknown): MainCanvasRequest {
  const request = exactRecord(
    copyAssistantCanvasWireData(value),
    ['requestId', 'operation', 'scope', 'sourceDigest', 'payload'],
    fail,
  )
  id(request.requestId, fail)
  assertWireScope(request.scope, 'run', fail)
  hex64(request.sourceDigest, fail)
  // An operation that is no string, or that has no known kind, ends in the same refusal.
  const kind = typeof request.operation === 'string' ? operationKindOf(request.operation) : undefined
  if (!kind) return fail()
  // The capture check also takes the request itself, so it runs after the id, scope and digest
  // have passed. Kinds without payload must still send an explicit null; the remaining kinds need
  // an object, whose fields are not examined here.
  if (kind === 'query-capture') cleanMainQueryCapturePayload(request.payload, request as unknown as MainCanvasRequest)
  else if (WITHOUT_PAYLOAD.includes(kind)) literal(request.payload, null, fail)
  else if (typeof request.payload !== 'object' || request.payload === null) fail()
  return request as unknown as MainCanvasRequest
}

export function cleanMainCanvasResponse(value: unknown): MainCanvasResponse {
  const copy = copyAssistantCanvasWireData(value)
  // `ok` is read before the key check because it decides which keys are allowed: success must
  // carry a payload and no reason, while refusal has no payload and may omit the reason.
  const isAnswer = boolean((copy as { ok?: unknown } | null)?.ok, fail)
  const keys = ['schema', 'requestId', 'ok'] as const
  const response = isAnswer
    ? exactRecord(copy, [...keys, 'payload'], fail)
    : exactRecord(copy, keys, fail, ['reasonCode'])
  literal(response.schema, MAIN_CANVAS_RESPONSE_SCHEMA, fail)
  id(response.requestId, fail)
  if ('reasonCode' in response) oneOf(response.reasonCode, CANVAS_REFUSAL_CODES, fail)
  return response as unknown as MainCanvasResponse
}

export function cleanMainCanvasClaim(value: unknown): MainCanvasClaim {
  const copy = copyAssistantCanvasWireData(value)
  const claim = exactRecord(copy, ['requestId', 'sourceDigest'], fail, ['verifyOnly'])
  id(claim.requestId, fail)
  hex64(claim.sourceDigest, fail)
  // False is refused; a claim that is not a repeat look leaves the key out.
  if ('verifyOnly' in claim) literal(claim.verifyOnly, true, fail)
  return claim as unknown as MainCanvasClaim
}
