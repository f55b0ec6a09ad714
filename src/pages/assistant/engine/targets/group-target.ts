/*
 * Finds the group that a selector means by trying a word for the current group, then a number,
 * then an exact name and at last a similar title. The first three steps can settle the matter, so
 * similarity never overrides them.
 */
import { normalizedSelector } from '#shared/assistant/nodes/node-selector.ts'
import type { CanvasDraftGroup } from '#shared/canvas/types.ts'
import { selectorKey, smallNumber } from './selector-words.ts'

export type GroupTarget =
  | { readonly status: 'resolved'; readonly group: CanvasDraftGroup }
  | { readonly status: 'ambiguous' | 'missing'; readonly matches: readonly CanvasDraftGroup[] }

const MISSING: GroupTarget = { status: 'missing', matches: [] }
const ONLY_GROUP_WORDS: readonly string[] = ['selected', '当前', '这个', '该']

function oneOf(matches: readonly CanvasDraftGroup[]): GroupTarget {
  const [group, ...others] = matches
  if (!group) return MISSING
  return others.length > 0 ? { status: 'ambiguous', matches } : { status: 'resolved', group }
}

export function resolveGroupSelector(groups: readonly CanvasDraftGroup[], selector: string): GroupTarget {
  const key = selectorKey(selector)
  if (!key) return MISSING
  // Such a word is clear only while there is a single group. With more it is compared with the
  // titles like any other text.
  if (ONLY_GROUP_WORDS.includes(key) && groups.length === 1) return oneOf(groups)
  const number = /^编组(\d+|[一二两三四五六七八九十]+)/.exec(key)?.[1]
  if (number) {
    // Numbers count from 1 in the order of the list: "编组2" is at index 1. With two groups "编组3" is
    // missing, and titles are not tried.
    const group = groups[smallNumber(number) - 1]
    return group ? { status: 'resolved', group } : MISSING
  }

  const titled = groups.map((group, index) => ({
    group,
    title: normalizedSelector(group.title),
    name: `编组${index + 1}`,
  }))
  const exact = titled.filter(({ title, name }) => [name, title, `${title}组`, `${title}编组`].includes(key))
  // Untitled groups are left out, since every key includes the empty text.
  const similar = titled.filter(({ title }) => title !== '' && (key.includes(title) || title.includes(key)))
  return oneOf((exact.length > 0 ? exact : similar).map(({ group }) => group))
}
