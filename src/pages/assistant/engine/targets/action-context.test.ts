/*
 * Checks what an action learns of its surroundings: the selection, the small binding, the evidence
 * of a receipt and whether two runs are the same. The first two tests share a draft with the text
 * nodes `a` and `b`. Receipts and runs are cast from partial objects, so a function that begins to
 * read another field needs it added here.
 */
import { expect, it } from 'vitest'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { testCanvasHost } from '../../gateway/testing.ts'
import {
  buildActionCanvasBinding,
  readActionReceiptEvidence,
  runsEquivalent,
  syncDraftSelection,
} from './action-context.ts'

const draft = testDraft({ nodes: [testNode('text', 'a'), testNode('text', 'b', { x: 9 })] })

it('the targets of a run that has not ended count as selected, and else those of the user', () => {
  const selectedOf = (status: string) => {
    const harnessRun = { status, context: { selectedTargetIds: ['a'] } }
    const running = { ...draft, assistantTaskLedger: { harnessRun } } as unknown as typeof draft
    return syncDraftSelection(running, undefined, () => ['b']).nodes.flatMap(({ id, selected }) => (selected ? id : []))
  }
  // While the run is 'running' its own `a` wins over the `b` of the callback. 'succeeded' ends the
  // run, so the callback decides.
  expect([selectedOf('running'), selectedOf('succeeded')]).toEqual([['a'], ['b']])
  // With no source of targets the same object comes back, not an equal copy.
  expect(syncDraftSelection(draft)).toBe(draft)
})

it('a small binding does without a projection, but not with an absent one', () => {
  const { host, scope } = testCanvasHost(draft)
  const request = { action: { targetNodeId: 'b' } }
  // Only `b` is listed, because the request names it, and its 9 comes from the position in the
  // draft.
  expect(buildActionCanvasBinding(host, scope, request)).toMatchObject({
    interactionKind: 'idle',
    sceneRevision: 0,
    selectedNodeIds: [],
    nodes: [{ id: 'b', locked: false, x: 9, y: 0 }],
  })
  // A host that has the function but gets null from it yields no binding at all, instead of one
  // filled with defaults.
  expect(buildActionCanvasBinding({ ...host, getAssistantContextProjection: () => null }, scope, request)).toBeNull()
})

it('a receipt shows its transaction, and a run is known by what moves it on', () => {
  const canvasTransaction = { transactionId: 't', executionKey: 'k', baseRevision: 3, nextRevision: 4 }
  const assistantTaskLedger = {
    version: 1 as const,
    updatedAt: 1,
    status: 'done' as const,
    executionReceipts: [{ executionKey: 'k', canvasTransaction } as ExecutionReceipt],
  }
  const read = (executionKey?: string) =>
    readActionReceiptEvidence({ assistantTaskLedger }, { action: executionKey ? { executionKey } : {} })
  expect(read('k')).toMatchObject({ canvasTransactionId: 't', baseRevision: 3, nextRevision: 4 })
  // A key without a receipt and a request without a key both give null.
  expect([read('other'), read()]).toEqual([null, null])

  const run = { status: 'executing', updatedAt: 1, events: [{ eventId: 'e', at: 1 }] } as unknown as ThreadKernelRun
  // The time of an event is not compared, so 2 in place of 1 makes no difference. The id of the
  // last event and the number of events would.
  expect(runsEquivalent({ ...run, events: [{ ...run.events[0]!, at: 2 }] }, run)).toBe(true)
  // A stop intent is enough to tell the runs apart, even with the same status and `updatedAt`.
  expect(runsEquivalent({ ...run, stopIntent: { stopId: 's', reason: '', requestedAt: 1 } }, run)).toBe(false)
  expect(runsEquivalent(null, run)).toBe(false)
})
