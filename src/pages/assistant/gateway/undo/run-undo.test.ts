import { expect, it, vi } from 'vitest'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { PORTS, testChange } from '#shared/assistant/plans/testing.ts'
import type { UndoAction } from '#shared/assistant/undo/types.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { TextNodeData } from '#shared/canvas/types.ts'
import { testCanvasHost } from '../testing.ts'
import { createUndoRunner } from './run-undo.ts'

/** A canvas on which the assistant has rewritten a text, opened again. */
function openChanged() {
  const [before, after] = ['old', 'new'].map((text) =>
    testDraft({ nodes: [testNode('text', 'a', { data: { text } })] }),
  )
  const { draft, intent } = testChange(before!, after!)
  const { canvasTransactionId: transactionId, executionKey } = intent
  const [receipt] = draft.assistantTaskLedger!.executionReceipts!
  const canvasTransaction = { transactionId, executionKey, baseRevision: 3, nextRevision: 4 }
  const executionReceipts = [{ ...receipt!, canvasTransaction }]
  const page = testCanvasHost({ ...draft, assistantTaskLedger: { ...draft.assistantTaskLedger!, executionReceipts } })
  const action: UndoAction = {
    schema: 'assistant-mutation-undo-v1',
    sourceRunId: 'run',
    actionId: intent.actionId,
    executionKey,
    canvasTransactionId: transactionId,
    undoTransactionId: 'undo',
    recovery: createAssistantCanvasMutationUndoV1(PORTS).reference(executionReceipts[0]!),
  }
  const save = vi.fn(async () => true)
  const settleBeforeWrite = vi.fn(async () => {})
  const undo = createUndoRunner({
    gateway: page.gateway,
    settleBeforeWrite,
    assertCurrent: () => {},
    readDraft: page.session.readDraft,
    save,
  })
  const text = () => (page.session.readDraft().nodes[0]!.data as TextNodeData).text
  return { ...page, action, save, settleBeforeWrite, text, undo: () => undo(action) }
}

it('is reported as done once it is saved, also when it is asked for again', async () => {
  const { save, text, undo } = openChanged()
  save.mockResolvedValueOnce(false)
  expect(await undo()).toMatchObject({ status: 'recovery-required', mutationCount: 1 })
  expect(text()).toBe('old')
  const done = {
    status: 'verified',
    mutationCount: 1,
    executionKey: 'key',
    readbackDigest: expect.stringMatching(/^.{64}$/),
  }
  expect(await undo()).toMatchObject(done)
})

it('leaves alone what the user has changed since', async () => {
  const { save, session, text, undo } = openChanged()
  session.patchNodeContents(new Map([['a', { text: 'mine' }]]))
  expect(await undo()).toMatchObject({ status: 'failed', mutationCount: 0 })
  expect([text(), save.mock.calls.length]).toEqual(['mine', 0])
})

it('waits for the end of a gesture, however long it takes', async () => {
  const { session, settleBeforeWrite, text, undo } = openChanged()
  const { sceneStore } = session
  sceneStore.beginGesture({ gestureId: 'drag', changedIds: [] })
  settleBeforeWrite
    .mockResolvedValueOnce()
    .mockResolvedValueOnce()
    .mockImplementationOnce(async () => void sceneStore.cancelGesture('drag'))
  expect(await undo()).toMatchObject({ status: 'verified' })
  expect(text()).toBe('old')
})
