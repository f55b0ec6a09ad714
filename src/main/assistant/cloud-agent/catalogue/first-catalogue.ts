/*
 * Builds the first catalogue by joining each entry with its description, freezes it, and checks it
 * while the module loads, so an unsound entry stops the import with a coded error. The check also
 * takes any other value: it tests the length of the list, then each entry by itself, then that
 * ids, names and permissions do not repeat. The second catalogue is built from the list made here.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, isPlainObject, list, matches, type Fail } from '#shared/kit/records.ts'
import { codePointLength, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import * as schemas from './argument-schemas.ts'
import { DESCRIPTIONS_V1 } from './descriptions.ts'
import * as names from './tool-names.ts'
import type { AssistantToolCapability } from './types.ts'

// The seven tools of a run whose page described no capabilities of its nodes.

const IDENTIFIER = /^[a-z][a-z0-9-]{2,95}$/
const TOOL_NAME = /^[A-Za-z0-9_-]{1,64}$/
/**
 * These lists cover the first catalogue alone. The second uses further risks and owners, such as
 * 'destructive-canvas' and 'generation-owner', and its list would be refused by the check below.
 */
const RISKS = ['read-only', 'metadata', 'reversible-canvas'] as const
const OWNERS = ['main', 'renderer-canvas'] as const
const POLICIES = ['idempotent-main', 'receipt-readback-only'] as const
const VISIBILITIES = [
  'safe-canvas-summary-v1',
  'safe-node-capability-read-v1',
  'thread-title-eligible-v1',
  'prompt-presentation-enabled-v1',
  'single-unlocked-selected-node-v2',
  'two-to-six-unlocked-selected-nodes-v2',
  'safe-canvas-create-node-v1',
] as const
/**
 * The exact set of fields: an entry with one more or one less is refused. A new field has to be
 * added here as well as to the entries.
 */
const KEYS = [
  'capabilityId',
  'toolName',
  'description',
  'inputSchema',
  'permission',
  'riskClass',
  'owner',
  'visibility',
  'resultContract',
  'recoveryPolicy',
  'activityLabel',
] as const

/**
 * The description is left out because it is joined by tool name at the end. The narrowed
 * visibility lets the type checker catch a value that the check would refuse at load.
 */
type Entry = Omit<AssistantToolCapability, 'description'> & { readonly visibility: (typeof VISIBILITIES)[number] }

/**
 * The check ties these two values together: an entry owned by 'main' with any other recovery
 * policy is refused.
 */
const OF_MAIN = { owner: 'main', recoveryPolicy: 'idempotent-main' } as const
/**
 * Risk, owner and recovery policy must likewise stay together, or the check refuses the entry.
 */
const OF_CANVAS = {
  riskClass: 'reversible-canvas',
  owner: 'renderer-canvas',
  resultContract: 'canvas-tool-result-v1',
  recoveryPolicy: 'receipt-readback-only',
} as const

/**
 * The order counts. It goes into the digests that the tests pin, and the second catalogue keeps it
 * for the tools it takes over. The length counts too, since the check expects as many entries as
 * stand here.
 */
const ENTRIES: readonly Entry[] = [
  {
    capabilityId: 'canvas-read-context-v1',
    toolName: names.READ_CONTEXT_TOOL_NAME,
    inputSchema: schemas.READ_CONTEXT,
    permission: names.READ_CONTEXT_PERMISSION,
    riskClass: 'read-only',
    ...OF_MAIN,
    visibility: 'safe-canvas-summary-v1',
    resultContract: 'canvas-context-v1',
    activityLabel: '读取画布',
  },
  {
    capabilityId: 'canvas-read-node-capabilities-v1',
    toolName: names.READ_NODE_CAPABILITIES_TOOL_NAME,
    inputSchema: schemas.READ_NODE_CAPABILITIES,
    permission: names.READ_NODE_CAPABILITIES_PERMISSION,
    riskClass: 'read-only',
    ...OF_MAIN,
    visibility: 'safe-node-capability-read-v1',
    resultContract: 'node-capability-view-v1',
    activityLabel: '读取节点设置',
  },
  {
    capabilityId: 'thread-suggest-title-v1',
    toolName: names.THREAD_TITLE_TOOL_NAME,
    inputSchema: schemas.THREAD_TITLE,
    permission: names.THREAD_TITLE_PERMISSION,
    riskClass: 'metadata',
    ...OF_MAIN,
    visibility: 'thread-title-eligible-v1',
    resultContract: 'thread-title-v1',
    activityLabel: '整理对话名称',
  },
  {
    capabilityId: 'thread-present-prompt-v1',
    toolName: names.PRESENT_PROMPT_TOOL_NAME,
    inputSchema: schemas.PRESENT_PROMPT,
    permission: names.PRESENT_PROMPT_PERMISSION,
    riskClass: 'metadata',
    ...OF_MAIN,
    visibility: 'prompt-presentation-enabled-v1',
    resultContract: 'thread-presentation-v1',
    activityLabel: '显示提示词',
  },
  {
    capabilityId: names.MOVE_SELECTED_PERMISSION,
    toolName: names.MOVE_SELECTED_TOOL_NAME,
    inputSchema: schemas.MOVE_SELECTED,
    permission: names.MOVE_SELECTED_PERMISSION,
    ...OF_CANVAS,
    visibility: 'single-unlocked-selected-node-v2',
    activityLabel: '移动选中节点',
  },
  {
    capabilityId: names.ARRANGE_SELECTED_PERMISSION,
    toolName: names.ARRANGE_SELECTED_TOOL_NAME,
    inputSchema: schemas.ARRANGE_SELECTED,
    permission: names.ARRANGE_SELECTED_PERMISSION,
    ...OF_CANVAS,
    visibility: 'two-to-six-unlocked-selected-nodes-v2',
    activityLabel: '排列选中节点',
  },
  {
    capabilityId: names.CREATE_NODE_PERMISSION,
    toolName: names.CREATE_NODE_TOOL_NAME,
    inputSchema: schemas.CREATE_NODE,
    permission: names.CREATE_NODE_PERMISSION,
    ...OF_CANVAS,
    visibility: 'safe-canvas-create-node-v1',
    activityLabel: '创建节点草稿',
  },
]

const fail = (text: string): never => {
  throw codedError('ASSISTANT_TOOL_CAPABILITY_CATALOG_INVALID', text)
}

/**
 * Accepts a trimmed text of one line that is not empty. Control characters, among them tab and
 * line feed, are refused, and so are the Unicode line and paragraph separators.
 */
function isLine(value: unknown, maxCodePoints: number): boolean {
  const isTrimmed = typeof value === 'string' && value !== '' && value === value.trim()
  return isTrimmed && codePointLength(value) <= maxCodePoints && !/[\p{Cc}\u2028\u2029]/u.test(value)
}

/**
 * Looks at each field by itself; which values may go together is left to `checkEntry`. An
 * identifier has 3 to 96 characters and starts with a small letter, so 'a-1' passes and 'ab' does
 * not.
 */
function isSoundEntry(entry: UnknownRecord): boolean {
  const { description, inputSchema } = entry
  return (
    [entry.capabilityId, entry.permission, entry.resultContract].every((each) => matches(each, IDENTIFIER)) &&
    matches(entry.toolName, TOOL_NAME) &&
    typeof description === 'string' &&
    description !== '' &&
    description === description.trim() &&
    codePointLength(description) <= 512 &&
    isPlainObject(inputSchema) &&
    inputSchema.type === 'object' &&
    inputSchema.additionalProperties === false &&
    isOneOf(entry.riskClass, RISKS) &&
    isOneOf(entry.owner, OWNERS) &&
    isOneOf(entry.visibility, VISIBILITIES) &&
    isOneOf(entry.recoveryPolicy, POLICIES) &&
    isLine(entry.activityLabel, 32)
  )
}

/**
 * Goes from shape to single values to pairs of values, so the later rules can rely on fields that
 * exist and hold listed values. The index in the message counts from 0.
 */
function checkEntry(value: unknown, index: number): UnknownRecord {
  const refuse = (text: string) => fail(`entry ${index} ${text}`)
  const entry = exactRecord(value, KEYS, (reason) =>
    refuse(reason === 'not a plain object' ? 'must be a plain data object' : 'has unknown or missing fields'),
  )
  const { owner, recoveryPolicy, riskClass } = entry
  if (!isSoundEntry(entry)) refuse('contains invalid capability metadata')
  // Each value here may be in its list and the entry still be wrong: 'main' is a listed owner, but
  // not for a tool that changes the canvas.
  if (riskClass === 'reversible-canvas' && (owner !== 'renderer-canvas' || recoveryPolicy !== 'receipt-readback-only'))
    refuse('weakens the reversible Canvas owner boundary')
  // Catches entries with another risk, such as a read-only one with 'receipt-readback-only'. A
  // reversible canvas entry owned by 'main' was refused above.
  if (owner === 'main' && recoveryPolicy !== 'idempotent-main') refuse('has an invalid Main recovery policy')
  return entry
}

/**
 * Returns true or throws. Without an argument it checks the module's own catalogue.
 */
export function assertAssistantToolCapabilityCatalogV1(value: unknown = ASSISTANT_TOOL_CAPABILITY_CATALOG): true {
  const refuse: Fail = () => fail('catalog must contain exactly the seven approved tools')
  const entries = list(value, { min: ENTRIES.length, max: ENTRIES.length }, checkEntry, refuse)
  // Values must differ within a field, not between fields: several entries use one text as both id
  // and permission. If entry 0 takes the permission of entry 1, six distinct values stand against
  // seven entries.
  for (const field of ['capabilityId', 'toolName', 'permission'] as const) {
    if (new Set(entries.map((entry) => entry[field])).size < entries.length) fail(`${field} values must be unique`)
  }
  return true
}

/**
 * A tool without a text in the table gets undefined here despite the `!`, and the check below then
 * refuses its entry.
 */
export const ASSISTANT_TOOL_CAPABILITY_CATALOG: readonly AssistantToolCapability[] = deepFreeze(
  ENTRIES.map((entry) => ({ ...entry, description: DESCRIPTIONS_V1[entry.toolName]! })),
)
// Has to stay below the constant, which the default argument reads; called any earlier, it would
// meet a constant not yet initialised.
assertAssistantToolCapabilityCatalogV1()
