/*
 * Gives the price to submit with, asking the service for a new one when the known one needs a
 * refresh. Each round appends a numbered claim, sends the request, and then stores the answer or,
 * if the answer was lost, starts the next round from a fresh read.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import { cleanQuote } from '#main/generation/records/run-v2/request.ts'
import type { StatePort } from '#main/generation/runs/v2/run/run-context.ts'
import type { GenerationRunV2Http } from '#main/generation/runs/v2/run/run-http.ts'
import type { SubmissionRunner } from '#main/generation/runs/v2/run/runner.ts'
import type { QuoteRefreshEvent } from '../../records/generation/run-v2.ts'
import * as quoteState from '../../records/generation/submission/quote-state.ts'

export interface QuoteNeeds {
  readonly port: StatePort
  readonly http: Pick<GenerationRunV2Http, 'quote'>
  readonly runner: Pick<SubmissionRunner, 'quote'>
  readonly now: () => number
  readonly signal?: AbortSignal
}

/** The price that holds now: the known one, or a new one in its place. Each request is claimed before it is sent. */
export async function currentQuote({
  port,
  http,
  runner,
  now,
  signal,
}: QuoteNeeds): ReturnType<SubmissionRunner['quote']> {
  const read = async () => quoteState.clean(await port.read())
  const write = async (version: number, event: QuoteRefreshEvent) =>
    quoteState.clean(await port.append(version, event as never))
  let state = await read()
  if (!quoteState.needsRefresh(state, now())) return runner.quote(signal)
  // The count comes from the record, so claims of earlier calls use up the same allowance.
  while (state.refreshClaims < quoteState.MAX_REFRESH_CLAIMS) {
    if (signal?.aborted) fail('HTTP_ABORTED')
    const ordinal = state.refreshClaims + 1
    const claimed = await write(state.version, { type: 'quote-refresh-claimed', ordinal })
    const { prepared } = claimed
    const answer = await http.quote(prepared, signal).catch((failure: unknown) => {
      // Only a lost answer without an abort leads to another claim. Other failures are thrown, as
      // is a loss on the last claim.
      const wasLost = errorCode(failure) === 'GENERATION_RUN_V2_HTTP_UNCONFIRMED' && !signal?.aborted
      if (!wasLost || ordinal >= quoteState.MAX_REFRESH_CLAIMS) throw failure
    })
    // The claim has moved the version on, so the next append needs the state read again.
    if (!answer) state = await read()
    else if (!answer.ok) return answer
    else {
      const { quote } = await write(claimed.version, { type: 'quote-refreshed', quote: answer })
      // Checked against the time after the request, not the time at which the refresh began.
      return cleanQuote(quote, prepared, now())
    }
  }
  return fail('QUOTE_LIMIT')
}
