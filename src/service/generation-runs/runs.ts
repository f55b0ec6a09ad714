import type { Retention } from '../../shared/generation/run-terms.ts'
import { outputKind } from '../../shared/generation/run-v2/capability.ts'
import { digest, points, PROTOCOL } from '../../shared/generation/run-v2/core.ts'
import {
  type GenerationRunQuote,
  quoteDigest,
  type QuoteTerms,
  type StopAcknowledgement,
} from '../../shared/generation/run-v2/replies.ts'
import type { RequestBody } from '../../shared/generation/run-v2/request-body.ts'
import type { ResultKind, ResultRole } from '../../shared/generation/run-v2/result-rules.ts'
import type { Billing, MicroPoints } from '../accounts/billing.ts'
import type { Assets } from '../assets/assets.ts'
import type { TaskFault } from '../http/route.ts'
import type { NextId } from '../ids.ts'
import { isUnderWay, type Job, type JobRunner } from '../jobs/jobs.ts'
import type { Store } from '../store.ts'
import { isoTime, pointsText, pricingRevision } from './pricing.ts'
import { type RunIdentity, RunRefusal } from './refusals.ts'
import { planRun, type RunPlan } from './run-plan.ts'

// Quotes, the one task of each client run id, and stops. No step waits, so two creates can never interleave.

/** The terms under which a task was created; a later catalogue changes nothing of them. */
export interface RunDetails {
  readonly body: RequestBody
  readonly requestDigest: string
  readonly quote: QuoteTerms
  readonly cost: MicroPoints
  readonly outputKind: ResultKind
  readonly outputRole: ResultRole
  readonly retention: Retention
}

export type Run = Job<RunDetails> & { readonly stopRequested: boolean }

type Stop = Pick<StopAcknowledgement, 'clientCancelId' | 'taskId' | 'stopState'>

interface IssuedQuote {
  readonly accountId: string
  readonly requestDigest: string
  readonly terms: QuoteTerms
}

export interface RunsNeeds {
  readonly store: Store
  readonly billing: Pick<Billing, 'balance'>
  readonly assets: Assets
  readonly runner: JobRunner
  readonly nextId: NextId
  readonly now: () => number
}

export interface Runs {
  readonly quote: (accountId: string, body: RequestBody) => GenerationRunQuote
  readonly create: (accountId: string, body: RequestBody, quoteId: string, fault?: TaskFault) => Run
  readonly byClientId: (accountId: string, clientRunId: string) => Run
  readonly byTaskId: (accountId: string, taskId: string) => Run
  readonly stop: (accountId: string, clientRunId: string, clientCancelId: string) => StopAcknowledgement
}

export const identityOf = ({ id, details }: Job<RunDetails>): RunIdentity => ({
  clientRunId: details.body.clientRunId,
  taskId: id,
})

export function statusExpiry(job: Job<RunDetails>): number {
  return (isUnderWay(job) ? job.createdAt : job.updatedAt) + job.details.retention.statusSeconds * 1000
}

export function createRuns({ store, billing, assets, runner, nextId, now }: RunsNeeds): Runs {
  const jobs = runner.forProtocol<RunDetails>(PROTOCOL)
  const quotes = store.table<IssuedQuote>('runQuotes')
  const stops = store.table<Stop>('runStops')
  const runKey = (accountId: string, clientRunId: string) => `${accountId} ${clientRunId}`
  const hasExpired = ({ terms }: IssuedQuote) => Date.parse(terms.expiresAt) <= now()

  /** A stop is a change of the run that the job itself does not count. */
  function runOf(job: Job<RunDetails>): Run {
    if (statusExpiry(job) <= now()) throw new RunRefusal('GENERATION_RUN_EXPIRED', identityOf(job))
    const stopRequested = stops.get(runKey(job.accountId, job.details.body.clientRunId)) !== undefined
    return { ...job, stopRequested, revision: job.revision + Number(stopRequested) }
  }

  function planNewRun(accountId: string, body: RequestBody, requestDigest: string): RunPlan {
    const earlier = jobs.findByClientId(accountId, body.clientRunId)
    if (earlier) {
      const isSame = earlier.details.requestDigest === requestDigest
      throw new RunRefusal(isSame ? 'GENERATION_RUN_ALREADY_CREATED' : 'GENERATION_RUN_CONFLICT', identityOf(earlier))
    }
    if (stops.get(runKey(accountId, body.clientRunId))) throw new RunRefusal('GENERATION_RUN_CLOSED', body)
    const plan = planRun(assets, accountId, body, requestDigest)
    if (plan.chargeLimit > points(body.budget.maxUserChargePoints))
      throw new RunRefusal('GENERATION_CHARGE_LIMIT_EXCEEDED', body)
    return plan
  }

  function termsOf({ spec, profile, chargeLimit }: RunPlan): Omit<QuoteTerms, 'quoteDigest'> {
    const limit = pointsText(chargeLimit)
    const exactCharge = spec.billingMode === 'token' ? null : limit
    return {
      id: nextId('quote'),
      expiresAt: isoTime(now() + profile.retention.quoteSeconds * 1000),
      pricingRevision: pricingRevision(spec),
      billingMode: spec.billingMode,
      currency: 'points',
      quoteKind: exactCharge === null ? 'upper_bound' : 'exact',
      chargeMode: 'wallet',
      publicChargeLimitPoints: limit,
      userChargeLimitPoints: limit,
      exactPublicSalePoints: exactCharge,
      exactUserChargePoints: exactCharge,
      maxCreateRequests: 1,
      maxPollRequests: profile.limits.maxPollRequests,
    }
  }

  const quote: Runs['quote'] = (accountId, body) => {
    const requestDigest = digest('request', body)
    const offered = termsOf(planNewRun(accountId, body, requestDigest))
    const terms = { ...offered, quoteDigest: quoteDigest(requestDigest, offered) }
    for (const expired of quotes.rows().filter(hasExpired)) quotes.remove(expired.terms.id)
    quotes.put(terms.id, { accountId, requestDigest, terms })
    return { ok: true, protocol: PROTOCOL, clientRunId: body.clientRunId, requestDigest, quote: terms }
  }

  const create: Runs['create'] = (accountId, body, quoteId, fault) => {
    const requestDigest = digest('request', body)
    const { spec, profile, order, charge, chargeLimit } = planNewRun(accountId, body, requestDigest)
    const issued = quotes.get(quoteId)
    const isOwn = issued?.accountId === accountId && issued.requestDigest === requestDigest
    if (!isOwn || hasExpired(issued) || issued.terms.pricingRevision !== pricingRevision(spec))
      throw new RunRefusal('GENERATION_QUOTE_STALE', body)
    if (chargeLimit > billing.balance(accountId)) throw new RunRefusal('GENERATION_CHARGE_LIMIT_EXCEEDED', body)
    const details = {
      body,
      requestDigest,
      quote: issued.terms,
      cost: charge.cost,
      outputKind: outputKind(profile),
      outputRole: profile.resultProfile[0]!.role,
      retention: profile.retention,
    }
    return runOf(jobs.create({ accountId, clientId: body.clientRunId, details, order, charge, fault }))
  }

  /** Work that has begun goes on, and is charged. */
  function stopStateOf(job: Job<RunDetails> | undefined): Stop['stopState'] {
    if (!job) return 'no_task'
    if (job.status !== 'queued') return isUnderWay(job) ? 'accepted_continues' : 'already_terminal'
    jobs.cancel(job)
    return 'canceled_before_dispatch'
  }

  const stop: Runs['stop'] = (accountId, clientRunId, clientCancelId) => {
    const key = runKey(accountId, clientRunId)
    const job = jobs.findByClientId(accountId, clientRunId)
    const recorded =
      stops.get(key) ?? stops.put(key, { clientCancelId, taskId: job?.id ?? null, stopState: stopStateOf(job) })
    if (recorded.clientCancelId !== clientCancelId)
      throw new RunRefusal('GENERATION_RUN_CONFLICT', { clientRunId, taskId: job?.id })
    return { ok: true, protocol: PROTOCOL, clientRunId, creationFenced: true, ...recorded }
  }

  function found(job: Job<RunDetails> | undefined, run?: RunIdentity): Run {
    if (!job) throw new RunRefusal('GENERATION_RUN_NOT_FOUND', run)
    return runOf(job)
  }

  return Object.freeze<Runs>({
    quote: (...given) => store.transaction(() => quote(...given)),
    create,
    byClientId: (accountId, clientRunId) => found(jobs.findByClientId(accountId, clientRunId), { clientRunId }),
    byTaskId: (accountId, taskId) => found(jobs.find(accountId, taskId)),
    stop: (...given) => store.transaction(() => stop(...given)),
  })
}
