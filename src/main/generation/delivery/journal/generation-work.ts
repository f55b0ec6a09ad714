import { asRecord, isRecord } from '#shared/kit/values.ts'
import { MAX_DOCUMENT_BYTES, readJournalBytes } from './pending-document.ts'

/** "damaged": no ordinary file, too large or not JSON. "malformed": JSON without a list of entries. */
export type GenerationWork = 'settled' | 'active' | 'damaged' | 'malformed'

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
