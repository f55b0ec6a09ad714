/*
 * Builds the protocol's replies about a run from its job record, its quote and its assets, without
 * storing anything. The status reply is the core: it extends the acknowledgement with billing,
 * digest and expiry times, and the overview reply wraps that status with an outcome, a proof and
 * recovery advice. The result reply is built separately and refuses a run that is still under way
 * or whose result has expired. Digest and result list their outputs through the same function, so
 * both cover the same assets in the same order.
 */
import { points, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import {
  allowsNewAttempt,
  type ExecutionFailure,
  type ExecutionObservation,
  type ExecutionOutcome,
  type ExecutionProof,
  type GenerationRunStatus,
  type GenerationRunV2Result,
  type OverviewProtocol,
  recoveryAdvice,
  resultDigest,
  type ResultOutput,
  type RunBilling,
  type StableAsset,
  stableAsset,
  type TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { amountText } from '../accounts/billing.ts'
import { type Asset, type Assets, assetUrl } from '../assets/assets.ts'
import { sha256Hex } from '../ids.ts'
import { isUnderWay, type Job } from '../jobs/jobs.ts'
import { SAMPLE_RATE } from '../media/sound.ts'
import { isoTime } from './pricing.ts'
import { RunRefusal } from './refusals.ts'
import { identityOf, type Run, type RunDetails, statusExpiry } from './runs.ts'

// A stored run in the words of the protocol.

const FAILURES: Readonly<Partial<Record<ExecutionOutcome, ExecutionFailure>>> = {
  failed: { code: 'GENERATION_SERVICE_UNAVAILABLE', stage: 'generation', subject: null },
  canceled: { code: 'GENERATION_CANCELED', stage: 'unknown', subject: null },
}

export interface RunAnswerNeeds {
  readonly assets: Pick<Assets, 'byId'>
  readonly now: () => number
}

/**
 * Counts from the last update, which is the completion time once a run has ended; before that the
 * value says nothing, so callers check the status as well. With resultSeconds 3600 the result
 * expires 3,600,000 ms after updatedAt.
 */
export const resultExpiry = ({ updatedAt, details }: Job<RunDetails>): number =>
  updatedAt + details.retention.resultSeconds * 1000

export function acknowledgement({ id: taskId, status: state, createdAt, details }: Run): TaskAcknowledgement {
  const { body, outputKind, requestDigest } = details
  return {
    ok: true,
    protocol: PROTOCOL,
    taskId,
    clientRunId: body.clientRunId,
    outputKind,
    requestDigest,
    state,
    createdAt: isoTime(createdAt),
  }
}

/**
 * While the run is under way the whole limit is held and chargedPoints is null, since no final
 * amount exists. Afterwards charged and released add up to the reservation: 5 points reserved at a
 * cost of 3 give 3 charged and 2 released.
 */
function billingOf(run: Run): RunBilling {
  const { quote, body, cost } = run.details
  const { currency, quoteKind, chargeMode, publicChargeLimitPoints, userChargeLimitPoints: reservedPoints } = quote
  const terms = {
    currency,
    quoteKind,
    chargeMode,
    publicChargeLimitPoints,
    userChargeLimitPoints: reservedPoints,
    maxUserChargePoints: body.budget.maxUserChargePoints,
    reservedPoints,
  }
  if (isUnderWay(run))
    return { ...terms, chargedPoints: null, releasedPoints: '0', heldPoints: reservedPoints, state: 'reserved' }
  // A failed or canceled run is charged nothing, so its full reservation is released whatever cost
  // was stored.
  const charged = run.status === 'succeeded' ? cost : 0
  const releasedPoints = amountText(Number(points(reservedPoints)) - charged)
  const state = run.status === 'succeeded' ? 'captured' : 'released'
  return { ...terms, chargedPoints: amountText(charged), releasedPoints, heldPoints: '0', state }
}

function factsOf({ kind, hasSound, ...facts }: Asset): StableAsset {
  return stableAsset({
    ...facts,
    kind: kind as StableAsset['kind'],
    sampleRateHz: SAMPLE_RATE,
    channels: 1,
    hasAudio: hasSound,
  })
}

/**
 * The run's assets must still be in the store: an id without an asset would make factsOf throw
 * while it takes the asset apart.
 */
export const stableAssetsOf = ({ assets }: RunAnswerNeeds, run: Run): StableAsset[] =>
  run.assetIds.map((id) => factsOf(assets.byId(id)!))

/**
 * The caller chooses how an asset is described: the digest takes bare facts, the result adds
 * expiry and address. A text run has no asset and carries its text inline as the one output at
 * index 0.
 */
function outputsOf<Described>(
  { assets }: RunAnswerNeeds,
  run: Job<RunDetails>,
  describe: (asset: Asset) => Described,
): ResultOutput<Described>[] {
  const { order, assetIds, details } = run
  const role = details.outputRole
  if (run.status !== 'succeeded') return []
  if (order.kind === 'text') return [{ role, index: 0, text: order.text }]
  return assetIds.map((id, index) => ({ role, index, asset: describe(assets.byId(id)!) }))
}

/**
 * Built from asset facts alone, without origin or expiry, so the digest in a status equals the one
 * in the result.
 */
export function digestOf(needs: RunAnswerNeeds, run: Job<RunDetails>): string | null {
  return run.status === 'succeeded'
    ? resultDigest(run.id, run.details.outputKind, outputsOf(needs, run, factsOf))
    : null
}

export function statusOf(needs: RunAnswerNeeds, run: Run): GenerationRunStatus {
  // Keeps observedAt from falling before completedAt when the clock was set back: updatedAt 1000
  // and now 900 give 1000.
  const time = Math.max(needs.now(), run.updatedAt)
  const hasEnded = !isUnderWay(run)
  // 1 once the run has left the queue, even if it then failed. Canceled counts as 0 because a stop
  // cancels a job only while it is queued.
  const begun = Number(run.status !== 'queued' && run.status !== 'canceled')
  const pollLimit = run.details.quote.maxPollRequests
  return {
    ...acknowledgement(run),
    revision: run.revision,
    observedAt: isoTime(time),
    stopRequested: run.stopRequested,
    completedAt: hasEnded ? isoTime(run.updatedAt) : null,
    requests: {
      createLimit: 1,
      createClaims: begun,
      createResponses: begun,
      createUncertain: 0,
      pollLimit,
      pollClaims: 0,
    },
    billing: billingOf(run),
    resultReady: run.status === 'succeeded' && time < resultExpiry(run),
    resultDigest: digestOf(needs, run),
    resultExpiresAt: hasEnded ? isoTime(resultExpiry(run)) : null,
    statusExpiresAt: isoTime(statusExpiry(run)),
  }
}

function proofOf(status: GenerationRunStatus, outcome: ExecutionOutcome): ExecutionProof | null {
  const { taskId, clientRunId, requestDigest, revision: statusRevision, completedAt: terminalAt } = status
  if (terminalAt === null) return null
  // Hashes only values that are fixed once the run has ended, so repeated reads give the same
  // reference. The revision stays out of it, since a stop recorded after the end still raises that
  // by one.
  const reference = sha256Hex(`${taskId} ${outcome} ${terminalAt}`)
  return {
    protocol: 'generation-execution-proof-v1',
    taskId,
    clientRunId,
    requestDigest,
    statusRevision,
    outcome,
    terminalAt,
    basis: 'task-terminal',
    reference,
  }
}

export function overviewOf(needs: RunAnswerNeeds, run: Run, protocol: OverviewProtocol): ExecutionObservation {
  const status = statusOf(needs, run)
  const outcome = run.status === 'queued' || run.status === 'running' ? 'pending' : run.status
  // Pending and succeeded have no entry in FAILURES and yield a null failure. The diagnostic key
  // exists only in the v4 overview; for other protocols the spread adds no key at all.
  const execution = {
    outcome,
    terminalAt: status.completedAt,
    failure: FAILURES[outcome] ?? null,
    proof: proofOf(status, outcome),
    canStartNewAttempt: allowsNewAttempt(protocol, outcome, status.resultReady),
    ...(protocol === 'generation-overview-v4' && { diagnostic: null }),
  } as const
  return { ok: true, protocol, status, execution, recovery: recoveryAdvice(outcome, status.resultReady) }
}

export function resultOf(needs: RunAnswerNeeds, run: Run, origin: string): GenerationRunV2Result {
  if (isUnderWay(run)) throw new RunRefusal('GENERATION_RESULT_NOT_READY', identityOf(run))
  // The instant of expiry already counts as expired, in line with resultReady in statusOf. A
  // failed or canceled run passes both checks and gets an answer with no outputs and a null
  // digest.
  if (resultExpiry(run) <= needs.now()) throw new RunRefusal('GENERATION_RESULT_EXPIRED', identityOf(run))
  const expiresAt = isoTime(resultExpiry(run))
  return {
    ok: true,
    protocol: PROTOCOL,
    taskId: run.id,
    outputKind: run.details.outputKind,
    state: run.status,
    resultDigest: digestOf(needs, run),
    outputs: outputsOf(needs, run, (asset) => ({ ...factsOf(asset), expiresAt, url: assetUrl(origin, asset) })),
    expiresAt,
  }
}
