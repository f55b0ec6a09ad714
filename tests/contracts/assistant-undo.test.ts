/*
 * Runs a scripted task that adds two nodes to a canvas, then takes it back in the steps of the
 * page. The coordinator says whether an undo is available and records the request, the runner
 * carries out the recorded action through the gateway, and its result is reported back. Task and
 * coordinator share one store, so the undo is judged by what the run itself left there.
 */
import { expect, it } from 'vitest'
import { createAssistantRuntimeProductCoordinatorV1 } from '#main/assistant/control/actions/product-coordinator.ts'
import { readHarnessTaskUndoEvidence } from '#main/assistant/loop/presentation/undo-evidence.ts'
import { createUndoRunner } from '#pages/assistant/gateway/undo/run-undo.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { connectCanvas } from './shown-canvas.ts'

const TASK = [
  { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'text', title: 'Shots', content: 'A sea.' } }] },
  { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'text', title: 'Notes', content: 'A bay.' } }] },
  { answer: 'Done.' },
]

it('takes back everything that a task has done on the canvas, through the page that shows it', async () => {
  const canvas = await connectCanvas(testDraft({ nodes: [testNode('text', 'mine')] }))
  const { service, start, store, thread, gateway, save, saves, session } = canvas
  service.script(TASK)
  const { runId, completion } = await start('Do it')
  await completion
  // One node was there before, and each of the two calls added one.
  expect(saves.at(-1)!.nodes).toHaveLength(3)

  let count = 0
  const product = createAssistantRuntimeProductCoordinatorV1({
    runtimeStore: store,
    executions: { note: () => {} },
    clock: Date.now,
    createId: (kind) => `${kind}-${++count}`,
    readHarnessUndo: (run) => readHarnessTaskUndoEvidence(store.runStore, run),
  })
  const run = (await store.runStore.getRun({ scope: { ...thread, runId } }))!
  expect(await product.readUndo(run)).toBe('available')
  const references = run.executionTruthRefs
  const stray = { ...references[0]!, executionKey: 'stray' }
  // The references must match the evidence exactly: with the first one missing, or with one more
  // under an unknown key, no undo is offered.
  for (const executionTruthRefs of [references.slice(1), [...references, stray]]) {
    expect(await product.readUndo({ ...run, executionTruthRefs })).toBe('none')
  }

  const { scope } = await product.requestUndo({ scope: run.scope })
  const { items: events } = await store.runStore.readEvents({ scope, limit: 9 })
  // The runner gets its action from the run's events, so the request must have been recorded
  // before this read.
  const action = events.find(({ undoAction }) => undoAction)!.undoAction!

  const undo = createUndoRunner({
    gateway,
    settleBeforeWrite: async () => {},
    assertCurrent: () => {},
    readDraft: session.readDraft,
    save,
  })
  const result = await undo(action)
  const { undoTransactionId } = action
  expect(await product.reportUndoResult({ scope, undoTransactionId, result })).toEqual({ status: 'succeeded' })
  expect(saves.at(-1)!.nodes.map(({ id }) => id)).toEqual(['mine'])
  // This is the `run` that was read before the request, so the new answer cannot come from that
  // object alone.
  expect(await product.readUndo(run)).toBe('requested')
})
