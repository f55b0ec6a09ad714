import { lstat, readdir, rm, unlink } from 'node:fs/promises'
import { TERMINAL_UPDATE_PHASES, type TerminalUpdatePhase } from '#shared/updates/attempt.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { HELPER_FILE_NAME, UPDATE_FILES } from '../protocol.ts'
import type { AppUpdateTransaction } from '../types.ts'
import { resolveInside } from './file-kit.ts'
import { installerFileName, isInstallerAsset } from './installer-names.ts'

export const isTerminalUpdatePhase = (phase: unknown): phase is TerminalUpdatePhase =>
  isOneOf(phase, TERMINAL_UPDATE_PHASES)

export interface CompactionOptions {
  /** Keeps the attempt's own installer. */
  readonly keepInstaller?: boolean
  readonly allowRecoveryFailedCompaction?: boolean
}

export interface CompactionResult {
  readonly backupRemoved: boolean
  readonly installerRetained: boolean
  readonly removedFiles: number
}

/** The answer for something that may be missing. */
export async function unlessMissing<Value, Otherwise>(work: Promise<Value>, otherwise: Otherwise) {
  try {
    return await work
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
    return otherwise
  }
}

/** Removes a folder with everything in it. A link in its place is neither followed nor removed. */
export async function removeFolder(folder: string): Promise<boolean> {
  const entry = await unlessMissing(lstat(folder), null)
  if (!entry?.isDirectory()) return false
  await rm(folder, { recursive: true, maxRetries: 3, retryDelay: 25 })
  return true
}

/**
 * Removes what makes a finished attempt large: the backup of the program, the installers and the helper's copy. After a
 * failed recovery they may be the last whole version, and stay.
 */
export async function compactTerminalPayload(
  transaction: AppUpdateTransaction,
  folder: string,
  { keepInstaller = false, allowRecoveryFailedCompaction = false }: CompactionOptions = {},
): Promise<CompactionResult> {
  const { phase, toVersion } = transaction
  const isKept = !isTerminalUpdatePhase(phase) || (phase === 'recovery_failed' && !allowRecoveryFailedCompaction)
  if (isKept) return Object.freeze({ backupRemoved: false, installerRetained: false, removedFiles: 0 })

  const ownInstaller = installerFileName(toVersion).toLowerCase()
  const backupRemoved = await removeFolder(resolveInside(folder, UPDATE_FILES.backup))
  let installerRetained = false
  let removedFiles = 0
  for (const entry of await unlessMissing(readdir(folder, { withFileTypes: true }), [])) {
    const path = resolveInside(folder, entry.name)
    if (!entry.isFile()) continue
    if (entry.name === HELPER_FILE_NAME) {
      // It may still be running. The next compaction finds it again.
      const removed = await unlink(path).then(
        () => true,
        () => false,
      )
      removedFiles += Number(removed)
    } else if (keepInstaller && entry.name.toLowerCase() === ownInstaller) installerRetained = true
    else if (isInstallerAsset(entry.name)) {
      await unlink(path)
      removedFiles += 1
    }
  }
  return Object.freeze({ backupRemoved, installerRetained, removedFiles })
}
