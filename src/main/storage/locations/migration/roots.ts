import { realpathSync } from 'node:fs'
import { isAbsolute, resolve, sep } from 'node:path'
import { sha256 } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'

type FaultFamily =
  | 'PATH_INVALID'
  | 'SOURCE_INVALID'
  | 'SWITCH_VERIFY_FAILED'
  | 'PATH_OVERLAP'
  | 'RECOVERY_CONFLICT'
  | 'CLEANUP_PROOF_INVALID'
  | 'COPY_FAILED'
  | 'CANCELLED'

/** What a move needs of its runtime. Both folders lie outside every storage location. */
export interface MigrationContext {
  readonly ledgerRoot: string
  readonly cleanupRoot: string
  readonly now: () => number
  readonly processId: number
}

const migrationFault = (family: FaultFamily, text: string) => codedError(`STORAGE_MIGRATION_${family}`, text)

export function ensure(condition: unknown, family: FaultFamily, text: string): asserts condition {
  if (!condition) throw migrationFault(family, text)
}

export const exists = (path: string): boolean => linkStatusIfPresent(path) !== null

/** Answers the real path; that of an absent folder is only resolved. */
export function ordinaryDirectory(root: string, { allowAbsent = false } = {}): string {
  ensure(isAbsolute(root), 'PATH_INVALID', 'root must be absolute')
  if (allowAbsent && !exists(root)) return resolve(root)
  ensure(linkStatus(root).isDirectory(), 'PATH_INVALID', 'root is not an ordinary directory')
  return realpathSync.native(root)
}

export const pathHash = (path: string): string => sha256(resolve(path))

/** Tells a folder from another that took its name. Empty while there is none. */
export function rootIdentity(root: string): string {
  const stat = linkStatusIfPresent(root)
  return stat ? `${stat.dev}:${stat.ino}:${pathHash(realpathSync.native(root))}` : ''
}

/** Without regard to letter case on every platform: a volume may ignore it wherever it is mounted. */
export function rootsOverlap(left: string, right: string): boolean {
  const withSeparator = (path: string) => `${resolve(path).toLowerCase()}${sep}`
  const [first, second] = [withSeparator(left), withSeparator(right)]
  return first.startsWith(second) || second.startsWith(first)
}
