/*
 * Drives the image composer through its public methods on a test session, with the file import
 * replaced by a stub, and checks two selection helpers directly. Each case builds a fresh canvas
 * with setUp, whose string argument names the sources linked to t. Results are mostly compared
 * together with the links left afterwards, so a refusal must also prove that it changed nothing.
 */
import { expect, it, vi } from 'vitest'
import { testEdge, testGroup, testNode, testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraftEdge } from '#shared/canvas/types.ts'
import { pictureModel } from '../../editor/testing.tsx'
import { createImageReferenceComposer } from './reference-composer.ts'
import { orderReferenceEdges, placeBesideTarget } from './selections.ts'

const canvas = (...ids: string[]) => ids.map((nodeId) => ({ source: 'canvas', nodeId }) as const)
const png = (name: string) => new File([''], name, { type: 'image/png' })
/**
 * The ids are single letters, so the joined string shows both the links and their order.
 */
const sourcesOf = (edges: readonly CanvasDraftEdge[]) => edges.map(({ source }) => source).join('')

/** A model that takes two pictures; the group g holds d, e and f. */
function setUp(linked = '') {
  // Only a and b sort before c, so these two share a display name and force the mention labels to
  // be told apart.
  const pictures = ['a', 'b', 'c', 'd', 'e', 'f'].map((id) =>
    testNode('material', id, { data: { displayName: id < 'c' ? '猫' : id } }),
  )
  const { session } = testSession({
    nodes: [...pictures, testNode('image', 't', { data: { modelId: 'model', specId: '1k', aspectRatio: '1:1' } })],
    edges: linked.split('').map((id) => testEdge(id, 't')),
    groups: [testGroup('g', pictures.slice(3))],
  })
  // Every import yields the one node u, whatever files are passed.
  const importFiles = vi.fn(async () => ({
    nodes: [testNode('material', 'u')],
    importFailures: [],
    temporaryObjectUrls: [],
  }))
  const composer = createImageReferenceComposer({
    bridge: session,
    imageModelOptions: [pictureModel(2)],
    projectFolderPath: '/project',
    importFiles,
    isUnreadable: (nodeId) => nodeId === 'f',
  })
  return { composer, session, importFiles, sources: () => sourcesOf(session.readDraft().edges) }
}

// The rows cover order, the limit of two, a link to itself, a group of three, the same choice
// again, and an over-full node that shrinks or tries to take e in exchange.
it.each([
  ['', canvas('b', 'a'), 'changed', 'ba'],
  ['', canvas('a', 'b', 'c'), 'failed', ''],
  ['', canvas('t'), 'failed', ''],
  ['', [{ source: 'group', groupId: 'g' } as const], 'failed', ''],
  ['g', [{ source: 'group', groupId: 'g' } as const], 'unchanged', 'g'],
  ['abcd', canvas('a', 'b', 'c'), 'changed', 'abc'],
  ['abcd', canvas('a', 'b', 'e'), 'failed', 'abcd'],
])('lets a choice over "%s" shrink but never outgrow the model (%#)', (linked, selections, outcome, after) => {
  const { composer, sources } = setUp(linked)
  expect([composer.setSelections('t', selections), sources()]).toEqual([outcome, after])
})

it('makes link, ratio, prompt and hint of a mention one step of the history', () => {
  const { composer, session, sources } = setUp()
  const [first, second] = composer.getContext('t').mentionGroups[0]!.items
  expect(first!.mentionText).not.toBe(second!.mentionText)
  expect(composer.addMention('t', first!, '提示')).toBe('accepted')
  // A cursor of 1 shows that the four changes can be undone together.
  expect([sources(), session.sceneStore.getHistorySnapshot().cursor]).toEqual(['a', 1])
  expect(session.readDraft().nodes.at(-1)!.data).toMatchObject({
    aspectRatio: '16:9',
    prompt: '提示',
    referenceMentionHints: { [first!.mentionText]: 'canvas:a' },
  })
  // The id claims that b is linked already, but only a is, and without a selection there is
  // nothing to link.
  expect(composer.addMention('t', { id: 'current:b', title: '猫' })).toBe('rejected')
})

it('offers no picture that cannot be drawn', () => {
  const offered = setUp().composer.getContext('t').canvasItems
  expect(offered.map(({ id }) => id).join('')).toBe('abcde')
})

it('removes a member by removing the link of its group', () => {
  const { composer, sources } = setUp('ag')
  // e is linked only through g, so d and f go with it while a stays.
  expect([composer.remove('t', 'e'), sources()]).toEqual([true, 'a'])
})

it('uploads only what fits, for a panel that is still open', async () => {
  const { composer, importFiles, session, sources } = setUp('a')
  const context = { isCurrent: () => true, reportFailure() {} }
  // One of two places is taken by a, so two files are refused as a whole instead of the first
  // being kept.
  expect(await composer.upload('t', [png('1.png'), png('2.png')], context)).toBe(false)
  // This file has no type, so its name has to reveal that it is no picture.
  expect(await composer.upload('t', [new File([''], '1.mp4')], context)).toBe(false)
  // Turns false once the import has been called, which plays a panel that closes while the files
  // are being read.
  const whileUnread = () => importFiles.mock.calls.length === 0
  expect(await composer.upload('t', [png('1.png')], { ...context, isCurrent: whileUnread })).toBe(false)
  // The two refused uploads never reached the import, and the third inserted nothing: six pictures
  // and t are still 7 nodes.
  expect([importFiles.mock.calls.length, session.readDraft().nodes.length]).toEqual([1, 7])
  expect([await composer.upload('t', [png('1.png')], context), sources()]).toEqual([true, 'au'])
})

it('places imported materials clear of the target and of each other', () => {
  const [target, earlier] = [testNode('image', 't'), testNode('material', 'a', { x: -600 })]
  const placed = placeBesideTarget([testNode('material', 'b'), testNode('material', 'c')], target, [target, earlier])
  // The place at -600 is taken by the earlier material, so the first goes 334 below it and the
  // second another 334 below that.
  expect(placed.map(({ position }) => position)).toEqual([
    { x: -600, y: 334 },
    { x: -600, y: 668 },
  ])
})

it('reorders the links of one node in their own places', () => {
  const edges = [testEdge('a', 't'), testEdge('x', 'other'), testEdge('b', 't')]
  // The link into the other node keeps the middle place; only the two places of t exchange their
  // links.
  expect(sourcesOf(orderReferenceEdges(edges, 't', new Set(['a', 'b']), ['b', 'a']))).toBe('bxa')
})
