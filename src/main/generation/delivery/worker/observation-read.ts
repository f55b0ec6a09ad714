/*
 * Reads a canvas root from disk and condenses it into an observation: a verified record, a
 * snapshot and, on request, the parsed canvas. `observeRoot` reads once, hands the result to a
 * callback, then reads again and compares the two snapshots. The main thread can thus judge by the
 * evidence, while a change during the callback makes the whole step fail.
 */
import { join, resolve } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { asText } from '#shared/kit/values.ts'
import { readManagedCanvasMarker } from '#main/storage/grants/identity/personal-marker.ts'
import { locatorKey, snapshotsMatch, storageSnapshot } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageSnapshot, StorageKind, VerifiedStorageRecord } from '#main/storage/grants/types.ts'
import { isSingleName } from '#main/platform/files/paths.ts'
import { strictReadWorkflowFile, type StrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { getProjectMemoryLayout } from '#main/storage/projects/layout.ts'

// The worker's side of an observation: it reads a canvas root, so that the main thread can decide without reading.

export interface ObservationLocator {
  /**
   * May be relative; it is resolved before use.
   */
  readonly rootPath: string
  readonly storageKind: StorageKind
  readonly canvasId?: string
  readonly workflowFileName: string
}

export interface GenerationFileObservation {
  readonly verified: VerifiedStorageRecord
  readonly snapshot: CanvasStorageSnapshot
  readonly workflow?: StrictWorkflowFile
}

export const storageChanged = (): Error => codedError('GENERATION_EXECUTION_STORAGE_CHANGED')

const invalidLocator = () => codedError('GENERATION_FILE_OBSERVATION_INVALID')

/**
 * A personal canvas has to match its marker in both id and file name, or it counts as changed. A
 * project canvas has no such claim to compare with: its id is taken from the file that was read.
 */
function readCanvas({ storageKind, canvasId, workflowFileName }: ObservationLocator, rootPath: string) {
  if (storageKind === 'personal') {
    const { marker, markerFile, primary } = readManagedCanvasMarker(rootPath)
    if (marker.canvasId !== canvasId || marker.workflowFileName !== workflowFileName) throw storageChanged()
    return { canvasId, markerPath: markerFile, workflow: primary }
  }
  if (storageKind !== 'project') throw invalidLocator()
  const workflow = strictReadWorkflowFile(join(rootPath, workflowFileName))
  const markerPath = getProjectMemoryLayout(rootPath).projectFilePath
  return { canvasId: asText(workflow.payload.workflow.id), markerPath, workflow }
}

function readRoot(locator: ObservationLocator, withWorkflow: boolean): GenerationFileObservation {
  const { storageKind, workflowFileName } = locator
  const rootPath = resolve(locator.rootPath)
  // The name is joined to the root below, so it must be a single name and not a path that could
  // lead elsewhere.
  if (!isSingleName(asText(workflowFileName))) throw invalidLocator()
  const { canvasId, markerPath, workflow } = readCanvas(locator, rootPath)
  const place = { storageKind, canvasId, rootPath, workflowFileName }
  const verified = {
    ...place,
    locatorKey: locatorKey(place),
    markerPath,
    primaryPath: join(rootPath, workflowFileName),
    primaryDigest: workflow.digest,
  }
  // Leaving the canvas out keeps the observation small; the file has been read either way, for its
  // digest.
  return { verified, snapshot: storageSnapshot(verified), ...(withWorkflow && { workflow }) }
}

/** Whatever the callback decided is void when the root has changed by the time it returns. */
export function observeRoot<Answer>(
  locator: ObservationLocator,
  withWorkflow: boolean,
  callback: (observation: GenerationFileObservation) => Answer,
): Answer {
  const observation = readRoot(locator, withWorkflow)
  const answer = callback(observation)
  // The second read needs no canvas, since the snapshots alone are compared. If the callback
  // throws, this check is skipped and its error goes out.
  if (!snapshotsMatch(observation.snapshot, readRoot(locator, false).snapshot)) throw storageChanged()
  return answer
}
