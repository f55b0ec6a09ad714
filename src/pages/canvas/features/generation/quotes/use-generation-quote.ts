import { useEffect, useLayoutEffect } from 'react'
import { manualNodePreferenceScope } from '#shared/settings/manual-node-preferences.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useSelected } from '#pages/canvas/core/workspace-context.ts'
import type { QuoteDisplayState } from './quote-display.ts'
import type { QuoteConfiguration, QuoteOwner } from './quote-owner.ts'

export interface GenerationQuoteOptions extends Omit<QuoteConfiguration, 'session'> {
  readonly owner: QuoteOwner
  readonly viewReady?: boolean
}

/**
 * Binds an editor to the quote owner of its node. With another account every key is a new one; a renewal of its
 * credentials, which may come in the midst of a preparation, changes nothing.
 */
export function useGenerationQuote(options: GenerationQuoteOptions): QuoteDisplayState {
  const { owner, viewReady = true, available, enabled, quoteKey, priceKey, requestQuote } = options
  const { settings } = useWorkspace().host
  const session = useSelected(settings, ({ cloud }) => manualNodePreferenceScope(cloud))
  const credentials = useSelected(settings, ({ cloud }) => cloud.session.id)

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
  useEffect(() => {
    // The price may have been refused for want of valid credentials.
    if (owner.getSnapshot().status === 'unavailable') owner.refresh()
  }, [owner, credentials])

  return useStore(owner)
}
