/*
 * Walks a record and its descriptor side by side and builds a clean copy on the way.
 * `processDescriptor` first has `assertKeys` judge the keys, then sends each declared field that
 * is present through `validatePrimitive`; the `CHECKS` entries for nested types call
 * `processDescriptor` again, so the two recurse into each other. A checked value passes
 * `transformedValue` before it enters the copy. The context is spread anew for each field, but its
 * `references` array is shared by the whole walk and collects the declared files.
 */
import { asList, isFiniteNumber, isRecord, unique, type UnknownRecord } from '#shared/kit/values.ts'
import type { ControlledActionValidators } from './controlled-actions.ts'
import { declaredKeys, descriptorNameOf, DESCRIPTORS, type NamedDescriptor } from './descriptors.ts'
import { mutationUndoMatchesReceipt, validateMutationUndoRecord } from './execution-state.ts'
import { failAt } from './failure.ts'
import { STRIPPED, transformedValue } from './field-actions.ts'
import type { FieldDefinition, FieldType, ReferenceDefinition } from './fields.ts'
import { OWNERSHIP_KEY_PATTERN, ROLE_IDS } from './vocabularies.ts'

// Checks a value against the tables and copies what may travel. The first violation ends it, with its place.

export type MutableRecord = Record<string, unknown>

/** Where a record stands that travels whole or not at all. */
export interface RecordPlace {
  /**
   * While the nested record is being walked, `owner[key]` is not set yet: the copy gets the key
   * only after its check has returned.
   */
  readonly owner: MutableRecord
  readonly key: string
}

/** A file that the copy names. */
export interface DescriptorReference {
  readonly definition: ReferenceDefinition
  readonly jsonPath: string
  readonly key: string
  /** The record of the copy that holds the key. */
  readonly object: MutableRecord
  /** The record of the input that holds it. */
  readonly rawObject: MutableRecord
  /**
   * Present only below a `wholeOrNothing` field. With one such field inside another, the nearest
   * wins, because the inner context overwrites the outer one.
   */
  readonly wholeRecord?: RecordPlace
}

export interface RegistryContext extends Partial<ControlledActionValidators> {
  /**
   * In this walk it loosens one rule: a required key may be missing if its action is `strip` or if
   * its `portableRequiredUnless` key is there.
   */
  readonly acceptPortableClone: boolean
  /**
   * Filled in place. Spreading the context copies the property but not the array, so the caller
   * finds every reference in the array it passed in.
   */
  readonly references: DescriptorReference[]
  readonly nodeType?: unknown
  readonly wholeRecord?: RecordPlace
}

type Check = (definition: FieldDefinition, value: unknown, path: string, context: RegistryContext) => unknown

const TYPE_INVALID = 'PORTABLE_FIELD_TYPE_INVALID'
const VALUE_INVALID = 'PORTABLE_FIELD_VALUE_INVALID'
const SHAPE_INVALID = 'PORTABLE_OPAQUE_SHAPE_INVALID'
const OWNERSHIP = 'PORTABLE_OWNERSHIP_FIELD_UNREGISTERED'
/**
 * Counts the values of one opaque object, containers and the top itself included: value 20,001
 * fails. Each item of an `execution-list` starts a new count.
 */
const MAX_VALUES = 20_000
/**
 * The top stands at depth 0, so a value 32 levels below it passes and one at 33 fails.
 */
const MAX_DEPTH = 32
/**
 * Types whose valid value is never a record. `assertKeys` looks into them early, so that a record
 * put in place of a text is reported by its ownership key and not just as a wrong type.
 */
const PLAIN_TYPES: ReadonlySet<FieldType> = new Set([
  'string',
  'number',
  'integer',
  'boolean',
  'literal',
  'enum',
  'size',
])

const recordAt = (value: unknown, path: string): UnknownRecord =>
  isRecord(value) ? value : failAt(TYPE_INVALID, path, 'expected object')
const listAt = (value: unknown, path: string): readonly unknown[] =>
  Array.isArray(value) ? value : failAt(TYPE_INVALID, path, 'expected array')

/** Keys come from strangers: `fromEntries` never sets a prototype. */
function mapMembers(value: unknown, path: string, check: (member: unknown, path: string, key: string) => unknown) {
  const members = Object.entries(recordAt(value, path))
  return Object.fromEntries(members.map(([key, member]) => [key, check(member, `${path}.${key}`, key)]))
}

/**
 * Looks one level deep and lets everything but a record pass, since the type check that follows
 * deals with that.
 */
function refuseHiddenOwnership(value: unknown, path: string): void {
  if (!isRecord(value)) return
  const key = Object.keys(value).find((each) => OWNERSHIP_KEY_PATTERN.test(each))
  if (key !== undefined) failAt(OWNERSHIP, `${path}.${key}`)
}

function copyOpaque(top: unknown, topPath: string): unknown {
  let count = 0
  function copy(value: unknown, path: string, depth: number): unknown {
    count += 1
    // Tested before the value is opened, which also ends the recursion for an object that contains
    // itself.
    if (count > MAX_VALUES || depth > MAX_DEPTH) failAt(SHAPE_INVALID, path, 'execution object exceeds bounds')
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
    if (typeof value === 'number')
      return isFiniteNumber(value) ? value : failAt(TYPE_INVALID, path, 'expected finite number')
    if (Array.isArray(value)) return value.map((item, index) => copy(item, `${path}[${index}]`, depth + 1))
    if (!isRecord(value)) return failAt(SHAPE_INVALID, path, 'expected JSON value')
    return mapMembers(value, path, (member, memberPath) => copy(member, memberPath, depth + 1))
  }
  return copy(recordAt(top, topPath), topPath, 0)
}

function checkText({ nonEmpty, maxLength = Infinity, pattern }: FieldDefinition, value: unknown, path: string) {
  if (typeof value !== 'string') {
    // For a field of a descriptor `assertKeys` has asked this already; here it also covers a
    // direct call of `validatePrimitive`.
    refuseHiddenOwnership(value, path)
    return failAt(TYPE_INVALID, path, 'expected string')
  }
  // Trimmed for the test only: the copy keeps the text with its blanks.
  if (nonEmpty && value.trim() === '') failAt(VALUE_INVALID, path, 'expected non-empty string')
  if (value.length > maxLength) failAt(VALUE_INVALID, path, 'string exceeds registered limit')
  // `search` ignores `lastIndex`, so a shared pattern with a `g` flag answers the same each time,
  // which `test` would not. A match anywhere counts unless the pattern is anchored.
  if (pattern && value.search(pattern) < 0) failAt(VALUE_INVALID, path, 'string does not match registered format')
  return value
}

function checkTexts(definition: FieldDefinition, value: unknown, path: string, context: RegistryContext) {
  const items = listAt(value, path).map((item, index) => {
    const itemPath = `${path}[${index}]`
    if (typeof item !== 'string') return failAt(TYPE_INVALID, itemPath, 'expected string')
    // Without a validator in the context, `?.` gives undefined and the type is refused, so a
    // missing catalogue accepts nothing.
    if (definition.controlledActionTypes && !context.validateControlledActionType?.(item)) {
      failAt('PORTABLE_EXECUTION_ACTIVE', itemPath, 'unknown controlled action type')
    }
    return item
  })
  if (definition.unique && unique(items).length !== items.length) {
    failAt('PORTABLE_GRAPH_ID_INVALID', path, 'duplicate value')
  }
  return items
}

function checkActions(value: unknown, path: string, { validateControlledAction }: RegistryContext) {
  return listAt(value, path).map((item, index) => {
    const itemPath = `${path}[${index}]`
    if (!validateControlledAction?.(recordAt(item, itemPath))) {
      failAt('PORTABLE_EXECUTION_ACTIVE', itemPath, 'controlled action is not accepted by the current catalog')
    }
    // The round trip through JSON detaches the action from the input and drops members that are
    // undefined.
    return JSON.parse(JSON.stringify(item)) as unknown
  })
}

function checkThread(value: unknown, path: string, role: string, context: RegistryContext) {
  if (!(ROLE_IDS as readonly string[]).includes(role)) failAt('PORTABLE_SCHEMA_UNKNOWN', path, 'unsupported role')
  const thread = processDescriptor('ProjectAgentThreadV1', value, path, context)
  // The key in the map and the record must agree: a thread under `threads.general` whose `roleId`
  // is `director` fails.
  return thread.roleId === role ? thread : failAt('PORTABLE_GRAPH_REFERENCE_INVALID', `${path}.roleId`)
}

function checkUndoRecord(value: unknown, path: string): unknown {
  // Whatever the validator throws is replaced by a failure that carries this path.
  try {
    return validateMutationUndoRecord(value)
  } catch {
    return failAt('PORTABLE_EXECUTION_STATE_INVALID', path, 'invalid mutation undo record')
  }
}

const isSize = (value: unknown) =>
  (isFiniteNumber(value) && value > 0) || (typeof value === 'string' && value.trim() !== '')
/**
 * Turns a yes-or-no test into a `Check` that hands the value back as it is.
 */
const expecting =
  (accepts: (value: unknown, definition: FieldDefinition) => boolean, detail: string, code = TYPE_INVALID): Check =>
  (definition, value, path) =>
    accepts(value, definition) ? value : failAt(code, path, detail)

/**
 * The record type makes the compiler ask for an entry for each `FieldType`. An entry returns what
 * the copy shall hold, or fails.
 */
const CHECKS: Readonly<Record<FieldType, Check>> = {
  string: checkText,
  number: expecting(isFiniteNumber, 'expected finite number'),
  integer: expecting(Number.isInteger, 'expected finite integer'),
  boolean: expecting((value) => typeof value === 'boolean', 'expected boolean'),
  literal: (definition, value, path) =>
    value === definition.value ? value : failAt(VALUE_INVALID, path, `expected ${String(definition.value)}`),
  enum: expecting((value, { values = [] }) => values.includes(value), 'unsupported enum value', VALUE_INVALID),
  size: expecting(isSize, 'expected positive finite number or non-empty size string'),
  'string-array': checkTexts,
  child: (definition, value, path, context) => processDescriptor(definition.descriptor, value, path, context),
  children: (definition, value, path, context) =>
    listAt(value, path).map((item, index) =>
      processDescriptor(definition.descriptor, item, `${path}[${index}]`, context),
    ),
  threads: (_definition, value, path, context) =>
    mapMembers(value, path, (thread, threadPath, role) => checkThread(thread, threadPath, role, context)),
  'string-map': (_definition, value, path) =>
    mapMembers(value, path, (member, memberPath) =>
      typeof member === 'string' ? member : failAt(SHAPE_INVALID, memberPath, 'expected string value'),
    ),
  'evidence-map': (_definition, value, path) =>
    mapMembers(value, path, (member, memberPath) =>
      typeof member === 'boolean' || typeof member === 'string' || isFiniteNumber(member)
        ? member
        : failAt(SHAPE_INVALID, memberPath),
    ),
  'execution-object': (_definition, value, path) => copyOpaque(value, path),
  'execution-list': (_definition, value, path) =>
    listAt(value, path).map((item, index) => copyOpaque(item, `${path}[${index}]`)),
  'mutation-undo-record': (_definition, value, path) => checkUndoRecord(value, path),
  actions: (_definition, value, path, context) => checkActions(value, path, context),
  'cell-refs': (_definition, value, path, context) =>
    mapMembers(value, path, (row, rowPath) =>
      mapMembers(row, rowPath, (cell, cellPath) => processDescriptor('V2TableCellReference', cell, cellPath, context)),
    ),
  'node-data': (definition, value, path, context) => {
    // Relies on `processDescriptor` having put the `type` of the surrounding record into the
    // context; a kind without a descriptor is refused.
    const name = descriptorNameOf(definition, context.nodeType)
    return name ? processDescriptor(name, value, path, context) : failAt('PORTABLE_NODE_KIND_UNKNOWN', path)
  },
  'text-table-mode-recovery': (_definition, _value, path) =>
    failAt(
      'PORTABLE_TEXT_TABLE_MODE_RECOVERY_UNSUPPORTED',
      path,
      'repair or upgrade the quarantined mode snapshot before portable export',
    ),
  'text-layout-recovery': (_definition, _value, path) =>
    failAt(
      'PORTABLE_TEXT_LAYOUT_RECOVERY_UNSUPPORTED',
      path,
      'repair or upgrade the quarantined text layout before portable export',
    ),
}

export const validatePrimitive: Check = (definition, value, path, context) => {
  const { maxItems = Infinity, min = -Infinity, minExclusive = -Infinity, max = Infinity } = definition
  // Comes before the type check, so that an overlong list is refused without a walk through its
  // items.
  if (asList(value).length > maxItems) failAt(VALUE_INVALID, path, 'array exceeds registered limit')
  // Null is settled here, so no entry of `CHECKS` gets a null field value: a size of null fails
  // with the null code and not as a wrong type.
  if (value === null) return definition.nullable ? null : failAt('PORTABLE_FIELD_NULL_INVALID', path)
  if (!Object.hasOwn(CHECKS, definition.type)) {
    failAt('PORTABLE_SCHEMA_UNKNOWN', path, `unknown field descriptor ${definition.type}`)
  }
  const checked = CHECKS[definition.type](definition, value, path, context)
  // Bounds hold for numbers only, so a size of `10px` skips them. With `minExclusive` 0, the value
  // 0 fails and 0.5 passes.
  const isWithin = typeof checked !== 'number' || (checked >= min && checked > minExclusive && checked <= max)
  return isWithin ? checked : failAt(VALUE_INVALID, path)
}

/**
 * The order decides which error is seen: undeclared keys first, then ownership keys hidden in
 * plain fields, then missing keys.
 */
function assertKeys(record: UnknownRecord, descriptor: NamedDescriptor, path: string, isPortable: boolean): void {
  const { name, fields, required, leavesOthers } = descriptor
  const declared = declaredKeys(descriptor)
  // With `leavesOthers` an undeclared key is tolerated, yet it never reaches the copy, because
  // `processDescriptor` walks the declared keys only.
  const undeclared = leavesOthers ? undefined : Object.keys(record).find((key) => !declared.includes(key))
  if (undeclared !== undefined) {
    // `secretPath` matches the pattern through `path` and is reported as ownership; `extra` is
    // merely unknown.
    const code = OWNERSHIP_KEY_PATTERN.test(undeclared) ? OWNERSHIP : 'PORTABLE_RAW_KEY_UNKNOWN'
    failAt(code, `${path}.${undeclared}`, `not declared by ${name}`)
  }
  for (const key of declared) {
    const isPlain = Object.hasOwn(record, key) && PLAIN_TYPES.has(fields[key]?.type as FieldType)
    if (isPlain) refuseHiddenOwnership(record[key], `${path}.${key}`)
  }
  for (const key of required) {
    if (Object.hasOwn(record, key)) continue
    const { action, portableRequiredUnless } = fields[key] ?? {}
    const mayLack = action === 'strip' || (portableRequiredUnless && Object.hasOwn(record, portableRequiredUnless))
    if (!isPortable || !mayLack) failAt('PORTABLE_FIELD_REQUIRED', `${path}.${key}`)
  }
}

/** The copy of one record: its declared keys in their declared order, without what must not travel. */
export function processDescriptor(
  name: string | undefined,
  value: unknown,
  path: string,
  context: RegistryContext,
): MutableRecord {
  // `hasOwn` keeps a name such as `toString` from being found on the prototype.
  const descriptor = name !== undefined && Object.hasOwn(DESCRIPTORS, name) ? DESCRIPTORS[name] : undefined
  if (!descriptor) return failAt('PORTABLE_SCHEMA_UNKNOWN', path, `unknown descriptor ${name}`)
  const record = recordAt(value, path)
  assertKeys(record, descriptor, path, context.acceptPortableClone)

  const clone: MutableRecord = {}
  for (const key of declaredKeys(descriptor)) {
    if (!Object.hasOwn(record, key)) continue
    const keyPath = `${path}.${key}`
    const definition = descriptor.fields[key]
    if (!definition) return failAt('PORTABLE_SCHEMA_UNKNOWN', keyPath, 'field has no executable descriptor')
    // `nodeType` and `wholeRecord` go into a new context, so they reach what lies below this field
    // but not its siblings.
    const inner: RegistryContext = {
      ...context,
      ...(definition.type === 'node-data' && { nodeType: record.type ?? context.nodeType }),
      ...(definition.wholeOrNothing && { wholeRecord: { owner: clone, key } }),
    }
    // The check runs before the action, so an invalid value refuses the record even where the
    // field would be stripped or emptied.
    const kept = transformedValue(definition, validatePrimitive(definition, record[key], keyPath, inner))
    if (kept === STRIPPED) continue
    clone[key] = kept
    const { reference } = definition
    if (!reference) continue
    // Takes `wholeRecord` from the outer context and not from `inner`: a field does not stand
    // inside itself. Files nested in the value were pushed earlier, during its check.
    context.references.push({
      definition: reference,
      jsonPath: keyPath,
      key,
      object: clone,
      rawObject: record as MutableRecord,
      ...(context.wholeRecord && { wholeRecord: context.wholeRecord }),
    })
  }
  // Compares the input and not the copy, in which fields may already be stripped or changed.
  const isReceipt = descriptor.name === 'ProjectV2CanvasAssistantExecutionReceipt'
  if (isReceipt && Object.hasOwn(record, 'mutationUndo') && !mutationUndoMatchesReceipt(record)) {
    failAt('PORTABLE_EXECUTION_STATE_INVALID', path, 'mutation undo is not bound to its receipt')
  }
  return clone
}
