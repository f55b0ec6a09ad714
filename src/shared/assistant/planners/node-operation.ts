/*
 * Holds the result shape that the node operations share and carries out the edits of a text node.
 * applyTextOperation checks the node, lets writtenText build the whole new string and asks for
 * confirmation when nothing of the old text was meant to survive.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { exactRecord, safeInteger } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { contentText } from '../plans/plan-checks.ts'
import { because, invalid, rejectUpdate } from './update-rejection.ts'

export interface NodeOperationResult {
  readonly node: CanvasDraftNode
  readonly requiresConfirmation: boolean
  /** The links that the change cuts. */
  readonly affectedEdgeIds: readonly string[]
  readonly changedCellCount: number
}

export const changedNode = (
  node: CanvasDraftNode,
  { requiresConfirmation = false, affectedEdgeIds = [], changedCellCount = 0 }: Partial<NodeOperationResult> = {},
): NodeOperationResult => ({ node, requiresConfirmation, affectedEdgeIds, changedCellCount })

/** UTF-16 units of a node's whole text or prompt. */
const MAX_CONTENT_LENGTH = 1_000_000

export const readContent = (value: unknown): string => contentText(value, MAX_CONTENT_LENGTH, invalid, true)

function writtenText(old: string, operation: UnknownRecord): { readonly text: string; readonly isWhole: boolean } {
  switch (operation.type) {
    case 'text-append':
    case 'text-replace': {
      const text = readContent(exactRecord(operation, ['type', 'text'], invalid).text)
      const isWhole = operation.type === 'text-replace'
      return { text: isWhole ? text : old + text, isWhole }
    }
    case 'text-patch': {
      const patch = exactRecord(operation, ['type', 'start', 'end', 'text'], invalid)
      // Positions count code points, not UTF-16 units: "a😀b" has 3 points but 4 units, so start 1
      // and end 2 cover the whole emoji and cannot split it.
      const points = Array.from(old)
      const outside = because('text-range-invalid')
      const end = safeInteger(patch.end, { min: 0, max: points.length }, outside)
      // The end is read first because it is the upper bound of the start. Equal values insert
      // without removing anything.
      const start = safeInteger(patch.start, { min: 0, max: end }, outside)
      const text = points.slice(0, start).join('') + readContent(patch.text) + points.slice(end).join('')
      return { text, isWhole: start === 0 && end === points.length }
    }
    default:
      return invalid()
  }
}

export function applyTextOperation(node: CanvasDraftNode, operation: UnknownRecord): NodeOperationResult {
  if (node.type !== NODE_TYPES.text || !('text' in operation)) rejectUpdate('wrong-node-kind')
  const { isWhole, text } = writtenText(node.data.text, operation)
  // Each piece was checked alone, but the joined text can still be too long: 990,000 old units and
  // 20,000 new ones make 1,010,000.
  if (text.length > MAX_CONTENT_LENGTH) invalid()
  return changedNode({ ...node, data: { ...node.data, text } }, { requiresConfirmation: isWhole })
}
