/*
 * Counts the nodes of a saved canvas from its marker and canvas file, read under one gate for the
 * parent and the root. A failure inside that gated read becomes `unavailable` rather than a
 * rejection.
 */
import type { CanvasInformation } from '#shared/bridge/personal-canvases.ts'
import { summarizeCanvasDraft } from '#shared/canvas/nodes/node-summary.ts'
import { readManagedCanvasMarker } from '../../grants/identity/personal-marker.ts'
import { runExclusiveCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { readUniqueDeleteTombstones } from '../journal/tombstones.ts'
import { expectedDeleteRoot, type PersonalStore } from '../store.ts'

const UNAVAILABLE = Object.freeze({ ok: false, status: 'unavailable' } as const)

/** The node counts of a canvas as it is saved. */
export async function readCanvasInformation(
  store: PersonalStore,
  canvasId: string,
  isCurrent: () => boolean = () => true,
): Promise<CanvasInformation> {
  const rootPath = expectedDeleteRoot(store, canvasId)
  if (!rootPath) return UNAVAILABLE
  const read = (): CanvasInformation => {
    // Asked after the wait for the gate, since the caller may have moved on while the read was
    // queued.
    if (!isCurrent()) return UNAVAILABLE
    const tombstones = readUniqueDeleteTombstones(store.personalParentPath)
    // A recorded delete hides the canvas even while its folder can still be read.
    if (tombstones.some((tombstone) => tombstone.canvasId === canvasId)) return UNAVAILABLE
    const { marker, primary } = readManagedCanvasMarker(rootPath)
    if (marker.canvasId !== canvasId) return UNAVAILABLE
    return { ok: true, canvasId, summary: summarizeCanvasDraft(primary.payload.draft) }
  }
  try {
    const outcome = await runExclusiveCanonicalObjects([store.personalParentPath, rootPath], read, { wait: true })
    // Not getting the gate says nothing about the canvas itself, so it has its own status.
    return outcome.acquired ? outcome.value : { ok: false, status: 'busy' }
  } catch {
    return UNAVAILABLE
  }
}
