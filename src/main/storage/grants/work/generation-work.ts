import { asRecord, isRecord } from '#shared/kit/values.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { journalFilePath, projectRoot, type StagingRequest } from './staging-paths.ts'

// What a canvas root's journal of pending results says about running work. Its full reader belongs to the delivery.

export const MAX_DOCUMENT_BYTES = 16_777_216

/** "damaged": no ordinary file, too large or not JSON. "malformed": JSON without a list of entries. */
export type GenerationWork = 'settled' | 'active' | 'damaged' | 'malformed'

export function readJournalBytes(request: StagingRequest, maxBytes?: number): Buffer | null {
  try {
    return readAndClose(openStableOwnedFile(projectRoot(request), journalFilePath(request), { maxBytes }))
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

/** Nothing will ever happen to it again: it only keeps a paid result findable. */
function isRetainedResult(entry: unknown): boolean {
  const { phase, recoveryEnvelope } = asRecord(entry)
  return phase === 'released-pending' && isRecord(recoveryEnvelope)
}

/** Whether a result is still on its way in this root: asked before a canvas is deleted, exported or moved. */
export function readGenerationWork(rootPath: string): GenerationWork {
  try {
    const bytes = readJournalBytes({ projectFolderPath: rootPath }, MAX_DOCUMENT_BYTES)
    if (!bytes) return 'settled'
    const { entries } = asRecord(JSON.parse(bytes.toString()))
    if (!Array.isArray(entries)) return 'malformed'
    return entries.every(isRetainedResult) ? 'settled' : 'active'
  } catch {
    return 'damaged'
  }
}
