/*
 * Checks both payload mutations: the update time that must move forward, the answer that replaces
 * its placeholder, the separate threads of the roles, and the refusals. The agent tests share one
 * valid `turn` and vary it, so a refusal can be traced to the field that was changed.
 */
import { expect, it } from 'vitest'
import { testCanvas } from '../testing.ts'
import { applyDetachedAgentTurnMutation, applyWorkflowMetadataMutation } from './payload-mutations.ts'

const said = (id: string, speaker = 'agent') => ({ id, speaker, body: id })
const turn = {
  workflowId: 'a',
  roleId: 'general',
  assistantId: 'assistant',
  statusMessageId: 'status',
  userMessage: said('question', 'user'),
  message: said('answer'),
}

it('moves the time of a renamed canvas forward even when the clock is behind', () => {
  const canvas = testCanvas('a', {}, { updatedAt: 5_000 })
  // The stored 5,000 plus 1 beats both the clock at 4,000 and the requested 3,000.
  const renamed = applyWorkflowMetadataMutation(canvas, { workflowId: 'a', title: 'x', updatedAt: 3_000 }, 4_000)
  expect(renamed.workflow.updatedAt).toBe(5_001)
})

it('puts the answer in the place of its placeholder, once, starting from the old message list', () => {
  // There are no sessions yet, so the general thread starts from this list, and the null drops
  // out. The first pass puts the answer at index 1, where `status` stood; the second finds the
  // question present and replaces the answer at that same index.
  const old = testCanvas('a', { agentChatMessages: [turn.userMessage, said('status'), null, said('later')] })
  const { draft } = applyDetachedAgentTurnMutation(applyDetachedAgentTurnMutation(old, turn), turn)
  const messages = [turn.userMessage, turn.message, said('later')]
  expect(draft).toMatchObject({
    agentChatMessages: messages,
    agentProjectSessions: {
      activeRoleId: 'general',
      assistantModeId: 'ask-each-step',
      threads: { general: { messages } },
    },
  })
})

it('keeps the turn of another role out of the general messages', () => {
  const old = testCanvas('a', { agentChatMessages: [said('general')] })
  // The director's thread starts empty: only the general role takes over the old message list.
  expect(applyDetachedAgentTurnMutation(old, { ...turn, roleId: 'director' }).draft).toMatchObject({
    agentChatMessages: [said('general')],
    agentProjectSessions: { threads: { director: { messages: [turn.userMessage, turn.message] } } },
  })
})

it.each([
  [{ roleId: ' ' }, '助手角色无效。'],
  [{ userMessage: null }, '用户消息身份无效。'],
  [{ message: said('answer', 'system') }, '助手消息角色无效。'],
  [{ message: { ...said('answer'), body: 'x'.repeat(2_097_152) } }, '助手消息过大。'],
])('refuses bad turn %#', (change, refusal) => {
  // The oversized body alone is exactly at the limit; the JSON around it takes the message over.
  expect(() => applyDetachedAgentTurnMutation(testCanvas(), { ...turn, ...change })).toThrow(refusal)
})
