import { type FileIdentity, identityFromStat, sameIdentity } from '#main/platform/files/owned-paths.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'

export interface ReadMemory<Facts> {
  /** `identity` is that of the file which the facts were read from. */
  readonly remember: (path: string, identity: FileIdentity, facts: Facts) => void
  readonly recall: (path: string) => Facts | undefined
}

function changeTimeOf(path: string, identity: FileIdentity): bigint | undefined {
  const stat = linkStatusIfPresent(path)
  return stat && sameIdentity(identityFromStat(stat), identity) ? stat.ctimeNs : undefined
}

/**
 * Parsing a large canvas holds the main thread for a quarter of a second. So a strict read stands for as long as the
 * file keeps its identity and its status-change time, which no writer can set back.
 */
export function createReadMemory<Facts>(capacity = Infinity): ReadMemory<Facts> {
  const reads = new Map<string, { facts: Facts; identity: FileIdentity; changedAt: bigint }>()
  return Object.freeze<ReadMemory<Facts>>({
    remember(path, identity, facts) {
      const changedAt = changeTimeOf(path, identity)
      reads.delete(path)
      if (changedAt !== undefined) reads.set(path, { facts, identity, changedAt })
      if (reads.size > capacity) reads.delete(reads.keys().next().value!)
    },
    recall(path) {
      const read = reads.get(path)
      return read && changeTimeOf(path, read.identity) === read.changedAt ? read.facts : undefined
    },
  })
}
