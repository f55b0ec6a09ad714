/*
 * Runs captures of a test canvas through the binding, the safe summary and the query binding, and
 * checks what each step lets through or refuses. The tests change the live session between two
 * captures and compare the results, so the order of edits and captures is part of each case.
 */
import { expect, it } from 'vitest'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { createMediaCatalogReader } from '#shared/assistant/capabilities/frozen-descriptor.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { testCanvasHost } from '../testing.ts'
import { buildAssistantCanvasContext, buildCanvasBinding } from './canvas-binding.ts'
import { matchCreationContext } from './creation-context.ts'
import { readAssistantCanvasQueryBindingV2 } from './query-binding.ts'
import { buildSafeCanvasSummary } from './safe-summary.ts'

function openCanvas(nodeCount: number) {
  // Lays the nodes out in rows of 50: index 51 is at x = 500, y = 400. Each text holds a path,
  // which the first test looks for in the summary.
  const nodes = Array.from({ length: nodeCount }, (_, index) =>
    testNode('text', `n${index}`, {
      x: (index % 50) * 500,
      y: Math.floor(index / 50) * 400,
      data: { text: '/Users/me/x' },
    }),
  )
  // After slice(1), index 0 belongs to n1, so the first edge runs from n0 to n1 and 2000 nodes
  // give 1999 edges.
  const edges = nodes.slice(1).map(({ id }, index) => testEdge(`n${index}`, id))
  return testCanvasHost({ nodes, edges }, [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })])
}

it('a large canvas is described within the bounds of the main process, and nothing of its user with it', () => {
  const { session, take } = openCanvas(2000)
  session.selectNode('n7')
  const summary = buildSafeCanvasSummary(buildAssistantCanvasContext(take()!))
  const admitted = cleanAssistantSafeCanvasSummaryV1(summary)
  expect(admitted.summary).toBe('当前画布共 2000 个节点、1999 条连线；当前选中 1 个节点。')
  expect(admitted.canvasOverview).toMatchObject({ nodeCount: 2000, truncated: true, typeCounts: [{ count: 2000 }] })
  // Selection alone lifts n7 to the front, ahead of n0. Its alias ends in 8 because it is the
  // eighth text node.
  expect(admitted.canvasOverview!.nodes[0]).toMatchObject({ alias: '文本8', nodeRef: 'n7', selected: true })
  expect(JSON.stringify(summary)).not.toMatch(/projects|Users|painter/)
})

it('a plan outlives a look around, and no edit or new node', () => {
  const { session, take } = openCanvas(3)
  const context = () => buildCanvasBinding(take()!).creationContext
  const bound = context()
  // Panning and selecting leave the content and geometry revisions alone, and those are what the
  // match compares.
  session.setViewport({ ...session.sceneStore.getSnapshot().viewport, x: 40 })
  session.selectNode('n1')
  expect(matchCreationContext(context(), bound)).toBe(true)
  session.sceneStore.beginGesture({ gestureId: 'drag', changedIds: [] })
  session.sceneStore.cancelGesture('drag')
  // A further node changes the list from which the placement digest is made.
  session.insertDraftNode(testNode('text', 'new', { x: 9000 }))
  expect(matchCreationContext(context(), bound)).toBe(false)
  expect(take('another')).toBeNull()
})

it('a query is bound to the shown canvas and to the models that its run was told of', () => {
  const { gateway, host, scope, session, take } = openCanvas(1)
  const summary = cleanAssistantSafeCanvasSummaryV1(buildSafeCanvasSummary(buildAssistantCanvasContext(take()!)))
  const descriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  const shown = { ...host, getAssistantContextBinding: gateway.getCurrentContextBinding }
  const read = (page = shown, asked = scope) =>
    readAssistantCanvasQueryBindingV2(page, createMediaCatalogReader(), { scope: asked, descriptor })
  // The descriptor was read before this node was added, and the query is still accepted: it is
  // tied to the models, not to the nodes.
  session.insertDraftNode(testNode('text', 'new', { x: 9000 }))
  expect(read()).toMatchObject({ runtimeKey: 'runtime', descriptorDigest: descriptor.descriptorDigest })
  // Taking the image models away changes the catalogue under the descriptor.
  expect(() => read({ ...shown, imageModelOptions: [] })).toThrow('CANVAS_REVISION_CONFLICT')
  expect(() => read(shown, { ...scope, canvasId: 'another' })).toThrow('CANVAS_SCOPE_MISMATCH')
  gateway.dispose()
  expect(() => read()).toThrow('CANVAS_SCOPE_UNAVAILABLE')
})
