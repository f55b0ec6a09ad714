/*
 * Collects the model's reasoning while a turn streams and projects it as rows for the page.
 * `collector` marks each incoming event as kept or omitted, and `apply` verifies the mark and
 * feeds the kept text through the thought filter into the turn's `userThoughts`. `project` prefers
 * a turn's progress note, then the filtered summary of its completed message, then the streamed
 * text. The amount received is counted on both sides against the same limit, and the module's
 * single mutable state is a cache of filtered summaries.
 */
import type { TurnEvent } from '#shared/assistant/model/wire-records.ts'
import { utf8Length } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { MAX_THOUGHTS } from '#shared/assistant/presentation/user-thoughts.ts'
import type {
  HarnessModelTurnRequest,
  ModelTurnRecord,
  SessionTurn,
  StreamRecord,
  TurnThoughts,
} from '../model/types.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { DerivedRunState } from '../runs/types.ts'
import { projectPublicProgressNotes } from './public-progress.ts'
import {
  assertReceived,
  isLive,
  isOver,
  stillCounts,
  type StreamedEvent,
  turnMark,
  turnOrdinals,
} from './streamed-text.ts'
import { append, appendSummary, empty, filter, MAX_RECEIVED } from './thought-filter.ts'

// What the model considers, turn by turn. Only a summary made for readers is ever shown, and of that only what the
// filter lets through.

const MAX_EVENT_BYTES = 12_288
const MAX_CACHED = 128

const FRESH: TurnThoughts = Object.freeze({ ...empty, received: 0 })

function fail(reason: 'SOURCE' | 'PROOF' | 'LIMIT'): never {
  throw codedError(`HARNESS_USER_THOUGHT_${reason}`)
}

/**
 * Native reasoning is collected and counted as well, although `textOf` shows nothing of it.
 */
export function enabled({ capability, registryRevision }: HarnessModelTurnRequest): boolean {
  const reasons = capability.protocol === 'model-turn-v2' && isOneOf(capability.reasoning, ['native', 'summary'])
  return reasons && orNull(() => harnessRegistryPolicy(registryRevision).userThoughtDetails) === true
}

type Annotation = Pick<StreamRecord, 'thoughtEvent' | 'thoughtOmitted'>

/** For one pass over a turn's stream: what to keep of each event. */
export function collector(request: HarnessModelTurnRequest, turn: SessionTurn): (event: TurnEvent) => Annotation {
  const isEnabled = enabled(request)
  let received = turn.userThoughts?.received ?? 0
  return (event) => {
    if (!isEnabled || event.type !== 'reasoning_delta' || event.payload.text === '' || received > MAX_RECEIVED)
      return {}
    // An event that is too large pushes the count past the limit, so it and the reasoning after it
    // are left out.
    const isTooLarge = utf8Length(canonicalJson(event)) > MAX_EVENT_BYTES
    received = isTooLarge ? MAX_RECEIVED + 1 : received + event.payload.text.length
    // A total of exactly 131,072 is still kept. At 131,000, a delta of 100 is omitted whole, and
    // later deltas get no annotation.
    return received > MAX_RECEIVED ? { thoughtOmitted: true } : { thoughtEvent: event }
  }
}

export function apply(streamed: StreamedEvent): SessionTurn {
  const { turn, request, event, run } = streamed
  const { thoughtEvent: kept, thoughtOmitted: omitted } = event
  const thoughts = turn.userThoughts
  if (kept === undefined && omitted === undefined) {
    if (!event.terminal || !thoughts || isOver(run)) return turn
    // The end of the stream also ends the last paragraph, so what was pending is judged now.
    // `append` returns no new count, hence the spread of `thoughts` before it.
    return { ...turn, userThoughts: { ...thoughts, ...append(thoughts, '', true) } }
  }
  if (!enabled(request) || (kept && omitted !== undefined) || (!kept && omitted !== true)) return fail('SOURCE')
  const { reasoning } = request.capability
  const delta = kept?.type === 'reasoning_delta' ? kept.payload : undefined
  if (kept) {
    assertReceived(streamed, kept, { type: 'reasoning_delta', payload: ['mode', 'text'] }, () => fail('PROOF'))
    // The event's mode must be the one the request asked for; a native delta in a summary turn
    // fails.
    if (delta?.mode !== reasoning || delta.text.length > MAX_RECEIVED) fail('PROOF')
  }
  if (!stillCounts(streamed)) return turn
  const held = thoughts ?? FRESH
  // Text already let through stays, while `full` stops the filter and the raised count stops a
  // later `collector`.
  if (!delta) return { ...turn, userThoughts: { ...held, pending: '', full: true, received: MAX_RECEIVED + 1 } }
  const received = held.received + delta.text.length
  // `collector` would have marked such an event as omitted, so a kept one beyond the limit
  // contradicts it.
  if (received > MAX_RECEIVED) fail('LIMIT')
  const add = reasoning === 'summary' ? appendSummary : append
  return { ...turn, userThoughts: { ...held, ...add(held, delta.text), received } }
}

export interface ThoughtRow {
  readonly id: string
  /** Where its turn began in the journal. */
  readonly ordinal: number
  readonly text: string
  readonly current: boolean
}

/** Filtering a long text takes a while, and a page reads its run again and again. */
const filtered = new Map<string, string>()

function completedThought({ request, completed }: ModelTurnRecord): string {
  const { message } = completed!.result.completion
  if (message.reasoning?.mode !== 'summary') return ''
  // Both digests are part of the key, so a different completion of the same request is filtered
  // afresh.
  const key = `${request.requestDigest}:${completed!.result.completionDigest}`
  const known = filtered.get(key)
  // An empty text is a valid cached result, so the test is for `undefined`.
  if (known !== undefined) return known
  const text = filter(message.reasoning.text)
  // A map lists its keys in order of insertion, so the entry stored first goes; reading an entry
  // does not renew it.
  if (filtered.size >= MAX_CACHED) filtered.delete(filtered.keys().next().value!)
  filtered.set(key, text)
  return text
}

export function project(derived: DerivedRunState): readonly ThoughtRow[] {
  const { record, modelTurns, modelSession } = derived
  if (record?.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return []
  const notes = new Map(projectPublicProgressNotes(derived)?.map(({ ordinal, text }) => [ordinal, text]))
  const ordinals = turnOrdinals(derived)

  function textOf(turn: ModelTurnRecord): string {
    const { capability, localTurnId } = turn.request
    if (capability.reasoning !== 'summary') return ''
    // After a stop the completed message is passed over in favour of what had been streamed until
    // then.
    const isAnswered = turn.completed && !record.stopIntent
    return isAnswered ? completedThought(turn) : (modelSession?.turns[localTurnId]?.userThoughts?.text ?? '')
  }

  // The cut comes before the filtering, so turns without a row also use up places.
  return (modelTurns?.turns ?? []).slice(-MAX_THOUGHTS).flatMap((turn): readonly ThoughtRow[] => {
    const { request } = turn
    const ordinal = ordinals.get(request.localTurnId)
    if (request.goalRevision !== record.goal.revision || ordinal === undefined) return []
    const text = notes.get(ordinal) ?? textOf(turn)
    if (text === '') return []
    // The stream can be over before the completion is recorded; the row stops being current at the
    // earlier of the two.
    const hasEnded = modelSession?.turns[request.localTurnId]?.terminal !== undefined
    const id = turnMark('main-thought-', 'assistant-user-thought-v1', request)
    return [{ id, ordinal, text, current: isLive(record, turn) && !hasEnded }]
  })
}
