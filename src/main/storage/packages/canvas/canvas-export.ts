/*
 * Exports one canvas or a whole project as a package file at a target the user chose beforehand.
 * The canvases are first copied into a work folder, and everything after that reads the copies, so
 * the source folder is held only briefly. Preflight must find each canvas at rest before the
 * copies are assembled, written to a temporary path and committed to the final one. One
 * transaction id ties these steps together and is returned as recoveryId, with which the caller
 * acknowledges the export or recovery finds it. Failures are undone before the work folder is
 * removed.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { HostPage } from '#desktop/host.ts'
import { PACKAGE_CHANNELS } from '#shared/bridge/packages.ts'
import type { CanvasExportAnswer } from '#shared/bridge/personal-canvases.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { acquireCanonicalObjects, DEFAULT_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import { pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { RunPreflightResult, RunState } from '../../references/run-preflight.ts'
import { refusal } from '../../personal/answers.ts'
import type { CapabilityStore, PortableCapability } from '../capabilities.ts'
import { type NamedPlace, packageSentence, placeIn } from '../sentences.ts'
import { adjacentTransactionPath, type ExportCommitter } from '../transactions/export-commit.ts'
import { openWorkFolder, removeWorkFolder } from '../transactions/temporary-files.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'
import type { ManifestRequest, PackageKind } from '../container/manifest.ts'
import type { Assembly } from '../work/assembly.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { safePackageTitle } from './package-title.ts'

export interface PackageExportRequest {
  readonly page?: HostPage
  readonly kind: PackageKind
  /** Of a project. */
  readonly name?: string
  readonly rootPath: string
  /** In the order of their names. */
  readonly workflowFileNames: readonly string[]
  /** Of the only canvas, when it is known. */
  readonly primaryDigest?: string
  readonly storageKind: 'personal' | 'project'
  readonly outputCapabilityId: string
  /** Whether anything still runs on the canvas; `disk` is what its file says. */
  readonly preflight: (
    disk: RunState,
    digest: string,
    workflowFileName: string,
  ) => Promise<RunPreflightResult['status']>
}

/**
 * Optional: without it, no earlier roots are passed on for a project.
 */
export interface SnapshotNeeds {
  /** Where a project lay before. */
  readonly projectRootAliases?: (rootPath: string) => readonly string[]
}

export interface CanvasExportNeeds extends SnapshotNeeds {
  readonly userDataPath: string
  readonly capabilities: CapabilityStore
  readonly committer: ExportCommitter
  readonly startWork: StartPackageWork
}

const FAILED = { canvas: '画布没有导出，请重试。', project: '项目没有导出，请重试。' }
const SUFFIXES = { canvas: 'kelpflow', project: 'tessary' }
const BUSY = '画布或导出目标正在执行另一项文件操作。'
const AT_WORK = {
  canvas: '画布仍有未完成或无法确认的任务状态。',
  project: '项目仍有未完成或无法确认的任务状态。',
}

/**
 * Without a page there is no reporter at all. Events are sent without waiting, so a slow page does
 * not hold up the export.
 */
export const reportTo = (page: HostPage | undefined): Parameters<StartPackageWork>[0] =>
  page && ((progress) => void pushEvent(page, PACKAGE_CHANNELS.onPackageProgress, progress))

/** The canvases as they are now. Their folder is held only for as long as their files are read. */
export async function takeSnapshots(
  { projectRootAliases }: SnapshotNeeds,
  work: PackageWork,
  request: Pick<PackageExportRequest, 'rootPath' | 'storageKind' | 'workflowFileNames' | 'primaryDigest'>,
  folder: string,
) {
  const { rootPath, storageKind, workflowFileNames, primaryDigest = '' } = request
  // Earlier places are looked up for projects only; a personal canvas goes on without them.
  const earlierRoots = storageKind === 'project' ? projectRootAliases?.(rootPath) : undefined
  const owner = { rootPath, storageKind, earlierRoots }
  const lease = await acquireCanonicalObjects([rootPath], DEFAULT_GATE_WAIT_MS, 'portable-export')
  // Null means that the folder could not be had in time, which the export answers as busy; errors
  // while reading are thrown.
  if (!lease) return null
  try {
    const snapshots = []
    for (const [index, name] of workflowFileNames.entries()) {
      // Copies are named by position, so no canvas name has to be valid in the work folder, and
      // snapshots keep the order of the request.
      const copyPath = join(folder, `${index}.json`)
      const snapshot = await work.run('snapshotCanvas', join(rootPath, name), primaryDigest, copyPath, owner)
      snapshots.push({ ...snapshot, name, copyPath })
    }
    return snapshots
  } finally {
    // Released on failure too, or later operations on this folder would keep waiting.
    lease.release()
  }
}

/** A failure in one of the canvases names its copy, which still lies in the work folder. */
export function findPlace(kind: PackageKind, error: unknown): NamedPlace {
  const { canvasPath, jsonPath } = asRecord(error)
  // An error without a canvas path, or with a copy that cannot be read or parsed, gives null here
  // instead of hiding the first failure behind a second one.
  const payload = orNull((): unknown => JSON.parse(readFileSync(asText(canvasPath), 'utf8')))
  // Only a project has several canvases to tell apart, so only there is the title added.
  const canvas = kind === 'project' && asText(asRecord(asRecord(payload).workflow).title)
  return { ...placeIn(payload, asText(jsonPath)), ...(canvas && { canvas }) }
}

function manifestFor(
  { kind, name }: PackageExportRequest,
  { frames, titles }: Assembly,
  workflowCount: number,
): ManifestRequest {
  // Taken once, so the manifest and the metadata of a project carry the same time of creation.
  const common = { packageId: randomUUID(), createdAt: new Date().toISOString() }
  if (kind === 'canvas') {
    const entry = { schemaVersion: 1, title: safePackageTitle(titles[0]), workflowPath: frames[0]!.path } as const
    return { ...common, kind, entry, entries: frames }
  }
  // Relies on the canvases coming first among the frames: with two canvases and five frames, the
  // first two paths are the workflows and the rest are their files.
  const workflowPaths = frames.slice(0, workflowCount).map(({ path }) => path)
  const projectName = safePackageTitle(name, '项目')
  const metadata = { createdAt: common.createdAt, name: projectName, version: 1, workflowFiles: workflowPaths }
  const bytes = Buffer.from(prettyJson(metadata))
  const entries = [...frames, { path: 'project.json', kind: 'project-metadata', bytes } as const]
  return { ...common, kind, entry: { schemaVersion: 1, name: projectName, workflowPaths }, entries }
}

/**
 * The early refusals all come before the package is written. They leave through the finally block
 * without an undo, while thrown errors pass through both.
 */
export async function exportPackage(
  needs: CanvasExportNeeds,
  request: PackageExportRequest,
): Promise<CanvasExportAnswer> {
  const { capabilities, committer, userDataPath } = needs
  const { kind, rootPath: ownerRoot, storageKind } = request
  const transactionId = randomUUID()
  let folder = ''
  let end: (() => void) | null = null
  const work = needs.startWork(reportTo(request.page))
  let target: PortableCapability | undefined
  try {
    const chosen = capabilities.consume(request.outputCapabilityId, 'export-target')
    // Set only once consume has succeeded, so the finally block never completes a capability that
    // was not taken.
    target = chosen
    const finalPath = chosen.canonicalPath
    const suffix = SUFFIXES[kind]
    // Ignores case, so an extension in capitals passes, but a package kind with the other kind's
    // extension does not.
    if (!finalPath.toLowerCase().endsWith(`.${suffix}`)) throw new Error('导出能力必须绑定最终扩展名路径。')
    // Null means that the target is in use. Otherwise this returns the function that ends the
    // hold, called in the finally block.
    end = committer.begin(transactionId, finalPath)
    if (!end) return refusal('busy', BUSY)
    const tempPath = adjacentTransactionPath(finalPath, transactionId, `tmp.${suffix}`)
    folder = openWorkFolder(userDataPath, transactionId, tempPath)
    const snapshots = await takeSnapshots(needs, work, request, folder)
    if (!snapshots) return refusal('busy', BUSY)
    for (const { disk, digest, name, title } of snapshots) {
      const status = await request.preflight(disk, digest, name)
      // 'terminal' is the only status that lets the export go on; any other becomes the status of
      // the refusal. The first such canvas decides, and a project names it.
      if (status === 'terminal') continue
      return kind === 'canvas' ? refusal(status, AT_WORK.canvas) : refusal(status, `画布“${title}”：${AT_WORK.project}`)
    }

    work.enter('reading', 0)
    const canvasPaths = snapshots.map(({ copyPath }) => copyPath)
    const assembly = await work.run('assembleCanvases', {
      kind,
      ownerRoot,
      storageKind,
      assemblyRoot: folder,
      canvasPaths,
    })
    // Gives the progress its total: frames of 300 and 700 bytes and one without a length make
    // 1000. The metadata of a project is added later and is not counted.
    const sizes = assembly.frames.map((frame) => ('byteLength' in frame ? Number(frame.byteLength) : 0))
    work.enter(
      'copying',
      sizes.reduce((sum, size) => sum + size, 0),
    )
    const manifest = manifestFor(request, assembly, canvasPaths.length)
    const written = await work.run('writePackage', tempPath, manifest, assembly.referencedPaths)
    work.enter('checking', 0)
    // Handed to the commit so that the target can be compared with the chosen one at that point,
    // long after it was consumed. A file that appeared meanwhile then stops the export.
    const verifyTarget = () => void capabilities.verifyConsumed(chosen)
    await committer.commit(work, { transactionId, tempPath, finalPath, written, verifyTarget })
    const { packageId } = written
    return { ok: true, status: 'exported', outputName: basename(finalPath), packageId, recoveryId: transactionId }
  } catch (error) {
    // Undo comes first because its result picks the status: 'recovery-required' tells the caller
    // that something may still have to be settled under this id.
    const isUndone = await committer.undo(work, transactionId)
    // The place of the error is read from the copied canvas, so this must happen before the
    // finally block removes the folder.
    const sentence = packageSentence(error, FAILED[kind], findPlace(kind, error))
    return refusal(isUndone ? 'write-failed' : 'recovery-required', sentence, transactionId)
  } finally {
    end?.()
    if (target) capabilities.complete(target)
    // Waits for the work to end before its folder is deleted, so that no step still uses the
    // copies.
    await work.end()
    if (folder) removeWorkFolder(folder)
  }
}
