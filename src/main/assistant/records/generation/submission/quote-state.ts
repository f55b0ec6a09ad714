/*
 * Wraps the base submission state with the fields that a changing price needs: retired quotes, a
 * claim counter and two flags. Ordinary events are split off to the base reducer and the result is
 * joined again, while the three refresh events are handled here. A refresh is marked as required
 * or claimed, and a claim must be pending before the new quote is taken. Each new state passes
 * through the cleaner, which enforces how the flags, counter and base fields may combine.
 */
import { clone, exact, fail, integer, utc } from '#shared/models/protocols/run-v2/core.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { cleanAcceptedQuote, cleanQuote } from '#main/generation/records/run-v2/request.ts'
import { type AdvanceContext, advance as advanceBase } from '#main/generation/records/run-v2/submission-events.ts'
import * as base from '#main/generation/records/run-v2/submission-state.ts'
import type { SubmissionState } from '#main/generation/records/run-v2/submission-state.ts'
import { isPending } from '#main/storage/grants/saved-publication.ts'
import type { GenerationRunIntentV2, QuoteRefreshEvent, QuoteState } from '../run-v2.ts'

// The submission of a run whose task has limits. While the user decides, its price may lapse or a limit may change:
// then it gets a new price, and the one that was agreed to no longer holds.

export const SCHEMA = 'main-generation-quote-state-v1'
const OBSERVED_SCHEMA = 'main-generation-quote-state-v2'
const MAX_HISTORY = 32
export const MAX_REFRESH_CLAIMS = 2

const OWN_KEYS = ['quoteHistory', 'refreshClaims', 'refreshPending', 'refreshRequired'] as const
const REFRESH_EVENTS = ['quote-refresh-required', 'quote-refresh-claimed', 'quote-refreshed'] as const
type OwnFields = Pick<QuoteState, (typeof OWN_KEYS)[number]>

/**
 * Separates the own fields and maps the schema to its base counterpart, since the base cleaner and
 * reducer work on the base form. The join below does the reverse, so the plain or observed variant
 * survives the round trip.
 */
function split(state: QuoteState): { readonly submission: SubmissionState; readonly own: OwnFields } {
  const { quoteHistory, refreshClaims, refreshPending, refreshRequired, schema, ...rest } = state
  if (!isOneOf(schema, [SCHEMA, OBSERVED_SCHEMA])) fail('SUBMISSION_STATE')
  const submission: SubmissionState = { ...rest, schema: schema === SCHEMA ? base.SCHEMA : base.OBSERVED_SCHEMA }
  return { submission, own: { quoteHistory, refreshClaims, refreshPending, refreshRequired } }
}

function join(submission: SubmissionState, own: OwnFields): QuoteState {
  const schema = submission.schema === base.SCHEMA ? SCHEMA : OBSERVED_SCHEMA
  return clean({ ...submission, ...own, schema })
}

const checkedStates = new WeakSet<object>()

export function clean(value: unknown): QuoteState {
  const state = clone(value) as QuoteState
  if (checkedStates.has(state)) return state
  const { submission, own } = split(state)
  const { prepared, quote, dispatched, ack, stop } = base.clean(submission)
  const { quoteHistory, refreshClaims, refreshPending, refreshRequired } = own
  integer(refreshClaims, 0, MAX_REFRESH_CLAIMS)
  const isHistory = Array.isArray(quoteHistory) && quoteHistory.length <= MAX_HISTORY
  const areFlags = typeof refreshPending === 'boolean' && typeof refreshRequired === 'boolean'
  // A pending refresh needs at least one claim, a quote to replace, and no dispatch,
  // acknowledgement or stop. A refresh that is merely required has no such condition here.
  const mayRefresh = refreshClaims > 0 && quote && !dispatched && !ack && !stop
  if (!isHistory || !areFlags || (refreshPending && !mayRefresh)) return fail('QUOTE_HISTORY')
  try {
    // Retired quotes must still fit the current prepared request, because a refresh changes the
    // price and never the request. Any failure is reported as a broken history.
    for (const retired of quoteHistory) cleanAcceptedQuote(retired, prepared)
  } catch {
    return fail('QUOTE_HISTORY')
  }
  checkedStates.add(state)
  return state
}

export const initial = ({ prepared, accountDigest }: Pick<GenerationRunIntentV2, 'prepared' | 'accountDigest'>) =>
  join(base.initial(prepared, accountDigest), {
    quoteHistory: [],
    refreshClaims: 0,
    refreshPending: false,
    refreshRequired: false,
  })

type RefreshContext = Omit<AdvanceContext, 'guard'> & {
  readonly guard: (kind: never, state: never, event: never) => unknown
}

/**
 * Handles the refresh events without the base reducer, so it has to repeat the closed checks, ask
 * the guard and raise the version itself.
 */
function refresh(state: QuoteState, given: unknown, { now, guard }: RefreshContext): QuoteState {
  const { dispatched, ack, stop, createRejection, savedOutcomeDigest, quote, quoteHistory, prepared } = state
  const isClosed = dispatched || ack || stop || createRejection || savedOutcomeDigest !== null
  // With 31 retired quotes a refresh may still add the 32nd, which the cleaner accepts. From then
  // on every refresh event is refused.
  if (isClosed || !quote || quoteHistory.length >= MAX_HISTORY) return fail('SUBMISSION_CLOSED')
  // The guard is asked as for a preparation, so a refresh is bound by the same ownership rules. A
  // false or still pending answer counts as a refusal; the guard may also throw.
  const answer = guard('prepare' as never, state as never, given as never)
  if (answer === false || isPending(answer)) fail('SUBMISSION_OWNER')
  const version = state.version + 1
  const event = given as QuoteRefreshEvent
  switch (event.type) {
    case 'quote-refresh-required':
      exact(event, ['type'])
      return clean({ ...state, version, refreshRequired: true })
    case 'quote-refresh-claimed': {
      const { ordinal } = exact(event, ['type', 'ordinal'])
      // Claims are taken in order: from 0 only ordinal 1 fits, then 2, and 3 exceeds the limit. A
      // second claim may follow while the first is still pending.
      if (ordinal !== state.refreshClaims + 1 || ordinal > MAX_REFRESH_CLAIMS) fail('QUOTE_LIMIT')
      return clean({ ...state, version, refreshClaims: ordinal, refreshPending: true })
    }
    case 'quote-refreshed': {
      if (!state.refreshPending) fail('QUOTE_OWNER')
      // The old quote moves to the history and its approval is cleared, so the user has to agree
      // to the new price. The claim counter starts at 0 again for the next refresh.
      return clean({
        ...state,
        version,
        quote: cleanQuote(exact(event, ['type', 'quote']).quote, prepared, now),
        quoteHistory: [...quoteHistory, quote],
        approvedQuoteDigest: null,
        refreshClaims: 0,
        refreshPending: false,
        refreshRequired: false,
      })
    }
  }
}

export function advance(held: unknown, event: unknown, context: AdvanceContext): QuoteState {
  const state = clean(held)
  const { type } = asRecord(event)
  if (isOneOf(type, REFRESH_EVENTS)) return refresh(state, clone(event), context as unknown as RefreshContext)
  const awaitsQuote = state.refreshPending || state.refreshRequired
  // Neither approval nor dispatch may rest on a price that is about to be replaced. Other events,
  // such as a stop, still go through.
  if (awaitsQuote && isOneOf(type, ['approved', 'dispatch-requested'])) fail('QUOTE_CHANGED')
  const { submission, own } = split(state)
  const next = advanceBase(submission, event, context)
  // A stop ends the pending refresh in the same step. Left set, the flag would make the cleaner
  // refuse the joined state, and the stop could not be recorded.
  return join(next, type === 'stop-requested' ? { ...own, refreshPending: false } : own)
}

/**
 * Expiry is inclusive: a quote that expires at 10000 ms needs a refresh at 10000 but not at 9999.
 * Without a quote there is nothing to refresh.
 */
export const needsRefresh = ({ quote, refreshRequired, refreshPending }: QuoteState, now: number): boolean =>
  quote !== null && (refreshRequired || refreshPending || utc(quote.quote.expiresAt) <= now)
