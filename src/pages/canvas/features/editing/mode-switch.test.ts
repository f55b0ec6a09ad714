/*
 * Tests the switch between text and table at two levels: the planner on plain nodes, for its
 * reasons to refuse, and the whole switcher on a test scene. The scene tests pass the current
 * revision with each call, as a toolbar would, and then look at nodes, open editors and undo
 * steps.
 */
import { expect, it } from 'vitest'
import { draftNodeTitle } from '#shared/canvas/nodes/display-names.ts'
import { planTextTableModeSwitch } from '#shared/canvas/table/mode-switch-plan.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { testEditing } from './testing.ts'

const textLayout = { fontSize: 'large', lineSpacing: 'compact', textAlign: 'center', version: 1 } as const
const text = testNode('text', 'a', { x: 30, y: 40, data: { text: '旁白', title: '开场', textLayout } })

it('switches to a table and back without losing either side', () => {
  const { session, switchMode, revision, nodeOf, table, core } = testEditing({ nodes: [text] })
  const before = nodeOf('a')
  session.selectNode('a')
  expect(switchMode('a', 'table', revision())).toEqual({ status: 'success' })
  table.getSnapshot().editor!.type('镜头一')
  // Flushing here lets the next revision() include the cell edit. Left pending, it would be
  // flushed inside switchMode, which cancels if the revision moves there.
  core.draftFlush.flush()

  expect(switchMode('a', 'text', revision())).toEqual({ status: 'success' })
  expect(nodeOf('a')).toMatchObject({ frame: before.frame, content: before.content, definitionId: before.definitionId })
  expect(core.openEditors.getSnapshot()).toMatchObject({ text: 'a', table: '' })
  expect(session.flushDraft().nodes[0]!.type).toBe(text.type)

  // A third switch shows that the table's content outlived the time the node spent as text.
  switchMode('a', 'table', revision())
  expect(table.getSnapshot().editor!.getSnapshot().data.rows[0]!.cells['column-1']).toBe('镜头一')
})

it('does not call a text by the name of the table that it was', () => {
  const unnamed = testNode('text', 'a', { data: { text: '旁白' } })
  const { session, switchMode, revision } = testEditing({ nodes: [unnamed] })
  session.selectNode('a')
  // The switches run in order on the same node, so the second name is read from a node that has
  // already been a table.
  const names = (['table', 'text'] as const).map((mode) => {
    switchMode('a', mode, revision())
    return draftNodeTitle(session.flushDraft().nodes[0]!)
  })
  expect(names).toEqual(['表格', '文本'])
})

// Each row spoils one condition: an edge leaves the node, the node is an image, the stored mode
// state is malformed, or the position is not a number.
it.each([
  ['outgoing-edges', text, [testEdge('a', 'b')]],
  ['not-text-table-node', testNode('image', 'a'), []],
  ['invalid-mode-state', testNode('text', 'a', { data: { textTableMode: { inactive: 'torn' } as never } }), []],
  ['invalid-active-frame', { ...text, position: { x: Number.NaN, y: 0 } }, []],
])('refuses with %s', (reason, node, edges) => {
  const blockingEdgeIds = edges.map(({ id }) => id)
  expect(planTextTableModeSwitch({ node, edges, mode: 'table' })).toMatchObject({ reason, blockingEdgeIds })
})

// The three calls fail in turn: nothing is selected, the revision is one behind, and a registered
// flush answers false.
it('does nothing for a stale revision, a blocked editor or another selection', () => {
  const { session, switchMode, revision, core, undoSteps } = testEditing({ nodes: [text] })
  const results = [switchMode('a', 'table', revision())]
  session.selectNode('a')
  results.push(switchMode('a', 'table', revision() - 1))
  core.draftFlush.register('text', () => false)
  results.push(switchMode('a', 'table', revision()))
  expect([results.map(({ status }) => status), undoSteps()]).toEqual([['canceled', 'canceled', 'canceled'], 0])
})
