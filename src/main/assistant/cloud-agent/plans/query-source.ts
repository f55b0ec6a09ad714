/*
 * Ties a plan to an earlier canvas query through a small digested record. The builder takes the
 * digests and times of a captured bundle and its seal, then closes the record with a digest over
 * the rest. The cleaner takes such a record back as unknown data and holds it against the call,
 * the summary and the snapshot of the plan. Both go through the same facts digest and use the
 * schema name as the digest domain, so a change to the record's members has to be made on both
 * sides.
 */
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, literal, matching, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { CapturedBundle } from '../../context/cloud-captures/capture-owner.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../records/tools/accepted-identity.ts'
import { sameCanonical } from '../schema/fields.ts'

// A plan may rest on what an earlier query of the same model call has shown. It names that query; whether the query was
// really answered is for the run's records to say.

export const QUERY_SOURCE_SCHEMA = 'assistant-provider-canvas-query-creation-source-v2'

export interface QueryCreationSource {
  readonly schema: typeof QUERY_SOURCE_SCHEMA
  readonly identity: AcceptedToolIdentity
  readonly captureId: string
  readonly openedDigest: string
  readonly sealedDigest: string
  readonly snapshotDigest: string
  readonly creationContextDigest: string
  readonly canvasFactsDigest: string
  readonly readAt: number
  readonly expiresAt: number
  readonly sourceDigest: string
}

/** What of a summary a new node depends on. */
const FACT_KEYS = [
  'schema',
  'scopeDigest',
  'contentRevision',
  'geometryRevision',
  'sceneRevision',
  'selectionRevision',
  'interactionKind',
  'viewport',
  'creationContext',
] as const
export { FACT_KEYS as CANVAS_FACT_KEYS }
export type CanvasFacts = Pick<SafeCanvasSummary, (typeof FACT_KEYS)[number]>

/**
 * A name added here becomes a required key of the record and also goes through the hex test in the
 * cleaner.
 */
const DIGESTS = [
  'openedDigest',
  'sealedDigest',
  'snapshotDigest',
  'creationContextDigest',
  'canvasFactsDigest',
  'sourceDigest',
] as const
const KEYS = ['schema', 'identity', 'captureId', ...DIGESTS, 'readAt', 'expiresAt'] as const
/**
 * The two distances between readAt and expiresAt that the cleaner takes; a value between them is
 * refused.
 */
const LIFETIMES = [30_000, 300_000]

const fail = refuseBare('ASSISTANT_PROVIDER_QUERY_CREATION_SOURCE_V2_INVALID')

/**
 * Extra members are dropped, so a full summary and the facts already cut down from it lead to the
 * same digest.
 */
export const canvasFactsOf = (summary: CanvasFacts): CanvasFacts => pickMembers(summary, FACT_KEYS)

const canvasFactsDigest = (summary: CanvasFacts) =>
  digest('assistant-provider-canvas-query-creation-facts-v2', canvasFactsOf(summary))

export interface QuerySeal {
  readonly sealedDigest: string
  /** Of a further page and of details: the seal of the capture that they came from. */
  readonly sourceReference?: { readonly sealedDigest: string }
}

type SourceBundle = Pick<
  CapturedBundle,
  'identity' | 'captureId' | 'openedDigest' | 'readAt' | 'expiresAt' | 'safeSummary'
> & {
  readonly source: Pick<CapturedBundle['source'], 'snapshotDigest'>
  readonly creationContext: Pick<CreationContext, 'contextDigest'>
}

export function createAssistantProviderQueryCreationSourceV2(captured: {
  readonly bundle: SourceBundle
  readonly sealed: QuerySeal
}): QueryCreationSource {
  const { bundle, sealed } = captured
  // The body is complete before sourceDigest is taken, and that digest does not cover itself. The
  // cleaner takes it off again before it repeats the sum.
  const body = {
    schema: QUERY_SOURCE_SCHEMA,
    ...pickMembers(bundle, ['identity', 'captureId', 'openedDigest']),
    sealedDigest: (sealed.sourceReference ?? sealed).sealedDigest,
    snapshotDigest: bundle.source.snapshotDigest,
    creationContextDigest: bundle.creationContext.contextDigest,
    canvasFactsDigest: canvasFactsDigest(bundle.safeSummary),
    ...pickMembers(bundle, ['readAt', 'expiresAt']),
  } as const
  return deepFreeze({ ...body, sourceDigest: digest(QUERY_SOURCE_SCHEMA, body) })
}

/** Another call of the same model call: only its query can stand behind a plan. */
export const isOtherCallOfTurn = (query: AcceptedToolIdentity, call: AcceptedToolIdentity): boolean =>
  sameCanonical(query.scope, call.scope) &&
  query.requestId === call.requestId &&
  query.providerRunId === call.providerRunId &&
  query.modelCallRef === call.modelCallRef &&
  query.toolCallId !== call.toolCallId

/** The call, the summary and the snapshot that the plan itself is worked out from. */
export interface QuerySourceContext {
  readonly identity: AcceptedToolIdentity
  readonly summary: CanvasFacts
  readonly snapshotDigest: string
}

export function cleanAssistantProviderQueryCreationSourceV2(
  value: unknown,
  { identity: call, snapshotDigest, summary }: QuerySourceContext,
): QueryCreationSource {
  const source = exactRecord(value, KEYS, fail)
  const identity = cleanAssistantProviderAcceptedToolIdentityV2(source.identity)
  literal(source.schema, QUERY_SOURCE_SCHEMA, fail)
  literal(source.snapshotDigest, snapshotDigest, fail)
  if (!isOtherCallOfTurn(identity, call)) fail()
  matching(source.captureId, /^capture-[a-f0-9-]{36}$/, fail)
  const readAt = safeInteger(source.readAt, { min: 0 }, fail)
  // No bounds are set for expiresAt itself, since its distance from readAt decides. With readAt
  // 1000, the values 31000 and 301000 pass, while 61000 is refused.
  if (!isOneOf(safeInteger(source.expiresAt, {}, fail) - readAt, LIFETIMES)) fail()
  // Without a creation context the expected value is undefined. A source that also lacks the
  // digest still fails, because undefined is not a hex string for the loop below.
  literal(source.creationContextDigest, summary.creationContext?.contextDigest, fail)
  literal(source.canvasFactsDigest, canvasFactsDigest(summary), fail)
  for (const key of DIGESTS) hex64(source[key], fail)
  // The digest is checked over the record as it was given; the cleaned identity is put in only
  // afterwards.
  const { sourceDigest, ...body } = source
  literal(sourceDigest, digest(QUERY_SOURCE_SCHEMA, body), fail)
  return deepFreeze({ ...source, identity }) as unknown as QueryCreationSource
}
