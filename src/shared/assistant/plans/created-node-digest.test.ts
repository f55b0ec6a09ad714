/*
 * Pins isNodeAsCreated to two fixed digests, so a change to the canonical form or a label shows up
 * here.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import { isNodeAsCreated } from './created-node-digest.ts'

it('knows a created node again by the digests of both forms that undo records were stored in', () => {
  const node = {
    ...testNode('text', 'made', { x: 100, y: 40 }),
    data: { kind: 'text', text: '雨夜', autoFocus: false },
  }
  // Both must match the same node, and both must stop matching once its text differs.
  const stored = [
    '83f9cc21c73a55dc8916912b88334c52b1004c59078fedf6e6ff0f13cb0e97e7',
    '53ec75ac2e50ee9b2f2db1cd310add13ed2d591d54523098c72bdb6d93e062b7',
  ]
  const changed = { ...node, data: { ...node.data, text: '晴天' } }
  expect(stored.map((digest) => isNodeAsCreated(node as never, digest))).toEqual([true, true])
  expect(stored.map((digest) => isNodeAsCreated(changed as never, digest))).toEqual([false, false])
})
