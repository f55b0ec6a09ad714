import { renameSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { ExportReceipt, ExportRecovery } from '#shared/bridge/packages.ts'
import { codedError, errorMessage } from '#shared/kit/errors.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { openOrdinaryRenameWitness } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath, type FileIdentity } from '#main/platform/files/owned-paths.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import type { ContentFileIdentity } from '#main/platform/files/stable-reads.ts'
import { removeExactFile } from '../../personal/journal/durable-json.ts'
import type { PackageFileEvidence } from '../work/package-jobs.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'
import {
  type PackageRecord,
  readPackageRecords,
  removePackageRecord,
  targetPathHash,
  writePackageRecord,
} from './package-ledger.ts'

// Puts a finished package under the name that the user chose, for canvases and projects alike. At every moment the old
// file or the new one stands whole at that name, or the record says how to bring it there.

type ExportKind = 'export-commit' | 'project-export'
type ExportPhase = 'prepared' | 'old-moved' | 'committed-awaiting-renderer' | 'renderer-acked'

interface ExportTarget {
  readonly packageId: string
  readonly nextIdentity: PackageFileEvidence
  readonly tempPath: string
  /** Of the file that stood at the target. */
  readonly rollbackIdentity: ContentFileIdentity | null
}

type ExportRecord = PackageRecord<ExportTarget> & { readonly phase: ExportPhase }

export interface ExportCommitRequest {
  readonly transactionId: string
  readonly tempPath: string
  readonly finalPath: string
  readonly written: PackageFileEvidence
  /** Throws when another program has put something at the target since it was chosen. */
  readonly verifyTarget: () => void
}

export interface ExportCommitterNeeds {
  readonly userDataPath: string
  readonly kind: ExportKind
  readonly startWork: StartPackageWork
}

const MAX_NAME = 40
const TARGET_BUSY = '导出目标正在执行另一项文件操作。'

type Answer = readonly [status: string, error: string]

/** Why an acknowledgement is refused. */
const REFUSALS = {
  'export-commit': {
    unknown: ['blocked', '导出确认身份不匹配。'],
    path: ['blocked', '导出恢复路径身份不匹配。'],
    rollbackPath: ['blocked', '导出回滚路径不在目标同级。'],
    busy: ['busy', TARGET_BUSY],
    changed: ['recovery-required', '导出文件在确认前发生变化。'],
    rollbackChanged: ['blocked-evidence', '导出回滚文件身份发生变化。'],
  },
  'project-export': {
    unknown: ['blocked', '项目包导出确认身份不匹配。'],
    path: ['blocked-evidence', '项目包导出目标路径证据不匹配。'],
    rollbackPath: ['blocked-evidence', '项目包导出目标路径证据不匹配。'],
    busy: ['busy', '项目包导出目标正在使用。'],
    changed: ['recovery-required', '项目包在确认前发生变化。'],
    rollbackChanged: ['blocked-evidence', '项目包旧目标回滚证据发生变化。'],
  },
} satisfies Record<ExportKind, Record<string, Answer>>

/** Beside the target, so that it arrives there by one rename. A long name is cut, or the file system would refuse it. */
export function adjacentTransactionPath(targetPath: string, transactionId: string, suffix: string): string {
  const name = basename(targetPath)
  const kept = codePointLength(name) > MAX_NAME ? [...name].slice(0, MAX_NAME).join('') : name
  return join(dirname(targetPath), `.${kept}.${transactionId}.${suffix}`)
}

/** Some volumes number a file anew when it is renamed, so its content decides. */
const sameContent = (left: ContentFileIdentity | null, right: ContentFileIdentity | null) =>
  left !== null && left.sha256 === right?.sha256 && left.size === right.size

/** Answers who the file is now. */
function move(from: string, to: string): FileIdentity {
  const witness = openOrdinaryRenameWitness(from)
  try {
    renameSync(from, to)
    fsyncDirectory(dirname(to))
    return witness.verifyAt(to)
  } finally {
    witness.close()
  }
}

export function createExportCommitter({ userDataPath, kind, startWork }: ExportCommitterNeeds) {
  /** Recoveries leave these alone, and no second export may have the same target. */
  const running = new Map<string, string>()

  const write = (record: ExportRecord, phase: ExportPhase): ExportRecord =>
    writePackageRecord<ExportTarget>(userDataPath, { ...record, phase }) as ExportRecord
  const identityAt = async (work: PackageWork, path: string) =>
    path && linkStatusIfPresent(path) ? work.run('fileEvidence', path) : null
  const end = ({ transactionId }: ExportRecord) => removePackageRecord(userDataPath, transactionId)
  const records = () => readPackageRecords<ExportTarget>(userDataPath, kind) as ExportRecord[]

  async function commit(work: PackageWork, request: ExportCommitRequest): Promise<void> {
    const { transactionId, tempPath, finalPath, written, verifyTarget } = request
    const rollbackIdentity = await identityAt(work, finalPath)
    const rollbackPath = rollbackIdentity ? adjacentTransactionPath(finalPath, transactionId, 'rollback') : ''
    const targetIdentity = { packageId: written.packageId, nextIdentity: written, tempPath, rollbackIdentity }
    const common = { transactionId, kind, finalPath, anchorPath: rollbackPath, targetIdentity, createdAt: Date.now() }
    const lease = tryAcquireCanonicalObjects([finalPath], 'portable-export')
    if (!lease) throw new Error(TARGET_BUSY)
    let record: ExportRecord
    let placed: FileIdentity
    try {
      if (rollbackPath && linkStatusIfPresent(rollbackPath)) throw new Error('导出回滚路径已经存在。')
      record = write({ ...common, updatedAt: 0, targetPathHash: '', phase: 'prepared' }, 'prepared')
      verifyTarget()
      if (rollbackPath) {
        move(finalPath, rollbackPath)
        record = write(record, 'old-moved')
      }
      placed = move(tempPath, finalPath)
    } finally {
      lease.release()
    }
    if (!sameContent(await identityAt(work, finalPath), written)) {
      // Still the file that was written here, but no package any more: the old one comes back.
      const { dev, ino } = assertOrdinaryAbsolutePath(finalPath).identity
      if (dev === placed.dev && ino === placed.ino) removeExactFile(finalPath)
      throw new Error('导出新目标内容发生变化。')
    }
    write(record, 'committed-awaiting-renderer')
  }

  function clear(record: ExportRecord, temporary: ContentFileIdentity | null): void {
    const { tempPath, nextIdentity } = record.targetIdentity
    if (temporary && !sameContent(temporary, nextIdentity)) throw codedError('PORTABLE_EXPORT_TEMP_CHANGED')
    if (temporary) removeExactFile(tempPath)
    end(record)
  }

  /** The old file goes only now. */
  function finish(record: ExportRecord): void {
    if (record.anchorPath) removeExactFile(record.anchorPath)
    end(record)
  }

  /** Finishes or undoes what a crash or a failure left, from the record and the disk alone. */
  async function settle(work: PackageWork, record: ExportRecord): Promise<string> {
    const { finalPath, anchorPath, phase, targetIdentity } = record
    const { nextIdentity, rollbackIdentity, tempPath } = targetIdentity
    const isAdjacent = !anchorPath || dirname(anchorPath) === dirname(finalPath)
    if (targetPathHash(finalPath) !== record.targetPathHash || !isAdjacent) {
      throw codedError('PORTABLE_RECOVERY_PATH_INVALID')
    }
    // On a drive that is away nothing can be seen, and the old file may wait there for its name.
    if (!linkStatusIfPresent(dirname(finalPath))) throw codedError('PORTABLE_EXPORT_FOLDER_MISSING')
    const target = await identityAt(work, finalPath)
    if (phase === 'renderer-acked') {
      if (!sameContent(target, nextIdentity)) throw new Error('导出确认后最终文件身份不匹配。')
      const old = await identityAt(work, anchorPath)
      if (old && !sameContent(old, rollbackIdentity)) throw new Error('导出确认后回滚文件身份不匹配。')
      finish(record)
      return 'acknowledged-recovered'
    }
    if (sameContent(target, nextIdentity)) {
      if (phase !== 'committed-awaiting-renderer') write(record, 'committed-awaiting-renderer')
      return 'awaiting-renderer-ack'
    }
    if (phase === 'committed-awaiting-renderer') throw codedError('PORTABLE_EXPORT_TARGET_CHANGED')
    const [old, temporary] = [await identityAt(work, anchorPath), await identityAt(work, tempPath)]
    if (old && !target) {
      if (!sameContent(old, rollbackIdentity)) throw codedError('PORTABLE_EXPORT_ROLLBACK_CHANGED')
      move(anchorPath, finalPath)
      clear(record, temporary)
      return 'rollback-restored'
    }
    // Nothing was moved yet, so whatever stands at the target is not of this export.
    if (phase !== 'prepared' || old) throw codedError('PORTABLE_EXPORT_TARGET_CHANGED')
    clear(record, temporary)
    return 'prepared-cleared'
  }

  async function withWork<Value>(step: (work: PackageWork) => Promise<Value>): Promise<Value> {
    const work = startWork()
    try {
      return await step(work)
    } finally {
      await work.end()
    }
  }

  async function recover(record: ExportRecord): Promise<ExportRecovery> {
    const { transactionId: recoveryId, finalPath, targetIdentity } = record
    const named = { recoveryId, packageId: targetIdentity.packageId, outputName: basename(finalPath) }
    try {
      const status = await withWork((work) => settle(work, record))
      return { ...named, ok: status !== 'awaiting-renderer-ack', status }
    } catch (error) {
      return { ...named, ok: false, status: 'blocked-evidence', error: errorMessage(error) }
    }
  }

  async function acknowledge({ transactionId, packageId }: ExportReceipt) {
    const refuse = (reason: keyof (typeof REFUSALS)[ExportKind]) => {
      const [status, error] = REFUSALS[kind][reason]
      return { ok: false, status, error, recoveryId: transactionId } as const
    }
    const record = records().find((each) => each.transactionId === transactionId)
    const isWaiting = record?.phase === 'committed-awaiting-renderer' || record?.phase === 'renderer-acked'
    if (!isWaiting || record.targetIdentity.packageId !== packageId) return refuse('unknown')
    const { finalPath, anchorPath, targetIdentity } = record
    if (targetPathHash(finalPath) !== record.targetPathHash) return refuse('path')
    if (anchorPath && dirname(anchorPath) !== dirname(finalPath)) return refuse('rollbackPath')
    return withWork(async (work) => {
      if (!sameContent(await identityAt(work, finalPath), targetIdentity.nextIdentity)) return refuse('changed')
      const old = await identityAt(work, anchorPath)
      if (old && !sameContent(old, targetIdentity.rollbackIdentity)) return refuse('rollbackChanged')
      const lease = tryAcquireCanonicalObjects([finalPath], 'portable-export')
      if (!lease) return refuse('busy')
      try {
        finish(write(record, 'renderer-acked'))
        return { ok: true, status: 'acknowledged' } as const
      } finally {
        lease.release()
      }
    })
  }

  return Object.freeze({
    /** Null when another export is on its way to the same file. */
    begin(transactionId: string, finalPath: string): (() => void) | null {
      if ([...running.values()].includes(finalPath)) return null
      running.set(transactionId, finalPath)
      return () => void running.delete(transactionId)
    },
    commit,
    acknowledge,
    /** After a failed commit: true when nothing of it is left. */
    async undo(work: PackageWork, transactionId: string): Promise<boolean> {
      try {
        const record = records().find((each) => each.transactionId === transactionId)
        return !record || (await settle(work, record)) !== 'awaiting-renderer-ack'
      } catch {
        return false
      }
    },
    async recover(): Promise<ExportRecovery[]> {
      const open = records().filter(({ transactionId }) => !running.has(transactionId))
      const outcomes: ExportRecovery[] = []
      for (const record of open) outcomes.push(await recover(record))
      return outcomes
    },
  })
}

export type ExportCommitter = ReturnType<typeof createExportCommitter>
