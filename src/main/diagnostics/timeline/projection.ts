/*
 * Turns each observed store call into zero or more timeline inputs. The method name picks a
 * reader, and for the two append methods the event's type picks the facts within it. Readers give
 * only what is special to them; projectStoreObservation adds the defaults, the failure and the run
 * id. Two bounded memories live as long as one projection and link calls that belong together, so
 * the calls of a run have to go through the same projection in their order.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { asList, asRecord, asText, choiceOr, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { AssistantStoreObservation } from './observers.ts'
import { CODES, FINISH_REASONS, STATUSES, type TimelineInput, type TimelineStatus, TOOLS } from './types.ts'

// What the calls of the assistant's stores tell of a task. Streamed words of an answer tell nothing, except that the
// first ones have come.

const MAX_FOLLOWED = 256

const STATUS_OF: Readonly<Record<string, TimelineStatus>> = {
  succeeded: 'completed',
  success: 'completed',
  incomplete: 'failed',
  running: 'active',
  ready: 'pending',
  'confirmation-required': 'pending',
  canceled: 'cancelled',
  uncertain: 'recovery-required',
}

/**
 * A word of the timeline's own passes as it is, a known foreign one is translated, and the rest
 * becomes 'unknown': 'active' stays, 'succeeded' gives 'completed', 'paused-by-host' would have no
 * entry.
 */
export const timelineStatus = (observed: unknown): TimelineStatus =>
  isOneOf(observed, STATUSES) ? observed : (STATUS_OF[asText(observed)] ?? 'unknown')

/**
 * Source and status may be missing here because projectStoreObservation fills in 'main' and
 * 'completed'.
 */
type Facts = Omit<TimelineInput, 'source' | 'status'> & Partial<Pick<TimelineInput, 'source' | 'status'>>

const parsed = (text: unknown): UnknownRecord => asRecord(JSON.parse(asText(text, '{}')))
/**
 * No code adds no member at all, so spreading the answer cannot overwrite anything with undefined.
 */
const codeOf = (code: unknown) => (code === undefined || code === null ? {} : { code: asText(code, 'UNKNOWN') })

/**
 * Used for both ways a turn's end is heard of, the last record of a stream and a terminal
 * turn-status. A finish reason outside the list is kept as 'unknown', while an absent one is left
 * out.
 */
function terminalFacts(end: UnknownRecord): Facts {
  const { state, finishReason, code } = end
  return {
    stage: 'model-terminal',
    status: timelineStatus(state),
    ...(finishReason !== undefined && { finishReason: choiceOr(finishReason, FINISH_REASONS, 'unknown') }),
    ...codeOf(code),
  }
}

/** Remembers the last tasks' steps that later calls only name. */
function createMemory<Value>() {
  const values = new Map<string, Value>()
  return {
    get: (key: string) => values.get(key),
    set(key: string, value: Value): void {
      values.set(key, value)
      // A Map keeps the order of first insertion, and setting a known key again does not move it.
      // The 257th key therefore pushes out the one that was added first, even if it was used a
      // moment ago.
      if (values.size > MAX_FOLLOWED) values.delete(values.keys().next().value!)
    },
  }
}

type Reader = (input: UnknownRecord, result: UnknownRecord, runId: string) => readonly Facts[]

export function createStoreProjection() {
  const tools = createMemory<TimelineInput['tool']>()
  /** How much of a streamed turn has been told. */
  const streams = createMemory<'begun' | 'answered'>()

  // A turn goes from nothing to 'begun' to 'answered' and not back. A first batch without words
  // gives model-first-event; the next one with a publicReplyEvent gives model-first-answer; later
  // ones are dropped unread unless they mention the terminal. If the first batch already has
  // words, both facts come at once.
  function streamFacts(runId: string, turnId: string, eventJson: string): readonly Facts[] {
    // The zero character keeps the two ids apart, so that 'a' with 'bc' and 'ab' with 'c' give
    // different keys.
    const key = `${runId}\0${turnId}`
    const told = streams.get(key)
    // Most of a long answer ends here.
    if (told === 'answered' && !eventJson.includes('"turn_terminal"')) return []
    const records = asList(parsed(eventJson).records).map(asRecord)
    const hasAnswer = records.some(({ publicReplyEvent }) => publicReplyEvent !== undefined)
    const terminal = records.find((record) => record.terminal)?.terminal
    const facts: Facts[] = []
    if (!told) facts.push({ stage: 'model-first-event', turnId })
    if (hasAnswer && told !== 'answered') facts.push({ stage: 'model-first-answer', turnId })
    // Stored only when there is something new to remember, and a batch without words cannot set an
    // answered turn back to 'begun'.
    if (!told || hasAnswer) streams.set(key, hasAnswer || told === 'answered' ? 'answered' : 'begun')
    if (terminal) facts.push({ ...terminalFacts(asRecord(asRecord(terminal).payload)), turnId })
    return facts
  }

  /** By the event's type. */
  const sessionFacts: Readonly<Record<string, (event: UnknownRecord) => Facts | undefined>> = {
    'turn-admission': () => ({ stage: 'model-admission' }),
    'turn-admission-refused': () => ({ stage: 'model-admission', status: 'rejected' }),
    'turn-preflight-rejected': ({ error }) => ({
      stage: 'model-admission',
      status: 'rejected',
      code: asText(asRecord(error).code, 'UNKNOWN'),
    }),
    'turn-funding-blocked': () => ({ stage: 'model-admission', status: 'rejected', code: 'MODEL_WALLET_INSUFFICIENT' }),
    'turn-start-wallet-rejected': () => ({
      stage: 'model-ack',
      status: 'rejected',
      code: 'MODEL_WALLET_INSUFFICIENT',
    }),
    'turn-dispatched': () => ({ stage: 'model-dispatched' }),
    'turn-ack': ({ ack }) => ({ stage: 'model-ack', taskId: asText(asRecord(ack).taskId) }),
    'turn-status': ({ status }) =>
      asRecord(status).phase === 'terminal' ? terminalFacts(asRecord(status)) : undefined,
    'cancel-requested': () => ({ stage: 'task-cancel', status: 'pending' }),
    'cancel-ack': () => ({ stage: 'task-cancel' }),
    'close-ack': ({ ack }) => ({ stage: 'task-closed', taskId: asText(asRecord(ack).taskId) }),
  }

  const journalFacts: Readonly<Record<string, (payload: UnknownRecord, runId: string) => readonly Facts[]>> = {
    'turn-result'({ id, message }, runId) {
      const turnId = asText(id)
      const calls = asList(asRecord(message).toolCalls).map(asRecord)
      const requested = calls.map((call): Facts => {
        const tool = choiceOr(call.name, TOOLS, 'unknown')
        // Later events of the call carry only its callId, so the tool's name has to be remembered
        // here for journalEvents.
        tools.set(`${runId}\0${asText(call.id)}`, tool)
        return { stage: 'tool-requested', status: 'pending', turnId, tool }
      })
      // One fact for the result comes first, then one for each call: a message with two calls
      // gives three facts and a toolCount of 2.
      return [{ stage: 'model-result', turnId, toolCount: calls.length }, ...requested]
    },
    'tool-prepared': ({ prepared }) => [{ stage: 'tool-prepared', status: timelineStatus(asRecord(prepared).status) }],
    'tool-started': () => [{ stage: 'tool-start', status: 'active' }],
    'tool-result': ({ result }) => [
      {
        stage: 'tool-result',
        status: timelineStatus(asRecord(result).status),
        effectsCommitted: asRecord(result).effects === 'committed',
      },
    ],
  }

  function journalEvents({ eventJson }: UnknownRecord, runId: string): readonly Facts[] {
    const text = asText(eventJson)
    // The first event holds the whole conversation, and tells nothing that the run's own start has not told.
    if (text.endsWith('"type":"task-started"}')) return []
    const { type, payload } = parsed(text)
    const read = journalFacts[asText(type)]
    const tool = tools.get(`${runId}\0${asText(asRecord(payload).callId)}`)
    // The remembered tool stands before the facts, so a tool that a fact names itself wins. If the
    // memory has dropped the call, the fact is told without a tool.
    return read?.(asRecord(payload), runId).map((facts) => ({ ...(tool && { tool }), ...facts })) ?? []
  }

  // The keys are the stores' method names. A renamed method finds no reader here and vanishes from
  // the timeline without an error.
  const READERS: Readonly<Record<string, Reader>> = {
    createAndBindRun: () => [{ stage: 'run-start', status: 'active' }],
    requestStop: ({ stop }) => [
      { stage: 'run-stop', status: 'pending', code: asRecord(stop).reason === 'user' ? 'USER_STOP' : 'UNKNOWN' },
    ],
    settleRunAndThread: ({ terminal }) => settled(terminal),
    settleTerminal: ({ terminal }) => settled(terminal),
    prepareHarnessModelTurn: ({ dataJson }) => [
      { stage: 'model-prepared', inputBytes: Buffer.byteLength(asText(dataJson)) },
    ],
    appendHarnessEvent: (input, _result, runId) => journalEvents(input, runId),
    appendHarnessModelSession({ eventJson }, _result, runId) {
      const text = asText(eventJson)
      // Canonical text: its members stand in the order of their names.
      if (text.endsWith('"type":"stream-events"}')) {
        // Takes the turn from the start of the text without parsing it, since streamFacts may drop
        // the whole batch. An id with an escaped character does not match and becomes an empty
        // text.
        const turnId = /^\{"localTurnId":"([^"\\]*)"/.exec(text)?.[1] ?? ''
        return streamFacts(runId, turnId, text)
      }
      const event = parsed(text)
      const facts = sessionFacts[asText(event.type)]?.(event)
      // Types without an entry, and a turn-status that is not terminal, give nothing.
      return facts ? [{ ...(event.localTurnId !== undefined && { turnId: asText(event.localTurnId) }), ...facts }] : []
    },
    modelObservationFailure: ({ turnId }) => [{ stage: 'model-observed', turnId: asText(turnId) }],
  }

  const settled = (terminal: unknown): readonly Facts[] => {
    const { status, reasonCode } = asRecord(terminal)
    // A reason outside the fixed list is left out rather than copied, so free text from a store
    // does not get into the timeline.
    const isKnown = isOneOf(reasonCode, CODES)
    return [{ stage: 'run-terminal', status: timelineStatus(status), ...(isKnown && { code: reasonCode }) }]
  }

  return function projectStoreObservation(observation: AssistantStoreObservation): readonly TimelineInput[] {
    const { method, error } = observation
    // Own members only: a method called 'toString' would otherwise find the inherited function.
    const read = Object.hasOwn(READERS, method) ? READERS[method] : undefined
    const code = errorCode(error)
    // Whoever wrote at the same time was faster: the same call follows again.
    if (!read || code?.endsWith('_CONFLICT')) return []
    const input = asRecord(observation.input)
    const result = asRecord(observation.result)
    // A repeated write was already told when it first succeeded.
    if (result.duplicate === true) return []
    // Calls that pass a whole run have the scope inside it, the others have it directly in the
    // input.
    const scope = asRecord(input.scope ?? asRecord(input.run).scope)
    const runId = asText(scope.runId)
    if (!runId) return []
    // Spread after the facts below, so an error overrules both: a cancel-requested that could not
    // be written is told as 'failed' with the error's code, not as 'pending'.
    const failure = error === undefined ? {} : { status: 'failed' as const, code: code ?? 'UNKNOWN' }
    return read(input, result, runId).map((facts) => ({
      status: 'completed',
      source: 'main',
      ...facts,
      ...failure,
      runId,
    }))
  }
}
