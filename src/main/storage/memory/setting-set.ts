/*
 * Sorts confirmed statements into the sections of a project's setting set and takes them out
 * again. A target such as 'a.b' names a section and a field in it, while one without a dot names a
 * whole section. Appending splits the statement into entries, normalizes the memory and adds the
 * entries to the target's list; removing takes one text from such a list. Results are new objects,
 * and saving them is left to the caller.
 */
import { PROJECT_SETTING_SET_TARGETS, type ProjectMemory, type ProjectSettingSetTarget } from '#shared/bridge/memory.ts'
import { choice } from '#shared/canvas/draft/fields.ts'
import { asList, asRecord, asText, isRecord, trimmedText, unique, type UnknownRecord } from '#shared/kit/values.ts'
import { normalizeProjectSettingSet } from '../projects/memory-files.ts'
import { appendUniqueText, removeStringItem } from './memory-record.ts'
import { normalizeProjectMemoryPromotionsV2 } from './promotions.ts'

export type StoredProjectMemory = ProjectMemory & UnknownRecord

/**
 * The legacy key counts only where the newer one is not a string. A newer value that is no known
 * target gives the empty string, even if the legacy one would be valid.
 */
export function projectSettingSetTargetFromCandidate(candidate: UnknownRecord): ProjectSettingSetTarget | '' {
  const { projectSettingSetTarget: own, projectBibleTarget: legacy } = candidate
  return choice(typeof own === 'string' ? own : legacy, PROJECT_SETTING_SET_TARGETS) ?? ''
}

/**
 * Accepts a target with or without its prefix: 'projectSettingSet.a.b' and 'a.b' mean the same.
 */
export const projectSettingSetTargetFromDeleteKey = (key: unknown): ProjectSettingSetTarget | '' =>
  choice(trimmedText(key).replace(/^projectSettingSet\./, ''), PROJECT_SETTING_SET_TARGETS) ?? ''

/** Keys that are not known stay. */
export function normalizeProjectMemory(value: unknown): StoredProjectMemory {
  // The two legacy keys are taken out here so that they do not return with the spread below. The
  // old set is still used where no newer record exists.
  const { projectBible, projectBibleSchemaVersion, ...stored } = asRecord(value)
  const now = new Date().toISOString()
  return {
    ...stored,
    version: 1,
    scope: 'project',
    facts: asList(stored.facts),
    preferences: asList(stored.preferences),
    lockedAssets: asList(stored.lockedAssets),
    projectMemoryPromotionsSchemaVersion: 2,
    promotionsV2: normalizeProjectMemoryPromotionsV2(stored.promotionsV2),
    projectSettingSetSchemaVersion: 1,
    projectSettingSet: normalizeProjectSettingSet(
      asRecord(isRecord(stored.projectSettingSet) ? stored.projectSettingSet : projectBible),
    ),
    createdAt: asText(stored.createdAt, now),
    updatedAt: asText(stored.updatedAt, now),
  }
}

export function projectSettingSetItemsForTarget(
  { projectSettingSet }: ProjectMemory,
  target: ProjectSettingSetTarget,
): readonly unknown[] {
  const [section = '', field] = target.split('.')
  const value = projectSettingSet[section]
  return asList(field ? asRecord(value)[field] : value)
}

/**
 * Counterpart of the reader above. Other sections, and other fields of the same section, are
 * carried over.
 */
function withItems(
  memory: StoredProjectMemory,
  target: ProjectSettingSetTarget,
  items: readonly unknown[],
): StoredProjectMemory {
  const [section = '', field] = target.split('.')
  const value = field ? { ...asRecord(memory.projectSettingSet[section]), [field]: items } : items
  return { ...memory, projectSettingSet: { ...memory.projectSettingSet, [section]: value } }
}

const HEADING = /^#{1,3}\s+\S/
const LIST_ITEM = /^\s*(?:[-*]|\d+[.)])\s+(.*)$/
const compact = (text: string) => text.replace(/\s+/g, ' ').trim()
/**
 * Strips one bar at each end, so '| a | b |' and 'a | b' both give two cells; an empty cell in the
 * middle stays and keeps the columns aligned.
 */
const cellsOf = (line: string) =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split('|')
    .map((cell) => cell.trim())

/**
 * A table needs a line of dashes below its header and at least two columns. On the last line there
 * is no next one, and the empty default makes the answer false.
 */
function startsTable(line: string, next = ''): boolean {
  const cells = cellsOf(next)
  return line.includes('|') && next.includes('|') && cells.length > 1 && cells.every((cell) => /^:?-{3,}:?$/.test(cell))
}

/**
 * Headers '名称' and '说明' with cells '灯塔' and '' give '名称：灯塔'. Cells beyond the last header are
 * dropped.
 */
function rowText(headers: readonly string[], cells: readonly string[]): string {
  const parts = headers.map((header, index) => {
    const cell = compact(cells[index] ?? '')
    return header && cell ? `${header}：${cell}` : cell
  })
  return parts.filter(Boolean).join('；')
}

/** A statement may be a whole table or list: each row, each item and each paragraph is an entry. */
export function settingSetEntriesOf(content: unknown): string[] {
  const text = asText(content).replaceAll('\r\n', '\n').trim()
  const lines = text.split('\n')
  const entries: string[] = []
  // Each branch must move the index forward, or the loop would not end.
  for (let index = 0; index < lines.length;) {
    const line = lines[index]!
    const listItem = LIST_ITEM.exec(line)
    if (line.trim() === '' || HEADING.test(line.trim())) {
      index += 1
    } else if (startsTable(line, lines[index + 1])) {
      const headers = cellsOf(line)
      // Skips the header and the dashes, then takes rows until a line has no bar.
      for (index += 2; lines[index]?.includes('|'); index += 1) entries.push(rowText(headers, cellsOf(lines[index]!)))
    } else if (listItem) {
      entries.push(listItem[1] ?? '')
      index += 1
    } else {
      const start = index
      const endsParagraph = (at: number) =>
        lines[at]!.trim() === '' ||
        HEADING.test(lines[at]!) ||
        startsTable(lines[at]!, lines[at + 1]) ||
        LIST_ITEM.test(lines[at]!)
      // The first line belongs to the paragraph without a test; the following ones join it until a
      // blank line, heading, table or list item begins.
      for (index += 1; index < lines.length && !endsParagraph(index);) index += 1
      entries.push(lines.slice(start, index).join(' '))
    }
  }
  const found = unique(entries.map(compact)).filter(Boolean)
  // Text made of headings alone yields no entries, so it is kept whole as one; blank text gives an
  // empty list.
  return found.length > 0 ? found : [compact(text)].filter(Boolean)
}

export function appendProjectSettingSetCandidate(
  stored: StoredProjectMemory,
  candidate: UnknownRecord,
): StoredProjectMemory {
  const target = projectSettingSetTargetFromCandidate(candidate)
  const entries = settingSetEntriesOf(candidate.content)
  // Returns the very object it was given, not normalized, when there is nothing to add or nowhere
  // to add it.
  if (!target || entries.length === 0) return stored
  const memory = normalizeProjectMemory(stored)
  return withItems(
    memory,
    target,
    entries.reduce<readonly unknown[]>(appendUniqueText, projectSettingSetItemsForTarget(memory, target)),
  )
}

export function removeProjectSettingSetItem(stored: unknown, key: string, text: string) {
  const projectMemory = normalizeProjectMemory(stored)
  const target = projectSettingSetTargetFromDeleteKey(key)
  if (!target || text.trim() === '') return { deletedCount: 0, projectMemory }
  const before = projectSettingSetItemsForTarget(projectMemory, target)
  const after = removeStringItem(before, text)
  // Counted from the lengths, so a text that is not in the list gives 0.
  return { deletedCount: before.length - after.length, projectMemory: withItems(projectMemory, target, after) }
}
