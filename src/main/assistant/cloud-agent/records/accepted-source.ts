/*
 * Finds the exact arguments text of one tool call and proves that the call may still be prepared.
 * The expected capability and the store are checked once, when the reader is built. Each read then
 * goes through the run, its process state, its start descriptor and its events in that order, and
 * the first check that does not hold ends it. The process state also limits which events count, so
 * it has to be read before them. The reader keeps no results between reads.
 */
import type { ProviderStreamIdentity } from '#shared/assistant/provider/stream-binding.ts'
import { PROVIDER_STREAM_V1_LIMITS, type ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, list, plainRecord } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../records/tools/accepted-identity.ts'
import type { EventSnapshot } from '../../store/provider-events.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import { QUERY_NODES_TOOL_NAME, READ_NODE_DETAILS_TOOL_NAME } from '../catalogue/tool-names.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ProviderProcessRunState, ProviderStartDescriptor, ReadAnswer } from '../types.ts'
import { cleanFrozenStart } from './frozen-start.ts'
import { toolNameDigest } from './tool-families.ts'

// What a model asked for, word for word, taken from what the service sent and what the run was started with. Nobody who
// carries a call out is told its arguments by anyone else.

interface OfRequest {
  readonly scope: RunScope
  readonly requestId: string
}

/** The reads that say what a run's model called. */
export interface AcceptedCallReads {
  readonly read: (input: OfRequest) => Promise<ReadAnswer<{ readonly state: ProviderProcessRunState }>>
  readonly readStartDescriptor: (
    input: OfRequest,
  ) => Promise<ReadAnswer<{ readonly descriptor: ProviderStartDescriptor }>>
}

/** The events of a run as the service sent them. */
export interface ProviderEventReader {
  readonly read: (input: ProviderStreamIdentity) => Promise<Pick<EventSnapshot, 'status' | 'events'>>
}

/**
 * Narrowed to the operations the reader calls. checkStore tests the same names at run time, so an
 * operation added here has to be added there too.
 */
export interface AcceptedSourceStore {
  readonly runStore: Pick<CoreRunStore, 'getRun'>
  readonly providerProcessRuns: AcceptedCallReads
  readonly providerEvents: ProviderEventReader
}

export interface ExpectedCapability {
  readonly toolName: string
  readonly permission: string
  readonly catalogVersion: typeof CATALOG_V2
}

type SourceFault = 'UNAVAILABLE' | 'IDENTITY_CONFLICT'

export interface AcceptedSourceOptions {
  readonly runtimeStore: AcceptedSourceStore
  readonly expected: ExpectedCapability
  /** Fails with the caller's own codes; those of malformed input stay. */
  readonly failure?: (fault: SourceFault, message: string) => never
}

export interface AcceptedSource {
  /**
   * Comes from the tool's entry in the process state, while the other members come from the ready
   * event, its predecessor or the start.
   */
  readonly requestSequence: number
  /** Of the event that completed the call's arguments. */
  readonly readySequence: number
  readonly readyEventDigest: string
  readonly readyEvent: ProviderStreamV1Event
  /**
   * Digest of the event directly before the ready one. Event digests are chained, so it is needed
   * to derive readyEventDigest again.
   */
  readonly previousDigest: string
  readonly start: ProviderStartDescriptor
  readonly argumentsText: string
}

/**
 * The tools held to the stricter owner rule in activeToolOf.
 */
const READS = [QUERY_NODES_TOOL_NAME, READ_NODE_DETAILS_TOOL_NAME]

/**
 * Stands in as the failure function when the caller gives none, and reports malformed input in
 * either case.
 */
function failWith(fault: 'INVALID' | SourceFault, message: string): never {
  throw codedError(`ASSISTANT_PROVIDER_ACCEPTED_SOURCE_V2_${fault}`, message)
}

/**
 * Takes the label first and gives back the callback that the record helpers call with an optional
 * reason. For example, invalid('providerEvents')('missing operation') reads "providerEvents is
 * invalid (missing operation)".
 */
const invalid =
  (label: string): Fail =>
  (reason) =>
    failWith('INVALID', reason === undefined ? `${label} is invalid` : `${label} is invalid (${reason})`)

const plain = (value: unknown, label: string): UnknownRecord => plainRecord(value, invalid(label))

function checkStore(value: unknown): void {
  const store = plain(value, 'runtime store')
  const needed = {
    runStore: ['getRun'],
    providerProcessRuns: ['read', 'readStartDescriptor'],
    providerEvents: ['read'],
  }
  for (const [part, operations] of Object.entries(needed)) {
    const owner = plain(store[part], part)
    if (!operations.every((name) => typeof owner[name] === 'function')) invalid(part)('missing operation')
  }
}

function checkExpected(value: unknown): void {
  // An extra member already fails here, under the code of snapshotExact and not that of this
  // reader.
  const { toolName, permission, catalogVersion } = snapshotExact(plain(value, 'expected capability'), [
    'toolName',
    'permission',
    'catalogVersion',
  ])
  const capability = getAssistantToolCapabilityV2(toolName as string)
  // The permission has to be the one registered for this very tool, since readStart later looks
  // for it among the permissions the run was started with. A mismatched pair would test the wrong
  // grant.
  if (!capability || catalogVersion !== CATALOG_V2 || capability.permission !== permission) {
    failWith('INVALID', 'expected capability is not a registered contract')
  }
}

/** Reads what one tool was called with, while the call may still be prepared. It writes nothing. */
export function createAssistantProviderAcceptedSourceReaderV2(options: AcceptedSourceOptions) {
  exactRecord(options, ['runtimeStore', 'expected'], invalid('options'), ['failure'])
  const { runtimeStore, expected, failure = failWith } = options
  // Only the type can be tested here. The checks below count on this function to throw: if it
  // returned, assertActiveRun would finish normally for a stopped run.
  if (typeof failure !== 'function') invalid('failure')()
  checkExpected(expected)
  checkStore(runtimeStore)
  const { runStore, providerProcessRuns, providerEvents } = runtimeStore
  const { toolName, permission } = expected

  async function assertActiveRun({ scope }: AcceptedToolIdentity): Promise<void> {
    const run = await runStore.getRun({ scope })
    if (!run) return failure('UNAVAILABLE', 'the run does not exist')
    plain(run, 'run')
    // A stop that was merely requested is enough to refuse, even though the run is not terminal
    // yet.
    const isActive = run.kind === 'model-task' && !run.terminal && !run.stopIntent && sameCanonical(run.scope, scope)
    if (!isActive) failure('UNAVAILABLE', 'only an active model task may prepare a tool')
  }

  // Picks the one entry of this call from the process state, after proving that the state belongs
  // to the same model call and is still going on. Which owners it accepts depends on whether the
  // tool is a read.
  function activeToolOf(state: ProviderProcessRunState, call: AcceptedToolIdentity) {
    const { cancelIntent, identity, providerRunId, terminal } = state
    for (const [label, part] of Object.entries({ 'run state': state, identity, cancelIntent })) plain(part, label)
    // The state was looked up by scope and request id only, so the model call and the provider run
    // still have to be compared.
    const isOwn =
      identity.requestId === call.requestId &&
      identity.modelCallRef === call.modelCallRef &&
      providerRunId === call.providerRunId &&
      sameCanonical(identity.scope, call.scope)
    if (!isOwn || terminal || cancelIntent.state !== 'none') {
      failure('IDENTITY_CONFLICT', 'the call belongs to another or inactive model call')
    }
    const bounds = { max: PROVIDER_STREAM_V1_LIMITS.eventsPerRun }
    list(state.tools, bounds, (each) => plain(each, 'tool call'), invalid('tool calls'))
    // Exactly one entry may carry the call id, since two would leave it open which one is meant.
    // The entry holds its tool's name as a digest, so the expected name is digested for the
    // comparison.
    const [tool, ...others] = state.tools.filter(({ toolCallId }) => toolCallId === call.toolCallId)
    if (!tool || others.length > 0 || tool.nameDigest !== toolNameDigest(toolName)) {
      return failure('IDENTITY_CONFLICT', 'the run has no single call of this tool')
    }
    const owner = plain(tool.owner, 'tool owner')
    const isRead = isOneOf(toolName, READS)
    // The whole owner is compared, so one with any further member does not count as an opened
    // query.
    const isOpened =
      isRead && sameCanonical(owner, { schema: 'assistant-provider-canvas-query-owner-v2', state: 'query-opened' })
    if (tool.executionState !== 'executing' || !(isOpened || isOneOf(owner.state, ['none', 'prepared']))) {
      failure('UNAVAILABLE', 'the call can no longer be prepared')
    }
    // The check above lets the states none and prepared through for every tool. A read is
    // narrower: an owner in state prepared passes there and fails here, and so does one in state
    // none that has other members.
    if (isRead && !isOpened && !sameCanonical(owner, { state: 'none' })) {
      failure('UNAVAILABLE', 'a read cannot take over another owner')
    }
    return tool
  }

  async function readStart({ modelCallRef, requestId, scope }: AcceptedToolIdentity): Promise<ProviderStartDescriptor> {
    const answer = await providerProcessRuns.readStartDescriptor({ scope, requestId })
    if (answer.status !== 'ok') return failure('UNAVAILABLE', 'what the run was started with is not available')
    const start = cleanFrozenStart(answer.descriptor, scope)
    // The tool and its permission must both have been granted at the start, to this same model
    // call. Being in the catalogue is not enough.
    const isGranted =
      start.toolCatalogVersion === CATALOG_V2 &&
      start.modelCallRef === modelCallRef &&
      start.toolNames.includes(toolName) &&
      start.actionPermissions.includes(permission)
    return isGranted ? start : failure('IDENTITY_CONFLICT', 'the run was started without this tool')
  }

  async function readReadyEvent({ providerRunId, requestId, scope, toolCallId }: AcceptedToolIdentity, upTo: number) {
    const { events, status } = await providerEvents.read({ scope, requestId, providerRunId })
    if (status !== 'ok') return failure('UNAVAILABLE', 'the events of the run are not available')
    // flatMap filters and maps in one step, which keeps the payload narrowed to a tool event for
    // the checks below.
    const ready = events.flatMap(({ event, eventDigest }) =>
      event.type === 'tool' && event.payload.phase === 'call_ready' && event.payload.toolCallId === toolCallId
        ? [{ event, eventDigest, payload: event.payload }]
        : [],
    )
    // The default is evaluated only when the list is empty, and then it throws, so the names on
    // the left are always set afterwards.
    const [{ event, eventDigest, payload } = failure('IDENTITY_CONFLICT', 'the call is not ready'), ...others] = ready
    // The list is taken to start at sequence 1 without gaps, so event n sits at index n - 1 and
    // its predecessor at n - 2. Sequence 2 looks at index 0; sequence 1 looks at index -1, finds
    // nothing and fails below.
    const previous = events[event.sequence - 2]
    // upTo is the last sequence the process state covers. With upTo 5, a ready event at 6 is in
    // the stream but not yet in the state, so it does not count.
    if (!previous || others.length > 0 || payload.name !== toolName || event.sequence > upTo) {
      return failure('IDENTITY_CONFLICT', 'the events of the run do not hold this call')
    }
    return { event, eventDigest, previousDigest: previous.eventDigest, argumentsText: payload.arguments }
  }

  return Object.freeze({
    async read(value: AcceptedToolIdentity): Promise<AcceptedSource> {
      // Everything after this uses the cleaned identity, so the stores are not asked with
      // unchecked ids.
      const call = cleanAssistantProviderAcceptedToolIdentityV2(value)
      await assertActiveRun(call)
      const answer = await providerProcessRuns.read({ scope: call.scope, requestId: call.requestId })
      if (answer.status !== 'ok') return failure('UNAVAILABLE', 'the state of the run is not available')
      const { requestSequence } = activeToolOf(answer.state, call)
      const start = await readStart(call)
      // The events are read after the state and may have grown meanwhile. Passing the earlier
      // afterSequence keeps the two consistent.
      const ready = await readReadyEvent(call, answer.state.afterSequence)
      return Object.freeze({
        requestSequence,
        readySequence: ready.event.sequence,
        readyEventDigest: ready.eventDigest,
        readyEvent: ready.event,
        previousDigest: ready.previousDigest,
        start,
        argumentsText: ready.argumentsText,
      })
    },
  })
}
