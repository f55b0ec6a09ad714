/*
 * Decides whether a file may be copied into a canvas, by the size of the file, the bytes already
 * counted under its key and the free space of the target volume. A passed check puts the copy into
 * a shared set of running copies, so that later requests count it before its bytes are on disk.
 * The caller then ends the reservation: `commit` moves the bytes to the total of the key,
 * `release` drops them. Both the set and the totals live in memory, for as long as the object that
 * one `createImportBudget` call returns.
 */
import { statfsSync } from 'node:fs'
import { orNull } from '#shared/kit/records.ts'

const MIB = 1_048_576n

export const MATERIAL_IMPORT_MAX_BYTES = 8_192n * MIB
export const MATERIAL_IMPORT_SESSION_MAX_BYTES = 16_384n * MIB
export const MATERIAL_IMPORT_FREE_SPACE_RESERVE_BYTES = 512n * MIB
export const MATERIAL_IMPORT_SESSION_LIMIT = 128

export type VolumeRecord = Partial<Record<'bsize' | 'frsize' | 'bavail' | 'bfree', bigint>>

/** A limit that is no positive whole number leaves the default in force. */
export interface BudgetOptions {
  readonly materialImportMaxBytes?: number | bigint | string
  readonly materialImportSessionMaxBytes?: number | bigint | string
  readonly materialImportFreeSpaceReserveBytes?: number | bigint | string
  readonly statfs?: (path: string) => VolumeRecord
}

/** Counts against the budget and the free space until it is released; `commit` also records it for good. */
export interface Reservation {
  readonly commit: () => void
  readonly release: () => void
}

export type ImportBudget = ReturnType<typeof createImportBudget>

/**
 * Only plain decimal digits without a leading zero pass: 4 and '4' give 4n, while 0, -1, 1.5 and
 * undefined give undefined.
 */
const positive = (value: unknown): bigint | undefined =>
  /^[1-9]\d*$/.test(String(value)) ? BigInt(String(value)) : undefined

/**
 * A zero block size falls through to `frsize`, but a `bavail` of 0n stands even if `bfree` is
 * larger. A missing figure makes the product 0n, which refuses the import.
 */
export function statfsAvailableBytes({ bsize, frsize, bavail, bfree }: VolumeRecord): bigint {
  return (positive(bsize || frsize) ?? 0n) * (positive(bavail ?? bfree) ?? 0n)
}

export function createImportBudget(options: BudgetOptions = {}) {
  const { statfs = (path) => statfsSync(path, { bigint: true }) } = options
  const fileLimit = positive(options.materialImportMaxBytes) ?? MATERIAL_IMPORT_MAX_BYTES
  const sessionLimit = positive(options.materialImportSessionMaxBytes) ?? MATERIAL_IMPORT_SESSION_MAX_BYTES
  const spaceReserve = positive(options.materialImportFreeSpaceReserveBytes) ?? MATERIAL_IMPORT_FREE_SPACE_RESERVE_BYTES
  /** Bytes by key, the one recorded longest ago first. */
  const importSessions = new Map<string, bigint>()
  const running = new Set<{ readonly key: string; readonly root: string; readonly size: bigint }>()

  function runningBytes(field: 'key' | 'root', value: string): bigint {
    return [...running].reduce((sum, copy) => (copy[field] === value ? sum + copy.size : sum), 0n)
  }

  // Deleting before setting moves the key to the end of the map. Key number 129 therefore pushes
  // out the one recorded longest ago, whose total starts again from zero.
  function record(key: string, size: bigint): void {
    const total = (importSessions.get(key) ?? 0n) + size
    importSessions.delete(key)
    importSessions.set(key, total)
    if (importSessions.size > MATERIAL_IMPORT_SESSION_LIMIT) importSessions.delete(importSessions.keys().next().value!)
  }

  function reserveMaterialImport(key: string, root: string, size: bigint): Reservation {
    if (size < 1n) throw new Error('导入素材为空或身份无效。')
    if (size > fileLimit) throw new Error('单个导入素材超过安全上限。')
    const volume = orNull(() => statfs(root))
    if (!volume) throw new Error('无法确认目标磁盘剩余空间，已取消素材导入。')
    if (statfsAvailableBytes(volume) < size + runningBytes('root', root) + spaceReserve) {
      throw new Error('目标磁盘剩余空间不足，已取消素材导入。')
    }
    if ((importSessions.get(key) ?? 0n) + runningBytes('key', key) + size > sessionLimit) {
      throw new Error('当前画布本次会话导入素材累计大小超过安全上限。')
    }
    const copy = { key, root, size }
    // No `await` lies between the checks and this line, so two requests cannot both pass on the
    // same free bytes.
    running.add(copy)
    return Object.freeze<Reservation>({
      commit() {
        // The deletion succeeds once, so a second `commit`, or one after `release`, records
        // nothing. A `release` after `commit` changes nothing either.
        if (running.delete(copy)) record(key, size)
      },
      release: () => void running.delete(copy),
    })
  }

  return Object.freeze({ reserveMaterialImport })
}
