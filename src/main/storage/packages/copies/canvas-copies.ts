import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import type { CopyReceipt } from '#shared/bridge/packages.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { acquireCanonicalObjects, LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { refusal } from '../../personal/answers.ts'
import type { CreateAnswer } from '../../personal/lifecycle/create.ts'
import type { ManagedCanvasLifecycle } from '../../personal/lifecycle/lifecycle.ts'
import { isPresent } from '../../personal/journal/durable-json.ts'
import { updateProjectFile } from '../../projects/metadata-folder.ts'
import { assertFreeSpace, removeOwnedTree } from '../../references/closure-files.ts'
import type { RunPreflightResult, RunState } from '../../references/run-preflight.ts'
import { reportTo, takeSnapshots } from '../canvas/canvas-export.ts'
import { packageSentence, RUNNING_TASK, STATE_UNVERIFIED } from '../sentences.ts'
import { readPackageRecords, removePackageRecord, writePackageRecord } from '../transactions/package-ledger.ts'
import { openWorkFolder, removeWorkFolder } from '../transactions/temporary-files.ts'
import type { Assembly } from '../work/assembly.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'

// A canvas is copied between personal storage and a project with every file that it names. The original is only read.

export const COPY_KIND = 'personal-to-project-copy'
const FAILED = '画布没有复制，请重试。'
const SPARE_BYTES = 16_777_216
const REFUSALS = { 'running-task': RUNNING_TASK, 'state-unverified': STATE_UNVERIFIED }

interface CopyTarget {
  readonly projectId: string
  readonly workflowFileName: string
  readonly workflowId: string
  readonly primaryDigest: string
}

export interface CopySource {
  readonly rootPath: string
  readonly workflowFileName: string
  readonly primaryDigest: string
  readonly storageKind: 'personal' | 'project'
  readonly preflight: (disk: RunState, digest: string) => Promise<RunPreflightResult['status']>
}

export interface CanvasCopyNeeds {
  readonly userDataPath: string
  readonly startWork: StartPackageWork
  /** Keeps the grants of the project's open canvases. */
  readonly duringOwnWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>
}

type Refused = ReturnType<typeof refusal>

export function createCanvasCopies({ userDataPath, startWork, duringOwnWrite }: CanvasCopyNeeds) {
  const running = new Set<string>()

  /** Reads the source and hands its entries to `place`, which makes the copy. */
  async function copyFrom<Answer>(
    page: HostPage | undefined,
    source: CopySource,
    place: (work: PackageWork, assembly: Assembly, transactionId: string) => Promise<Answer>,
  ): Promise<Answer | Refused> {
    const transactionId = randomUUID()
    const work = startWork(reportTo(page))
    let folder = ''
    running.add(transactionId)
    try {
      folder = openWorkFolder(userDataPath, transactionId, '')
      const { rootPath: ownerRoot, storageKind, primaryDigest, workflowFileName } = source
      const request = { rootPath: ownerRoot, workflowFileNames: [workflowFileName], primaryDigest }
      const [snapshot] = (await takeSnapshots(work, request, folder)) ?? []
      if (!snapshot) return refusal('busy', '画布正在执行另一项文件操作，请稍后重试。')
      const status = await source.preflight(snapshot.disk, snapshot.digest)
      if (status !== 'terminal') return refusal(status, REFUSALS[status])
      work.enter('reading', 0)
      const canvasPaths = [snapshot.copyPath]
      const common = { kind: 'canvas', assemblyRoot: folder } as const
      const assembly = await work.run('assembleCanvases', { ...common, ownerRoot, storageKind, canvasPaths })
      return await place(work, assembly, transactionId)
    } catch (error) {
      return refusal('blocked', packageSentence(error, FAILED))
    } finally {
      await work.end()
      if (folder) removeWorkFolder(folder)
      running.delete(transactionId)
    }
  }

  function enterCopying(work: PackageWork, { frames }: Assembly, destination: string): void {
    const total = frames.reduce((sum, frame) => sum + ('byteLength' in frame ? Number(frame.byteLength) : 0), 0)
    assertFreeSpace(destination, total + SPARE_BYTES)
    work.enter('copying', total)
  }

  async function intoProject(
    work: PackageWork,
    assembly: Assembly,
    transactionId: string,
    source: CopySource,
    root: string,
  ) {
    const { frames, titles } = assembly
    const folder = `.tessary/artifacts/imports/${transactionId}`
    const workflowId = randomUUID()
    const workflowFileName = workflowId + WORKFLOW_FILE_SUFFIX
    const target: CopyTarget = { projectId: root, workflowFileName, workflowId, primaryDigest: '' }
    const common = { transactionId, kind: COPY_KIND, finalPath: root, anchorPath: '', createdAt: Date.now() }
    enterCopying(work, assembly, root)
    writePackageRecord<CopyTarget>(userDataPath, { ...common, phase: 'prepared', targetIdentity: target })
    try {
      await work.run('copyFrames', { frames, sourceRoot: source.rootPath, destinationRoot: root, folder })
      const lease = await acquireCanonicalObjects([root], LONG_GATE_WAIT_MS, 'portable-copy')
      if (!lease) throw new Error('目标项目正在执行另一项操作，请稍后重试。')
      const names = { workflowId, workflowFileName, title: titles[0]!, isNewName: true }
      const primaryDigest = await duringOwnWrite(root, async () => {
        const digest = await work.run('writeCopiedCanvas', {
          frames,
          folder,
          writeRoot: root,
          finalRoot: root,
          ...names,
        })
        updateProjectFile(root)
        return digest
      }).finally(lease.release)
      const targetIdentity = { ...target, primaryDigest }
      writePackageRecord<CopyTarget>(userDataPath, { ...common, phase: 'main-registered', targetIdentity })
      const locator = { storageKind: 'project', canvasId: workflowId, projectId: root } as const
      return { ok: true, status: 'main-registered', recoveryId: transactionId, locator, primaryDigest } as const
    } catch (error) {
      // Once the canvas file stands, the copy is whole, and its record finishes it.
      if (!isPresent(join(root, workflowFileName))) {
        ignoringFailure(() => removeOwnedTree(join(root, folder)))
        removePackageRecord(userDataPath, transactionId)
      }
      throw error
    }
  }

  return Object.freeze({
    copyToPersonal: (
      page: HostPage | undefined,
      source: CopySource,
      lifecycle: Pick<ManagedCanvasLifecycle, 'createCanvasWaiting' | 'personalParentPath'>,
    ): Promise<CreateAnswer> =>
      copyFrom(page, source, async (work, assembly) => {
        const { frames, titles } = assembly
        enterCopying(work, assembly, lifecycle.personalParentPath)
        const staged = { files: [] as Awaited<ReturnType<typeof copyFiles>>, primaryDigest: '' }
        const copyFiles = (destinationRoot: string) =>
          work.run('copyFrames', { frames, sourceRoot: source.rootPath, destinationRoot, folder: 'files' })
        return lifecycle.createCanvasWaiting({
          title: titles[0],
          async prepareStaging({ stagingRoot: writeRoot, ...names }) {
            staged.files = await copyFiles(writeRoot)
            const common = { frames, folder: 'files', writeRoot, title: titles[0]!, isNewName: false }
            staged.primaryDigest = await work.run('writeCopiedCanvas', { ...common, ...names })
          },
          validateStaging: ({ workflowFileName }) => ({
            async verifyCommitted(finalRoot) {
              await work.run('verifyStagedPackage', finalRoot, workflowFileName, staged)
            },
          }),
        })
      }),

    copyToProject: (page: HostPage | undefined, source: CopySource, projectRoot: string) =>
      copyFrom(page, source, (work, assembly, id) => intoProject(work, assembly, id, source, projectRoot)),

    acknowledge({ transactionId, workflowId, primaryDigest }: CopyReceipt) {
      const records = readPackageRecords<CopyTarget>(userDataPath, COPY_KIND)
      const record = records.find((each) => each.transactionId === transactionId)
      if (!record) return { ok: true, status: 'already-acknowledged' } as const
      const { targetIdentity } = record
      const isSame = targetIdentity.workflowId === workflowId && targetIdentity.primaryDigest === primaryDigest
      if (!isSame) return refusal('blocked', '渲染进程确认身份不匹配。', transactionId)
      removePackageRecord(userDataPath, transactionId)
      return { ok: true, status: 'acknowledged' } as const
    },

    /** A copy whose canvas file stands is an ordinary canvas of its project; of any other the files stay. */
    async recover() {
      const open = readPackageRecords<CopyTarget>(userDataPath, COPY_KIND).filter(
        ({ transactionId }) => !running.has(transactionId),
      )
      const outcomes = []
      for (const { transactionId: recoveryId, finalPath, targetIdentity } of open) {
        try {
          const isWhole = isPresent(join(finalPath, targetIdentity.workflowFileName))
          if (isWhole) await duringOwnWrite(finalPath, async () => void updateProjectFile(finalPath))
          removePackageRecord(userDataPath, recoveryId)
          const error = '上次复制画布时中断，已经复制的素材保留在项目中。'
          if (!isWhole) outcomes.push(refusal('recovery-required', error, recoveryId))
        } catch (error) {
          outcomes.push(refusal('blocked-evidence', errorMessage(error), recoveryId))
        }
      }
      return outcomes
    },
  })
}
