/*
 * Builds and checks the sealed request of a retained tool call. createPreparation gathers the
 * fields from an accepted source, puts a digest over them and sends the whole through
 * cleanPreparation, which is also the way in for a stored one. The checks have two layers: clean
 * and assertReadyEvent need nothing but the value, while assertSource holds it against the run's
 * state, journal records and start descriptor. The descriptor that assertSource returns is the one
 * from which the answer is then worked out.
 */
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { createProviderStreamV1Event } from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { oneOf, safeInteger } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { utf8Length } from '#primitives'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../../records/tools/accepted-identity.ts'
import {
  type AssistantProviderToolCatalogBinding,
  BINDING_FIELDS,
  CATALOG_V2,
  cleanAssistantProviderToolCatalogBinding,
} from '../../schema/catalog-binding.ts'
import { DIGEST, exact, fail, safeId, sameCanonical } from '../../schema/fields.ts'
import type { FoldState, ProviderProcessRunState, ProviderStartDescriptor } from '../../types.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import type { AcceptedSource } from '../accepted-source.ts'
import { assertAcceptedToolEvent } from '../acknowledgements.ts'
import { callEntryOf } from '../call-entry.ts'
import { cleanFrozenStart, frozenStartDigest } from '../frozen-start.ts'
import { toolNameDigest } from '../tool-families.ts'
import { NAMES, permissionFor, type RetainedTool } from './contract.ts'

// The request behind an answer of the main process: which call it was, word for word, and what the run was allowed.

export const PREPARATION_SCHEMA = 'assistant-provider-retained-preparation-v2'

/**
 * Counts the UTF-8 bytes of the canonical JSON, without the preparation digest.
 */
const MAX_BYTES = 98_304
/**
 * A field added to RetainedPreparation belongs here and in createPreparation too, since clean
 * holds each value against this list.
 */
const FIELDS = [
  'schema',
  'identity',
  'toolName',
  'permission',
  'requestSequence',
  'readySequence',
  'readyEventDigest',
  'startDescriptorDigest',
  'catalogBinding',
  'argumentsDigest',
  'readyEvent',
  'previousDigest',
] as const
const DIGESTS = ['readyEventDigest', 'startDescriptorDigest', 'argumentsDigest', 'previousDigest'] as const

type CatalogBinding = AssistantProviderToolCatalogBinding & { readonly toolGrantDigest: string }

export interface RetainedPreparation {
  readonly schema: typeof PREPARATION_SCHEMA
  readonly identity: AcceptedToolIdentity
  readonly toolName: RetainedTool
  readonly permission: string
  readonly requestSequence: number
  readonly readySequence: number
  readonly readyEventDigest: string
  readonly startDescriptorDigest: string
  readonly catalogBinding: CatalogBinding
  readonly argumentsDigest: string
  readonly readyEvent: ProviderStreamV1Event
  readonly previousDigest: string
  readonly preparationDigest: string
}

const invalid = (): never => fail('INVALID', 'provider retained preparation is invalid')
const changed = (): never => fail('IDENTITY_CONFLICT', 'provider retained preparation changed')

const argumentsDigestOf = (argumentsText: string): string =>
  digest('assistant-provider-retained-arguments-v2', { argumentsText })

/**
 * A field that the start lacks is written as null, so that a binding has the same keys whichever
 * start it comes from and can be compared as a whole.
 */
const bindingOf = (start: UnknownRecord): UnknownRecord =>
  Object.fromEntries([...BINDING_FIELDS, 'toolGrantDigest'].map((name) => [name, start[name] ?? null]))

/** The text that the model sent. */
export function argumentsTextOf({ readyEvent }: Pick<RetainedPreparation, 'readyEvent'>): string {
  // Only a call_ready event of a tool has the finished arguments. With any other event the
  // preparation counts as changed, and no empty text is returned.
  const isReady = readyEvent.type === 'tool' && readyEvent.payload.phase === 'call_ready'
  return isReady ? readyEvent.payload.arguments : changed()
}

function assertReadyEvent(preparation: Omit<RetainedPreparation, 'preparationDigest'>): void {
  const { identity, previousDigest, readyEvent: event } = preparation
  const { requestId, scope } = identity
  // The digest is worked out anew from the event together with the digest before it, the request
  // and the scope. That ties the event to its place in the stream, so the same words from
  // elsewhere do not pass.
  const { eventDigest } = bindAssistantProviderStreamV1Event({ event, previousDigest, requestId, scope })
  // The preparation repeats several facts of the event, such as name, call and sequence. Each copy
  // must agree, as later code reads the copies and not the event.
  const isOwn =
    event.type === 'tool' &&
    event.payload.phase === 'call_ready' &&
    event.payload.name === preparation.toolName &&
    event.payload.toolCallId === identity.toolCallId &&
    event.runId === identity.providerRunId &&
    event.sequence === preparation.readySequence &&
    eventDigest === preparation.readyEventDigest
  // The arguments are stated twice, as text in the event and as a digest beside it, and the two
  // must match.
  if (!isOwn || argumentsDigestOf(argumentsTextOf(preparation)) !== preparation.argumentsDigest) changed()
}

function clean(value: unknown): RetainedPreparation {
  const { preparationDigest, ...given } = exact(value, [...FIELDS, 'preparationDigest'], [], PREPARATION_SCHEMA)
  const identity = cleanAssistantProviderAcceptedToolIdentityV2(given.identity)
  // The grant digest is no part of the catalogue binding proper, so it is split off before the
  // binding is cleaned and gets its own check below.
  const { toolGrantDigest, ...rest } = exact(
    given.catalogBinding,
    [...BINDING_FIELDS, 'toolGrantDigest'],
    [],
    'provider retained catalog binding',
  )
  const binding = cleanAssistantProviderToolCatalogBinding(rest)
  const toolName = oneOf(given.toolName, NAMES, invalid)
  const requestSequence = safeInteger(given.requestSequence, { min: 1 }, invalid)
  // A call is requested before it is ready: with requestSequence 1 the ready event has sequence 2
  // or higher. A requestSequence of 0 already fails the line before.
  safeInteger(given.readySequence, { min: requestSequence + 1 }, invalid)
  for (const name of DIGESTS) safeId(given[name], DIGEST, name)
  safeId(toolGrantDigest, DIGEST, 'provider tool grant digest')
  // The permission must be the one that the catalogue gives this tool, so a stored preparation
  // cannot claim another.
  const isGranted = given.permission === permissionFor(toolName) && binding.toolCatalogVersion === CATALOG_V2
  if (given.schema !== PREPARATION_SCHEMA || !isGranted) invalid()
  const readyEvent = createProviderStreamV1Event(given.readyEvent)
  // The body takes the cleaned identity and the rebuilt event, and the digest below is taken over
  // these. A value that cleaning would alter therefore no longer fits its digest.
  const body = { ...given, identity, readyEvent } as unknown as Omit<RetainedPreparation, 'preparationDigest'>
  assertReadyEvent(body)
  // Too many bytes and a wrong digest end in the same error.
  const isWhole = utf8Length(canonicalJson(body)) <= MAX_BYTES && digest(PREPARATION_SCHEMA, body) === preparationDigest
  return isWhole ? deepFreeze({ ...body, preparationDigest }) : changed()
}

export const cleanPreparation = (value: unknown): RetainedPreparation =>
  cleanImmutableQueryData(PREPARATION_SCHEMA, value, clean)

export function createPreparation(
  identity: AcceptedToolIdentity,
  toolName: RetainedTool,
  source: AcceptedSource,
): RetainedPreparation {
  const { argumentsText, previousDigest, readyEvent, readyEventDigest, readySequence, requestSequence, start } = source
  // The body repeats the names in FIELDS, leaving out only the digest that is added at the end.
  const body = {
    schema: PREPARATION_SCHEMA,
    identity,
    toolName,
    permission: permissionFor(toolName),
    requestSequence,
    readySequence,
    readyEventDigest,
    startDescriptorDigest: frozenStartDigest(start),
    catalogBinding: bindingOf({ ...start }),
    argumentsDigest: argumentsDigestOf(argumentsText),
    readyEvent,
    previousDigest,
  }
  // Going through the cleaner means that a source whose parts contradict each other is refused
  // now, before anything is sealed on it.
  return cleanPreparation({ ...body, preparationDigest: digest(PREPARATION_SCHEMA, body) })
}

/** The run accepted exactly this call, and was started with its tool. Answers what it was started with. */
export function assertSource(
  state: FoldState | ProviderProcessRunState,
  preparation: RetainedPreparation,
  records: readonly JournalRecord[],
  startDescriptor: ProviderStartDescriptor | undefined,
): ProviderStartDescriptor {
  const { identity, permission, readyEventDigest, readySequence, requestSequence, toolName } = preparation
  const tool = callEntryOf(state as ProviderProcessRunState, identity)
  const start = cleanFrozenStart(startDescriptor, identity.scope)
  // The call entry is compared by name digest, so the name is hashed here first.
  if (tool.nameDigest !== toolNameDigest(toolName) || tool.requestSequence !== requestSequence) changed()
  // The event inside the preparation proves only that it agrees with itself. That the run accepted
  // it has to come from the journal records.
  assertAcceptedToolEvent({ ...preparation, sequence: readySequence, eventDigest: readyEventDigest }, records)
  // The first five conditions ask whether the run was allowed this tool at all: catalogue, model
  // call, tool name, permission and mode. The last two ask whether it is the very start that the
  // preparation was made from, so a preparation from a run with other grants fails even when the
  // tool is allowed in both.
  const isGranted =
    start.toolCatalogVersion === CATALOG_V2 &&
    start.modelCallRef === identity.modelCallRef &&
    start.toolNames.includes(toolName) &&
    start.actionPermissions.includes(permission) &&
    isOneOf(start.assistantModeId, ['low-risk-auto', 'ask-each-step']) &&
    frozenStartDigest(start) === preparation.startDescriptorDigest &&
    sameCanonical(bindingOf({ ...start }), preparation.catalogBinding)
  return isGranted ? start : fail('IDENTITY_CONFLICT', 'the run was started without this tool')
}
