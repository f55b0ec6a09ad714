import type { ManualQuoteOffer } from '#shared/generation/manual/manual-quote.ts'
import type { NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { isQuoteCovered } from '../editor/frame/quote-coverage.ts'
import {
  isTransientQuoteFailure,
  type QuoteDisplayState,
  toQuoteDisplayState,
  unavailableQuote,
} from './quote-display.ts'

export type RequestQuote = (requestId: string, previewOnly: boolean) => Promise<NodeQuoteResult>

export interface QuoteConfiguration {
  /** A price can be asked for. */
  readonly available: boolean
  /** A run can be prepared. */
  readonly enabled: boolean
  /** Changes with everything that a run would send. */
  readonly quoteKey: string
  /** Changes with everything that the price depends on. */
  readonly priceKey: string
  readonly session: string
  readonly requestQuote: RequestQuote
}

export interface RunGuard {
  readonly isCurrent: () => boolean
}

export interface Preparation {
  readonly manualGenerationOffer?: ManualQuoteOffer
  readonly releasePreparation: () => void
}

export interface QuoteOwner extends ReadableStore<QuoteDisplayState> {
  readonly configure: (configuration: QuoteConfiguration) => void
  /** Prices are previewed only while an editor is attached. */
  readonly attach: () => () => void
  /** Null when the run is refused, cancelled or failed, or when its fee has to be confirmed by pressing again. */
  readonly prepare: (guard: RunGuard) => Promise<Preparation | null>
  readonly cancelPreparation: () => void
  readonly refresh: () => void
  readonly dispose: () => void
}

export interface QuoteOwnerNeeds {
  /** Marks the node as being prepared, or refuses. */
  readonly begin: (token: object) => boolean
  /** Puts the node back unless a run has taken it over. */
  readonly finish: (token: object) => void
  readonly isCurrent: () => boolean
  /** During a gesture on the canvas, or a move of its camera, no node is marked and no run starts. */
  readonly isHandoffBlocked: () => boolean
  readonly untilHandoffFree: () => Promise<unknown>
  /** The sentence of a binding quote that failed, which the footer has no room for. */
  readonly onRefused: (sentence: string) => void
}

export const PREVIEW_DELAY_MS = 350
const PREVIEW_RETRY_DELAYS_MS = [1200, 3000, 8000]
/** A quote of the first run path names no expiry of its own. */
const QUOTE_LIFETIME_MS = 60_000
/** The canvas is still to be saved and checked before the service sees the offer. */
const EXPIRY_MARGIN_MS = 2000

const IDLE: QuoteDisplayState = { status: 'idle', label: '' }
const LOADING: QuoteDisplayState = { status: 'loading', label: '正在获取费用' }
const EXPIRED: QuoteDisplayState = { status: 'expired', label: '报价已过期' }

/** One press is enough only for a fee that the user has had before their eyes. */
function isCoveredBy(seen: QuoteDisplayState, { quote }: QuoteDisplayState): boolean {
  return quote !== undefined && seen.quote !== undefined && !seen.priceUnitLabel && isQuoteCovered(seen.quote, quote)
}

/** Holds the price of one node: previews while the user edits, the binding quote and its confirmation at a press. */
export function createQuoteOwner(needs: QuoteOwnerNeeds): QuoteOwner {
  const { getSnapshot, subscribe, set } = createStore(IDLE)
  let configuration: QuoteConfiguration | undefined
  let attached = 0
  let disposed = false
  /** The price key that the shown state is about. */
  let pricedKey: string | undefined
  let previews = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastSeen = IDLE
  let preparing: object | null = null
  let awaitingConfirmation: { readonly guard: RunGuard; readonly expiresAt: number } | null = null

  function show(state: QuoteDisplayState): void {
    if (state.status === 'ready') lastSeen = state
    set(state)
  }

  function stopPreviews(): void {
    clearTimeout(timer)
    previews += 1
  }

  async function ask(previewOnly: boolean): Promise<NodeQuoteResult> {
    try {
      return await configuration!.requestQuote(crypto.randomUUID(), previewOnly)
    } catch (error) {
      return { ok: false, error: errorMessage(error), errorCode: 'CLIENT_QUOTE_NOT_AVAILABLE' }
    }
  }

  async function preview(tries: number): Promise<void> {
    const asked = previews
    const answer = await ask(true)
    if (asked !== previews) return
    const retryDelay =
      !answer.ok && isTransientQuoteFailure(answer.errorCode) ? PREVIEW_RETRY_DELAYS_MS[tries] : undefined
    if (retryDelay !== undefined) timer = setTimeout(() => void preview(tries + 1), retryDelay)
    // The first try often meets a node that is not saved yet: that is no news for the user.
    if (retryDelay === undefined || tries > 0) show(toQuoteDisplayState(answer))
  }

  function followPrice(): void {
    if (disposed || preparing || attached === 0 || !configuration) return
    const wantedKey = configuration.available ? configuration.priceKey : undefined
    if (wantedKey === pricedKey && (wantedKey !== undefined || getSnapshot() === IDLE)) return
    stopPreviews()
    pricedKey = wantedKey
    awaitingConfirmation = null
    show(wantedKey === undefined ? IDLE : LOADING)
    if (wantedKey !== undefined) timer = setTimeout(() => void preview(0), PREVIEW_DELAY_MS)
  }

  function refresh(): void {
    pricedKey = undefined
    followPrice()
  }

  function askForConfirmation(state: QuoteDisplayState, guard: RunGuard): void {
    const offer = state.manualGenerationOffer
    const expiresAt = (offer ? Date.parse(offer.expiresAt) : Date.now() + QUOTE_LIFETIME_MS) - EXPIRY_MARGIN_MS
    awaitingConfirmation = { guard, expiresAt }
    show({ ...state, needsConfirmation: true })
    timer = setTimeout(() => {
      awaitingConfirmation = null
      set(EXPIRED)
    }, expiresAt - Date.now())
  }

  /** Answers the quote to run with, or null when there is none that the user has agreed to. */
  async function agreeOnFee(token: object, guard: RunGuard): Promise<QuoteDisplayState | null> {
    const { needsConfirmation: _, ...shown } = getSnapshot()
    const confirmed =
      awaitingConfirmation !== null &&
      awaitingConfirmation.expiresAt > Date.now() &&
      awaitingConfirmation.guard.isCurrent()
    awaitingConfirmation = null
    stopPreviews()
    set({ ...(shown.status === 'ready' ? shown : LOADING), cancelable: true })
    // The wait belongs to the preparation: it can be cancelled, and no price that arrives during it counts as seen.
    if (needs.isHandoffBlocked()) await needs.untilHandoffFree()
    if (preparing !== token || !guard.isCurrent() || !needs.begin(token)) return null
    if (confirmed) return shown

    const answer = await ask(false)
    if (preparing !== token || !guard.isCurrent()) return null
    const state = toQuoteDisplayState(answer)
    pricedKey = configuration?.priceKey
    if (answer.ok && isCoveredBy(lastSeen, state)) return state
    endPreparation()
    if (answer.ok) askForConfirmation(state, guard)
    else {
      show(state)
      needs.onRefused(answer.error)
    }
    return null
  }

  function endPreparation(): void {
    const token = preparing
    preparing = null
    if (token) needs.finish(token)
  }

  async function prepare(guard: RunGuard): Promise<Preparation | null> {
    const token = {}
    if (disposed || preparing || !configuration?.enabled) return null
    preparing = token
    const agreed = await agreeOnFee(token, guard)
    if (agreed) await needs.untilHandoffFree()
    if (preparing !== token) return null
    if (!agreed || !guard.isCurrent() || !needs.isCurrent()) {
      endPreparation()
      refresh()
      return null
    }
    const { manualGenerationOffer, ...price } = agreed
    show(price)
    return {
      manualGenerationOffer,
      releasePreparation() {
        if (preparing !== token) return
        endPreparation()
        followPrice()
      },
    }
  }

  function cancelPreparation(): void {
    if (!getSnapshot().cancelable) return
    endPreparation()
    set(unavailableQuote('CLIENT_GENERATION_PREPARATION_CANCELED'))
    timer = setTimeout(refresh, PREVIEW_RETRY_DELAYS_MS[0])
  }

  return Object.freeze<QuoteOwner>({
    getSnapshot,
    subscribe,
    configure(next) {
      const accountChanged = configuration !== undefined && configuration.session !== next.session
      configuration = next
      if (accountChanged) {
        lastSeen = IDLE
        cancelPreparation()
      }
      if (awaitingConfirmation && (accountChanged || !awaitingConfirmation.guard.isCurrent())) pricedKey = undefined
      followPrice()
    },
    attach() {
      attached += 1
      followPrice()
      return () => {
        attached -= 1
        if (attached > 0 || preparing) return
        stopPreviews()
        pricedKey = undefined
        awaitingConfirmation = null
      }
    },
    prepare,
    cancelPreparation,
    refresh,
    dispose() {
      disposed = true
      stopPreviews()
      endPreparation()
    },
  })
}
