/*
 * Turns the words that name a resource into one list entry, a set of candidates, or nothing found.
 * The text loses its quotation marks and is normalized, then tried in falling order of certainty:
 * alias, ordinal, exact name, and last a loose search through the descriptive fields. The loose
 * search runs only when the exact one found nothing, so a full title is not drowned by partial
 * hits. Aliases follow from list positions, so an alias means the same resource only while the
 * list keeps its order.
 */
import { normalizedSelector } from '#shared/assistant/nodes/node-selector.ts'
import type { ActionResource } from '../types.ts'
import { cleanSelector, smallNumber } from './selector-words.ts'

export interface NamedResource {
  readonly alias: string
  readonly item: ActionResource
}

export type ResourceTarget =
  | (NamedResource & { readonly status: 'resolved' })
  | { readonly status: 'ambiguous'; readonly matches: readonly NamedResource[]; readonly selector: string }
  | { readonly status: 'missing'; readonly selector: string }

/**
 * Caps the candidates of an ambiguous answer: eight hits come back as six, so the length of
 * matches is no total.
 */
const MAX_MATCHES = 6
const MIN_FUZZY_LENGTH = 2

/** "资源1", "资源2": in the order of the list. */
export const resourceAlias = (index: number): string => `资源${index + 1}`

/** Letters and digits only: a name is found however its parts are joined. */
const compactForm = (text: string) => normalizedSelector(text).replace(/[^\p{L}\p{N}]+/gu, '')

/** "第2个", "第三项资源", "资源2号". A number inside a name is no ordinal. */
const ORDINALS = [
  /^第(\d+|[一二两三四五六七八九十])(?:[个项张段条份](?:资源|素材|文件)?)?$/,
  /^资源(\d+|[一二两三四五六七八九十])[号个]?$/,
]

/**
 * Digits are taken as they stand, so "第12个" gives 12, while a Chinese numeral goes through
 * smallNumber and its limit of 10.
 */
function ordinalOf(key: string): number {
  const number = ORDINALS.map((pattern) => pattern.exec(key)?.[1]).find(Boolean) ?? ''
  return /^\d+$/.test(number) ? Number(number) : smallNumber(number)
}

const described = (item: ActionResource) => [
  item.title,
  item.summary,
  item.sourceTitle,
  item.sourcePath,
  item.resourceContentCategory,
  item.resourceContentCategoryLabel,
  item.resourceNote,
  item.prompt,
  item.modelTitle,
  item.primaryAsset?.title,
  item.primaryAsset?.path,
  ...(item.resourceTags ?? []),
]

export function resourceSearchText(item: ActionResource): string {
  const assets = (item.assets ?? []).flatMap(({ id, title, path }) => [id, title, path])
  return [item.id, ...described(item), ...assets].filter(Boolean).join(' ')
}

function hasSimilarField(item: ActionResource, wanted: string): boolean {
  const fields = [...described(item), ...(item.assets ?? []).flatMap(({ title, path }) => [title, path])]
  return fields.some((field) => {
    const text = compactForm(field ?? '')
    // Looks both ways, so a longer phrase also finds the short title inside it. The minimum length
    // keeps a field of one character from matching nearly every phrase.
    return text.length >= MIN_FUZZY_LENGTH && (text.includes(wanted) || wanted.includes(text))
  })
}

export function resolveResourceSelector(items: readonly ActionResource[], text: string): ResourceTarget {
  const selector = cleanSelector(text)
  const key = normalizedSelector(selector)
  if (!key) return { status: 'missing', selector }
  const named = items.map((item, index) => ({ alias: resourceAlias(index), item }))
  // Ordinals count from one: "第2个" reads index 1. An index that is NaN or past the end gives
  // undefined, and the search goes on by name.
  const resolved = named.find(({ alias }) => alias === key) ?? named[ordinalOf(key) - 1]
  if (resolved) return { status: 'resolved', ...resolved }

  let matches = named.filter(({ item: { id, title, sourcePath, primaryAsset } }) =>
    [id, title, sourcePath, primaryAsset?.title, primaryAsset?.path].some(
      (name) => name !== undefined && normalizedSelector(name) === key,
    ),
  )
  if (matches.length === 0) {
    const compact = compactForm(selector)
    const isFuzzy = compact.length >= MIN_FUZZY_LENGTH
    matches = named.filter(
      ({ item }) =>
        normalizedSelector(resourceSearchText(item)).includes(key) || (isFuzzy && hasSimilarField(item, compact)),
    )
  }
  // The same id listed twice must not make the answer ambiguous. Set.add returns the set, which is
  // truthy, so the first entry of an id stays, with its alias, and later ones drop out.
  const ids = new Set<string>()
  const distinct = matches.filter(({ item: { id } }) => !ids.has(id) && ids.add(id))
  const [match, ...others] = distinct
  if (!match) return { status: 'missing', selector }
  return others.length > 0
    ? { status: 'ambiguous', matches: distinct.slice(0, MAX_MATCHES), selector }
    : { status: 'resolved', ...match }
}
