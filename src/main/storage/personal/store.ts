import { join } from 'node:path'
import { matches, UUID_V4_PATTERN } from '#shared/kit/records.ts'
import type { ReadMemory } from '../grants/identity/read-memory.ts'
import type { CanvasEvidence } from '../projects/canvases/canvas-jobs.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'

/** The two places that every transaction touches. All state is on disk, so this is all that an operation needs. */
export interface PersonalStore {
  /** Holds one folder for each canvas, named by its id. */
  readonly personalParentPath: string
  /** Holds the central ledger. */
  readonly userDataPath: string
  readonly now: () => number
  /** The last strict read of each canvas file. Losing it only costs time. */
  readonly strictReads: ReadMemory<CanvasEvidence>
  /** Transactions that wait for their files: no recovery may meet one halfway. */
  readonly running: Set<string>
}

export const isUuidV4 = (value: unknown): value is string => matches(value, UUID_V4_PATTERN)

/** The root that an id names, whether or not it exists; null for anything that is no canvas id. */
export function expectedDeleteRoot(store: Pick<PersonalStore, 'personalParentPath'>, canvasId: unknown): string | null {
  return isUuidV4(canvasId) ? join(store.personalParentPath, canvasId) : null
}

/** Runs blocking work under the root's lease, or answers `whenBusy` without waiting. */
export function withRootLease<Answer, Busy>(
  rootPath: string,
  label: string | undefined,
  whenBusy: Busy,
  work: () => Answer,
): Answer | Busy {
  const lease = tryAcquireCanonicalObjects([rootPath], label)
  if (!lease) return whenBusy
  try {
    return work()
  } finally {
    lease.release()
  }
}
