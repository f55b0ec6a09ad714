/*
 * Turns a copied personal root into one that names its own place, then proves that its content is
 * still the same. Pending work in the source is refused first. Each canvas folder in the target is
 * then matched by name to its source, rewritten and read back strictly. The index is written from
 * those fresh records, and a snapshot of the whole target ends the run. Any failed check throws,
 * which can leave the target partly rewritten.
 */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { asList, asText, type UnknownRecord } from '#shared/kit/values.ts'
import {
  type ManagedCanvasMetadata,
  managedMarkerPath,
  readManagedCanvasMarker,
  readManagedCanvasMarkerMetadata,
} from '../../grants/identity/personal-marker.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { readJsonObjectOrThrow, strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { writeJsonDurable } from '../journal/durable-json.ts'
import { managedCanvasRecordFromVerifiedRoot } from '../lifecycle/canvas-record.ts'
import { writeIndex } from '../lifecycle/canvas-roots.ts'
import type { AssistantDataPort } from './assistant-business.ts'
import { rewriteOwnedReferences } from './references.ts'
import { assertNoPendingWork, canvasFolderNames, ensure, ordinaryFolder } from './root-canvases.ts'
import { type PersonalRootBusiness, snapshotPersonalRootBusiness } from './root-snapshot.ts'

export interface PublishedRoot {
  readonly sourceRoot: string
  readonly targetRoot: string
  readonly expectedBusinessDigest?: string
  readonly assistantData?: AssistantDataPort
}

/**
 * Runs before anything is written. The project file must still name the source folder, so a canvas
 * that has already been rebound is refused on a second run.
 */
function isCopyOf(source: ManagedCanvasMetadata, marker: UnknownRecord, project: UnknownRecord): boolean {
  const files = asList(project.workflowFiles)
  return (
    (['canvasId', 'workflowFileName', 'primaryDigest'] as const).every((key) => marker[key] === source.marker[key]) &&
    project.version === 1 &&
    samePath(asText(project.projectPath), source.rootPath) &&
    files.length === 1 &&
    files[0] === source.marker.workflowFileName
  )
}

async function rebindCanvas(source: ManagedCanvasMetadata, target: string): Promise<void> {
  const { workflowFileName, primaryDigest } = source.marker
  const { projectFilePath } = getProjectMemoryLayout(target)
  const marker = readJsonObjectOrThrow(managedMarkerPath(target), '个人画布标记')
  const project = readJsonObjectOrThrow(projectFilePath, '兼容项目标记')
  ensure(
    isCopyOf(source, marker, project),
    'CANVAS_IDENTITY',
    'copied personal Canvas identity differs before rebinding',
  )
  // The digest comes from the source marker, which ties the rewrite to the version that the source
  // vouches for.
  const copied = strictReadWorkflowFile(join(target, workflowFileName), primaryDigest)
  const payload = await rewriteOwnedReferences(copied.payload, source.rootPath, target)
  // Twice: the first write backs up the copied file, and a backup that names the old place could never be restored.
  writeWorkflowPayloadDurable(target, workflowFileName, payload)
  const { digest } = writeWorkflowPayloadDurable(target, workflowFileName, payload)
  writeJsonDurable(projectFilePath, { ...project, projectPath: target })
  // The marker goes last because it needs the digest that the second payload write returned. With
  // the digest it was copied with, it would describe the file as it was before the rewrite.
  writeJsonDurable(managedMarkerPath(target), { ...marker, primaryDigest: digest })
}

/** Makes a fresh copy of a personal root its own: every canvas names its files in the new place. The source is only read. */
export async function preparePersonalRootForTarget(published: PublishedRoot): Promise<PersonalRootBusiness> {
  const { assistantData, expectedBusinessDigest } = published
  const [sourceRoot, targetRoot] = [ordinaryFolder(published.sourceRoot), ordinaryFolder(published.targetRoot)]
  const sourceNames = new Set(canvasFolderNames(sourceRoot))
  assertNoPendingWork(sourceRoot)
  const rebound = []
  for (const name of canvasFolderNames(targetRoot, 'published personal root')) {
    ensure(sourceNames.has(name), 'CANVAS_SET', 'published personal root contains an unknown Canvas')
    await rebindCanvas(readManagedCanvasMarkerMetadata(join(sourceRoot, name)), join(targetRoot, name))
    // Read after the rebinding, so the index entry describes the rewritten canvas and not its
    // source.
    rebound.push(managedCanvasRecordFromVerifiedRoot(readManagedCanvasMarker(join(targetRoot, name))))
    await nextTurn()
  }
  // Folder names are unique and each one was found in the source, so equal counts prove equal
  // sets. With A and B in the source and only A in the target, 1 is compared with 2 and the copy
  // is refused.
  ensure(rebound.length === sourceNames.size, 'CANVAS_SET', 'published personal Canvas set is incomplete')
  writeIndex({ personalParentPath: targetRoot, now: Date.now }, rebound)

  const business = await snapshotPersonalRootBusiness(targetRoot, { requireTerminal: true, assistantData })
  // The digest leaves out where the root lies, so one taken from the source can be compared here.
  // Without an expected digest the snapshot is returned uncompared.
  ensure(
    !expectedBusinessDigest || business.businessDigest === expectedBusinessDigest,
    'BUSINESS_CHANGED',
    'personal Canvas or assistant business readback differs after rebinding',
  )
  return business
}
