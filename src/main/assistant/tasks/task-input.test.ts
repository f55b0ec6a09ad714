/*
 * Checks the cleaning of a model task's input against one valid sample. The first test compares
 * the whole result, and the second changes the sample one field at a time and expects a refusal.
 */
import { expect, it } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { scopeDigest, threadScope } from '#shared/kit/runtime-scopes.ts'
import { cleanAssistantModelTaskInputV1 } from './task-input.ts'

const canvas = { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k' }
const thread = { threadId: 't', title: '对话', updatedAt: 3 }
const reference = {
  schema: 'assistant-runtime-canvas-ref-v1',
  storeVersion: 1,
  scopeDigest: scopeDigest(canvas),
  activeThreadId: 't',
  threadSummaries: [thread, { ...thread, threadId: 'u' }],
}
/**
 * The spaces around the message must survive, while the path in the summary must not. The mode is
 * left out, so the result shows its default.
 */
const input = {
  scope: threadScope({ ...canvas, threadId: 't' }),
  sourceMessageId: 'm',
  userMessage: ' 写一段 ',
  attachmentRefs: ['node:a'],
  safeCanvasSummary: { summary: 'in /home/me/film.mp4' },
  canvasRuntimeReference: reference,
  capability: { answerStreaming: 'native', reasoning: 'none', toolEvents: 'none' },
}

it('keeps the words of a task, and masks what its canvas says of this machine', () => {
  expect(cleanAssistantModelTaskInputV1(input)).toEqual({
    ...input,
    assistantModeId: 'low-risk-auto',
    safeCanvasSummary: { summary: 'in [本地路径已隐藏]' },
  })
})

// Each row overrides one part of the valid sample, so nothing else can cause the refusal. Listing
// the same thread twice is refused just as leaving it out is.
it.each([
  ['complex read-only input contains unknown keys', { more: 1 }],
  ['source message id is invalid', { sourceMessageId: 'a/b' }],
  ['attachment references are invalid', { attachmentRefs: Array(33).fill('a') }],
  ['belongs to another Canvas', { canvasRuntimeReference: { ...reference, activeThreadId: 'u' } }],
  ['contain the active thread', { canvasRuntimeReference: { ...reference, threadSummaries: [thread, thread] } }],
  ['model capability is invalid', { capability: { ...input.capability, reasoning: 'much' } }],
])('refuses a task whose %s', (text, fields) => {
  // The error must contain both the message of the code and the row's own text.
  const { message } = codedError('ASSISTANT_MODEL_TASK_RUNTIME_INVALID', '')
  const clean = () => cleanAssistantModelTaskInputV1({ ...input, ...fields })
  expect(clean).toThrow(text)
  expect(clean).toThrow(message)
})
