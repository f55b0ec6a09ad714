import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { isNetworkPath, samePath } from '#main/platform/files/paths.ts'
import {
  managedMarkerPath,
  readManagedCanvasMarkerMetadata,
  readManagedPrimary,
} from '../../grants/identity/personal-marker.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { relocateReference } from '../../projects/roots/relocated-payload.ts'
import { isPresent, writeJsonDurable } from '../journal/durable-json.ts'
import { ledgersOfCanvas, readLedgerRecords, rootPathHash, writeCentralLedger } from '../journal/ledger.ts'
import { MUTATION_KINDS, targetCanvasId } from '../journal/record-shapes.ts'
import { assertDeleteTombstoneFormat, getDeleteTombstoneDirectory } from '../journal/tombstone-format.ts'
import { movedPayload } from '../relocation/references.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import { sweepAnchors } from './leftovers.ts'
import { repairPersonalMutationLedger } from './mutation-repair.ts'

// A canvas whose folder was moved still names the old place: in its records, for itself and for its files. Its project
// record is changed last, so whatever was cut off is done again.

/** What is still at its old place was copied and not moved: the copy is none of the application's making. */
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
function nameFilesHere(rootPath: string): void {
  const { marker, markerFile } = readManagedCanvasMarkerMetadata(rootPath, { isMoved: true })
  const { workflowFileName } = marker
  const primary = orNull(() => strictReadWorkflowFile(join(rootPath, workflowFileName)))
  if (primary?.payload.workflow.fileName !== workflowFileName) return
  const payload = movedPayload(primary.payload, rootPath)
  const { digest } = writeWorkflowPayloadDurable(rootPath, workflowFileName, payload)
  writeJsonDurable(markerFile, { ...marker, primaryDigest: digest })
}

/** The caller holds the root's lease. False for a folder that is no moved canvas. */
function settle(store: PersonalStore, rootPath: string): boolean {
  const metadata = orNull(() => readManagedCanvasMarkerMetadata(rootPath, { isMoved: true }))
  const earlier = asText(metadata?.project.projectPath)
  if (!metadata || samePath(earlier, rootPath) || isThere(managedMarkerPath(earlier))) return false
  const { canvasId } = metadata.marker
  const project = { ...metadata.project, projectPath: rootPath }
  const enter = () => writeJsonDurable(getProjectMemoryLayout(rootPath).projectFilePath, project)
  const isOpen = () => readLedgerRecords(store.userDataPath).some((record) => targetCanvasId(record) === canvasId)

  pointRecordsHere(store, dirname(earlier))
  const isBeingDeleted = pointDeletesHere(store).includes(canvasId)
  if (isOpen() || isBeingDeleted) {
    // What was cut off is settled by what the files hold, so they must not change before.
    enter()
    for (const record of ledgersOfCanvas(store.userDataPath, canvasId, MUTATION_KINDS))
      ignoringFailure(() => repairPersonalMutationLedger(store, record))
    if (!isOpen() && !isBeingDeleted) nameFilesHere(rootPath)
    return true
  }
  const openIds = new Set(readLedgerRecords(store.userDataPath).map(({ transactionId }) => transactionId))
  sweepAnchors(rootPath, openIds, () => readManagedPrimary(metadata).digest)
  nameFilesHere(rootPath)
  enter()
  return true
}

/** False for a folder that is no moved canvas, or that is in use. Throws when it cannot be written to. */
export const settleMovedCanvas = (store: PersonalStore, rootPath: string): boolean =>
  withRootLease(rootPath, 'managed-canvas-recovery', false, () => settle(store, rootPath))
