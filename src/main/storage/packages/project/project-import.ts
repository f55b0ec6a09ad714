import { randomUUID } from 'node:crypto'
import { mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import type { ImportedProjectRecord, ProjectImportReceipt, ProjectRecoveryOutcome } from '#shared/bridge/packages.ts'
import { codedError, errorMessage } from '#shared/kit/errors.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import type { ProjectFolderIdentity } from '../../projects/roots/folder-identity.ts'
import { identityKeyForPath } from '../../projects/roots/folder-identity.ts'
import { isPresent, removeExactFile } from '../../personal/journal/durable-json.ts'
import { getRootAnchorPath, writeRootAnchor } from '../../personal/journal/ledger.ts'
import type { CapabilityStore } from '../capabilities.ts'
import { reportTo } from '../canvas/canvas-export.ts'
import { safePackageTitle } from '../canvas/package-title.ts'
import { assertFreeSpace } from '../container/package-size.ts'
import { packageSentence } from '../sentences.ts'
import {
  type PackageRecord,
  readPackageRecords,
  removePackageRecord,
  targetPathHash,
  writePackageRecord,
} from '../transactions/package-ledger.ts'
import { openWorkFolder, removeWorkFolder } from '../transactions/temporary-files.ts'
import type { StagedProject } from '../work/project-staging.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'

// A project is built beside its final place and arrives there by one rename. From then on its record brings it to the
// page's list, whatever happens.

const KIND = 'project-import'
const FAILED = '项目没有导入，请重试。'
const SPARE_BYTES = 4_194_304
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i

type Phase =
  | 'prepared'
  | 'committed-awaiting-main-registration'
  | 'committed-awaiting-renderer-ack'
  | 'renderer-ready'
  | 'renderer-acked'

interface ImportTarget extends StagedProject {
  readonly stagingPath: string
  /** Device and inode: the folder keeps them on its way to the final place. */
  readonly rootIdentity: string
  readonly projectId: string
  readonly name: string
}

type ImportRecord = PackageRecord<ImportTarget> & { readonly phase: Phase }

export interface ProjectImportNeeds {
  readonly userDataPath: string
  readonly capabilities: CapabilityStore
  readonly startWork: StartPackageWork
  readonly addVerifiedProjectRoot: (identity: ProjectFolderIdentity) => unknown
  readonly addApprovedProjectRoot: (folderPath: string) => unknown
}

const folderIdentity = (path: string): string => {
  const stat = linkStatus(path)
  if (!stat.isDirectory()) throw codedError('PORTABLE_TARGET_UNSAFE')
  return `${stat.dev}:${stat.ino}`
}

/** A folder name that is still free beside the others. */
export function chooseFinalRoot(parent: string, projectName: string): string {
  const safe = safePackageTitle(projectName.normalize('NFC'), '项目')
  const leaf = DEVICE_NAME.test(safe) ? `项目-${safe}` : safe
  for (let number = 1; number <= 10_000; number += 1) {
    const path = join(parent, number === 1 ? leaf : `${leaf} (${number})`)
    if (!linkStatusIfPresent(path)) return path
  }
  throw codedError('PORTABLE_TARGET_CONFLICT', '无法分配新的项目目录。')
}

export function createProjectImports(needs: ProjectImportNeeds) {
  const { userDataPath, capabilities, startWork, addVerifiedProjectRoot, addApprovedProjectRoot } = needs
  const running = new Set<string>()
  const records = () => readPackageRecords<ImportTarget>(userDataPath, KIND) as ImportRecord[]

  function advance(record: ImportRecord, phase: Phase): ImportRecord {
    const { finalPath, transactionId, targetIdentity } = record
    const { projectId, projectDigest: primaryDigest, name: title } = targetIdentity
    writeRootAnchor(finalPath, {
      transactionId,
      kind: KIND,
      phase,
      projectId,
      primaryDigest,
      title,
      updatedAt: Date.now(),
    })
    return writePackageRecord<ImportTarget>(userDataPath, { ...record, phase }) as ImportRecord
  }

  function describe({ finalPath, targetIdentity }: ImportRecord): ImportedProjectRecord {
    const { projectId, name, projectDigest, canvases } = targetIdentity
    return {
      projectId,
      name,
      rootPath: finalPath,
      identityKey: identityKeyForPath(finalPath).identityKey,
      workflowFiles: canvases.map(({ workflowFileName }) => workflowFileName),
      workflowDigests: Object.fromEntries(canvases.map((canvas) => [canvas.workflowFileName, canvas.primaryDigest])),
      projectDigest,
      canvases,
    }
  }

  async function prove(work: PackageWork, record: ImportRecord): Promise<ImportedProjectRecord> {
    const { finalPath, targetIdentity } = record
    if (targetPathHash(finalPath) !== record.targetPathHash) throw codedError('PORTABLE_RECOVERY_PATH_INVALID')
    if (!isPresent(finalPath)) throw codedError('PORTABLE_RECOVERY_ROOT_MISSING')
    if (folderIdentity(finalPath) !== targetIdentity.rootIdentity)
      throw codedError('PORTABLE_RECOVERY_IDENTITY_INVALID')
    await work.run('verifyImportedProject', finalPath, targetIdentity)
    return describe(record)
  }

  function registerProject(record: ImportRecord): ImportRecord {
    const identity = identityKeyForPath(record.finalPath)
    addVerifiedProjectRoot(identity)
    addApprovedProjectRoot(identity.canonicalPath)
    return advance(record, 'committed-awaiting-renderer-ack')
  }

  function end({ finalPath, transactionId }: ImportRecord): void {
    removeExactFile(getRootAnchorPath(finalPath, transactionId))
    removePackageRecord(userDataPath, transactionId)
  }

  async function withWork<Value>(step: (work: PackageWork) => Promise<Value>): Promise<Value> {
    const work = startWork()
    try {
      return await step(work)
    } finally {
      await work.end()
    }
  }

  async function settle(record: ImportRecord): Promise<ProjectRecoveryOutcome> {
    const { transactionId: recoveryId, finalPath, targetIdentity } = record
    const { stagingPath, rootIdentity } = targetIdentity
    let current = record
    if (record.phase === 'prepared') {
      const [isMoved, isStaged] = [isPresent(finalPath), isPresent(stagingPath)]
      const isOwn = basename(stagingPath).includes(recoveryId) && dirname(stagingPath) === dirname(finalPath)
      if (isMoved === isStaged || !isOwn) throw codedError('PORTABLE_RECOVERY_PATH_INVALID')
      if (isStaged) {
        if (folderIdentity(stagingPath) !== rootIdentity) throw codedError('PORTABLE_RECOVERY_IDENTITY_INVALID')
        rmSync(stagingPath, { recursive: true })
        removePackageRecord(userDataPath, recoveryId)
        return { ok: false, status: 'failed-before-commit', recoveryId }
      }
    }
    return withWork(async (work) => {
      if (current.phase === 'renderer-acked') {
        end(current)
        return { ok: true, status: 'acknowledged-cleanup', recoveryId, project: describe(current) }
      }
      const project = await prove(work, current)
      if (current.phase !== 'renderer-ready') current = registerProject(current)
      const status = current.phase === 'renderer-ready' ? 'awaiting-renderer-finalize' : 'awaiting-renderer-ack'
      return { ok: true, status, recoveryId, project }
    })
  }

  /** The page's two last words. Both are checked against the whole project as it stands. */
  async function confirm(
    receipt: ProjectImportReceipt,
    from: readonly Phase[],
    to: Phase,
  ): Promise<ProjectRecoveryOutcome> {
    const { transactionId: recoveryId, projectId, projectDigest } = receipt
    const refuse = (status: string, error: string) => ({ ok: false, status, recoveryId, error })
    const record = records().find((each) => each.transactionId === recoveryId)
    if (!record || !from.includes(record.phase)) return refuse('blocked', '项目导入确认事务不存在。')
    const { targetIdentity, finalPath } = record
    const isSame = targetIdentity.projectId === projectId && targetIdentity.projectDigest === projectDigest
    if (!isSame) return refuse('blocked', '项目导入确认身份不匹配。')
    return withWork(async (work) => {
      try {
        const project = await prove(work, record)
        const lease = tryAcquireCanonicalObjects([finalPath], 'portable-import')
        if (!lease) return refuse('busy', '项目导入目录正在使用。')
        try {
          const next = record.phase === to ? record : advance(record, to)
          if (to === 'renderer-acked') end(next)
          return {
            ok: true,
            status: to === 'renderer-acked' ? 'acknowledged' : 'ready-to-finalize',
            recoveryId,
            project,
          }
        } finally {
          lease.release()
        }
      } catch (error) {
        return refuse('blocked-evidence', errorMessage(error))
      }
    })
  }

  async function importProject(page: HostPage | undefined, sourceCapabilityId: string, parentCapabilityId: string) {
    const transactionId = randomUUID()
    const work = startWork(reportTo(page))
    const held: ReturnType<CapabilityStore['consume']>[] = []
    let [stagingPath, folder] = ['', '']
    let record: ImportRecord | undefined
    running.add(transactionId)
    try {
      const source = capabilities.consume(sourceCapabilityId, 'package-source')
      held.push(source)
      const target = capabilities.consume(parentCapabilityId, 'project-target-parent')
      held.push(target)
      const parent = target.canonicalPath
      const file = { path: source.canonicalPath, descriptor: source.descriptor! }
      work.enter('reading', 0)
      const judged = await work.run('judgeProjectPackage', file)
      assertFreeSpace(join(parent, 'a'), String(judged.totalBytes + SPARE_BYTES))
      const finalPath = chooseFinalRoot(parent, judged.title)
      stagingPath = join(parent, `.${transactionId}.importing`)
      folder = openWorkFolder(userDataPath, transactionId, stagingPath)
      mkdirSync(stagingPath)
      work.enter('copying', judged.totalBytes)
      const staged = await work.run('stageProjectPackage', {
        source: file,
        judged,
        stagingRoot: stagingPath,
        finalRoot: finalPath,
      })
      const targetIdentity: ImportTarget = {
        ...staged,
        stagingPath,
        rootIdentity: folderIdentity(stagingPath),
        projectId: randomUUID(),
        name: basename(finalPath),
      }
      const common = { transactionId, kind: KIND, finalPath, anchorPath: getRootAnchorPath(finalPath, transactionId) }
      record = writePackageRecord<ImportTarget>(userDataPath, {
        ...common,
        phase: 'prepared',
        targetIdentity,
        createdAt: Date.now(),
      }) as ImportRecord
      capabilities.verifyConsumed(target)
      if (isPresent(finalPath)) throw codedError('PORTABLE_TARGET_CHANGED')
      renameSync(stagingPath, finalPath)
      fsyncDirectory(parent)
      record = registerProject(advance(record, 'committed-awaiting-main-registration'))
      return { ok: true, status: record.phase, recoveryId: transactionId, project: describe(record) } as const
    } catch (error) {
      const isMoved = record !== undefined && !isPresent(stagingPath)
      if (!isMoved) {
        if (stagingPath) rmSync(stagingPath, { recursive: true, force: true })
        if (record) removePackageRecord(userDataPath, transactionId)
      }
      const answer = { ok: false, status: isMoved ? 'recovery-required' : 'write-failed' } as const
      return { ...answer, error: packageSentence(error, FAILED), recoveryId: transactionId }
    } finally {
      // The worker reads through the descriptor, so it has to end first.
      await work.end()
      for (const capability of held) capabilities.complete(capability)
      if (folder) removeWorkFolder(folder)
      running.delete(transactionId)
    }
  }

  return Object.freeze({
    importProject,
    acknowledge: (receipt: ProjectImportReceipt) =>
      confirm(receipt, ['committed-awaiting-renderer-ack', 'renderer-ready'], 'renderer-ready'),
    finalize: (receipt: ProjectImportReceipt) => confirm(receipt, ['renderer-ready'], 'renderer-acked'),
    async recover(): Promise<ProjectRecoveryOutcome[]> {
      const outcomes: ProjectRecoveryOutcome[] = []
      for (const record of records().filter(({ transactionId }) => !running.has(transactionId))) {
        const blocked = (error: unknown) => ({
          ok: false,
          status: 'blocked-evidence',
          recoveryId: record.transactionId,
          error: errorMessage(error),
        })
        outcomes.push(await settle(record).catch(blocked))
      }
      return outcomes
    },
  })
}
