import type { WorkflowHeader, WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { type FileIdentity, sameIdentity } from '#main/platform/files/owned-paths.ts'
import { createReadMemory } from '#main/storage/grants/identity/read-memory.ts'
import { snapshotsMatch } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageSnapshot, SenderEvent } from '#main/storage/grants/types.ts'
import type { AssistantOwnedContext } from '#main/storage/grants/work/assistant-scope.ts'
import { openStrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'

export const MAX_CANVAS_BYTES = 8_388_608
const REMEMBERED_FILES = 8

export type CanvasFileStorage = Pick<
  CanvasStorageRuntime,
  'resolveCurrentAssistantOwnedContext' | 'resolveStorageIdentity' | 'storageSnapshot'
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
  const isOwn = context.storageKind === 'personal' ? fileName === context.workflowFileName : id === context.canvasId
  if (!isOwn || !sameIdentity(identity, snapshot.primaryIdentity)) fail()
}

/** Null when `read` throws. It calls `assertUnmoved` once it has read. */
function atCanvasFile<Result>(
  storage: CanvasFileStorage,
  page: SenderEvent,
  scope: RunScope,
  read: (place: CanvasPlace, assertUnmoved: () => void) => Result,
): Result | null {
  function locate(): CanvasPlace {
    const context = storage.resolveCurrentAssistantOwnedContext(page, canvasScopeOf(scope))
    return { context, snapshot: storage.storageSnapshot(storage.resolveStorageIdentity(context)) }
  }
  return orNull(() => {
    const place = locate()
    if (Number(place.snapshot.primaryIdentity.size) > MAX_CANVAS_BYTES) return fail()
    return read(place, () => {
      const now = locate()
      const isSame = canonicalJson(now.context) === canonicalJson(place.context)
      if (!isSame || !snapshotsMatch(now.snapshot, place.snapshot)) fail()
    })
  })
}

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

/** The same for what follows from the file alone: as long as the file stays as it is, it is not read again. */
export function createSavedFactsReader<Facts>(storage: CanvasFileStorage, factsOf: (canvas: SavedCanvas) => Facts) {
  const memory = createReadMemory<{
    readonly facts: Facts
    readonly fileDigest: string
    readonly header: WorkflowHeader
    readonly identity: FileIdentity
  }>(REMEMBERED_FILES)

  return (page: SenderEvent, scope: RunScope): (CanvasPlace & { readonly facts: Facts }) | null =>
    atCanvasFile(storage, page, scope, (place, assertUnmoved) => {
      const { primaryDigest, primaryPath } = place.snapshot
      const known = memory.recall(primaryPath)
      if (known?.fileDigest === primaryDigest) {
        assertOwnFile(place, known.header, known.identity)
        assertUnmoved()
        return memory.recall(primaryPath) === known ? { ...place, facts: known.facts } : fail()
      }
      const read = readFile(place, assertUnmoved, (canvas, identity) => {
        const { fileDigest, payload } = canvas
        return { facts: factsOf(canvas), fileDigest, header: payload.workflow, identity }
      })
      memory.remember(primaryPath, read.identity, read)
      return { ...place, facts: read.facts }
    })
}
