/*
 * Applies the rules of the right catalogue at three points: the grant of a run, the receipt of an
 * executed call, and the acknowledgement of its posted result. A call passes through the result
 * recorder first; once its result has been posted, a verdict event from the stream brings it to
 * the acknowledgement recorder. The operations that differ by family are picked by name and
 * reached through `familyOperation`. Neither recorder keeps state between calls, so what one
 * leaves for the other lies in the run store.
 */
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { assertAssistantProviderCapabilitySnapshotV2 } from '../catalogue/tool-grants.ts'
import { cleanTransportDeclarationsForCatalog } from '../client/start-request.ts'
import { nowFromRuntimeClockV1 } from '../items/runtime-checks.ts'
import { CATALOG_V2, catalogVersionOf, cleanAssistantProviderToolCatalogBinding } from '../schema/catalog-binding.ts'
import { fail } from '../schema/fields.ts'
import { isOpen } from '../schema/run-records.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord, ProviderStartDescriptor } from '../types.ts'
import {
  familyOperation,
  type ProcessRunStorePort,
  type ProviderEventsPort,
  readRunState,
  type RuntimeStorePort,
} from './ports.ts'
import type { RuntimeToolGrant } from './runtime-input.ts'
import { cleanExecutionResultV1, cleanRuntimeToolGrantV1, type ToolSupport } from './tool-support.ts'

// Where the two catalogues of tools part. Which one a run has is read from what was frozen when it started, and which
// family a call belongs to from its own entry: neither the model nor the page can choose.

/** Of a run that is about to start, or goes on. */
export function cleanRuntimeToolGrant(request: UnknownRecord, catalogToolEvents: boolean): RuntimeToolGrant {
  const { actionPermissions, toolDeclarations: declarations, toolNames } = request
  const binding = cleanAssistantProviderToolCatalogBinding(request)
  // A binding of any version other than the second is treated by the rules of the first.
  if (catalogVersionOf(binding) !== CATALOG_V2) {
    return cleanRuntimeToolGrantV1({ actionPermissions, catalogToolEvents, declarations, toolNames })
  }
  // Stricter than the first catalogue, where a stream without tool events simply gives an empty
  // grant.
  if (!catalogToolEvents) fail('INVALID', 'provider stream carries no tool events')
  // Must come before the return below, which casts names and permissions without checking them
  // itself.
  assertAssistantProviderCapabilitySnapshotV2(
    request as unknown as ProviderStartDescriptor,
    request.streamScope as RunScope,
  )
  return deepFreeze({
    toolDeclarations: cleanTransportDeclarationsForCatalog(declarations, CATALOG_V2),
    toolNames: toolNames as readonly string[],
    actionPermissions: actionPermissions as readonly string[],
  })
}

/**
 * Names one call in the store. The acknowledgements pass it to the store's reads, or build the
 * written record from it.
 */
interface Call {
  readonly scope: RunScope
  readonly requestId: string
  readonly modelCallRef: string
  readonly providerRunId: string
  readonly toolCallId: string
}

/** Records what the service said of a result, by the family that the call's entry names. */
type Acknowledge = (
  store: object,
  call: Call,
  write: (name: string, reference: object) => Promise<unknown>,
  tool: ProviderProcessToolRecord,
) => Promise<unknown>

/**
 * The reference to acknowledge is read back from the store and not taken from the event. An
 * outcome that is not sealed yet is an error, and nothing is written.
 */
const acknowledgeRetained: Acknowledge = async (store, call, write) => {
  const answer = asRecord(await familyOperation(store, 'readToolRetainedOutcomeV2')(call))
  if (answer.status !== 'sealed') fail('TRANSITION_INVALID', 'retained tool result has no sealed outcome')
  return write('recordToolRetainedAcknowledgementV2', asRecord(answer.reference))
}

/**
 * Uses the stored failure of the query, since a failed query is acknowledged by its own operation.
 */
const acknowledgeFailedQuery: Acknowledge = async (store, call, write) => {
  const answer = asRecord(await familyOperation(store, 'readToolQueryFailureV2')(call))
  return write('recordToolQueryFailureAcknowledgementV2', asRecord(answer.reference))
}

/**
 * Two reads that depend on each other: the opened query gives `captureId` and `openedDigest`, and
 * only with these can the capture be read. The digest of the sealed capture is spread last, so it
 * wins over a field of that name in the reference.
 */
const acknowledgeQuery: Acknowledge = async (store, call, write) => {
  const { captureId, openedDigest } = asRecord(await familyOperation(store, 'readToolQueryOpenedV2')(call))
  const capture = { ...call, captureId, openedDigest }
  const { reference, sealedDigest } = asRecord(await familyOperation(store, 'readToolQueryCaptureV2')(capture))
  return write('recordToolQueryAcknowledgementV2', { ...asRecord(reference), sealedDigest })
}

/**
 * `familyOf` picks this only when the entry has a `preclaim`, so the digest is read from a record
 * that is there.
 */
const acknowledgePreclaim: Acknowledge = (_store, call, write, { preclaim }) =>
  write('recordToolPreclaimAcknowledgementV2', { ...call, outcomeDigest: preclaim?.outcomeDigest })

/**
 * Needs no read, because the tool's entry already holds the digests. The owner's `actionRef` is
 * written under the name `actionId`.
 */
const acknowledgeOwner: Acknowledge = (_store, call, write, { owner }) => {
  const { actionGrantDigest, actionRef: actionId, executionKey, intentDigest } = owner
  return write('recordToolAcknowledgementV2', { ...call, actionId, executionKey, intentDigest, actionGrantDigest })
}

/** A change that was refused after it had been prepared ends as a refusal, so that is looked at first. */
function familyOf({ owner, preclaim }: ProviderProcessToolRecord): Acknowledge | null {
  if (owner.schema === 'assistant-provider-retained-owner-v2') return acknowledgeRetained
  if (owner.schema === 'assistant-provider-canvas-query-owner-v2') {
    return owner.state === 'query-failed' ? acknowledgeFailedQuery : acknowledgeQuery
  }
  // The order of these two checks matters: an entry can carry both a `preclaim` and the schema of
  // a canvas tool owner, and would be acknowledged as a carried out change if the owner were
  // looked at first. An unknown schema gives null.
  if (preclaim?.schema === 'assistant-provider-canvas-preclaim-reference-v2') return acknowledgePreclaim
  return owner.schema === 'assistant-provider-canvas-tool-owner-v2' ? acknowledgeOwner : null
}

export interface AcknowledgementInput {
  readonly scope: RunScope
  readonly requestId: string
  readonly modelCallRef: string
  readonly event: ProviderStreamV1Event
}

export function createProviderToolAcknowledgementRecorder(ports: {
  readonly processRunStore: ProcessRunStorePort
  readonly providerEvents: Pick<ProviderEventsPort, 'read'>
  readonly clock: () => number
}) {
  const { clock, processRunStore, providerEvents } = ports

  return Object.freeze({
    /** Null for an event that acknowledges nothing. Calls of the first catalogue end with the answer to their post. */
    async record({ event, modelCallRef, requestId, scope }: AcknowledgementInput) {
      const { payload, sequence, type } = event
      if (type !== 'tool' || !isOneOf(payload.phase, ['result_accepted', 'result_rejected'])) return null
      const { toolCallId } = payload
      const state = await readRunState(processRunStore, { scope, requestId })
      const tool = state?.tools.find((each) => each.toolCallId === toolCallId)
      const acknowledge = tool && familyOf(tool)
      // Null also covers a run that has no stored state and a call that the state does not know,
      // so such events are passed over without an error.
      if (!acknowledge) return null
      const now = nowFromRuntimeClockV1(clock)
      // A tool was found, so the state it came from exists.
      const { providerRunId } = state!
      // The service took the result although the post had seemed to fail.
      if (tool.submissionState === 'ready') {
        // A closed run is not moved on to `submitting`, and its verdict is not recorded on this
        // path.
        if (!isOpen(state!)) return null
        // The entry has to pass through `submitting` before the acknowledgement, as it would in an
        // ordinary submission.
        await processRunStore.recordToolSubmitting({ scope, requestId, providerRunId, toolCallId, now })
      }
      const call = { scope, requestId, providerRunId, modelCallRef, toolCallId }
      const write = (name: string, given: object) => {
        // `protocol` only tells what kind of reference this is, and is dropped before the write.
        // The sequence of the event and the time are spread last, so they replace fields of the
        // same name in the reference.
        const { protocol: _protocol, ...reference } = asRecord(given)
        return familyOperation(processRunStore, name)({ ...reference, sequence, now }, { providerEvents })
      }
      await acknowledge(processRunStore, call, write, tool)
      // The state read above is out of date after the write, so it is read again for the caller.
      return readRunState(processRunStore, { scope, requestId })
    },
  })
}

/**
 * Maps the protocol that the owner put in its answer to the store operation that writes the
 * receipt. For example, an answer marked as a query failure reference goes to
 * `recordToolQueryFailureReceiptV2`.
 */
const REFERENCE_RECEIPTS: Readonly<Record<string, string>> = {
  'assistant-provider-canvas-result-reference-v2': 'recordToolReceiptV2',
  'assistant-provider-canvas-preclaim-result-reference-v2': 'recordToolPreclaimReceiptV2',
  'assistant-provider-canvas-query-result-reference-v2': 'recordToolQueryReceiptV2',
  'assistant-provider-canvas-query-failure-reference-v2': 'recordToolQueryFailureReceiptV2',
  'assistant-provider-retained-result-reference-v2': 'recordToolRetainedReceiptV2',
}

export interface ExecutedCall {
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly toolCallId: string
  /** What the call's owner answered. */
  readonly result: unknown
}

/** Writes the receipt of an executed call; from then on its result can be posted. */
export function createProviderToolResultRecorder(ports: {
  readonly processRunStore: ProcessRunStorePort
  readonly runtimeStore: RuntimeStorePort
  readonly support: Pick<ToolSupport, 'writeResultItem'>
  readonly clock: () => number
}) {
  const { clock, processRunStore, runtimeStore, support } = ports

  return async ({ result, ...call }: ExecutedCall): Promise<ProviderProcessRunState | null> => {
    const { scope, requestId } = call
    // `identity` is taken out here so that its fields can be laid flat beside the others when the
    // receipt is written.
    const { identity, protocol, ...reference } = asRecord(result)
    // An answer without a protocol carries the result text itself, as the first catalogue does.
    // The whole `result` is cleaned and not the parts split off above, so the check sees all its
    // fields.
    if (protocol === undefined) {
      const cleaned = cleanExecutionResultV1(result)
      // The item has to be written before the receipt, which records its id and digest. If the
      // receipt then fails, a repeat aims at the same item.
      const { contentDigest: resultDigest, itemId: resultItemId } = await support.writeResultItem(call, cleaned)
      const { receiptId, status } = cleaned
      const now = nowFromRuntimeClockV1(clock)
      return processRunStore.recordToolReceipt({ ...call, status, receiptId, resultItemId, resultDigest, now })
    }
    // An answer with an unlisted protocol is refused before anything is written.
    const name = REFERENCE_RECEIPTS[protocol as string] ?? fail('INVALID', 'provider tool result is of no known family')
    const now = nowFromRuntimeClockV1(clock)
    // The ids in the receipt come from the answer's own `identity`, and no text is stored here. A
    // field of the reference wins over one of the same name in `identity`, and the time wins over
    // both.
    await familyOperation(processRunStore, name)({ ...asRecord(identity), ...reference, now }, { runtimeStore })
    return readRunState(processRunStore, { scope, requestId })
  }
}
