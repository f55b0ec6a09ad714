/*
 * Pins down what a task's first turn is told of the canvas, what is cut or masked, and what is
 * refused, using one summary of 30 nodes and small variations of it.
 */
import { expect, it, test } from 'vitest'
import { harnessInitialContext } from './initial-context.ts'
import { label, workspaceFacts, workspaceLocation } from './workspace-facts.ts'

const REVISION = 'main-canvas-tools-v60'

/**
 * Node 3 has an empty name, so its alias must stand in; nodes 24 and 27 are selected far down the
 * list, so that moving them to the front shows.
 */
const nodes = Array.from({ length: 30 }, (_, index) => ({
  displayName: index === 3 ? '' : `N${index}`,
  alias: `图片${index}`,
  kind: 'image',
  selected: index === 24 || index === 27,
  status: 'ready',
  contentSignal: 'a'.repeat(200),
}))
/**
 * An edge count of 2.5 is no whole number: it must become null in the facts and vanish from the
 * overview.
 */
const summary = {
  summary: '画布上有 30 个节点。',
  selectedNodeCount: 2,
  canvasOverview: {
    nodeCount: 30,
    edgeCount: 2.5,
    nodes,
    typeCounts: [{ type: 'image', count: 30 }],
    truncated: false,
  },
}

test('a task starts with a bounded picture of the canvas, the selected nodes first', () => {
  const context = harnessInitialContext(summary, REVISION)
  const facts = context.workspaceFacts as ReturnType<typeof workspaceFacts>
  const titles = (facts.nodes as { title: string }[]).map(({ title }) => title)
  expect(titles).toEqual(['N24', 'N27', 'N0', 'N1', 'N2', '图片3', 'N4', 'N5', 'N6', 'N7', 'N8', 'N9'])
  // Twelve of 30 nodes are listed, so truncated turns true although the input said false.
  expect(facts).toMatchObject({ nodeCount: 30, edgeCount: null, selectedNodeCount: 2, truncated: true })
  expect(context.canvasOverview).toEqual({ nodeCount: 30 })
  expect(harnessInitialContext(context, REVISION)).toEqual(context)
  expect(harnessInitialContext({}, 'main-canvas-tools-v2')).toEqual({ summary: '', canvasOverview: {} })
})

it.each([
  [{ nodeCount: 2, nodes: nodes.slice(0, 2) }, false],
  [{ nodeCount: 3, nodes: nodes.slice(0, 2) }, true],
])('says whether it left anything out', (canvasOverview, truncated) => {
  expect(workspaceFacts({ canvasOverview })).toMatchObject({ truncated })
})

it('refuses more than it would write, and hides where a file lies', () => {
  const facts = workspaceFacts(summary)
  // Twelve nodes and one more make thirteen, which must throw instead of being cut back to twelve.
  const tooMany = { ...facts, nodes: [...(facts.nodes as object[]), {}] }
  expect(() => workspaceFacts({ workspaceFacts: tooMany })).toThrow('HARNESS_WORKSPACE_FACTS_INVALID')
  const owner = { source: 'accepted-canvas-owner', storageKind: 'cloud', projectDirectory: 'a\nb', canvasFile: 'c' }
  expect(workspaceLocation(owner)).toMatchObject({ storageKind: 'unknown', projectDirectory: 'a b' })
  expect(workspaceLocation({})).toEqual({ availability: 'unavailable' })
  // The text is 80 characters long; labelling the result again must not shorten or mask it
  // further.
  const masked = label(`${'a'.repeat(72)} token=1`)
  expect(label(masked)).toBe(masked)
})
