/*
 * Turns an unknown value into a frozen stream event or refuses it. createProviderStreamV1Event
 * checks the outer members, then cleanPayload takes the reader for the type from PAYLOADS, which
 * checks the payload member by member. The result has its members in a fixed order, so
 * JSON.stringify gives one text for one event; frames are compared with that text and digests are
 * made from the payload's. A WeakMap shared by all calls remembers finished payloads, so that they
 * pass at once when they return under the same type.
 */
import { argumentsObject } from '#shared/kit/plain-json.ts'
import {
  exactRecord,
  literal,
  matching,
  oneOf,
  orNull,
  plainRecord,
  refuseBare,
  safeInteger,
  text,
} from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { CloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import { FIXED_CANCELS, FIXED_ERRORS } from './stream-failures.ts'
import { PROVIDER_STREAM_V1_LIMITS as LIMITS, type ProviderStreamV1Event } from './stream-types.ts'

export const PROVIDER_STREAM_PROTOCOL = 'provider-stream-v1'
export const PROVIDER_RUN_ID_PATTERN = /^[A-Za-z0-9._:-]{1,80}$/
export const TOOL_CALL_ID_PATTERN = /^[A-Za-z0-9._:-]{1,128}$/
/** Each is the last event of its run. */
export const STREAM_ENDS = ['terminal', 'error', 'cancel'] as const

export const isStreamEnd = (type: unknown): boolean => isOneOf(type, STREAM_ENDS)

/**
 * Exported because the frame writer refuses an event that is too large for its frame with this
 * same error.
 */
export const refuseStreamEvent = refuseBare('PROVIDER_STREAM_EVENT_INVALID')
const fail = refuseStreamEvent

/** The members of a payload in the order in which they are written. */
type Fields = Readonly<Record<string, (value: unknown) => unknown>>

/**
 * An empty text passes, so a delta may carry nothing; half of a surrogate pair is refused.
 */
const bounded = (maxBytes: number) => (value: unknown) =>
  text(value, { maxBytes, allowEmpty: true, wellFormed: true }, fail)
const fixed = (expected: string) => (value: unknown) => literal(value, expected, fail)
const delta = bounded(LIMITS.publicDeltaBytes)
/**
 * Serves for the names of tools as well as for the ids of calls, so a name such as "canvas.query"
 * must fit the same pattern.
 */
const toolId = (value: unknown) => matching(value, TOOL_CALL_ID_PATTERN, fail)
const tokens = (value: unknown) => safeInteger(value, { min: 0 }, fail)

/** The text stays as the model wrote it. */
function toolArguments(value: unknown): string {
  const given = bounded(LIMITS.toolArgumentsBytes)(value)
  // The parse is only a proof: ' { } ' comes back with its spaces, while '[]' and 'null' are
  // refused because they hold no object.
  return orNull(() => argumentsObject(given, LIMITS.toolArgumentsBytes)) ? given : fail()
}

const CALL: Fields = {
  // Passed on unchecked, since the phase has already chosen the row of TOOL_PHASES by which it is
  // read.
  phase: (value) => value,
  round: (value) => safeInteger(value, { min: 1, max: LIMITS.toolRoundsPerRun }, fail),
  toolCallId: toolId,
}

const TOOL_PHASES: Readonly<Record<string, Fields>> = {
  call_start: { ...CALL, name: toolId },
  arguments_delta: { ...CALL, text: delta },
  call_ready: { ...CALL, name: toolId, arguments: toolArguments },
  result_accepted: CALL,
  result_rejected: { ...CALL, code: fixed('TOOL_RESULT_INVALID'), message: fixed('工具结果无效。') },
}

/**
 * The order of `fields`, not that of the payload, decides the order of the result. Presence
 * counts, not value: { outputTokens: 0, finishReason: 'length' } becomes { finishReason: 'length',
 * outputTokens: 0 }, with no member for inputTokens.
 */
function read(payload: unknown, fields: Fields, optionalKeys: readonly string[] = []): object {
  const keys = Object.keys(fields)
  const required = keys.filter((key) => !optionalKeys.includes(key))
  const record = exactRecord(payload, required, fail, optionalKeys)
  const present = keys.filter((key) => Object.hasOwn(record, key))
  return Object.fromEntries(present.map((key) => [key, fields[key]!(record[key])]))
}

/**
 * The code finds the row, then each member must equal the row's own. The row itself is returned,
 * so events with the same code share one frozen payload.
 */
function fixedRow(payload: unknown, rows: ReadonlyMap<unknown, object>): object {
  const row = rows.get(plainRecord(payload, fail).code) ?? fail()
  read(payload, Object.fromEntries(Object.entries(row).map(([key, value]) => [key, fixed(value as string)])))
  return row
}

const PAYLOADS = {
  reasoning_delta: (payload) =>
    read(payload, { mode: (value) => oneOf(value, ['native', 'summary'], fail), text: delta }),
  answer_delta: (payload) => read(payload, { text: delta }),
  tool: (payload) =>
    read(payload, TOOL_PHASES[oneOf(plainRecord(payload, fail).phase, Object.keys(TOOL_PHASES), fail)]!),
  terminal: (payload) =>
    read(
      payload,
      {
        finishReason: (value) => oneOf(value, ['stop', 'length', 'tool_complete'], fail),
        inputTokens: tokens,
        outputTokens: tokens,
      },
      ['inputTokens', 'outputTokens'],
    ),
  error: (payload) => fixedRow(payload, FIXED_ERRORS),
  cancel: (payload) => fixedRow(payload, FIXED_CANCELS),
} satisfies Record<ProviderStreamV1Event['type'], (payload: unknown) => object>

/** Payloads that came out of here, by their type: an event is read again wherever it is written, bound or sent on. */
const known = new WeakMap<object, string>()

function cleanPayload(type: ProviderStreamV1Event['type'], given: unknown): object {
  // Skipping the checks relies on the payload being frozen since it was read. Under another type
  // it is read in full again.
  if (known.get(given as object) === type) return given as object
  if (Object.getPrototypeOf(plainRecord(given, fail)) !== Object.prototype) fail()
  // Freezing comes before remembering, or a payload could change after its check. A shallow freeze
  // is enough, because the members are strings and numbers.
  const payload = Object.freeze(PAYLOADS[type](given))
  known.set(payload, type)
  return payload
}

/** The event with its members in their order, frozen. Refuses whatever is not exactly one. */
export function createProviderStreamV1Event(input: unknown): ProviderStreamV1Event {
  const event = exactRecord(input, ['version', 'runId', 'sequence', 'type', 'payload'], fail)
  if (Object.getPrototypeOf(event) !== Object.prototype) fail()
  // Compared with the table's own keys, so an inherited name such as "constructor" never reaches
  // the lookup.
  const type = oneOf(event.type, Object.keys(PAYLOADS) as ProviderStreamV1Event['type'][], fail)
  // The sequence has no limit of its own here beyond a safe integer; the binding holds it to
  // eventsPerRun.
  return Object.freeze({
    version: literal(event.version, PROVIDER_STREAM_PROTOCOL, fail),
    runId: matching(event.runId, PROVIDER_RUN_ID_PATTERN, fail),
    sequence: safeInteger(event.sequence, { min: 1 }, fail),
    type,
    payload: cleanPayload(type, event.payload),
  }) as ProviderStreamV1Event
}

/** Whether the model's published abilities hold such an event. */
export function providerProcessEventMatchesCapabilityV1(
  event: ProviderStreamV1Event,
  { reasoning, toolEvents }: Pick<CloudProcessStreamCapability, 'reasoning' | 'toolEvents'>,
): boolean {
  // The mode must be the published one: a model with "summary" does not match an event in mode
  // "native".
  if (event.type === 'reasoning_delta') return reasoning !== 'none' && event.payload.mode === reasoning
  return event.type !== 'tool' || toolEvents === true
}
