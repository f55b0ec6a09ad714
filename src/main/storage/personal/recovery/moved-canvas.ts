import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { acquireCanonicalObjects, LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import { isNetworkPath, linkStatus, samePath } from '#main/platform/files/paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { replaceTextResponsive } from '#main/platform/files/staged-replacement.ts'
import {
  managedMarkerPath,
  readManagedCanvasMarkerMetadata,
  readManagedPrimary,
} from '../../grants/identity/personal-marker.ts'
import type { CanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { runWaiting } from '../../projects/canvases/steps.ts'
import { canvasPaths, verifiedBackupSteps, workerAccess } from '../../projects/canvases/verified-write.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { relocateReference } from '../../projects/roots/relocated-payload.ts'
import { isPresent, writeJsonDurable } from '../journal/durable-json.ts'
import { ledgersOfCanvas, readLedgerRecords, rootPathHash, writeCentralLedger } from '../journal/ledger.ts'
import { MUTATION_KINDS, targetCanvasId } from '../journal/record-shapes.ts'
import { assertDeleteTombstoneFormat, getDeleteTombstoneDirectory } from '../journal/tombstone-format.ts'
import type { PersonalStore } from '../store.ts'
import { sweepAnchors } from './leftovers.ts'
import { repairPersonalMutationLedger } from './mutation-repair.ts'

// A canvas whose folder was moved still names the old place: in its records, for itself and for its files. Its project
// record is changed last, so whatever was cut off is done again.

/** What is still at its old place was copied and not moved, and the records go on speaking of the original. */
const isThere = (path: string) => !isNetworkPath(path) && existsSync(path)

function pointRecordsHere(store: PersonalStore, earlierParent: string): void {
  const here = (path: string) => relocateReference(path, store.personalParentPath, [earlierParent])
  for (const { ledgerPath: _, ...record } of readLedgerRecords(store.userDataPath)) {
    const canvasId = targetCanvasId(record)
    if (!canvasId || record.targetPathHash !== rootPathHash(join(earlierParent, canvasId))) continue
    writeCentralLedger(store.userDataPath, {
      ...record,
      targetPathHash: rootPathHash(join(store.personalParentPath, canvasId)),
      anchorPath: here(record.anchorPath),
      finalPath: here(record.finalPath),
    })
  }
}

/** Points every delete that was cut off to where its canvas is now, and answers the ids of these canvases. */
export function pointDeletesHere({ personalParentPath: parent }: PersonalStore): string[] {
  const folder = getDeleteTombstoneDirectory(parent)
  return (isPresent(folder) ? readdirSync(folder) : []).map((name) => {
    const path = join(folder, name)
    const tombstone = asRecord(orNull(() => JSON.parse(readFileSync(path, 'utf8'))))
    const [canvasId, earlier] = [asText(tombstone.canvasId), asText(tombstone.rootPath)]
    const rootPath = join(parent, canvasId)
    if (
      isAbsolute(earlier) &&
      !samePath(earlier, rootPath) &&
      !isThere(join(getDeleteTombstoneDirectory(dirname(earlier)), name))
    ) {
      const rootIdentity = { ...asRecord(tombstone.rootIdentity), canonicalPath: rootPath }
      const moved = { ...tombstone, rootPath, rootIdentity }
      ignoringFailure(() => assertDeleteTombstoneFormat(parent, moved, path) && writeJsonDurable(path, moved))
    }
    return canvasId
  })
}

/** A canvas file that is damaged, or another's, is left for the recoveries that know about such files. */
async function nameFilesHere(worker: CanvasWorker, rootPath: string): Promise<void> {
  const { marker, markerFile } = readManagedCanvasMarkerMetadata(rootPath, { isMoved: true })
  const paths = canvasPaths(rootPath, marker.workflowFileName)
  const run = worker.jobsFor(Number(linkStatus(paths.filePath).size))
  const text = await run('moveCanvas', paths.filePath, rootPath).catch(() => null)
  if (text?.header.fileName !== marker.workflowFileName) return
  const { digest } = text
  await run('replaceFile', paths.filePath, await runWaiting(verifiedBackupSteps(paths, text, workerAccess(run))))
  await run('verifyCanvas', paths.filePath, digest)
  await replaceTextResponsive(rootPath, markerFile, prettyJson({ ...marker, primaryDigest: digest }))
}

function readMovedCanvas(rootPath: string) {
  const metadata = orNull(() => readManagedCanvasMarkerMetadata(rootPath, { isMoved: true }))
  const earlier = asText(metadata?.project.projectPath)
  return metadata && !samePath(earlier, rootPath) && { metadata, earlier }
}

/** The caller holds the root's lease. */
async function settle(store: PersonalStore, worker: CanvasWorker, rootPath: string): Promise<boolean> {
  const moved = readMovedCanvas(rootPath)
  if (!moved) return false
  const { metadata, earlier } = moved
  const { canvasId } = metadata.marker
  const { projectFilePath } = getProjectMemoryLayout(rootPath)
  const project = prettyJson({ ...metadata.project, projectPath: rootPath })
  const enter = () => replaceTextResponsive(rootPath, projectFilePath, project)
  const isOpen = () => readLedgerRecords(store.userDataPath).some((record) => targetCanvasId(record) === canvasId)

  if (!isThere(managedMarkerPath(earlier))) pointRecordsHere(store, dirname(earlier))
  const isBeingDeleted = pointDeletesHere(store).includes(canvasId)
  if (isOpen() || isBeingDeleted) {
    // What was cut off is settled by what the files hold, so they must not change before.
    await enter()
    for (const record of ledgersOfCanvas(store.userDataPath, canvasId, MUTATION_KINDS))
      ignoringFailure(() => repairPersonalMutationLedger(store, record))
    if (!isOpen() && !isBeingDeleted) await nameFilesHere(worker, rootPath)
    return true
  }
  const openIds = new Set(readLedgerRecords(store.userDataPath).map(({ transactionId }) => transactionId))
  sweepAnchors(rootPath, openIds, () => readManagedPrimary(metadata))
  await nameFilesHere(worker, rootPath)
  await enter()
  return true
}

/** False for a folder that is no moved canvas. Fails when it cannot be written to. */
export async function settleMovedCanvas(store: PersonalStore, worker: CanvasWorker, rootPath: string) {
  if (!readMovedCanvas(rootPath)) return false
  // Another listing may be at it.
  const lease = await acquireCanonicalObjects([rootPath], LONG_GATE_WAIT_MS, 'managed-canvas-recovery')
  if (!lease) return false
  try {
    return await settle(store, worker, rootPath)
  } finally {
    lease.release()
  }
}
