/*
 * Turns one row of an asset table into a locked group of two nodes beside the table. The row is
 * read into a name, a category and texts; the category decides whether the pair is an image with a
 * voice, or an image with a text note. Both nodes are created at the origin, then placed together
 * next to their row and shifted to a free spot. The action finally adds nodes and group to the
 * state and links the row's name cell to the group. It starts no generation.
 */
import { NODE_GAP, NODE_TYPES, TABLE_BODY_TOP } from '#shared/canvas/constants.ts'
import { computeDraftGroupBounds, indexDraftNodes } from '#shared/canvas/draft/draft-groups.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { findFreeFrame } from '#shared/canvas/layout/free-placement.ts'
import { rightOf, unionFrames } from '#shared/canvas/layout/frames.ts'
import {
  createDefaultAudioNode,
  createDefaultImageNode,
  createDefaultTextNode,
} from '#shared/canvas/nodes/default-nodes.ts'
import { fillPresetVariablesFromTable, findGenerationPreset } from '#shared/canvas/nodes/generation-presets.ts'
import { aspectRatioOptions, type NodeModelOption, specOfNode } from '#shared/canvas/nodes/model-options.ts'
import { mediaFrameForRatio, measureDraftNodeFrame } from '#shared/canvas/nodes/size-policies.ts'
import { classifyAssetTableCategory } from '#shared/canvas/resources/classifiers.ts'
import { tableRowHeight } from '#shared/canvas/table/metrics.ts'
import type { TableColumn, TableNodeData, TableRow } from '#shared/canvas/table/types.ts'
import type { CanvasDraftGroup, CanvasDraftNode, DraftNodeOf, GroupCategory, Point } from '#shared/canvas/types.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { nodeLabelWithTitle } from '../targets/node-labels.ts'
import type { ActionContext, ActionDraftState } from '../types.ts'
import { applied, isLocked, LOCKED, occupiedFrames, onNodes, withNode } from './applied.ts'
import { appliedPreset } from './node-updates.ts'
import { findTableRow } from './table-rows.ts'

const FOUR_VIEW = 'character-four-view'
/** From the centre of the first node to that of the second, unless they would touch. */
const SECOND_NODE = { character: 380, other: 420 }

interface RowInput {
  readonly columns: readonly TableColumn[]
  readonly row: TableRow
}

interface RowAsset {
  readonly name: string
  /**
   * Remembered so that the link to the group lands in the same cell that the name was read from.
   */
  readonly nameColumnId: string
  readonly category: GroupCategory
  readonly reference: string
  readonly voice: string
  readonly note: string
}

/**
 * A missing cell counts as empty, and so does one that holds only spaces.
 */
const textOf = ({ cells }: TableRow, id: string): string => (cells[id] ?? '').trim()

/** What a row of an asset table says, by the roles of its columns or their titles. */
function readRowAsset({ columns, row }: RowInput, { template }: Pick<TableNodeData, 'template'>): RowAsset | undefined {
  // Gathers the filled cells of all fitting columns in column order. A column that fits by role
  // and by title is still taken once, and empty cells leave no stray separators when the values
  // are joined.
  const valuesOf = (roles: readonly string[], titles: readonly string[]) =>
    columns
      .filter(({ role = '', title }) => roles.includes(role) || titles.includes(title))
      .map(({ id }) => textOf(row, id))
      .filter(Boolean)
  const isNamed = ({ id }: TableColumn) => textOf(row, id) !== ''
  // Prefers a filled column with the role `name`, then takes the first column with any text. In a
  // row that has only a description, the description thus becomes the name. Only a row without any
  // text gives no asset.
  const nameColumn = columns.find((column) => column.role === 'name' && isNamed(column)) ?? columns.find(isNamed)
  if (!nameColumn) return undefined
  const name = textOf(row, nameColumn.id)
  const [kind = ''] = valuesOf(['category'], ['类型', '分类'])
  const ofTemplate = { 'character-assets': 'character', 'scene-assets': 'scene', 'shot-list': 'shot' } as const
  // The template decides when the row's own category cell says nothing usable: a row of
  // `scene-assets` becomes a `scene`, one of an unlisted template an `asset`.
  const fallback = template in ofTemplate ? ofTemplate[template as keyof typeof ofTemplate] : 'asset'
  const reference = valuesOf(['reference', 'time-state'], ['所需参考', '参考素材', '时段 / 状态'])
  const notes = valuesOf(['note', 'description'], ['备注', '资产需求'])
  // `note` is never empty: without notes it repeats the name and the references. `voice` may be
  // empty, which leaves the audio node without a prompt.
  return {
    name,
    nameColumnId: nameColumn.id,
    category: classifyAssetTableCategory(kind) ?? fallback,
    reference: [name, ...reference].join('，'),
    voice: valuesOf(['voice'], ['声音参考']).join('，'),
    note: notes.join('\n') || [name, ...reference].join('，'),
  }
}

/**
 * Gives an image node the four-view preset, filled from the cells of the row. A node of another
 * type comes back untouched.
 */
export function applyCharacterFourViewFromRow(
  node: CanvasDraftNode,
  { columns, row }: RowInput,
  name: string,
  now: number,
  options: readonly NodeModelOption[],
): CanvasDraftNode {
  if (node.type !== NODE_TYPES.image) return node
  const wanted = findGenerationPreset(FOUR_VIEW)?.recommendedAspectRatio
  const offered = aspectRatioOptions('image', specOfNode(options, node.data))
  // The ratio recommended by the preset is taken only if the node's model spec offers it;
  // otherwise the node keeps its own, so it never asks for a ratio that the spec lacks.
  const aspectRatio = wanted && offered.includes(wanted) ? wanted : node.data.aspectRatio
  const values = fillPresetVariablesFromTable(FOUR_VIEW, columns, row.cells)
  // The row's words go into the variables of the preset, so the prompt is left empty and does not
  // carry them twice.
  const data = {
    ...node.data,
    aspectRatio,
    displayName: `${name} · 角色四视图`,
    generationPreset: appliedPreset(FOUR_VIEW, values, now),
    prompt: '',
  }
  // The frame follows the ratio. Without this the node would keep the size of its default ratio.
  return { ...node, data, style: mediaFrameForRatio(aspectRatio) }
}

export interface AssetGroup {
  readonly group: CanvasDraftGroup
  readonly nodes: readonly CanvasDraftNode[]
}

/**
 * The position does not matter yet, since `placeBeside` sets it later. Only characters get the
 * four-view preset; for every other category the reference text becomes the prompt.
 */
function firstNode(id: string, input: RowInput, asset: RowAsset, models: ActionContext['models'], now: number) {
  const node = createDefaultImageNode(id, { x: 0, y: 0 }, models.image)
  if (asset.category === 'character') return applyCharacterFourViewFromRow(node, input, asset.name, now, models.image)
  const data = { ...node.data, displayName: `${asset.name} · 场景参考`, prompt: asset.reference }
  return { ...node, data } satisfies DraftNodeOf<'image'>
}

/**
 * Characters get an audio node with the voice text as its prompt, other categories a text node
 * with the note. The kind has to agree with the id prefix chosen in `buildAssetGroupFromTableRow`.
 */
function secondNode(
  id: string,
  { category, name, note, voice }: RowAsset,
  models: ActionContext['models'],
): CanvasDraftNode {
  if (category === 'character') {
    const node = createDefaultAudioNode(id, { x: 0, y: 0 }, models.audio)
    return { ...node, data: { ...node.data, displayName: `${name} · 声音参考`, prompt: voice } }
  }
  const node = createDefaultTextNode(id, { x: 0, y: 0 })
  return { ...node, data: { ...node.data, title: `${name} · 资产需求`, text: note } }
}

/**
 * Turns a centre into the top left corner that a node stores: with a width of 300 and a centre at
 * x 500, the node starts at x 350.
 */
const centredOn = (node: CanvasDraftNode, centre: Point): CanvasDraftNode => {
  const { height, width } = measureDraftNodeFrame(node)
  const position = { x: Math.round(centre.x - width / 2), y: Math.round(centre.y - height / 2) }
  return normalizeDraftNode({ ...node, position })!
}

/** Puts both nodes beside their row, where they cover nothing. */
function placeBeside(
  { groups, nodes }: Pick<ActionDraftState, 'nodes' | 'groups'>,
  table: DraftNodeOf<'table'>,
  rowIndex: number,
  [first, second]: readonly [CanvasDraftNode, CanvasDraftNode],
  distance: number,
): CanvasDraftNode[] {
  const [firstSize, secondSize, tableFrame] = [first, second, table].map((node) => measureDraftNodeFrame(node))
  // The fixed distance holds for small nodes. With two widths of 400 the centres need 400 plus the
  // gap, which is more than 380, so the measured value wins.
  const step = Math.max(distance, (firstSize!.width + secondSize!.width) / 2 + NODE_GAP)
  // The first node starts two gaps to the right of the table, and its centre is level with the
  // middle of the row: index 2 lies 2.5 row heights below the top of the table body.
  const anchor = {
    x: rightOf(tableFrame!) + 2 * NODE_GAP + firstSize!.width / 2,
    y: tableFrame!.y + TABLE_BODY_TOP + (rowIndex + 0.5) * tableRowHeight(table.data),
  }
  const placed = [centredOn(first, anchor), centredOn(second, { x: anchor.x + step, y: anchor.y })]
  // The search for a free place uses the bounds of the future group rather than the two node
  // frames, so that the border of the group covers nothing either.
  const bounds = computeDraftGroupBounds(indexDraftNodes(placed), [first.id, second.id])
  const block = unionFrames([bounds!])!
  const free = findFreeFrame(block, occupiedFrames({ groups, nodes, edges: [], createdNodes: [] }))
  // One shift for both nodes keeps their distance and common centre line, even when the free place
  // is far from the row.
  const [dx, dy] = [Math.round(free.x - block.x), Math.round(free.y - block.y)]
  return placed.map((node) => ({ ...node, position: { x: node.position.x + dx, y: node.position.y + dy } }))
}

/** The nodes in which the asset of one table row is worked out, as a group. */
export function buildAssetGroupFromTableRow(
  state: Pick<ActionDraftState, 'nodes' | 'groups'>,
  table: DraftNodeOf<'table'>,
  rowIndex: number,
  { createId, models, now }: Pick<ActionContext, 'createId' | 'models' | 'now'>,
): AssetGroup | undefined {
  const { columns, rows } = table.data
  const row = rows[rowIndex]
  const asset = row && readRowAsset({ columns, row }, table.data)
  if (!asset) return undefined
  const isCharacter = asset.category === 'character'
  const pair = [
    firstNode(createId('v2-image'), { columns, row }, asset, models, now),
    secondNode(createId(isCharacter ? 'v2-audio' : 'v2-text'), asset, models),
  ] as const
  const nodes = placeBeside(state, table, rowIndex, pair, isCharacter ? SECOND_NODE.character : SECOND_NODE.other)
  const nodeIds = nodes.map(({ id }) => id)
  // Computed again, because `placeBeside` may have shifted the nodes after it measured them.
  const bounds = computeDraftGroupBounds(indexDraftNodes(nodes), nodeIds)
  if (!bounds) return undefined
  // The group is locked from the start, so arranging the canvas treats it as an obstacle and
  // leaves its nodes where they are.
  const group: CanvasDraftGroup = {
    id: `v2-group-asset-${now}-${Math.round(Math.random() * 100_000)}`,
    title: asset.name,
    category: asset.category,
    nodeIds,
    bounds,
    collapsed: false,
    locked: true,
    createdAt: now,
    updatedAt: now,
  }
  return { group, nodes }
}

/** The row's name cell leads to the group that was made from it. */
function withGroupReference(
  data: TableNodeData,
  rowIndex: number,
  { id, title }: CanvasDraftGroup,
  now: number,
): TableNodeData {
  const { cellRefs = {}, columns } = data
  const row = data.rows[rowIndex]!
  // Reads the row again to find the name cell. The assertion holds only for a row from which a
  // group has just been built, since an empty row gives no asset.
  const { nameColumnId } = readRowAsset({ columns, row }, data)!
  const reference = { kind: 'group', groupId: id, label: title, updatedAt: now } as const
  // Copies each level, which keeps the links of other rows and of other cells in this row. An
  // earlier link in the name cell is replaced by the new one.
  return { ...data, cellRefs: { ...cellRefs, [row.id]: { ...cellRefs[row.id], [nameColumnId]: reference } } }
}

export const createAssetGroup = onNodes<'v2_create_asset_group_from_table_row'>((action, state, context, [node]) => {
  const label = nodeLabelWithTitle(node!)
  const block = (text: string) => blockedActionResult(state, text, action)
  // The type is checked first, because the later steps read `data` as that of a table.
  if (node!.type !== NODE_TYPES.table) return block(`${label}不是表格，不能创建资产组。`)
  if (isLocked(node!)) return block(label + LOCKED)
  // Accepts a row number as well as the text of a row; a negative result means that no row fits.
  // The index counts from 0, while the messages to the user add 1.
  const rowIndex = findTableRow(node!.data, action.row)
  if (rowIndex < 0) return block(`${label}里没有找到“${action.row}”这一行，本次没有创建资产组。`)
  const made = buildAssetGroupFromTableRow(state, node!, rowIndex, context)
  if (!made) return block(`${label}的第 ${rowIndex + 1} 行还没有内容，本次没有创建资产组。`)
  const { group, nodes } = made
  const table = { ...node!, data: withGroupReference(node!.data, rowIndex, group, context.now) }
  // The new nodes go into `nodes` and into `createdNodes`, so the state shows both that they exist
  // and that this run made them. The table is among the targets because its name cell has changed.
  return applied(action, state, {
    nodes: [...withNode(state.nodes, table), ...nodes],
    groups: [...state.groups, group],
    createdNodes: [...state.createdNodes, ...nodes],
    summary: `已从${label}第 ${rowIndex + 1} 行创建资产组「${group.title}」，没有启动生成。`,
    targetIds: [group.id, ...nodes.map(({ id }) => id), table.id],
    targets: [group.title],
  })
})
