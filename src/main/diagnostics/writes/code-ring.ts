/*
 * Keeps a bounded list of notes in memory, the oldest leaving first. Every field is matched
 * against a narrow form on the way in, so free text is replaced by a fixed word and not stored.
 */
import { asRecord } from '#shared/kit/values.ts'

export interface StageNote {
  readonly at: number
  readonly code: string
  /** 12 digits, or "". */
  readonly digestPrefix: string
  readonly stage: string
}

const textOf = (value: unknown, form: RegExp, otherwise: string): string => {
  // Numbers are accepted as their digits, so a code of 404 is kept as "404"; any other type counts
  // as empty text.
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : ''
  return form.test(text) ? text : otherwise
}

/** The last anonymous notes of the ways on which results are delivered. Any other field of a note is dropped. */
export function createGenerationDiagnostics({ limit: given = 256 }: { readonly limit?: number } = {}) {
  // A limit of 0 or less becomes 1, and one that is no safe integer, such as 2.5, becomes 256.
  const limit = Math.max(1, Number.isSafeInteger(given) ? given : 256)
  const notes: StageNote[] = []
  return Object.freeze({
    limit,
    record(note: unknown): StageNote {
      const { code, digestPrefix, stage } = asRecord(note)
      const kept = Object.freeze({
        at: Date.now(),
        code: textOf(code, /^[A-Z0-9_]+$/, 'CLIENT_UNKNOWN'),
        digestPrefix: textOf(digestPrefix, /^[0-9a-f]{12}$/, ''),
        stage: textOf(stage, /^[a-z-]+$/, 'unknown'),
      })
      notes.push(kept)
      // One note is added per call, so removing one is enough to stay within the limit.
      if (notes.length > limit) notes.shift()
      return kept
    },
    read: (): StageNote[] => notes.map((note) => ({ ...note })),
    size: () => notes.length,
  })
}
