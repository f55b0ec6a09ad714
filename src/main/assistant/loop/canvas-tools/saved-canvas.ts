/*
 * Reads the stored file behind the canvas of a page and refuses it once its place is no longer the
 * one first seen. Each capture fixes a context and an origin snapshot; the readback's methods take
 * fresh snapshots and compare them with that origin. `settled` is meant to be awaited first: it
 * waits for a running save and loads a large file into memory. `read` then takes the payload from
 * that memory or opens the file strictly. The memory belongs to the owner and is shared by its
 * captures.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import { givingWay } from '#shared/kit/steps.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { MessageEvent } from '#desktop/host.ts'
import type { WorkflowHeader, WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { sameRootFolder, snapshotsMatch } from '#main/storage/grants/identity/snapshot.ts'
import { createReadMemory } from '#main/storage/grants/identity/read-memory.ts'
import { generationWorkflowScopeKey } from '#main/storage/grants/identity/workflow-identity.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageSnapshot } from '#main/storage/grants/types.ts'
import { openStrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { wholePayload } from '#main/storage/projects/canvases/found-canvas.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { CanvasEnvironment, CanvasReadback } from './broker.ts'

const MAX_READBACK_BYTES = 8_388_608
/** More than one change ever adds. */
const ROOM_BYTES = 524_288

/** Below this a read takes a few milliseconds. */
const LARGE_BYTES = 262_144

const SAVE_MS = 10_000
const SAVE_CHECK_MS = 20

export interface ReadbackStorage extends Pick<
  CanvasStorageRuntime,
  'findCanvas' | 'resolveCurrentAssistantOwnedContext' | 'resolveStorageIdentity' | 'storageSnapshot'
> {
  readonly authority: Pick<CanvasStorageRuntime['authority'], 'isBeingWritten'>
}

/** Ties a run to the file of the canvas that a page shows now. It only reads, and never leaves the main process. */
export type CaptureReadback = (
  event: Pick<MessageEvent, 'sender'>,
  scope: CanvasScope & Partial<RunScope>,
) => CanvasReadback

function fail(): never {
  throw new Error('HARNESS_CANVAS_ORIGINAL_FILE_UNAVAILABLE')
}

/** The same place in the same folder. A save may replace both files, and folders inside come and go. */
function isSamePlace(now: CanvasStorageSnapshot, origin: CanvasStorageSnapshot): boolean {
  const facts = ['rootPath', 'primaryPath', 'markerPath', 'storageKind', 'canvasId', 'workflowFileName'] as const
  return sameRootFolder(now, origin) && facts.every((fact) => now[fact] === origin[fact])
}

export function createHarnessCanvasFileOwner(storage: ReadbackStorage): CaptureReadback {
  const memory = createReadMemory<WorkflowPayload>(4)

  return (event, scope) => {
    const context = storage.resolveCurrentAssistantOwnedContext(event, canvasScopeOf(scope))
    const { storageKind, canvasId, workflowFileName } = context
    const snapshot = () => storage.storageSnapshot(storage.resolveStorageIdentity(context))
    // Taken when the capture is made, not at the first read, so a canvas that moves in between is
    // noticed.
    const origin = snapshot()

    function check(): CanvasStorageSnapshot {
      const now = snapshot()
      return isSamePlace(now, origin) ? now : fail()
    }

    // Personal canvases are told apart by file name, all others by the id within the file.
    const isOwn = ({ id, fileName }: WorkflowHeader) =>
      storageKind === 'personal' ? fileName === workflowFileName : id === canvasId

    /** A large file is read beside everything else, before somebody asks for it. `read` says what is wrong with it. */
    async function readAhead(): Promise<void> {
      const { primaryDigest, primaryIdentity, primaryPath } = check()
      // A file of 100,000 bytes is left to `readFile`; one of 300,000 is loaded here, unless it is
      // remembered already.
      const size = Number(primaryIdentity.size)
      if (size < LARGE_BYTES || size > MAX_READBACK_BYTES || memory.recall(primaryPath)) return
      const found = await storage.findCanvas(primaryPath)
      // The file may be replaced between the snapshot and this read. Then digest or identity
      // differ, and nothing is remembered.
      const isCurrent = found?.digest === primaryDigest && sameIdentity(found.identity, primaryIdentity)
      if (isCurrent && isOwn(found.header)) {
        memory.remember(primaryPath, found.identity, await givingWay(wholePayload(found)))
      }
    }

    function readFile({ primaryPath, primaryDigest, primaryIdentity }: CanvasStorageSnapshot): WorkflowPayload {
      // Skips the strict opening below; the comparison of snapshots in `read` applies to a
      // remembered payload too.
      const known = memory.recall(primaryPath)
      if (known) return known
      const file = openStrictWorkflowFile(primaryPath, primaryDigest)
      try {
        // Holds the opened file against the snapshot, so another file put at the same path is
        // refused even if its content is equal.
        if (!sameIdentity(file.identity, primaryIdentity) || !isOwn(file.payload.workflow)) fail()
        // Comes before the payload is remembered: a file that fails here leaves nothing behind for
        // later reads.
        file.verify()
        const payload = deepFreeze(file.payload)
        memory.remember(primaryPath, file.identity, payload)
        return payload
      } finally {
        file.close()
      }
    }

    return Object.freeze<CanvasReadback>({
      async settled() {
        // Counts the pauses, not the clock: at most 10,000 / 20 = 500 of them. After that it goes
        // on even if the save still runs.
        for (let waited = 0; storage.authority.isBeingWritten(origin.rootPath) && waited < SAVE_MS;) {
          await pause(SAVE_CHECK_MS)
          waited += SAVE_CHECK_MS
        }
        // Reading ahead only saves time, so its failure must not make `settled` reject.
        await readAhead().catch(() => {})
      },
      isReadable: () => Number(check().primaryIdentity.size) <= MAX_READBACK_BYTES,
      // The limit is 8,388,608 - 524,288 = 7,864,320 bytes. A file of 8,000,000 bytes can thus be
      // read but has no room for a change.
      hasRoom: () => Number(check().primaryIdentity.size) <= MAX_READBACK_BYTES - ROOM_BYTES,
      environment(): CanvasEnvironment {
        const { rootPath } = check()
        const workflowScopeKey = generationWorkflowScopeKey(context)
        return Object.freeze({ rootPath, storageKind, canvasId, workflowFileName, workflowScopeKey })
      },
      read() {
        // The snapshots before and after enclose the read; a save that lands in between makes them
        // differ, and the payload is withheld.
        const before = check()
        if (Number(before.primaryIdentity.size) > MAX_READBACK_BYTES) fail()
        const payload = readFile(before)
        return snapshotsMatch(before, check()) ? payload : fail()
      },
    })
  }
}
