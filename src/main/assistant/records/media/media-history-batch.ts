/*
 * Records one to four historical sources as a single change. Each goes through applyMediaSource on
 * a copy of the draft, and the resulting list is put back only when the last one has passed.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import type { RunReducer } from '../runs/types.ts'
import { cleanSource } from './history-sources.ts'
import { applyMediaSource, sourcesOf } from './media-sources.ts'
import { MEDIA_HISTORY_KIND } from './types.ts'

export { MEDIA_HISTORY_KIND }

const MAX_BATCH = 4
const MAX_BATCH_BYTES = 32_768

function fail(): never {
  throw new Error('HARNESS_MEDIA_HISTORY_SOURCE_INVALID')
}

/** The reducer of `harness-media-history-recorded`: the media of one message come in together or not at all. */
export const applyBatch: RunReducer = (draft, payload, cursor) => {
  const { baseVersion, sourcesJson, now } = snapshotExact(payload, ['baseVersion', 'sourcesJson', 'now'])
  const isBatch =
    baseVersion === sourcesOf(draft).version &&
    typeof sourcesJson === 'string' &&
    Buffer.byteLength(sourcesJson) <= MAX_BATCH_BYTES
  const sources: unknown = isBatch ? JSON.parse(sourcesJson) : fail()
  const isList = Array.isArray(sources) && sources.length >= 1 && sources.length <= MAX_BATCH
  if (!isList || canonicalJson(sources) !== sourcesJson) return fail()
  // A shallow copy is enough, because applyMediaSource assigns a new list instead of altering the
  // held one. If a later source throws, the draft still has its old list.
  const next = { ...draft }
  for (const [index, raw] of sources.entries()) {
    // cleanSource here accepts historical sources only, whereas applyMediaSource by itself would
    // take other schemas too.
    const sourceJson = canonicalJson(cleanSource(raw))
    // Each source raises the version by one and the next call expects that. From base version 7,
    // three sources are applied as 8, 9 and 10.
    applyMediaSource(next, { version: (baseVersion as number) + index + 1, sourceJson, now }, cursor)
  }
  draft.mainMediaSources = next.mainMediaSources
}
