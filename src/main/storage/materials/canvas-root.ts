import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageRuntime } from '../grants/runtime.ts'
import type { HeldSource } from '../grants/sources/source-capabilities.ts'
import type { SenderEvent, StorageGrantContext } from '../grants/types.ts'
import { ROOT_BUSY } from '../grants/work/granted-canvas.ts'
import { openStableOwnedFile, type StableFileHandle, type StableOpenOptions } from '#main/platform/files/owned-files.ts'

export type MaterialStorage = Pick<CanvasStorageRuntime, 'authority' | 'withGrantedRoot' | 'resolveOwnedSourcePath'>

/** A write does not wait for the gate. */
type GateKind = 'import' | 'read' | 'write'

/** One request of a page, and the only ways in which it reaches the files of that page's canvas. */
export interface MaterialRequest {
  readonly fields: UnknownRecord
  readonly withOwnedCanvasRoot: <Result>(
    kind: GateKind,
    work: (canvas: StorageGrantContext) => Result | Promise<Result>,
  ) => Promise<Result>
  /** The request's `sourceFilePath`, which has to lie inside the root. */
  readonly ownedSourcePath: () => string
  readonly openOwnedSource: (canvas: StorageGrantContext, options?: StableOpenOptions) => StableFileHandle
  readonly consumeDroppedSource: <Result>(canvas: StorageGrantContext, consumer: (held: HeldSource) => Result) => Result
  /** Throws once the page has left the canvas. It reads no file. */
  readonly assertCurrent: () => void
}

export function materialRequest(storage: MaterialStorage, event: SenderEvent, fields: UnknownRecord): MaterialRequest {
  const { authority } = storage
  const ownedSourcePath = () => storage.resolveOwnedSourcePath(fields.sourceFilePath, fields, event)
  const gateTerms = (kind: GateKind) => ({
    label: `material-${kind}`,
    wait: kind !== 'write',
    whenBusy: ROOT_BUSY,
    whenSwitched: '画布素材根身份在操作前发生变化。',
  })
  return Object.freeze<MaterialRequest>({
    fields,
    withOwnedCanvasRoot: (kind, work) => storage.withGrantedRoot(fields, event, gateTerms(kind), work),
    ownedSourcePath,
    openOwnedSource: ({ rootPath }, options) => openStableOwnedFile(rootPath, ownedSourcePath(), options),
    consumeDroppedSource: (canvas, consumer) =>
      authority.sources.consumeSourceCapabilityWith(canvas, fields.sourceCapabilityId, 'material-import', consumer),
    assertCurrent: () => void authority.resolveEvidenceLease(event.sender, fields.rootGrantId),
  })
}
