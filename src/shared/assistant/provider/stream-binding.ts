import { sha256 } from '#primitives'
import { exactRecord, hex64, matching, orNull, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { createProviderStreamV1Event, PROVIDER_RUN_ID_PATTERN, PROVIDER_STREAM_PROTOCOL } from './stream-events.ts'
import { PROVIDER_STREAM_V1_LIMITS, type ProviderStreamV1Event } from './stream-types.ts'

// An event of the service, bound to the run that it belongs to here and chained to the event before it.

export interface ProviderStreamIdentity {
  readonly scope: RunScope
  readonly requestId: string
  /** The service's own id of the run. */
  readonly providerRunId: string
}

/** One that was read from somewhere and is not checked yet. */
export type GivenStreamIdentity = { readonly [Key in keyof ProviderStreamIdentity]?: unknown }

export interface BoundProviderStreamEvent extends ProviderStreamIdentity {
  readonly protocol: typeof PROVIDER_STREAM_PROTOCOL
  readonly sequence: number
  readonly previousDigest: string
  readonly eventDigest: string
  readonly type: ProviderStreamV1Event['type']
  readonly payload: ProviderStreamV1Event['payload']
}

const fail = refuseBare('PROVIDER_STREAM_BINDING_INVALID')

const cleanScope = (value: unknown): RunScope => orNull(() => runScope(value)) ?? fail()

function cleanRequestId(value: unknown): string {
  const id = text(value, { maxCodePoints: 180, trimmed: true, noControls: true }, fail)
  return /[/\\]/.test(id) ? fail() : id
}

/** The members stay apart, whatever they hold. */
const digestOf = (label: string, { scope, requestId, providerRunId }: ProviderStreamIdentity, ...rest: unknown[]) =>
  sha256(JSON.stringify([label, PROVIDER_STREAM_PROTOCOL, ...Object.values(scope), requestId, providerRunId, ...rest]))

const genesisOf = (identity: ProviderStreamIdentity): string =>
  digestOf('tessary-assistant-provider-stream-v1-genesis', identity)

/** What the first event of a run is chained to. */
export function assistantProviderStreamGenesisDigest(input: GivenStreamIdentity): string {
  const { scope, requestId, providerRunId } = exactRecord(input, ['scope', 'requestId', 'providerRunId'], fail)
  return genesisOf({
    scope: cleanScope(scope),
    requestId: cleanRequestId(requestId),
    providerRunId: matching(providerRunId, PROVIDER_RUN_ID_PATTERN, fail),
  })
}

export interface StreamBinding {
  readonly event: unknown
  /** Empty for the first event. Otherwise the caller vouches for it. */
  readonly previousDigest: unknown
  readonly requestId: unknown
  readonly scope: unknown
}

/** The same input always gives the same envelope, so a stored one is proved by binding its event again. */
export function bindAssistantProviderStreamV1Event(input: StreamBinding): BoundProviderStreamEvent {
  const given = exactRecord(input, ['event', 'previousDigest', 'requestId', 'scope'], fail)
  const { runId: providerRunId, sequence, type, payload } = createProviderStreamV1Event(given.event)
  safeInteger(sequence, { max: PROVIDER_STREAM_V1_LIMITS.eventsPerRun }, fail)
  const identity = { scope: cleanScope(given.scope), requestId: cleanRequestId(given.requestId), providerRunId }
  const isFirst = given.previousDigest === ''
  if (isFirst && sequence !== 1) fail()
  const previousDigest = isFirst ? genesisOf(identity) : hex64(given.previousDigest, fail)
  const label = 'tessary-assistant-provider-stream-v1-event'
  const eventDigest = digestOf(label, identity, previousDigest, sequence, type, JSON.stringify(payload))
  const protocol = PROVIDER_STREAM_PROTOCOL
  return Object.freeze({ protocol, ...identity, sequence, previousDigest, eventDigest, type, payload })
}
