/*
 * These tests run a real node applier through applyToCandidate with a wrapper that records each
 * context it is given. They check that the dry run and the real run get the same inputs, and that
 * a throw in either run leaves the draft untouched.
 */
import { expect, it, vi } from 'vitest'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { testCanvasHost } from '../../gateway/testing.ts'
import { actionAppliers } from '../appliers/action-appliers.ts'
import type { ActionApplier, ActionContext } from '../types.ts'
import { applyToCandidate } from './candidate.ts'

const draft = testDraft({ nodes: [testNode('text', 'a')] })
const create: AssistantCanvasAction = { type: 'v2_create_node', kind: 'text', text: '雨夜' }

function applyWatched(watch: (context: ActionContext) => void, actions = [create]) {
  const seen: ActionContext[] = []
  // The x value is the number of applier calls so far: a second reading after the dry run would
  // give 1 instead of 0 and show up in the test.
  const getInsertionPoint = vi.fn(() => ({ x: seen.length, y: 0 }))
  const applier: ActionApplier = (action, state, context) => {
    seen.push(context)
    watch(context)
    return actionAppliers.v2_create_node(action as never, state, context)
  }
  const appliers = { ...actionAppliers, v2_create_node: applier }
  const host = { ...testCanvasHost(draft).host, getInsertionPoint, getCurrentCanvasTargetIds: () => ['a'] }
  return { seen, candidate: applyToCandidate({ appliers, host }, draft, actions, '') }
}

it('is tried first with the same place and the same new ids', () => {
  const made: string[] = []
  const { candidate, seen } = applyWatched(({ createId }) => made.push(createId('note')))
  expect(seen.map(({ insertionPoint, isDryRun }) => [isDryRun, insertionPoint!.x])).toEqual([
    [true, 0],
    [false, 0],
  ])
  expect(made[0]).toBe(made[1])
  // The selection helps to find nodes; the draft keeps its own marks.
  expect(seen[0]!.draft.nodes[0]!.selected).toBe(true)
  // Two nodes are expected, the old one and the new one, and neither keeps the mark that the
  // applier saw.
  expect(candidate.draft.nodes.map(({ selected }) => selected)).toEqual([undefined, undefined])
  // One entry, although the applier ran twice: what the dry run logged is dropped.
  expect(candidate.draft.assistantActionLog).toMatchObject([{ actionType: 'v2_create_node', targets: ['文本2'] }])
})

it.each([
  [true, '执行前检查没有完成。'],
  [false, '执行时出现问题，整组动作已停止。'],
])('an applier that throws stops the batch (dry run: %s)', (inDryRun, summary) => {
  const fail = ({ isDryRun }: ActionContext) => {
    if (isDryRun === inDryRun) throw new Error('broken')
  }
  const { candidate } = applyWatched(fail, [create, create])
  expect(candidate.result.summaries).toEqual([summary])
  // The very same object is expected, not an equal copy.
  expect(candidate.draft).toBe(draft)
})
