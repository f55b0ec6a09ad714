/*
 * Reads unknown data as an undo action and checks that its parts belong together. The recovery
 * proof is first read by itself; then its schema is compared with the one the action's schema
 * calls for, and its ids with the action's. The result is frozen.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactFields, identifier, refusalOf } from './contract-rules.ts'
import { readRecovery } from './recovery-proofs.ts'
import type { UndoAction } from './types.ts'

const LABEL = 'Canvas move undo'

/** Which proof each kind of undo carries; the proof of a single move has no schema. */
const RECOVERY_SCHEMAS: Readonly<Record<UndoAction['schema'], UndoAction['recovery']['schema']>> = {
  'assistant-deterministic-move-undo-v1': undefined,
  'assistant-selected-layout-undo-v1': 'assistant-selected-layout-recovery-v1',
  'assistant-create-node-undo-v1': 'assistant-create-node-recovery-v1',
  'assistant-mutation-undo-v1': 'assistant-mutation-undo-recovery-v1',
  'assistant-task-canvas-undo-v1': 'assistant-task-canvas-recovery-v1',
}

const IDS = ['sourceRunId', 'actionId', 'executionKey', 'canvasTransactionId', 'undoTransactionId'] as const

/** The undo that the page is to carry out. */
export function cleanAssistantRuntimeUndoActionV1(value: unknown, onInvalid: (text: string) => unknown): UndoAction {
  const fail = refusalOf(onInvalid)
  const fields = exactFields(value, ['schema', ...IDS, 'recovery'], LABEL, fail)
  const schema = fields.schema as UndoAction['schema']
  // Only own keys count, so an inherited name such as `toString` is not taken for a kind of undo.
  if (!Object.hasOwn(RECOVERY_SCHEMAS, String(schema))) fail(`${LABEL} schema is invalid`)
  const id = (key: (typeof IDS)[number]) => identifier(fields[key], `${LABEL} ${key}`, fail)
  const ids = {
    sourceRunId: id('sourceRunId'),
    actionId: id('actionId'),
    executionKey: id('executionKey'),
    canvasTransactionId: id('canvasTransactionId'),
    undoTransactionId: id('undoTransactionId'),
  }
  const recovery = readRecovery(fields.recovery, LABEL, fail)
  // For a single move both sides are undefined and therefore equal. A creation undo holding a
  // layout proof stops here.
  if (recovery.schema !== RECOVERY_SCHEMAS[schema]) fail(`${LABEL} schema does not match its recovery proof`)
  // A task proof has no action id of its own, so the action must repeat the four ids of its newest
  // step. The run id is dropped first because steps don't carry one. Other proofs are compared by
  // action id alone.
  if (recovery.schema === 'assistant-task-canvas-recovery-v1') {
    const { sourceRunId: _run, ...stepIds } = ids
    // Relies on `readRecovery` having refused a task without steps.
    const newest = recovery.steps[0]!
    const names = Object.keys(stepIds) as (keyof typeof stepIds)[]
    if (names.some((name) => newest[name] !== ids[name])) fail(`${LABEL} does not match its newest task step`)
  } else if (recovery.actionId !== ids.actionId) fail(`${LABEL} does not match its recovery proof`)
  // The cast is needed because TypeScript cannot connect the separately checked schema and proof.
  return deepFreeze({ schema, ...ids, recovery } as UndoAction)
}
