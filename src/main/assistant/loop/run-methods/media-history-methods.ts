/*
 * Finds the attachment of an earlier message, copies its bytes under the current run's scope and
 * appends a record that names them. A batch and a capture for one tool call share the same search,
 * which looks in the run itself, then in candidate runs, then in the thread's submission. Both try
 * the record on a copy of the state first, read the bytes, ask the thread for the message's proof
 * again, and append only after the bytes are written. Since other writes can land during the
 * waiting, both load the run afresh before they append.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { HistoryCapture, MediaHistoryMethods, OfEarlierMessage } from '../../records/harness/media-methods.ts'
import { harnessRuns, isHarnessRun } from '../../records/harness/owned-run.ts'
import { assertOrigin, makeSource } from '../../records/media/history-reads.ts'
import { cleanSource, fromOriginal, same } from '../../records/media/history-sources.ts'
import { applyBatch, MEDIA_HISTORY_KIND } from '../../records/media/media-history-batch.ts'
import { applyMediaSource, sourcesOf } from '../../records/media/media-sources.ts'
import { cleanMessageSource } from '../../records/media/message-sources.ts'
import { clean as cleanSubmission, sources as submissionSources } from '../../records/media/submission-media.ts'
import {
  type HarnessMediaSource,
  type HistoricalMediaSource,
  MEDIA_SOURCE_KIND,
  type MessageMediaOrigin,
  type MessageMediaSource,
} from '../../records/media/types.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunStorePorts } from '../../store/types.ts'
import { openMediaBlobsLater, readMediaBlob } from '../media/blob-store.ts'

// Brings the media of earlier messages into a run, from the run that took them first. That run is only read.

const MAX_BATCH = 4
/**
 * Counted in UTF-8 bytes and checked before parsing, so 2,048 characters of three bytes each just
 * fit.
 */
const MAX_TOOL_SOURCE_BYTES = 6_144

/** Where the bytes of an attachment lie, and the run's own record of them. */
interface Target {
  readonly source: HistoricalMediaSource
  /**
   * Either the current run or the run that took the media first. The bytes are read under this
   * scope, while new copies are written under the current run's.
   */
  readonly heldBy: RunScope
  /**
   * Asks the thread store anew on each call, so a later answer can be compared with the origin in
   * source.
   */
  readonly prove: () => Promise<MessageMediaOrigin>
}

function fail(reason: string): never {
  throw new Error(`HARNESS_MEDIA_HISTORY_${reason}`)
}

const NOT_FOUND = Object.freeze({ found: false } as const)

export function createHarnessMediaHistoryMethods(ports: RunStorePorts): MediaHistoryMethods {
  const { load, appendMutation, threadStore, ownedRoot } = ports
  const owned = harnessRuns(load, () => {
    throw new Error('HARNESS_MEDIA_SOURCE_OWNER')
  })
  const blobs = openMediaBlobsLater(ownedRoot)

  // Keeps promises by runId, so the attachments of one batch load a shared parent once. A new map
  // is made for each capture, so nothing is remembered between calls.
  type Parents = Map<string, Promise<DerivedRunState | null>>

  async function parentRun(state: DerivedRunState, runId: string, parents: Parents): Promise<DerivedRunState | null> {
    const scope = runScope({ ...state.record.scope, runId })
    // A parent that fails to load is remembered as null, like one that does not exist; the search
    // goes on without it.
    const known = parents.get(runId) ?? load(scope).catch(() => null)
    parents.set(runId, known)
    const parent = await known
    return parent && isHarnessRun(parent) ? parent : null
  }

  /** The thread keeps what was taken with a message that no run has made its own. */
  async function fromSubmission(state: DerivedRunState, proof: MessageMediaOrigin, parents: Parents) {
    const { messageId, messageDigest } = proof
    const held = await threadStore.readHarnessSubmissionMedia({ scope: threadScopeOf(state.record.scope), messageId })
    const { targetRunId } = held?.capsule ?? {}
    // Media held for the current run itself are not history, so they give an empty list, as do a
    // missing submission and a message whose digest has changed.
    if (!held || held.messageDigest !== messageDigest || targetRunId === state.record.scope.runId) return []
    const parent = await parentRun(state, targetRunId!, parents)
    const capsule = cleanSubmission(held.capsule, held.message, targetRunId!)
    // A missing parent fails here too, because its digest is then undefined. Past this line there
    // is a parent whose digest equals the capsule's.
    if (parent?.record.runDigest !== capsule.runDigest) return fail('CHANGED')
    const source = submissionSources(capsule, held.message, messageDigest).find(({ origin }) => same(origin, proof))
    return source ? [{ parent, source }] : []
  }

  async function locate(
    state: DerivedRunState,
    messageId: string,
    attachmentRefDigest: string,
    parents: Parents,
  ): Promise<Target | null> {
    const { record } = state
    const question = {
      scope: threadScopeOf(record.scope),
      messageId,
      currentMessageId: record.goal.sourceMessageId,
      attachmentRefDigest,
    }
    const ask = () => threadStore.readHarnessHistoricalMediaCandidates(question)
    const { proof, candidates } = await ask()
    const prove = async () => (await ask()).proof
    // An attachment that was brought in before is answered from the run's own record, without
    // looking at any parent. Two such records for one origin leave no way to choose, so that is an
    // error.
    const own = Object.values(sourcesOf(state).sources).filter(
      ({ schema, origin }) => schema === 'main-historical-media-source-v1' && same(origin, proof),
    )
    if (own.length > 1) return fail('AMBIGUOUS')
    if (own[0]) return { source: cleanSource(own[0]), heldBy: record.scope, prove }

    const matching: { readonly parent: DerivedRunState; readonly source: MessageMediaSource }[] = []
    for (const { runId, runDigest } of candidates) {
      const parent = runId === record.scope.runId ? null : await parentRun(state, runId, parents)
      // This also drops the current run and parents that could not be loaded: both are null, and
      // undefined does not equal the candidate's digest.
      if (parent?.record.runDigest !== runDigest) continue
      for (const source of Object.values(sourcesOf(parent).sources)) {
        // Only records made by the run that took the media itself count. A parent's own historical
        // copy is passed over, so heldBy leads to the first holder and not to a chain of copies.
        const isFirst = source.schema === 'main-media-source-v1' || source.schema === 'main-goal-media-source-v1'
        if (!isFirst || !same(source.origin, proof)) continue
        const original = cleanMessageSource(source)
        if (original.runDigest === runDigest) matching.push({ parent, source: original })
      }
    }
    // The submission is asked only when no candidate run has a matching source.
    const found = matching.length > 0 ? matching : await fromSubmission(state, proof, parents)
    const [first] = found
    // Two matches are treated like none: the caller learns that nothing was found, and no holder
    // is picked by order.
    if (!first || found.length > 1) return null
    const { parent, source } = first
    return { source: fromOriginal(record, source, parent.record), heldBy: parent.record.scope, prove }
  }

  const read = ({ source, heldBy }: Target) => readMediaBlob(blobs(), heldBy, source)

  function write(scope: RunScope, bytes: Uint8Array, source: HarnessMediaSource): void {
    const written = blobs().write({ scope, bytes })
    // The blob store reports the hash and size of what it wrote. Both must equal the record, or
    // the record would name bytes that are not there.
    if (written.sha256 !== source.sha256 || written.sizeBytes !== source.sizeBytes) fail('BYTES_CHANGED')
  }

  async function proveAgain({ source, prove }: Target): Promise<void> {
    if (!same(await prove(), source.origin)) fail('MESSAGE_CHANGED')
  }

  // Gives the sources the run does not have yet, as the very objects held in targets. captureAll
  // relies on that identity when it asks whether pending includes a target's source.
  function pendingOf(state: DerivedRunState, targets: readonly Target[]): readonly HistoricalMediaSource[] {
    const { sources } = sourcesOf(state)
    return targets
      .map(({ source }) => source)
      .filter((source) => {
        const held = sources[source.sourceId]
        // The same id with other content is a contradiction, not a repeat.
        if (held && !same(held, source)) fail('CHANGED')
        return !held
      })
  }

  // Takes the state as an argument because it is used twice: for the trial on the first state and
  // for the append on the fresh one, whose version may be higher.
  const batchOf = (state: DerivedRunState, pending: readonly HistoricalMediaSource[], now: number) => ({
    baseVersion: sourcesOf(state).version,
    sourcesJson: canonicalJson(pending),
    now,
  })

  async function captureAll({ scope: given, messageId, now }: OfEarlierMessage, digests: readonly string[]) {
    // Asks for one to four distinct digests. Two equal ones make a set of size 1 against a length
    // of 2 and are refused.
    const isList =
      Array.isArray(digests) &&
      digests.length >= 1 &&
      digests.length <= MAX_BATCH &&
      new Set(digests).size === digests.length &&
      digests.every((each) => matches(each, HEX64_PATTERN))
    if (!isList) return fail('REFERENCES')
    const state = await owned(given)
    const { scope, cursor } = state.record
    const parents: Parents = new Map()
    const targets: Target[] = []
    for (const digest of digests) {
      const target = await locate(state, messageId, digest, parents)
      // One attachment that cannot be found ends the whole batch, before any bytes are written.
      if (!target) return NOT_FOUND
      targets.push(target)
    }
    const pending = pendingOf(state, targets)
    // A trial run on a shallow copy, whose result is dropped. A batch that the run cannot accept
    // should fail here, before blobs are touched.
    if (pending.length > 0) applyBatch({ ...state }, batchOf(state, pending, now), cursor)

    for (const target of targets) {
      let bytes: Uint8Array
      try {
        bytes = read(target)
      } catch (failure) {
        // Unreadable bytes of the run itself are an error. Bytes of another run may be gone, which
        // is an answer with a reason; no record has been appended by then.
        if (same(target.heldBy, scope)) throw failure
        return Object.freeze({ found: false, reason: 'original-unavailable' } as const)
      }
      if (pending.includes(target.source)) write(scope, bytes, target.source)
      await proveAgain(target)
    }
    const fresh = await owned(scope)
    // Another call may have recorded some or all of the sources during the waiting. Only what is
    // still missing is appended, and if nothing is left the answer is marked as a duplicate.
    const left = pendingOf(fresh, targets)
    if (left.length > 0) {
      await appendMutation(fresh, fresh.record.cursor, MEDIA_HISTORY_KIND, batchOf(fresh, left, now), now)
    }
    // Keeps the order of the digests and includes sources the run already had.
    const sourcesJson = canonicalJson(targets.map(({ source }) => source))
    return Object.freeze({ found: true, duplicate: left.length === 0, sourcesJson } as const)
  }

  async function captureForCall(
    { scope: given, messageId, now }: OfEarlierMessage,
    attachmentRefDigest: string,
    toolSourceJson: string,
  ): Promise<HistoryCapture> {
    const state = await owned(given)
    const { scope, cursor } = state.record
    const isText = typeof toolSourceJson === 'string' && Buffer.byteLength(toolSourceJson) <= MAX_TOOL_SOURCE_BYTES
    const call = isText ? (JSON.parse(toolSourceJson) as Parameters<typeof makeSource>[0]) : null
    // The text must be its own canonical form, so one call has one accepted spelling, and it must
    // name this run's scope.
    if (!call || canonicalJson(call) !== toolSourceJson || !same(call.scope, scope)) {
      throw new Error('HARNESS_HISTORY_TOOL_SOURCE_UNCONFIRMED')
    }
    const target = await locate(state, messageId, attachmentRefDigest, new Map())
    if (!target) return NOT_FOUND
    const question = { scope: threadScopeOf(scope), messageId, attachmentRefDigest }
    const { proof, label } = await threadStore.readHarnessMessageMediaLabel(question)
    if (!same(proof, target.source.origin)) fail('MESSAGE_CHANGED')
    const source = makeSource(call, target.source, label)
    assertOrigin(state, source, { active: true })
    const sourceJson = canonicalJson(source)
    const held = sourcesOf(state).sources[source.sourceId]
    // A repeat is settled by the record alone; no bytes are read or written for it.
    if (held) {
      return same(held, source) ? Object.freeze({ found: true, duplicate: true, sourceJson }) : fail('CHANGED')
    }
    // Built anew for each state. If the run had 2 media versions at first and 3 after the reload,
    // the trial frame carries 3 and the appended one 4.
    const frameOf = (current: DerivedRunState) => ({ version: sourcesOf(current).version + 1, sourceJson, now })
    applyMediaSource({ ...state }, frameOf(state), cursor)
    const bytes = read(target)
    await proveAgain(target)
    const fresh = await owned(scope)
    // The second trial is against the state that will be appended to, and it comes before the
    // write, so a frame refused here leaves no new blob.
    applyMediaSource({ ...fresh }, frameOf(fresh), fresh.record.cursor)
    write(scope, bytes, source)
    await appendMutation(fresh, fresh.record.cursor, MEDIA_SOURCE_KIND, frameOf(fresh), now)
    return Object.freeze({ found: true, duplicate: false, sourceJson })
  }

  return Object.freeze<MediaHistoryMethods>({
    async captureHarnessHistoricalMediaSources(input) {
      const keys = ['scope', 'messageId', 'attachmentRefDigests', 'now'] as const
      const fields = snapshotExact(input, keys) as unknown as typeof input
      return captureAll(fields, fields.attachmentRefDigests)
    },
    async captureHarnessHistoricalMediaSource(input) {
      const keys = ['scope', 'messageId', 'attachmentRefDigest', 'now'] as const
      // The presence of the key decides, not its value: an explicit undefined also takes the path
      // for a tool call.
      if (Object.hasOwn(input, 'toolSourceJson')) {
        const fields = snapshotExact(input, [...keys, 'toolSourceJson']) as unknown as Required<typeof input>
        return captureForCall(fields, fields.attachmentRefDigest, fields.toolSourceJson)
      }
      const fields = snapshotExact(input, keys) as unknown as typeof input
      // A single attachment is a batch of one, so its one source is taken out of the list and
      // written as JSON again.
      const answer = await captureAll(fields, [fields.attachmentRefDigest])
      if (!answer.found) return answer
      const [source] = JSON.parse(answer.sourcesJson) as readonly unknown[]
      return Object.freeze({ found: true, duplicate: answer.duplicate, sourceJson: canonicalJson(source) })
    },
  })
}
