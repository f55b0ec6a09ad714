/*
 * Two readers turn unknown data into a frozen layout plan or a frozen layout intent, and each
 * stops at the first rule that is broken. The intent reader puts a plan together out of its own
 * fields and sends it through the plan reader, so the rules for moves and revisions stand in one
 * place. It then ties that plan to the selected nodes and to the digest the intent brought along.
 * Refusals go to the caller's callback first and end in a thrown error either way.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { digestText, exactFields, identifier, isCount, plainArray, type Refusal } from './contract-rules.ts'
import type { LayoutMove, SelectedLayoutIntent, SelectedLayoutPlan } from './types.ts'

// A model's plan to move the selected nodes, one move for each, and the intent under which it is carried out.

const PLAN_SCHEMA = 'assistant-selected-layout-plan-v1'
const LABEL = 'selected layout intent'
const MAX_DELTA = 10_000

/**
 * Serves as the list of required input fields and as the key type of `id` below. A name added here
 * must also be added to the returned object by hand.
 */
const INTENT_IDS = [
  'confirmationId',
  'actionId',
  'executionKey',
  'canvasTransactionId',
  'undoTransactionId',
  'modelCallRef',
] as const

/** For a caller whose own refusal returns. */
export function layoutRefusalOf(onInvalid: (text: string) => unknown): Refusal {
  // A callback that throws decides the error itself; if it returns, the coded error follows. Code
  // after a bare `fail(...)` relies on never being reached.
  return (text) => {
    onInvalid(text)
    throw codedError('ASSISTANT_SELECTED_LAYOUT_CONTRACT_INVALID', text)
  }
}

/**
 * The limit counts code points and not UTF-16 units, so an emoji outside the basic plane counts
 * once.
 */
function boundedId(value: unknown, maxCodePoints: number, label: string, fail: Refusal): string {
  const id = identifier(value, label, fail)
  return codePointLength(id) <= maxCodePoints ? id : fail(`${label} is invalid`)
}

/**
 * Goal and plan revisions start at 1, whereas an intent's scene revision may be 0.
 */
function revision(value: unknown, label: string, fail: Refusal): number {
  return isCount(value) && value >= 1 ? value : fail(`${label} is invalid`)
}

function readMove(value: unknown, fail: Refusal): LayoutMove {
  const label = 'selected layout move'
  const { type, node, deltaX, deltaY } = exactFields(value, ['type', 'node', 'deltaX', 'deltaY'], label, fail)
  // Whole numbers from -10,000 to 10,000, both ends included; strings, fractions and NaN fail the
  // integer test.
  const isDelta = (delta: unknown): delta is number =>
    Number.isSafeInteger(delta) && Math.abs(delta as number) <= MAX_DELTA
  // One axis may stay still, so (40, 0) passes, but (0, 0) would move nothing and is refused.
  if (type !== 'v2_move_node' || !isDelta(deltaX) || !isDelta(deltaY) || (deltaX === 0 && deltaY === 0)) {
    return fail(`${label} is invalid`)
  }
  return { type, node: boundedId(node, 128, `${label} node`, fail), deltaX, deltaY }
}

export function cleanAssistantSelectedLayoutPlanV1(
  value: unknown,
  onInvalid: (text: string) => unknown,
): SelectedLayoutPlan {
  const label = 'selected layout plan'
  const fail = layoutRefusalOf(onInvalid)
  const keys = ['schema', 'contextDigest', 'goalRevision', 'planRevision', 'moves'] as const
  const fields = exactFields(value, keys, label, fail)
  if (fields.schema !== PLAN_SCHEMA) fail(`${label} schema is invalid`)
  const moves = plainArray(fields.moves, fail, `${label} moves`, 2, 6).map((move) => readMove(move, fail))
  // Two moves of one node shrink the set: n1 and n1 give size 1 against 2 moves. The intent's
  // target check relies on this.
  if (new Set(moves.map(({ node }) => node)).size < moves.length) fail(`${label} moves a node twice`)
  return deepFreeze({
    schema: PLAN_SCHEMA,
    contextDigest: digestText(fields.contextDigest, `${label} context digest`, fail),
    goalRevision: revision(fields.goalRevision, `${label} goal revision`, fail),
    planRevision: revision(fields.planRevision, `${label} revision`, fail),
    moves,
  })
}

/**
 * Pass a plan as the reader returns it, because the intent reader compares against the digest of
 * its own cleaned plan.
 */
export const selectedLayoutPlanDigest = (plan: SelectedLayoutPlan): string => digest(PLAN_SCHEMA, plan)

export function cleanAssistantSelectedLayoutIntentV1(
  value: unknown,
  onInvalid: (text: string) => unknown,
): SelectedLayoutIntent {
  const fail = layoutRefusalOf(onInvalid)
  const planKeys = ['contextDigest', 'goalRevision', 'planRevision', 'moves', 'planDigest'] as const
  const keys = ['schema', ...INTENT_IDS, ...planKeys, 'sceneRevision', 'selectedNodeIds'] as const
  const fields = exactFields(value, keys, LABEL, fail)
  const selectedNodeIds = plainArray(fields.selectedNodeIds, fail, `${LABEL} nodes`, 2, 6).map((id) =>
    boundedId(id, 128, `${LABEL} node`, fail),
  )
  const { contextDigest, goalRevision, planRevision, sceneRevision } = fields
  // The plan's schema is filled in here, since the intent's own schema is checked further down. A
  // bad move is therefore reported under the plan's label.
  const plan = cleanAssistantSelectedLayoutPlanV1(
    { schema: PLAN_SCHEMA, contextDigest, goalRevision, planRevision, moves: fields.moves },
    onInvalid,
  )
  const targets = new Set(selectedNodeIds)
  // Equal sizes without duplicates, plus every move hitting a target, make both sets the same, in
  // whatever order. Selected n1 and n3 with moves for n1 and n2 agree in size but fail on n2.
  const isWhole = targets.size === selectedNodeIds.length && plan.moves.length === targets.size
  const isOfPlan = isWhole && plan.moves.every(({ node }) => targets.has(node))
  if (fields.schema !== 'assistant-selected-layout-intent-v1' || !isCount(sceneRevision) || !isOfPlan) {
    return fail(`${LABEL} does not match its target set`)
  }
  if (fields.planDigest !== selectedLayoutPlanDigest(plan)) fail(`${LABEL} does not match its plan`)
  const id = (key: (typeof INTENT_IDS)[number]) => boundedId(fields[key], 160, `${LABEL} ${key}`, fail)
  // Plan values are taken from the cleaned plan, not from the raw fields. The ids are read only
  // now, so a bad one is reported after the target and digest checks.
  return deepFreeze({
    schema: 'assistant-selected-layout-intent-v1',
    confirmationId: id('confirmationId'),
    actionId: id('actionId'),
    executionKey: id('executionKey'),
    canvasTransactionId: id('canvasTransactionId'),
    undoTransactionId: id('undoTransactionId'),
    contextDigest: plan.contextDigest,
    sceneRevision,
    goalRevision: plan.goalRevision,
    planRevision: plan.planRevision,
    modelCallRef: id('modelCallRef'),
    planDigest: selectedLayoutPlanDigest(plan),
    selectedNodeIds,
    moves: plan.moves,
  })
}
