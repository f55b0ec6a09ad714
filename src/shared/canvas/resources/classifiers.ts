/*
 * Maps loose wording to ids through two matchers. One serves the category tables: it tries the
 * exact id, then looks for a listed word inside the text. The other serves table kinds and write
 * modes: it compares a normalised key as a whole, or looks for a listed word. Both answer
 * undefined when nothing fits, and both depend on the order of entries.
 */
import { asText, trimmedText } from '#shared/kit/values.ts'
import type { TableTemplateId } from '../table/types.ts'
import type { GroupCategory } from '../types.ts'

// Free words, as a user or a model writes them, to canonical ids. In every table the first rule that fits wins.

const RESOURCE_CATEGORY_WORDS = {
  prompt: ['提示词', '正向提示', '反向提示', 'prompt'],
  character: ['人物', '角色', '人设', '主角', '配角'],
  scene: ['场景', '环境', '地点', '背景'],
  shot: ['分镜', '镜头', '镜号', '机位'],
  prop: ['道具', '物件', '物品', '服装', '车辆'],
  style: ['风格', '调性', '色调', '美术'],
  script: ['剧本', '脚本', '文案', '台词', '对白'],
  subtitle: ['字幕', 'subtitle', 'caption', 'srt', 'vtt'],
  document: ['文档', '资料', '说明', '设定', '笔记', 'document', 'notes'],
  footage: ['素材', '视频素材', '原片', '片段', 'footage', 'clip', 'b-roll', 'broll'],
  motion: ['动作', '动态', '运动', '运镜', '镜头运动', 'motion', 'action', 'movement'],
  music: ['音乐', '配乐', 'bgm', 'soundtrack'],
  voice: ['人声', '旁白', '配音', '口播', '语音', 'voice', 'vocal', 'narration'],
  ambience: ['环境声', '氛围声', '背景声', '自然声', 'ambient', 'ambience'],
  sfx: ['音效', '声效', '拟音', 'sfx', 'foley'],
  final: ['成片', '成品', '输出', '最终', 'final'],
  uncategorized: ['未分类', '无分类', 'uncategorized'],
}

export type ResourceContentCategory = keyof typeof RESOURCE_CATEGORY_WORDS
/**
 * Follows the order of the table above, which is also the order of matching.
 */
export const RESOURCE_CONTENT_CATEGORIES = Object.keys(RESOURCE_CATEGORY_WORDS) as readonly ResourceContentCategory[]
export type TableWriteMode = 'replace-confirmed' | 'update' | 'append'

/**
 * Kept apart from the resource words because the two differ: "character sheet" is a character
 * here, but fits nothing there, where that category lists no English word.
 */
const ASSET_TABLE_CATEGORY_WORDS: Record<GroupCategory, readonly string[]> = {
  character: ['角色', '人物', '人设', '主角', '配角', 'character'],
  scene: ['场景', '环境', '地点', 'scene'],
  style: ['风格', '调性', '色调', '美术', 'style'],
  shot: ['分镜', '镜头', '镜号', 'shot'],
  reference: ['参考', 'reference'],
  final: ['成片', '成品', '输出', '最终', 'final'],
  asset: ['资产', '素材', 'asset'],
  uncategorized: ['未分类', '无分类', 'uncategorized'],
}

interface KeyedRule<Id> {
  readonly id: Id
  readonly keys: readonly string[]
  readonly words: readonly string[]
}

/**
 * Order matters for overlapping words: '人物资产准备' contains both '资产准备' and '人物资产', and becomes
 * asset-prep because that rule stands first.
 */
const ASSET_PREP_RULES: readonly KeyedRule<TableTemplateId>[] = [
  { id: 'asset-prep', keys: ['asset-prep', 'asset-preparation'], words: ['资产准备'] },
  {
    id: 'character-assets',
    keys: ['character-assets', 'character-asset', 'character'],
    words: ['人物资产', '角色资产', '人物表', '角色表'],
  },
  { id: 'scene-assets', keys: ['scene-assets', 'scene-asset', 'scene'], words: ['场景资产', '场景表'] },
  { id: 'shot-list', keys: ['shot-list', 'shotlist', 'shots'], words: ['分镜表', '镜头表'] },
  { id: 'blank', keys: ['blank'], words: ['空白表'] },
]

/**
 * The empty key makes a blank word mean append. An unknown word such as "delete" still gives
 * undefined.
 */
const WRITE_MODE_RULES: readonly KeyedRule<TableWriteMode>[] = [
  { id: 'replace-confirmed', keys: ['replace-confirmed', 'replace', 'overwrite'], words: ['替换', '覆盖', '重建'] },
  { id: 'update', keys: ['update'], words: ['更新', '修改'] },
  { id: 'append', keys: ['', 'append'], words: ['追加', '新增'] },
]

function classifyByWords<Id extends string>(word: unknown, table: Record<Id, readonly string[]>): Id | undefined {
  const text = trimmedText(word).toLowerCase()
  const ids = Object.keys(table) as Id[]
  // The exact id goes first over the whole table, which is how "scene" is found among resource
  // categories that list only Chinese words for it. In the second pass '人物场景' becomes character,
  // the earlier entry.
  return ids.find((id) => id === text) ?? ids.find((id) => table[id].some((part) => text.includes(part)))
}

function classifyByKey<Id>(word: unknown, rules: readonly KeyedRule<Id>[]): Id | undefined {
  // Runs of spaces and underscores become one hyphen, so "Shot  List" and "shot_list" both read
  // "shot-list".
  const key = trimmedText(word)
    .toLowerCase()
    .replace(/[_\s]+/g, '-')
  // A key must equal the whole text, so "shots" fits but "shots 2" does not; a word may stand
  // anywhere in the raw text.
  return rules.find(({ keys, words }) => keys.includes(key) || words.some((part) => asText(word).includes(part)))?.id
}

export const classifyResourceCategory = (word: unknown) => classifyByWords(word, RESOURCE_CATEGORY_WORDS)
export const classifyAssetTableCategory = (word: unknown) => classifyByWords(word, ASSET_TABLE_CATEGORY_WORDS)
export const classifyAssetPrepKind = (word: unknown) => classifyByKey(word, ASSET_PREP_RULES)
export const classifyTableWriteMode = (word: unknown) => classifyByKey(word, WRITE_MODE_RULES)

/** The first word of a category is its label. */
export function resourceCategoryLabel(category: ResourceContentCategory): string {
  return RESOURCE_CATEGORY_WORDS[category][0] ?? category
}
