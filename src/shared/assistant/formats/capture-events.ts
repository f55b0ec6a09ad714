/*
 * Checks the envelopes of capture messages in both directions, events to the page and its answers.
 * Each message is first copied within the bounds of the wire, and the checks then work on that
 * copy, which is also what is returned. The phase picks the exact set of keys from a table, and
 * the capture id inside the payload must repeat the one outside.
 */
import { boolean, exactRecord, id, literal, oneOf, plainRecord, refuseBare } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { copyAssistantCanvasWireData } from './wire-data.ts'

// How a cloud run gets a frozen view of a canvas from the page that shows it. Only envelopes and key sets are checked
// here; what is inside is checked by its owner in the main process.

const EVENT_KEYS = {
  begin: ['identity', 'captureId', 'workflowScopeKey', 'scope', 'readAt', 'expiresAt', 'descriptor'],
  complete: [
    'identity',
    'captureId',
    'scope',
    'readAt',
    'expiresAt',
    'catalogRevision',
    'descriptorDigest',
    'references',
  ],
  validate: ['identity', 'captureId'],
  detail: ['identity', 'captureId', 'detailId', 'nodeRef'],
} as const
const ANSWER_KEYS = {
  begin: [
    'schema',
    'identity',
    'captureId',
    'scope',
    'readAt',
    'expiresAt',
    'catalogRevision',
    'descriptorDigest',
    'canvasRevision',
    'entries',
  ],
  complete: ['schema', 'identity', 'captureId', 'source', 'safeSummary', 'creationContext'],
  validate: ['identity', 'captureId', 'current'],
  detail: ['schema', 'identity', 'captureId', 'detailId', 'nodeRef', 'node', 'selected'],
} as const

export type CapturePhase = keyof typeof EVENT_KEYS
/**
 * Release is not among them: it has no key set and no answer, so only the event cleaner adds it.
 */
const PHASES = Object.keys(EVENT_KEYS) as readonly CapturePhase[]

export type CaptureEvent =
  | { readonly phase: CapturePhase; readonly captureId: string; readonly payload: UnknownRecord }
  /** The page frees what it holds; nothing is answered. */
  | { readonly phase: 'release'; readonly captureId: string; readonly payload: null }

export type CaptureResponse = { readonly phase: CapturePhase; readonly captureId: string } & (
  | { readonly ok: true; readonly payload: UnknownRecord }
  | { readonly ok: false }
)

const fail = refuseBare('ASSISTANT_CANVAS_QUERY_CAPTURE_WIRE_V2_INVALID')

/**
 * The payload must have exactly the given keys, plus any of the optional ones. The id check keeps
 * a payload from travelling under the id of another capture.
 */
function assertPayload(value: unknown, keys: readonly string[], captureId: string, optional: readonly string[] = []) {
  const payload: UnknownRecord = exactRecord(value, keys, fail, optional)
  literal(payload.captureId, captureId, fail)
  return payload
}

export function cleanAssistantCanvasQueryCaptureEventV2(value: unknown): CaptureEvent {
  const event = exactRecord(copyAssistantCanvasWireData(value), ['phase', 'captureId', 'payload'], fail)
  const phase = oneOf(event.phase, [...PHASES, 'release'] as const, fail)
  const captureId = id(event.captureId, fail)
  // Release has to be told apart first, since the key table has no entry for it.
  if (phase === 'release') literal(event.payload, null, fail)
  else assertPayload(event.payload, EVENT_KEYS[phase], captureId)
  // The cast is needed because the checks narrow single fields and not the record as a whole.
  return event as unknown as CaptureEvent
}

export function cleanAssistantCanvasQueryCaptureResponseV2(value: unknown): CaptureResponse {
  const copy = copyAssistantCanvasWireData(value)
  // `ok` is read before the keys are checked, because it decides whether `payload` must be there
  // or must be absent.
  const isAnswer = boolean(plainRecord(copy, fail).ok, fail)
  const keys = ['phase', 'captureId', 'ok'] as const
  const response: UnknownRecord = exactRecord(copy, isAnswer ? [...keys, 'payload'] : keys, fail)
  const phase = oneOf(response.phase, PHASES, fail)
  const captureId = id(response.captureId, fail)
  if (isAnswer) {
    const optional = phase === 'complete' ? ['mediaCatalogFacts'] : []
    const payload = assertPayload(response.payload, ANSWER_KEYS[phase], captureId, optional)
    // A page whose view is out of date cannot answer with `current: false`; it has to send `ok:
    // false`.
    if (phase === 'validate') literal(payload.current, true, fail)
  }
  return response as unknown as CaptureResponse
}
