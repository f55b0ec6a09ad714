/*
 * Turns a scope and the parts bound to it into digests. Each purpose has its own versioned domain
 * name, which goes into the digest call beside the parts. Contexts pass a flat list, while actions
 * and streams pass an object with the whole scope.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MoveTarget, RunContext, VisibleStream } from './types.ts'

// Writers and readers of the run store use these alike: a run whose digests differ reads as damaged and is dropped.

type RunDigestDomain = 'context' | 'provider-visible-stream' | 'stop'

export const runStoreDigest = (domain: RunDigestDomain, parts: readonly (string | number)[]): string =>
  digest(`assistant-run-store-${domain}-v1`, parts)

/**
 * The order counts: moving, adding or dropping an entry changes the context digests, and runs
 * already stored would be refused.
 */
const scopeParts = (scope: RunScope) => [
  scope.workspaceId,
  scope.projectId,
  scope.canvasId,
  scope.workflowScopeKey,
  scope.threadId,
  scope.runId,
]

export const boundedContextDigest = (scope: RunScope): string =>
  runStoreDigest('context', [...scopeParts(scope), 'bounded-assistant-task'])

/**
 * The closing 40 and 0 equal the deltaX and deltaY that readAction demands, so the two places have
 * to change together.
 */
export const moveContextDigest = (scope: RunScope, { nodeId, nodeType, beforeX, beforeY }: MoveTarget): string =>
  runStoreDigest('context', [...scopeParts(scope), nodeId, nodeType, beforeX, beforeY, 40, 0])

export const moveActionDigest = (scope: RunScope, actionId: string, { contextDigest }: RunContext): string =>
  digest('assistant-run-store-action-v1', { scope, actionId, contextDigest })

export const streamContentDigest = (scope: RunScope, { streamId, text }: Pick<VisibleStream, 'streamId' | 'text'>) =>
  digest('assistant-run-store-stream-v1', { scope, streamId, text })
