/*
 * Spares a fold the records it has already worked through. begin finds the longest remembered
 * prefix and hands out a copy of its state; the caller applies the records from startIndex on and
 * gives the result to finish, which keeps it under the last record. Lists that do not count as
 * verified are neither looked up nor remembered.
 */
import { isVerifiedJournalRecords } from '#main/platform/files/journal-byte-cache.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { FoldedTool, FoldPrefixCache, FoldState } from '../types.ts'

interface FrozenState {
  readonly fields: Omit<FoldState, 'tools'>
  readonly tools: readonly (readonly [string, FoldedTool])[]
}

interface Entry {
  readonly recordCount: number
  readonly state: FrozenState
}

/**
 * Each tool is copied before it is frozen, so the caller may go on changing its own. The copy is
 * one level deep: nested values stay shared and unfrozen.
 */
function freezeState({ tools, ...fields }: FoldState): FrozenState {
  const pairs = [...tools].map(([id, tool]) => Object.freeze([id, Object.freeze({ ...tool })] as const))
  return Object.freeze({ fields: Object.freeze(fields), tools: Object.freeze(pairs) })
}

const restoreState = ({ fields, tools }: FrozenState): FoldState => ({
  ...fields,
  tools: new Map(tools.map(([id, tool]) => [id, { ...tool }])),
})

/**
 * Remembers the state after a journal's last record. A record object stands for verified bytes at one place of one
 * journal, so the state is that of exactly the records before it; it goes when its record goes.
 */
export function createAssistantProviderProcessFoldPrefixV2() {
  const entries = new WeakMap<JournalRecord, Entry>()
  const counts = { hits: 0, misses: 0, recordsApplied: 0 }

  function findPrefix(records: readonly JournalRecord[]): Entry | undefined {
    if (!isVerifiedJournalRecords(records)) return undefined
    // Searching from the end finds the longest prefix first. The count must match the position
    // too: an entry for 2 records is used only if its record stands at index 1.
    for (let index = records.length - 1; index >= 0; index -= 1) {
      const entry = entries.get(records[index]!)
      if (entry?.recordCount === index + 1) return entry
    }
    return undefined
  }

  return Object.freeze<FoldPrefixCache & { readonly inspect: () => Readonly<typeof counts> }>({
    begin(records) {
      const entry = findPrefix(records)
      counts[entry ? 'hits' : 'misses'] += 1
      return { startIndex: entry?.recordCount ?? 0, state: entry && restoreState(entry.state) }
    },
    finish(records, state, startIndex) {
      counts.recordsApplied += records.length - startIndex
      const last = records.at(-1)
      // After a full hit startIndex equals the length, so the entry is already there and need not
      // be written again.
      if (!last || startIndex === records.length || !isVerifiedJournalRecords(records)) return
      entries.set(last, Object.freeze({ recordCount: records.length, state: freezeState(state) }))
    },
    inspect: () => Object.freeze({ ...counts }),
  })
}
