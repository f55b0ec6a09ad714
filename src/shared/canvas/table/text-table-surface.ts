import { withoutAbsent } from '#shared/kit/values.ts'
import { normalizeTextNodeData } from '../draft/node-data.ts'
import { defaultNodeFrames } from '../nodes/size-policies.ts'
import type { Frame, Point, TextContentRecord, TextNodeData } from '../types.ts'
import { readTableNodeRecord, readTextNodeRecord } from './content-record.ts'
import { tableFrameSize } from './metrics.ts'
import { normalizeTableContent } from './table-data.ts'
import { tableTemplateContent } from './templates.ts'
import type { TableContentRecord, TableNodeData } from './types.ts'

// The pieces from which a switch between the text side and the table side of a node is planned.

export type SurfaceRecord = TextContentRecord | TableContentRecord

export interface Surface {
  readonly data: TextNodeData | TableNodeData
  readonly frame: Frame
}

/** The side that a node shows now, as the record to keep. Nothing when the record could not hold all of it. */
export function captureTextTableSurface({ data, frame }: Surface): SurfaceRecord | undefined {
  if (data.kind === 'text') {
    const { placeholder, text, textLayout, textLayoutRecovery } = normalizeTextNodeData(data)
    return readTextNodeRecord({ frame, kind: 'text', placeholder, text, textLayout, textLayoutRecovery })
  }
  const outsideRecord = {
    autoFocus: undefined,
    textTableMode: undefined,
    textTableModeRecovery: undefined,
    title: undefined,
  }
  return readTableNodeRecord(withoutAbsent({ ...normalizeTableContent(data), ...outsideRecord, frame }))
}

export function createBlankTextTableNode(kind: 'text' | 'table', position: Point, title?: string): Surface {
  const { x, y } = position
  if (kind === 'text') return { data: normalizeTextNodeData({ title }), frame: { x, y, ...defaultNodeFrames.text } }
  const data = normalizeTableContent({ ...tableTemplateContent('blank'), title })
  return { data, frame: { x, y, ...tableFrameSize(data) } }
}

/** The side kept in a record, shown again. Nothing when the record is of the other kind. */
export function switchTextTableNodeContent(
  { frame, ...content }: SurfaceRecord,
  kind: 'text' | 'table',
  title?: string,
): Surface | undefined {
  if (content.kind !== kind) return undefined
  const normalize = kind === 'text' ? normalizeTextNodeData : normalizeTableContent
  return { data: normalize({ ...content, title }), frame }
}
