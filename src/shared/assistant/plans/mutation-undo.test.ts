/*
 * These tests run the undo and proof codecs against a canvas that has been through JSON and ledger
 * normalization, as a reloaded one would be. testChange plans a change, committed turns it into a
 * saved canvas with a receipt, and stepOf derives from that receipt what an undo needs. A property
 * test covers successful undos, a table covers refusals, and the last group covers the proof. Both
 * codecs share the same ports, so their digests are comparable.
 */
import fc from 'fast-check'
import { describe, expect, it, test } from 'vitest'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantTaskLedger } from '#shared/canvas/assistant/types.ts'
import { testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { createAssistantCanvasMutationProofV2 } from './mutation-proof.ts'
import { createAssistantCanvasMutationUndoV1 } from './mutation-undo.ts'
import { PORTS, testChange } from './testing.ts'

const undo = createAssistantCanvasMutationUndoV1(PORTS)
const proof = createAssistantCanvasMutationProofV2(PORTS)

/** As the file gives it back. */
const saved = (draft: CanvasDraft): CanvasDraft => JSON.parse(JSON.stringify(draft))

/** The saved canvas after a committed change, with its receipt. */
function committed(before: CanvasDraft, after: CanvasDraft, baseRevision = 3) {
  // The receipt gets a new canvasTransaction so that a test can choose the revision of the commit.
  // The intent and the undo record keep the planned one, which is 3.
  const { draft: planned, intent } = testChange(before, after)
  const { canvasTransactionId: transactionId, executionKey } = intent
  const canvasTransaction = { transactionId, executionKey, baseRevision, nextRevision: baseRevision + 1 }
  const ledger = planned.assistantTaskLedger!
  const executionReceipts = ledger.executionReceipts!.map((receipt) => ({ ...receipt, canvasTransaction }))
  const draft = saved({ ...planned, assistantTaskLedger: { ...ledger, executionReceipts } })
  return { intent, draft: { ...draft, assistantTaskLedger: normalizeTaskLedger(draft.assistantTaskLedger) } }
}

/**
 * The reference goes through JSON and cleanReference, as one that was stored would. Take the step
 * from the unedited draft: its receipt digest is what a touched receipt is measured against.
 */
const stepOf = (draft: CanvasDraft) => ({
  recovery: undo.cleanReference(saved(undo.reference(draft.assistantTaskLedger!.executionReceipts![0]!) as never)),
  actionId: 'action',
  executionKey: 'key',
  canvasTransactionId: 'transaction',
})

/**
 * The canvas is a chain a, b, c, d with three edges, and group g holds c and d. A change to c or d
 * thus also touches a group, while one to a or b does not.
 */
const nodes = ['a', 'b', 'c', 'd'].map((id, index) => testNode('text', id, { x: index * 500, data: { text: id } }))
const before = testDraft({
  nodes,
  edges: [testEdge('a', 'b'), testEdge('b', 'c'), testEdge('c', 'd')],
  groups: [testGroup('g', nodes.slice(2))],
})
const rewrite = (draft: CanvasDraft, id: string, text: string): CanvasDraft => ({
  ...draft,
  nodes: draft.nodes.map((node) =>
    node.id === id ? ({ ...node, data: { ...node.data, text } } as typeof node) : node,
  ),
})

test('any change is taken back, and what the user did elsewhere stays', () => {
  // The links are positions in the list of three edges. The seed below is fixed, so the 60 runs
  // draw the same cases each time.
  const subset = fc.subarray(nodes.map(({ id }) => id))
  fc.assert(
    fc.property(subset, subset, fc.subarray([0, 1, 2]), fc.boolean(), (rewritten, removed, links, adds) => {
      // An id may be both rewritten and removed. The removal is applied afterwards and wins.
      const kept = rewritten.reduce((draft, id) => rewrite(draft, id, `${id}!`), before)
      const after: CanvasDraft = {
        ...kept,
        nodes: [...kept.nodes.filter(({ id }) => !removed.includes(id)), ...(adds ? [testNode('text', 'new')] : [])],
        edges: kept.edges.filter((_, index) => !links.includes(index)),
      }
      // An undo record needs at least one change, so the draw in which nothing happens is skipped.
      fc.pre(rewritten.length + removed.length + links.length > 0 || adds)
      const { draft } = committed(before, after)
      // The user's node is put first, which shifts the index of each other node but not their
      // order among themselves. The undo must accept that.
      const elsewhere = testNode('text', 'mine', { x: 9000 })
      const edited = saved({ ...draft, nodes: [elsewhere, ...draft.nodes], viewport: { x: 5, y: 5, scale: 2 } })
      const undone = undo.reverse(edited, stepOf(draft))
      const own = undone.nodes.filter(({ id }) => id !== 'mine')
      // Nodes are compared by id, so their order is not tested here. Edges are compared as a list,
      // order included.
      expect(new Map(own.map((node) => [node.id, node]))).toEqual(
        new Map(saved(before).nodes.map((node) => [node.id, node])),
      )
      expect(undone.edges).toEqual(saved(before).edges)
      // Four original nodes and the user's own make five; an added node is gone again. The moved
      // viewport stays at 5.
      expect([undone.nodes.length, undone.viewport.x]).toEqual([5, 5])
    }),
    { seed: 7, numRuns: 60 },
  )
})

describe('an undo is refused', () => {
  // The cases below share this one committed change of b. They differ only in the canvas given to
  // reverse.
  const { draft } = committed(before, rewrite(before, 'b', 'B'))
  const ledger = (fields: object) =>
    ({
      ...draft.assistantTaskLedger,
      executionReceipts: [{ ...draft.assistantTaskLedger!.executionReceipts![0], ...fields }],
    }) as AssistantTaskLedger

  // Each case trips another check: the digest of b after the change, the relations of b through
  // the new edge, the order of the nodes, the digest of the whole receipt, and the search for a
  // receipt.
  it.each<[string, CanvasDraft]>([
    ['after the user changed the same node', rewrite(draft, 'b', 'mine')],
    ['after the user linked it', { ...draft, edges: [...draft.edges, testEdge('d', 'b')] }],
    ['after the user reordered its neighbours', { ...draft, nodes: draft.nodes.toReversed() }],
    ['when its receipt was touched', { ...draft, assistantTaskLedger: ledger({ summaries: ['x'] }) }],
    ['when there is no receipt', { ...draft, assistantTaskLedger: null }],
  ])('%s', (_, canvas) => {
    expect(() => undo.reverse(canvas, stepOf(draft))).toThrow(/^ASSISTANT_MUTATION_UNDO_INVALID$/)
  })
})

test('a canvas of more than 1,024 nodes gets no undo record for a node', () => {
  // The record lists the ids of each node once one node changes, and such a list may hold 1024.
  // With 1025 the refusal comes while the change is being planned, before anything could be saved.
  const many = { ...before, nodes: Array.from({ length: 1025 }, (_, index) => testNode('text', `n${index}`)) }
  expect(() => testChange(many, rewrite(many, 'n0', 'x'))).toThrow('ASSISTANT_MUTATION_UNDO_INVALID')
})

describe('the proof of a change', () => {
  const after = rewrite(before, 'b', 'B')

  it('reads it from the saved canvas', () => {
    const { draft, intent } = committed(before, after)
    const readback = proof.readDraft(draft, intent)
    expect(readback.changedFacts).toMatchObject([{ id: 'b', fact: { data: { text: 'B' } } }])
    // The pinned digests change with a domain string, the canonical form or the set of hashed
    // fields. A difference here means that records already saved in canvas files may no longer
    // verify.
    expect(proof.verifyReadback(saved(readback as never), intent)).toMatchInlineSnapshot(`
      {
        "canvasTransactionId": "transaction",
        "changedFactsDigest": "54703c2917db4e3ee4519a42749cd82c080a10dda43311ef5a6d698b11a4af19",
        "continuationState": "reread-required",
        "readbackDigest": "3600e5516a2caadb584d3b1a072cc36295d940e0099ccd218e45727885d47347",
        "receiptId": "assistant-receipt-key",
        "undoRecovery": {
          "actionId": "action",
          "baseRevision": 3,
          "changes": [
            {
              "afterDigest": "2819b4a1897bdf99d5c9a40755ac79910d0e7900a441f77853a047bae3c2247b",
              "beforeDigest": "04d1fe893a055af7ee65b49a03d912c908ffb5a26ea02cbce9b287880a025618",
              "id": "b",
              "kind": "node",
            },
          ],
          "intentDigest": "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa",
          "nextRevision": 4,
          "receiptId": "assistant-receipt-key",
          "recordDigest": "30bc8ac36ec6b85f4aa329fd06238769c8799257961a0b1acaa96bdcb53626e4",
          "schema": "assistant-mutation-undo-recovery-v1",
          "sourceReceiptDigest": "4dd05fccb5a1b16fc30793579901b04fea3d840194ddd26ed5dfe2fecdaaf53a",
        },
        "undoTransactionId": "undo",
      }
    `)
  })

  it('holds when the user looked around before the commit, and not for an older canvas', () => {
    // The commit runs from revision 8 to 9 while the plan was made at 3. Both the proof and the
    // undo accept this, since the base may only be equal or higher.
    const later = committed(before, after, 8)
    expect(proof.readDraft(later.draft, later.intent).receipt.id).toBe('assistant-receipt-key')
    expect(undo.reverse(later.draft, stepOf(later.draft)).nodes).toEqual(saved(before).nodes)
    // A base of 2 lies below the planned 3, so the commit cannot have followed the plan.
    const earlier = committed(before, after, 2)
    expect(() => proof.readDraft(earlier.draft, earlier.intent)).toThrow(/^ASSISTANT_CANVAS_MUTATION_PROOF_V2_UNKNOWN$/)
  })

  it('fails once the canvas or the receipt differs from the plan', () => {
    const { draft, intent } = committed(before, after)
    const { executionReceipts } = draft.assistantTaskLedger!
    const [receipt] = executionReceipts!
    const withReceipts = (receipts: typeof executionReceipts) => ({
      ...draft,
      assistantTaskLedger: { ...draft.assistantTaskLedger!, executionReceipts: receipts },
    })
    const warned = { ...receipt!, verification: { ...receipt!.verification!, warnings: ['x'] } }
    // In turn: the object no longer matches its planned digest, the receipt is there twice, and a
    // warning stands where none is allowed.
    for (const canvas of [rewrite(draft, 'b', 'C'), withReceipts([receipt!, receipt!]), withReceipts([warned])]) {
      expect(() => proof.readDraft(canvas, intent)).toThrow('ASSISTANT_CANVAS_MUTATION_PROOF_V2_UNKNOWN')
    }
  })
})
