/*
 * Exercises the assistant's ledger from the reading of single actions up to the receipts that
 * record their execution. The early tests pin down target ids, action reading and risk. The middle
 * ones build evidence from one shared draft and compare it with changed copies. The last group
 * feeds a pending action and a plan through the ledger reader, the choice of the active proposal
 * and the receipt writer. Fixtures are shared within a group, so variants are made by spreading
 * them into new objects.
 */
import { describe, expect, it, test } from 'vitest'
import { testDraft, testEdge, testGroup, testNode } from '../testing.ts'
import type { CanvasDraft } from '../types.ts'
import { classifyActionRisk, proposalRiskOf } from './action-risk.ts'
import { normalizeAssistantCanvasAction } from './canvas-actions.ts'
import { normalizeExecutionReceipt } from './execution-receipt.ts'
import {
  buildAssistantExecutionPostStateEvidence,
  buildAssistantExecutionPostStateEvidenceForVersion,
  digestValue,
  hashText,
} from './post-state.ts'
import { resolveActiveProposal } from './proposals.ts'
import { recordProtocolFailure } from './protocol-failures.ts'
import { verifyReceiptCurrent } from './receipt-check.ts'
import { isAssistantReceiptTargetId, requireAssistantReceiptTargetIds } from './receipt-targets.ts'
import { MAX_UNDO_RECORD_BYTES, upsertExecutionReceipt } from './receipt-writer.ts'
import { normalizeTaskLedger } from './task-ledger.ts'
import type { ReceiptActionType } from './types.ts'
import { normalizeWorkflowPlan } from './workflow-plan.ts'

const CONFIRM = { id: 'yes', label: '确认', message: '确认', kind: 'confirm' }

test('a receipt target is any id without a path in it', () => {
  // The second id holds 256 characters of two UTF-16 units each, a length of 512, and is accepted;
  // 513 plain letters are refused. The refused ids also cover empty text, outer whitespace, both
  // slashes and a control character.
  const ids = ['a b', '𠀀'.repeat(256), '', ' a', 'a\n', 'a/b', 'a\\b', 'a\u007f', 'x'.repeat(513)]
  expect(ids.map(isAssistantReceiptTargetId)).toEqual([true, true, ...Array.from({ length: 7 }, () => false)])
  // Repeats are removed and the first appearance sets the order; the result is not sorted.
  expect(requireAssistantReceiptTargetIds(['b', 'a', 'b'])).toEqual(['b', 'a'])
  // The copies would shrink to a single id, so the error shows that the limit of 16384 applies to
  // the list as handed in, before repeats are removed.
  expect(() => requireAssistantReceiptTargetIds(Array.from({ length: 16_385 }, () => 'a'))).toThrow(
    'ASSISTANT_RECEIPT_TARGET_ID_INVALID',
  )
})

describe('what a model wrote as an action', () => {
  // Pairs of what was written and what must come out, where undefined means that the action is
  // refused.
  it.each<[Record<string, unknown>, object | undefined]>([
    [
      { type: ' v2_run_node ', target: '图片1' },
      { type: 'v2_run_node', node: '图片1' },
    ],
    // A blank key that comes first hides the usable one behind it.
    [{ type: 'v2_update_group_category', group: ' ', target: '组1', category: '角色' }, undefined],
    [{ type: 'v2_move_node', node: 'a', deltaX: 0, deltaY: 0 }, undefined],
    [
      { type: 'v2_move_node', node: 'a', deltaX: 0, deltaY: 5 },
      { type: 'v2_move_node', node: 'a', deltaX: 0, deltaY: 5 },
    ],
    [{ type: 'v2_update_node', node: 'a', presetId: '', prompt: 'fox' }, undefined],
    [
      { type: 'v2_set_resource_favorite', resource: 'r', favorite: null, isFavorite: true },
      { type: 'v2_set_resource_favorite', resource: 'r', favorite: true },
    ],
    [
      { type: 'v2_transfer_node_text', from: 'a', mode: 'APPEND_TEXT' },
      { type: 'v2_transfer_node_text', from: 'a' },
    ],
    [{ type: 'v2_update_table_rows', table: 't', rows: [{ 镜号: 1 }], mode: '随便' }, undefined],
    [{ type: 'v9_unknown', node: 'a' }, undefined],
  ])('%j', (written, action) => expect(normalizeAssistantCanvasAction(written)).toEqual(action))

  it('is destructive once it replaces something', () => {
    const riskOf = (written: object) => classifyActionRisk(normalizeAssistantCanvasAction(written)!)
    const rows = { type: 'v2_update_table_rows', table: 't', rows: [{ 镜号: 1, 画面: '雨' }] }
    // Without a mode the rows are appended, and the number 1 arrives as the text '1'.
    expect(normalizeAssistantCanvasAction(rows)).toMatchObject({ mode: 'append', rows: [{ 镜号: '1', 画面: '雨' }] })
    // The same rows change class through the mode alone: appending is a draft, overwriting
    // destroys what was there.
    expect([riskOf(rows), riskOf({ ...rows, mode: '覆盖' })]).toEqual(['low-risk-draft', 'destructive-edit'])
    expect(riskOf({ type: 'v2_update_node', node: 'a', prompt: 'fox' })).toBe('destructive-edit')
    // A proposal without risks still asks for confirmation, and one high risk outweighs the
    // harmless one beside it.
    expect([[], ['read-only'], ['read-only', 'batch-operation']].map((risks) => proposalRiskOf(risks as []))).toEqual([
      'confirm',
      'low',
      'high',
    ])
  })
})

describe('the evidence of what an action left', () => {
  const table = testNode('table', 't')
  const nodes = [testNode('text', 'a', { data: { text: '雨' } }), testNode('text', 'b', { x: 900 }), table]
  // Nodes a and b are joined by an edge and share group g, while table t stands outside both.
  const draft = testDraft({ nodes, edges: [testEdge('a', 'b')], groups: [testGroup('g', [nodes[0]!, nodes[1]!])] })
  // Returns just the fingerprint, so that the comparisons below show whether the covered state
  // differs.
  const evidence = (actionTypes: string[], stableTargetIds: string[], of: CanvasDraft = draft) =>
    buildAssistantExecutionPostStateEvidence({ draft: of, actionTypes, stableTargetIds }).postStateFingerprint
  // Changes one node in a copy and leaves the shared draft as it was, since the other tests
  // compare against it.
  const withNode = (id: string, change: (node: (typeof nodes)[number]) => object) =>
    ({ ...draft, nodes: nodes.map((node) => (node.id === id ? change(node) : node)) }) as CanvasDraft

  it('is a fixed byte form', () => {
    // Fingerprints are saved inside receipts and compared later, so a change to these literal
    // values would make receipts already stored stop matching.
    expect([hashText('abc'), hashText('')]).toEqual(['1a47e90b0b873285', '811c9dc500001505'])
    // Text carries its length and hash, negative zero reads as 0, and NaN has a form of its own.
    expect([digestValue('abc'), digestValue(-0), digestValue(NaN)]).toEqual([
      'string:3:1a47e90b0b873285',
      'number:0',
      'number:invalid',
    ])
    // Undefined counts as null in a list and as absent in an object, just as JSON writes them, so
    // a draft keeps its digest after being saved and loaded.
    expect(digestValue([undefined, { a: undefined }])).toBe(digestValue([null, {}]))
    // One node, one group and one id that exists nowhere; the missing one still counts, hence the
    // target count of 3 below.
    const input = { draft, actionTypes: ['v2_move_node'], stableTargetIds: ['a', 'g', 'none'] }
    // The older form must remain reproducible beside the current one, since the same input gives a
    // different fingerprint under each version.
    expect(buildAssistantExecutionPostStateEvidenceForVersion(input, 'v1')).toMatchInlineSnapshot(`
      {
        "postStateFingerprint": "ps1-2d3682f1a132663d",
        "postStateProofVersion": "v1",
        "postStateTargetCount": 3,
      }
    `)
    expect(buildAssistantExecutionPostStateEvidence(input)).toMatchInlineSnapshot(`
      {
        "postStateFingerprint": "ps2-bbaf33b283004b20",
        "postStateProofVersion": "v2",
        "postStateTargetCount": 3,
      }
    `)
  })

  it('sees what the action can change and nothing else', () => {
    // Text size and focus are not part of what a row update can change, so the evidence must
    // ignore them.
    const restyled = withNode('t', (node) => ({ ...node, data: { ...node.data, textSize: 'large', autoFocus: true } }))
    const moved = withNode('b', (node) => ({ ...node, position: { x: 1, y: 1 } }))
    expect(evidence(['v2_update_table_rows'], ['t'], restyled)).toBe(evidence(['v2_update_table_rows'], ['t']))
    // Moving b leaves the evidence for creating a untouched, yet alters that for arranging the
    // canvas, even though a is the sole target both times: arranging covers more than the named
    // node.
    expect(evidence(['v2_create_node'], ['a'], moved)).toBe(evidence(['v2_create_node'], ['a']))
    expect(evidence(['v2_arrange_canvas'], ['a'], moved)).not.toBe(evidence(['v2_arrange_canvas'], ['a']))
    // Twelve targets count. The second list trims ' n0 ' into the n0 that follows it and ends at
    // n11; the first loses n12 past the limit, so both describe the same twelve.
    const many = Array.from({ length: 13 }, (_, index) => `n${index}`)
    expect(evidence(['v2_move_node'], many)).toBe(evidence(['v2_move_node'], [' n0 ', ...many.slice(0, 12)]))
  })

  it('tells whether a receipt still holds', () => {
    // Builds the receipt through the normalizer, so its evidence passes the same filters as stored
    // data. The evidence comes from the unchanged draft, and `check` then holds it against a later
    // state.
    const receiptFor = (actionTypes: ReceiptActionType[], targets: string[]) =>
      normalizeExecutionReceipt({
        id: 'r',
        proposalId: 'p',
        executionKey: 'k',
        hostRoleId: 'general',
        sourceRoleId: 'general',
        status: 'verified',
        createdAt: 1,
        updatedAt: 1,
        summaries: ['写好了'],
        expectedActionTypes: actionTypes,
        executedActionTypes: actionTypes,
        targets,
        verification: {
          status: 'verified',
          verifiedAt: 1,
          mutationCount: 1,
          actionTypes,
          changedTargets: targets,
          evidence: buildAssistantExecutionPostStateEvidence({ draft, actionTypes, stableTargetIds: targets }),
        },
      })!
    const check = (types: ReceiptActionType[], targets: string[], now: CanvasDraft) =>
      verifyReceiptCurrent(now, receiptFor(types, targets)).reason
    const rewritten = withNode('a', (node) => ({ ...node, data: { ...node.data, text: '雪' } }))
    // Dropping the first node removes a, the target of the receipts checked below.
    const without = { ...draft, nodes: nodes.slice(1) }
    // When the receipt still holds, the summary is the one written in the receipt.
    expect(verifyReceiptCurrent(draft, receiptFor(['v2_update_node'], ['a'])).summary).toBe('写好了')
    // Four outcomes in order: the text changed, the node is gone, a row update points at a text
    // node, and a removed node is absent. In the last case absence is the expected state, so the
    // receipt is current.
    expect([
      check(['v2_update_node'], ['a'], rewritten),
      check(['v2_create_node'], ['a'], without),
      check(['v2_update_table_rows'], ['a'], draft),
      check(['v2_remove_created_node'], ['gone'], draft),
    ]).toEqual(['post-state-mismatch', 'target-missing', 'target-type-mismatch', 'current'])
  })
})

describe('the ledger', () => {
  const pending = {
    createdAt: 5,
    kind: 'target',
    selector: '图片1',
    quickActions: [CONFIRM],
    canonicalGoal: '画猫',
    actions: [{ type: 'v2_run_node', node: '图片1' }],
  }
  // The second step names no actions, which a plan allows.
  const plan = {
    id: 'plan',
    title: '分镜',
    createdAt: 5,
    updatedAt: 5,
    status: 'waiting-confirmation',
    steps: [{ title: '建表', actionTypes: ['v2_create_table_node'] }, { title: '想一想' }],
  }

  it('is read part by part, and what was read reads the same again', () => {
    // A goal alone, with no `updatedAt`, does not make a ledger.
    expect(normalizeTaskLedger({ goal: '画猫' })).toBeNull()
    // Sound and damaged parts are mixed on purpose: a wrong version, a goal that is too long, a
    // receipt without a status and two broken records. The damage must not take the pending action
    // down with it.
    const stored = {
      updatedAt: 5,
      version: 7,
      status: 'waiting',
      goal: ` ${'猫'.repeat(400)}`,
      pending,
      workflowPlan: plan,
      executionReceipts: [{ id: 'no status' }],
      threadKernel: { version: 2, scope: 'damaged' },
      harnessRun: { version: 1 },
    }
    const ledger = normalizeTaskLedger(stored)!
    expect(ledger).toMatchObject({
      version: 1,
      status: 'waiting',
      goal: '猫'.repeat(360),
      pending: { selector: '图片1' },
    })
    expect(Object.keys(ledger)).not.toContain('threadKernel')
    // Reading must settle after one pass. If a second pass changed something, a ledger would drift
    // with each save and load.
    expect(normalizeTaskLedger(JSON.parse(JSON.stringify(ledger)))).toEqual(ledger)
  })

  it('refuses a plan with an unknown action anywhere', () => {
    const badStep = { title: 'x', actionTypes: ['v9'] }
    // Eight valid steps fill the plan, so the bad one stands ninth, past what is kept.
    const steps = Array.from({ length: 8 }, () => ({ title: 'x' }))
    // Actions are checked before the cut, so even a step that would be cut off refuses the plan.
    expect(normalizeWorkflowPlan({ ...plan, steps: [...steps, badStep] })).toBeUndefined()
    // With a blank title the same step is no step at all; it falls away before its unknown action
    // matters.
    expect(normalizeWorkflowPlan({ ...plan, steps: [...steps, { ...badStep, title: ' ' }] })?.steps).toHaveLength(8)
  })

  it('offers one proposal at a time', () => {
    // The clock is fixed at 10, which puts an expiry of 9 in the past.
    const active = (fields: object, now = 10) =>
      resolveActiveProposal(normalizeTaskLedger({ updatedAt: 5, ...fields }), now)
    expect(active({ pending })).toMatchObject({ kind: 'pending-action', risk: 'high', status: 'waiting-confirmation' })
    expect(active({ pending: { ...pending, expiresAt: 9 } })).toBeUndefined()
    // A pending action and a waiting plan that are not linked leave no clear choice, so neither is
    // offered.
    expect(active({ pending, workflowPlan: plan })).toBeUndefined()
    // Naming the plan's first step as parent links the two, and the pending action then takes
    // precedence over the plan.
    const sameStep = { ...pending, parentWorkflowStepId: 'workflow-step-1' }
    expect(active({ pending: sameStep, workflowPlan: plan })?.kind).toBe('pending-action')
    // A revision changes the execution key, so a receipt for the earlier form of the plan is not
    // found for the revised one.
    const keys = [plan, { ...plan, executionRevisionAt: 6 }].map(
      (workflowPlan) => active({ workflowPlan })?.executionKey,
    )
    expect(keys[0]).not.toBe(keys[1])
  })

  it('keeps one receipt for each step, and its end is final', () => {
    const proposal = resolveActiveProposal(normalizeTaskLedger({ updatedAt: 5, pending }), 10)!
    // No proposal is passed here, so the writer finds the active one in the ledger itself.
    const authorized = upsertExecutionReceipt(normalizeTaskLedger({ updatedAt: 5, pending }), {
      status: 'authorized',
      now: 11,
    })
    expect(authorized).toMatchObject({ status: 'waiting', pending: { status: 'authorized' } })
    // The second write updates the receipt of the first: the creation time stays 11, the update
    // time becomes 12, and a correction count of 3 is stored as 1.
    const verified = upsertExecutionReceipt(authorized, { proposal, status: 'verified', now: 12, correctionCount: 3 })
    expect(verified.executionReceipts).toMatchObject([{ createdAt: 11, updatedAt: 12, correctionCount: 1 }])
    expect(verified.lastActionResult).toMatchObject({ status: 'done', actionTypes: ['v2_run_node'] })
    // `toBe` demands the very same ledger object: after a verified end, a later blocked status
    // changes nothing.
    expect(upsertExecutionReceipt(verified, { proposal, status: 'blocked' })).toBe(verified)
    expect(normalizeTaskLedger(verified)).toEqual(verified)

    // A receipt for an unrelated proposal must not settle the pending action, which stays
    // authorized.
    const other = { proposalId: 'other', executionKey: 'other', status: 'verified' } as const
    expect(upsertExecutionReceipt(authorized, other).pending?.status).toBe('authorized')
  })

  it('drops the oldest receipts when there are too many or their undo records are too large', () => {
    // Each text is a quarter of the limit, so four records with their keys and quotes exceed it
    // and three fit. Freezing makes an attempt to modify a record throw.
    const record = (key: string) => Object.freeze({ key, before: 'x'.repeat(MAX_UNDO_RECORD_BYTES / 4) })
    const write = (ledger: ReturnType<typeof normalizeTaskLedger>, key: string, mutationUndo?: object) =>
      upsertExecutionReceipt(ledger, { proposalId: 'p', executionKey: key, status: 'verified', mutationUndo })
    let ledger = write(null, 'plain')
    for (const key of ['a', 'b', 'c', 'd', 'e']) ledger = write(ledger, key, record(key))
    // Newest first: a and b have been pushed out by size, while the older plain receipt stays
    // because it carries no undo record.
    expect(ledger.executionReceipts?.map((each) => each.executionKey)).toEqual(['e', 'd', 'c', 'plain'])
    // The huge record displaces the other three with undo data, leaving itself and the plain one.
    // The result is not assigned, so the loop below continues from the four receipts.
    expect(write(ledger, 'huge', { before: 'x'.repeat(5_000_000) }).executionReceipts).toHaveLength(2)
    // Four receipts plus 130 more make 134, of which 129 remain.
    for (let index = 0; index < 130; index += 1) ledger = write(ledger, `k${index}`)
    expect(ledger.executionReceipts).toHaveLength(129)
  })

  it('records what went wrong with a reply', () => {
    const failure = { category: 'mixed', outcome: 'blocked', createdAt: 36 } as const
    // Both failures share one time, so the id needs a running number to tell them apart. The 10 in
    // it is the time 36 written in base 36, and the newer failure comes first.
    const ledger = recordProtocolFailure(recordProtocolFailure(null, failure), failure)
    expect(ledger.protocolFailures?.map(({ id }) => id)).toEqual([
      'assistant-protocol-failure-10-1-mixed',
      'assistant-protocol-failure-10-0-mixed',
    ])
    // An unknown category is not recorded, and the same ledger object comes back.
    expect(recordProtocolFailure(ledger, { ...failure, category: 'other' as 'mixed' })).toBe(ledger)
  })
})
