/*
 * Runs both directions of a copy through one reading half, `copyFrom`, which snapshots the source
 * into a work folder, judges whether work on the canvas has ended, assembles the list of files and
 * hands all of it to a placing function. Into personal storage the files go through a staged
 * creation. Into a project they go through `intoProject` and `commitCanvas`, which write a record
 * before each stage so that a stop can be carried on or reported. The set `running` is shared with
 * the settlement, which leaves these transactions alone while they last.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import type { CanvasLocator } from '#shared/bridge/packages.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { codedError } from '#shared/kit/errors.ts'
import { acquireCanonicalObjects, LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { refusal } from '../../personal/answers.ts'
import type { CreateAnswer } from '../../personal/lifecycle/create.ts'
import { isPresent, removeExactFile } from '../../personal/journal/durable-json.ts'
import { getRootAnchorPath } from '../../personal/journal/ledger.ts'
import { backupVerificationPath } from '../../projects/canvases/canvas-file.ts'
import { canvasPaths } from '../../projects/canvases/verified-write.ts'
import { updateProjectFile } from '../../projects/metadata-folder.ts'
import { assertFreeSpace, removeOwnedTree } from '../../references/closure-files.ts'
import type { RunPreflightResult, RunState } from '../../references/run-preflight.ts'
import { findPlace, reportTo, type SnapshotNeeds, takeSnapshots } from '../canvas/canvas-export.ts'
import { createStagedCanvas, type StagingLifecycle } from '../canvas/staged-creation.ts'
import { packageSentence, RUN_REFUSALS } from '../sentences.ts'
import { removePackageRecord } from '../transactions/package-ledger.ts'
import { openWorkFolder, removeWorkFolder } from '../transactions/temporary-files.ts'
import type { Assembly } from '../work/assembly.ts'
import { copiedFilesDigest } from '../work/copy-staging.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'
import { COPY_KIND, type CopyRecord, rootIdentityOf, writeCopyAnchor, writeCopyRecord } from './copy-record.ts'
import { createCopySettlement, type CopySettlementNeeds } from './copy-settlement.ts'
import { registerProjectWorkflow } from './registration.ts'

// A canvas is copied between personal storage and a project with every file that it names. The original is only read.

const FAILED = '跨归属复制失败。'
/** For the canvas file, its backup and their folders. */
const SPARE_BYTES = 16_777_216

/**
 * Where a canvas lies right now. It is asked for twice in one copy, and the two answers have to
 * agree on folder and file name.
 */
export interface CanvasCopySource {
  readonly storageKind: 'personal' | 'project'
  readonly rootPath: string
  readonly workflowFileName: string
  readonly primaryDigest: string
}

/**
 * `running` is left out because the copier makes that set itself and hands it to the settlement.
 */
export interface CanvasCopyNeeds extends Omit<CopySettlementNeeds, 'running'>, SnapshotNeeds {
  readonly startWork: StartPackageWork
  readonly resolveCanvasSource: (locator: CanvasLocator) => Promise<CanvasCopySource | null>
  /** Takes what is known about work on the canvas; the answer judges it with what the file says. */
  readonly takeRunEvidence: (
    locator: CanvasLocator,
    source: CanvasCopySource,
  ) => (disk: RunState, digest: string) => Promise<RunPreflightResult['status']>
  readonly lifecycle: StagingLifecycle
  /** Called once the files of the source are known; throwing stops there. */
  readonly afterSourceSnapshot?: (source: { readonly primaryPath: string; readonly sourceRoot: string }) => void
}

interface Snapshot {
  readonly transactionId: string
  readonly work: PackageWork
  readonly source: CanvasCopySource
  readonly assembly: Assembly
}

export function createPortableCrossOwnershipCopy(needs: CanvasCopyNeeds) {
  const { userDataPath, startWork, duringOwnWrite, resolveCanvasSource, resolveProjectRoot, lifecycle } = needs
  // Ids of copies in progress. Without it, `recoverTransactions` would take up the record of a
  // copy that is still being written.
  const running = new Set<string>()

  async function resolveSource(locator: CanvasLocator, kind: CanvasCopySource['storageKind']) {
    const source = await resolveCanvasSource(locator)
    // A `null` source fails here too, since `undefined` equals neither kind.
    if (source?.storageKind !== kind) throw codedError('PORTABLE_COPY_SOURCE_UNVERIFIED')
    return { ...source, rootIdentity: rootIdentityOf(source.rootPath) }
  }

  /** Reads the source and hands its files to `place`, which makes the copy. */
  async function copyFrom<Answer>(
    page: HostPage | undefined,
    locator: CanvasLocator,
    kind: CanvasCopySource['storageKind'],
    place: (snapshot: Snapshot) => Promise<Answer>,
  ) {
    // One id names the work folder and, for a project, also the record, the anchor and the folder
    // of copied files.
    const transactionId = randomUUID()
    const work = startWork(reportTo(page))
    let folder = ''
    running.add(transactionId)
    try {
      const source = await resolveSource(locator, kind)
      // The evidence is taken before the files are read, and judged once the snapshot's disk state
      // and digest are known.
      const judge = needs.takeRunEvidence(locator, source)
      folder = openWorkFolder(userDataPath, transactionId, '')
      const { rootPath: ownerRoot, primaryDigest, workflowFileName } = source
      const request = { rootPath: ownerRoot, storageKind: kind, workflowFileNames: [workflowFileName], primaryDigest }
      const [snapshot] = (await takeSnapshots(needs, work, request, folder)) ?? []
      // No snapshot means that the canvas could not be had just now, so the caller is told to try
      // again.
      if (!snapshot) return refusal('busy', '画布正在执行另一项文件操作，请稍后重试。')
      const status = await judge(snapshot.disk, snapshot.digest)
      if (status !== 'terminal') return refusal(status, RUN_REFUSALS[status])
      work.enter('reading', 0)
      const canvasPaths = [snapshot.copyPath]
      const common = { kind: 'copy', assemblyRoot: folder, storageKind: kind } as const
      const assembly = await work.run('assembleCanvases', { ...common, ownerRoot, canvasPaths })
      needs.afterSourceSnapshot?.({ primaryPath: join(ownerRoot, workflowFileName), sourceRoot: ownerRoot })
      // Reading takes time, in which the folder may be replaced or the canvas renamed. The second
      // resolution has to give the same device, inode and file name, or nothing is placed.
      const again = await resolveSource(locator, kind)
      const isSame = again.rootIdentity === source.rootIdentity && again.workflowFileName === workflowFileName
      if (!isSame) throw codedError('PORTABLE_COPY_SOURCE_CHANGED')
      // The `await` matters: without it the `finally` would end the work and delete the work
      // folder while `place` still runs, and its errors would pass by the `catch`.
      return await place({ transactionId, work, source, assembly })
    } catch (error) {
      return refusal('blocked', packageSentence(error, FAILED, findPlace('canvas', error)))
    } finally {
      // The work ends before its folder is removed, and the id is released last, when nothing of
      // this copy is active. `folder` is still empty if the failure came before it was opened.
      await work.end()
      if (folder) removeWorkFolder(folder)
      running.delete(transactionId)
    }
  }

  function enterCopying(work: PackageWork, { frames }: Assembly, destination: string): void {
    // Frames without a `byteLength` count as 0. Two files of 3,000,000 and 1,000,000 bytes give a
    // progress total of 4,000,000, and 20,777,216 bytes have to be free with the spare added.
    const total = frames.reduce((sum, frame) => sum + ('byteLength' in frame ? Number(frame.byteLength) : 0), 0)
    assertFreeSpace(destination, total + SPARE_BYTES)
    work.enter('copying', total)
  }

  /** A stop in here leaves the whole copy or its files alone, and the record's phase fits both. */
  function withdrawCanvas(record: CopyRecord): void {
    const { finalPath, transactionId, targetIdentity } = record
    const { filePath, backupPath } = canvasPaths(finalPath, targetIdentity.workflowFileName)
    // The phase goes back before anything is removed. If a stop follows, recovery looks for the
    // canvas file: while it stands it is verified and adopted, and once it is gone the copy is
    // reported as `recovery-required`.
    writeCopyRecord(userDataPath, { ...record, phase: 'assets-committed' }, { primaryDigest: '' })
    const written = [filePath, backupPath, backupVerificationPath(backupPath)]
    for (const path of [...written, getRootAnchorPath(finalPath, transactionId)]) removeExactFile(path)
    // Every later save refreshes it.
    ignoringFailure(() => updateProjectFile(finalPath))
  }

  async function commitCanvas({ work, assembly }: Snapshot, prepared: CopyRecord, folder: string) {
    const { finalPath: root, targetIdentity } = prepared
    const { workflowFileName, workflowId, projectId } = targetIdentity
    // The files were copied without the gate, into a folder that belongs to this transaction. From
    // here on shared files of the project are written. A wait that runs out throws, and
    // `intoProject` clears the copied files away.
    const lease = await acquireCanonicalObjects([root], LONG_GATE_WAIT_MS, 'portable-copy')
    if (!lease) throw new Error('目标项目正在执行另一项操作，请稍后重试。')
    async function write() {
      const { frames, titles } = assembly
      const names = { workflowId, workflowFileName, title: titles[0]!, isNewName: true }
      const place = { frames, folder, writeRoot: root, finalRoot: root }
      // The order carries the recovery: canvas, anchor, record, registration. A stop after the
      // canvas leaves the phase at `assets-committed`, from which the next start adopts the file.
      // Once the record says `workflow-committed`, the anchor is required, so it has to exist by
      // then.
      const primaryDigest = await work.run('writeCopiedCanvas', { ...place, ...names })
      writeCopyAnchor({ ...prepared, targetIdentity: { ...targetIdentity, primaryDigest } })
      const committed = writeCopyRecord(userDataPath, { ...prepared, phase: 'workflow-committed' }, { primaryDigest })
      const copied = { projectId, rootPath: root, workflowFileName, workflowId, primaryDigest }
      await registerProjectWorkflow(needs, work, copied)
      return writeCopyRecord(userDataPath, { ...committed, phase: 'main-registered' })
    }
    try {
      return await duringOwnWrite(root, async () => {
        try {
          return await write()
        } catch (error) {
          // Withdrawing happens inside `duringOwnWrite` and before the lease is released, so the
          // removals are covered in the same way as the writes.
          withdrawCanvas(prepared)
          throw error
        }
      })
    } finally {
      lease.release()
    }
  }

  async function intoProject(snapshot: Snapshot, projectId: string) {
    const { transactionId, work, source, assembly } = snapshot
    const root = resolveProjectRoot(projectId)
    // The id in the path keeps this copy apart from others, so a clean-up can remove the whole
    // folder.
    const folder = `.tessary/artifacts/imports/${transactionId}`
    const workflowId = randomUUID()
    const workflowFileName = workflowId + WORKFLOW_FILE_SUFFIX
    enterCopying(work, assembly, root)
    const target = { projectId, projectRootIdentity: rootIdentityOf(root), workflowFileName, workflowId }
    // Written before the first file lands in the project: a stop during the copying then leaves
    // files that a record accounts for. The digests follow as they become known.
    const prepared = writeCopyRecord(userDataPath, {
      transactionId,
      kind: COPY_KIND,
      phase: 'prepared',
      finalPath: root,
      anchorPath: getRootAnchorPath(root, transactionId),
      targetIdentity: { ...target, closureDigest: '', primaryDigest: '' },
      createdAt: Date.now(),
    })
    try {
      const { frames } = assembly
      const files = await work.run('copyFrames', { frames, sourceRoot: source.rootPath, destinationRoot: root, folder })
      const closureDigest = copiedFilesDigest(files)
      // `closureDigest` fixes what the copied files have to look like; `verifyCopy` compares
      // against it at recovery and acknowledgement.
      const filled = writeCopyRecord(userDataPath, { ...prepared, phase: 'assets-committed' }, { closureDigest })
      const { targetIdentity } = await commitCanvas(snapshot, filled, folder)
      const locator = { storageKind: 'project', canvasId: workflowId, projectId } as const
      const { primaryDigest } = targetIdentity
      return { ok: true, status: 'main-registered', recoveryId: transactionId, locator, primaryDigest } as const
    } catch (error) {
      ignoringFailure(() => {
        // A canvas that still stands needs its files, so nothing is removed. Otherwise the files
        // go before the record: if their removal fails, the record remains.
        if (isPresent(join(root, workflowFileName))) return
        if (isPresent(join(root, folder))) removeOwnedTree(join(root, folder))
        removePackageRecord(userDataPath, transactionId)
      })
      // Judged by what is on disk, since failures of the clean-up were swallowed. If the folder
      // could not be removed, the answer is `recovery-required` with the transaction's id.
      const isUndone = !isPresent(join(root, folder)) && !isPresent(join(root, workflowFileName))
      const sentence = packageSentence(error, FAILED)
      return isUndone ? refusal('blocked', sentence) : refusal('recovery-required', sentence, transactionId)
    }
  }

  return Object.freeze({
    ...createCopySettlement({ ...needs, running }),

    copyProjectToPersonal: (page: HostPage | undefined, locator: CanvasLocator): Promise<CreateAnswer> =>
      copyFrom(page, locator, 'project', async ({ work, source, assembly }) => {
        const { frames, titles } = assembly
        enterCopying(work, assembly, lifecycle.personalParentPath)
        // No copy record is written in this direction. The callback fills the staging folder and
        // returns the file list and digest; `createStagedCanvas` does the rest.
        return createStagedCanvas(lifecycle, {
          work,
          title: titles[0],
          fallback: FAILED,
          // The names for the new canvas come from the staged creation, unlike in a project, where
          // `intoProject` makes them.
          async stage({ stagingRoot: writeRoot, ...names }) {
            const place = { sourceRoot: source.rootPath, destinationRoot: writeRoot, folder: 'files' }
            const files = await work.run('copyFrames', { frames, ...place })
            const common = { frames, folder: 'files', writeRoot, title: titles[0]!, isNewName: false }
            return { files, primaryDigest: await work.run('writeCopiedCanvas', { ...common, ...names }) }
          },
        })
      }),

    copyPersonalToProject: (page: HostPage | undefined, locator: CanvasLocator, projectId: string) =>
      copyFrom(page, locator, 'personal', (snapshot) => intoProject(snapshot, projectId)),
  })
}

export type CanvasCopies = ReturnType<typeof createPortableCrossOwnershipCopy>
