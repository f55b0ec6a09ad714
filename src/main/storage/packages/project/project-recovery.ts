/*
 * Settles imports from their ledger records, at a scan or when the page confirms one. The phase in
 * the record and the folders on disk select the step: a `prepared` import is withdrawn or
 * recognised as moved, and later ones are validated, registered and offered to the page. The page
 * then acknowledges and finalizes, which moves the record through `renderer-ready` and
 * `renderer-acked` until it is removed. Steps on an arrived project validate it in a worker first
 * and change it only under a lease on its folder.
 */
import { dirname } from 'node:path'
import type { ImportedProjectRecord, ProjectImportReceipt, ProjectRecoveryOutcome } from '#shared/bridge/packages.ts'
import { codedError, errorMessage } from '#shared/kit/errors.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { isPresent, removeExactFile } from '../../personal/journal/durable-json.ts'
import { getRootAnchorPath } from '../../personal/journal/ledger.ts'
import { removePackageRecord, targetPathHash } from '../transactions/package-ledger.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'
import {
  arrived,
  assertImportAnchor,
  describeProject,
  importRecords,
  type ImportRecord,
  removeOwnedStaging,
  validateImportedProjectLedger,
  writeImportAnchor,
  writeImportRecord,
} from './import-record.ts'
import { type ProjectRegistrationNeeds, registerProject } from './project-registration.ts'

// Carries an import that stands at its final place to its end, and takes back one that never got there.

export interface ProjectRecoveryNeeds extends ProjectRegistrationNeeds {
  readonly userDataPath: string
  readonly startWork: StartPackageWork
  /** Its transactions are left alone. */
  readonly running: ReadonlySet<string>
}

const IN_USE = '项目导入目录正在使用。'

export function createPortableProjectRecovery(needs: ProjectRecoveryNeeds) {
  const { userDataPath, startWork, running } = needs

  async function withWork<Value>(step: (work: PackageWork) => Promise<Value>): Promise<Value> {
    const work = startWork()
    try {
      // The `await` matters: without it the `finally` would end the worker while the step is still
      // using it.
      return await step(work)
    } finally {
      await work.end()
    }
  }

  /** Throws the sentence of a refused registration. The record stays then, and the next scan tries again. */
  function register(record: ImportRecord): ImportRecord {
    const { targetIdentity, finalPath: rootPath } = record
    const answer = registerProject(needs, { projectId: targetIdentity.projectId, rootPath })
    if (!answer.ok) throw new Error(answer.error)
    // The folder is registered again on a later scan, but a phase the page has already reached
    // must not fall back to waiting for its first acknowledgement.
    if (record.phase === 'renderer-ready') return record
    const registered = writeImportRecord(userDataPath, { ...record, phase: 'committed-awaiting-renderer-ack' })
    writeImportAnchor(rootPath, registered, 'main-registered')
    return registered
  }

  function end({ finalPath, transactionId }: ImportRecord): void {
    // The anchor goes first and the record last, so an interruption in between leaves a record for
    // the next scan to finish.
    removeExactFile(getRootAnchorPath(finalPath, transactionId))
    removePackageRecord(userDataPath, transactionId)
  }

  // Takes back an import whose folder still stands in staging. A wrong anchor throws to the
  // caller, whereas a failed removal becomes an outcome and keeps the record for another try.
  function withdraw(record: ImportRecord): ProjectRecoveryOutcome {
    const { transactionId: recoveryId, finalPath, targetIdentity } = record
    const { stagingPath, stagingIdentity } = targetIdentity
    // A removal that was cut off may have taken the anchor already.
    if (isPresent(getRootAnchorPath(stagingPath, recoveryId))) assertImportAnchor(stagingPath, record)
    try {
      removeOwnedStaging(stagingPath, stagingIdentity, dirname(finalPath), recoveryId)
    } catch (error) {
      return { ok: false, status: 'recovery-required-before-rename', recoveryId, error: errorMessage(error) }
    }
    // Only after the folder is gone, since the record is what leads a scan to it.
    removePackageRecord(userDataPath, recoveryId)
    return { ok: false, status: 'failed-before-commit', recoveryId }
  }

  async function carryOn(work: PackageWork, record: ImportRecord): Promise<ProjectRecoveryOutcome> {
    const { transactionId: recoveryId, finalPath, phase } = record
    // Validation comes before the lease, so the folder is not held while waiting for the worker.
    const project = await validateImportedProjectLedger(work, record)
    // Does not wait for a folder in use. The answer is `busy`, and the record stays for a later
    // scan.
    const lease = tryAcquireCanonicalObjects([finalPath], 'portable-import')
    if (!lease) return { ok: false, status: 'busy', recoveryId, error: IN_USE }
    try {
      register(record)
      // Uses the phase from before `register`. At `renderer-ready` only the finalizing step is
      // left for the page, otherwise it has to acknowledge first.
      const status = phase === 'renderer-ready' ? 'awaiting-renderer-finalize' : 'awaiting-renderer-ack'
      return { ok: true, status, recoveryId, project }
    } catch (error) {
      const status = 'recovery-required-after-rename'
      return { ok: false, status, recoveryId, project, error: errorMessage(error) }
    } finally {
      lease.release()
    }
  }

  // Chooses the way by phase: `renderer-acked` needs only cleanup, other phases past `prepared`
  // carry on, and `prepared` is decided by which folder exists.
  async function settle(record: ImportRecord): Promise<ProjectRecoveryOutcome> {
    const { transactionId: recoveryId, finalPath, targetIdentity, phase } = record
    if (phase === 'renderer-acked') {
      // The page has finished the import, and the user may have changed the project since.
      const project = describeProject(record)
      end(record)
      return { ok: true, status: 'acknowledged-cleanup', recoveryId, project }
    }
    if (phase !== 'prepared') return withWork((work) => carryOn(work, record))
    const { stagingPath } = targetIdentity
    const isProven = targetPathHash(finalPath) === record.targetPathHash && stagingPath !== ''
    // Exactly one of the two folders must exist. With both, something else may hold the final
    // name, and with neither there is nothing to recover, so both cases throw without touching a
    // folder.
    if (!isProven || isPresent(finalPath) === isPresent(stagingPath)) throw codedError('PORTABLE_RECOVERY_PATH_INVALID')
    if (isPresent(stagingPath)) return withdraw(record)
    // Staging is gone and the final folder is there, so the import stopped after its rename but
    // before the ledger said so. The arrived record is written only once the folder has passed
    // validation against it.
    return withWork(async (work) => {
      const moved = arrived(record)
      await validateImportedProjectLedger(work, moved)
      return carryOn(work, writeImportRecord(userDataPath, moved))
    })
  }

  const refuse = (status: string, recoveryId: string, error: string, project?: ImportedProjectRecord) => ({
    ok: false,
    status,
    recoveryId,
    error,
    ...(project && { project }),
  })

  /** `step` runs on the proven project, under its gate. */
  async function confirm(
    record: ImportRecord,
    step: (project: ImportedProjectRecord) => ProjectRecoveryOutcome,
  ): Promise<ProjectRecoveryOutcome> {
    const { transactionId, finalPath } = record
    // Errors from validation, from the lease and from `step` itself end up as `blocked-evidence`,
    // so the page gets an outcome and not a rejection.
    return withWork(async (work) => {
      try {
        const project = await validateImportedProjectLedger(work, record)
        const lease = tryAcquireCanonicalObjects([finalPath], 'portable-import')
        if (!lease) return refuse('busy', transactionId, IN_USE)
        try {
          return step(project)
        } finally {
          lease.release()
        }
      } catch (error) {
        return refuse('blocked-evidence', transactionId, errorMessage(error))
      }
    })
  }

  const find = (transactionId: string) =>
    importRecords(userDataPath).find((record) => record.transactionId === transactionId)
  // The transaction id alone is not enough: the receipt must also name the same project and the
  // same content digest.
  const isNamedBy = ({ targetIdentity }: ImportRecord, { projectId, projectDigest }: ProjectImportReceipt) =>
    targetIdentity.projectId === projectId && targetIdentity.projectDigest === projectDigest

  return Object.freeze({
    register,

    async acknowledgeImport(receipt: ProjectImportReceipt): Promise<ProjectRecoveryOutcome> {
      const { transactionId: recoveryId } = receipt
      const record = find(recoveryId)
      // A record already at `renderer-ready` is accepted too, so a page that missed the answer can
      // acknowledge again.
      const isWaiting = record?.phase === 'committed-awaiting-renderer-ack' || record?.phase === 'renderer-ready'
      if (!isWaiting) return refuse('blocked', recoveryId, '项目导入确认事务不存在。')
      if (!isNamedBy(record, receipt)) return refuse('blocked', recoveryId, '项目导入确认身份不匹配。')
      return confirm(record, (project) => {
        try {
          // A repeated acknowledgement skips both writes and gets the same `ready-to-finalize`
          // answer.
          if (record.phase !== 'renderer-ready') {
            // The anchor is written before the record. If the second write fails, the ledger still
            // shows the earlier phase and the page is told that recovery is required.
            writeImportAnchor(record.finalPath, record, 'renderer-ready')
            writeImportRecord(userDataPath, { ...record, phase: 'renderer-ready' })
          }
          return { ok: true, status: 'ready-to-finalize', recoveryId, project }
        } catch (error) {
          return refuse('recovery-required-before-finalize', recoveryId, errorMessage(error), project)
        }
      })
    },

    async finalizeImport(receipt: ProjectImportReceipt): Promise<ProjectRecoveryOutcome> {
      const { transactionId: recoveryId } = receipt
      const record = find(recoveryId)
      // Only an acknowledged import can be finalized. Once the record has moved on or is removed,
      // a second call is answered with `blocked`.
      if (record?.phase !== 'renderer-ready') return refuse('blocked', recoveryId, '项目导入完成事务不存在。')
      if (!isNamedBy(record, receipt)) return refuse('blocked', recoveryId, '项目导入完成身份不匹配。')
      return confirm(record, (project) => {
        try {
          // Failing here means that the import is not finished, so the answer is not ok.
          writeImportAnchor(record.finalPath, record, 'renderer-acked')
          writeImportRecord(userDataPath, { ...record, phase: 'renderer-acked' })
        } catch (error) {
          return refuse('recovery-required-after-ack', recoveryId, errorMessage(error), project)
        }
        // From here on the import counts as done. A failed cleanup still answers ok, because the
        // record says `renderer-acked` and the next scan calls `end` again.
        try {
          end(record)
          return { ok: true, status: 'acknowledged', recoveryId, project }
        } catch (error) {
          const status = 'acknowledged-cleanup-pending'
          return { ok: true, status, recoveryId, project, cleanupError: errorMessage(error) }
        }
      })
    },

    async recoverProjectTransactions(): Promise<ProjectRecoveryOutcome[]> {
      const outcomes: ProjectRecoveryOutcome[] = []
      // Records of imports in progress are skipped, because their folders are still changing. The
      // others are settled one after another.
      for (const record of importRecords(userDataPath).filter(({ transactionId }) => !running.has(transactionId))) {
        const blocked = (error: unknown) => refuse('blocked-evidence', record.transactionId, errorMessage(error))
        // One record that cannot be settled becomes an outcome of its own and does not stop the
        // rest.
        outcomes.push(await settle(record).catch(blocked))
      }
      return outcomes
    },
  })
}
