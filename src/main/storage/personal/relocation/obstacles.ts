/*
 * Looks for the first thing that would stop a personal root from moving: canvas by canvas in
 * folder order, then the root as a whole. Each canvas is read strictly and its required files are
 * tested, and the pending-work check runs last. The search ends at the first obstacle, so a caller
 * that has dealt with one has to ask again; null means that none was found.
 */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { orNull } from '#shared/kit/records.ts'
import { asText } from '#shared/kit/values.ts'
import { readManagedCanvasMarker, readManagedCanvasMarkerMetadata } from '../../grants/identity/personal-marker.ts'
import { managedCanvasRecordFromVerifiedRoot } from '../lifecycle/canvas-record.ts'
import { namesUnmovableFile } from './references.ts'
import { assertNoPendingWork, canvasFolderNames } from './root-canvases.ts'

/** What the user has to put right before a personal root can be moved. */
export type RelocationObstacle =
  | { readonly kind: 'damaged-canvas'; readonly title: string; readonly folderName: string }
  | { readonly kind: 'missing-material'; readonly title: string }
  | { readonly kind: 'pending-work' }

function obstacleIn(root: string, folderName: string): RelocationObstacle | null {
  const folder = join(root, folderName)
  const canvas = orNull(() => readManagedCanvasMarker(folder))
  if (!canvas) {
    // The strict read has failed here, so the title comes from the metadata alone. That read may
    // fail as well, and then folderName still tells which canvas is meant.
    const title = asText(orNull(() => readManagedCanvasMarkerMetadata(folder).marker.title))
    return { kind: 'damaged-canvas', title, folderName }
  }
  if (!namesUnmovableFile(canvas.primary.payload, canvas.rootPath)) return null
  return { kind: 'missing-material', title: managedCanvasRecordFromVerifiedRoot(canvas).title }
}

/** The move's own proofs would refuse each of these too, but some only after everything has been copied. */
export async function findRelocationObstacle(root: string): Promise<RelocationObstacle | null> {
  for (const folderName of canvasFolderNames(root)) {
    const obstacle = obstacleIn(root, folderName)
    if (obstacle) return obstacle
    await nextTurn()
  }
  // Every failure of the check is taken as pending work, so a damaged generation journal gets this
  // answer too.
  try {
    assertNoPendingWork(root)
    return null
  } catch {
    return { kind: 'pending-work' }
  }
}
