/*
 * Checks what the service sends back about tasks and turns: acknowledgements, events, statuses,
 * cancellations, errors and media snapshots. Each cleaner freezes the value, runs a table of field
 * checks, and then, where fields depend on each other, asserts the relation that a table cannot
 * express. The event and status paths share `agrees`, so a turn's end obeys one rule whether it
 * arrives as an event or by a status request. What passes is the frozen value itself, with nothing
 * filled in or dropped.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { ERROR_STATUSES, MEDIA_ERRORS, TURN_FAILURE_CODES } from '../error-codes.ts'
import { createShape } from '../shape.ts'
import type {
  CancelAck,
  CloseReason,
  ErrorEnvelope,
  ResultPending,
  Settlement,
  TaskAck,
  TaskState,
  TerminalFacts,
  TerminalState,
  TurnAck,
  TurnEvent,
  TurnInput,
  TurnMediaItem,
  TurnMediaSnapshot,
  TurnState,
  TurnStatus,
  TurnTerminal,
} from '../wire-records.ts'
import { MEDIA_MODES } from './turn-input.ts'

export const IN_FLIGHT_STATES = Object.freeze(['queued', 'running'] as const)
export const TERMINAL_STATES = Object.freeze(['completed', 'failed', 'incomplete', 'cancelled'] as const)
const TURN_STATES = [...IN_FLIGHT_STATES, ...TERMINAL_STATES]

/** Why a task in each state no longer takes turns. */
export const CLOSE_REASONS: Readonly<Record<TaskState, readonly (CloseReason | null)[]>> = Object.freeze({
  open: [null],
  stopping: ['cancelled', 'expired'],
  closed: ['completed', 'cancelled', 'expired'],
})

const MAX_MEDIA_ITEMS = 512

const { assert, count, each, flag, hex, id, is, oneOfForms, orNull, points, positive, record, text, utc } = createShape(
  'MODEL_TURN_TRANSPORT_UNCONFIRMED',
)

export const isTerminal = (state: TurnState): state is TerminalState => TERMINAL_STATES.includes(state as TerminalState)

/**
 * State and reason are checked singly here; cleanTaskAck checks that they fit together.
 */
const taskAck = record<TaskAck>({
  ok: is(true),
  protocol: is('model-task-v1'),
  taskId: id,
  clientTaskId: id,
  modelId: id,
  state: is(...Object.keys(CLOSE_REASONS)),
  closeReason: orNull(text),
  expiresAt: utc,
})

export function cleanTaskAck(value: unknown): TaskAck {
  const ack = taskAck(freeze(value))
  // "stopping" with "cancelled" passes, while "stopping" with "completed" is refused, although
  // "closed" allows that reason.
  assert(CLOSE_REASONS[ack.state].includes(ack.closeReason))
  return ack
}

/**
 * Spread into both the acknowledgement and the status, so the two always check a turn's identity
 * alike.
 */
const TURN_IDENTITY = { taskId: id, turnId: id, clientTurnId: id, turnIndex: positive, state: is(...TURN_STATES) }

const turnAck = record<TurnAck>({ ok: is(true), protocol: is('model-turn-v1'), ...TURN_IDENTITY })

export const cleanTurnAck = (value: unknown): TurnAck => turnAck(freeze(value))

/** Protocol names are not compared, so newer protocols pass their own records through. */
export function assertSameTurnIdentity(ack: TurnAck, input: TurnInput): void {
  // `turnId` is left out because the input does not carry one; the acknowledgement is where it
  // first appears.
  assert(ack.taskId === input.taskId && ack.clientTurnId === input.clientTurnId && ack.turnIndex === input.turnIndex)
}

/**
 * Null is allowed, so a turn can fail without naming a code.
 */
const failureCode = orNull(is(...TURN_FAILURE_CODES))

const turnTerminal = record<TurnTerminal>({
  state: is(...TERMINAL_STATES),
  finishReason: orNull(is('stop', 'tool_calls', 'length')),
  completionDigest: orNull(hex),
  code: failureCode,
})

/** The digest and the completed state come only together, and a completed turn has no failure. */
const agrees = ({ state, completionDigest, code }: Pick<TurnStatus, 'state' | 'completionDigest' | 'code'>) =>
  (completionDigest !== null) === (state === 'completed') && (state !== 'completed' || code === null)

const payload = {
  reasoning_delta: record({ mode: is('native', 'summary'), text }),
  answer_delta: record({ text }),
  tool_delta: record({ index: count, field: is('id', 'name', 'arguments'), text }),
  // The table returns the record, which `agrees` then tests as a whole: "completed" without a
  // digest is refused, and so is "failed" with one.
  turn_terminal: (value: unknown) => assert(agrees(turnTerminal(value))),
}

/**
 * Type and payload are bound together here, so an answer's payload cannot pass under "tool_delta".
 */
const eventOf = (type: keyof typeof payload) =>
  record<TurnEvent>({
    version: is('model-turn-v1'),
    turnId: id,
    sequence: positive,
    type: is(type),
    payload: payload[type],
  })

const turnEvent = oneOfForms('type', {
  reasoning_delta: eventOf('reasoning_delta'),
  answer_delta: eventOf('answer_delta'),
  tool_delta: eventOf('tool_delta'),
  turn_terminal: eventOf('turn_terminal'),
})

export function cleanTurnEvent(value: unknown): TurnEvent {
  // The check by form returns nothing, so the frozen value is kept here and handed back after it
  // passes.
  const event = freeze(value)
  turnEvent(event)
  return event as TurnEvent
}

/**
 * No field is optional: what is not known yet must be present as null. Of the three expiries only
 * `statusExpiresAt` may not be null.
 */
const turnStatus = record<TurnStatus>({
  ok: is(true),
  protocol: is('model-turn-v1'),
  ...TURN_IDENTITY,
  revision: count,
  phase: is('terminal', ...IN_FLIGHT_STATES),
  cancelRequested: flag,
  terminalSequence: orNull(count),
  completionDigest: orNull(hex),
  code: failureCode,
  completedAt: orNull(utc),
  usage: record<TurnStatus['usage']>({ inputTokens: orNull(count), outputTokens: orNull(count), authoritative: flag }),
  settlement: record<Settlement>({
    state: is('reserved', 'settled', 'released', 'review_required'),
    chargedPoints: orNull(points),
  }),
  resultExpiresAt: orNull(utc),
  eventsExpiresAt: orNull(utc),
  statusExpiresAt: utc,
})

export function cleanTurnStatus(value: unknown): TurnStatus {
  const status = turnStatus(freeze(value))
  const hasEnded = isTerminal(status.state)
  // Phase and state must agree on whether the turn has ended: "failed" with phase "running" is
  // refused, as is "running" with phase "terminal".
  assert((status.phase === 'terminal') === hasEnded)
  // This holds one way only: a turn in flight is not refused for carrying a sequence, which is why
  // terminalFactsOf looks at the state as well.
  assert(!hasEnded || status.terminalSequence !== null)
  assert(agrees(status))
  return status
}

/**
 * Gives null while the turn is in flight. It expects a status that is already checked;
 * terminalFacts is the entry for raw values.
 */
export function terminalFactsOf(status: TurnStatus): TerminalFacts | null {
  const { state, terminalSequence, completionDigest, code } = status
  const { completedAt, resultExpiresAt, eventsExpiresAt, statusExpiresAt } = status
  if (!isTerminal(state) || terminalSequence === null) return null
  // A new object, so it needs its own freeze although the status is frozen.
  return Object.freeze({
    state,
    terminalSequence,
    completionDigest,
    code,
    completedAt,
    resultExpiresAt,
    eventsExpiresAt,
    statusExpiresAt,
  })
}

export const terminalFacts = (value: unknown): TerminalFacts | null => terminalFactsOf(cleanTurnStatus(value))

/**
 * `turnId` may be absent, but `terminalSequence` must be present, if only as null.
 */
const cancelAck = record<CancelAck>(
  {
    ok: is(true),
    accepted: is(true),
    taskId: id,
    clientCancelId: id,
    turnId: id,
    terminalSequence: orNull(count),
  },
  ['turnId'],
)

export const cleanCancelAck = (value: unknown): CancelAck => cancelAck(freeze(value))

/**
 * Only a turn in flight can have a pending result, so an ended state is refused here.
 */
const resultPending = record<ResultPending>({
  ok: is(true),
  protocol: is('model-turn-v1'),
  taskId: id,
  turnId: id,
  state: is(...IN_FLIGHT_STATES),
})

export const cleanResultPending = (value: unknown): ResultPending => resultPending(freeze(value))

const errorEnvelope = record<ErrorEnvelope>(
  { ok: is(false), code: is(...Object.keys(ERROR_STATUSES)), retryable: flag, retryAfterMs: count },
  ['retryAfterMs'],
)

export function cleanErrorEnvelope(value: unknown, status?: number): ErrorEnvelope {
  const envelope = errorEnvelope(freeze(value))
  // Without a status only the record is checked; with one, it must be the status listed for that
  // code.
  assert(status === undefined || ERROR_STATUSES[envelope.code as keyof typeof ERROR_STATUSES] === status)
  return envelope
}

const mediaItemFields = record<TurnMediaItem>(
  {
    id,
    sha256: hex,
    mode: is(...MEDIA_MODES),
    turnId: id,
    turnIndex: positive,
    source: is('initial', 'tool'),
    assetState: is('verified', 'prepared', 'unavailable'),
    requestState: is('not_included', 'included'),
    deliveryState: is('not_sent', 'unknown', 'explicit_asset_ack'),
    toolCallId: id,
    sourceTurnId: id,
    frameTimesMs: each(count),
    errorCode: is(...Object.keys(MEDIA_ERRORS)),
  },
  ['toolCallId', 'sourceTurnId', 'frameTimesMs', 'errorCode'],
)

function mediaItem(value: unknown): void {
  const item = mediaItemFields(value)
  const isFromTool = item.source === 'tool'
  // Both ids come with a tool's item and neither with an initial one; a tool's item with only one
  // of them is refused.
  assert((item.toolCallId !== undefined) === isFromTool && (item.sourceTurnId !== undefined) === isFromTool)
  // Frame times belong to "video-frames" alone, but an item of that mode may lack them.
  assert(item.frameTimesMs === undefined || item.mode === 'video-frames')
}

const mediaSnapshot = record<TurnMediaSnapshot>({
  ok: is(true),
  protocol: is('model-turn-media-v1'),
  taskId: id,
  revision: count,
  snapshot: is(true),
  items: each(mediaItem, { max: MAX_MEDIA_ITEMS }),
  expiresAt: utc,
})

export function cleanTurnMediaSnapshot(value: unknown): TurnMediaSnapshot {
  const snapshot = mediaSnapshot(freeze(value))
  // An asset may appear once for each turn, so "asset-1 turn-1" and "asset-1 turn-2" can stand
  // together. Ids cannot contain a space, so two different pairs never join into the same key.
  const keys = snapshot.items.map((item) => `${item.id} ${item.turnId}`)
  assert(new Set(keys).size === keys.length)
  return snapshot
}
