/*
 * Pins down which drafts count as holding old conversations and which message source wins.
 */
import { expect, it } from 'vitest'
import { CANVAS_SCOPE } from './testing/stand-in-runtime.ts'
import { readOldConversations } from './old-conversations.ts'

it('finds the conversations that earlier versions left in the canvas file', () => {
  const messages = [{ id: 'm', speaker: 'user', body: '画海' }]
  const read = (draft: object, kernel?: object) => readOldConversations({ ...draft }, kernel, CANVAS_SCOPE)
  // Empty lists in both places count as nothing said.
  expect(read({ agentProjectSessions: { threads: { general: { messages: [] } } }, agentChatMessages: [] })).toBeNull()
  expect(read({ agentChatMessages: messages })).toMatchObject({ legacyUiSessions: [{ messages }], threadKernel: {} })
  // With the same messages in both places, the `general` thread wins and the flat list is dropped.
  const agentProjectSessions = { threads: { general: { messages } } }
  expect(read({ agentProjectSessions, agentChatMessages: messages })).toMatchObject({
    conversationSessions: agentProjectSessions,
    legacyUiSessions: [],
  })
  // Runs suffice without any message.
  expect(read({}, { runs: { a: {} } })).toMatchObject({ threadKernel: { runs: { a: {} } } })
})
