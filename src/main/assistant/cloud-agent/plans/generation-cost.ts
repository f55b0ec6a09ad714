import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { previewCloudRuntimePrice } from '#main/generation/runs/task/submission/price-preview.ts'

export type GenerationCost =
  | { readonly quoteKind: 'unavailable' }
  | { readonly quoteKind: 'exact' | 'minimum' | 'estimated'; readonly costPoints: number }

const UNAVAILABLE: GenerationCost = Object.freeze({ quoteKind: 'unavailable' })

/** By the prices that the page knew when the model read the canvas: the figure that the node's own button shows. */
export function costOfGeneration(
  facts: MediaCatalogFacts,
  kind: MediaKind,
  request: Pick<NodeExecutionRequest, 'node'>,
): GenerationCost {
  const { modelItemId } = request.node.generationSettings ?? {}
  const model = facts[`${kind}ModelOptions`].find(({ id }) => id === modelItemId)
  // Without a quote nobody can hold the run to the figure before it is paid for.
  if (!model?.quoteEndpoint || !model.runtimeModelId) return UNAVAILABLE
  const cloud = { ...model, modelId: model.runtimeModelId, appId: '', endpoint: '' }
  const { id, note, title } = model
  const item = { capability: kind, id, model: model.model, note, title, cloud }
  const answer = orNull(() => previewCloudRuntimePrice(item, { ...request }))
  const costPoints = answer?.ok ? answer.quote.costPoints : 0
  // A spec without a price counts as 0 in the catalogue.
  return costPoints > 0 ? Object.freeze({ quoteKind: 'exact', costPoints }) : UNAVAILABLE
}
