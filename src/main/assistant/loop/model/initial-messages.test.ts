/*
 * Checks that a message from before the run is not counted as the run's own when its timestamp is
 * the later one.
 */
import { expect, it } from 'vitest'
import type { AssistantRun } from '../../records/runs/types.ts'
import { CREATION } from '../../records/runs/testing.ts'
import { messageOf } from '../../records/threads/testing.ts'
import { buildHarnessInitialMessages, type InitialMessagesInput } from './initial-messages.ts'

it('takes no earlier message for one of the run, although the clock was set back since', async () => {
  // The earlier message m0 bears the later time, so comparing times alone would mislead.
  const items = [messageOf('m0', '看看这张图', { createdAt: 9_000 }), messageOf('m1', '画海', { createdAt: 1_000 })]
  const ofRun: string[] = []
  const messages = await buildHarnessInitialMessages({
    runtimeStore: { threadStore: { readMessages: async () => ({ items }) } },
    run: CREATION as unknown as AssistantRun,
    capability: { limits: { messageCount: 9, requestJsonBytes: 9_000 } } as InitialMessagesInput['capability'],
    initialContext: {},
    contents: {
      async resolve({ messageId }, { current }) {
        if (current) ofRun.push(messageId)
        return null
      },
    },
  })
  // Two context messages and one for each history item make four; a null from resolve falls back
  // to the body text.
  expect([ofRun, messages.length]).toEqual([['m1'], 4])
})
