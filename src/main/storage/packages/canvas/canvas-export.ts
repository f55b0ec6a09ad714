import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import { PACKAGE_CHANNELS } from '#shared/bridge/packages.ts'
import type { CanvasExportAnswer } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import { acquireCanonicalObjects, DEFAULT_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import { pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { RunState } from '../../references/run-preflight.ts'
import { refusal } from '../../personal/answers.ts'
import type { CapabilityStore } from '../capabilities.ts'
import { packageSentence, placeIn, RUNNING_TASK, STATE_UNVERIFIED } from '../sentences.ts'
import { adjacentTransactionPath, type ExportCommitter } from '../transactions/export-commit.ts'
import { openWorkFolder, removeWorkFolder } from '../transactions/temporary-files.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'
import { safePackageTitle } from './package-title.ts'

export interface CanvasExportRequest {
  readonly page?: HostPage
  readonly rootPath: string
  readonly workflowFileName: string
  readonly primaryDigest: string
  readonly storageKind: 'personal' | 'project'
  readonly outputCapabilityId: string
  /** Whether anything still runs on the canvas; `disk` is what its file says. */
  readonly preflight: (disk: RunState, digest: string) => Promise<'terminal' | 'running-task' | 'state-unverified'>
}

export interface CanvasExportNeeds {
  readonly userDataPath: string
  readonly capabilities: CapabilityStore
  readonly committer: ExportCommitter
  readonly startWork: StartPackageWork
}

const FAILED = '画布没有导出，请重试。'
const BUSY = '画布或导出目标正在执行另一项文件操作。'
const REFUSALS = { 'running-task': RUNNING_TASK, 'state-unverified': STATE_UNVERIFIED }

export const reportTo = (page: HostPage | undefined): Parameters<StartPackageWork>[0] =>
  page && ((progress) => void pushEvent(page, PACKAGE_CHANNELS.onPackageProgress, progress))

/** The canvas as it is now. Its folder is held only for as long as its file is read. */
async function takeSnapshot(work: PackageWork, request: CanvasExportRequest, copyPath: string) {
  const { rootPath, workflowFileName, primaryDigest } = request
  const lease = await acquireCanonicalObjects([rootPath], DEFAULT_GATE_WAIT_MS, 'portable-export')
  if (!lease) return null
  try {
    return await work.run('snapshotCanvas', join(rootPath, workflowFileName), primaryDigest, copyPath)
  } finally {
    lease.release()
  }
}

export async function exportCanvas(
  needs: CanvasExportNeeds,
  request: CanvasExportRequest,
): Promise<CanvasExportAnswer> {
  const { capabilities, committer, userDataPath } = needs
  const transactionId = randomUUID()
  let canvasPath = ''
  let folder = ''
  let end: (() => void) | null = null
  const work = needs.startWork(reportTo(request.page))
  const target = orNull(() => capabilities.consume(request.outputCapabilityId, 'export-target'))
  try {
    if (!target) return refusal('blocked', '保存位置已经失效，请重新选择。')
    const finalPath = target.canonicalPath
    if (!/\.kelpflow$/i.test(finalPath)) throw new Error('导出能力必须绑定最终扩展名路径。')
    end = committer.begin(transactionId, finalPath)
    if (!end) return refusal('busy', BUSY)
    const tempPath = adjacentTransactionPath(finalPath, transactionId, 'tmp.kelpflow')
    folder = openWorkFolder(userDataPath, transactionId, tempPath)
    canvasPath = join(folder, 'canvas.json')
    const snapshot = await takeSnapshot(work, request, canvasPath)
    if (!snapshot) return refusal('busy', BUSY)
    const status = await request.preflight(snapshot.disk, snapshot.digest)
    if (status !== 'terminal') return refusal(status, REFUSALS[status])

    work.enter('reading', 0)
    const { rootPath: ownerRoot, storageKind } = request
    const { frames, titles } = await work.run('assembleCanvases', {
      kind: 'canvas',
      ownerRoot,
      storageKind,
      assemblyRoot: folder,
      canvasPaths: [canvasPath],
    })
    const bytesTotal = frames.reduce((sum, frame) => sum + ('byteLength' in frame ? Number(frame.byteLength) : 0), 0)
    work.enter('copying', bytesTotal)
    const written = await work.run('writePackage', tempPath, {
      kind: 'canvas',
      packageId: randomUUID(),
      createdAt: new Date().toISOString(),
      entry: { schemaVersion: 1, title: safePackageTitle(titles[0]), workflowPath: 'workflows/canvas.json' },
      entries: frames,
    })
    work.enter('checking', 0)
    const verifyTarget = () => void capabilities.verifyConsumed(target)
    await committer.commit(work, { transactionId, tempPath, finalPath, written, verifyTarget })
    const { packageId } = written
    return { ok: true, status: 'exported', outputName: basename(finalPath), packageId, recoveryId: transactionId }
  } catch (error) {
    const place = orNull(() => placeIn(JSON.parse(readFileSync(canvasPath, 'utf8')), error)) ?? undefined
    const isUndone = await committer.undo(work, transactionId)
    const sentence = packageSentence(error, FAILED, place)
    return isUndone ? refusal('blocked', sentence) : refusal('recovery-required', sentence, transactionId)
  } finally {
    end?.()
    if (target) capabilities.complete(target)
    await work.end()
    if (folder) removeWorkFolder(folder)
  }
}
