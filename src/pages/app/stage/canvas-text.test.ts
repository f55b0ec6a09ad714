/*
 * Checks that the pieces a canvas writer yields join to exactly what JSON.stringify gives for the
 * payload, whether record texts are fresh or kept.
 */
import { expect, it } from 'vitest'
import { testDraft, testNode, testSession } from '#shared/canvas/testing.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { createCanvasWriter } from './canvas-text.ts'

/**
 * Members JSON drops or turns into null: the undefined and function members vanish, the array's
 * undefined and NaN become null.
 */
const payloadOf = (v2Canvas: unknown): WorkflowPayload => ({
  version: 1,
  workflow: { id: 'a', title: '"海港"\n', fileName: 'a.json', updatedAt: 1, gone: undefined },
  draft: { nodes: [], edges: [undefined, Number.NaN], odd: () => {}, v2Canvas },
})

it('writes the same text as in one go, also from the records that it has kept', async () => {
  const write = createCanvasWriter()
  // Four UTF-16 units repeated 50,000 times; the lone surrogate must come out escaped.
  const text = '雾😀\ud800'.repeat(50_000)
  const { session } = testSession({ nodes: [testNode('text', 'a', { data: { text } }), testNode('image', 'b')] })
  for (const change of [() => {}, () => session.patchNodeContent('b', { prompt: '黄昏' })]) {
    change()
    const payload = payloadOf(session.flushDraft())
    expect((await write(payload)).join('')).toBe(JSON.stringify(payload))
  }
  expect((await write(payloadOf(testDraft()))).join('')).toBe(JSON.stringify(payloadOf(testDraft())))
})
