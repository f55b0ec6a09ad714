/*
 * Compiles a catalog of actions into contracts once and then tests unknown values against them. A
 * single faulty entry refuses the whole catalog with a TypeError, while a faulty action only
 * yields false. An action passes through its type, its keys and its fields in turn, and the
 * normalizer has the last word. The shared instance at the end is built on import, so a bad
 * catalog already fails there.
 */
import { portableFacade } from '#shared/assistant/facades/portable.ts'
import type { ActionFieldType } from '#shared/assistant/facades/types.ts'
import { isPlainObject, orNull } from '#shared/kit/records.ts'
import { asList, isFiniteNumber, isOneOf, unique } from '#shared/kit/values.ts'

// Whether the assistant of today would still accept an action that a canvas file holds.

export interface ControlledActionValidators {
  /** Never throws. */
  readonly validateControlledAction: (value: unknown) => boolean
  /**
   * Looks at the type name alone and says nothing about the fields of an action.
   */
  readonly validateControlledActionType: (value: unknown) => boolean
}

interface ActionField {
  readonly name: string
  readonly isRequired: boolean
  readonly type: ActionFieldType
}

interface ActionContract {
  readonly fields: readonly ActionField[]
  readonly enums: ReadonlyMap<string, readonly unknown[]>
}

/**
 * Text of spaces alone does not count as filled, though the value itself is not trimmed.
 */
const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
const isText = (value: unknown): value is string => typeof value === 'string'

/**
 * Takes two forms. In { row: 'A', cells: { x: '1' } } every cell must be filled and no other key
 * may stand beside them; in the flat form { name: 'A', x: '' } empty texts are allowed.
 */
function isTableRow(row: unknown): boolean {
  if (!isPlainObject(row)) return false
  const { cells, row: rowName, ...others } = row
  if (!isPlainObject(cells)) {
    // As the ledger keeps it: the cells by column, beside the row's name.
    return Object.keys(row).length > 0 && Object.values(row).every(isText)
  }
  const texts = Object.values(cells)
  // The row's name may be missing, but a name that is present must be filled.
  const isNamed = !Object.hasOwn(row, 'row') || isFilled(rowName)
  return Object.keys(others).length === 0 && texts.length > 0 && texts.every(isFilled) && isNamed
}

/**
 * Serves both as the checks and as the list of known field types for reading the catalog. An empty
 * string-array is accepted, an empty table is not.
 */
const ACCEPTS: Readonly<Record<ActionFieldType, (value: unknown) => boolean>> = {
  boolean: (value) => typeof value === 'boolean',
  'finite-number': isFiniteNumber,
  'node-kind': isFilled,
  selector: isFilled,
  string: isFilled,
  'string-array': (value) => Array.isArray(value) && value.every(isFilled),
  'table-rows': (value) => Array.isArray(value) && value.length > 0 && value.every(isTableRow),
}

export const acceptsActionField = (type: ActionFieldType, value: unknown): boolean => ACCEPTS[type](value)

function refuseCatalog(): never {
  throw new TypeError('PORTABLE_CONTROLLED_ACTION_CATALOG_INVALID')
}

function readField(value: unknown, isRequired: boolean): ActionField {
  // The name 'type' is reserved for the action's own type, a key that the validator lets through
  // without a field.
  if (!isPlainObject(value) || !isFilled(value.name) || value.name === 'type') return refuseCatalog()
  // Testing own keys keeps inherited names such as 'toString' from passing as a type, and it
  // justifies the cast below.
  if (typeof value.type !== 'string' || !Object.hasOwn(ACCEPTS, value.type)) return refuseCatalog()
  return { name: value.name, isRequired, type: value.type as ActionFieldType }
}

function readContract(entry: unknown): readonly [string, ActionContract] {
  if (!isPlainObject(entry) || !isFilled(entry.actionId) || !isPlainObject(entry.enums)) return refuseCatalog()
  if (!Array.isArray(entry.requiredFields) || !Array.isArray(entry.optionalFields)) return refuseCatalog()
  const fields = [
    ...entry.requiredFields.map((each) => readField(each, true)),
    ...entry.optionalFields.map((each) => readField(each, false)),
  ]
  const names = fields.map(({ name }) => name)
  // Also refuses a name listed as both required and optional.
  if (unique(names).length !== names.length) return refuseCatalog()
  for (const [name, values] of Object.entries(entry.enums)) {
    const choices = asList(values)
    const isChoice = (choice: unknown) => isText(choice) && choice !== ''
    // Choices for a field that the action lacks would never be checked, and an empty list would
    // refuse every value, so both count as faults of the catalog.
    if (!names.includes(name) || choices.length === 0 || !choices.every(isChoice)) return refuseCatalog()
    if (unique(choices).length !== choices.length) return refuseCatalog()
  }
  const enums = new Map(Object.entries(entry.enums).map(([name, values]) => [name, asList(values)]))
  return [entry.actionId, Object.freeze({ fields: Object.freeze(fields), enums })]
}

export function createPortableControlledActionValidators({
  catalog,
  normalizeControlledAction,
}: {
  readonly catalog: unknown
  readonly normalizeControlledAction: (action: unknown) => unknown
}): ControlledActionValidators {
  if (typeof normalizeControlledAction !== 'function') {
    throw new TypeError('PORTABLE_CONTROLLED_ACTION_NORMALIZER_REQUIRED')
  }
  if (!Array.isArray(catalog) || catalog.length === 0) return refuseCatalog()
  const contracts = new Map(catalog.map(readContract))
  // Equal action ids collapse into one Map entry, so a smaller size reveals a duplicate.
  if (contracts.size !== catalog.length) return refuseCatalog()

  function validateControlledAction(value: unknown): boolean {
    if (!isPlainObject(value) || typeof value.type !== 'string') return false
    const contract = contracts.get(value.type)
    if (!contract) return false
    const names = contract.fields.map(({ name }) => name)
    // One undeclared key is enough to refuse the action.
    if (!Object.keys(value).every((key) => key === 'type' || names.includes(key))) return false
    const isAccepted = ({ name, isRequired, type }: ActionField) => {
      // An optional field may be absent, but when the key is there its value is checked, and
      // undefined is refused.
      if (!Object.hasOwn(value, name)) return !isRequired
      const choices = contract.enums.get(name)
      return ACCEPTS[type](value[name]) && (!choices || isOneOf(value[name], choices))
    }
    if (!contract.fields.every(isAccepted)) return false
    // Runs only after the contract holds. Its result is used as a verdict and then dropped: it has
    // to be a plain object of the same type, so a null counts as refusal.
    const normalized = orNull(() => normalizeControlledAction(value))
    return isPlainObject(normalized) && normalized.type === value.type
  }

  return Object.freeze({
    validateControlledAction,
    validateControlledActionType: (value: unknown) => typeof value === 'string' && contracts.has(value),
  })
}

export const portableControlledActionValidators = createPortableControlledActionValidators({
  catalog: portableFacade.AGENT_V2_CANVAS_ACTION_CATALOG,
  normalizeControlledAction: portableFacade.normalizeAgentV2CanvasAction,
})
