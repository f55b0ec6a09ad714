/*
 * Turns a package the user picked into a project folder under a parent the user picked. The import
 * consumes both capabilities, lets the worker judge and stage the package, writes an anchor and a
 * ledger record, renames the folder and registers it. If a step throws, the presence of the
 * staging folder decides between undoing the import and leaving it to recovery. Recovery shares
 * the set of running transactions, so a scan does not touch an import still in progress.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import { codedError } from '#shared/kit/errors.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import { isPresent } from '../../personal/journal/durable-json.ts'
import { getRootAnchorPath } from '../../personal/journal/ledger.ts'
import type { CapabilityStore } from '../capabilities.ts'
import { reportTo } from '../canvas/canvas-export.ts'
import { safePackageTitle } from '../canvas/package-title.ts'
import { assertFreeSpace } from '../container/package-size.ts'
import { packageSentence } from '../sentences.ts'
import { removePackageRecord } from '../transactions/package-ledger.ts'
import { openWorkFolder, removeWorkFolder } from '../transactions/temporary-files.ts'
import type { StartPackageWork } from '../work/package-work.ts'
import {
  arrived,
  describeProject,
  folderIdentity,
  type ImportRecord,
  writeImportAnchor,
  writeImportRecord,
} from './import-record.ts'
import { createPortableProjectRecovery } from './project-recovery.ts'
import type { ProjectRegistrationNeeds } from './project-registration.ts'

// A project is built beside its final place and arrives there by one rename. From then on its record brings it to the
// page's list, whatever happens.

const FAILED = '项目没有导入，请重试。'
/**
 * Headroom of 4 MiB on top of the judged bytes: a 10 MiB package is checked as 14 MiB.
 */
const SPARE_BYTES = 4_194_304
/**
 * Windows reserves these names in any letter case and with any extension. `CON` and `nul.txt`
 * match, while `console` and `com10` do not.
 */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i

export interface ProjectImportNeeds extends ProjectRegistrationNeeds {
  readonly userDataPath: string
  readonly capabilities: CapabilityStore
  readonly startWork: StartPackageWork
}

/** A folder name that is still free beside the others. */
export function chooseFinalRoot(parent: string, projectName: string): string {
  const safe = safePackageTitle(projectName.normalize('NFC'), '项目')
  // A project titled `con` gets the folder `项目-con`, because Windows could not create the plain
  // name.
  const leaf = DEVICE_NAME.test(safe) ? `项目-${safe}` : safe
  // The first try has no number, so the names run `短片`, `短片 (2)`, `短片 (3)`. The answer holds only
  // for this moment, which is why the import looks again before its rename.
  for (let number = 1; number <= 10_000; number += 1) {
    const path = join(parent, number === 1 ? leaf : `${leaf} (${number})`)
    if (!linkStatusIfPresent(path)) return path
  }
  throw codedError('PORTABLE_TARGET_CONFLICT', '无法分配新的项目目录。')
}

export function createProjectImports(needs: ProjectImportNeeds) {
  const { userDataPath, capabilities, startWork } = needs
  const running = new Set<string>()
  // Recovery gets the same set object, not a copy, so it sees each id as it is added and removed.
  const recovery = createPortableProjectRecovery({ ...needs, running })

  async function importProject(page: HostPage | undefined, sourceCapabilityId: string, parentCapabilityId: string) {
    // One id names the staging folder, the work folder and the record, and goes back to the page
    // as `recoveryId`.
    const transactionId = randomUUID()
    const work = startWork(reportTo(page))
    const held: ReturnType<CapabilityStore['consume']>[] = []
    // Empty means not created yet. The cleanup below tests both, so a failure before that point
    // removes nothing.
    let [stagingPath, folder] = ['', '']
    let record: ImportRecord | undefined
    // Must come before the record exists. The import awaits the worker, and a scan in between
    // would otherwise take its `prepared` record for an abandoned one.
    running.add(transactionId)
    try {
      const source = capabilities.consume(sourceCapabilityId, 'package-source')
      // Each capability is noted as soon as it is consumed, so the first is still completed when
      // consuming the second throws.
      held.push(source)
      const target = capabilities.consume(parentCapabilityId, 'project-target-parent')
      held.push(target)
      const parent = target.canonicalPath
      const file = { path: source.canonicalPath, descriptor: source.descriptor! }
      work.enter('reading', 0)
      const judged = await work.run('judgeProjectPackage', file)
      assertFreeSpace(join(parent, 'a'), String(judged.totalBytes + SPARE_BYTES))
      const finalPath = chooseFinalRoot(parent, judged.title)
      // Staging lies in the same parent as the final folder, because a rename cannot cross file
      // systems.
      stagingPath = join(parent, `.${transactionId}.importing`)
      // The work folder is told of the staging path before that folder is made, so an interruption
      // right after `mkdirSync` leaves a trace of it.
      folder = openWorkFolder(userDataPath, transactionId, stagingPath)
      mkdirSync(stagingPath)
      work.enter('copying', judged.totalBytes)
      const staged = await work.run('stageProjectPackage', {
        source: file,
        judged,
        stagingRoot: stagingPath,
        finalRoot: finalPath,
      })
      const targetIdentity = {
        ...staged,
        stagingPath,
        stagingIdentity: folderIdentity(stagingPath),
        projectId: randomUUID(),
        name: basename(finalPath),
      }
      // A recovery that finds the folder here reads the anchor, so that comes first.
      writeImportAnchor(stagingPath, { transactionId, targetIdentity }, 'prepared')
      // `record` stays undefined if this write throws, and the failure then counts as not moved.
      record = writeImportRecord(userDataPath, {
        transactionId,
        phase: 'prepared',
        finalPath,
        anchorPath: getRootAnchorPath(stagingPath, transactionId),
        targetIdentity,
        createdAt: Date.now(),
      })
      // Staging may have taken long, so both capabilities are checked once more just before the
      // rename.
      for (const capability of held) capabilities.verifyConsumed(capability)
      // The name was free when chosen but may be taken by now. On POSIX systems a rename would
      // silently replace an empty folder there.
      if (isPresent(finalPath)) throw codedError('PORTABLE_TARGET_CHANGED')
      renameSync(stagingPath, finalPath)
      // Syncing the parent makes the rename itself durable before the ledger says that the folder
      // has arrived.
      fsyncDirectory(parent)
      record = recovery.register(writeImportRecord(userDataPath, arrived(record)))
      return { ok: true, status: record.phase, recoveryId: transactionId, project: describeProject(record) } as const
    } catch (error) {
      // With a record written and staging gone, the rename has happened. Deleting anything now
      // would destroy an arrived project, so the record stays for the next scan.
      const isMoved = record !== undefined && !isPresent(stagingPath)
      if (!isMoved) {
        // A failed cleanup must not hide the first error. The folder goes before the record, so a
        // folder that resists removal keeps the record that leads recovery to it.
        ignoringFailure(() => {
          if (stagingPath) rmSync(stagingPath, { recursive: true, force: true })
          if (record) removePackageRecord(userDataPath, transactionId)
        })
      }
      const answer = { ok: false, status: isMoved ? 'recovery-required' : 'write-failed' } as const
      return { ...answer, error: packageSentence(error, FAILED), recoveryId: transactionId }
    } finally {
      // The worker reads through the descriptor, so it has to end first.
      await work.end()
      for (const capability of held) capabilities.complete(capability)
      // It notes the staging folder for the next start, should that still be there.
      if (folder && !isPresent(stagingPath)) removeWorkFolder(folder)
      running.delete(transactionId)
    }
  }

  return Object.freeze({ ...recovery, importProject })
}
