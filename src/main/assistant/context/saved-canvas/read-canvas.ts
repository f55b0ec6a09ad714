/*
 * Reads the saved canvas for a page and a run's scope, and lets a result out only when place and
 * file are unchanged after the reading. `locate` finds the place, `atCanvasFile` supplies a check
 * that locates it again, and `readFile` holds the file open around the caller's callback.
 * `createSavedFactsReader` adds a memory of derived facts, which `readAhead` can fill in small
 * steps so that a later synchronous `read` need not open the file.
 */
import type { WorkflowHeader, WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { atOnce, givingWay, type Steps } from '#shared/kit/steps.ts'
import { asRecord } from '#shared/kit/values.ts'
import { type FileIdentity, sameIdentity } from '#main/platform/files/owned-paths.ts'
import { createReadMemory } from '#main/storage/grants/identity/read-memory.ts'
import { snapshotsMatch } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageSnapshot, SenderEvent } from '#main/storage/grants/types.ts'
import type { AssistantOwnedContext } from '#main/storage/grants/work/assistant-scope.ts'
import { openStrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { wholePayload } from '#main/storage/projects/canvases/found-canvas.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'

export const MAX_CANVAS_BYTES = 8_388_608
const REMEMBERED_FILES = 8

export type CanvasFileStorage = Pick<
  CanvasStorageRuntime,
  'findCanvas' | 'resolveCurrentAssistantOwnedContext' | 'resolveStorageIdentity' | 'storageSnapshot'
>

export interface CanvasPlace {
  readonly context: AssistantOwnedContext
  readonly snapshot: CanvasStorageSnapshot
}

export interface SavedCanvas extends CanvasPlace {
  readonly payload: WorkflowPayload
  readonly raw: string
  readonly fileDigest: string
}

const fail = refuseBare('ASSISTANT_SAVED_CANVAS_UNAVAILABLE')

export const canvasOf = ({ payload }: SavedCanvas): CanvasDraft => asRecord(payload.draft).v2Canvas as CanvasDraft

/** Fails for the file of another canvas, and for one that was replaced since it was located. */
function assertOwnFile({ context, snapshot }: CanvasPlace, { fileName, id }: WorkflowHeader, identity: FileIdentity) {
  // A personal canvas is told by its file name, any other by the canvas id in its header. The file
  // identity must match as well, so another file put at the same path is refused even if its
  // header fits.
  const isOwn = context.storageKind === 'personal' ? fileName === context.workflowFileName : id === context.canvasId
  if (!isOwn || !sameIdentity(identity, snapshot.primaryIdentity)) fail()
}

function locate(storage: CanvasFileStorage, page: SenderEvent, scope: RunScope): CanvasPlace {
  const context = storage.resolveCurrentAssistantOwnedContext(page, canvasScopeOf(scope))
  const snapshot = storage.storageSnapshot(storage.resolveStorageIdentity(context))
  // The limit is tested on the recorded size, before this code opens the file: 8,388,608 bytes
  // pass, 8,388,609 fail.
  return Number(snapshot.primaryIdentity.size) > MAX_CANVAS_BYTES ? fail() : { context, snapshot }
}

/** Null when `read` throws. It calls `assertUnmoved` once it has read. */
function atCanvasFile<Result>(
  storage: CanvasFileStorage,
  page: SenderEvent,
  scope: RunScope,
  read: (place: CanvasPlace, assertUnmoved: () => void) => Result,
): Result | null {
  return orNull(() => {
    const place = locate(storage, page, scope)
    return read(place, () => {
      // Resolves the context anew from the page, so this catches a page that has moved to another
      // canvas as well as a file that was saved again.
      const now = locate(storage, page, scope)
      const isSame = canonicalJson(now.context) === canonicalJson(place.context)
      if (!isSame || !snapshotsMatch(now.snapshot, place.snapshot)) fail()
    })
  })
}

/**
 * `read` has to finish synchronously. If it returned a promise, the checks would run and the file
 * would be closed while its work was still going on.
 */
function readFile<Result>(
  place: CanvasPlace,
  assertUnmoved: () => void,
  read: (canvas: SavedCanvas, identity: FileIdentity) => Result,
): Result {
  const { primaryDigest, primaryPath } = place.snapshot
  const file = openStrictWorkflowFile(primaryPath, primaryDigest)
  try {
    const { digest: fileDigest, identity, payload, raw } = file
    assertOwnFile(place, payload.workflow, identity)
    const result = read({ payload, raw, fileDigest, ...place }, identity)
    // The open file is verified on both sides of `assertUnmoved`, so a change made while the place
    // is located again is looked for too. If any of the three checks throws, `result` is dropped.
    file.verify()
    assertUnmoved()
    file.verify()
    return result
  } finally {
    file.close()
  }
}

/**
 * What `read` finds in the file of the canvas that a page shows now. Null when it throws, when the page shows another
 * canvas, and when the file is too large or changes meanwhile: whoever asks can only take that as not proven.
 */
export const readSavedCanvas = <Result>(
  storage: CanvasFileStorage,
  page: SenderEvent,
  scope: RunScope,
  read: (canvas: SavedCanvas) => Result,
): Result | null => atCanvasFile(storage, page, scope, (place, assertUnmoved) => readFile(place, assertUnmoved, read))

interface ReadFacts<Facts> {
  readonly facts: Facts
  readonly fileDigest: string
  readonly header: WorkflowHeader
  readonly identity: FileIdentity
}

/** The same for what follows from the file alone: as long as the file stays as it is, it is not read again. */
export function createSavedFactsReader<Facts>(
  storage: CanvasFileStorage,
  factsOf: (canvas: Pick<SavedCanvas, 'fileDigest' | 'payload'>) => Steps<Facts>,
) {
  const memory = createReadMemory<ReadFacts<Facts>>(REMEMBERED_FILES)
  function recall({ primaryDigest, primaryPath }: CanvasStorageSnapshot): ReadFacts<Facts> | undefined {
    const known = memory.recall(primaryPath)
    // Entries are found by path, but the digest decides whether they still count. After a save
    // that takes the file from digest A to B, the entry for A is still found, does not equal B and
    // is treated as unknown; the next reading remembers B under the same path.
    return known?.fileDigest === primaryDigest ? known : undefined
  }

  return Object.freeze({
    /** Reads a new version of a large file beside everything else. When this fails, `read` finds out why. */
    async readAhead(page: SenderEvent, scope: RunScope): Promise<void> {
      try {
        const { snapshot } = locate(storage, page, scope)
        const found = recall(snapshot) ? undefined : await storage.findCanvas(snapshot.primaryPath)
        if (!found) return
        const { digest: fileDigest, header, identity } = found
        // The file may be saved during these pauses. The entry therefore carries the digest of the
        // version it was made from, and `read` uses it only if a freshly located snapshot has that
        // digest.
        const facts = await givingWay(factsOf({ fileDigest, payload: await givingWay(wholePayload(found)) }))
        memory.remember(snapshot.primaryPath, identity, { facts, fileDigest, header, identity })
      } catch {
        // The canvas may have gone meanwhile.
      }
    },

    read: (page: SenderEvent, scope: RunScope): (CanvasPlace & { readonly facts: Facts }) | null =>
      atCanvasFile(storage, page, scope, (place, assertUnmoved) => {
        const { snapshot } = place
        const known = recall(snapshot)
        if (known) {
          // No file is opened on this path, so the remembered header and identity take the place
          // of those of an open file.
          assertOwnFile(place, known.header, known.identity)
          assertUnmoved()
          // The very same entry must still be held after the check. One that was dropped or
          // replaced makes the read fail instead of giving its facts.
          return recall(snapshot) === known ? { ...place, facts: known.facts } : fail()
        }
        const read = readFile(place, assertUnmoved, (canvas, identity) => {
          const { fileDigest, payload } = canvas
          // Runs the same steps as `readAhead`, but without a pause, because the file is open and
          // the checks after it are synchronous.
          return { facts: atOnce(factsOf(canvas)), fileDigest, header: payload.workflow, identity }
        })
        // Reached only when `readFile` has passed its checks, so facts from a file that changed
        // during the reading are not remembered.
        memory.remember(snapshot.primaryPath, read.identity, read)
        return { ...place, facts: read.facts }
      }),
  })
}
