/*
 * Checks a journal and folds its events, in order, into one frozen state. `cleanSnapshot` vets the
 * envelope, then each event passes `cleanHarnessEvent`, which knows only shapes, and its entry in
 * `FOLDS`, which knows whether the step may come at this point. The folds write to one `Replay`
 * that lives for a single call; its helper fields are dropped before the state is handed out. The
 * phase is derived last, from the finished replay. Whatever fails on the way leaves as
 * HARNESS_JOURNAL_INVALID, and no partial state gets out.
 */
import { frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, isPlainObject, list, oneOf, safeInteger, type Fail } from '#shared/kit/records.ts'
import {
  cleanHarnessToolOutcome,
  cleanHarnessToolPreparation,
  isHarnessIdentifier,
  isRejectedWithoutEffect,
} from '../tools/clean.ts'
import type { HarnessToolCall } from '../tools/types.ts'
import {
  type HarnessEventPayloads,
  type HarnessEventType,
  type HarnessJournalEvent,
  type HarnessJournalSnapshot,
  type HarnessJournalState,
  type HarnessPhase,
  type HarnessToolCallState,
  type HarnessTurn,
  MAX_JOURNAL_VERSION,
  TASK_END_STATUSES,
} from './types.ts'

const CONFIRMATION_ID = /^model-turn-[a-f0-9]{48}$/

/**
 * Throws instead of returning, so `return fail()` can stand where a value is due. The shared
 * readers get it too, which gives their refusals the same code.
 */
const fail: Fail = () => {
  throw codedError('HARNESS_JOURNAL_INVALID')
}
function demand(holds: unknown): void {
  if (!holds) fail()
}
const identifier = (value: unknown): void => demand(isHarnessIdentifier(value))
const text = (value: unknown): void => demand(typeof value === 'string')
const turnId = { id: identifier }
const prepared = { callId: identifier, prepared: (value: unknown) => void cleanHarnessToolPreparation(value) }

function toolCall(value: unknown): HarnessToolCall {
  const call = exactRecord(value, ['id', 'name', 'args'], fail)
  identifier(call.id)
  identifier(call.name)
  demand(isPlainObject(call.args))
  return call as unknown as HarnessToolCall
}

function turnMessage(value: unknown): void {
  const message = exactRecord(value, ['text', 'toolCalls'], fail)
  text(message.text)
  list(message.toolCalls, {}, toolCall, fail)
}

/** Every payload has exactly the keys of its type. */
const PAYLOADS: {
  readonly [Type in HarnessEventType]: Record<keyof HarnessEventPayloads[Type], (v: unknown) => void>
} = {
  'task-started': { messages: (value) => demand(Array.isArray(value)) },
  'stop-requested': {},
  'turn-started': { ...turnId, index: (value) => void safeInteger(value, { min: 1 }, fail) },
  'model-response-paused': turnId,
  'model-response-resumed': turnId,
  'turn-result': { ...turnId, message: turnMessage },
  'model-confirmation-required': {
    ...turnId,
    confirmationId: (value) => demand(typeof value === 'string' && CONFIRMATION_ID.test(value)),
  },
  'tool-preparation-started': { callId: identifier },
  'tool-prepared': prepared,
  'tool-started': prepared,
  'tool-result': { callId: identifier, result: (value) => void cleanHarnessToolOutcome(value) },
  'task-ended': {
    status: (value) => void oneOf(value, TASK_END_STATUSES, fail),
    // A check refuses by throwing; what it returns is ignored. The key must be there even when the
    // reason is null.
    reason: (value) => value === null || text(value),
  },
  'goal-input-applied': {
    revision: (value) => void safeInteger(value, { min: 1 }, fail),
    sourceMessageId: text,
    body: text,
    sourceMessageDigest: text,
    afterTurnId: (value) => value === null || identifier(value),
  },
}

/** Events that have passed. They are immutable, so one that is handed in again costs nothing. */
const checkedEvents = new WeakSet<object>()

export function cleanHarnessEvent(value: unknown): HarnessJournalEvent {
  const event = frozenJsonClone(value) as object
  // The set is asked about the clone, so the shortcut holds just for an object that
  // `frozenJsonClone` has returned before and that passed every check then.
  if (checkedEvents.has(event)) return event as HarnessJournalEvent
  const { taskId, type, payload } = exactRecord(event, ['taskId', 'type', 'payload'], fail)
  identifier(taskId)
  if (typeof type !== 'string' || !Object.hasOwn(PAYLOADS, type)) return fail()
  const readers: Readonly<Record<string, (member: unknown) => void>> = PAYLOADS[type as HarnessEventType]
  const members = exactRecord(payload, Object.keys(readers), fail)
  for (const [key, check] of Object.entries(readers)) check(members[key])
  checkedEvents.add(event)
  return event as HarnessJournalEvent
}

type Mutable<Record> = { -readonly [Key in keyof Record]: Record[Key] }
interface Turn extends Mutable<HarnessTurn> {
  /**
   * Kept apart from `confirmationId`, which stays on the turn after the wait is over.
   */
  awaitsConfirmation: boolean
}
interface Call extends Mutable<HarnessToolCallState> {
  /** A new preparation is under way, which supersedes the latest one. */
  isPreparing: boolean
}

interface Replay {
  started: boolean
  stopped: boolean
  terminal: HarnessJournalState['terminal']
  consecutiveRejections: number
  readonly turns: Turn[]
  /** Every call that a response asked for. */
  readonly requested: Set<string>
  /**
   * Gets an entry at a call's first tool event, so a requested call that no event has touched is
   * absent.
   */
  readonly calls: Map<string, Call>
  readonly goalApplications: Mutable<HarnessJournalState['goalApplications'][number]>[]
}

function openTurn({ turns }: Replay, id: string): Turn {
  const turn = turns.at(-1)
  return turn?.id === id && !turn.response ? turn : fail()
}

/**
 * Adds the call on its first mention. An id that no response asked for is refused, and so is a
 * call that has its result.
 */
function unfinishedCall(replay: Replay, callId: string): Call {
  demand(replay.requested.has(callId))
  const known = replay.calls.get(callId)
  if (known) return known.result ? fail() : known
  const call: Call = { callId, started: false, isPreparing: false }
  replay.calls.set(callId, call)
  return call
}

/**
 * Preparations may repeat until the call starts; after that only a result can follow.
 */
function unstartedCall(replay: Replay, callId: string): Call {
  const call = unfinishedCall(replay, callId)
  return call.started ? fail() : call
}

const FOLDS: { readonly [Type in HarnessEventType]: (replay: Replay, payload: HarnessEventPayloads[Type]) => void } = {
  'task-started'(replay) {
    replay.started = true
  },
  'stop-requested'(replay) {
    replay.stopped = true
  },
  'turn-started'({ turns }, { id, index }) {
    const last = turns.at(-1)
    // With one turn on record the next index must be 2, and that turn must have its response; the
    // id must be new among all turns.
    demand(index === turns.length + 1 && (!last || last.response) && !turns.some((turn) => turn.id === id))
    turns.push({ id, index, paused: false, awaitsConfirmation: false })
  },
  'model-response-paused'(replay, { id }) {
    // Both flags change together, so a paused turn that resumes is 'working' and does not return
    // to an old wait for the user.
    Object.assign(openTurn(replay, id), { paused: true, awaitsConfirmation: false })
  },
  'model-response-resumed'(replay, { id }) {
    Object.assign(openTurn(replay, id), { paused: false, awaitsConfirmation: false })
  },
  'turn-result'(replay, { id, message }) {
    const turn = openTurn(replay, id)
    for (const call of message.toolCalls) {
      // Each id is added as soon as it is checked, so this catches a repeat within one message as
      // well as one from an earlier turn.
      demand(!replay.requested.has(call.id))
      replay.requested.add(call.id)
    }
    Object.assign(turn, { response: message, paused: false, awaitsConfirmation: false })
  },
  'model-confirmation-required'(replay, { id, confirmationId }) {
    Object.assign(openTurn(replay, id), { confirmationId, paused: false, awaitsConfirmation: true })
  },
  'tool-preparation-started'(replay, { callId }) {
    // The earlier preparation stays until the new one arrives; the flag keeps an old
    // 'confirmation-required' from counting as a wait meanwhile.
    unstartedCall(replay, callId).isPreparing = true
  },
  'tool-prepared'(replay, { callId, prepared: preparation }) {
    Object.assign(unstartedCall(replay, callId), { prepared: preparation, isPreparing: false })
  },
  'tool-started'(replay, { callId, prepared: preparation }) {
    const call = unstartedCall(replay, callId)
    // A call that waited for confirmation needs a new, ready preparation before it can start. The
    // one in this event then replaces it.
    demand(call.prepared?.status === 'ready' && preparation.status === 'ready')
    Object.assign(call, { prepared: preparation, started: true, isPreparing: false })
  },
  'tool-result'(replay, { callId, result }) {
    const call = unfinishedCall(replay, callId)
    const isRejection = isRejectedWithoutEffect(result)
    // Without a start the sole result allowed is a rejection without effect, and the preparation
    // must be one too: with a `ready` preparation the call has to start before it can end.
    demand(call.started || (isRejection && isRejectedWithoutEffect(call.prepared)))
    call.result = result
    replay.consecutiveRejections = isRejection ? replay.consecutiveRejections + 1 : 0
  },
  'task-ended'(replay, { status, reason }) {
    replay.terminal = Object.freeze({ status, reason })
  },
  'goal-input-applied'(replay, payload) {
    // Strictly greater, but gaps are fine: 3 may follow 1, not 3. The first revision is measured
    // against 0.
    demand(payload.revision > (replay.goalApplications.at(-1)?.revision ?? 0))
    replay.goalApplications.push(payload)
    // Refusals of the old goal say nothing about the new one.
    replay.consecutiveRejections = 0
  },
}

function waitsForUser({ turns, calls }: Replay): boolean {
  const last = turns.at(-1)
  if (!last?.response) return last?.awaitsConfirmation === true
  return last.response.toolCalls.some(({ id }) => {
    const call = calls.get(id)
    return call?.prepared?.status === 'confirmation-required' && !call.started && !call.result && !call.isPreparing
  })
}

/**
 * The order decides: an end outranks a stop, and a stop outranks a paused turn, so a stopped run
 * that ended as completed shows 'completed'.
 */
function phaseOf(replay: Replay): HarnessPhase {
  if (!replay.started) return 'idle'
  if (replay.terminal) return replay.terminal.status
  if (replay.stopped) return 'stopped'
  if (replay.turns.at(-1)?.paused) return 'waiting-recovery'
  return waitsForUser(replay) ? 'waiting-confirmation' : 'working'
}

function fold(snapshot: HarnessJournalSnapshot, taskId: string): HarnessJournalState {
  // The stop intent can come from the snapshot as well as from a 'stop-requested' event; the
  // snapshot's flag holds from the first event on.
  const replay: Replay = {
    started: false,
    stopped: snapshot.stopRequested === true,
    terminal: null,
    consecutiveRejections: 0,
    turns: [],
    requested: new Set(),
    calls: new Map(),
    goalApplications: [],
  }
  for (const value of snapshot.events) {
    const event = cleanHarnessEvent(value)
    // The last comparison makes 'task-started' the first event and the only one of its kind:
    // before it `started` is false, so any other type fails, and a second start meets `true ===
    // false`.
    demand(event.taskId === taskId && !replay.terminal && replay.started === (event.type !== 'task-started'))
    const apply = FOLDS[event.type] as (replay: Replay, payload: unknown) => void
    apply(replay, event.payload)
  }
  const { terminal, stopped, consecutiveRejections } = replay
  const turns = replay.turns.map(({ awaitsConfirmation: _, ...turn }) => Object.freeze(turn))
  const calls = [...replay.calls].map(([id, { isPreparing: _, ...call }]) => [id, Object.freeze(call)])
  return Object.freeze({
    version: snapshot.version,
    phase: phaseOf(replay),
    terminal,
    stopped,
    turns: Object.freeze(turns),
    toolCalls: Object.freeze(Object.fromEntries(calls)),
    consecutiveRejections,
    goalApplications: Object.freeze(replay.goalApplications),
  })
}

function cleanSnapshot(value: unknown): HarnessJournalSnapshot {
  const snapshot = frozenJsonClone(value) as object
  const { version, events, records, stopRequested } = exactRecord(snapshot, ['version', 'events'], fail, [
    'records',
    'stopRequested',
  ])
  safeInteger(version, { min: 0, max: MAX_JOURNAL_VERSION }, fail)
  demand(Array.isArray(events) && events.length === version)
  demand(records === undefined || Array.isArray(records))
  demand(stopRequested === undefined || typeof stopRequested === 'boolean')
  return snapshot as HarnessJournalSnapshot
}

/** What the journal's events add up to. Refuses a journal that no kernel can have written. */
export function replayHarnessJournal(value: unknown, taskId: string): HarnessJournalState {
  try {
    return fold(cleanSnapshot(value), taskId)
  } catch {
    return fail()
  }
}
