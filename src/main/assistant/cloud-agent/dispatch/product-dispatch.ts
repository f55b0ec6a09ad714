/*
 * Builds the products that the stores can support once, at creation, and puts them behind one
 * frozen object. Each call first finds a tool name in the records: by the accepted call for
 * execution, by the action's owner for claims, recoveries and reports, by the confirmation event
 * for decisions. The name then picks the product, and the request is passed on to it. A name
 * without a product ends in one and the same error, while listing recoveries needs no name and
 * asks all action products.
 */
import { CONFIRMATION_V2_SCHEMA } from '#shared/assistant/undo/canvas-action-references.ts'
import { codedError } from '#shared/kit/errors.ts'
import { plainRecord } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { readAllPages } from '../../store/page-cursors.ts'
import type { CoreRunStore } from '../../store/types.ts'
import type { ActionFamilies, ReportReaders } from '../actions/action-families.ts'
import { isFamilyWhole } from '../actions/action-plans.ts'
import { hasAssistantProviderCanvasProductPortsV2 } from '../actions/action-stores.ts'
import type { ConfirmationDecision } from '../actions/confirmation-owner.ts'
import { ACTION_FAMILIES } from '../actions/family-table.ts'
import type { CanvasMainOwnerOptions } from '../actions/main-owner.ts'
import { type CanvasProduct, createAssistantProviderCanvasProductV2 } from '../actions/product.ts'
import * as names from '../catalogue/tool-names.ts'
import {
  createAssistantProviderCanvasQueryProductV2,
  hasAssistantProviderCanvasQueryProductPortsV2,
  type QueryCaptureOwner,
  type ReadingRuntimeStore,
} from '../reading/query-product.ts'
import type { AcceptedCallReads } from '../records/accepted-source.ts'
import { NAMES as RETAINED_TOOLS } from '../records/retained/contract.ts'
import { readAssistantProviderAcceptedDispatchV2 } from '../tools/accepted-tool-name.ts'
import {
  createAssistantProviderRetainedToolsProductV2,
  hasAssistantProviderRetainedToolsProductPortsV2,
} from '../tools/retained-product.ts'
import type { CanvasActionReference } from '../types.ts'

// Leads each tool call of a run to the one owner that may carry it out. It goes by what the run accepted and by what was
// written down, never by what the caller says.

const READING_TOOLS = [names.QUERY_NODES_TOOL_NAME, names.READ_NODE_DETAILS_TOOL_NAME]
/**
 * Offered in full only with a capture owner; otherwise createActionProducts keeps just the
 * creation of nodes.
 */
const ACTION_TOOLS = [
  names.CREATE_NODE_TOOL_NAME,
  names.UPDATE_NODE_TOOL_NAME,
  names.LAYOUT_NODES_TOOL_NAME,
  names.GROUP_NODES_TOOL_NAME,
  names.CONNECT_NODES_TOOL_NAME,
  names.DELETE_NODES_TOOL_NAME,
  names.FOCUS_NODES_TOOL_NAME,
  names.RUN_GENERATION_TOOL_NAME,
]

/** What it can carry out depends on which further operations the stores offer. */
export interface DispatchStore {
  readonly runStore: Pick<CoreRunStore, 'getRun' | 'readEvents'>
  readonly providerProcessRuns: AcceptedCallReads
}

export interface ProductDispatchOptions extends Pick<
  CanvasMainOwnerOptions,
  'verifiedReferences' | 'clock' | 'executionTruthWaitMs'
> {
  readonly runtimeStore: DispatchStore
  /** Without it the model can only make new nodes. */
  readonly queryCaptureOwner?: QueryCaptureOwner
}

/**
 * The products take different request types. A parameter of type never lets them all fit, at the
 * price that the compiler checks nothing when a request is passed on.
 */
interface CallOwner {
  readonly execute: (request: never, hooks?: never) => Promise<unknown>
  readonly canResumeExecuting: (request: never) => Promise<boolean>
}

/**
 * Returning never lets it stand on the right of ?? and serve as the failure callback of the record
 * and page readers.
 */
const unavailable = (): never => {
  throw codedError('ASSISTANT_PROVIDER_DISPATCH_V2_UNAVAILABLE')
}

function createActionProducts(
  { queryCaptureOwner, runtimeStore, ...options }: ProductDispatchOptions,
  families: ActionFamilies,
): ReadonlyMap<string, CanvasProduct> {
  // An empty map makes each later look-up of an action tool end as unavailable, and the list of
  // recoveries come out empty.
  if (!hasAssistantProviderCanvasProductPortsV2(runtimeStore)) return new Map()
  const offered = queryCaptureOwner ? ACTION_TOOLS : [names.CREATE_NODE_TOOL_NAME]
  const common = { ...options, runtimeStore, ...(queryCaptureOwner && { queryCaptureOwner }) }
  // A tool whose family is not whole gets no entry, so its calls are refused at the look-up
  // instead of failing halfway through an action.
  return new Map(
    offered
      .filter((toolName) => isFamilyWhole(toolName, families))
      .map((toolName) => [toolName, createAssistantProviderCanvasProductV2({ ...common, toolName }, families)]),
  )
}

function createReadingProduct({ clock, queryCaptureOwner, runtimeStore }: ProductDispatchOptions) {
  if (!queryCaptureOwner || !hasAssistantProviderCanvasQueryProductPortsV2(runtimeStore, queryCaptureOwner)) return null
  // The check above has looked at the store together with the capture owner; the cast carries its
  // outcome over to the type.
  const store = runtimeStore as ReadingRuntimeStore
  return createAssistantProviderCanvasQueryProductV2({
    runtimeStore: store,
    queryCaptureOwner,
    ...(clock && { clock }),
  })
}

export function createAssistantProviderProductDispatchV2(
  options: ProductDispatchOptions,
  families: ActionFamilies = ACTION_FAMILIES,
) {
  const { clock, runtimeStore } = options
  const actions = createActionProducts(options, families)
  const reading = createReadingProduct(options)
  const retained = hasAssistantProviderRetainedToolsProductPortsV2(runtimeStore)
    ? createAssistantProviderRetainedToolsProductV2({ runtimeStore, ...(clock && { clock }) })
    : null

  async function ownerOfRequest(request: unknown): Promise<CallOwner> {
    // The protocol is taken off because only the identity is used to find the accepted call. A
    // request that is no plain record is refused before the store is read.
    const { protocol: _protocol, ...identity } = plainRecord(request, unavailable)
    const name = await readAssistantProviderAcceptedDispatchV2(runtimeStore, identity)
    if (isOneOf(name, READING_TOOLS)) return reading ?? unavailable()
    if (isOneOf(name, RETAINED_TOOLS)) return retained ?? unavailable()
    // A name in neither list is tried as an action, so a tool that nobody here knows also ends as
    // unavailable.
    return actions.get(name) ?? unavailable()
  }

  async function ownerOfAction(reference: CanvasActionReference): Promise<CanvasProduct> {
    if (!hasAssistantProviderCanvasProductPortsV2(runtimeStore)) return unavailable()
    const found = await runtimeStore.providerProcessRuns.findToolOwnerV2(reference)
    // The tool name comes from the stored grant, not from the reference. A found owner is still
    // refused when its tool is not offered by this dispatch.
    return found.status === 'found' ? (actions.get(found.owner.grant.toolName) ?? unavailable()) : unavailable()
  }

  async function ownerOfConfirmation({ confirmationId, scope }: ConfirmationDecision): Promise<CanvasProduct> {
    // Reads to the last page instead of stopping at the first match, since a second match has to
    // be noticed.
    const events = await readAllPages((page) => runtimeStore.runStore.readEvents({ scope, ...page }), unavailable)
    const asked = events.flatMap(({ actionIntent: intent, kind }) =>
      kind === 'confirmation-required' &&
      intent?.schema === CONFIRMATION_V2_SCHEMA &&
      intent.confirmationId === confirmationId
        ? [intent.toolName]
        : [],
    )
    // Exactly one question may match. None leaves nothing to decide; two are refused even if both
    // name the same tool.
    return asked.length === 1 ? (actions.get(asked[0]!) ?? unavailable()) : unavailable()
  }

  return Object.freeze({
    schema: 'assistant-provider-canvas-product-v2',
    execute: async (request: unknown, hooks?: unknown): Promise<unknown> =>
      (await ownerOfRequest(request)).execute(request as never, hooks as never),
    canResumeExecuting: async (request: unknown): Promise<boolean> => {
      try {
        // The inner await matters: without it a rejection from the owner would pass by the catch
        // and reach the caller.
        return await (await ownerOfRequest(request)).canResumeExecuting(request as never)
      } catch {
        // Failed look-ups and failures of the owner alike mean that the call cannot be resumed.
        return false
      }
    },
    // Nothing is remembered between claim, recover and report; each finds the owner again from the
    // store by its reference.
    claim: async (reference: CanvasActionReference) => (await ownerOfAction(reference)).claim(reference),
    recover: async (reference: CanvasActionReference) => (await ownerOfAction(reference)).recover(reference),
    report: async (reference: CanvasActionReference, report: unknown, readers?: ReportReaders) =>
      (await ownerOfAction(reference)).report(reference, report, readers),
    // The products are asked at the same time, and a failure of one fails the whole list, so a
    // caller does not take a partial list for a full one.
    readRecoveries: async (scope: RunScope) =>
      (await Promise.all([...actions.values()].map((product) => product.readRecoveries(scope)))).flat(),
    decideConfirmation: async (decision: ConfirmationDecision) =>
      (await ownerOfConfirmation(decision)).decideConfirmation(decision),
  })
}
