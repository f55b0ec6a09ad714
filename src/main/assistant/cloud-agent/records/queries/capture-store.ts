/*
 * Seals a query in the run's journal, either with a new capture, written as chunks and then a
 * seal, or with a page out of an earlier capture, and reads sealed captures back. Both ways look
 * at the journal first and do the long work without the lease, then bind the query again under the
 * lease and repeat their checks, since the journal may have moved on. The last look at the canvas
 * and the making of the seal happen in the callback of the guarded append. A query that is sealed
 * already is answered as a replay.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { atOnce, givingWay } from '#shared/kit/steps.ts'
import type { CapturedBundle, CaptureReference } from '../../../context/cloud-captures/capture-owner.ts'
import { cleanAssistantProviderAcceptedToolIdentityV2 } from '../../../records/tools/accepted-identity.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts } from '../../types.ts'
import { CHUNK_KIND, makeChunks, makeSeal, SEALED_KIND } from './captures.ts'
import { cleanReference } from './openings.ts'
import { bundleFor, findSource, makePage, PAGE_KIND } from './pages.ts'
import type { CaptureSeal, PageSeal, ReadSeal } from './read-records.ts'
import {
  assertActive,
  captureReferenceOf,
  portsOf,
  readReferenceInput,
  type ReadRuntimeStore,
  type ReadTurns,
  refuseStep,
} from './read-turns.ts'

// Writes what a query saw into the run's journal. It comes from the owner of live captures alone, never from the call, and
// is written only while the page still shows it.

interface CaptureOwner {
  readonly readCapture: (reference: CaptureReference) => CapturedBundle
  /**
   * Answers without a promise, so it can be asked in the callback of a guarded append, where
   * nothing is awaited.
   */
  readonly validateCurrent: (reference: CaptureReference) => boolean
  /** Asks the page. */
  readonly validateCaptureCurrent: (reference: CaptureReference) => Promise<boolean>
}

interface Hooks {
  readonly queryCaptureOwner: CaptureOwner
  readonly runtimeStore: ReadRuntimeStore
}

/**
 * Gives out the reference and the digest, not the content. For a capture, that is read through
 * readToolQueryCaptureV2.
 */
export const sealedAnswer = ({ reference, sealedDigest }: ReadSeal, disposition: 'replay' | 'transitioned') =>
  deepFreeze({ status: 'sealed' as const, disposition, reference, sealedDigest })

export function assertCaptureCurrent(isCurrent: boolean): void {
  // Compared with true itself, because a promise returned by mistake would pass a plain test for
  // truth.
  if (isCurrent !== true) refuseStep('captured canvas is no longer current')
}

/** Answers the written seal, which has to be the one that was made. */
export function readBackSeal(written: ReadSeal | undefined, made: ReadSeal | undefined) {
  // Two missing seals do not count as equal: both have to be there.
  return written && made && sameCanonical(written, made)
    ? sealedAnswer(written, 'transitioned')
    : fail('TAIL_INVALID', 'provider query seal failed readback')
}

export function createAssistantProviderProcessQueryCaptureStoreV2(ports: ProcessStorePorts, turns: ReadTurns) {
  const { appendGuardedCurrent, appendManyCurrent, withCurrent } = ports
  const { bind, inBound, inLease, inspect, timeAfter } = turns

  return Object.freeze({
    async sealToolQueryV2(input: unknown, hooks?: object) {
      const { now, reference } = readReferenceInput(input, 'seal provider query')
      const before = await inBound(reference, (read) => read)
      // Answered before the run has to be active and before the hooks are looked at, so a repeated
      // call needs neither.
      if (before.records.sealed) return sealedAnswer(before.records.sealed, 'replay')
      assertActive(before)
      const needed = { queryCaptureOwner: ['readCapture', 'validateCurrent'] }
      const { queryCaptureOwner: owner, runtimeStore } = portsOf<Hooks>(hooks, needed)
      const capture = captureReferenceOf(reference)
      // Cleaning, cutting and reading the first page are done here, before the lease is asked for,
      // so that they do not prolong it.
      const chunks = await givingWay(makeChunks(owner.readCapture(capture), before.opened, before.start))

      return inLease(runtimeStore, reference, async (routed, assertRunning) => {
        const read = await bind(routed, reference)
        if (read.records.sealed) return sealedAnswer(read.records.sealed, 'replay')
        assertActive(read)
        const stored = read.records.chunks
        // What is stored has to be the beginning of what was made. With two chunks stored and five
        // made, the first two are compared and the last three are appended below. A stored chunk
        // beyond the end of the new ones is compared with null and fails.
        const isSame = stored.every((chunk, index) => sameCanonical(chunk, chunks[index] ?? null))
        if (!isSame) fail('IDENTITY_CONFLICT', 'part of another capture is stored already')
        assertCaptureCurrent(owner.validateCurrent(capture))
        const occurredAt = timeAfter(now)
        const missing = chunks
          .slice(stored.length)
          .map((chunk) => ({ kind: CHUNK_KIND, payload: { chunk }, occurredAt }))
        // Nothing is missing when an earlier attempt stored all chunks but no seal. The work then
        // goes straight on to sealing.
        if (missing.length > 0) await appendManyCurrent(routed, missing)
        // The seal is made from the chunks as the journal now holds them, not from those in
        // memory.
        const whole = await bind(routed, reference)
        assertActive(whole)
        // The append and the reading were awaited, so the run is asked about again before the seal
        // is written.
        await assertRunning()
        // Handed over empty and filled in the callback. The time in the seal is thus the one that
        // the callback returns, which matters because folding makes the seal again from the time
        // of the record and compares the two.
        const payload: { sealed?: CaptureSeal } = {}
        await appendGuardedCurrent(routed, SEALED_KIND, payload, () => {
          // The canvas may have changed since the check before the chunks. A throw here leaves the
          // chunks stored without a seal, and a later call can take them up.
          assertCaptureCurrent(owner.validateCurrent(capture))
          const sealedAt = timeAfter(now)
          // Runs all steps without a pause, as the callback has to return the time directly.
          // makeChunks has prepared the bundle and its first page for this.
          payload.sealed = atOnce(makeSeal(whole.records.chunks, whole.opened, whole.start, sealedAt))
          return sealedAt
        })
        return readBackSeal((await bind(routed, reference)).records.sealed, payload.sealed)
      })
    },

    async readToolQueryCaptureV2(input: unknown) {
      return inBound(cleanReference(input), ({ current, records, start }) => {
        const { sealed } = records
        if (!sealed) return refuseStep('provider query is not sealed')
        const { reference, sealedDigest } = sealed
        const bundle = bundleFor(current, records, start)
        return deepFreeze({ status: 'sealed' as const, reference, sealedDigest, sealed, bundle })
      })
    },

    async resolveToolQuerySourceV2(input: unknown) {
      const identity = cleanAssistantProviderAcceptedToolIdentityV2(input)
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        // Starts from the identity of the call alone, so a call without an opened query has to be
        // refused here.
        const { current, opened, start } = await inspect(routed, identity)
        if (!opened) return fail('IDENTITY_CONFLICT', 'provider query was never opened')
        const { bundle, sourceReference } = findSource(current, opened, start)
        return deepFreeze({ sourceReference, bundle })
      })
    },

    /** Reads on in an earlier capture, which the page has to show still. */
    async pageToolQueryV2(input: unknown, hooks?: object) {
      const { now, reference } = readReferenceInput(input, 'page provider query')
      const before = await inBound(reference, (read) => read)
      if (before.records.sealed) return sealedAnswer(before.records.sealed, 'replay')
      assertActive(before)
      const source = findSource(before.current, before.opened, before.start)
      const needed = { queryCaptureOwner: ['readCapture', 'validateCurrent', 'validateCaptureCurrent'] }
      const { queryCaptureOwner: owner, runtimeStore } = portsOf<Hooks>(hooks, needed)
      const capture = captureReferenceOf(source.sourceReference)
      // The owner's live capture and the stored one must hold the same content, or the check of
      // the live one would say nothing about the page that is read from the stored one.
      if (!sameCanonical(owner.readCapture(capture), source.bundle)) {
        fail('IDENTITY_CONFLICT', 'captured canvas differs from the one that is stored')
      }
      // Asking the page takes a wait, so it is done before the lease. Under the lease
      // validateCurrent takes its place.
      assertCaptureCurrent(await owner.validateCaptureCurrent(capture))

      return inLease(runtimeStore, reference, async (routed) => {
        const read = await bind(routed, reference)
        if (read.records.sealed) return sealedAnswer(read.records.sealed, 'replay')
        assertActive(read)
        const again = findSource(read.current, read.opened, read.start)
        // Chunks of its own would mean that this query began a new capture, and it cannot also
        // read on in an old one. Comparing the bundles by reference first spares the canonical
        // comparison when both are the same object.
        const isSame =
          read.records.chunks.length === 0 &&
          sameCanonical(again.sourceReference, source.sourceReference) &&
          (again.bundle === source.bundle || sameCanonical(again.bundle, source.bundle))
        if (!isSame) fail('IDENTITY_CONFLICT', 'provider query lost the capture that it reads on in')
        const payload: { sealed?: PageSeal } = {}
        await appendGuardedCurrent(routed, PAGE_KIND, payload, () => {
          // Checked at the last moment before the page is made, with no await in between.
          assertCaptureCurrent(owner.validateCurrent(capture))
          const sealedAt = timeAfter(now)
          payload.sealed = makePage(read.current, read.opened, read.start, sealedAt)
          return sealedAt
        })
        return readBackSeal((await bind(routed, reference)).records.sealed, payload.sealed)
      })
    },
  })
}
