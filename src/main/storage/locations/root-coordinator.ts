import { codedError } from '#shared/kit/errors.ts'
import { compareCodeUnits, unique } from '#shared/kit/values.ts'
import { canonicalObjectIdentity } from '#main/platform/files/file-gate.ts'

export interface RootLease {
  readonly keys: readonly string[]
  /** True the first time only. */
  readonly release: () => boolean
}

export type StorageRootCoordinator = ReturnType<typeof createStorageRootCoordinator>

const keyOf = (root: string): string => canonicalObjectIdentity(root).canonicalPath

/** Leases on whole roots, all at once or not at all. Unlike the file gate, a folder inside a root is another key. */
export function createStorageRootCoordinator() {
  const held = new Set<string>()

  function acquireMany(roots: readonly string[]): RootLease | null {
    if (roots.length === 0) throw codedError('STORAGE_ROOT_LEASE_INVALID')
    const keys = Object.freeze(unique(roots.map(keyOf)).sort(compareCodeUnits))
    if (keys.some((key) => held.has(key))) return null
    for (const key of keys) held.add(key)
    let isReleased = false
    function release(): boolean {
      if (isReleased) return false
      for (const key of keys) held.delete(key)
      isReleased = true
      return true
    }
    return Object.freeze({ keys, release })
  }

  return Object.freeze({ acquireMany, isHeld: (root: string) => held.has(keyOf(root)) })
}
