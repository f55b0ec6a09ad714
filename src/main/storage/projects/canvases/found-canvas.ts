import { entryStatus } from '../managed-paths.ts'
import type { FoundCanvas } from '../storage-needs.ts'
import type { CanvasPlace } from './canvas-jobs.ts'
import type { CanvasWorker } from './canvas-worker.ts'
import { unpackCanvas } from './packed-canvas.ts'

/**
 * A strict read for a page that is about to show the canvas. With a `place`, references to files of its earlier places
 * lead to the present one.
 */
export async function findCanvas(
  { jobsFor }: Pick<CanvasWorker, 'jobsFor'>,
  filePath: string,
  place?: CanvasPlace,
): Promise<FoundCanvas> {
  const read = await jobsFor(Number(entryStatus(filePath)?.size ?? 0))('readForPage', filePath, place)
  return { ...read, payload: unpackCanvas(read) }
}
