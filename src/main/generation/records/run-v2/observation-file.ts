/*
 * Finds the execution observation of a run, taking the one in its submission state first and
 * falling back to a stored document. The fallback looks up an entry by a digest of the run's
 * identity, gives it the state's observation time, and validates it against the known task. A
 * result is returned only if its status then equals the state's. The caller's guard runs before
 * either source is used and again after the document is read.
 */
import { join } from 'node:path'
import { sha256 } from '#primitives'
import { errorCode } from '#shared/kit/errors.ts'
import { canonical, exact, fail, parse, sha } from '#shared/models/protocols/run-v2/core.ts'
import type { ExecutionObservation } from '#shared/models/protocols/run-v2/replies.ts'
import { list } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { openStableOwnedFile } from '#main/platform/files/owned-files.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import * as observations from './observation.ts'
import { sameJson } from './request.ts'
import { knownTask } from './submission-events.ts'
import type { SubmissionState } from './submission-state.ts'

// Runs recorded before observations moved into the submission state have theirs in a file of the root. It is only read.

export const MAX_BYTES = 524_288

const SCHEMA = 'generation-execution-observations-v1'
const MAX_ENTRIES = 128

export interface ObservedRow {
  readonly target: object
  readonly approval?: unknown
  readonly state: SubmissionState
}

/**
 * The approved quote is part of the key, so an entry stored for the same request under another
 * quote is not found.
 */
export function binding({ target, state }: ObservedRow): string {
  const { accountDigest, prepared, approvedQuoteDigest } = state
  return sha256(canonical({ target, accountDigest, requestDigest: prepared.requestDigest, approvedQuoteDigest }))
}

function readDocument(rootPath: string): unknown {
  try {
    const file = openStableOwnedFile(rootPath, join(rootPath, METADATA_FOLDER, `${SCHEMA}.json`), {
      maxBytes: MAX_BYTES,
    })
    try {
      const document = parse(file.readBytes(), MAX_BYTES)
      // Verification comes after the bytes are read and before the document is handed on; the file
      // is closed even if either step throws.
      file.verify()
      return document
    } finally {
      file.close()
    }
  } catch (error) {
    // A missing file counts as an empty store, so the lookup ends in null. Other errors are passed
    // on.
    if (errorCode(error) === 'ENOENT') return { schema: SCHEMA, entries: [] }
    throw error
  }
}

function readEntries(rootPath: string): ReadonlyMap<string, unknown> {
  const broken = () => fail('EXECUTION_OBSERVATION_STORE')
  const document = exact(readDocument(rootPath), ['schema', 'entries'])
  if (document.schema !== SCHEMA) broken()
  const entries = list(
    document.entries,
    { max: MAX_ENTRIES },
    (entry) => exact(entry, ['binding', 'observation']),
    broken,
  )
  const byBinding = new Map(entries.map((entry) => [sha(entry.binding), entry.observation]))
  // Entries with the same binding collapse in the map: two of them give size 1 against length 2,
  // and the whole store is refused.
  return byBinding.size === entries.length ? byBinding : broken()
}

export function open(rootPath: string, guard: (kind: 'read') => unknown) {
  function get(row: ObservedRow): ExecutionObservation | null {
    const { state } = row
    const { status } = state
    if (!row.approval || !state.ack || !status) return null
    // The guard's answer is ignored, so it can stop the read only by throwing.
    guard('read')
    if (state.observation) return observations.fromState(state)
    const stored = asRecord(readEntries(rootPath).get(binding(row)))
    guard('read')
    const storedStatus = asRecord(stored.status)
    // This also covers a run with no entry, whose stored revision is undefined.
    if (storedStatus.revision !== status.revision) return null
    if (!state.dispatched || !state.approvedQuoteDigest) fail('EXECUTION_OBSERVATION_OWNER')
    // A later read of the same revision carries a later time.
    const observation = observations.clean(
      { ...stored, status: { ...storedStatus, observedAt: status.observedAt } },
      ...knownTask(state),
    )
    // The time was made equal above, so a difference here means that one revision has two
    // contents.
    return sameJson(observation.status, status) ? observation : fail('EXECUTION_OBSERVATION_STALE')
  }
  return Object.freeze({ get })
}
