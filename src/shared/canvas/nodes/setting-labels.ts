import type { TextLayout } from '../types.ts'
import type { TableNodeData } from '../table/types.ts'

// What the user may set on texts and tables, in the words of the menus. The assistant reads the same words.

type Labels<Source, Field extends keyof Source> = {
  readonly [Each in Field]: Readonly<Record<Extract<Source[Each], string>, string>>
}

const ALIGNS = { left: '左对齐', center: '居中', right: '右对齐' }
const SIZES = { small: '小', medium: '中', large: '大', 'extra-large': '特大' }

export const TEXT_SETTING_LABELS: Labels<TextLayout, 'fontSize' | 'lineSpacing' | 'textAlign'> = {
  fontSize: SIZES,
  lineSpacing: { compact: '紧凑', normal: '标准', relaxed: '宽松' },
  textAlign: ALIGNS,
}

export const TABLE_SETTING_LABELS: Labels<TableNodeData, 'rowDensity' | 'textAlign' | 'textMode' | 'textSize'> = {
  rowDensity: { compact: '紧凑', comfortable: '适中', spacious: '宽松', 'extra-spacious': '特宽' },
  textAlign: ALIGNS,
  textMode: { truncate: '截断', wrap: '换行', 'auto-fit': '自适应' },
  textSize: SIZES,
}
