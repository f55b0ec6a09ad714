/*
 * Checks in which order buildTranscript puts messages and runs, and where cards end up. The table
 * gives messages in stored order with the run they belong to, and the ids expected on screen; the
 * outbox stays null, so nothing here is being sent.
 */
import { expect, it } from 'vitest'
import type { ProjectedMessage } from '#shared/bridge/assistant-projection.ts'
import { openThread } from '../testing/stand-in-runtime.ts'
import { buildTranscript } from './transcript.ts'

function messageOf(messageId: string, runId: string | null): ProjectedMessage {
  // The id decides the role: 'answer 1' becomes the final answer of its run, while 'first' or
  // 'waiting' becomes input of the user.
  const isAnswer = messageId.startsWith('answer')
  const origin = isAnswer
    ? ({ role: 'assistant', source: 'run-final-answer' } as const)
    : ({ role: 'user', source: 'user-input' } as const)
  // All messages share one time, so the order can come only from their position in the list and
  // from runIds.
  return { messageId, runId, body: messageId, attachmentRefs: [], createdAt: 1, ...origin }
}

// In the first case 'second' has index 1, but the answer of r1 before it in turn has index 2, so
// it is placed at 2.5; 'third' moves from 3 to 4.5 in the same way, below 'answer 2'.
it.each<[string, [string, string | null][], string[]]>([
  [
    'the next tasks below the answer of the one before',
    [
      ['first', 'r1'],
      ['second', 'r2'],
      ['answer 1', 'r1'],
      ['third', 'r3'],
      ['answer 2', 'r2'],
      ['answer 3', 'r3'],
    ],
    ['first', 'answer 1', 'second', 'answer 2', 'third', 'answer 3'],
  ],
  [
    'tasks that were queued together, and one that was withdrawn',
    [
      ['first', 'r1'],
      ['second', 'r2'],
      ['withdrawn', null],
      ['third', 'r3'],
      ['answer 1', 'r1'],
      ['answer 2', 'r2'],
      ['answer 3', 'r3'],
    ],
    ['first', 'answer 1', 'second', 'withdrawn', 'answer 2', 'third', 'answer 3'],
  ],
  [
    'a message whose start failed where it was sent',
    [
      ['failed', null],
      ['first', 'r1'],
      ['answer 1', 'r1'],
    ],
    ['failed', 'first', 'answer 1'],
  ],
  [
    'what still waits below the answer, and what steered above it',
    [
      ['first', 'r1'],
      ['steering', 'r1'],
      ['waiting', null],
      ['answer 1', 'r1'],
    ],
    ['first', 'steering', 'answer 1', 'waiting'],
  ],
])('shows %s', (_name, said, shown) => {
  const messages = said.map(([messageId, runId]) => messageOf(messageId, runId))
  const entries = buildTranscript(openThread('t1', { messages, runIds: ['r1', 'r2', 'r3'] }), null)
  // An answered run goes by the id of its answer; one without an answer would give undefined and
  // fail the comparison.
  const names = entries.map((entry) => (entry.kind === 'run' ? entry.answer?.messageId : entry.message.messageId))
  expect(names).toEqual(shown)
})

it('what a task shows on cards stands with its answer, and before that with its steps', () => {
  const card = { ...messageOf('card', 'r1'), role: 'assistant', source: 'model-presentation', body: '' } as const
  const asked = messageOf('asked', 'r1')
  for (const answer of [[], [messageOf('answer', 'r1')]]) {
    const thread = openThread('t1', { messages: [asked, card, ...answer], runIds: ['r1'], activeRunId: 'r1' })
    const run = { kind: 'run', runId: 'r1', answer: answer[0] ?? null, cards: [card] }
    // The length of the array is compared too, so a card that also got an entry of its own would
    // fail here.
    expect(buildTranscript(thread, null)).toMatchObject([{ kind: 'user', message: asked }, run])
  }
})
