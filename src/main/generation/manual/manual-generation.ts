/*
 * Joins price previews, quotes, runs and action reads over one shared context. A preview or a
 * quote starts its work and hands the promise to a common observer, which lets successes and
 * undefined through, gives refusals and thrown failures a sentence for the user, and reports both
 * to the diagnostics. Each operation brings its own way to explain a thrown failure, because their
 * fallbacks differ. Runs use the same quotes object that answers the quote calls.
 */
import type { NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import { mjActionReadFeedback } from './actions/action-feedback.ts'
import { createMjActionReader } from './actions/action-reader.ts'
import { createManualGenerationV2Context, type ManualNeeds } from './context.ts'
import { failureCodeOf, type Feedback, quoteFeedback } from './feedback.ts'
import { previewPrice } from './prices/price-preview.ts'
import { settingsOf } from './prices/priced-node.ts'
import { createManualGenerationV2Quote } from './quotes/quote.ts'
import { createManualRun } from './runs/run.ts'

const SIGNS_OF_STALE_PRICES = /QUOTE_UNAVAILABLE|PRICE_BOUND|CAPABILITY_STALE|MODEL_CHANGED|CATALOG_UNAVAILABLE/
/**
 * No rule of the general feedback matches these two codes, so they reach the pending-result
 * sentence in the quote's fallback.
 */
const EARLIER_ATTEMPT_CODES = ['MANUAL_GENERATION_RECOVERY_REQUIRED', 'MANUAL_GENERATION_NODE_BUSY']

const PREVIEW_UNAVAILABLE: Feedback = {
  errorCode: 'CLIENT_PRICE_PREVIEW_UNAVAILABLE',
  error: '价格预览暂不可用，点击后核对本次费用。',
}
const QUOTE_UNAVAILABLE: Feedback = {
  errorCode: 'CLIENT_GENERATION_QUOTE_UNAVAILABLE',
  error: '费用预览暂不可用，请稍后刷新。',
}
const RESULT_PENDING: Feedback = {
  errorCode: 'CLIENT_GENERATION_RESULT_PENDING',
  error: '上一份结果尚未完成保存，请稍后刷新费用。',
}

type PriceAnswer = Promise<NodeQuoteResult | undefined>

/** Previews, quotes and runs of models that speak the second run protocol. Each answers nothing for any other. */
export function createManualGenerationV2Runtime(needs: ManualNeeds) {
  const { diagnostics } = needs
  const context = createManualGenerationV2Context(needs)
  const quotes = createManualGenerationV2Quote(context)

  // Undefined for a request without an action draft, which lets a ?? chain go on. With a draft
  // there is always a sentence, so nothing later in the chain is reached.
  const actionFeedback = (request: UnknownRecord, failure: unknown) =>
    settingsOf(request).mjActionJson === undefined ? undefined : mjActionReadFeedback(failure, 'remote')

  async function observed(
    operation: 'price-preview' | 'quote',
    request: UnknownRecord,
    answering: PriceAnswer,
    explain: (failure: unknown, code: string) => Feedback,
  ): PriceAnswer {
    try {
      const answer = await answering
      if (answer?.ok !== false) return answer
      const code = answer.code ?? answer.errorCode ?? ''
      // Spreading undefined adds nothing: when no rule fits the code, the refusal keeps the code
      // and sentence it came with.
      const told = { ...answer, ...quoteFeedback(code) }
      diagnostics?.localFailure?.(operation, request, { code, errorCode: told.errorCode ?? '' })
      return told
    } catch (failure) {
      const code = failureCodeOf(failure)
      const told = explain(failure, code)
      diagnostics?.localFailure?.(operation, request, { code, errorCode: told.errorCode })
      return { ok: false, ...told }
    }
  }

  function preview(event: SenderEvent, request: UnknownRecord, signal?: AbortSignal): PriceAnswer {
    // A canceled signal wins over every rule. Otherwise the general rules come first, then the
    // action feedback, and the preview's own sentence last.
    const explain = (failure: unknown, code: string) =>
      quoteFeedback(code, signal?.aborted) ?? actionFeedback(request, failure) ?? PREVIEW_UNAVAILABLE
    return observed('price-preview', request, previewPrice(context, event, request, signal), explain)
  }

  function quote(event: SenderEvent, request: UnknownRecord, signal?: AbortSignal): PriceAnswer {
    // Action feedback is limited to codes that contain ACTION_ or SOURCE_. Without that test, an
    // action node with an earlier attempt still open would get an action sentence instead of the
    // one about the pending result.
    function explain(failure: unknown, code: string): Feedback {
      // A cancellation says nothing about prices, so it leaves the observations alone.
      // MANUAL_GENERATION_MODEL_CHANGED clears them, and the user is then told that the model is
      // unavailable.
      if (!signal?.aborted && SIGNS_OF_STALE_PRICES.test(code)) context.clearPriceObservations()
      return (
        quoteFeedback(code, signal?.aborted) ??
        (/ACTION_|SOURCE_/.test(code) ? actionFeedback(request, failure) : undefined) ??
        (EARLIER_ATTEMPT_CODES.includes(code) ? RESULT_PENDING : QUOTE_UNAVAILABLE)
      )
    }
    return observed('quote', request, quotes.quote(event, request, signal), explain)
  }

  return Object.freeze({
    preview,
    quote,
    run: createManualRun(context, quotes),
    readMidjourneyActions: createMjActionReader(context),
  })
}
