/*
 * Checks the path of a reply in three stages: reading its block, deciding what becomes of it, and
 * building the ledger and result for a failure. The first two run mostly as tables with one row
 * for each case, and the last works on hand-made decisions, so it does not depend on the parser.
 * STEP, MOVE, table and OFFER are shared fixtures that rows use as they are or spread into changed
 * copies. Ledgers start from null, so what they hold comes from the call under test.
 */
import { describe, expect, test } from 'vitest'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import { normalizeTaskLedger } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantActionInput, ExpectedCanvasAction } from '../types.ts'
import { parseReplyActionBlock } from './action-block.ts'
import { decideProtocolOutcome, isUnboundProposalText, type ProtocolFailureDecision } from './protocol-outcome.ts'
import { buildProtocolBlockResult, buildProtocolRepairResult, recordProtocolRecovery } from './protocol-results.ts'

/**
 * JSON.stringify drops keys that are undefined, so a row can remove a field by setting it to
 * undefined.
 */
const block = (value: unknown) => `<tessary-actions>${JSON.stringify(value)}</tessary-actions>`
/**
 * deltaY is 0, yet the move is good because deltaX is 40. The row that sets deltaX to 0 leaves no
 * movement and is refused.
 */
const MOVE = { type: 'v2_move_node', node: '图片1', deltaX: 40, deltaY: 0 }

// Each row holds a name, a reply and the part of the reading that must match. In the row with one
// bad action, only the second entry lacks its node, and it supplies both the field and the
// rejected type.
test.each<[string, string, object]>([
  ['no block', '好的。', { category: 'absent' }],
  ['an open block', '<tessary-actions>[', { category: 'malformed' }],
  ['actions outside of a block', '{"type": "v2_run_node"}', { category: 'malformed' }],
  ['an empty list', block([]), { category: 'malformed' }],
  ['a list in a list', block([[MOVE]]), { category: 'malformed' }],
  ['two blocks', block(MOVE) + block(MOVE), { category: 'mixed' }],
  [
    'one action in a fence',
    '<tessary-actions>```json\n{"type":"v2_arrange_canvas"}```</tessary-actions>',
    { category: 'valid' },
  ],
  ['no type', block({ node: 'a' }), { category: 'missing-field', field: 'type' }],
  ['a type that is none', block({ type: 7 }), { category: 'invalid-value', field: 'type' }],
  ['an old name', block({ type: 'move_node' }), { category: 'retired', rejectedActionType: 'move_node' }],
  ['an unknown name', block({ type: 'v2_delete_node' }), { category: 'unknown' }],
  ['a missing field', block({ ...MOVE, deltaY: undefined }), { category: 'missing-field', field: 'deltaY' }],
  ['nothing to update', block({ type: 'v2_update_node', node: 'a' }), { category: 'missing-field', field: 'prompt' }],
  ['a wrong value', block({ ...MOVE, deltaX: '40' }), { category: 'invalid-value', field: 'deltaX' }],
  [
    'a choice that is not offered',
    block({ type: 'v2_create_node', kind: 'hologram' }),
    { category: 'invalid-value', field: 'kind' },
  ],
  ['a move to where it is', block({ ...MOVE, deltaX: 0 }), { category: 'invalid-value' }],
  ['an action of another step', block({ type: 'v2_run_node', node: 'a' }), { category: 'type-mismatch' }],
  [
    'one bad among good ones',
    block([MOVE, { type: 'v2_move_node' }, MOVE]),
    { category: 'mixed', field: 'node', observedActionTypes: ['v2_move_node'], rejectedActionType: 'v2_move_node' },
  ],
  [
    'good ones',
    block([MOVE, MOVE]),
    { category: 'valid', actions: [MOVE, MOVE], observedActionTypes: ['v2_move_node'] },
  ],
])('%s', (_name, reply, reading) => {
  // With v2_run_node left out, a well-formed run action gets as far as the last check and gives
  // type-mismatch.
  const allowed = ['v2_move_node', 'v2_arrange_canvas', 'v2_create_node', 'v2_update_node']
  expect(parseReplyActionBlock(reply, allowed)).toMatchObject(reading)
})

/**
 * No requiredActionTypes are set, so the allowed list also serves as the expected one. No
 * tableTemplateId is set either, so the template of a table is not compared.
 */
const STEP: ExpectedCanvasAction = {
  executionKey: 'assistant-execution:v2:key',
  proposalId: 'plan-1',
  stepId: 'step-1',
  hostRoleId: 'general',
  canonicalGoal: '做分镜表',
  allowedActionTypes: ['v2_create_table_node'],
  acceptance: { maxCreatedTargets: 1, requirePopulatedRows: true },
}
const table = { type: 'v2_create_table_node', templateId: 'shot-list', rows: [{ 镜号: '1' }] }
/**
 * 要不要开始 makes it an offer, and 创建 with 节点 makes it a canvas change.
 */
const OFFER = '要不要开始？我会创建三个图片节点。'

describe('what becomes of a reply', () => {
  // Attempt 1 marks the reply as the second try, and the source category says what the first one
  // got wrong.
  const repairOf = (protocolRepairSourceCategory: AssistantActionInput['protocolRepairSourceCategory']) => ({
    protocolRepairAttempt: 1,
    protocolRepairSourceCategory,
  })
  const confirmed = { expectedCanvasAction: STEP }

  // The last value is left out for kinds that carry no category.
  test.each<[string, string, Partial<AssistantActionInput>, string, (string | undefined)?]>([
    ['an answer', '这是雨夜。', {}, 'ordinary-absent'],
    ['no block for an order', '好的。', { userMessage: '把图片1往右移' }, 'block', 'absent'],
    ['an offer in words', OFFER, {}, 'repair', 'unbound-proposal'],
    ['the same offer again', OFFER, repairOf('unbound-proposal'), 'block', 'unbound-proposal'],
    ['actions where a plan was wanted', block(MOVE), repairOf('unbound-proposal'), 'block', 'unbound-proposal'],
    ['a broken block in an ordinary turn', block([]), {}, 'block', 'malformed'],
    ['a broken block in a confirmed step', block([]), confirmed, 'repair', 'malformed'],
    ['a second one', block([]), { ...confirmed, ...repairOf('malformed') }, 'block', 'malformed'],
    ['a good repair', block(table), { ...confirmed, ...repairOf('malformed') }, 'actions'],
    ['two tables for one', block([table, table]), confirmed, 'repair', 'invalid-value'],
    ['an empty table', block({ ...table, rows: undefined }), confirmed, 'repair', 'invalid-value'],
    [
      'anything in a turn that is blocked',
      block(MOVE),
      { forcedProtocolFailureCategory: 'protected-contract-overflow' },
      'block',
      'protected-contract-overflow',
    ],
  ])('%s', (_name, reply, input, kind, category) => {
    // The row's input is spread last, so it can replace the neutral userMessage. No plan is
    // stored, and the reply serves as both texts.
    const decision = decideProtocolOutcome({ responseBody: reply, userMessage: '你好', ...input }, false, reply, reply)
    // A good repair carries recoveredCategory, not category, so undefined is expected there.
    expect([decision.kind, 'category' in decision ? decision.category : undefined]).toEqual([kind, category])
  })

  test('a stored plan is what an offer needs', () => {
    const input = { responseBody: OFFER, userMessage: '你好', ...repairOf('unbound-proposal') }
    // The same input is blocked in the table above; only the stored plan differs.
    expect(decideProtocolOutcome(input, true, OFFER, OFFER).kind).toBe('stored-plan')
    expect(recordProtocolRecovery(null, input, 'unbound-proposal', []).protocolFailures).toMatchObject([
      { outcome: 'recovered', routeKind: 'proposal-binding', correctionCount: 1 },
    ])
    expect(isUnboundProposalText('这张图片很好，同意你的看法。')).toBe(false)
  })
})

describe('a reply that cannot be used', () => {
  const input: AssistantActionInput = { responseBody: '', userMessage: '继续', expectedCanvasAction: STEP }
  const decision = (kind: 'repair' | 'block'): ProtocolFailureDecision => ({
    kind,
    category: 'malformed',
    observedActionTypes: [],
  })

  test('is asked for once more, unseen by the user', () => {
    const { ledger, result } = buildProtocolRepairResult(input, decision('repair'), null)
    expect(result).toMatchObject({
      outcome: 'waiting',
      visibleBody: '',
      protocolRepair: {
        kind: 'repair-action',
        canonicalGoal: '做分镜表',
        requiredActionTypes: ['v2_create_table_node'],
      },
    })
    // A malformed reply within a step takes this route; without STEP it would be ordinary.
    expect(ledger.protocolFailures).toMatchObject([{ outcome: 'repair-requested', routeKind: 'confirm-workflow-plan' }])
  })

  test('blocks its step with a sentence', () => {
    // The attempt number of 1 becomes the correctionCount in the receipt below.
    const second = { ...input, protocolRepairAttempt: 1 }
    const { ledger, result } = buildProtocolBlockResult(second, decision('block'), null)
    const text = '这次没有修改画布，返回的操作没有通过当前步骤校验。请重新发起这一步。'
    expect(result).toMatchObject({ outcome: 'blocked', visibleBody: text, error: text, mutationCount: 0 })
    expect(findExecutionReceipt(ledger, STEP.executionKey)).toMatchObject({
      status: 'blocked',
      correctionCount: 1,
      summaries: [text],
    })
    // Normalising must change nothing, so the records written for a block have to be in the
    // normaliser's own form already.
    expect(normalizeTaskLedger(ledger)).toEqual(ledger)
  })
})
