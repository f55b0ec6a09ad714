/*
 * Checks when the canvas writes of a task count as done. The table builds small journal states by
 * hand, one call to a turn, and asks only for the verdict. The last test creates a real prompt
 * observation instead, because that verdict depends on whether observation and result belong
 * together, and then alters one part at a time.
 */
import { expect, it, test } from 'vitest'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import {
  createPromptObservation,
  promptObservationResult,
  verifyPromptObservation,
} from '../observations/prompt-observation.ts'
import { hasCompletedCanvasWrites } from './business-outcome.ts'
import type { HarnessJournalState } from './types.ts'

const node = (character: string) => `node-${character.repeat(64)}`
const rejected = { status: 'rejected', effects: 'none' }
const committed = { status: 'completed', effects: 'committed' }
/**
 * Completed but without effects, which does not count by itself: the judged code wants a further
 * sign that fits the tool, such as `layoutOutcome`.
 */
const unchanged = (outcome: object) => ({ status: 'completed', effects: 'none', ...outcome })

interface Call {
  readonly name: string
  readonly args?: object
  readonly result: object
  readonly prepared?: object
}

/** The calls of one turn each, in order; a goal may have been applied after one of them. */
function hasCompleted(calls: readonly Call[], appliedAfter?: number): boolean {
  const turns = calls.map(({ name, args = {} }, index) => ({
    id: `turn-${index}`,
    response: { toolCalls: [{ id: `c${index}`, name, args }] },
  }))
  // A call counts as started unless the case gives it a preparation.
  const known = calls.map(({ result, prepared }, index) => [
    `c${index}`,
    { callId: `c${index}`, started: !prepared, prepared, result },
  ])
  // Compared with undefined because 0 is a real index: it places the goal after `turn-0`, so
  // counting begins at `turn-1`.
  const goalApplications =
    appliedAfter === undefined ? [] : [{ afterTurnId: `turn-${appliedAfter}`, sourceMessageId: 'm2' }]
  const state = { turns, toolCalls: Object.fromEntries(known), goalApplications }
  return hasCompletedCanvasWrites(state as unknown as HarnessJournalState)
}

/**
 * Without a node the arguments are empty, and the call has no target that a later one could match.
 */
const append = (nodeRef: string | undefined, result: object): Call => ({
  name: 'canvas_append_text',
  args: nodeRef ? { nodeRef } : {},
  result,
})
const A = node('a')
const B = node('b')
/**
 * The target is always B, so the source alone decides whether two calls concern the same link.
 */
const connect = (sourceRef: string, result: object): Call => ({
  name: 'canvas_connect',
  args: { operation: 'connect', sourceRef, targetRef: B },
  result,
})

// The optional last member is the index of the turn after which a goal was applied. The calls "A
// rejected, B committed" stand here twice: they fail without a goal, and pass with a goal after
// turn 0, because the failure then belongs to the earlier goal.
it.each<[string, readonly Call[], boolean, number?]>([
  ['only reads', [{ name: 'canvas_find_nodes', result: rejected }], true],
  ['a failure that was made good', [append(A, rejected), append(A, committed)], true],
  ['a success elsewhere', [append(A, rejected), append(B, committed)], false],
  ['a success that was followed by a failure', [append(A, committed), append(A, rejected)], false],
  ['a failure without a target, made good', [append(undefined, rejected), append(A, committed)], true],
  ['a failure before the goal changed', [append(A, rejected), append(B, committed)], true, 0],
  [
    'a layout that was right already',
    [{ name: 'canvas_layout', result: unchanged({ layoutOutcome: 'unchanged' }) }],
    true,
  ],
  ['a link that stood already', [connect(A, unchanged({ graphOutcome: 'unchanged' }))], true],
  ['another link than the one that failed', [connect(A, rejected), connect(B, committed)], false],
  ['a write without effects', [append(A, unchanged({}))], false],
])('judges %s', (_, calls, isCompleted, appliedAfter) => {
  expect(hasCompleted(calls, appliedAfter)).toBe(isCompleted)
})

test('a prompt that stood already counts when its observation is whole', () => {
  const body = {
    schema: 'assistant-main-tool-source-v1',
    toolName: 'canvas_write_prompt',
    registryRevision: 'main-canvas-tools-v60',
    arguments: { nodeRef: A, prompt: 'A red\nhouse' },
  }
  // The digest is made after the changes, so an altered source is still sealed correctly and a
  // refusal must come from its content.
  const seal = (changes: object) => {
    const sealed = { ...body, ...changes }
    return { ...sealed, sourceDigest: digest(body.schema, sealed) } as unknown as ToolSource
  }
  const observe = (changes: object = {}) =>
    createPromptObservation({
      source: seal(changes),
      capture: { source: { readAt: 5 } },
      nodeId: 'n1',
      target: { descriptor: { title: 'House' } },
    })
  const observation = observe()
  const result = promptObservationResult(observation)
  const call = { name: 'canvas_write_prompt', args: { nodeRef: A }, result, prepared: { plan: observation } }
  // The result reports no new write, so the verdict rests on the observation kept as the call's
  // plan.
  expect(hasCompleted([call])).toBe(true)
  // One changed field on either side is enough to part them: another time in the observation, or a
  // single space added to the result's content.
  expect(verifyPromptObservation({ ...observation, observedAt: 6 }, result)).toBe(false)
  expect(verifyPromptObservation(observation, { ...result, content: `${result.content} ` })).toBe(false)
  // An empty text, 16,001 characters and a form feed are each refused at creation, whereas the
  // line break in the prompt above is accepted.
  for (const prompt of ['', 'a'.repeat(16_001), 'a\fb']) {
    expect(() => observe({ arguments: { nodeRef: A, prompt } })).toThrow('MAIN_MUTATION_OBSERVATION_INVALID')
  }
  // The prompt is the valid one again, so the refusal comes from the registry revision.
  expect(() => observe({ registryRevision: 'main-canvas-tools-v40' })).toThrow('MAIN_MUTATION_OBSERVATION_INVALID')
})
