/*
 * Turns the text of a reply into either a list of canvas actions or one failure.
 * parseReplyActionBlock finds the single tessary-actions block, parses its payload and sends each
 * entry through classifyReplyAction, which checks it against the action catalog and normalises it.
 * The readings are then merged: a reply is valid only as a whole, so one refused entry discards
 * the good ones beside it.
 */
import { normalizeAssistantCanvasAction } from '#shared/canvas/assistant/canvas-actions.ts'
import { CANVAS_ACTION_TYPES, isCanvasActionType } from '#shared/canvas/assistant/readers.ts'
import type { AssistantCanvasAction, CanvasActionType, ProtocolFailure } from '#shared/canvas/assistant/types.ts'
import { AGENT_V2_CANVAS_ACTION_CATALOG } from '#shared/assistant/facades/portable.ts'
import type { ActionCatalogEntry } from '#shared/assistant/facades/types.ts'
import { acceptsActionField } from '#shared/registry/controlled-actions.ts'
import { asList, asRecord, asText, isRecord, type UnknownRecord, unique, withoutAbsent } from '#shared/kit/values.ts'
import { findTagBlocks, holdsTag } from '../words/reply-blocks.ts'
import { holdsActionMark } from '../words/reply-text.ts'
import { parsePayload } from './payload.ts'

// The strict reading of an actions block: only what passes here is ever carried out.

export type FailureCategory = ProtocolFailure['category']

export type BlockReading =
  | {
      readonly category: 'valid'
      readonly actions: readonly AssistantCanvasAction[]
      readonly observedActionTypes: readonly CanvasActionType[]
    }
  | ReadingFailure

export interface ReadingFailure {
  readonly category: FailureCategory
  readonly field?: string
  readonly observedActionTypes?: readonly string[]
  readonly rejectedActionType?: string
}

/** Older names of today's actions. */
const isRetired = (type: string) => !type.startsWith('v2_') && isCanvasActionType(`v2_${type.replace(/^v1_/, '')}`)
const TYPE_FORM = /^[a-z][a-z\d_]{0,79}$/i

/** Actions that say nothing without at least one of these. */
const NEEDS_ONE_OF: Partial<Record<CanvasActionType, readonly string[]>> = {
  v2_update_node: [
    'prompt',
    'text',
    'title',
    'presetId',
    'aspectRatio',
    'durationId',
    'generateAudio',
    'modelId',
    'qualityId',
    'resolution',
    'specId',
  ],
  v2_update_resource_metadata: ['tags', 'contentCategory', 'note'],
}

/**
 * An own key holding undefined counts as absent, while null or an empty string counts as given and
 * is left to the value checks.
 */
const isGiven = (action: UnknownRecord, name: string) => Object.hasOwn(action, name) && action[name] !== undefined

/**
 * Required fields come first, in catalog order. After that, the comparison with false separates a
 * group with no member given from an action that has no group, which yields undefined. A
 * v2_update_node with only a node reports prompt, the first of its choices.
 */
function missingFieldOf(action: UnknownRecord, entry: ActionCatalogEntry): string | undefined {
  const missing = entry.requiredFields.find(({ name }) => !isGiven(action, name))
  const choices = isCanvasActionType(entry.actionId) ? NEEDS_ONE_OF[entry.actionId] : undefined
  return missing?.name ?? (choices?.some((name) => isGiven(action, name)) === false ? choices[0] : undefined)
}

const isListed = ({ enums }: ActionCatalogEntry, name: string, value: unknown) =>
  !Object.hasOwn(enums, name) || asList(enums[name]).includes(value)

const invalidFieldOf = (action: UnknownRecord, entry: ActionCatalogEntry): string | undefined =>
  [...entry.requiredFields, ...entry.optionalFields].find(
    ({ name, type }) =>
      isGiven(action, name) && !(acceptsActionField(type, action[name]) && isListed(entry, name, action[name])),
  )?.name

export function classifyReplyAction(value: unknown, allowed: readonly string[]): BlockReading {
  if (!isRecord(value)) return { category: 'malformed' }
  if (!Object.hasOwn(value, 'type')) return { category: 'missing-field', field: 'type' }
  const type = asText(value.type).trim()
  if (!TYPE_FORM.test(type)) return { category: 'invalid-value', field: 'type' }

  const refuse = (category: FailureCategory, field?: string): ReadingFailure =>
    withoutAbsent({ category, field, observedActionTypes: [type], rejectedActionType: type })
  const entry = AGENT_V2_CANVAS_ACTION_CATALOG.find(({ actionId }) => actionId === type)
  // move_node and v1_move_node both lead to v2_move_node and count as retired; v2_delete_node
  // already has the prefix and is unknown.
  if (!isCanvasActionType(type) || !entry) return refuse(isRetired(type) ? 'retired' : 'unknown')
  const missing = missingFieldOf(value, entry)
  if (missing) return refuse('missing-field', missing)
  const invalid = invalidFieldOf(value, entry)
  if (invalid) return refuse('invalid-value', invalid)
  const action = normalizeAssistantCanvasAction(value)
  if (!action) return refuse('invalid-value')
  // Enum fields are checked again because the normalised action, not the written one, is returned.
  const broken = Object.keys(entry.enums).find(
    (name) => isGiven(asRecord(action), name) && !isListed(entry, name, asRecord(action)[name]),
  )
  if (broken) return refuse('invalid-value', broken)
  // Tested last, so a faulty action of a type that is not allowed reports its fault and not the
  // mismatch.
  if (!allowed.includes(type)) return refuse('type-mismatch')
  return { category: 'valid', actions: [action], observedActionTypes: [type] }
}

/**
 * Type and field are each taken from the first failure that has one, so they may stem from
 * different entries. A good move, one with only a type and another good move give v2_move_node as
 * the type and node as the field.
 */
export function mixedProtocolFailure(readings: readonly BlockReading[]): ReadingFailure {
  const failures = readings.filter((reading) => reading.category !== 'valid') as ReadingFailure[]
  const observed = unique(readings.flatMap(({ observedActionTypes = [] }) => observedActionTypes))
  return withoutAbsent<ReadingFailure>({
    category: 'mixed',
    observedActionTypes: observed.length > 0 ? observed : undefined,
    rejectedActionType: failures.find((failure) => failure.rejectedActionType)?.rejectedActionType,
    field: failures.find((failure) => failure.field)?.field,
  })
}

/** All actions of the reply's one block, or why none of them may run. */
export function parseReplyActionBlock(reply: unknown, allowed: readonly string[] = CANVAS_ACTION_TYPES): BlockReading {
  const text = asText(reply)
  const [block, ...others] = findTagBlocks(text, 'tessary-actions')
  // An unclosed tag or a bare action counts as malformed, so that a failed attempt does not pass
  // for a plain answer.
  if (!block) return { category: holdsTag(text, 'tessary-actions') || holdsActionMark(text) ? 'malformed' : 'absent' }
  if (others.length > 0) return { category: 'mixed' }
  const payload = parsePayload(block.content)
  // A lone object is read as a list of one. A list inside the list is not unpacked and comes out
  // malformed.
  const readings = (Array.isArray(payload) ? payload : [payload]).map((action) => classifyReplyAction(action, allowed))
  const [first] = readings
  if (!first) return { category: 'malformed' }
  // Two failures of different kinds are mixed too, even with no valid entry among them.
  if (readings.some(({ category }) => category !== first.category)) return mixedProtocolFailure(readings)
  // All readings share one category here, so the first failure speaks for the rest.
  if (first.category !== 'valid') return first
  const valid = readings.filter((reading) => reading.category === 'valid')
  return {
    category: 'valid',
    actions: valid.flatMap(({ actions }) => actions),
    observedActionTypes: unique(valid.flatMap(({ observedActionTypes }) => observedActionTypes)),
  }
}
