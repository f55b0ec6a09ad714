/*
 * Plays one fixed move intent through a page and a simulated main process, then checks both the
 * saved file and the reported results. openMove puts a single node at x 3 on the canvas and hands
 * out readers for its saved position and the reports sent. Mishaps and refusals are set up before
 * the look that is to meet them.
 */
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { openMain } from './testing.ts'

const intent = {
  schema: 'assistant-deterministic-move-intent-v1',
  confirmationId: 'confirmation',
  actionId: 'action',
  executionKey: 'key',
  undoTransactionId: 'undo',
  targetNodeId: 'a',
  sceneRevision: 0,
  deltaX: 40,
  deltaY: 0,
}

function openMove() {
  const main = openMain({ nodes: [testNode('text', 'a', { x: 3 })] })
  const results = () => main.sent('report-action-result').map(({ result }) => result as UnknownRecord)
  return { main, page: main.openPage(), results, x: () => main.file().nodes[0]!.position.x }
}

it('moves the node once, also when the answer is lost and the page is loaded anew', async () => {
  const { main, page, results, x } = openMove()
  page.session.setViewport({ ...page.scene().viewport, x: 9 })
  main.mishaps.push('lost-answer')
  await page.look(intent)
  await main.openPage().look(intent)
  // 3 + 40 gives 43; a second run of the same intent would have ended at 83.
  expect(x()).toBe(43)
  const verified = { status: 'verified', mutationCount: 1, actionId: 'action', undoTransactionId: 'undo' }
  expect(results()).toMatchObject([verified, verified, verified])
  expect(new Set(results().map(({ readbackDigest }) => readbackDigest)).size).toBe(1)
})

it('never leaves a task at work', async () => {
  const refused = openMove()
  // Turns down just the reports that say verified, so the recovery-required report that follows is
  // accepted.
  refused.main.onCommand(({ result }) => ({ ok: (result as UnknownRecord).status !== 'verified', status: 'invalid' }))
  await refused.page.look(intent)
  expect(refused.results()).toMatchObject([{ status: 'verified' }, { status: 'recovery-required', mutationCount: 1 }])

  const lost = openMove()
  lost.main.mishaps.push(...Array.from({ length: 4 }, () => 'lost-command' as const))
  await lost.page.look(intent)
  lost.page.undo()
  lost.page.lookAgain()
  await lost.page.look(intent)
  // The undo has put x back to 3. The later look proves the earlier move from its receipt and does
  // not move the node again.
  expect(lost.results()).toMatchObject([{ status: 'verified' }])
  expect(lost.page.session.readDraft().nodes[0]!.position.x).toBe(3)

  const gone = openMove()
  await gone.page.look({ ...intent, targetNodeId: 'b' })
  expect(gone.results()).toMatchObject([{ status: 'failed', mutationCount: 0 }])
})
