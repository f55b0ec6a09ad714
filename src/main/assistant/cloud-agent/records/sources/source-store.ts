/*
 * Stores the saved canvas behind a tool call in the run's records, first as pieces and then as one
 * sealed reference, and reads it back for later use. Recording first binds the call to its query,
 * then reads and cuts the file outside `withCurrent`, and then binds again under the lease before
 * it writes. A call that stopped between pieces and seal can be resumed, because pieces already
 * stored are compared and only the rest is appended. Once the seal is there, later attempts get
 * the stored reference.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { givingWay } from '#shared/kit/steps.ts'
import type { CaptureReference } from '../../../context/cloud-captures/capture-owner.ts'
import type { QueryStorageBinding } from '../../../context/saved-canvas/storage-binding.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import type { MutationDetail } from '../../plans/mutation-operation.ts'
import { toolIdentityOf } from '../../plans/plan-fields.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts, ProviderProcessToolRecord, RecordFamily, RoutedRun } from '../../types.ts'
import { isUnanswered } from '../call-entry.ts'
import { assertCaptureCurrent } from '../queries/capture-store.ts'
import { cleanSealedReference } from '../queries/openings.ts'
import {
  captureReferenceOf,
  createReadTurns,
  portsOf,
  type ReadRuntimeStore,
  refuseStep,
} from '../queries/read-turns.ts'
import { readAssistantMutationDetailEvidenceV2 } from './detail-evidence.ts'
import {
  bindSource,
  CHUNK_KIND,
  findSource,
  foldSource,
  makeSourceChunks,
  type RebuiltSource,
  rebuildSource,
  SEALED_KIND,
  type SourceReference,
} from './sources.ts'

/** Whoever holds what the page shows for a query, and can read the file behind it. */
export interface SavedSourceOwner {
  readonly readSavedWorkflow: (reference: CaptureReference) => Promise<{
    readonly raw: string
    readonly fileDigest: string
    readonly storageBinding: QueryStorageBinding
  }>
  /**
   * Answers at once, without a promise, so it can be asked inside the guard of the sealing append.
   * `validateCaptureCurrent` has to be awaited and is asked earlier.
   */
  readonly validateCurrent: (reference: CaptureReference) => boolean
  /** Asks the page. */
  readonly validateCaptureCurrent: (reference: CaptureReference) => Promise<boolean>
}

export interface SourceHooks {
  readonly sourceOwner: SavedSourceOwner
  readonly runtimeStore: ReadRuntimeStore
}

const OWNER_OPERATIONS = ['readSavedWorkflow', 'validateCurrent', 'validateCaptureCurrent']

const sealedAs = (reference: SourceReference, disposition: 'replay' | 'transitioned') =>
  deepFreeze({ status: 'sealed' as const, reference, disposition })

export function createAssistantProviderProcessMutationSourceStoreV2(ports: ProcessStorePorts) {
  const { appendGuardedCurrent, appendManyCurrent, withCurrent } = ports
  const { inLease, timeAfter } = createReadTurns(ports)

  // Reads the state, descriptor and records anew each time. Recording calls it before the work,
  // under the lease, after the pieces and after the seal, as each append changes what `findSource`
  // is given.
  async function inspect(routed: RoutedRun, identity: AcceptedToolIdentity) {
    const current = await ports.readRoutedPrivateCurrent(routed)
    const start = await ports.readRoutedDescriptorCurrent(routed)
    const records = await ports.readRoutedRecordsCurrent(routed)
    return { current, start, found: findSource(current, records, identity, start) }
  }

  return Object.freeze({
    /** Once for each call. The first source stays, whatever the canvas has become. */
    async recordMutationSourceV2(input: unknown, hooks?: object) {
      const given = exact(input, ['identity', 'queryReference', 'now'], [], 'record mutation source')
      const identity = toolIdentityOf(given.identity as AcceptedToolIdentity)
      const queryReference = cleanSealedReference(given.queryReference)
      const now = safeTime(given.now)
      const { runtimeStore, sourceOwner } = portsOf<SourceHooks>(hooks, { sourceOwner: OWNER_OPERATIONS })
      // Joins the inspection with the binding of call and query. It serves both the first look and
      // the one under the lease, so both apply the same conditions.
      async function bind(routed: RoutedRun) {
        const { current, found, start } = await inspect(routed, identity)
        return { current: current!, found, start, ...bindSource(current, identity, queryReference, start) }
      }

      const before = await withCurrent(identity.scope, identity.requestId, bind)
      // Comes before the file is read: a call that is already sealed keeps its source even if the
      // canvas has changed since.
      if (before.found.status === 'sealed') return sealedAs(before.found.source.reference, 'replay')
      const capture = captureReferenceOf(queryReference)
      // The owner reads the whole file at each step, and a large one takes long.
      const saved = await sourceOwner.readSavedWorkflow(capture)
      const source = { identity, queryReference, storageBinding: saved.storageBinding }
      // Gives the event loop a turn between the long steps, so other work isn't held up by a large
      // file.
      await nextTurn()
      const chunks = await givingWay(makeSourceChunks(saved.raw, source, before.bundle))
      await nextTurn()
      // Asked after reading and cutting, since the page can change during both. Only a literal
      // `true` counts as shown.
      const isShown = (await sourceOwner.validateCaptureCurrent(capture)) === true
      // The digest that the owner reported must match the one in the cut pieces, so the text
      // received is the text that the owner vouched for.
      if (saved.fileDigest !== chunks[0]!.fileDigest || !isShown) {
        fail('IDENTITY_CONFLICT', 'saved canvas is no longer the one that the query has seen')
      }

      return inLease(runtimeStore, identity, async (routed) => {
        // The first binding is out of date by now: the file was read and the page asked in
        // between. Another caller may have sealed the source, or the call may have been answered.
        const { current, found, start, target } = await bind(routed)
        if (found.status === 'sealed') return sealedAs(found.source.reference, 'replay')
        const isFree = isUnanswered(current, target) && (target as ProviderProcessToolRecord).owner.state === 'none'
        if (!isFree) refuseStep('call takes no mutation source')
        // Stored pieces must be a prefix of the new ones. With two of five stored, pieces 0 and 1
        // are compared and 2 to 4 are appended below. Should more be stored than were cut, the
        // extra ones meet `null` and fail.
        const isSame = found.chunks.every((chunk, index) => sameCanonical(chunk, chunks[index] ?? null))
        if (!isSame) fail('IDENTITY_CONFLICT', 'part of another mutation source is stored already')
        // Checked before the first write, so a capture that is already out of date leaves no
        // pieces behind.
        assertCaptureCurrent(sourceOwner.validateCurrent(capture))
        const occurredAt = timeAfter(now)
        const missing = chunks.slice(found.chunks.length)
        const entries = missing.map((chunk) => ({ kind: CHUNK_KIND, payload: { chunk }, occurredAt }))
        // Nothing is missing when an earlier attempt stored every piece but not the seal; then
        // only the seal is written.
        if (entries.length > 0) await appendManyCurrent(routed, entries)
        const whole = await inspect(routed, identity)
        // The reference is worked out from the pieces as read back, not from those in memory, so
        // the seal describes what the records really hold.
        const { reference } = rebuildSource(whole.current, whole.found.chunks, start)
        // The capture is checked once more in the guard because the appends and reads above were
        // awaited. If it fails, the callback throws and gives no time for the seal, while the
        // stored pieces remain.
        await appendGuardedCurrent(routed, SEALED_KIND, { reference }, () => {
          assertCaptureCurrent(sourceOwner.validateCurrent(capture))
          return timeAfter(now)
        })
        // The result is reported only when the records give back a sealed source with this same
        // reference.
        const { found: written } = await inspect(routed, identity)
        const isWritten = written.status === 'sealed' && sameCanonical(written.source.reference, reference)
        return isWritten ? sealedAs(reference, 'transitioned') : fail('TAIL_INVALID', 'mutation source failed readback')
      })
    },

    /** With the details of a node, when the call changes that node. Never for a page. */
    async readMutationSourceV2(
      input: unknown,
    ): Promise<RebuiltSource & { readonly status: 'sealed'; readonly details: readonly MutationDetail[] }> {
      // `sourceDigest` and `nodeRef` are optional: the first pins the source that the caller
      // expects, the second asks for the details of one node.
      const given = exact(input, ['identity'], ['sourceDigest', 'nodeRef'], 'read mutation source')
      const identity = toolIdentityOf(given.identity as AcceptedToolIdentity)
      const { nodeRef, sourceDigest } = given
      return withCurrent(identity.scope, identity.requestId, async (routed) => {
        const { current, found, start } = await inspect(routed, identity)
        if (found.status !== 'sealed') return fail('IDENTITY_CONFLICT', 'mutation source is not sealed')
        const { bundle, draft, reference } = found.source
        if (sourceDigest !== undefined && sourceDigest !== reference.sourceDigest) {
          fail('IDENTITY_CONFLICT', 'mutation source is another one')
        }
        // The sequence of the call itself sets the limit for details: answers from the same
        // request or a later one don't count.
        const { requestSequence } = bindSource(current, identity, reference.queryReference, start).target
        const node = { current: current!, start, sourceReference: reference.queryReference, requestSequence, nodeRef }
        // Without a `nodeRef` the list is empty. With one, at least one acknowledged details
        // answer must exist for this node and source, or the whole read fails.
        const details = nodeRef === undefined ? [] : readAssistantMutationDetailEvidenceV2(node)
        return deepFreeze({ status: 'sealed' as const, reference, draft, bundle, details })
      })
    },
  })
}

export type MutationSourceStore = ReturnType<typeof createAssistantProviderProcessMutationSourceStoreV2>

/** The saved canvases behind changes and generations. */
export const sourceFamily: RecordFamily = Object.freeze({
  foldRecord: foldSource,
  operations: createAssistantProviderProcessMutationSourceStoreV2,
} satisfies RecordFamily)
