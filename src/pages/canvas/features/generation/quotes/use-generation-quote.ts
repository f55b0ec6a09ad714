import { useLayoutEffect } from 'react'
import { useStore } from '#pages/ui/use-store.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useSelected } from '#pages/canvas/core/workspace-context.ts'
import type { QuoteDisplayState } from './quote-display.ts'
import type { QuoteConfiguration, QuoteOwner } from './quote-owner.ts'

export interface GenerationQuoteOptions extends Omit<QuoteConfiguration, 'session'> {
  readonly owner: QuoteOwner
  readonly viewReady?: boolean
}

/** Binds an editor to the quote owner of its node. With another signed-in session every key is a new one. */
export function useGenerationQuote(options: GenerationQuoteOptions): QuoteDisplayState {
  const { owner, viewReady = true, available, enabled, quoteKey, priceKey, requestQuote } = options
  const session = useSelected(useWorkspace().host.settings, ({ cloud }) => cloud.session.id)

  useLayoutEffect(() => {
    if (viewReady)
      owner.configure({
        available,
        enabled,
        quoteKey: `${session}:${quoteKey}`,
        priceKey: `${session}:${priceKey}`,
        requestQuote,
        session,
      })
  }, [owner, viewReady, available, enabled, quoteKey, priceKey, requestQuote, session])
  useLayoutEffect(() => (viewReady ? owner.attach() : undefined), [owner, viewReady])

  return useStore(owner)
}
