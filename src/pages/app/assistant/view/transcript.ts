import type { OpenThread, ProjectedMessage } from '#shared/bridge/assistant-projection.ts'
import type { SentMessage } from '../conversation/conversation.ts'

/** "unanswered": no task took this message up. "moved": one in a thread of its own did. */
export type MessageFate = 'sending' | 'taken' | 'moved' | 'unanswered'

export type TranscriptEntry =
  | {
      readonly kind: 'user'
      readonly key: string
      readonly message: SentMessage & Pick<ProjectedMessage, 'movedToThreadId'>
      readonly fate: MessageFate
    }
  | { readonly kind: 'note'; readonly key: string; readonly message: ProjectedMessage }
  | RunEntry

/** A task with its steps, what it has shown on cards, and its answer once that is there. */
export interface RunEntry {
  readonly kind: 'run'
  readonly key: string
  readonly runId: string
  /** When the user last said something to it. */
  readonly askedAt: number
  readonly answer: ProjectedMessage | null
  readonly cards: readonly ProjectedMessage[]
}

const isAnswer = ({ source, runId }: ProjectedMessage) => source === 'run-final-answer' && runId !== null
const isCard = ({ source, runId }: ProjectedMessage) => source === 'model-presentation' && runId !== null

/** What was said while a task worked, and not to it, stands below its answer; a later task follows those before it. */
function inTurn({ messages, runIds }: OpenThread): readonly ProjectedMessage[] {
  const answers = messages.flatMap((message, index) => (isAnswer(message) ? [{ runId: message.runId, index }] : []))
  const ends = new Map(answers.map(({ runId, index }) => [runId, index]))
  const floors = new Map<string, number>()
  let floor = -1
  for (const runId of runIds) {
    floors.set(runId, floor)
    floor = Math.max(floor, ends.get(runId) ?? -1)
  }
  const begun = new Set<string | null>()
  let given = 0
  const placed = messages.map((message, index) => {
    const { role, runId } = message
    if (isAnswer(message)) given += 1
    if (role !== 'user') return { message, place: index }
    const next = answers[given]
    const floorOfNone = next && begun.has(next.runId) ? next.index : -1
    begun.add(runId)
    const lowest = runId === null ? floorOfNone : (floors.get(runId) ?? -1)
    return { message, place: Math.max(index, lowest + 0.5) }
  })
  return placed.sort((a, b) => a.place - b.place).map(({ message }) => message)
}

/** Where a task stands: at its answer, or below the last message that it took up. */
function placesOfRuns(messages: readonly ProjectedMessage[]): ReadonlyMap<number, string> {
  const places = new Map<string, number>()
  const answered = new Set<string>()
  for (const [index, message] of messages.entries()) {
    const { runId } = message
    if (runId === null || (answered.has(runId) && !isAnswer(message))) continue
    if (isAnswer(message)) answered.add(runId)
    places.set(runId, index)
  }
  return new Map([...places].map(([runId, index]) => [index, runId]))
}

function fateOf(
  message: ProjectedMessage,
  messages: readonly ProjectedMessage[],
  waiting: ReadonlySet<string>,
): MessageFate {
  if (message.movedToThreadId !== undefined) return 'moved'
  if (message.runId !== null || message.source !== 'user-input' || waiting.has(message.messageId)) return 'taken'
  // Once the text was sent again, its newest copy tells what became of it.
  const later = messages.slice(messages.indexOf(message) + 1)
  return later.some(({ body, role }) => role === 'user' && body === message.body) ? 'taken' : 'unanswered'
}

const entryOf = (runId: string, messages: readonly ProjectedMessage[], answer: RunEntry['answer']): RunEntry => ({
  kind: 'run',
  key: runId,
  runId,
  askedAt: messages.findLast((message) => message.role === 'user' && message.runId === runId)?.createdAt ?? 0,
  answer,
  cards: messages.filter((message) => isCard(message) && message.runId === runId),
})

export function buildTranscript(thread: OpenThread | null, outbox: SentMessage | null): readonly TranscriptEntry[] {
  const messages = thread ? inTurn(thread) : []
  const runs = placesOfRuns(messages)
  const waiting = new Set(thread?.submissions.map(({ submissionId }) => submissionId))
  const entries = messages.flatMap((message, index): TranscriptEntry[] => {
    const runId = runs.get(index)
    const run = runId === undefined ? [] : [entryOf(runId, messages, isAnswer(message) ? message : null)]
    if (run[0]?.answer || isCard(message)) return run
    const key = message.messageId
    const own: TranscriptEntry =
      message.role === 'user'
        ? { kind: 'user', key, message, fate: fateOf(message, messages, waiting) }
        : { kind: 'note', key, message }
    return [own, ...run]
  })
  const active = thread?.activeRunId
  if (active && !entries.some((entry) => entry.kind === 'run' && entry.runId === active)) {
    entries.push(entryOf(active, messages, null))
  }
  return outbox ? [...entries, { kind: 'user', key: outbox.messageId, message: outbox, fate: 'sending' }] : entries
}
