/*
 * Turns an unproved value into a typed intent by reading its schema name and handing it to the one
 * reader for that schema. The table of owners is asked first, then the readers for a tool
 * reference and a selected layout, and whatever is left goes to the reader of deterministic moves,
 * which refuses any schema but its own. The two readers written out here copy the checked fields
 * into a new object and freeze it deeply. A refusal reaches the caller through `onInvalid`, and
 * the functions do not return normally after it.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, codePointLength, isOneOf } from '#shared/kit/values.ts'
import * as generation from '../formats/generation-confirmation.ts'
import * as materialLimit from '../formats/material-limit-pause.ts'
import * as modelBudget from '../formats/model-budget-confirmation.ts'
import * as modelTurn from '../formats/model-turn-confirmation.ts'
import * as voiceConsent from '../formats/voice-consent-confirmation.ts'
import * as references from './canvas-action-references.ts'
import * as mutation from '../plans/mutation-confirmation.ts'
import { ASSISTANT_MODES } from '../runtime/risk-policy.ts'
import { digestText, exactFields, identifier, isCount, type Refusal, refusalOf } from './contract-rules.ts'
import { cleanAssistantSelectedLayoutIntentV1 } from './selected-layout.ts'
import type { ActionIntent, DeterministicMoveIntent, ProviderCanvasToolReference } from './types.ts'

// What a run has prepared and somebody has yet to decide or carry out. Each schema belongs to one owner.

interface Owner {
  /**
   * Signals an invalid value by throwing. The dispatcher drops that error and reports `refusal` in
   * its place.
   */
  readonly clean: (value: unknown) => ActionIntent
  readonly refusal: string
}

/**
 * One owner object serves every schema in `GENERATION_SCHEMAS`, so a schema added to that list is
 * routed here without a change to the table.
 */
const generations: Owner = { clean: generation.clean, refusal: 'generation confirmation is invalid' }
const mutations: Owner = { clean: mutation.clean, refusal: 'mutation confirmation is invalid' }

/**
 * Keyed by the exact schema text. The generation schemas are spread in last, so a name that also
 * stood above would go to the generation reader.
 */
const OWNERS: Readonly<Record<string, Owner>> = {
  [materialLimit.SCHEMA]: { clean: materialLimit.clean, refusal: 'material limit pause is invalid' },
  [modelBudget.SCHEMA]: { clean: modelBudget.clean, refusal: 'model budget confirmation is invalid' },
  [modelTurn.SCHEMA]: { clean: modelTurn.clean, refusal: 'model turn confirmation is invalid' },
  [voiceConsent.SCHEMA]: { clean: voiceConsent.clean, refusal: 'voice consent confirmation is invalid' },
  [references.ACTION_REFERENCE_SCHEMA]: {
    clean: references.cleanAssistantProviderCanvasProductReferenceV2,
    refusal: 'v2 Canvas product reference is invalid',
  },
  [references.CONFIRMATION_V2_SCHEMA]: {
    clean: references.cleanAssistantProviderCanvasConfirmationReferenceV2,
    refusal: 'v2 Canvas confirmation reference is invalid',
  },
  [mutation.SCHEMA]: mutations,
  [mutation.TABLE_SCHEMA]: mutations,
  [mutation.GRAPH_SCHEMA]: mutations,
  ...Object.fromEntries(generation.GENERATION_SCHEMAS.map((schema) => [schema, generations])),
}

/** What the tools of the first catalogue may do, and to how many nodes. */
const TOOL_ACTIONS = {
  move: { capabilityId: 'canvas-move-selected-v1', min: 1, max: 1 },
  arrange: { capabilityId: 'canvas-arrange-selected-v1', min: 2, max: 6 },
  create: { capabilityId: 'canvas-create-node-v1', min: 1, max: 1 },
} as const

/**
 * Accepts a single shape of move: 40 to the right and 0 down, as numbers. A `deltaX` of 41 or the
 * text "40" is refused, as is any field beyond the listed ones.
 */
function readMoveIntent(value: unknown, fail: Refusal): DeterministicMoveIntent {
  const label = 'deterministic move intent'
  // Kept as a tuple so that the same names serve both the field check and the key type of `id`
  // below.
  const ids = ['confirmationId', 'actionId', 'executionKey', 'undoTransactionId', 'targetNodeId'] as const
  const fields = exactFields(value, ['schema', ...ids, 'sceneRevision', 'deltaX', 'deltaY'], label, fail)
  const { schema, sceneRevision, deltaX, deltaY } = fields
  if (schema !== 'assistant-deterministic-move-intent-v1' || !isCount(sceneRevision) || deltaX !== 40 || deltaY !== 0) {
    return fail(`${label} is inconsistent`)
  }
  // Puts the key into the label, so a refusal names the identifier that failed.
  const id = (key: (typeof ids)[number]) => identifier(fields[key], `${label} ${key}`, fail)
  return {
    schema,
    confirmationId: id('confirmationId'),
    actionId: id('actionId'),
    executionKey: id('executionKey'),
    undoTransactionId: id('undoTransactionId'),
    targetNodeId: id('targetNodeId'),
    sceneRevision,
    deltaX,
    deltaY,
  }
}

export function cleanAssistantRuntimeDeterministicMoveIntentV1(
  value: unknown,
  onInvalid: (text: string) => unknown,
): DeterministicMoveIntent {
  return deepFreeze(readMoveIntent(value, refusalOf(onInvalid)))
}

/**
 * A summary has to be one visible line: not empty, no space at either end, at most 240 code
 * points, and no control character or Unicode line separator that could break it.
 */
function isSummary(value: unknown): value is string {
  const isLine = typeof value === 'string' && value !== '' && value === value.trim() && codePointLength(value) <= 240
  return isLine && !/[\u0000-\u001f\u007f\u2028\u2029]/.test(value)
}

export function cleanAssistantProviderCanvasToolReferenceV1(
  value: unknown,
  onInvalid: (text: string) => unknown,
): ProviderCanvasToolReference {
  const label = 'provider Canvas tool reference'
  const fail = refusalOf(onInvalid)
  const keys = ['schema', 'actionRef', 'capabilityId', 'action', 'targetCount', 'summary', 'executionKey'] as const
  const fields = exactFields(value, [...keys, 'intentDigest', 'assistantModeId'], label, fail)
  const { schema, capabilityId, targetCount, summary, assistantModeId } = fields
  // The cast proves nothing yet. The lookup in `TOOL_ACTIONS` just below has to come before
  // `action` is used as a key.
  const action = fields.action as ProviderCanvasToolReference['action']
  // `Object.hasOwn` keeps inherited names such as "toString" from passing as actions.
  if (schema !== 'assistant-provider-canvas-tool-reference-v1' || !Object.hasOwn(TOOL_ACTIONS, String(action))) {
    return fail(`${label} is inconsistent`)
  }
  // The action decides which capability and how many targets are allowed. For "arrange", 2 to 6
  // nodes fit and 1 is refused; "move" and "create" take exactly 1.
  const { min, max, ...tool } = TOOL_ACTIONS[action]
  const fits = capabilityId === tool.capabilityId && isCount(targetCount) && targetCount >= min && targetCount <= max
  if (!fits || !isSummary(summary) || !isOneOf(assistantModeId, ASSISTANT_MODES))
    return fail(`${label} is inconsistent`)
  // Built from checked values and not by spreading the input. The two identifiers and the digest
  // are checked while the object is made, so a bad one still refuses the whole record.
  return deepFreeze({
    schema,
    actionRef: identifier(fields.actionRef, `${label} action reference`, fail),
    capabilityId: tool.capabilityId,
    action,
    targetCount,
    summary,
    executionKey: identifier(fields.executionKey, `${label} execution key`, fail),
    intentDigest: digestText(fields.intentDigest, `${label} intent digest`, fail),
    assistantModeId,
  })
}

export function cleanAssistantRuntimeActionIntentV1(
  value: unknown,
  onInvalid: (text: string) => unknown,
): ActionIntent {
  // A missing schema becomes the text "undefined", which matches no owner and ends at the move
  // reader, where it is refused.
  const schema = String(asRecord(value)['schema'])
  const owner = Object.hasOwn(OWNERS, schema) ? OWNERS[schema] : undefined
  // The owner's own error text is lost on purpose of the contract: the caller hears one fixed
  // sentence per owner, whichever field was wrong.
  if (owner) return orNull(() => owner.clean(value)) ?? refusalOf(onInvalid)(owner.refusal)
  if (schema === 'assistant-provider-canvas-tool-reference-v1') {
    return cleanAssistantProviderCanvasToolReferenceV1(value, onInvalid)
  }
  if (schema === 'assistant-selected-layout-intent-v1') return cleanAssistantSelectedLayoutIntentV1(value, onInvalid)
  // This fallback is no open door, because the move reader compares the schema again before it
  // accepts anything.
  return cleanAssistantRuntimeDeterministicMoveIntentV1(value, onInvalid)
}
