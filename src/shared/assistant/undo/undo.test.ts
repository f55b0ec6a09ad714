/*
 * Tests the readers from both sides: well-formed data must come back equal, and data with one
 * fault must be refused with the right text. The fixtures build on each other, from a moved node
 * to proofs, from proofs to task steps, and from those to undo actions. A changed number or id at
 * the top therefore reaches many cases below.
 */
import { describe, expect, it } from 'vitest'
import { changed, HEX } from '#shared/models/protocols/testing.ts'
import { cleanAssistantRuntimeActionIntentV1 } from './action-intents.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from './recovery-proofs.ts'
import { cleanAssistantSelectedLayoutPlanV1, selectedLayoutPlanDigest } from './selected-layout.ts'
import { cleanAssistantRuntimeUndoActionV1 } from './undo-action.ts'

/**
 * Throws the bare text, so a case can match the label of the reader that refused.
 */
const refuse = (text: string) => {
  throw new Error(text)
}

/**
 * Consistent by design: 100 + 40 = 140 and 0 + 0 = 0. Cases below break one number at a time.
 */
const MOVED = {
  beforeX: 100,
  beforeY: 0,
  deltaX: 40,
  deltaY: 0,
  afterX: 140,
  afterY: 0,
  targetNodeId: 'node-1',
  targetNodeType: 'tessary-v2-basic-text',
}
const REVISIONS = { baseRevision: 4, nextRevision: 5 }
/**
 * A single move holds the node's members directly, while the layout proof puts the same node in a
 * list.
 */
const MOVE = { actionId: 'action-1', actionType: 'v2_move_node', receiptId: 'receipt-1', ...REVISIONS, ...MOVED }
const LAYOUT = {
  schema: 'assistant-selected-layout-recovery-v1',
  actionId: 'action-2',
  actionType: 'v2_move_node',
  receiptId: 'receipt-2',
  ...REVISIONS,
  nodes: [MOVED],
}
const CREATION = {
  schema: 'assistant-create-node-recovery-v1',
  actionId: 'action-3',
  actionType: 'v2_create_node',
  receiptId: 'receipt-3',
  ...REVISIONS,
  postStateDigest: HEX,
  targetNodeId: 'node-2',
  targetNodeType: 'tessary-v2-basic-text',
}

/**
 * The index keeps the transaction names distinct, and the action id is copied from the proof so
 * that the two agree.
 */
const step = (recovery: { readonly actionId: string }, index: number) => ({
  actionId: recovery.actionId,
  executionKey: `key-${index}`,
  canvasTransactionId: `transaction-${index}`,
  undoTransactionId: `undo-${index}`,
  recovery,
})
/**
 * The layout comes first and gets `key-0` and `undo-0`, which makes it the newest step; the move
 * gets index 1 and the creation index 2.
 */
const TASK = { schema: 'assistant-task-canvas-recovery-v1', steps: [LAYOUT, MOVE, CREATION].map(step) }

describe('a recovery proof', () => {
  it.each([[MOVE], [LAYOUT], [CREATION], [TASK]])('reads back as it was written %#', (proof) => {
    expect(cleanAssistantRuntimeUndoRecoveryProofV1(proof, refuse)).toEqual(proof)
  })

  // Each row breaks one rule. In the fourth the sum still holds, 100 + 0 = 100, so it is the move
  // by nothing that is refused. `undo-0` already belongs to the first step and `receipt-2` to its
  // layout proof, so both rows create duplicates across steps. Seven nodes are too many for a
  // layout, and one step is too few for a task.
  it.each([
    [MOVE, 'afterX', 141],
    [MOVE, 'more', 1],
    [MOVE, 'nextRevision', 4],
    [{ ...MOVE, afterX: 100 }, 'deltaX', 0],
    [LAYOUT, 'nodes', [MOVED, MOVED]],
    [LAYOUT, 'nodes', Array.from({ length: 7 }, (_, index) => ({ ...MOVED, targetNodeId: `node-${index}` }))],
    [CREATION, 'postStateDigest', 'A'.repeat(64)],
    [TASK, 'steps.1.undoTransactionId', 'undo-0'],
    [TASK, 'steps.1.recovery.receiptId', 'receipt-2'],
    [TASK, 'steps', TASK.steps.slice(0, 1)],
  ])('%# is refused with %s %o', (proof, path, member) => {
    // A string given to `toThrow` matches part of the message, so the label is enough.
    expect(() => cleanAssistantRuntimeUndoRecoveryProofV1(changed<object>(proof, path, member), refuse)).toThrow(
      'Canvas undo recovery',
    )
  })
})

describe('an undo', () => {
  const undo = { schema: 'assistant-create-node-undo-v1', sourceRunId: 'run-1', ...step(CREATION, 0) }
  // The order of the spreads matters: the newest step replaces the creation's ids, turning
  // `action-3` into `action-2`, and `recovery` comes last to replace the step's own proof with the
  // whole task.
  const taskUndo = { ...undo, schema: 'assistant-task-canvas-undo-v1', ...TASK.steps[0], recovery: TASK }

  it('belongs to its proof', () => {
    expect(cleanAssistantRuntimeUndoActionV1(undo, refuse)).toEqual(undo)
    expect(cleanAssistantRuntimeUndoActionV1(taskUndo, refuse)).toEqual(taskUndo)
  })

  // The first row differs in action id as well, `action-3` against `action-2`, yet expects the
  // schema text, which fixes the order of the two checks.
  it.each([
    [{ ...undo, recovery: LAYOUT }, 'schema does not match its recovery proof'],
    [{ ...undo, actionId: 'action-9' }, 'does not match its recovery proof'],
    [{ ...taskUndo, executionKey: 'key-9' }, 'does not match its newest task step'],
    [{ ...undo, schema: 'undo-v9' }, 'schema is invalid'],
  ])('%# is refused: %s', (wrong, text) => {
    expect(() => cleanAssistantRuntimeUndoActionV1(wrong, refuse)).toThrow(`Canvas move undo ${text}`)
    // With a callback that simply returns, the reader must still throw, now with its own code.
    expect(() => cleanAssistantRuntimeUndoActionV1(wrong, () => {})).toThrow('ASSISTANT_RUNTIME_UNDO_CONTRACT_INVALID')
  })
})

describe('an action intent', () => {
  // No canvas transaction id here, because the fixed move intent has none; the layout adds its
  // own.
  const ids = { confirmationId: 'c', actionId: 'a', executionKey: 'e', undoTransactionId: 'u' }
  const move = {
    schema: 'assistant-deterministic-move-intent-v1',
    ...ids,
    targetNodeId: 'n',
    sceneRevision: 0,
    deltaX: 40,
    deltaY: 0,
  }
  const moves = ['n1', 'n2'].map((node) => ({ type: 'v2_move_node', node, deltaX: 1, deltaY: 0 }))
  // Shared by the plan and the intent, so that the digest taken from one fits the other.
  const facts = { contextDigest: HEX, goalRevision: 1, planRevision: 1, moves }
  // Cleaned first, since the digest in the intent has to match that of a cleaned plan.
  const plan = cleanAssistantSelectedLayoutPlanV1({ schema: 'assistant-selected-layout-plan-v1', ...facts }, refuse)
  const layout = {
    schema: 'assistant-selected-layout-intent-v1',
    ...ids,
    canvasTransactionId: 't',
    ...facts,
    modelCallRef: 'm',
    sceneRevision: 0,
    planDigest: selectedLayoutPlanDigest(plan),
    selectedNodeIds: ['n1', 'n2'],
  }
  const tool = {
    schema: 'assistant-provider-canvas-tool-reference-v1',
    actionRef: 'a',
    capabilityId: 'canvas-arrange-selected-v1',
    action: 'arrange',
    targetCount: 3,
    summary: '排列 3 个节点',
    executionKey: 'e',
    intentDigest: HEX,
    assistantModeId: 'low-risk-auto',
  }

  it('reads back as it was written', () => {
    for (const intent of [move, layout, tool]) {
      expect(cleanAssistantRuntimeActionIntentV1(intent, refuse)).toEqual(intent)
    }
  })

  // An unknown schema ends up with the deterministic move's text, so that reader also answers for
  // unrecognised intents. In the layout row the counts agree at two, but the move for n2 has no
  // selected node. The last two rows hold nothing but a schema, which is enough to reach the
  // reader whose text they expect.
  it.each([
    [{ ...move, deltaX: 41 }, 'deterministic move intent'],
    [{ ...move, schema: 'anything' }, 'deterministic move intent'],
    [{ ...tool, targetCount: 1 }, 'provider Canvas tool reference'],
    [{ ...tool, summary: 'a\nb' }, 'provider Canvas tool reference'],
    [{ ...layout, selectedNodeIds: ['n1', 'n3'] }, 'selected layout intent'],
    [{ schema: 'assistant-main-generation-confirmation-v4' }, 'generation confirmation is invalid'],
    [{ schema: 'assistant-material-limit-pause-v1' }, 'material limit pause is invalid'],
  ])('%# is refused by its owner: %s', (intent, text) => {
    expect(() => cleanAssistantRuntimeActionIntentV1(intent, refuse)).toThrow(text)
  })
})
