/*
 * Takes one accepted canvas read to a stored outcome and returns a frozen reference to that
 * outcome, not the content. `execute` first looks for what an earlier attempt left, then prepares
 * the query, opens it and seals or pages it. Refused arguments and errors during sealing are
 * recorded as failures with their own kind of reference, while cancellation and errors in other
 * steps are thrown. `canResumeExecuting` goes through the same lookup and preparation but stops
 * before opening.
 */
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { exactRecord, orNull } from '#shared/kit/records.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { CaptureReference } from '../../context/cloud-captures/capture-owner.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../records/tools/accepted-identity.ts'
import { QUERY_NODES_TOOL_NAME, READ_NODE_DETAILS_TOOL_NAME } from '../catalogue/tool-names.ts'
import { toolIdentityOf } from '../plans/plan-fields.ts'
import type { AcceptedCallReads, AcceptedSourceStore } from '../records/accepted-source.ts'
import type { QueryDetailOwner } from '../records/queries/details-store.ts'
import type { ReadFailure, ReadFailureReason } from '../records/queries/failures.ts'
import { IDENTITY_FIELDS } from '../records/queries/openings.ts'
import { isDetailsQuery, type ReadPreparation } from '../records/queries/preparation.ts'
import type { ToolQueryStore } from '../records/queries/query-family.ts'
import { QUERY_OWNER_SCHEMA, type ReadReference } from '../records/queries/read-records.ts'
import type { ReadRuntimeStore } from '../records/queries/read-turns.ts'
import { DETAILS_ARGUMENTS_INVALID, QUERY_ARGUMENTS_INVALID } from '../records/queries/read-arguments.ts'
import { sameCanonical } from '../schema/fields.ts'
import { readAssistantProviderAcceptedDispatchV2 } from '../tools/accepted-tool-name.ts'
import { TOOL_REQUEST } from '../tools/retained-product.ts'
import {
  createAssistantProviderCanvasDetailsOwnerV2,
  createAssistantProviderCanvasQueryOwnerV2,
  type ReadSourceOwner,
} from './source-owners.ts'

// Carries out a call by which the model reads the canvas. Whatever happens to it, the model gets one answer: what was
// read, or why nothing could be read.

type ReadingProcessStore = AcceptedCallReads & ToolQueryStore
export interface ReadingRuntimeStore extends ReadRuntimeStore, AcceptedSourceStore {
  readonly providerProcessRuns: ReadingProcessStore
}

/** Holds what the page shows for as long as a query lives. */
export interface QueryCaptureOwner {
  readonly capture: (identity: AcceptedToolIdentity) => Promise<unknown>
  readonly readCapture: (reference: CaptureReference) => unknown
  readonly validateCurrent: (reference: CaptureReference) => boolean
  readonly validateCaptureCurrent: (reference: CaptureReference) => Promise<boolean>
  /**
   * Optional, since node queries work without it; calls for node details are then refused as
   * unavailable.
   */
  readonly readNodeDetailFacts?: (reference: CaptureReference, detailId: string, nodeRef: string) => Promise<unknown>
}

export interface QueryProductOptions {
  readonly runtimeStore: ReadingRuntimeStore
  readonly queryCaptureOwner: QueryCaptureOwner
  readonly clock?: () => number
}

export interface ToolRequest extends AcceptedToolIdentity {
  readonly protocol: typeof TOOL_REQUEST
}

type Fault = 'INVALID' | 'UNAVAILABLE' | 'CANCELED' | 'SCOPE_MISMATCH'
/**
 * Joined with a fault to form the error code. `execute` compares against the CANCELED form, so
 * prefix and fault must stay in step with that test.
 */
const CODE = 'ASSISTANT_PROVIDER_QUERY_PRODUCT_V2_'

function fail(fault: Fault, message: string): never {
  throw codedError(`${CODE}${fault}`, message)
}

/**
 * What node queries cannot do without. The port for sealing details is absent here because it is
 * tested separately and only switches details on or off.
 */
const STORE_PORTS = [
  'openToolQueryV2',
  'readToolQueryOpenedV2',
  'sealToolQueryV2',
  'readToolQueryCaptureV2',
  'pageToolQueryV2',
] as const
const CAPTURE_PORTS = ['capture', 'readCapture', 'validateCurrent', 'validateCaptureCurrent'] as const

/**
 * An undefined owner or a member that is not a function gives false, so the ports can be tested
 * without a throw.
 */
const offers = (owner: object | undefined, names: readonly string[]): boolean =>
  names.every((name) => typeof (owner as Record<string, unknown> | undefined)?.[name] === 'function')

export const hasAssistantProviderCanvasQueryProductPortsV2 = (
  runtimeStore: { readonly providerProcessRuns?: object } | undefined,
  captureOwner: object | undefined,
): boolean => offers(runtimeStore?.providerProcessRuns, STORE_PORTS) && offers(captureOwner, CAPTURE_PORTS)

function cleanRequest(value: unknown): AcceptedToolIdentity {
  const invalid = () => fail('INVALID', 'canvas read request is invalid')
  // The protocol is split off because the identity cleaner gets the identity fields alone.
  // Whatever that cleaner objects to comes out as the same INVALID error.
  const { protocol, ...identity } = exactRecord(value, ['protocol', ...IDENTITY_FIELDS], invalid)
  if (protocol !== TOOL_REQUEST) invalid()
  return orNull(() => cleanAssistantProviderAcceptedToolIdentityV2(identity)) ?? invalid()
}

/** From the error's code, or from its text when it has none. */
function readFailureReasonOf(error: unknown): ReadFailureReason {
  // The first match wins, so the order matters: 'snapshot changed after timeout' is reported as
  // stale, not as a timeout. When a code exists the message is ignored, and a reason that matches
  // nothing, such as the SCOPE_MISMATCH code of this module, ends as CANVAS_QUERY_UNAVAILABLE.
  const reason = errorCode(error) ?? errorMessage(error)
  if (reason.endsWith('QUERY_SOURCE_UNAVAILABLE')) return 'CANVAS_QUERY_SOURCE_UNAVAILABLE'
  if (/stale|(?:source|snapshot).*changed/is.test(reason)) return 'CANVAS_SNAPSHOT_STALE'
  if (/limit|exceed.*(?:bound|budget)/is.test(reason)) return 'CANVAS_QUERY_LIMIT'
  return /timeout/i.test(reason) ? 'CANVAS_QUERY_TIMEOUT' : 'CANVAS_QUERY_UNAVAILABLE'
}

/**
 * These two codes mark arguments that the model can be told about as a failed read; other errors
 * of the preparation are not turned into an answer.
 */
const isRefusal = (error: unknown): boolean =>
  isOneOf(errorCode(error), [QUERY_ARGUMENTS_INVALID, DETAILS_ARGUMENTS_INVALID])

/**
 * Serves a fresh seal and a stored capture alike, since both carry `reference` and `sealedDigest`.
 * A repeated call therefore gets a reference of the same shape.
 */
const sealedReference = (identity: AcceptedToolIdentity, seal: { reference: ReadReference; sealedDigest: string }) =>
  Object.freeze({
    protocol: 'assistant-provider-canvas-query-result-reference-v2' as const,
    ...identity,
    ...pickMembers(seal.reference, ['captureId', 'openedDigest']),
    sealedDigest: seal.sealedDigest,
  })

/**
 * Holds no capture id or opened digest, because a call refused for its arguments fails before it
 * is opened.
 */
const failedReference = (identity: AcceptedToolIdentity, { outcomeDigest }: ReadFailure) =>
  Object.freeze({
    protocol: 'assistant-provider-canvas-query-failure-reference-v2' as const,
    ...identity,
    outcomeDigest,
  })

export type ReadResultReference = ReturnType<typeof sealedReference> | ReturnType<typeof failedReference>

export function createAssistantProviderCanvasQueryProductV2(options: QueryProductOptions) {
  const { clock = Date.now, queryCaptureOwner, runtimeStore } = options
  if (!hasAssistantProviderCanvasQueryProductPortsV2(runtimeStore, queryCaptureOwner)) {
    fail('UNAVAILABLE', 'canvas reads are not offered here')
  }
  const process = runtimeStore.providerProcessRuns
  const queryOwner = createAssistantProviderCanvasQueryOwnerV2({ runtimeStore })
  const detailsOwner = createAssistantProviderCanvasDetailsOwnerV2({ runtimeStore })
  const { readNodeDetailFacts } = queryCaptureOwner
  // Details need both sides: a store that can seal them and a page that can supply the facts.
  // `ownerFor` picks the details owner only when this is true.
  const hasDetails = offers(process, ['sealToolQueryDetailsV2']) && typeof readNodeDetailFacts === 'function'

  const queryDetailOwner: QueryDetailOwner = Object.freeze<QueryDetailOwner>({
    /** The page knows the query that captured, and never the later call that asks for a node of it. */
    async readNodeDetailFacts({ detailId, detailIdentity, nodeRef, sourceReference }) {
      const identity = toolIdentityOf(sourceReference)
      // The tool call id is made equal on both sides, so only the rest of the identity is
      // compared. A details call may differ from the query it builds on in that id and in nothing
      // else.
      const isSameCall = sameCanonical({ ...identity, toolCallId: '' }, { ...detailIdentity, toolCallId: '' })
      if (!isSameCall) fail('SCOPE_MISMATCH', 'node details of another model call')
      const { captureId, openedDigest } = sourceReference
      // The assertion rests on `hasDetails`. The function is called detached from its owner, so it
      // must not rely on `this`.
      return readNodeDetailFacts!({ identity, captureId, openedDigest }, detailId, nodeRef)
    },
    validateCurrent: (reference) => queryCaptureOwner.validateCurrent(reference),
    validateCaptureCurrent: (reference) => queryCaptureOwner.validateCaptureCurrent(reference),
  })

  /** What an earlier attempt at the call has left. */
  async function readEarlier(identity: AcceptedToolIdentity) {
    const { requestId, scope, toolCallId } = identity
    const answer = await process.read({ scope, requestId })
    const tools = answer.status === 'ok' ? answer.state.tools.filter((tool) => tool.toolCallId === toolCallId) : []
    // No record and several records for the id both leave the owner empty, and the call is then
    // treated as having no earlier attempt.
    const { schema, state } = tools.length === 1 ? tools[0]!.owner : {}
    if (schema !== QUERY_OWNER_SCHEMA) return {}
    if (state === 'query-failed') {
      const { failure } = await process.readToolQueryFailureV2(identity)
      return { outcome: failedReference(identity, failure) }
    }
    // A query that is neither failed nor sealed was only begun. Its opened record is returned so
    // that `execute` goes on with that preparation.
    const opened = await process.readToolQueryOpenedV2(identity)
    if (state !== 'query-sealed') return { opened }
    const { captureId, openedDigest } = opened
    return {
      outcome: sealedReference(
        identity,
        await process.readToolQueryCaptureV2({ ...identity, captureId, openedDigest }),
      ),
    }
  }

  async function ownerFor(identity: AcceptedToolIdentity): Promise<ReadSourceOwner> {
    // The tool name comes from the accepted dispatch in the store, as the request carries none.
    const toolName = await readAssistantProviderAcceptedDispatchV2(runtimeStore, identity)
    if (toolName === QUERY_NODES_TOOL_NAME) return queryOwner
    const isDetails = toolName === READ_NODE_DETAILS_TOOL_NAME
    return isDetails && hasDetails ? detailsOwner : fail('UNAVAILABLE', 'the call reads no canvas')
  }

  // A stored preparation is validated again instead of being made anew, so a resumed call
  // continues with what it was opened with.
  const prepare = (owner: ReadSourceOwner, identity: AcceptedToolIdentity, opened?: { preparation: ReadPreparation }) =>
    opened ? owner.validate(opened.preparation) : owner.prepare(identity)

  function assertWanted(signal: AbortSignal | undefined): void {
    if (signal?.aborted) fail('CANCELED', 'canvas read was canceled')
  }

  async function seal(
    identity: AcceptedToolIdentity,
    { captureId, openedDigest, preparation }: { preparation: ReadPreparation; captureId: string; openedDigest: string },
    signal: AbortSignal | undefined,
  ) {
    const isDetails = isDetailsQuery(preparation)
    // Only a node query without a snapshot digest takes a new capture. With a digest it pages
    // through an earlier snapshot, and details likewise build on an earlier query.
    const isNew = !isDetails && preparation.request.snapshotDigest === undefined
    if (isNew) await queryCaptureOwner.capture(identity)
    // Checked after the capture because the signal may fire during that wait. Once sealing has
    // begun, the signal is not consulted until an error arises.
    assertWanted(signal)
    const input = { ...identity, captureId, openedDigest, now: clock() }
    if (isDetails) return process.sealToolQueryDetailsV2(input, { queryDetailOwner, runtimeStore })
    const hooks = { queryCaptureOwner, runtimeStore }
    return isNew ? process.sealToolQueryV2(input, hooks) : process.pageToolQueryV2(input, hooks)
  }

  return Object.freeze({
    async execute(
      request: ToolRequest,
      { signal }: { readonly signal?: AbortSignal } = {},
    ): Promise<ReadResultReference> {
      const identity = cleanRequest(request)
      const { opened: earlier, outcome } = await readEarlier(identity)
      // A finished call returns its outcome before the signal is looked at, so repeating it writes
      // nothing new, even when it has been canceled meanwhile.
      if (outcome) return outcome
      assertWanted(signal)
      const owner = await ownerFor(identity)
      let preparation: ReadPreparation
      try {
        preparation = await prepare(owner, identity, earlier)
      } catch (error) {
        // A refusal is recorded only while the call is still wanted; after an abort even bad
        // arguments are thrown, not stored as an answer.
        if (!isRefusal(error) || signal?.aborted) throw error
        const refused = await process.recordToolQueryRejectedV2({ ...identity, now: clock() }, { runtimeStore })
        return failedReference(identity, refused.failure)
      }
      const hooks = { queryOwner: owner, runtimeStore }
      // Stands outside the `try`, so an error in opening is thrown and not recorded as a failed
      // read. A resumed call comes through here too, so the store has to accept its stored
      // preparation again.
      const opened = await process.openToolQueryV2({ ...identity, preparation, now: clock() }, hooks)
      try {
        return sealedReference(identity, await seal(identity, opened, signal))
      } catch (error) {
        // Cancellation records no failure. The query keeps no outcome, and a later `execute` can
        // find it opened and carry on.
        if (signal?.aborted || errorCode(error) === `${CODE}CANCELED`) throw error
        const facts = { ...identity, reasonCode: readFailureReasonOf(error), now: clock() }
        const { failure } = await process.recordToolQueryFailureV2(facts, { runtimeStore })
        return failedReference(identity, failure)
      }
    },

    /** Whether a call that was begun before can be taken to its end. */
    async canResumeExecuting(request: ToolRequest): Promise<boolean> {
      try {
        const identity = cleanRequest(request)
        const run = await runtimeStore.runStore.getRun({ scope: identity.scope })
        // A run that is missing, has ended or has been asked to stop takes no further reads.
        if (!run || run.terminal || run.stopIntent) return false
        const { opened, outcome } = await readEarlier(identity)
        // An existing outcome is enough, since `execute` would simply return it. Otherwise the
        // preparation is tried out and its result dropped.
        if (!outcome) await prepare(await ownerFor(identity), identity, opened)
        return true
      } catch {
        // Every error means no, including a malformed request, so a caller gets an answer and not
        // a rejected promise.
        return false
      }
    },
  })
}
