import type { NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { estimate } from '../../prices/price-estimate.ts'
import { specDisplayPrice } from '../../prices/public-prices.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import { referenceKind } from '../references/reference-facts.ts'
import { referencesOf, settingsOf, type BoundItem, type RuntimeRequest } from '../runtime-request.ts'
import { cloudRuntimeRecoveryContext } from './preparation.ts'
import { resolveCloudRuntimeRoute } from './route.ts'

export const PREVIEW_UNSUPPORTED: NodeQuoteResult = Object.freeze({
  ok: false,
  errorCode: 'CLIENT_PRICE_PREVIEW_UNSUPPORTED',
  error: '此模型将在生成前核对费用。',
})

/**
 * The price while the user is still writing, from the catalogue alone: a quote would send the prompt and upload the
 * references. It counts as exact, so one press is enough where the quote agrees with it to the last digit.
 */
export function previewCloudRuntimePrice(item: BoundItem, request: RuntimeRequest): NodeQuoteResult {
  // A model with input profiles speaks the second protocol, which has prices of its own.
  if (item.cloud.generationInputHints) return PREVIEW_UNSUPPORTED
  const { routedItem, specs } = resolveCloudRuntimeRoute(item, request)
  const { specId, taskType } = cloudRuntimeRecoveryContext(routedItem, request)
  const spec = specs.find(({ id }) => id === specId)
  if (!spec) return PREVIEW_UNSUPPORTED
  const references = referencesOf(request).map((reference) => ({ type: referenceKind(reference) }))
  const rate = specDisplayPrice(spec, item.capability, references, trimmedText(settingsOf(request).videoInputMode))
  const operation = taskType.endsWith('audio.transcribe') ? 'audio.transcribe' : 'audio.generate'
  const price = estimate(rate, { operation, parameterSchema: {} }, request as unknown as RunRequest, spec.salePoints)
  if (!price) return PREVIEW_UNSUPPORTED
  const { costPoints, billingMode, calculation } = price
  return {
    ok: true,
    quote: { costPoints, billingMode, quoteKind: 'exact', modelId: item.cloud.modelId, specId, unit: 'points' },
    pricePreview: { calculation },
  }
}
