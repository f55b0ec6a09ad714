/*
 * Reads the proof that a finished canvas change can be undone, either for one step or for a task
 * of several. `readRecovery` looks at the schema and picks the reader; a task reads each step
 * through the same single-step reader. The readers check shapes, arithmetic and identities within
 * the proof alone and do not consult the canvas. The exported function freezes the result once,
 * after everything has passed.
 */
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { createAssistantCanvasMutationUndoV1 } from '../plans/mutation-undo.ts'
import type { MutationUndoReference } from '../plans/types.ts'
import {
  digestText,
  exactFields,
  finite,
  identifier,
  isCount,
  plainArray,
  plainData,
  type Refusal,
  refusalOf,
} from './contract-rules.ts'
import type {
  CreateNodeRecovery,
  MovedNode,
  MoveRecovery,
  SelectedLayoutRecovery,
  StepRecovery,
  TaskCanvasRecovery,
  TaskUndoStep,
  UndoRecovery,
} from './types.ts'

/**
 * The upper end for the steps of one task; the lower end is 2.
 */
export const MAX_TASK_STEPS = 64

const MOVED_KEYS = [
  'afterX',
  'afterY',
  'beforeX',
  'beforeY',
  'deltaX',
  'deltaY',
  'targetNodeId',
  'targetNodeType',
] as const
const PROOF_KEYS = ['actionId', 'actionType', 'baseRevision', 'nextRevision', 'receiptId'] as const
/**
 * Besides naming the fields of a step, this list says which ids must be unique across a task.
 */
const STEP_IDS = ['actionId', 'executionKey', 'canvasTransactionId', 'undoTransactionId'] as const

type Fields<Key extends string> = Readonly<Record<Key, unknown>>

/**
 * Takes fields whose key set was already checked, so a flat move and a node inside a layout can
 * share it.
 */
function readMovedNode(fields: Fields<(typeof MOVED_KEYS)[number]>, label: string, fail: Refusal): MovedNode {
  const number = (key: (typeof MOVED_KEYS)[number]) => finite(fields[key], label, fail)
  const node = {
    afterX: number('afterX'),
    afterY: number('afterY'),
    beforeX: number('beforeX'),
    beforeY: number('beforeY'),
    deltaX: number('deltaX'),
    deltaY: number('deltaY'),
    targetNodeId: identifier(fields.targetNodeId, `${label} target node id`, fail),
    targetNodeType: identifier(fields.targetNodeType, `${label} target node type`, fail),
  }
  // A displacement of zero on both axes is no move and is refused; zero on one axis is fine.
  const isMove = node.deltaX !== 0 || node.deltaY !== 0
  // The sum is compared exactly, without tolerance: 100 plus 40 must be 140. For 0.1 plus 0.2 the
  // stored value has to be 0.30000000000000004, so the positions must come from this same
  // addition.
  const addsUp = node.afterX === node.beforeX + node.deltaX && node.afterY === node.beforeY + node.deltaY
  return isMove && addsUp ? node : fail(`${label} is inconsistent`)
}

/** Action, receipt and the one scene revision that the change made. */
function readProof<ActionType extends string>(
  fields: Fields<(typeof PROOF_KEYS)[number]>,
  actionType: ActionType,
  label: string,
  fail: Refusal,
) {
  const { baseRevision, nextRevision } = fields
  // A base revision of 7 requires a next revision of 8. A gap would mean that something else
  // changed the scene within the step.
  if (fields.actionType !== actionType || !isCount(baseRevision) || nextRevision !== baseRevision + 1) {
    return fail(`${label} is inconsistent`)
  }
  return {
    actionId: identifier(fields.actionId, `${label} action id`, fail),
    actionType,
    baseRevision,
    nextRevision,
    receiptId: identifier(fields.receiptId, `${label} receipt id`, fail),
  }
}

/**
 * The move is the one recovery without a schema field, with proof and position side by side in one
 * flat record.
 */
function readMove(value: unknown, label: string, fail: Refusal): MoveRecovery {
  const fields = exactFields(value, [...PROOF_KEYS, ...MOVED_KEYS], label, fail)
  return { ...readProof(fields, 'v2_move_node', label, fail), ...readMovedNode(fields, label, fail) }
}

function readLayout(value: unknown, label: string, fail: Refusal): SelectedLayoutRecovery {
  const fields = exactFields(value, ['schema', ...PROOF_KEYS, 'nodes'], label, fail)
  // One to six nodes, numbered from 1 in the refusal texts.
  const nodes = plainArray(fields.nodes, fail, `${label} nodes`, 1, 6).map((node, index) => {
    const nodeLabel = `${label} node ${index + 1}`
    return readMovedNode(exactFields(node, MOVED_KEYS, nodeLabel, fail), nodeLabel, fail)
  })
  // A node listed twice would have two starting positions to return to.
  if (new Set(nodes.map(({ targetNodeId }) => targetNodeId)).size < nodes.length) fail(`${label} is inconsistent`)
  // A layout shares the action type of a single move, so the schema and not `actionType` tells
  // them apart.
  const proof = readProof(fields, 'v2_move_node', label, fail)
  return { schema: 'assistant-selected-layout-recovery-v1', ...proof, nodes }
}

function readCreation(value: unknown, label: string, fail: Refusal): CreateNodeRecovery {
  const keys = ['schema', ...PROOF_KEYS, 'postStateDigest', 'targetNodeId', 'targetNodeType'] as const
  const fields = exactFields(value, keys, label, fail)
  return {
    schema: 'assistant-create-node-recovery-v1',
    ...readProof(fields, 'v2_create_node', label, fail),
    postStateDigest: digestText(fields.postStateDigest, `${label} post-state digest`, fail),
    targetNodeId: identifier(fields.targetNodeId, `${label} target node id`, fail),
    targetNodeType: identifier(fields.targetNodeType, `${label} target node type`, fail),
  }
}

function readMutation(value: unknown, label: string, fail: Refusal): MutationUndoReference {
  // The undo rules get this program's digest and canonical JSON passed in, so references are
  // checked with the same functions as used elsewhere here.
  const { cleanReference } = createAssistantCanvasMutationUndoV1({ digest, canonical: canonicalJson })
  // Whatever error the reference reader throws is replaced by one labelled refusal.
  return orNull(() => cleanReference(value)) ?? fail(`${label} is inconsistent`)
}

/**
 * The schema is read first only to choose a reader, which then checks the whole value again with
 * its exact keys. A missing schema means a plain move.
 */
function readStepRecovery(value: unknown, label: string, fail: Refusal): StepRecovery {
  switch (plainData(value, label, fail).schema) {
    case undefined:
      return readMove(value, label, fail)
    case 'assistant-selected-layout-recovery-v1':
      return readLayout(value, label, fail)
    case 'assistant-create-node-recovery-v1':
      return readCreation(value, label, fail)
    case 'assistant-mutation-undo-recovery-v1':
      return readMutation(value, label, fail)
    default:
      return fail(`${label} is inconsistent`)
  }
}

function readStep(value: unknown, label: string, fail: Refusal): TaskUndoStep {
  const fields = exactFields(value, [...STEP_IDS, 'recovery'], label, fail)
  const recovery = readStepRecovery(fields.recovery, label, fail)
  // The action id stands both in the step and in its proof. They must match, or a step could carry
  // the proof of another action.
  if (recovery.actionId !== fields.actionId) fail(`${label} is inconsistent`)
  return {
    actionId: recovery.actionId,
    executionKey: identifier(fields.executionKey, `${label} execution key`, fail),
    canvasTransactionId: identifier(fields.canvasTransactionId, `${label} canvas transaction id`, fail),
    undoTransactionId: identifier(fields.undoTransactionId, `${label} undo transaction id`, fail),
    recovery,
  }
}

/**
 * The revisions of the steps are not compared with each other: the user's own clicks and camera moves lie between
 * them. The run's journal proves the order, and the page proves each step against the canvas.
 */
function readTask(value: unknown, label: string, fail: Refusal): TaskCanvasRecovery {
  const fields = exactFields(value, ['schema', 'steps'], label, fail)
  // A single step is not accepted as a task; it has to be given as its bare recovery.
  const steps = plainArray(fields.steps, fail, `${label} steps`, 2, MAX_TASK_STEPS).map((step, index) =>
    readStep(step, `${label} step ${index + 1}`, fail),
  )
  // Five lists, each compared only within itself: three steps with two equal receipt ids leave a
  // set of 2 against 3 entries and are refused. The same text may still occur in two different
  // lists.
  const idLists = [...STEP_IDS.map((id) => steps.map((step) => step[id])), steps.map((step) => step.recovery.receiptId)]
  if (idLists.some((ids) => new Set(ids).size < ids.length)) fail(`${label} is inconsistent`)
  return { schema: 'assistant-task-canvas-recovery-v1', steps }
}

/**
 * Only the outermost value may be a task. A step whose recovery is itself a task reaches
 * `readStepRecovery`, which does not know that schema and refuses it.
 */
export function readRecovery(value: unknown, label: string, fail: Refusal): UndoRecovery {
  const isTask = plainData(value, label, fail).schema === 'assistant-task-canvas-recovery-v1'
  return isTask ? readTask(value, label, fail) : readStepRecovery(value, label, fail)
}

export function cleanAssistantRuntimeUndoRecoveryProofV1(
  value: unknown,
  onInvalid: (text: string) => unknown,
  label = 'Canvas undo recovery',
): UndoRecovery {
  // The readers return ordinary objects, so code that calls `readRecovery` directly gets an
  // unfrozen result from the move, layout, creation and task readers.
  return deepFreeze(readRecovery(value, label, refusalOf(onInvalid)))
}
