/*
 * Grows the visible answer of a turn from its `answer_delta` events and shapes it for the page.
 * `collector` decides for each incoming event whether it is kept or marks the truncation, and
 * `apply` checks that annotation on the stored record and folds it into the turn's `publicReply`.
 * Both go through `append`, so they judge a delta by the same rule. `project` reads the state of
 * the last turn, and `format` then fits the reply to the answer's presentation.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import type { TurnEvent } from '#shared/assistant/model/wire-records.ts'
import { characters } from '#shared/assistant/presentation/fields.ts'
import { clean, MAX_CHARACTERS, type PublicReply } from '#shared/assistant/presentation/public-reply.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { HarnessModelTurnRequest, PublicReplyState, SessionTurn, StreamRecord } from '../model/types.ts'
import { harnessRegistryPolicy } from '../registry/revisions.ts'
import type { DerivedRunState } from '../runs/types.ts'
import { type AnswerPresentation, presentMainAnswer } from './answer-presentation.ts'
import { assertReceived, isLive, stillCounts, type StreamedEvent, turnMark } from './streamed-text.ts'

// The answer of a run's last turn, which the user reads while it is written.

const BLANK: PublicReplyState = Object.freeze({ text: '', truncated: false })
/**
 * Tab, line feed and carriage return lie outside the ranges, so ordinary line breaks pass.
 */
const FORBIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

function fail(reason: 'SOURCE' | 'PROOF'): never {
  throw codedError(`HARNESS_PUBLIC_REPLY_${reason}`)
}

export function enabled({ capability, registryRevision }: HarnessModelTurnRequest): boolean {
  const streams = capability.protocol === 'model-turn-v2' && capability.answerStreaming
  return streams && orNull(() => harnessRegistryPolicy(registryRevision).publicReplyStreaming) === true
}

/** The whole text is judged each time: what must not be shown may become whole only now. */
function append(reply: PublicReplyState, text: string): PublicReplyState {
  // Truncation is final: a later delta glued to the held text would hide the gap left by the
  // refused one.
  if (reply.truncated || text === '') return reply
  const joined = reply.text + text
  const isShown = orNull(
    () =>
      characters(joined) <= MAX_CHARACTERS && publicText(joined, MAX_CHARACTERS) === joined && !FORBIDDEN.test(joined),
  )
  // A refused delta is dropped whole, not cut to fit. With a limit of 10, a text of 8 and a delta
  // of 3 stay at 8, marked truncated.
  return isShown ? { text: joined, truncated: false } : { ...reply, truncated: true }
}

type Annotation = Pick<StreamRecord, 'publicReplyEvent' | 'publicReplyTruncated'>

/** For one pass over a turn's stream: what to keep of each event. */
export function collector(request: HarnessModelTurnRequest, turn: SessionTurn): (event: TurnEvent) => Annotation {
  const isEnabled = enabled(request)
  let reply = turn.publicReply ?? BLANK
  return (event) => {
    // Once truncated, later deltas get no annotation, so one pass sets the flag at most once, on
    // the refused event.
    if (!isEnabled || event.type !== 'answer_delta' || event.payload.text === '' || reply.truncated) return {}
    reply = append(reply, event.payload.text)
    return reply.truncated ? { publicReplyTruncated: true } : { publicReplyEvent: event }
  }
}

export function apply(streamed: StreamedEvent): SessionTurn {
  const { turn, request, event } = streamed
  const { publicReplyEvent: kept, publicReplyTruncated: truncated } = event
  if (kept === undefined && truncated === undefined) return turn
  // An annotation is either a kept event or a flag that is exactly `true`. Both together fail, and
  // so does a lone `false`.
  if (!enabled(request) || (kept && truncated !== undefined) || (!kept && truncated !== true)) return fail('SOURCE')
  if (kept) {
    const refuse = () => fail('PROOF')
    assertReceived(streamed, kept, { type: 'answer_delta', payload: ['text'] }, refuse)
    if (characters((kept.payload as { readonly text: string }).text) > MAX_CHARACTERS) refuse()
  }
  // Comes after the checks, so a malformed record fails even when its run has stopped.
  if (!stillCounts(streamed)) return turn
  const reply = turn.publicReply ?? BLANK
  const text = kept?.type === 'answer_delta' ? kept.payload.text : undefined
  return { ...turn, publicReply: text === undefined ? { ...reply, truncated: true } : append(reply, text) }
}

export const noteIdOf = (request: HarnessModelTurnRequest): string =>
  turnMark('main-note-', 'assistant-public-progress-v1', request)

export function project({ record, modelTurns, modelSession }: DerivedRunState): PublicReply | undefined {
  const last = modelTurns?.turns.at(-1)
  if (!record || !last || !enabled(last.request) || last.request.goalRevision !== record.goal.revision) return undefined
  const { text, truncated } = modelSession?.turns[last.request.localTurnId]?.publicReply ?? BLANK
  const message = last.completed?.result.completion.message
  // A finished message must continue what was streamed: "Hel" fits a final "Hello" but not "Hi".
  // One with tool calls is a step of the work, not an answer.
  const isAnswer = !message || (message.toolCalls.length === 0 && message.content.startsWith(text))
  if (text.trim() === '' || !isAnswer) return undefined
  return clean({
    id: turnMark('main-reply-', 'assistant-public-reply-v1', last.request),
    noteId: noteIdOf(last.request),
    text,
    truncated,
    current: isLive(record, last),
  })
}

/** The reply as the page shows it. */
export function format(
  reply: PublicReply | undefined,
  presentation: AnswerPresentation | undefined,
): PublicReply | undefined {
  if (!reply) return undefined
  // Spreading a string splits it by code points, so the cut below cannot leave half a surrogate
  // pair.
  const shown = [...presentMainAnswer(reply.text, presentation, reply.current)]
  const text = shown.slice(0, MAX_CHARACTERS).join('')
  if (text.trim() === '') return undefined
  return clean({ ...reply, text, truncated: reply.truncated || shown.length > MAX_CHARACTERS })
}
