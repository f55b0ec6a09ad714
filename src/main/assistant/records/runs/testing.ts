/*
 * Builds a thread scope, a run scope that extends it by a run id, and a creation record that holds
 * this run scope, so the three agree on their ids.
 */
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { RunCreation } from './types.ts'

// Small valid records of one run for tests to change.

export const THREAD: ThreadScope = {
  workspaceId: 'workspace',
  projectId: 'project',
  canvasId: 'canvas',
  workflowScopeKey: 'workflow',
  threadId: 'thread-1',
}
export const RUN: RunScope = { ...THREAD, runId: 'run-1' }

export const CREATION: RunCreation = {
  scope: RUN,
  kind: 'model-task',
  goal: { revision: 1, summary: '画海', sourceMessageId: 'm1' },
  createdAt: 1000,
  runtimeProtocol: 'main-harness-v1',
}
