/*
 * Seals one call's page of node details and reads sealed pages back. Sealing first looks at the
 * records, asks the page for facts when none are kept yet and cuts them into chunks. Inside the
 * lease it then binds the call again, repeats the checks, appends the chunks that are lacking and
 * last the seal. The capture must still be current right before the chunks and the seal are
 * written. A call that is already sealed is answered from its seal and writes nothing. Reading
 * back projects the page anew from the records and compares it with the seal.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { givingWay } from '#shared/kit/steps.ts'
import type { CaptureReference } from '../../../context/cloud-captures/capture-owner.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { toolIdentityOf } from '../../plans/plan-fields.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { ProcessStorePorts } from '../../types.ts'
import { assertCaptureCurrent, readBackSeal, sealedAnswer } from './capture-store.ts'
import {
  assertDetails,
  cumulativeBytes,
  DETAIL_CHUNK_KIND,
  DETAIL_SEALED_KIND,
  findFacts,
  type FoundFacts,
  makeDetailChunks,
  makeDetailSeal,
  project,
} from './details.ts'
import { cleanSealedReference } from './openings.ts'
import { type DetailChunk, type DetailSeal, isDetailSeal, type ReadSeal, type SealedReference } from './read-records.ts'
import {
  assertActive,
  type BoundRead,
  captureReferenceOf,
  portsOf,
  readReferenceInput,
  type ReadRuntimeStore,
  type ReadTurns,
  refuseStep,
} from './read-turns.ts'
import { LIMITS } from './slices.ts'

export interface DetailFactsRequest {
  readonly sourceReference: SealedReference
  readonly detailIdentity: AcceptedToolIdentity
  /**
   * Must be the capture id of the asking call: cleanFacts compares the two when the facts come in
   * and when they are restored.
   */
  readonly detailId: string
  readonly nodeRef: string
}

export interface QueryDetailOwner {
  /** Asks the page. */
  readonly readNodeDetailFacts: (request: DetailFactsRequest) => Promise<unknown>
  /** Asks the page. */
  readonly validateCaptureCurrent: (reference: CaptureReference) => Promise<boolean>
  /**
   * Answers without a promise, so it can be asked inside the append callback, where nothing is
   * awaited between the check and the making of the seal.
   */
  readonly validateCurrent: (reference: CaptureReference) => boolean
}

interface Hooks {
  readonly queryDetailOwner: QueryDetailOwner
  readonly runtimeStore: ReadRuntimeStore
}

function replayOf(sealed: ReadSeal) {
  return isDetailSeal(sealed) ? sealedAnswer(sealed, 'replay') : refuseStep('provider query is sealed without details')
}

function assertReadingDetails(read: BoundRead): void {
  assertActive(read)
  if (read.records.chunks.length > 0) refuseStep('provider query has a capture of its own')
}

/** Half of a node's details is of no use to another call, and is never replaced. */
function assertNotPartial({ facts, owner }: FoundFacts, reference: { readonly captureId: string }): void {
  // Facts are absent while chunks are lacking, so with 2 of 5 stored only the call that stored
  // them may pass and go on.
  if (owner && !facts && owner.captureId !== reference.captureId) {
    refuseStep('node details were left incomplete by another call')
  }
}

function assertRoom({ current }: BoundRead, { owner, source }: FoundFacts, [first]: readonly DetailChunk[]): void {
  const total = cumulativeBytes(current, source.sourceReference) + first!.totalBytes
  // Once an owner exists, its first chunk already counts with the full totalBytes, so adding the
  // new total would count the same details twice.
  if (!owner && total > LIMITS.totalBytes) fail('INVALID', 'node details exceed the budget of their capture')
}

export function createAssistantProviderProcessQueryDetailsStoreV2(ports: ProcessStorePorts, turns: ReadTurns) {
  const { appendGuardedCurrent, appendManyCurrent } = ports
  const { bind, inBound, inLease, timeAfter } = turns

  const findIn = ({ current, opened, start }: BoundRead): FoundFacts => findFacts(current, opened, start)

  return Object.freeze({
    async sealToolQueryDetailsV2(input: unknown, hooks?: object) {
      const { now, reference } = readReferenceInput(input, 'seal provider details')
      const before = await inBound(reference, (read) => read)
      const { preparation } = assertDetails(before.opened)
      if (before.records.sealed) return replayOf(before.records.sealed)
      assertReadingDetails(before)
      const found = findIn(before)
      const { sourceReference } = found.source
      const needed = { queryDetailOwner: ['readNodeDetailFacts', 'validateCaptureCurrent', 'validateCurrent'] }
      // Hooks are unpacked only now, so a sealed call is replayed even when none are given.
      const { queryDetailOwner: owner, runtimeStore } = portsOf<Hooks>(hooks, needed)
      const capture = captureReferenceOf(sourceReference)

      let chunks: readonly DetailChunk[] = []
      if (!found.facts) {
        assertNotPartial(found, reference)
        const facts = await owner.readNodeDetailFacts({
          sourceReference,
          detailIdentity: toolIdentityOf(reference),
          detailId: reference.captureId,
          nodeRef: preparation.request.nodeRef,
        })
        // Each check of the capture reads the whole file, and a large one takes long.
        await nextTurn()
        chunks = await givingWay(makeDetailChunks(facts, before.opened, found.source))
        assertRoom(before, found, chunks)
        await nextTurn()
      }
      assertCaptureCurrent(await owner.validateCaptureCurrent(capture))

      return inLease(runtimeStore, reference, async (routed, assertRunning) => {
        // Time has passed while the page was asked, so this call may have been sealed or another
        // may have written; the checks run again on fresh state.
        const read = await bind(routed, reference)
        if (read.records.sealed) return replayOf(read.records.sealed)
        assertReadingDetails(read)
        const again = findIn(read)
        if (!sameCanonical(again.source.sourceReference, sourceReference)) {
          fail('IDENTITY_CONFLICT', 'node details lost their capture')
        }
        assertNotPartial(again, reference)
        // Another call may have stored the whole facts in the meantime. Then the chunks made here
        // are dropped and the seal is built on that owner's facts, since a node may have one owner
        // only.
        const isOwn = !again.owner || again.owner.captureId === reference.captureId
        if (chunks.length > 0 && isOwn) {
          assertRoom(read, again, chunks)
          const stored = read.records.detailChunks
          // Stored chunks must be the beginning of the new ones. With 2 of 5 stored, the slice
          // below appends the last 3; a stored chunk beyond the new ones is compared with null and
          // fails.
          const isSame = stored.every((chunk, index) => sameCanonical(chunk, chunks[index] ?? null))
          if (!isSame) fail('IDENTITY_CONFLICT', 'node details differ from the part that is stored')
          assertCaptureCurrent(owner.validateCurrent(capture))
          const occurredAt = timeAfter(now)
          const missing = chunks
            .slice(stored.length)
            .map((chunk) => ({ kind: DETAIL_CHUNK_KIND, payload: { chunk }, occurredAt }))
          if (missing.length > 0) await appendManyCurrent(routed, missing)
        }
        // Bound again so that the state holds the chunks just appended; makeDetailSeal fails on
        // incomplete facts.
        const whole = await bind(routed, reference)
        assertReadingDetails(whole)
        await assertRunning()
        // Filled in by the callback, so the seal carries the very time that is returned for the
        // record. The fold rebuilds the seal from the record's time and refuses a difference.
        const payload: { sealed?: DetailSeal } = {}
        await appendGuardedCurrent(routed, DETAIL_SEALED_KIND, payload, () => {
          assertCaptureCurrent(owner.validateCurrent(capture))
          const sealedAt = timeAfter(now)
          payload.sealed = makeDetailSeal(whole.current, whole.opened, whole.start, sealedAt)
          return sealedAt
        })
        return readBackSeal((await bind(routed, reference)).records.sealed, payload.sealed)
      })
    },

    async readToolQueryDetailsV2(input: unknown) {
      const { sealedDigest, ...reference } = cleanSealedReference(input)
      return inBound(reference, ({ current, opened, records, start }) => {
        const { sealed } = records
        if (!isDetailSeal(sealed) || sealed.sealedDigest !== sealedDigest) {
          return fail('IDENTITY_CONFLICT', 'provider details are sealed as something else')
        }
        // newCursors is not taken: this call's own seal now counts among the issued ones, so its
        // cursor would no longer come out as new.
        const { bound, localReferences, page } = project(current, opened, start)
        const { facts, factsReference, source } = bound
        if (!sameCanonical(page, sealed.page) || !sameCanonical(factsReference, sealed.factsReference)) {
          misfit('provider details differ from their facts')
        }
        const { bundle, sourceReference } = source
        const answer = { status: 'sealed' as const, sealed, sourceReference, factsReference, facts, bundle }
        return deepFreeze({ ...answer, localReferences })
      })
    },
  })
}
