/*
 * Keeps the latest observation available to main-thread code while one callback runs.
 * `withObservation` sets it, runs the callback and clears it; in between, `verified`, `snapshot`
 * and `openWorkflow` answer from it instead of from the disk. Outside a callback, or for another
 * place, they return undefined.
 */
import { codedError } from '#shared/kit/errors.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import type { CanvasStorageLocator, GenerationLeaseContext, VerifiedStorageRecord } from '#main/storage/grants/types.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { OpenWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { type GenerationFileObservation, type ObservationLocator, storageChanged } from './observation-read.ts'

export type ObservedPlace = ObservationLocator | Pick<GenerationLeaseContext, 'kind' | 'rootPath' | 'workflowIdentity'>
export type ObservedWorkflow = Omit<OpenWorkflowFile, 'descriptor' | 'bytes'>
export type ObservationScope = ReturnType<typeof createObservationScope>

/** Of a storage context or a lease. */
export function locator(place: ObservedPlace): ObservationLocator {
  const { rootPath } = place
  if ('storageKind' in place) {
    return {
      rootPath,
      storageKind: place.storageKind,
      canvasId: place.canvasId,
      workflowFileName: place.workflowFileName,
    }
  }
  // A lease names the same facts differently, so its `kind` and workflow identity are mapped here.
  const { workflowId: canvasId, fileName: workflowFileName } = place.workflowIdentity
  return { rootPath, storageKind: place.kind, canvasId, workflowFileName }
}

/**
 * Root and storage kind must agree. Canvas id and file name are compared when given, so a place
 * without an id matches whichever canvas was seen there.
 */
function isObserved(place: CanvasStorageLocator, { snapshot }: GenerationFileObservation): boolean {
  return (
    !!place.rootPath &&
    samePath(place.rootPath, snapshot.rootPath) &&
    place.storageKind === snapshot.storageKind &&
    (['canvasId', 'workflowFileName'] as const).every((key) => !place[key] || place[key] === snapshot[key])
  )
}

/** The main thread's side: it holds what the worker saw, for one synchronous callback and never across a wait. */
export function createObservationScope() {
  // At most one observation at a time, shared by all the functions below.
  let active: GenerationFileObservation | undefined
  const activeFor = (place: CanvasStorageLocator) => (active && isObserved(place, active) ? active : undefined)

  function withObservation<Answer>(
    expected: CanvasStorageLocator | undefined,
    observation: GenerationFileObservation,
    callback: () => Answer,
  ): Answer {
    // Refuses a nested observation, a place without a file name and evidence about some other
    // canvas.
    if (active || !expected?.workflowFileName || !isObserved(expected, observation)) throw storageChanged()
    active = observation
    try {
      const answer = callback()
      if (isPending(answer)) throw codedError('GENERATION_FILE_OBSERVATION_ASYNC')
      return answer
    } finally {
      // Runs after a throw as well; otherwise each later observation would be refused as nested.
      active = undefined
    }
  }

  function snapshot(record: VerifiedStorageRecord) {
    const seen = activeFor(record)?.snapshot
    // A record may name the right canvas and still point to other files, so both paths are
    // compared too.
    const paths = ['primaryPath', 'markerPath'] as const
    return seen && paths.every((key) => samePath(record[key], seen[key])) ? seen : undefined
  }

  /** Nothing, when the caller has to read the file itself. */
  function openWorkflow(filePath: string, expectedDigest = ''): ObservedWorkflow | undefined {
    // Captured so that a handle stays bound to this very observation, even if a later one covers
    // the same file.
    const observation = active
    if (!observation?.workflow || !samePath(filePath, observation.snapshot.primaryPath)) return undefined
    // An empty digest means that the caller expects no particular content.
    if (expectedDigest && expectedDigest !== observation.workflow.digest) throw storageChanged()
    let isClosed = false
    function verify(): true {
      if (isClosed || active !== observation) throw codedError('GENERATION_FILE_OBSERVATION_EXPIRED')
      return true
    }
    return Object.freeze({ ...observation.workflow, verify, close: () => void (isClosed = true) })
  }

  return Object.freeze({
    withObservation,
    verified: (place: CanvasStorageLocator) => activeFor(place)?.verified,
    snapshot,
    openWorkflow,
  })
}
