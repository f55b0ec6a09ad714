/*
 * Checks a planned canvas change before it is used as a ProviderMutationIntent. The frame reader
 * first copies the value and verifies its head, binding and digest, and the checks that follow
 * work on that copy. The tool name then decides which capability and which operation fields are
 * allowed. Targets are read before changes, because each change of an existing digest is compared
 * with its target. The first fault throws, so a returned intent has passed every step.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import {
  boolean,
  exactRecord,
  finiteNumber,
  hex64,
  list,
  literal,
  nullable,
  oneOf,
  plainRecord,
  safeInteger,
  text,
} from '#shared/kit/records.ts'
import { runScope, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { FIELDS as IMAGE_CONTROLS } from '#shared/models/midjourney/image-controls.ts'
import type { CreationContext } from '../formats/creation-context.ts'
import { assertDistinct, keyOf, MUTATION_KINDS } from '../plans/plan-checks.ts'
import { PROJECT_UNDO_POLICY, type MutationChange, type MutationIntent, type PlanBinding } from '../plans/types.ts'
import { fail, identifier, identifiers, readIntentFrame, readSafeProjection } from './intent-rules.ts'

export const MUTATION_INTENT_SCHEMA = 'assistant-provider-canvas-mutation-intent-v2'
export const UPDATE_TOOL = 'tessary_canvas_update_node'
const DELETE_TOOL = 'tessary_canvas_delete_nodes'

/**
 * One capability for each tool. The intent's capabilityId must equal the entry here, and the frame
 * reader requires permission to equal capabilityId, so the two move together. A new tool needs an
 * entry here and a case in ruleOf.
 */
const CAPABILITIES = Object.freeze({
  [UPDATE_TOOL]: 'canvas-update-node-v2',
  tessary_canvas_layout_nodes: 'canvas-layout-nodes-v2',
  tessary_canvas_group_nodes: 'canvas-group-nodes-v2',
  tessary_canvas_connect_nodes: 'canvas-connect-nodes-v2',
  [DELETE_TOOL]: 'canvas-delete-nodes-v2',
} as const)
export type MutationTool = keyof typeof CAPABILITIES
const TOOLS = Object.keys(CAPABILITIES) as readonly MutationTool[]

const ACTION_TYPES = [
  'v2_update_node',
  'v2_disconnect_nodes',
  'v2_move_node',
  'v2_arrange_canvas',
  'v3_group_nodes',
  'v2_connect_nodes',
  'v3_delete_nodes',
] as const

export interface ProviderMutationIntent extends MutationIntent {
  readonly schema: typeof MUTATION_INTENT_SCHEMA
  readonly toolName: MutationTool
  readonly scope: RunScope
  readonly binding: CreationContext
  readonly operation: UnknownRecord & { readonly type: string }
  readonly targets: readonly PlanBinding[]
}

/**
 * Spread into KEYS and looped over by the reader, so a name added here is both required and
 * checked as an identifier.
 */
const IDS = [
  'requestId',
  'providerRunId',
  'modelCallRef',
  'toolCallId',
  'actionId',
  'executionKey',
  'canvasTransactionId',
  'undoTransactionId',
] as const
/**
 * All of these must be present. Besides them, only the two undo fields may appear, and any other
 * key refuses the intent.
 */
const KEYS = [
  'schema',
  'scope',
  ...IDS,
  'toolName',
  'capabilityId',
  'permission',
  'assistantModeId',
  'recoveryPolicy',
  'binding',
  'snapshotDigest',
  'operation',
  'targets',
  'changes',
  'actionTypes',
  'targetNodeIds',
  'requiresConfirmation',
  'safeProjection',
  'intentDigest',
] as const

const MAX_OBJECTS = 256
const MAX_TEXT_LENGTH = 120_000
const MAX_ROWS = 100
const MAX_COLUMNS = 80
const SETTINGS = [
  'modelChoiceId',
  'specChoiceId',
  'aspectRatio',
  'durationId',
  'generateAudio',
  'formatChoiceId',
  'language',
  'pitch',
  'speed',
  'voiceChoiceId',
  'voiceDescription',
  'volume',
  ...IMAGE_CONTROLS,
] as const

const content = (value: unknown) => text(value, { maxLength: MAX_TEXT_LENGTH, allowEmpty: true }, fail)
const contents = (value: unknown, max: number) => list(value, { max }, content, fail)
/**
 * At least one node, up to the default limit of 256.
 */
const someNodes = (value: unknown) => identifiers(value, 1)
const titled = (item: unknown) => content(exactRecord(item, ['title'], fail).title)

type Readers = Readonly<Record<string, (value: unknown) => unknown>>
interface OperationRule {
  readonly fields: Readers
  /**
   * May be absent, but are read like the others when present.
   */
  readonly optional?: Readers
}

/** What each operation must hold, and may hold, besides its type. */
const UPDATES: Readonly<Record<string, OperationRule>> = {
  'text-append': { fields: { text: content } },
  'text-replace': { fields: { text: content } },
  'text-patch': {
    fields: {
      start: (start) => safeInteger(start, { min: 0 }, fail),
      end: (end) => safeInteger(end, { min: 0 }, fail),
      text: content,
    },
  },
  'table-append-rows': {
    fields: {
      // Appended rows are records of cells, whereas table-replace takes each row as a list. A cell
      // may be empty but must be a text.
      rows: (rows) =>
        list(
          rows,
          { max: MAX_ROWS },
          (row) => Object.values(plainRecord(row, fail)).map((cell) => content(cell)),
          fail,
        ),
    },
  },
  'table-patch-cells': {
    fields: {
      cells: (cells) =>
        list(
          cells,
          { max: 1000 },
          (item) => {
            const cell = exactRecord(item, ['rowId', 'columnId', 'text'], fail)
            return [identifier(cell.rowId), identifier(cell.columnId), content(cell.text)]
          },
          fail,
        ),
    },
  },
  'table-append-columns': { fields: { columns: (columns) => list(columns, { max: MAX_COLUMNS }, titled, fail) } },
  'table-patch-columns': {
    fields: {
      columns: (columns) =>
        list(
          columns,
          { max: MAX_COLUMNS },
          (item) => {
            const column = exactRecord(item, ['columnId', 'title'], fail)
            return [identifier(column.columnId), content(column.title)]
          },
          fail,
        ),
    },
  },
  'table-remove-rows': { fields: { rowIds: (ids) => identifiers(ids, 0, MAX_ROWS) } },
  'table-remove-columns': { fields: { columnIds: (ids) => identifiers(ids, 0, MAX_COLUMNS) } },
  'table-replace': {
    fields: {
      template: identifier,
      columns: (columns) => list(columns, { max: MAX_COLUMNS }, titled, fail),
      rows: (rows) => list(rows, { max: MAX_ROWS }, (row) => contents(row, MAX_COLUMNS), fail),
    },
  },
  'switch-mode': { fields: { mode: (mode) => oneOf(mode, ['text', 'table'], fail) } },
  'media-update': {
    fields: {},
    optional: {
      prompt: content,
      // The digest is required once a configuration is given. SETTINGS names the keys that may
      // stand beside it.
      configuration: (value) => hex64(exactRecord(value, ['snapshotDigest'], fail, SETTINGS).snapshotDigest, fail),
    },
  },
}

/**
 * Picks the rule from the tool, and within it from the operation's own fields. Some of these are
 * therefore read here before the exact check of keys, and a type that does not belong to the tool
 * fails.
 */
function ruleOf(operation: UnknownRecord, toolName: MutationTool): OperationRule {
  const { type } = operation
  switch (toolName) {
    case UPDATE_TOOL:
      // The own-property test keeps inherited names such as 'toString' from being taken for a
      // rule.
      return typeof type === 'string' && Object.hasOwn(UPDATES, type) ? UPDATES[type]! : fail()
    case 'tessary_canvas_layout_nodes': {
      literal(type, 'layout', fail)
      // A move needs a direction and a distance, the other layouts take an optional gap. A missing
      // layout also lands here and then fails as a required field.
      if (operation.layout !== 'move') {
        const layout = (value: unknown) => oneOf(value, ['grid', 'horizontal', 'vertical'], fail)
        return { fields: { nodeIds: someNodes, layout }, optional: { gap: (gap) => finiteNumber(gap, {}, fail) } }
      }
      return {
        fields: {
          nodeIds: someNodes,
          layout: String,
          direction: (direction) => oneOf(direction, ['left', 'right', 'up', 'down'], fail),
          distance: (distance) => finiteNumber(distance, {}, fail),
        },
      }
    }
    case 'tessary_canvas_group_nodes': {
      literal(type, 'group', fail)
      // The value is settled here, so String in the rules below merely lists the key as required.
      const kind = oneOf(operation.operation, ['create', 'set-collapsed', 'add', 'remove'], fail)
      if (kind === 'create') {
        return {
          fields: { operation: String, nodeIds: someNodes, allocatedGroupId: identifier },
          optional: { title: content },
        }
      }
      // Adding and removing share one shape: an existing group and at least one node.
      return kind === 'set-collapsed'
        ? { fields: { operation: String, groupId: identifier, collapsed: (value) => boolean(value, fail) } }
        : { fields: { operation: String, groupId: identifier, nodeIds: someNodes } }
    }
    case 'tessary_canvas_connect_nodes':
      if (type === 'disconnect') return { fields: { edgeId: identifier } }
      literal(type, 'connect', fail)
      return {
        fields: { sourceNodeId: identifier, targetNodeId: identifier, sourcePort: identifier, targetPort: identifier },
        optional: { replaceEdgeId: identifier },
      }
    case DELETE_TOOL:
      literal(type, 'delete', fail)
      // Each reader is called with one argument, so identifiers keeps its defaults of 0 to 256. A
      // deletion of edges alone still has to send the other two lists, empty.
      return { fields: { nodeIds: identifiers, groupIds: identifiers, edgeIds: identifiers } }
  }
}

/**
 * Finds the rule first, because the allowed keys depend on it, then checks the keys, then each
 * value. The values returned by the readers are dropped, as they only need to pass.
 */
export function checkProviderMutationOperation(value: unknown, toolName: MutationTool): void {
  const operation = plainRecord(value, fail)
  const { fields, optional = {} } = ruleOf(operation, toolName)
  const record: UnknownRecord = exactRecord(value, ['type', ...Object.keys(fields)], fail, Object.keys(optional))
  // Required keys are known to be present by now, so this skips just the optional ones left out.
  for (const [key, read] of Object.entries({ ...fields, ...optional })) if (key in record) read(record[key])
  // A reader sees one field only, so the order of the two is checked here: 5 to 5 passes, 5 to 4
  // fails.
  if (record.type === 'text-patch' && (record.start as number) > (record.end as number)) fail()
}

function readTargets(value: unknown): ReadonlyMap<string, string> {
  // Collected on the side, because the list itself keeps only pairs of key and digest.
  const refs: string[] = []
  const digests = list(
    value,
    { max: MAX_OBJECTS },
    (item) => {
      const target = exactRecord(item, ['kind', 'id', 'queryRef', 'queryDigest', 'beforeDigest'], fail)
      oneOf(target.kind, MUTATION_KINDS, fail)
      identifier(target.id)
      refs.push(identifier(target.queryRef))
      hex64(target.queryDigest, fail)
      return [keyOf(target), hex64(target.beforeDigest, fail)] as const
    },
    fail,
  )
  assertDistinct(refs, fail)
  assertDistinct(
    digests.map(([key]) => key),
    fail,
  )
  // Duplicates were refused above. A Map would silently keep the last of them, and a change would
  // then be compared with the wrong digest.
  return new Map(digests)
}

function assertChanges(value: unknown, targets: ReadonlyMap<string, string>): void {
  const keys = list(
    value,
    { max: MAX_OBJECTS },
    (item) => {
      const change = exactRecord(item, ['kind', 'id', 'beforeDigest', 'afterDigest'], fail)
      oneOf(change.kind, MUTATION_KINDS, fail)
      identifier(change.id)
      const [before, after] = [change.beforeDigest, change.afterDigest].map((each) =>
        nullable(each, (present) => hex64(present, fail)),
      )
      // Something must change, so equal digests fail, and so do two nulls. A digest before the
      // change must match the target of the same kind and id, and an object that is no target has
      // none to match. With null before, no target is needed.
      if (before === after || (before && before !== targets.get(keyOf(change)))) fail()
      return keyOf(change)
    },
    fail,
  )
  assertDistinct(keys, fail)
}

export function readProviderMutationIntent(value: unknown): ProviderMutationIntent {
  const optionalKeys = ['undoPolicy', 'undoSnapshotDigest'] as const
  const { binding, intent } = readIntentFrame(value, MUTATION_INTENT_SCHEMA, KEYS, optionalKeys)
  const toolName = oneOf(intent.toolName, TOOLS, fail)
  literal(intent.capabilityId, CAPABILITIES[toolName], fail)
  const scope = runScope(intent.scope)
  // The scope must already be in the form that runScope returns, as the intent is handed on with
  // the scope it came with. It must also belong to the same workflow as the binding.
  if (canonicalJson(scope) !== canonicalJson(intent.scope) || binding.workflowScopeKey !== scope.workflowScopeKey)
    fail()
  for (const key of IDS) identifier(intent[key])
  hex64(intent.snapshotDigest, fail)
  // The undo fields come together: no digest without a policy, and no policy without a digest.
  if (intent.undoPolicy === undefined) literal(intent.undoSnapshotDigest, undefined, fail)
  else {
    literal(intent.undoPolicy, PROJECT_UNDO_POLICY, fail)
    hex64(intent.undoSnapshotDigest, fail)
  }
  const targets = readTargets(intent.targets)
  assertChanges(intent.changes as readonly MutationChange[], targets)
  list(intent.actionTypes, { max: 8, distinct: true }, (type) => (isOneOf(type, ACTION_TYPES) ? type : fail()), fail)
  identifiers(intent.targetNodeIds)
  checkProviderMutationOperation(intent.operation, toolName)
  // The flag must be a boolean for every tool, and for a deletion it must be true.
  if (!boolean(intent.requiresConfirmation, fail) && toolName === DELETE_TOOL) fail()
  // The projection must state the real number of targets: with three targets, a count of 2 fails.
  readSafeProjection(intent.safeProjection, 'mutate', targets.size)
  return intent as unknown as ProviderMutationIntent
}
