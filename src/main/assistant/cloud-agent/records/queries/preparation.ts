/*
 * Builds and checks the record of what a canvas read asks for. A new record is made from an
 * accepted call: its arguments are cleaned, joined with the proof of call and start, and sealed
 * with a digest over everything else. A stored record goes the other way: its members are checked,
 * its request is turned back into argument text and cleaned by the same rules, and the digest is
 * computed again. Both ways end in a deeply frozen value, and both depend on the body having the
 * same members, or the digests differ.
 */
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import { pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { captureLifetimeForPreparation, MODEL_TURN_POLICY } from '../../../context/cloud-captures/capture-rules.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../../records/tools/accepted-identity.ts'
import { QUERY_NODES_TOOL_NAME, READ_NODE_DETAILS_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { catalogBindingOf, cleanPlanCatalogBinding, type PlanCatalogBinding } from '../../plans/plan-fields.ts'
import { DIGEST, exact, fail, sameCanonical } from '../../schema/fields.ts'
import type { AcceptedSource } from '../accepted-source.ts'
import { frozenStartDigest } from '../frozen-start.ts'
import {
  cleanAssistantProviderCanvasDetailsArgumentsV2,
  cleanAssistantProviderCanvasQueryArgumentsV2,
  DETAILS_ARGUMENTS_INVALID,
  detailsArgumentsOf,
  type NodeDetailQuery,
  type NodeQuery,
  QUERY_ARGUMENTS_INVALID,
  queryArgumentsOf,
} from './read-arguments.ts'

// What was asked of the canvas, by which call, under which start of the run. It is worked out from the run's own records
// and can be worked out again at any time.

const QUERY_PREPARATION = 'assistant-provider-canvas-query-preparation-v2'
const DETAILS_PREPARATION = 'assistant-provider-canvas-details-preparation-v2'
/**
 * Counts the UTF-8 bytes of the canonical JSON without preparationDigest, so a text of few
 * characters can still be too long.
 */
const MAX_BYTES = 8192

/**
 * A stored record finds its entry by schema, and the same string is the domain of its
 * preparationDigest. Changing a schema, permission or argumentsDomain here makes records that are
 * already stored fail their checks.
 */
export const READ_TOOLS = Object.freeze([
  {
    toolName: QUERY_NODES_TOOL_NAME,
    permission: 'canvas-query-nodes-v2',
    schema: QUERY_PREPARATION,
    argumentsDomain: 'assistant-provider-canvas-query-arguments-v2',
    argumentsInvalid: QUERY_ARGUMENTS_INVALID,
    cleanArguments: cleanAssistantProviderCanvasQueryArgumentsV2,
  },
  {
    toolName: READ_NODE_DETAILS_TOOL_NAME,
    permission: 'canvas-read-node-details-v2',
    schema: DETAILS_PREPARATION,
    argumentsDomain: 'assistant-provider-canvas-details-arguments-v2',
    argumentsInvalid: DETAILS_ARGUMENTS_INVALID,
    cleanArguments: cleanAssistantProviderCanvasDetailsArgumentsV2,
  },
] as const)
export type ReadTool = (typeof READ_TOOLS)[number]

interface PreparationOf<Schema extends string, ToolName extends string, Request> {
  readonly schema: Schema
  readonly identity: AcceptedToolIdentity
  readonly toolName: ToolName
  readonly permission: string
  readonly requestSequence: number
  readonly readySequence: number
  readonly readyEventDigest: string
  readonly startDescriptorDigest: string
  readonly catalogBinding: PlanCatalogBinding
  readonly argumentsDigest: string
  readonly request: Request
  readonly preparationDigest: string
}

export interface NodeQueryPreparation extends PreparationOf<
  typeof QUERY_PREPARATION,
  typeof QUERY_NODES_TOOL_NAME,
  NodeQuery
> {
  /** Absent on reads of earlier versions, which keep their shorter lifetime. */
  readonly captureLifetimePolicy?: string
}
export interface DetailsPreparation extends PreparationOf<
  typeof DETAILS_PREPARATION,
  typeof READ_NODE_DETAILS_TOOL_NAME,
  NodeDetailQuery
> {
  /**
   * Lets the compiler refuse a policy on details; cleanPreparation refuses it at run time.
   */
  readonly captureLifetimePolicy?: never
}
export type ReadPreparation = NodeQueryPreparation | DetailsPreparation

export const isNodeQuery = (preparation: ReadPreparation): preparation is NodeQueryPreparation =>
  preparation.toolName === QUERY_NODES_TOOL_NAME
export const isDetailsQuery = (preparation: ReadPreparation): preparation is DetailsPreparation =>
  preparation.toolName === READ_NODE_DETAILS_TOOL_NAME

/** What ties a read to the call that the service sent and to the start of its run. */
export const PROOF_KEYS = [
  'toolName',
  'permission',
  'requestSequence',
  'readySequence',
  'readyEventDigest',
  'startDescriptorDigest',
  'catalogBinding',
  'argumentsDigest',
] as const
export type ReadProof = Pick<ReadPreparation, (typeof PROOF_KEYS)[number]>
/**
 * The members that a stored preparation must have. captureLifetimePolicy is not among them because
 * it may be absent, so cleanPreparation passes it to exact as optional.
 */
export const PREPARATION_KEYS = ['schema', 'identity', ...PROOF_KEYS, 'request', 'preparationDigest'] as const

/**
 * The arguments are digested as the raw text that was sent, not as the cleaned request: two texts
 * that differ only in spacing ask the same but have different digests.
 */
export const proveAcceptedRead = (
  { argumentsDomain, permission, toolName }: ReadTool,
  { argumentsText, readyEventDigest, readySequence, requestSequence, start }: AcceptedSource,
): ReadProof => ({
  toolName,
  permission,
  requestSequence,
  readySequence,
  readyEventDigest,
  startDescriptorDigest: frozenStartDigest(start),
  catalogBinding: catalogBindingOf(start),
  argumentsDigest: digest(argumentsDomain, { argumentsText }),
})

/** How long what a new query captures may be read; details never outlive their query. */
export const newLifetimePolicyOf = ({ toolName }: ReadTool): string | undefined =>
  toolName === QUERY_NODES_TOOL_NAME ? MODEL_TURN_POLICY : undefined

/** Fails with the tool's own code when the arguments are wrong. */
export function createReadPreparation(
  tool: ReadTool,
  identity: AcceptedToolIdentity,
  source: AcceptedSource,
  captureLifetimePolicy: unknown,
): ReadPreparation {
  // Comes first, so that wrong arguments are reported with the tool's code before anything is
  // digested.
  const request = tool.cleanArguments(source.argumentsText)
  // An undefined policy is left out as a member rather than stored as undefined, which keeps the
  // body in the form of reads that never had one.
  const policy = captureLifetimePolicy === undefined ? {} : { captureLifetimePolicy }
  // Called only for its check of the policy; the lifetime it works out is not used here.
  captureLifetimeForPreparation(policy)
  const body = { schema: tool.schema, identity, ...proveAcceptedRead(tool, source), request, ...policy }
  // The digest covers the body before preparationDigest is added, and cleanPreparation has to take
  // that member out again to compare.
  return deepFreeze({ ...body, preparationDigest: digest(tool.schema, body) }) as ReadPreparation
}

/**
 * Checks a stored request by writing it back as argument text and running the cleaner that new
 * calls go through, so there is one set of rules for both. The filter is checked on its own first,
 * because queryArgumentsOf flattens it into the top level, where a stray member could no longer be
 * told from a query member.
 */
function cleanRequest(toolName: string, value: unknown): NodeQuery | NodeDetailQuery {
  if (toolName === READ_NODE_DETAILS_TOOL_NAME) {
    const optional = ['expectedNodeDigest', 'detailCursor', 'detailLimit'] as const
    const request = exact(value, ['nodeRef', 'snapshotDigest'], optional, 'Canvas details request')
    return cleanAssistantProviderCanvasDetailsArgumentsV2(detailsArgumentsOf(request))
  }
  const request = exact(value, ['limit', 'order', 'filter'], ['snapshotDigest', 'cursor'], 'Canvas query request')
  const filters = ['kinds', 'titleOrContentSignal', 'groupRef', 'statuses', 'relation'] as const
  const filter = exact(request.filter, [], filters, 'Canvas query filter')
  return cleanAssistantProviderCanvasQueryArgumentsV2(queryArgumentsOf({ ...request, filter }))
}

export function cleanPreparation(value: unknown): ReadPreparation {
  const invalid = () => fail('INVALID', 'provider query preparation is invalid')
  const given = exact(value, PREPARATION_KEYS, ['captureLifetimePolicy'], 'provider query preparation')
  const identity = cleanAssistantProviderAcceptedToolIdentityV2(given.identity)
  // Needs the cleaned identity, whose scope the binding is checked against.
  const catalogBinding = cleanPlanCatalogBinding(given.catalogBinding, identity.scope, invalid)
  captureLifetimeForPreparation(given)
  // The schema alone chooses the tool; toolName and permission are then compared with that entry,
  // so a record cannot mix the two tools.
  const tool = READ_TOOLS.find(({ schema }) => schema === given.schema) ?? invalid()
  const { captureLifetimePolicy, readySequence, requestSequence } = given
  const digests = pickMembers(given, [
    'readyEventDigest',
    'startDescriptorDigest',
    'argumentsDigest',
    'preparationDigest',
  ])
  // Sequences start at 1 and the ready event has to follow the request, so 1 and 2 is the lowest
  // pair that passes, while 2 and 2 does not.
  const isSound =
    given.toolName === tool.toolName &&
    given.permission === tool.permission &&
    (captureLifetimePolicy === undefined || tool.toolName === QUERY_NODES_TOOL_NAME) &&
    Object.values(digests).every((each) => matches(each, DIGEST)) &&
    Number.isSafeInteger(requestSequence) &&
    (requestSequence as number) >= 1 &&
    Number.isSafeInteger(readySequence) &&
    (readySequence as number) > (requestSequence as number)
  if (!isSound) invalid()
  const request = cleanRequest(tool.toolName, given.request)
  // Cleaning must change nothing. A stored request that only becomes valid by being cleaned is a
  // conflict, not something to repair.
  if (!sameCanonical(request, given.request)) {
    fail('IDENTITY_CONFLICT', 'provider query request is not what its arguments ask')
  }
  const { preparationDigest, ...members } = given
  // The cleaned parts take the place of the given ones, and a captureLifetimePolicy, if there is
  // one, stays in through the remaining members and counts towards the digest.
  const body: UnknownRecord = { ...members, identity, catalogBinding, request }
  const isOwn = utf8Length(canonicalJson(body)) <= MAX_BYTES && digest(tool.schema, body) === preparationDigest
  if (!isOwn) fail('IDENTITY_CONFLICT', 'provider query preparation is unbounded or its digest differs')
  return deepFreeze({ ...body, preparationDigest }) as unknown as ReadPreparation
}
