/*
 * Copies a file dropped on a canvas into the artifacts of that canvas and answers with the new
 * path, plus the parsed content for a document. The work has three stages: `admit` runs while the
 * canvas root is held and does the checks, the reservation and the opening of both ends; `copy`
 * moves the bytes; `importMaterial` then commits the reservation. The source handle and the
 * reservation go into one disposal store, which is emptied on success and failure alike.
 */
import { extname } from 'node:path'
import { type ImportedMaterial, type MaterialType, SUPPORTED_MATERIAL_TYPES } from '#shared/bridge/materials.ts'
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { DOCUMENT_EXTENSIONS } from '#shared/media/document-extensions.ts'
import { asText, isOneOf, trimmedText } from '#shared/kit/values.ts'
import type { HeldSource } from '../grants/sources/source-capabilities.ts'
import type { StorageGrantContext } from '../grants/types.ts'
import { openStableOrdinaryFile, type StableFileHandle } from '#main/platform/files/owned-files.ts'
import { createImportTarget } from '../projects/artifacts/artifact-writes.ts'
import type { ExactTarget } from '../projects/artifacts/exact-target.ts'
import { DOCUMENT_TOO_LARGE, MAX_DOCUMENT_BYTES, parseDocumentBytes } from '../user-files/document-text.ts'
import type { MaterialRequest } from './canvas-root.ts'
import { copyHeldFile } from './held-file.ts'
import type { ImportBudget, Reservation } from './import-budget.ts'

interface Import {
  readonly request: MaterialRequest
  readonly type: MaterialType
  readonly budget: ImportBudget
  readonly held: DisposalStore
}

/** Checked, counted and given its name; the bytes have yet to be copied. */
interface AdmittedImport extends Pick<ImportedMaterial, 'document'> {
  readonly source: StableFileHandle
  readonly reservation: Reservation
  readonly target: ExactTarget
}

function readDocument(source: StableFileHandle): ImportedMaterial['document'] {
  if (source.size > MAX_DOCUMENT_BYTES) throw new Error(DOCUMENT_TOO_LARGE)
  return parseDocumentBytes(source.canonicalPath, source.readBytes())
}

function admit(
  { request, type, budget, held }: Import,
  canvas: StorageGrantContext,
  dropped: HeldSource,
): AdmittedImport {
  const { canonicalPath, stable } = dropped
  // Runs before the budget is asked, so an empty 'a.pdf' is refused for its format and not for its
  // size. 'b.TXT' is looked up as 'txt'.
  if (type === 'document' && !isOneOf(extname(canonicalPath).slice(1).toLowerCase(), DOCUMENT_EXTENSIONS)) {
    throw new Error('暂不支持此文档格式。')
  }
  const reservation = budget.reserveMaterialImport(`${canvas.ownerId}:${canvas.grantId}`, canvas.rootPath, stable.size)
  // Registered at once, so that a failure in a later step gives the reserved bytes back.
  held.add(reservation.release)
  // The dropped file's own handle is closed when this returns. It proves that the second one holds the same file.
  const source = openStableOrdinaryFile(canonicalPath)
  held.add(source.close)
  stable.verify()
  // Parsing comes before the target is created, so a document that cannot be parsed fails while
  // there is no target to abandon.
  const document = type === 'document' ? readDocument(source) : undefined
  const displayName = asText(request.fields.fileName) || dropped.fileName
  // Keep this step last: `admit` has no cleanup for the target, which is abandoned in the `catch`
  // of `copy`.
  const target = createImportTarget({ projectFolderPath: canvas.rootPath }, canonicalPath, type, displayName)
  return { source, reservation, document, target }
}

/** The gate is free during the copy, so that the canvas can be saved meanwhile. Leaving the canvas stops it. */
async function copy(request: MaterialRequest, { source, target }: AdmittedImport): Promise<string> {
  function beforePiece(): void {
    request.assertCurrent()
    target.assertFolder()
  }
  try {
    const terms = { whenReadShort: '导入素材读取不完整。', whenWriteShort: '画布产物写入不完整。', beforePiece }
    await copyHeldFile(source, target.descriptor, terms)
    // The root is taken again for this short step alone, to finish the target with the size that
    // the source had when it was opened.
    return await request.withOwnedCanvasRoot('import', () => target.finish(Number(source.size)))
  } catch (error) {
    // The caller sees whatever `abandon` returns for the error, not necessarily the error itself.
    throw target.abandon(error)
  }
}

export async function importMaterial(request: MaterialRequest, budget: ImportBudget): Promise<ImportedMaterial> {
  const type = trimmedText(request.fields.assetType).toLowerCase()
  if (!isOneOf(type, SUPPORTED_MATERIAL_TYPES)) throw new Error('不支持的素材类型。')
  const held = createDisposalStore()
  try {
    const admitted = await request.withOwnedCanvasRoot('import', (canvas) =>
      request.consumeDroppedSource(canvas, (dropped) => admit({ request, type, budget, held }, canvas, dropped)),
    )
    const filePath = await copy(request, admitted)
    // Committed only once the file is finished, so a failed import adds nothing to the session
    // total. The release in `finally` then finds the reservation gone and leaves the total alone.
    admitted.reservation.commit()
    return admitted.document ? { filePath, document: admitted.document } : { filePath }
  } finally {
    held.dispose()
  }
}
