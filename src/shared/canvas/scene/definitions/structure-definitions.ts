/*
 * Defines the text, document and table nodes, and describes a document's resource and the output
 * ports of table rows. `structureMembers` takes one describing function per kind and uses it for
 * both the overview and the assistant summary, so the two show the same facts. The table then
 * replaces the common geometry, because its outputs belong to rows and not to the node as a whole.
 */
import { asList, asRecord, asText, finiteOr, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_DEFINITION_IDS, TABLE_BODY_TOP, TABLE_ROW_OUTPUT_PREFIX } from '../../constants.ts'
import { createControlledContentPatch, type ControlledPatchRequest } from '../../nodes/node-requests.ts'
import { tableRowHeight } from '../../table/metrics.ts'
import { freezeDeep } from '../freeze.ts'
import {
  boundedText,
  commonMembers,
  NAME_LENGTH,
  NODE_ID_LENGTH,
  sidePort,
  SUMMARY_LENGTH,
  SURFACE_BUDGET,
} from './members.ts'
import type { DefinedNode, NodeDefinition, NodePort } from './registry.ts'

type StructureKind = 'text' | 'document' | 'table'

function structureMembers(kind: StructureKind, describe: (content: UnknownRecord) => { displayName: string }) {
  return {
    ...commonMembers(kind, kind === 'document' ? ['source'] : ['target', 'source']),
    overviewProjection: ({ content, frame }) =>
      Object.freeze({ ...describe(content), definitionId: NODE_DEFINITION_IDS[kind], frame, kind: 'structure' }),
    assistantSummary: ({ content }) => Object.freeze({ ...describe(content), kind }),
    resourceBudget: SURFACE_BUDGET,
  } satisfies NodeDefinition
}

/**
 * `characterCount` measures the whole text in UTF-16 units, while `text` is trimmed and cut: 500
 * letters give a count of 500 and an excerpt of 220.
 */
export const textNodeDefinition: NodeDefinition = freezeDeep(
  structureMembers('text', ({ title, text }) => ({
    displayName: boundedText(title, NAME_LENGTH) || '文本',
    characterCount: asText(text).length,
    text: boundedText(text, SUMMARY_LENGTH),
  })),
)

/**
 * The excerpt prefers the preview, but the count is still that of `text`, so a document with a
 * preview alone reports 0 characters.
 */
export const documentNodeDefinition: NodeDefinition = freezeDeep(
  structureMembers('document', ({ fileName, preview, readable, text }) => ({
    displayName: boundedText(fileName, NAME_LENGTH) || '文档',
    characterCount: asText(text).length,
    readable: readable === true,
    text: boundedText(asText(preview) || text, SUMMARY_LENGTH),
  })),
)

export function describeDocumentResource(node: {
  readonly id?: string
  readonly nodeId?: string
  readonly content: unknown
}) {
  const nodeId = boundedText(node.id, NODE_ID_LENGTH) || boundedText(node.nodeId, NODE_ID_LENGTH) || 'unbound-document'
  const { filePath, importedAt, text } = asRecord(node.content)
  const sourceIdentity = boundedText(filePath, 1024)
  // Embedded text outranks a file path when the state is chosen, and 'missing' means that there is
  // neither. An import time of 1700.9 gives generation 1700; a negative one gives 0.
  return Object.freeze({
    definitionId: NODE_DEFINITION_IDS.document,
    generation: Math.max(0, Math.trunc(finiteOr(importedAt, 0))),
    kind: 'document-resource',
    nodeId,
    resourceId: `${nodeId}:document`,
    sourceIdentity,
    state: asText(text) ? 'embedded' : sourceIdentity ? 'available' : 'missing',
  } as const)
}

export interface TableRowPort extends NodePort {
  readonly connectable: boolean
  readonly rowId: string
  readonly rowIndex: number
}

/**
 * A row without a usable id gets no port but still counts in `rowIndex`, so the ports below it
 * stay level with their rows. With a frame at y 100, rows 40 high and a scroll offset of 10, the
 * row at index 2 has its port at 100 + 80 + 20 - 10 = 190, plus `TABLE_BODY_TOP`. Ports of a table
 * with row outputs disabled are listed too, marked as not connectable.
 */
export function listTableRowOutputPorts({ content, frame }: DefinedNode, scrollOffset = 0): TableRowPort[] {
  const rowHeight = tableRowHeight(content)
  return asList(content.rows).flatMap((row, rowIndex) => {
    const rowId = boundedText(asRecord(row).id, 180)
    if (!rowId) return []
    return Object.freeze<TableRowPort>({
      connectable: content.rowOutputHandlesEnabled === true,
      direction: 'output',
      id: TABLE_ROW_OUTPUT_PREFIX + rowId,
      role: 'source',
      rowId,
      rowIndex,
      side: 'right',
      x: frame.x + frame.width,
      y: frame.y + TABLE_BODY_TOP + rowIndex * rowHeight + rowHeight / 2 - scrollOffset,
    })
  })
}

export const createControlledTablePatch = (request: ControlledPatchRequest) =>
  createControlledContentPatch(NODE_DEFINITION_IDS.table, request, 'invalid-controlled-table-patch')

export const tableNodeDefinition = freezeDeep({
  ...structureMembers('table', ({ title, columns, rows }) => ({
    displayName: boundedText(title, NAME_LENGTH) || '表格',
    columnCount: asList(columns).length,
    rowCount: asList(rows).length,
  })),
  geometry: {
    // The stored frame is used as it is, without `presentedFrame`, and the ports below must start
    // from the same one.
    getFrame: (node: DefinedNode) => node.frame,
    // No scroll offset is passed, so these are the positions of an unscrolled table.
    getPorts: (node: DefinedNode) => [sidePort(node.frame, 'target'), ...listTableRowOutputPorts(node)],
  },
  controlledCommandFactory: createControlledTablePatch,
})
