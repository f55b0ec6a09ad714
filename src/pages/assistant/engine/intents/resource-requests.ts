/*
 * Reads orders about groups and project files: setting a category, importing, marking as favourite
 * and describing a file. Each planner first asks a request check whether the message is of its
 * sort, then works out the target and builds at most one action. Files are found by alias, by
 * position or by the name left over once the words of the request are stripped. The SelectorRule
 * tables hold the patterns and verbs for that stripping, one table for each sort of request.
 */
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { classifyAssetTableCategory, classifyResourceCategory } from '#shared/canvas/resources/classifiers.ts'
import type { CanvasDraftGroup, GroupCategory } from '#shared/canvas/types.ts'
import { resolveGroupSelector } from '../targets/group-target.ts'
import { resolveResourceSelector, resourceAlias } from '../targets/resource-target.ts'
import { cleanSelector } from '../targets/selector-words.ts'
import type { ActionResource } from '../types.ts'
import { parseChineseNumeral } from '../words/numerals.ts'
import { anyOf, holdsAny } from '../words/phrases.ts'
import {
  isGroupCategoryRequest,
  isResourceFavoriteRequest,
  isResourceImportRequest,
  isResourceMetadataRequest,
} from '../words/request-intents.ts'
import { compactMessage, findGroupReference } from './canvas-references.ts'

// Requests about groups and about the project's files.

type Actions = readonly AssistantCanvasAction[]
export type ListedResource = ActionResource & { readonly contentType?: string }

const POLITE = /帮我|请|直接|马上|现在|立刻/g
const SETS = anyOf('分类为', '归类为', '设置为', '设为', '改成', '标记为')

// Groups

const BEFORE_CATEGORY = new RegExp(`^(.*?)${SETS}`)
const AFTER_CATEGORY = new RegExp(`${SETS}(.+)$`)

export function parseGroupCategory(message: string): GroupCategory | undefined {
  const text = compactMessage(message)
  // The words behind the verb are tried first, so that a category word in the group's own name
  // does not decide. The whole text serves when they give nothing.
  const named = classifyAssetTableCategory(AFTER_CATEGORY.exec(text)?.[1])
  return named ?? classifyAssetTableCategory(text)
}

export function parseGroupSelector(message: string, groups: readonly CanvasDraftGroup[]): string {
  const named = findGroupReference(message, groups)
  if (named) return named
  const text = compactMessage(message)
  // What stands in front of the verb is the candidate name; without a verb the whole text is.
  // Politeness goes first, so that a leading "把" comes to the start and can be removed.
  const selector = (BEFORE_CATEGORY.exec(text)?.[1] ?? text).replace(POLITE, '').replace(/^[把将给]/, '')
  const target = resolveGroupSelector(groups, selector)
  // Aliases count from one in the order of the groups, so the group at index 0 is "编组1".
  if (target.status === 'resolved') return `编组${groups.indexOf(target.group) + 1}`
  // "当前" or "这个" is accepted just when there is a single group that it can mean.
  return groups.length === 1 && holdsAny(text, ['当前', '这个', '该']) ? '编组1' : ''
}

export function planGroupCategory(message: string, groups: readonly CanvasDraftGroup[]): Actions {
  if (!isGroupCategoryRequest(message)) return []
  const [group, category] = [parseGroupSelector(message, groups), parseGroupCategory(message)]
  // Both parts are needed; a group without a category, or the reverse, gives no action.
  return group && category ? [{ type: 'v2_update_group_category', group, category }] : []
}

// Resources

const INTO = '(?:到|进|入)?(?:当前)?(?:画布)?'
const OBJECT = '(?:[把将])?'
const GENERIC = /项目素材|项目资源|素材文件|文件|素材/g

/**
 * The patterns are tried in order for the part that holds the name; verbs are then removed from
 * that part, or from the whole text if no pattern helps.
 */
interface SelectorRule {
  readonly patterns: readonly RegExp[]
  readonly verbs: RegExp
}

const IMPORT: SelectorRule = {
  patterns: [
    new RegExp(`${OBJECT}(.+?)${anyOf('导入', '放到', '放进', '拖入', '加入', '添加到', '插入')}${INTO}`),
    new RegExp(`${anyOf('导入', '放入', '添加', '插入')}(.+?)${INTO}$`),
    new RegExp(`${OBJECT}(.+?)${anyOf('导入', '放入', '放到', '放进', '拖入', '加入', '添加', '插入')}$`),
  ],
  verbs: /导入|放入|放到|放进|拖入|加入|添加|插入|画布|当前/g,
}
/**
 * The patterns for cancelling come first, because "收藏" is also part of "取消收藏" and would leave "取消"
 * attached to the name.
 */
const FAVORITE: SelectorRule = {
  patterns: [
    new RegExp(`${OBJECT}(.+?)${anyOf('取消收藏', '移出收藏', '取消标星', '去掉星标')}`),
    new RegExp(`${OBJECT}(.+?)${anyOf('收藏', '标星', '加星')}`),
    new RegExp(`${anyOf('取消收藏', '移出收藏', '收藏', '标星', '加星')}(.+)$`),
  ],
  verbs: /取消收藏|移出收藏|取消标星|去掉星标|收藏|标星|加星|取消|移出/g,
}
const DETAILS = anyOf('标记为', '分类为', '归类为', '设为', '设置为', '打标签', '加标签', '添加标签', '备注', '注释')
/**
 * The verbs pattern reaches to the end of the text, so the fallback also drops the category or
 * note behind the verb.
 */
const METADATA: SelectorRule = {
  patterns: [new RegExp(`(?:[把将给])?(.+?)${DETAILS}`)],
  verbs: new RegExp(`${DETAILS}.*$`, 'g'),
}

/** The name of the file, without the words of the request around it. */
function selectorIn(message: string, { patterns, verbs }: SelectorRule): string {
  // Closing marks are removed because some patterns must match up to the end of the text.
  const text = message.trim().replace(/[。！!]+$/, '')
  const clean = (part: string) =>
    cleanSelector(
      part
        .replace(POLITE, '')
        .replace(GENERIC, '')
        .replace(verbs, '')
        .trim()
        .replace(/^[把将给]/, ''),
    )
  // "请导入 rain.png": in front of the verb stands only politeness, so a later pattern has to find the name.
  const parts = patterns.map((pattern) => clean(pattern.exec(text)?.[1] ?? ''))
  // An empty part counts as not found. If all are empty the whole message is cleaned and used.
  return parts.find(Boolean) ?? clean(text)
}

const RESOURCE_ALIAS = /资源(\d{1,4}|[一二两三四五六七八九十])/
const ORDINAL = /第(\d+|[一二两三四五六七八九十]+)[个项张段条]?/
const CONTENT_TYPES: Readonly<Record<string, readonly string[]>> = {
  image: ['图片', '图像', '照片'],
  video: ['视频'],
  audio: ['音频', '声音'],
  text: ['文本', '文字'],
  document: ['文档', '资料'],
}

function findResourceAlias(items: readonly ListedResource[], message: string): string {
  const numeral = RESOURCE_ALIAS.exec(compactMessage(message))?.[1] ?? ''
  const number = Number(numeral) || parseChineseNumeral(numeral)
  // The number must lie within the list. It counts from one while resourceAlias takes an index
  // from zero.
  return number >= 1 && number <= items.length ? resourceAlias(number - 1) : ''
}

/** "第二张图片": the second picture among the files. */
export function resourceByOrdinal(items: readonly ListedResource[], message: string): string {
  const text = compactMessage(message)
  const numeral = ORDINAL.exec(text)?.[1] ?? ''
  // Chinese numerals of more than one character give 0, so "第十二个" finds nothing here, while "第2个"
  // and "第二个" both give 2.
  const number = /^\d/.test(numeral) ? Number(numeral) : numeral.length === 1 ? parseChineseNumeral(numeral) : 0
  if (number < 1 || number > 10) return ''
  const type = Object.keys(CONTENT_TYPES).find((each) => holdsAny(text, CONTENT_TYPES[each]!))
  // The position is counted among files of the named type. With image, video, image, "第二张图片" picks
  // the third file. Without a type word all files count.
  const item = items.filter(({ contentType }) => !type || contentType === type)[number - 1]
  // The alias is built from the place in the full list, not in the filtered one, so that it points
  // to the same file elsewhere.
  return item ? resourceAlias(items.indexOf(item)) : ''
}

/**
 * The most exact reading goes first: an alias, then a position, then the name that is left of the
 * message.
 */
const resourceIn = (items: readonly ListedResource[], message: string, rule: SelectorRule): string =>
  findResourceAlias(items, message) || resourceByOrdinal(items, message) || selectorIn(message, rule)

export function planResourceImport(message: string, items: readonly ListedResource[]): Actions {
  const resource = isResourceImportRequest(message) ? resourceIn(items, message, IMPORT) : ''
  // "给图片1添加标签" speaks of no file.
  const isFile = /画布|资源|素材|文件/.test(message) || resolveResourceSelector(items, resource).status !== 'missing'
  return resource && isFile ? [{ type: 'v2_import_resource', resource }] : []
}

export function planResourceFavorite(message: string, items: readonly ListedResource[]): Actions {
  if (!isResourceFavoriteRequest(message)) return []
  const selector = resourceIn(items, message, FAVORITE)
  if (!selector) return []
  // Tested on the words for cancelling, since "收藏" occurs in both orders and would not tell them
  // apart.
  const favorite = !holdsAny(message, ['取消收藏', '移出收藏', '取消标星', '去掉星标'])
  const target = resolveResourceSelector(items, selector)
  // A name that does not resolve to one file is passed on as written instead of being dropped.
  const resource = target.status === 'resolved' ? target.alias : selector
  return [{ type: 'v2_set_resource_favorite', resource, favorite }]
}

/** Only what is named behind the verb counts: "素材" in front of it is no category that the user asks for. */
export const parseResourceCategory = (message: string) =>
  classifyResourceCategory(AFTER_CATEGORY.exec(compactMessage(message))?.[1])

export function planResourceMetadata(message: string, items: readonly ListedResource[]): Actions {
  // The category is settled first; without one no file is looked for and no action results.
  const contentCategory = isResourceMetadataRequest(message) ? parseResourceCategory(message) : undefined
  const resource = contentCategory ? resourceIn(items, message, METADATA) : ''
  return contentCategory && resource ? [{ type: 'v2_update_resource_metadata', resource, contentCategory }] : []
}
