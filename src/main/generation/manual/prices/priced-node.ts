/*
 * Reads a request into the node to be priced and finds the model, profile and price limit for it.
 * The bound preview and the quote both begin with readPricedNode, pass its result to
 * readCatalogModel, and give the model found there to boundPrice. The data of the node comes from
 * the preview in the request, and an action among it decides which catalogue, selection and policy
 * are used.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { pickInput } from '#shared/generation/manual/manual-input.ts'
import type { ManualGenerationPreview } from '#shared/generation/requests/types.ts'
import { clone, exact } from '#shared/models/protocols/run-v2/core.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { pricePolicy } from '../../runs/v2/actions/action-catalog.ts'
import { select as selectAction } from '../../runs/v2/actions/action-selection.ts'
import { type SelectionInput, selectGenerationRunProfile } from '../../runs/v2/input/selection.ts'
import type { RunRequest } from '../../records/references/types.ts'
import { sameJson } from '../../records/run-v2/request.ts'
import { contentKindOf } from '../../delivery/runs/run-request.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import type { ModelQuestion } from './live-catalog.ts'

// A price is about the node as the page shows it, which may not be saved yet. Only a run goes by the saved file.

export interface PricedNode extends ModelQuestion, Pick<SelectionInput, 'originalNode'> {
  readonly preview: ManualGenerationPreview
}

/**
 * A request without a preview, or with no known content kind, is not priced here; the callers then
 * return undefined.
 */
export const asksForManualPrice = (request: UnknownRecord): boolean =>
  request.manualGenerationPreview !== undefined && contentKindOf(request) !== undefined

export const settingsOf = (request: UnknownRecord): UnknownRecord => asRecord(asRecord(request.node).generationSettings)

/** Selection and compilation check every member that they use. */
export const asRunRequest = (request: UnknownRecord): RunRequest => request as unknown as RunRequest

function readPreview(value: unknown): ManualGenerationPreview {
  const preview = exact(clone(value), ['schema', 'nodeData', 'inputSignature', 'workflowScopeKey'])
  // Node data that does not come back unchanged from pickInput is refused rather than trimmed, so
  // a stray member makes the whole preview invalid.
  const isValid =
    preview.schema === 'manual-generation-preview-input-v1' && sameJson(preview.nodeData, pickInput(preview.nodeData))
  return isValid ? (preview as ManualGenerationPreview) : fail('PREVIEW_INVALID')
}

export function readPricedNode(context: ManualContext, request: UnknownRecord, signal?: AbortSignal): PricedNode {
  const preview = readPreview(request.manualGenerationPreview)
  const { nodeData } = preview
  // Fixed at the start: later steps compare the current account with this digest to notice a
  // change.
  const accountDigest = context.account.digest()
  const kind = contentKindOf(request) ?? fail('PREVIEW_INVALID')
  const binding = context.modelBinding(kind, asText(settingsOf(request).modelItemId))
  // Built from the previewed data; only the id is taken here from the node in the request, so
  // price and selection see the same input.
  const originalNode = { id: asText(asRecord(request.node).id), type: NODE_TYPES[kind], data: nodeData }
  return { preview, nodeData, accountDigest, binding, originalNode, signal }
}

export const isActionNode = ({ nodeData }: PricedNode): boolean => nodeData.mjActionJson !== undefined

/** Null for a model of the first run path. */
export function readCatalogModel(context: ManualContext, node: PricedNode, source: 'model' | 'observedModel') {
  return isActionNode(node) ? context.catalog.actionCatalog(node) : context.catalog[source](node)
}

/** The profile that serves the node, and the most that a run of it may cost. */
export async function boundPrice(context: ManualContext, node: PricedNode, request: RunRequest, catalogModel: object) {
  const input = { ...node, request, catalogModel }
  if (isActionNode(node)) {
    // An action brings its fee in its descriptor, and its policy is worked out from the model and
    // the clock, so context.policies is not asked.
    const { model, profile, descriptor } = selectAction(input)
    const { billingMode, quoteKind } = descriptor.feeBound
    return { model, profile, policy: pricePolicy(model, context.clock()), billingMode, quoteKind }
  }
  const { model, profile } = selectGenerationRunProfile(input)
  const policy = await context.policies.observed(node, profile)
  // Only a policy with an observed bound names the charge mode; without one the wallet is assumed.
  const billingMode = policy.priceBound?.response.bound.chargeMode ?? 'wallet'
  return { model, profile, policy, billingMode, quoteKind: 'upper_bound' as const }
}
