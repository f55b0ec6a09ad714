/*
 * Builds stored runs with small fixed values and digests computed by the same functions the real
 * code uses. testMoveRun and testAnswerRun both extend startedRun and spread the test's own fields
 * last, so a test can override anything. testHarnessRun is independent of them and returns a
 * record of another shape.
 */
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { boundedContextDigest, moveActionDigest, moveContextDigest, streamContentDigest } from './run-digests.ts'
import type { MoveTarget, ThreadKernelRun, VisibleStream } from './types.ts'

// Stored runs for tests.

interface TestRun {
  readonly runId?: string
  readonly createdAt?: number
  /**
   * Replaces top-level fields whole, without merging: passing a new action drops all its default
   * fields. Digests are computed before this spread, so a test that changes what they cover must
   * supply matching ones.
   */
  readonly fields?: object
}

/**
 * One createdAt feeds the run, its updatedAt and its first event, and one runId feeds the run, its
 * scope and the event id, so these always agree. Every run lands in thread 't', so several runs in
 * one store need different runIds and compete for the same thread's places.
 */
function startedRun(canvas: CanvasScope, { createdAt = 1, runId = 'run' }: TestRun) {
  return {
    version: 2,
    runId,
    scope: { ...canvas, threadId: 't', runId },
    createdAt,
    updatedAt: createdAt,
    goalSummary: '向右移动',
    sourceRequestId: 'request',
    events: [{ sequence: 1, at: createdAt, kind: 'created', eventId: `${runId}:event:1:created` }],
  } as const
}

/** A run that waits until the user lets it move the selected text. */
export function testMoveRun(canvas: CanvasScope, target: MoveTarget, run: TestRun = {}): ThreadKernelRun {
  const started = startedRun(canvas, run)
  const { scope } = started
  // Built ahead of the run because the confirmation's actionDigest is computed from this same
  // context.
  const context = {
    workflowScopeKey: canvas.workflowScopeKey,
    capturedAt: 1,
    selectedNodeIds: [target.nodeId],
    target,
    contextDigest: moveContextDigest(scope, target),
  }
  // The expected position follows from the target: with beforeX 100 and beforeY 20 the action
  // expects 140 and 20.
  return {
    ...started,
    kind: 'move-selected-text-right-40',
    status: 'waiting-confirmation',
    context,
    action: {
      actionId: 'a',
      actionType: 'v2_move_node',
      deltaX: 40,
      deltaY: 0,
      risk: 'low-risk-organize',
      targetNodeId: target.nodeId,
      expectedAfterX: target.beforeX + 40,
      expectedAfterY: target.beforeY,
      executionKey: 'e',
      state: 'prepared',
    },
    confirmation: {
      confirmationId: 'c',
      mode: 'ask-each-step',
      status: 'pending',
      actionDigest: moveActionDigest(scope, 'a', context),
    },
    ...run.fields,
  }
}

/** A run that answers, with what it has shown so far. */
export function testAnswerRun(
  canvas: CanvasScope,
  shown: Pick<VisibleStream, 'status' | 'text'> & Partial<VisibleStream>,
  run: TestRun = {},
): ThreadKernelRun {
  const started = startedRun(canvas, run)
  const { createdAt, scope, sourceRequestId } = started
  // streamId is taken out of shown first because the digest covers it; a default used only inside
  // the stream would leave the two apart.
  const { streamId = 'stream', text } = shown
  // The spread of shown comes last, so its status and text complete the stream and any default can
  // be overridden, even contentDigest when a test needs a mismatch.
  const stream: VisibleStream = {
    streamId,
    requestId: sourceRequestId,
    scope,
    channel: 'answer',
    source: 'model',
    capability: 'streaming',
    acceptedSequence: 1,
    contentDigest: streamContentDigest(scope, { streamId, text }),
    startedAt: createdAt,
    updatedAt: createdAt,
    ...shown,
  }
  const contextDigest = boundedContextDigest(scope)
  const { workflowScopeKey } = canvas
  return {
    ...started,
    kind: 'bounded-assistant-task',
    status: 'answering',
    context: { workflowScopeKey, capturedAt: 1, selectedNodeIds: [], contextDigest },
    visibleStreams: [stream],
    ...run.fields,
  }
}

/** The page's copy of a loop run, as it is stored. */
export function testHarnessRun(selectedTargetIds: readonly string[] = []) {
  // Each call makes fresh steps, so a test may change one record without touching another.
  const step = (stepId: string) => ({ stepId, purpose: 'p', status: 'pending', riskClass: 'read-only', updatedAt: 1 })
  return {
    version: 1,
    runId: 'r',
    workflowScopeKey: 'k',
    kind: 'model-task',
    status: 'running',
    planRevision: 1,
    createdAt: 1,
    updatedAt: 1,
    steps: ['a', 'b', 'c', 'd'].map(step),
    goal: { goalId: 'g', goalVersion: 1, sourceRequestId: 's', summary: '画猫', createdAt: 1, workflowScopeKey: 'k' },
    context: { contextRevision: 1, capturedAt: 1, projectUpdatedAt: 0, workflowScopeKey: 'k', selectedTargetIds },
    budget: {
      deadlineAt: 9,
      maxActionBatches: 1,
      maxCostBearingActions: 0,
      maxModelTurns: 2,
      maxPlanSteps: 3,
      maxRecoveryAttempts: 1,
    },
    usage: { actionBatches: 0, costBearingActions: 0, modelTurns: 2, recoveryAttempts: 0 },
  }
}
