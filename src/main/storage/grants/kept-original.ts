import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { writeScopedBytesDurable } from '#main/platform/files/scoped-files.ts'
import { MAX_WORKFLOW_FILE_BYTES } from '../projects/canvases/canvas-file.ts'
import { METADATA_FOLDER } from '../projects/layout.ts'
import type { CanvasStorageSnapshot } from './types.ts'

const readCanvasBytes = (path: string) =>
  readAndClose(openStableOrdinaryFile(path, { maxBytes: MAX_WORKFLOW_FILE_BYTES }))

/**
 * Keeps the canvas file, byte for byte, beside its backup. The name holds its digest, so no later version takes its
 * place and keeping it twice costs nothing. The caller holds the gate of the root.
 */
export function keepCanvasOriginal({ rootPath, primaryPath, workflowFileName }: CanvasStorageSnapshot): void {
  const bytes = readCanvasBytes(primaryPath)
  const backups = ensureOrdinaryOwnedDirectory(rootPath, [METADATA_FOLDER, 'backups', 'workflows'])
  const keptPath = join(backups, `${workflowFileName}.${createHash('sha256').update(bytes).digest('hex')}.original`)
  const isKept = () => linkStatusIfPresent(keptPath) !== null && readCanvasBytes(keptPath).equals(bytes)
  if (isKept()) return
  writeScopedBytesDurable(rootPath, keptPath, bytes)
  if (!isKept()) throw new Error('画布原始文件读回不一致。')
}
