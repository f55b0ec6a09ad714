/*
 * Builds a user message and a freshly received submission in the same thread scope, with fixed
 * times 10 and 20. Given members are spread last, so they override the defaults, and nothing is
 * validated, which lets a test build odd records too.
 */
import { THREAD } from '../runs/testing.ts'
import type { AssistantSubmission, ThreadMessage } from './types.ts'

// Small valid records of one thread for tests to change.

export const messageOf = (messageId: string, body: string, members: Partial<ThreadMessage> = {}): ThreadMessage => ({
  schema: 'assistant-thread-message-v1',
  scope: THREAD,
  messageId,
  role: 'user',
  body,
  source: 'user-input',
  attachmentRefs: [],
  createdAt: 10,
  ...members,
})

export const submissionOf = (
  submissionId: string,
  members: Partial<AssistantSubmission> = {},
): AssistantSubmission => ({
  schema: 'assistant-submission-v1',
  scope: THREAD,
  submissionId,
  body: '再画一张',
  classification: 'pending',
  state: 'received',
  createdAt: 20,
  updatedAt: 20,
  ...members,
})
