/*
 * Turns loosely written action objects from a model into typed canvas actions and drops those that
 * cannot be used. The list reader hands its entries to the single normalizer, which checks the
 * type, looks up the reader for that type in a table and lets it pull its fields through small
 * coercing helpers. Readers sort what they find into needed fields, where undefined refuses the
 * action, and others, which are left out when absent. No state is kept between calls.
 */
import {
  asList,
  asRecord,
  isFiniteNumber,
  isOneOf,
  isRecord,
  trimmedText,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import {
  classifyAssetPrepKind,
  classifyAssetTableCategory,
  classifyResourceCategory,
  classifyTableWriteMode,
} from '../resources/classifiers.ts'
import { isCanvasActionType } from './readers.ts'
import type { ActionTableRow, AssistantCanvasAction, CanvasActionType } from './types.ts'

// Models spell the fields of an action in many ways. Here each becomes one clean action, or nothing.

const YES = ['true', 'yes', '是']
const NO = ['false', 'no', '否']
const NODE_KINDS = {
  text: ['text', '文字', '文本'],
  image: ['image', 'picture', '图片', '图像'],
  video: ['video', '视频'],
  audio: ['audio', 'sound', '音频', '声音'],
} as const
const TRANSFER_MODES = ['append_text', 'overwrite_text', 'create_text'] as const
const FOUR_VIEW_PRESET = 'character-four-view'

const wordOf = (value: unknown): string => (isFiniteNumber(value) ? String(value) : trimmedText(value))

/** The first key that holds anything decides, even when only blanks are in it. */
const firstHeld = (input: UnknownRecord, keys: readonly string[]): unknown =>
  keys.map((key) => input[key]).find(Boolean)

function booleanOf(value: unknown): boolean | undefined {
  if (typeof value === 'boolean') return value
  const word = trimmedText(value).toLowerCase()
  return YES.includes(word) ? true : NO.includes(word) ? false : undefined
}

/**
 * Text goes through Number, so '12' gives 12 and '5px' gives undefined. Blank text skips the
 * conversion because Number('') is 0, which would turn an empty field into a real distance.
 */
function numberOf(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return isFiniteNumber(number) ? number : undefined
}

/**
 * Matches the whole word against the spellings and returns the English key, so '图片' gives 'image'.
 * A word found in no list gives undefined, which refuses a node creation.
 */
function nodeKindOf(value: unknown): keyof typeof NODE_KINDS | undefined {
  const word = trimmedText(value).toLowerCase()
  return (Object.keys(NODE_KINDS) as (keyof typeof NODE_KINDS)[]).find((kind) => isOneOf(word, NODE_KINDS[kind]))
}

/**
 * Accepts a row's columns directly or under `cells`. The nested ones are spread last and win, so {
 * a: 1, cells: { a: 2 } } becomes { a: '2' }. Cells that are neither text nor finite numbers are
 * dropped, then rows left without cells, and an empty result is undefined so that a needed `rows`
 * refuses the action.
 */
function rowsOf(value: unknown): ActionTableRow[] | undefined {
  const rows = asList(value).flatMap((row) => {
    const { cells, ...fields } = asRecord(row)
    const texts = Object.entries({ ...fields, ...asRecord(cells) }).filter(
      ([, cell]) => typeof cell === 'string' || isFiniteNumber(cell),
    )
    return texts.length > 0 ? [Object.fromEntries(texts.map(([column, cell]) => [column, wordOf(cell)]))] : []
  })
  return rows.length > 0 ? rows : undefined
}

/**
 * An array is taken entry by entry, while text is split at Western and Chinese commas: 'a，b、'
 * gives ['a', 'b'], as the empty tail is filtered out.
 */
function tagsOf(value: unknown): string[] | undefined {
  const tags = (Array.isArray(value) ? value : trimmedText(value).split(/[,，、]/)).map(wordOf).filter(Boolean)
  return tags.length > 0 ? tags : undefined
}

/** Reads the fields of one action; a `needed` one without a value refuses the whole action. */
type FieldReader = (input: UnknownRecord) => { readonly needed: object; readonly others?: object } | undefined

const word = (input: UnknownRecord, ...keys: string[]): string | undefined =>
  wordOf(firstHeld(input, keys)) || undefined
const nodeOf = (input: UnknownRecord) => word(input, 'node', 'target')
const tableOf = (input: UnknownRecord) => word(input, 'table', 'node', 'target')
const resourceOf = (input: UnknownRecord) => word(input, 'resource', 'item', 'title', 'target')
const titleOf = (input: UnknownRecord) => word(input, 'title', 'displayName', 'name')
/**
 * `target` means the far end of a connection here, whereas the readers above accept it as the node
 * itself.
 */
const endsOf = (input: UnknownRecord) => ({ from: word(input, 'from', 'source'), to: word(input, 'to', 'target') })

function readNodeUpdate(input: UnknownRecord): ReturnType<FieldReader> {
  const node = nodeOf(input)
  // The mere presence of the key decides. An empty or unknown presetId refuses the update even
  // when a usable prompt stands beside it, and with the accepted preset the other fields are
  // ignored.
  if (Object.hasOwn(input, 'presetId')) {
    const presetId = trimmedText(input.presetId)
    return presetId === FOUR_VIEW_PRESET ? { needed: { node, presetId } } : undefined
  }
  const texts = ['aspectRatio', 'durationId', 'modelId', 'prompt', 'qualityId', 'resolution', 'specId', 'text']
  return {
    needed: { node },
    others: {
      ...Object.fromEntries(texts.map((key) => [key, word(input, key)])),
      generateAudio: booleanOf(input.generateAudio),
      title: titleOf(input),
    },
  }
}

/**
 * The Record type makes the compiler demand a reader for each action type, so the lookup in the
 * normalizer needs no fallback.
 */
const FIELD_READERS: Readonly<Record<CanvasActionType, FieldReader>> = {
  v2_arrange_canvas: () => ({ needed: {} }),
  v2_connect_nodes: (input) => ({ needed: endsOf(input) }),
  v2_disconnect_nodes: (input) => ({ needed: endsOf(input) }),
  v2_move_node(input) {
    const [deltaX, deltaY] = [numberOf(input.deltaX), numberOf(input.deltaY)]
    // At least one delta must be non-zero, or nothing would move. Both are still needed fields: {
    // deltaX: 5 } alone is refused because deltaY is undefined, while { deltaX: 0, deltaY: 5 }
    // passes.
    return deltaX || deltaY ? { needed: { node: nodeOf(input), deltaX, deltaY } } : undefined
  },
  // Focus is on unless the input clearly says no. An unreadable value counts as true, so this
  // needed field cannot refuse the action.
  v2_select_node: (input) => ({ needed: { node: nodeOf(input), focus: booleanOf(input.focus) !== false } }),
  v2_create_node: (input) => ({
    needed: { kind: nodeKindOf(input.kind) },
    others: {
      connectFrom: word(input, 'connectFrom', 'from'),
      prompt: word(input, 'prompt'),
      text: word(input, 'text'),
      title: titleOf(input),
    },
  }),
  v2_duplicate_node: (input) => ({ needed: { node: nodeOf(input) } }),
  v2_run_node: (input) => ({ needed: { node: nodeOf(input) } }),
  v2_update_node: readNodeUpdate,
  // An unknown mode is left out and does not refuse the transfer. The match is exact, so
  // 'APPEND_TEXT' is dropped.
  v2_transfer_node_text: (input) => ({
    needed: { from: endsOf(input).from },
    others: { to: endsOf(input).to, mode: isOneOf(input.mode, TRANSFER_MODES) ? input.mode : undefined },
  }),
  v2_create_table_node: (input) => ({
    needed: { templateId: classifyAssetPrepKind(wordOf(firstHeld(input, ['templateId', 'template', 'kind']))) },
    others: { rows: rowsOf(firstHeld(input, ['rows', 'items'])), title: titleOf(input) },
  }),
  v2_update_table_rows: (input) => ({
    needed: {
      table: tableOf(input),
      rows: rowsOf(firstHeld(input, ['rows', 'items'])),
      mode: classifyTableWriteMode(wordOf(input.mode)),
    },
  }),
  v2_create_asset_group_from_table_row: (input) => ({
    needed: { table: tableOf(input), row: word(input, 'row', 'rowId', 'rowIndex', 'index', 'targetRow') },
  }),
  v2_update_group_category: (input) => ({
    needed: {
      group: word(input, 'group', 'target', 'title', 'name'),
      category: classifyAssetTableCategory(firstHeld(input, ['category', 'groupCategory', 'kind'])),
    },
  }),
  v2_import_resource: (input) => ({ needed: { resource: resourceOf(input) } }),
  // `??` moves on to the second key for null or undefined and keeps an explicit false, which a
  // search for the first truthy value would skip.
  v2_set_resource_favorite: (input) => ({
    needed: { resource: resourceOf(input), favorite: booleanOf(input.favorite ?? input.isFavorite) },
  }),
  v2_update_resource_metadata(input) {
    const others = {
      contentCategory: classifyResourceCategory(firstHeld(input, ['contentCategory', 'category'])),
      tags: tagsOf(input.tags ?? input.tag),
      note: word(input, 'note', 'remark', 'memo'),
    }
    // An update with no category, tag or note would change nothing, so it is refused even when the
    // resource is named.
    const saysSomething = Object.values(others).some((value) => value !== undefined)
    return saysSomething ? { needed: { resource: resourceOf(input) }, others } : undefined
  },
}

export function normalizeAssistantCanvasAction(value: unknown): AssistantCanvasAction | undefined {
  const type = isRecord(value) ? trimmedText(value.type) : undefined
  if (!isCanvasActionType(type)) return undefined
  const fields = FIELD_READERS[type](value as UnknownRecord)
  // Looks for undefined itself and not for falsy values, because `favorite: false` and `deltaX: 0`
  // are valid needed values.
  if (!fields || Object.values(fields.needed).includes(undefined)) return undefined
  return { type, ...fields.needed, ...withoutAbsent(fields.others ?? {}) } as AssistantCanvasAction
}

/**
 * Unusable entries vanish without failing their neighbours, and the remaining actions keep their
 * order.
 */
export const readCanvasActions = (value: unknown): AssistantCanvasAction[] =>
  asList(value).flatMap((action) => normalizeAssistantCanvasAction(action) ?? [])
