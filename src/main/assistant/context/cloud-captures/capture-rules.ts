/*
 * Sets the limits, failure codes and checks for a canvas query capture, where a page answers with
 * a source, a safe summary and a creation context. cleanAssistantCanvasQueryCaptureResultV2 passes
 * the answer through copyAssistantCanvasQueryDataV2, compares it with its CaptureRequest, has the
 * inventory owner validate the source, and then holds the summary and the creation context against
 * that source. Mismatches found here are refused as INVALID, while an unknown lifetime policy has
 * a code of its own.
 */
import { sha256, utf8Length } from '#primitives'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '#shared/assistant/catalogue/bundle.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import { REVISIONS, type CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { QueryScope } from '#shared/assistant/formats/main-canvas.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { copyAssistantCanvasWireData } from '#shared/assistant/formats/wire-data.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, literal, orNull } from '#shared/kit/records.ts'
import { scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import type { Steps } from '#shared/kit/steps.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { InventoryOwner } from './capture-inventory.ts'

export const MAX_CAPTURE_BYTES = 8 * 1024 * 1024
export const MODEL_TURN_POLICY = 'model-turn-5m-v1'
const CAPTURE_SCHEMA = 'assistant-canvas-query-capture-v2'

export type CaptureFailure =
  | 'UNAVAILABLE'
  | 'SCOPE_UNAVAILABLE'
  | 'CONFLICT'
  | 'LIMIT'
  | 'STALE'
  | 'TIMEOUT'
  | 'SEND_FAILED'
  | 'INVALID'

/** Callers tell the failures apart by the end of the code. */
export const captureError = (reason: CaptureFailure) => codedError(`ASSISTANT_CANVAS_QUERY_CAPTURE_V2_${reason}`)

export function refuseCapture(reason: CaptureFailure): never {
  throw captureError(reason)
}
/**
 * TypeScript narrows after a bare call only if its never is annotated, and this one is inferred,
 * so places that need narrowing write return fail().
 */
const fail = () => refuseCapture('INVALID')

/** In milliseconds from the opening of the query, which nothing renews. */
export function captureLifetimeForPreparation({
  captureLifetimePolicy: policy,
}: {
  readonly captureLifetimePolicy?: unknown
}): number {
  // Only undefined gets the default of 30 seconds. Null or an unknown string throws instead of
  // falling back to it.
  if (policy === undefined) return 30_000
  if (policy === MODEL_TURN_POLICY) return 300_000
  throw codedError('ASSISTANT_QUERY_LIFETIME_POLICY_INVALID')
}

export function copyAssistantCanvasQueryDataV2<Value>(value: Value, maxBytes = MAX_CAPTURE_BYTES): Value {
  // The wrapper object keeps a value that is itself null apart from the null that stands for a
  // failed copy.
  const copied = orNull(() => ({ value: copyAssistantCanvasWireData(value) })) ?? fail()
  // What any record may hold is measured already.
  const isTooLarge = maxBytes < MAX_CAPTURE_BYTES && utf8Length(JSON.stringify(copied.value)) > maxBytes
  return isTooLarge ? fail() : copied.value
}

/** The run as pages hear of it: references that belong to this run and say nothing of its ids. */
export function publicScopeOf(scope: RunScope): QueryScope {
  const digestOfRun = scopeDigest(scope)
  // The word is hashed together with the digest of the run, so the references differ among
  // themselves even without their prefixes, while the same run gets the same ones again. The NUL
  // characters mark where each part ends.
  const ref = (word: string) => `${word}-${sha256(`assistant-query-scope-v2\0${word}\0${digestOfRun}`).slice(0, 48)}`
  return Object.freeze({
    workspaceRef: ref('workspace'),
    projectRef: ref('project'),
    canvasRef: ref('canvas'),
    threadRef: ref('thread'),
    runRef: ref('run'),
  })
}

export interface CaptureRequest {
  readonly identity: AcceptedToolIdentity
  readonly captureId: string
  readonly workflowScopeKey: string
  readonly scope: QueryScope
  readonly readAt: number
  readonly expiresAt: number
  readonly descriptor: CapabilityDescriptor
}

export interface CaptureResult {
  readonly schema: typeof CAPTURE_SCHEMA
  readonly identity: AcceptedToolIdentity
  readonly captureId: string
  readonly source: QuerySource
  readonly safeSummary: SafeCanvasSummary
  readonly creationContext: CreationContext
  readonly mediaCatalogFacts?: MediaCatalogFacts
}

/**
 * Undefined and null count as equal at the top level, so a value that is absent on both sides
 * matches.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/** The page's answer, once everything in it is of one moment and of the catalogue that the run was started with. */
export function* cleanAssistantCanvasQueryCaptureResultV2(
  value: unknown,
  {
    inventoryOwner,
    request,
    summaryScopeDigest,
  }: {
    readonly request: CaptureRequest
    readonly inventoryOwner: InventoryOwner
    readonly summaryScopeDigest: string | undefined
  },
): Steps<CaptureResult> {
  const keys = ['schema', 'identity', 'captureId', 'source', 'safeSummary', 'creationContext'] as const
  // From here on the checks read the result of the copy step, not the value that was passed in.
  // Only mediaCatalogFacts may be missing.
  const result = exactRecord(copyAssistantCanvasQueryDataV2(value), keys, fail, ['mediaCatalogFacts'])
  const { descriptor } = request
  literal(result.schema, CAPTURE_SCHEMA, fail)
  literal(result.captureId, request.captureId, fail)
  if (!same(result.identity, request.identity)) fail()
  // Each yield hands control back to whoever drives the steps. The comparisons above come first,
  // so an answer to another capture is refused before its source is validated.
  yield
  const source = yield* inventoryOwner.validateSource(result.source, descriptor)
  yield

  const safeSummary = cleanAssistantSafeCanvasSummaryV1(result.safeSummary)
  const { creationContext } = safeSummary
  const shown = readAssistantNodeCapabilityDescriptorV2(safeSummary)
  const isOwn =
    safeSummary.scopeDigest === summaryScopeDigest &&
    shown.descriptorDigest === descriptor.descriptorDigest &&
    shown.catalogRevision === descriptor.catalogRevision
  // The creation context arrives twice, inside the summary and beside it, and both must agree. The
  // summary must also carry the expected scope digest and the descriptor and catalogue revision of
  // the request.
  if (!isOwn || !creationContext || !same(result.creationContext, creationContext)) return fail()
  const { canvasRevision } = source.binding
  // The validated source sets the moment. If it stands at revision 12 and the summary or the
  // creation context at 11, the canvas changed between the readings and the answer is refused.
  for (const revision of REVISIONS) {
    literal(safeSummary[revision], canvasRevision[revision], fail)
    literal(creationContext[revision], canvasRevision[revision], fail)
  }
  if (result.mediaCatalogFacts !== undefined) {
    if (!descriptor.mediaConfiguration) return fail()
    // The rebuilt bundle is not kept: the call matters only because it may throw, and such an
    // error leaves here with its own code.
    rebuildCanvasV3AssistantConfigurationBundleV2(
      result.mediaCatalogFacts as MediaCatalogFacts,
      descriptor.mediaConfiguration,
    )
  }
  // The validated source and the cleaned summary replace the raw fields of the spread, so they
  // must stay behind it.
  return deepFreeze({ ...(result as unknown as CaptureResult), source, safeSummary })
}
