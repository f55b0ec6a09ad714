/*
 * Runs the workspace clipboard against a real scene session and reads the outcome from the flushed
 * draft. Three of the four nodes in setUp are selected, and one link comes from the node that is
 * not, so that both kept and dropped references show up.
 */
import { expect, it } from 'vitest'
import { NODE_GAP } from '#shared/canvas/constants.ts'
import { testAsset, testEdge, testNode, testSession } from '#shared/canvas/testing.ts'
import { createWorkspaceClipboard } from './clipboard.ts'

function setUp() {
  const running = {
    generatedAsset: testAsset('result'),
    runStatus: 'running',
    runAsyncTaskId: 'task',
    runExecutionKey: 'key',
    runExecutionRequestId: 'request',
    runOwner: 'assistant',
  } as const
  const { session } = testSession({
    nodes: [
      { ...testNode('material', 'photo', { x: 100, y: 50 }), selected: true },
      {
        ...testNode('image', 'image', {
          x: 700,
          data: { ...running, referenceMentionHints: { 图片1: 'photo', 图片2: 'other' } },
        }),
        selected: true,
      },
      { ...testNode('audio', 'voice', { x: 100, y: 800, data: { authorizedVoiceClone: true } }), selected: true },
      testNode('material', 'other', { x: -900 }),
    ],
    edges: [testEdge('photo', 'image'), testEdge('other', 'image')],
  })
  // The fixed clock gives every paste the same time, which makes ids predictable and forces the
  // second paste to find free ones.
  return { session, clipboard: createWorkspaceClipboard({ session, flushDraft: session.flushDraft, now: () => 5 }) }
}

it('pastes idle copies with the links among them, again and again', () => {
  const { session, clipboard } = setUp()
  expect(clipboard.pasteAt({ x: 0, y: 0 })).toBe(false)
  clipboard.copySelection()
  expect([
    clipboard.pasteAt({ x: NaN, y: 0 }),
    clipboard.pasteAt({ x: 0, y: 2000 }),
    clipboard.pasteAt({ x: 0, y: 4000 }),
  ]).toEqual([false, true, true])
  const { nodes, edges } = session.flushDraft()
  const [photo, image, voice] = nodes.slice(4)
  expect(nodes).toHaveLength(10)
  // The corner of the selection is (100, 0), taken from two different nodes. Pasted at (0, 2000),
  // the photo goes from (100, 50) to (0, 2050).
  expect([photo?.id, photo?.position, image?.position]).toEqual(['v3-copy-5-0', { x: 0, y: 2050 }, { x: 600, y: 2000 }])
  expect(image?.data).toMatchObject({
    generatedAsset: { id: 'result' },
    referenceMentionHints: { 图片1: 'v3-copy-5-0', 图片2: 'other' },
  })
  expect(Object.keys(image!.data).filter((key) => key.startsWith('run'))).toEqual([])
  expect(voice?.data).toMatchObject({ authorizedVoiceClone: false })
  // Each paste adds one link; the one from 'other' is not copied.
  expect(edges.slice(2).map(({ source }) => source)).toEqual(['v3-copy-5-0', nodes[7]!.id])
})

it('duplicates below the selection and leaves the clipboard alone', () => {
  const { session, clipboard } = setUp()
  session.selectNode('photo')
  expect(clipboard.duplicateSelectionBelow()).toBe(true)
  // The photo is 270 high, and x stays the same.
  expect(session.flushDraft().nodes.at(-1)?.position).toEqual({ x: 100, y: 50 + 270 + NODE_GAP })
  expect(clipboard.hasClipboard()).toBe(false)
})
