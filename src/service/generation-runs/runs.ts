/*
 * Keeps the quotes, runs and stops of a protocol and guards the way from a quote to a charged job.
 * Quoting plans a body and stores the terms under a new id; creating plans the body again, demands
 * a live quote for the same account, request and pricing, and hands the job to the runner. A stop
 * closes its client run id to creation, even where no task exists yet. Runs are returned through
 * runOf, which refuses expired ones and merges in the stop. The generic part knows bodies only
 * through RunProtocol; createRuns ties it to the catalogue planner.
 */
import { asRecord } from '#shared/kit/values.ts'
import type { PollLimits, Retention } from '#shared/models/run-terms.ts'
import { outputKind } from '#shared/models/protocols/run-v2/capability.ts'
import { digest, points, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import {
  type GenerationRunQuote,
  type QuoteTerms,
  type StopAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import type { ResultKind, ResultRole } from '#shared/models/protocols/run-v2/result-rules.ts'
import { amountText, type Billing, type MicroPoints } from '../accounts/billing.ts'
import type { Assets } from '../assets/assets.ts'
import type { TaskFault } from '../http/route.ts'
import type { NextId } from '../ids.ts'
import { isUnderWay, type Job, type JobRunner } from '../jobs/jobs.ts'
import type { ModelTurns } from '../model-turns/model-turns.ts'
import type { Store } from '../store.ts'
import { isoTime, pricingRevision } from './pricing.ts'
import { type RunIdentity, RunRefusal } from './refusals.ts'
import { type Imagining, planRun, type ProfileOffer, type RunPlan } from './run-plan.ts'

// Quotes, the one task of each client run id, and stops. No step waits, so two creates can never interleave.

/** What the bookkeeping reads of a body, whatever its protocol. */
export interface RunBody {
  readonly clientRunId: string
  readonly budget: { readonly maxUserChargePoints: string }
}

export interface RunTerms extends Pick<RunPlan, 'spec' | 'order' | 'charge' | 'chargeLimit' | 'imagining'> {
  readonly limits: PollLimits
  readonly retention: Retention
  readonly outputKind: ResultKind
  readonly outputRole: ResultRole
}

/** The older protocols keep their runs here too, and put the answers into their own words. */
export interface RunProtocol<Body> {
  /**
   * Part of the key of each stored stop and the name under which the runner is asked for jobs, so
   * stops stored under an earlier name would no longer be found.
   */
  readonly name: string
  readonly digest: (domain: 'request' | 'quote', value: unknown) => string
  /** Holds the body against the catalogue. */
  readonly plan: (accountId: string, body: Body, seed: string) => RunTerms
}

/** The terms under which a task was created; a later catalogue changes nothing of them. */
export interface RunDetails<Body extends RunBody = RunBody> {
  readonly body: Body
  readonly requestDigest: string
  readonly quote: QuoteTerms
  readonly cost: MicroPoints
  readonly outputKind: ResultKind
  readonly outputRole: ResultRole
  readonly retention: Retention
  readonly imagining?: Imagining
}

export type Run<Body extends RunBody = RunBody> = Job<RunDetails<Body>> & { readonly stopRequested: boolean }

type Stop = Pick<StopAcknowledgement, 'clientCancelId' | 'taskId' | 'stopState'>

/**
 * The account and digest are kept beside the terms so that create can refuse a quote id presented
 * by another account or with a changed body.
 */
interface IssuedQuote {
  readonly accountId: string
  readonly requestDigest: string
  readonly terms: QuoteTerms
}

export interface RunsNeeds {
  readonly store: Store
  /**
   * Used just to read the balance; the charge itself travels to the runner with the job.
   */
  readonly billing: Pick<Billing, 'balance'>
  readonly assets: Assets
  readonly runner: JobRunner
  readonly nextId: NextId
  readonly now: () => number
  readonly quoteLifetimeMs?: number
  /** Whether this task of the account may pay for a run. */
  readonly fundingOf: ModelTurns['fundingOf']
}

export interface Runs<Body extends RunBody = RequestBody> {
  readonly quote: (accountId: string, body: Body) => GenerationRunQuote
  readonly create: (accountId: string, body: Body, quoteId: string, fault?: TaskFault) => Run<Body>
  readonly byClientId: (accountId: string, clientRunId: string) => Run<Body>
  readonly byTaskId: (accountId: string, taskId: string) => Run<Body>
  readonly stop: (accountId: string, clientRunId: string, clientCancelId: string) => StopAcknowledgement
}

export const identityOf = ({ id, details }: Job<RunDetails>): RunIdentity => ({
  clientRunId: details.body.clientRunId,
  taskId: id,
})

/**
 * A run under way expires by its creation time, so progress does not prolong it; the end starts
 * the period anew. Created at 0 and ended at 60,000 ms with statusSeconds 600, it expires at
 * 600,000 while under way and at 660,000 once ended.
 */
export function statusExpiry(job: Job<RunDetails>): number {
  return (isUnderWay(job) ? job.createdAt : job.updatedAt) + job.details.retention.statusSeconds * 1000
}

export function createRunsOf<Body extends RunBody>(
  protocol: RunProtocol<Body>,
  { store, billing, runner, nextId, now, quoteLifetimeMs, fundingOf }: RunsNeeds,
): Runs<Body> {
  const jobs = runner.forProtocol<RunDetails<Body>>(protocol.name)
  // The table names do not depend on the protocol, so protocols on one store share both tables.
  // The protocol name in runKey keeps equal client run ids of two protocols apart.
  const quotes = store.table<IssuedQuote>('runQuotes')
  const stops = store.table<Stop>('runStops')
  const runKey = (accountId: string, clientRunId: string) => `${protocol.name} ${accountId} ${clientRunId}`
  const hasExpired = ({ terms }: IssuedQuote) => Date.parse(terms.expiresAt) <= now()

  /** A stop is a change of the run that the job itself does not count. */
  function runOf(job: Job<RunDetails<Body>>): Run<Body> {
    if (statusExpiry(job) <= now()) throw new RunRefusal('GENERATION_RUN_EXPIRED', identityOf(job))
    const stopRequested = stops.get(runKey(job.accountId, job.details.body.clientRunId)) !== undefined
    // A job at revision 3 is shown as 4 once a stop is recorded. Stops are not deleted here, so
    // the extra one stays and the shown revision does not drop back.
    return { ...job, stopRequested, revision: job.revision + Number(stopRequested) }
  }

  /** A run inside an assistant's task is paid only while that task is open. */
  function checkFunding(accountId: string, body: Body): void {
    // RunBody does not declare fundingContext, hence the reading through asRecord. A funding
    // protocol other than model-task-v2 counts as open and is not looked up.
    const { protocol: funding, taskId } = asRecord(asRecord(body).fundingContext)
    const state = funding === 'model-task-v2' ? fundingOf(accountId, String(taskId)) : 'open'
    if (state !== 'open') throw new RunRefusal(state === 'closed' ? 'MODEL_TASK_CLOSED' : 'MODEL_TASK_NOT_FOUND', body)
  }

  // Quote and create both pass through here, so they refuse for the same reasons. The earlier run
  // is looked for first: a client that repeats a create learns its task id from the refusal, even
  // if the run was stopped or the price has changed since. An equal digest means a repeat, a
  // different one means that the client run id was reused for another request.
  function planNewRun(accountId: string, body: Body, requestDigest: string): RunTerms {
    const earlier = jobs.findByClientId(accountId, body.clientRunId)
    if (earlier) {
      const isSame = earlier.details.requestDigest === requestDigest
      throw new RunRefusal(isSame ? 'GENERATION_RUN_ALREADY_CREATED' : 'GENERATION_RUN_CONFLICT', identityOf(earlier))
    }
    if (stops.get(runKey(accountId, body.clientRunId))) throw new RunRefusal('GENERATION_RUN_CLOSED', body)
    // The request digest serves as the seed, so quote and create plan the same body with the same
    // seed.
    const plan = protocol.plan(accountId, body, requestDigest)
    checkFunding(accountId, body)
    // Compares the upper limit, not the expected cost, with the client's budget. A limit equal to
    // the budget passes.
    if (plan.chargeLimit > points(body.budget.maxUserChargePoints))
      throw new RunRefusal('GENERATION_CHARGE_LIMIT_EXCEEDED', body)
    return plan
  }

  function termsOf({ spec, limits, retention, chargeLimit }: RunTerms): Omit<QuoteTerms, 'quoteDigest'> {
    const limit = amountText(chargeLimit)
    // With token billing the final amount is not promised in advance, so the exact fields stay
    // null and the quote is an upper bound. Otherwise the limit is itself the price.
    const exactCharge = spec.billingMode === 'token' ? null : limit
    return {
      id: nextId('quote'),
      expiresAt: isoTime(now() + (quoteLifetimeMs ?? retention.quoteSeconds * 1000)),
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
      maxPollRequests: limits.maxPollRequests,
    }
  }

  const quote: Runs<Body>['quote'] = (accountId, body) => {
    const requestDigest = protocol.digest('request', body)
    const offered = termsOf(planNewRun(accountId, body, requestDigest))
    // The digest covers the terms before it is added to them, together with the request digest,
    // and so binds the price to this body.
    const terms = { ...offered, quoteDigest: protocol.digest('quote', { requestDigest, quote: offered }) }
    // Clears expired quotes whenever a new one is issued, which keeps the table from growing
    // without end. Until then they remain stored, so create has to check the expiry itself.
    for (const expired of quotes.rows().filter(hasExpired)) quotes.remove(expired.terms.id)
    quotes.put(terms.id, { accountId, requestDigest, terms })
    return { ok: true, protocol: PROTOCOL, clientRunId: body.clientRunId, requestDigest, quote: terms }
  }

  const create: Runs<Body>['create'] = (accountId, body, quoteId, fault) => {
    const requestDigest = protocol.digest('request', body)
    const { spec, order, charge, chargeLimit, outputKind, outputRole, retention, imagining } = planNewRun(
      accountId,
      body,
      requestDigest,
    )
    const issued = quotes.get(quoteId)
    // For an unknown quote id issued is undefined and isOwn false. The test below must therefore
    // begin with isOwn, as hasExpired would throw on undefined.
    const isOwn = issued?.accountId === accountId && issued.requestDigest === requestDigest
    if (!isOwn || hasExpired(issued) || issued.terms.pricingRevision !== pricingRevision(spec))
      throw new RunRefusal('GENERATION_QUOTE_STALE', body)
    // The balance must cover the upper limit: with a cost of 2, a limit of 5 and a balance of 4
    // the run is refused.
    if (chargeLimit > billing.balance(accountId)) throw new RunRefusal('GENERATION_CHARGE_LIMIT_EXCEEDED', body)
    // The stored quote is the issued one, while the cost comes from the fresh plan; the equal
    // pricing revision checked above ties the two together.
    const details = {
      body,
      requestDigest,
      quote: issued.terms,
      cost: charge.cost,
      outputKind,
      outputRole,
      retention,
      imagining,
    }
    return runOf(jobs.create({ accountId, clientId: body.clientRunId, details, order, charge, fault }))
  }

  /** Work that has begun goes on, and is charged. */
  function stopStateOf(job: Job<RunDetails<Body>> | undefined): Stop['stopState'] {
    // Not a plain query: a queued job is canceled on the way. It should run once for a stop,
    // before the state is recorded.
    if (!job) return 'no_task'
    if (job.status !== 'queued') return isUnderWay(job) ? 'accepted_continues' : 'already_terminal'
    jobs.cancel(job)
    return 'canceled_before_dispatch'
  }

  const stop: Runs<Body>['stop'] = (accountId, clientRunId, clientCancelId) => {
    const key = runKey(accountId, clientRunId)
    const job = jobs.findByClientId(accountId, clientRunId)
    // The first stop wins. A repeat with the same cancel id gets the recorded answer and evaluates
    // nothing again, so accepted_continues stays the answer even after the job has ended. Another
    // cancel id for the same run is a conflict.
    const recorded =
      stops.get(key) ?? stops.put(key, { clientCancelId, taskId: job?.id ?? null, stopState: stopStateOf(job) })
    if (recorded.clientCancelId !== clientCancelId)
      throw new RunRefusal('GENERATION_RUN_CONFLICT', { clientRunId, taskId: job?.id })
    return { ok: true, protocol: PROTOCOL, clientRunId, creationFenced: true, ...recorded }
  }

  function found(job: Job<RunDetails<Body>> | undefined, run?: RunIdentity): Run<Body> {
    if (!job) throw new RunRefusal('GENERATION_RUN_NOT_FOUND', run)
    return runOf(job)
  }

  // Quote and stop each change the store in several steps, such as canceling a job and recording
  // its stop, so they run as transactions. Create writes through jobs.create alone and is passed
  // on as it is.
  return Object.freeze<Runs<Body>>({
    quote: (...given) => store.transaction(() => quote(...given)),
    create,
    byClientId: (accountId, clientRunId) => found(jobs.findByClientId(accountId, clientRunId), { clientRunId }),
    byTaskId: (accountId, taskId) => found(jobs.find(accountId, taskId)),
    stop: (...given) => store.transaction(() => stop(...given)),
  })
}

export function createRuns(needs: RunsNeeds, findOffer: (accountId: string, body: RequestBody) => ProfileOffer): Runs {
  function plan(accountId: string, body: RequestBody, seed: string): RunTerms {
    const findAsset = (id: string) => needs.assets.ownedBy(accountId, id)
    // The lookup is bound to the account, so references are resolved on its behalf. The profile is
    // split off because RunTerms keeps just its limits, retention and output facts.
    const { profile, ...planned } = planRun(findOffer(accountId, body), body, findAsset, seed)
    const { limits, retention, resultProfile } = profile
    return { ...planned, limits, retention, outputKind: outputKind(profile), outputRole: resultProfile[0]!.role }
  }
  return createRunsOf({ name: PROTOCOL, digest, plan }, needs)
}
