import { asList, isOneOf, trimmedText } from '#shared/kit/values.ts'
import { cutText } from '../draft/fields.ts'
import type { CanvasActionType, ReceiptActionType } from './types.ts'

// Lenient readers of what the ledger stores. Each gives undefined for a value that is not to be kept, and what it
// gives reads back unchanged.

/** Cut to `limit` UTF-16 units. */
export const shortText = (value: unknown, limit: number): string | undefined =>
  cutText(trimmedText(value), limit).trimEnd() || undefined

export const shortTexts = (value: unknown, limit: number, maxItems: number): string[] =>
  asList(value)
    .flatMap((text) => shortText(text, limit) ?? [])
    .slice(0, maxItems)

/** Never cut: half an id would name something else. */
export function identifier(value: unknown, limit = 180): string | undefined {
  return typeof value === 'string' && value.length <= limit && /^[A-Za-z0-9._:-]+$/.test(value) ? value : undefined
}

/** The id of a node may hold more characters. */
export function objectId(value: unknown, limit: number): string | undefined {
  const id = trimmedText(value)
  return id !== '' && id.length <= limit && !/[\u0000-\u001f\u007f]/.test(id) ? id : undefined
}

export const wholeNumber = (value: unknown, minimum = 0): number | undefined =>
  Number.isSafeInteger(value) && (value as number) >= minimum ? (value as number) : undefined

export const CANVAS_ACTION_TYPES = Object.freeze([
  'v2_arrange_canvas',
  'v2_connect_nodes',
  'v2_disconnect_nodes',
  'v2_move_node',
  'v2_select_node',
  'v2_create_node',
  'v2_duplicate_node',
  'v2_update_node',
  'v2_run_node',
  'v2_transfer_node_text',
  'v2_create_table_node',
  'v2_update_table_rows',
  'v2_create_asset_group_from_table_row',
  'v2_update_group_category',
  'v2_import_resource',
  'v2_set_resource_favorite',
  'v2_update_resource_metadata',
] as const satisfies readonly CanvasActionType[])

export const RECEIPT_ACTION_TYPES: readonly ReceiptActionType[] = Object.freeze([
  ...CANVAS_ACTION_TYPES,
  'v3_group_nodes',
  'v3_delete_nodes',
  'v2_remove_created_node',
])

export const isCanvasActionType = (value: unknown): value is CanvasActionType => isOneOf(value, CANVAS_ACTION_TYPES)

export const receiptActionTypes = (value: unknown): ReceiptActionType[] =>
  asList(value).filter((type): type is ReceiptActionType => isOneOf(type, RECEIPT_ACTION_TYPES))
