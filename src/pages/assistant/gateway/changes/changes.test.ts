/*
 * Runs node creation and selection layout against a test canvas host and checks the draft, the
 * receipt, the history and the reasons for refusal. Requests are built from a binding of the live
 * canvas, so a test makes one stale by changing the canvas after the request was built. The drafts
 * are read back through the session, which shows what was really kept and not just what the call
 * returned.
 */
import { describe, expect, it } from 'vitest'
import { canvasV3AssistantNodeConfigurationDigestFromNodeV1 } from '#shared/assistant/catalogue/node-configuration.ts'
import { testAsset, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, GenerationNodeData } from '#shared/canvas/types.ts'
import { readStoredCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import { testCanvasHost } from '../testing.ts'
import { runPreparedAssistantSelectedLayout } from './arrange-selection.ts'
import { runPreparedAssistantNodeCreation } from './create-node.ts'

/**
 * The image case below expects drawer with uhd although painter is listed first, so taking simply
 * the first model would fail it.
 */
const models = [
  catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter', isDefault: false }),
  catalogModel([{ id: 'uhd', label: '超清' }], { id: 'drawer' }),
]

function openCanvas() {
  const page = testCanvasHost({ nodes: [testNode('text', 'old')] }, models)
  const request = (fields: object) => ({
    actionId: 'action',
    canvasTransactionId: 'transaction',
    executionKey: 'key',
    undoTransactionId: 'undo',
    nodeIdentity: 'new',
    kind: 'text',
    binding: buildCanvasBinding(page.take()!).creationContext,
    ...fields,
  })
  // Unless a request is passed in, one is built at the moment of the call and so matches the
  // current canvas. Passing an earlier one is how the stale case is made.
  const create = (fields: object, given = request(fields)) =>
    runPreparedAssistantNodeCreation(page.host, page.capture, given)
  // The trip through JSON drops undefined members, as storing would, so the comparisons below are
  // between plain stored data.
  const saved = () => JSON.parse(JSON.stringify(page.session.readDraft())) as CanvasDraft
  return { ...page, request, create, saved }
}

describe('a node that the assistant creates', () => {
  // Each row has a name, the fields of the request, and the part of the node's data that must come
  // out. The first row also shows that the title is trimmed.
  it.each<[string, object, object]>([
    ['text', { title: ' 标题 ', content: '正文' }, { title: '标题', text: '正文' }],
    ['table', { kind: 'text', table: { titles: ['镜头'], rows: [['一'], ['二']] } }, { kind: 'table' }],
    [
      'image',
      { kind: 'image', content: '山' },
      { prompt: '山', displayName: '图片1', modelId: 'drawer', specId: 'uhd' },
    ],
  ])('as %s is saved just as it was planned, and is one step of the history', (_kind, fields, data) => {
    const { create, saved, undo, redo, session } = openCanvas()
    expect(create(fields)).toMatchObject({ status: 'committed' })
    const draft = saved()
    const node = draft.nodes.find(({ id }) => id === 'new')!
    expect(node.data).toMatchObject(data)
    // Reading the stored draft must leave its nodes unchanged; a node that the reader had to
    // repair would differ here.
    expect(readStoredCanvasDraft(draft).draft.nodes).toEqual(draft.nodes)
    const [receipt] = draft.assistantTaskLedger!.executionReceipts!
    // The digest is worked out again from the saved node, so the receipt has to describe what was
    // stored.
    expect(receipt).toMatchObject({
      id: 'assistant-receipt-key',
      canvasTransaction: { transactionId: 'transaction' },
      verification: {
        createdTargets: ['new'],
        evidence: {
          assistantCreateNodeConfigurationDigestV1: canvasV3AssistantNodeConfigurationDigestFromNodeV1(node),
        },
      },
    })
    // A single undo has to take the count from two nodes back to one, which fails if the creation
    // left more than one step behind.
    undo()
    expect(session.readDraft().nodes).toHaveLength(1)
    redo()
    expect(saved().nodes).toEqual(draft.nodes)
  })

  it('comes back with the picture that arrived on it', () => {
    const { create, session, undo, redo } = openCanvas()
    create({ kind: 'image' })
    // The picture arrives after the creation. Undoing and redoing must bring the node back with
    // it, not in the empty state in which it was first made.
    session.commitGeneratedArtifact('new', { generatedAsset: testAsset('made') }, [])
    undo()
    redo()
    const node = session.readDraft().nodes.find(({ id }) => id === 'new')
    expect((node!.data as GenerationNodeData).generatedAsset?.id).toBe('made')
  })

  it('is refused when the request is unsound or the canvas has moved on', () => {
    const { create, request, session } = openCanvas()
    // A committed result has no reason, so its status is returned instead; a refusal that wrongly
    // succeeded then shows up as a readable mismatch.
    const reasonOf = (result: ReturnType<typeof create>) => ('reason' in result ? result.reason : result.status)
    const invalid = 'assistant-create-node-binding-invalid'
    expect(reasonOf(create({ title: 'x'.repeat(49) }))).toBe(invalid)
    // Text content and a table are each accepted alone in the cases above, but not together.
    expect(reasonOf(create({ content: 'x', table: { titles: ['a'], rows: [['b']] } }))).toBe(invalid)
    expect(reasonOf(create({ configuration: { snapshotDigest: 'x' } }))).toBe(
      'assistant-create-node-configuration-invalid',
    )
    const stale = 'assistant-create-node-context-stale'
    // An id that is already on the canvas counts as a stale context, not as an invalid request.
    expect(reasonOf(create({ nodeIdentity: 'old' }))).toBe(stale)
    // Built before the insertion, so its binding describes the canvas without the node that the
    // user then adds.
    const planned = request({})
    session.insertDraftNode(testNode('text', 'mine', { x: 5000 }))
    expect(reasonOf(create({}, planned))).toBe(stale)
  })
})

describe('an arrangement of the selection', () => {
  // Places a at (0, 0), b at (900, 50) and c at (1800, 100), with c left out of the selection. The
  // digest and scene revision are taken once, so all calls of arrange refer to this first state.
  function openSelected() {
    const page = testCanvasHost({
      nodes: ['a', 'b', 'c'].map((id, index) => ({
        ...testNode('text', id, { x: index * 900, y: index * 50 }),
        selected: id !== 'c',
      })),
    })
    const binding = buildCanvasBinding(page.take()!)
    const { contextDigest, sceneRevision } = binding
    const ids = { actionId: 'action', executionKey: 'key', canvasTransactionId: 'transaction' }
    const request = { ...ids, selectedNodeIds: ['a', 'b'], contextDigest, sceneRevision }
    const arrange = (fields: object) =>
      runPreparedAssistantSelectedLayout(page.host, page.capture, { ...request, ...fields })
    return { ...page, arrange }
  }
  const move = (node: string, deltaX: number, deltaY: number) => ({ type: 'v2_move_node', node, deltaX, deltaY })

  it('moves what was planned, once, while the same nodes are selected', () => {
    const { arrange, session } = openSelected()
    const moves = [move('a', 10, 0), move('b', 0, -50)]
    // Fails on the count, one move for two selected nodes. This and the next refusal must leave
    // the canvas alone, or the valid request after them would already be stale.
    expect(arrange({ moves: [move('a', 10, 0)] })).toMatchObject({ reason: 'selected-layout-binding-invalid' })
    // The same moves that are accepted below on their own are refused once a mode and gap are
    // named, because they are not what that arrangement yields.
    expect(arrange({ moves, layoutMode: 'horizontal', gapWorld: 48 })).toMatchObject({
      reason: 'selected-layout-plan-mismatch',
    })
    expect(arrange({ moves })).toMatchObject({ status: 'committed', changedIds: ['a', 'b'] })
    // b goes from y 50 to 0 through its delta of -50, and c keeps its x of 1800.
    expect(session.readDraft().nodes.map(({ position }) => position)).toMatchObject([
      { x: 10, y: 0 },
      { x: 900, y: 0 },
      { x: 1800 },
    ])
    // The very same request again: the commit has changed the canvas that it was planned for, so
    // the deltas are not added a second time.
    expect(arrange({ moves })).toMatchObject({ reason: 'selected-layout-context-stale' })
  })
})
