/*
 * Draws the price part of a generation footer purely from the QuoteDisplayState it is given; it
 * asks for no price and keeps no state. ProductionFooterAction sets the confirmation notice and
 * the amount before the caller's action, and Amount picks its look from the status. What Amount
 * draws is hidden from assistive technology, so the label is repeated in a live region that
 * announces each change politely.
 */
import type { ReactNode } from 'react'
import { PointsAmountLabel } from '../editor/frame/points-amount.tsx'
import type { QuoteDisplayState } from './quote-display.ts'
import './quote-footer.css'

const AMOUNT = 'canvas-v3-production-quote-amount'

function tooltipOf({ calculation, label, authorizationLabel }: QuoteDisplayState): string {
  // An absent authorizationLabel is filtered out, so it leaves no blank line in the tooltip.
  return [calculation ?? label, authorizationLabel, '生成前为预计费用，实际以云端结算为准。'].filter(Boolean).join('\n')
}

function Amount({ state }: { readonly state: QuoteDisplayState }) {
  const { status, quote, priceUnitLabel, label } = state
  if (status === 'idle') return null
  if (status === 'loading') {
    return (
      <span className={`${AMOUNT} is-loading`} aria-hidden>
        <span className="canvas-v3-production-quote-loading">
          <i />
          <i />
          <i />
        </span>
      </span>
    )
  }
  // A ready state without a quote also lands here and shows its label.
  if (status !== 'ready' || !quote)
    return (
      <span className={AMOUNT} aria-hidden>
        {label}
      </span>
    )
  // With an upper bound or a price per unit the final sum is still open, so a fixed text takes the
  // place of the points.
  const isOpen = quote.quoteKind === 'upper_bound' || priceUnitLabel !== undefined
  return (
    <span className={`${AMOUNT} is-ready`} title={tooltipOf(state)} aria-hidden>
      {isOpen ? (
        '预计费用待核'
      ) : (
        <PointsAmountLabel value={quote.costPoints} iconSize={12} maximumFractionDigits={6} unitLabel="点数" />
      )}
    </span>
  )
}

export function ProductionQuoteAmount({ state }: { readonly state: QuoteDisplayState }) {
  return (
    <>
      <span className="canvas-v3-production-quote-a11y" role="status" aria-live="polite" aria-atomic>
        {state.label}
      </span>
      <Amount state={state} />
    </>
  )
}

export function ProductionFooterAction({
  action,
  state,
}: {
  readonly action: ReactNode
  readonly state: QuoteDisplayState
}) {
  const { needsConfirmation, status, authorizationLabel } = state
  return (
    <div className="canvas-v3-production-footer-action">
      {needsConfirmation && (
        <span className="canvas-v3-production-fee-confirmation" role="status">
          {status === 'ready' && authorizationLabel ? `${authorizationLabel}，请确认` : '请确认本次费用'}
        </span>
      )}
      <ProductionQuoteAmount state={state} />
      {action}
    </div>
  )
}
