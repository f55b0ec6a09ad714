import { randomUUID } from 'node:crypto'
import { lstat, readdir, rename } from 'node:fs/promises'
import { matches } from '#shared/kit/records.ts'
import { asText, isRecord, trimmedText } from '#shared/kit/values.ts'
import { UPDATE_FILES } from '../protocol.ts'
import type { AppUpdateJournal, AppUpdateTransaction } from '../types.ts'
import { compactTerminalPayload, isTerminalUpdatePhase, removeFolder, unlessMissing } from './compaction.ts'
import { atomicWriteJson, readJsonFile, resolveInside } from './file-kit.ts'
import { installerFileName } from './installer-names.ts'

const DAY_MS = 86_400_000

export const UPDATE_TRANSACTION_SCHEMA_VERSION = 1
export const DEFAULT_TERMINAL_RETENTION = 5
export const DEFAULT_TERMINAL_MAX_AGE_MS = 30 * DAY_MS
export const DEFAULT_VERIFIED_INSTALLER_MAX_AGE_MS = 7 * DAY_MS
export const ATTEMPT_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/

export const createAttemptId = (): string => randomUUID()

export function assertAttemptId(value: unknown): string {
  const attemptId = trimmedText(value)
  if (!ATTEMPT_ID_PATTERN.test(attemptId)) throw new Error('更新事务标识无效。')
  return attemptId
}

/** Only what the journal itself relies on. Whoever uses another field checks it. */
export function validateTransaction(transaction: unknown, expectedAttemptId?: string): AppUpdateTransaction {
  if (!isRecord(transaction)) throw new Error('更新事务内容无效。')
  if (transaction.schemaVersion !== UPDATE_TRANSACTION_SCHEMA_VERSION) throw new Error('更新事务版本不受支持。')
  const attemptId = assertAttemptId(transaction.attemptId)
  if (expectedAttemptId !== undefined && attemptId !== assertAttemptId(expectedAttemptId)) {
    throw new Error('更新事务标识与目录不一致。')
  }
  if (asText(transaction.phase) === '') throw new Error('更新事务阶段无效。')
  return transaction as unknown as AppUpdateTransaction
}

/** A record without a readable time counts as the oldest. */
const updatedAt = ({ updatedAt }: AppUpdateTransaction): number => Date.parse(updatedAt) || 0

async function isInstallerRetainable({ phase, candidate, toVersion }: AppUpdateTransaction, folder: string) {
  if (phase === 'recovery_failed' || !matches(candidate?.sha256, /^[0-9a-f]{64}$/i)) return false
  const installer = await unlessMissing(lstat(resolveInside(folder, installerFileName(toVersion))), null)
  const { sizeBytes } = candidate
  const hasSize = Number.isSafeInteger(sizeBytes) && sizeBytes! > 0
  return installer?.isFile() === true && (!hasSize || installer.size === sizeBytes)
}

/** Keeps one record for each attempt, in a folder of its own under `rootPath`. */
export function createAppUpdateJournal({ rootPath }: { readonly rootPath: string }): AppUpdateJournal {
  const transactionDirectory = (attemptId: string) => resolveInside(rootPath, assertAttemptId(attemptId))
  const recordPath = (attemptId: string) => resolveInside(transactionDirectory(attemptId), UPDATE_FILES.transaction)
  const read = async (attemptId: string) => validateTransaction(await readJsonFile(recordPath(attemptId)), attemptId)

  async function list(): Promise<AppUpdateTransaction[]> {
    const names = await unlessMissing(readdir(rootPath), [])
    const records = await Promise.allSettled(names.filter((name) => ATTEMPT_ID_PATTERN.test(name)).map(read))
    const readable = records.flatMap((record) => (record.status === 'fulfilled' ? [record.value] : []))
    return readable.toSorted((a, b) => updatedAt(b) - updatedAt(a) || (a.attemptId < b.attemptId ? -1 : 1))
  }

  async function retain(transaction: AppUpdateTransaction, place: number): Promise<void> {
    const folder = transactionDirectory(transaction.attemptId)
    const age = Date.now() - updatedAt(transaction)
    if (place >= DEFAULT_TERMINAL_RETENTION || age > DEFAULT_TERMINAL_MAX_AGE_MS) {
      await removeFolder(folder)
      return
    }
    const isRecent = age <= DEFAULT_VERIFIED_INSTALLER_MAX_AGE_MS
    const keepInstaller = isRecent && (await isInstallerRetainable(transaction, folder))
    await compactTerminalPayload(transaction, folder, { keepInstaller })
  }

  return Object.freeze<AppUpdateJournal>({
    transactionDirectory,
    read,
    write: (transaction) => atomicWriteJson(recordPath(transaction.attemptId), transaction),
    list,
    async takeKeptInstaller({ attemptId, toVersion, candidate }) {
      const name = installerFileName(toVersion)
      for (const earlier of await list()) {
        const folder = transactionDirectory(earlier.attemptId)
        const isForSameBuild = earlier.toVersion === toVersion && earlier.candidate?.sha256 === candidate.sha256
        if (!isForSameBuild || !isTerminalUpdatePhase(earlier.phase)) continue
        if (!(await isInstallerRetainable(earlier, folder))) continue
        await rename(resolveInside(folder, name), resolveInside(transactionDirectory(attemptId), name))
        return
      }
    },
    async prune() {
      const finished = (await list()).filter(({ phase }) => isTerminalUpdatePhase(phase))
      // One attempt that cannot be cleared, perhaps for a file in use, does not keep the others.
      const outcomes = await Promise.allSettled(finished.map(retain))
      for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
    },
  })
}
