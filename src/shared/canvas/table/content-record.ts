/*
 * Reads unknown values into frozen text or table records and answers undefined when the shape does
 * not match. Small predicate builders combine into one check of a whole table, which runs before
 * any cleaning, so a damaged record is refused and not silently repaired. A table that passes goes
 * through the same grid and settings functions as other stored tables. The mode reader tries the
 * text record, then the table record, and normalizeTextTableMode applies it to node data together
 * with the recovery entry found there.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { asRecord, isFiniteNumber, isOneOf, isRecord, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { clonePlainData, finite, hasOnlyKeys, readFrame, readRecoverable } from '../draft/fields.ts'
import { normalizeTextLayoutFields } from '../draft/text-layout.ts'
import type { TextContentRecord, TextTableMode, TextTableModeFields } from '../types.ts'
import { storedTableGrid, tableSettings } from './table-body.ts'
import {
  TABLE_DISPLAY_MODES,
  TABLE_ROW_DENSITIES,
  TABLE_TEMPLATE_IDS,
  TABLE_TEXT_ALIGNS,
  TABLE_TEXT_MODES,
  TABLE_TEXT_SIZES,
  type TableContentRecord,
} from './types.ts'

// A node that switches between text and table keeps the side it is not showing as one of these strict records.

type Check = (value: unknown) => boolean

const isText: Check = (value) => typeof value === 'string'
const isFlag: Check = (value) => typeof value === 'boolean'
const isAnything: Check = () => true
const among = (choices: readonly string[]) => (value: unknown) => isOneOf(value, choices)
/**
 * An absent field and one that is present but undefined look the same here.
 */
const absentOr = (check: Check) => (value: unknown) => value === undefined || check(value)
const mapOf = (check: Check) => (value: unknown) => isRecord(value) && Object.values(value).every(check)
/**
 * A closed shape: a key without a check fails the value. A missing key reaches its check as
 * undefined, so a field is optional just when its check accepts undefined.
 */
const shaped = (checks: Readonly<Record<string, Check>>) => (value: unknown) =>
  isRecord(value) &&
  hasOnlyKeys(value, Object.keys(checks)) &&
  Object.entries(checks).every(([key, check]) => check(value[key]))

function identifiedListOf(check: Check): Check {
  return (value) => {
    // An empty list fails too, so a valid table has at least one column and one row.
    if (!Array.isArray(value) || value.length === 0 || !value.every(check)) return false
    // Ids are compared after trimming: "a" and " a " make a set of one for two items, and the list
    // fails. A blank id fails as well.
    const ids = new Set(value.map((item) => trimmedText(asRecord(item).id)))
    return ids.size === value.length && !ids.has('')
  }
}

export const isValidTableColumns: Check = identifiedListOf(
  shaped({ id: isText, role: absentOr(isText), title: isText, width: absentOr(isFiniteNumber) }),
)

const isCellRef = shaped({
  groupId: isText,
  kind: among(['group']),
  label: absentOr(isText),
  updatedAt: absentOr(isFiniteNumber),
})
/**
 * Row ids lead to column ids, which lead to references. An undefined value passes at each of the
 * three levels.
 */
export const isValidCellRefs: Check = absentOr(mapOf(absentOr(mapOf(absentOr(isCellRef)))))

/**
 * A nested textTableMode is tolerated whatever it holds, but readTableNodeRecord does not carry it
 * into the record, so kept sides cannot nest inside each other.
 */
const isTableRecord = shaped({
  kind: among(['table']),
  frame: isRecord,
  columns: isValidTableColumns,
  rows: identifiedListOf(shaped({ id: isText, cells: mapOf(isText) })),
  locked: isFlag,
  rowOutputHandlesEnabled: isFlag,
  rowDensity: among(TABLE_ROW_DENSITIES),
  template: among(TABLE_TEMPLATE_IDS),
  textAlign: among(TABLE_TEXT_ALIGNS),
  textMode: among(TABLE_TEXT_MODES),
  textSize: among(TABLE_TEXT_SIZES),
  displayMode: absentOr(among(TABLE_DISPLAY_MODES)),
  updatedAt: absentOr(isFiniteNumber),
  cellRefs: isValidCellRefs,
  textTableMode: isAnything,
})

export function readTableNodeRecord(value: unknown): TableContentRecord | undefined {
  if (!isTableRecord(value)) return undefined
  const stored = asRecord(clonePlainData(value))
  const frame = readFrame(stored.frame)
  if (!frame) return undefined
  const { cellRefs, columns, rows } = storedTableGrid(stored)
  const settings = tableSettings(stored)
  // tableSettings fills a missing displayMode with 'compact'. The record should still tell "not
  // stored" from "stored as compact", so the filled value is taken back out and the key is
  // dropped.
  return deepFreeze(
    withoutAbsent<TableContentRecord>({
      cellRefs,
      columns,
      frame,
      rows,
      ...settings,
      displayMode: stored.displayMode === undefined ? undefined : settings.displayMode,
      updatedAt: finite(stored.updatedAt),
    }),
  )
}

const TEXT_RECORD_KEYS = ['frame', 'kind', 'placeholder', 'text', 'textLayout', 'textLayoutRecovery']

export function readTextNodeRecord(value: unknown): TextContentRecord | undefined {
  // The kind is checked first, which lets readTextTableMode hand a table record to this reader and
  // simply get undefined.
  if (!isRecord(value) || value.kind !== 'text' || !hasOnlyKeys(value, TEXT_RECORD_KEYS)) return undefined
  const { placeholder, text } = value
  const frame = readFrame(value.frame)
  if (!frame || typeof placeholder !== 'string' || typeof text !== 'string') return undefined
  return deepFreeze({ frame, kind: 'text', placeholder, text, ...normalizeTextLayoutFields(value) })
}

export function readTextTableMode(value: unknown): TextTableMode | undefined {
  if (!isRecord(value) || !hasOnlyKeys(value, ['inactive'])) return undefined
  // The two readers demand different kinds, so at most one of them can accept the value, and their
  // order does not affect the result.
  const inactive = readTextNodeRecord(value.inactive) ?? readTableNodeRecord(value.inactive)
  return inactive && Object.freeze({ inactive })
}

export function normalizeTextTableMode(data: unknown): TextTableModeFields {
  const { textTableMode, textTableModeRecovery } = asRecord(data)
  const { value, recovery } = readRecoverable(textTableMode, textTableModeRecovery, readTextTableMode)
  return withoutAbsent({ textTableMode: value, textTableModeRecovery: recovery })
}
