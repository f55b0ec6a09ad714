/*
 * Holds the built-in table layouts and turns them into complete table data. A layout is looked up
 * by template id and its columns go to createTableData, which names them by position, clamps their
 * widths and fills the first rows. The template step then adds what depends on the template: shot
 * numbers and the row output handles. The result asks for focus and carries the current time,
 * except from tableTemplateContent, which resets both.
 */
import { TABLE_TEMPLATE_IDS, type TableCells, type TableNodeData, type TableTemplateId } from './types.ts'
import { choice } from '../draft/fields.ts'
import type { ResourceContentCategory } from '../resources/classifiers.ts'
import { clampColumnWidth } from './metrics.ts'

export interface TableColumnSpec {
  readonly title: string
  /**
   * May be left out; createTableData still passes it through clampColumnWidth, which then has to
   * supply the number.
   */
  readonly width?: number
  readonly role?: string
}

interface TableTemplate {
  readonly title: string
  /**
   * Equal to the title except for the blank template, which has 表格 as title and 空白表 as label.
   */
  readonly label: string
  readonly category: ResourceContentCategory
  readonly columns: readonly TableColumnSpec[]
}

/**
 * Both the number of empty rows in a new table and the upper limit for rows given by the caller.
 */
const NEW_TABLE_ROWS = 3

/**
 * The Record type demands an entry for each id in TABLE_TEMPLATE_IDS. Column order matters beyond
 * display, because ids come from the position: inserting a column before another gives the later
 * ones different ids in new tables.
 */
export const TABLE_TEMPLATES: Readonly<Record<TableTemplateId, TableTemplate>> = {
  blank: {
    title: '表格',
    label: '空白表',
    category: 'document',
    columns: [
      { title: '字段 1', width: 140 },
      { title: '字段 2', width: 160 },
      { title: '字段 3', width: 160 },
    ],
  },
  'asset-prep': {
    title: '资产准备表',
    label: '资产准备表',
    category: 'document',
    columns: [
      { title: '资产名称', width: 140, role: 'name' },
      { title: '类型', width: 104, role: 'category' },
      { title: '时段 / 状态', width: 132, role: 'time-state' },
      { title: '所需参考', width: 220, role: 'reference' },
      { title: '声音参考', width: 160, role: 'voice' },
      { title: '备注', width: 180, role: 'note' },
    ],
  },
  'character-assets': {
    title: '人物资产表',
    label: '人物资产表',
    category: 'character',
    columns: [
      { title: '角色名称', width: 132, role: 'name' },
      { title: '外貌特征', width: 220, role: 'appearance' },
      { title: '服装', width: 180, role: 'costume' },
      { title: '时段 / 状态', width: 132, role: 'time-state' },
      { title: '所需参考', width: 180, role: 'reference' },
      { title: '声音参考', width: 160, role: 'voice' },
    ],
  },
  'scene-assets': {
    title: '场景资产表',
    label: '场景资产表',
    category: 'scene',
    columns: [
      { title: '场景名称', width: 140, role: 'name' },
      { title: '场景描述', width: 240, role: 'description' },
      { title: '时段 / 状态', width: 132, role: 'time-state' },
      { title: '所需参考', width: 200, role: 'reference' },
      { title: '备注', width: 160, role: 'note' },
    ],
  },
  'shot-list': {
    title: '分镜表',
    label: '分镜表',
    category: 'shot',
    columns: [
      { title: '镜号', width: 104, role: 'shot-number' },
      { title: '画面内容', width: 260, role: 'description' },
      { title: '景别', width: 104, role: 'shot-size' },
      { title: '运镜', width: 132, role: 'camera' },
      { title: '台词 / 声音', width: 200, role: 'dialogue' },
      { title: '时长', width: 104, role: 'duration' },
    ],
  },
}

/**
 * A value that is not accepted as a template id falls back to 'blank', so the result can index
 * TABLE_TEMPLATES without a further check.
 */
export const normalizeTableTemplate = (value: unknown): TableTemplateId => choice(value, TABLE_TEMPLATE_IDS) ?? 'blank'
/**
 * Counts from one: index 0 gives column-1. It knows nothing of ids already in use, so it is unique
 * by itself only within a freshly numbered list.
 */
export const positionalColumnId = (index: number): string => `column-${index + 1}`
export const positionalRowId = (index: number): string => `row-${index + 1}`

export function createTableData(
  template: TableTemplateId,
  title: string,
  columnSpecs: readonly TableColumnSpec[],
  rowCells: readonly TableCells[] = [],
): TableNodeData {
  // The role key is left out when there is no role, so that the column does not carry an undefined
  // field.
  const columns = columnSpecs.map((spec, index) => ({
    id: positionalColumnId(index),
    ...(spec.role ? { role: spec.role } : {}),
    title: spec.title,
    width: clampColumnWidth(spec.width),
  }))
  // Gives each column an empty cell. The given cells are spread over these below, so a partial row
  // is completed, and a key that matches no column is kept.
  const emptyCells = Object.fromEntries(columns.map(({ id }) => [id, '']))
  // No given rows means three empty ones. Otherwise the given rows decide the count up to the
  // limit: one stays one, five are cut to the first three.
  const given = rowCells.length ? rowCells.slice(0, NEW_TABLE_ROWS) : Array.from({ length: NEW_TABLE_ROWS }, () => ({}))
  return {
    autoFocus: true,
    columns,
    displayMode: 'compact',
    kind: 'table',
    locked: false,
    rowOutputHandlesEnabled: true,
    rowDensity: 'comfortable',
    rows: given.map((cells, index) => ({ id: positionalRowId(index), cells: { ...emptyCells, ...cells } })),
    template,
    textAlign: 'left',
    textMode: 'truncate',
    textSize: 'medium',
    title,
    updatedAt: Date.now(),
  }
}

export function createTemplateTableData(template: TableTemplateId): TableNodeData {
  const { title, columns } = TABLE_TEMPLATES[template]
  // Numbers go under column-1, which works because 镜号 is the first column of the shot list; moving
  // it would put the numbers under another heading.
  const shotNumbers = ['1', '2', '3'].map((number) => ({ [positionalColumnId(0)]: number }))
  const table = createTableData(template, title, columns, template === 'shot-list' ? shotNumbers : [])
  // Overrides the true set by createTableData, so a blank table starts without row output handles
  // and the other templates start with them.
  return { ...table, rowOutputHandlesEnabled: template !== 'blank' }
}

/**
 * A function and not a shared constant, because updatedAt is read from the clock on each call.
 */
export const createBlankTableData = (): TableNodeData => createTemplateTableData('blank')
export const createShotListTableData = (): TableNodeData => createTemplateTableData('shot-list')

/** A template's table without focus or time: the same record whenever it is asked for. */
export function tableTemplateContent(template: TableTemplateId): TableNodeData {
  // The overrides have to follow the spread, or the focus request and the clock time from
  // createTableData would win.
  return { ...createTemplateTableData(template), autoFocus: false, updatedAt: 0 }
}
