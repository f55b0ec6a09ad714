/*
 * Takes the offer of a paid task from its first check to the authorization that relies on it.
 * applyBudgetEvent admits an offer into the session and then a decision on it, though an offer
 * with an execution policy is approved in the same step. assertBudgetAuthorization afterwards
 * compares the authorization with the approved offer. The offer's id is derived from its content,
 * which ties a decision to the terms that were shown. Session changes are returned as new objects.
 */
import {
  clean as cleanConfirmation,
  type ModelBudgetConfirmation,
  SCHEMA,
  summary,
} from '#shared/assistant/formats/model-budget-confirmation.ts'
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, hex64, matching, safeInteger } from '#shared/kit/records.ts'
import { harnessClientTaskId } from '../model/call-identity.ts'
import { codecOf } from '../model/codecs.ts'
import { harnessInitialContext } from '../model/initial-context.ts'
import type { HarnessModelSession, ModelSessionEvent, TaskAuthorization } from '../model/types.ts'
import { harnessUsesExecutionModes, UNNAMED_REVISION } from '../registry/revisions.ts'
import type { AssistantRun } from '../runs/types.ts'
import { cleanExecutionPolicy } from './execution-policy.ts'
import { approvesCharges } from './turn-approval.ts'
import type { BudgetDecision, ModelBudgetOffer } from './types.ts'

// A run's paid task is created only from an offer that was accepted, and with exactly what that offer says.

const DOMAIN = 'assistant-model-budget-offer-v1'
const REVISION_PATTERN = /^[A-Za-z0-9._:-]{1,128}$/

/**
 * Five minutes. The checks below go by the expiresAt that the offer itself carries.
 */
export const OFFER_LIFETIME_MS = 300_000

function fail(): never {
  throw codedError('HARNESS_MODEL_BUDGET_UNCONFIRMED')
}
const demand = (holds: unknown): void => (holds ? undefined : fail())
/**
 * A missing value counts as null, so an optional fact that is absent on both sides is equal.
 * Comparing canonical text makes the order of keys irrelevant.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/**
 * The id cannot be part of its own digest, so it is left out here; offerDigest covers the offer
 * with its id.
 */
export const offerIdentity = (offer: Omit<ModelBudgetOffer, 'confirmationId'>): string =>
  `model-budget-${digest(DOMAIN, offer).slice(0, 48)}`

/** Names the whole offer in the run's events. */
export const offerDigest = (offer: ModelBudgetOffer): string => digest(DOMAIN, offer)

export const revisionOf = ({ registryRevision = UNNAMED_REVISION }: ModelBudgetOffer): string => registryRevision

/** What the user sees of it: nothing when each turn is paid from his wallet, under the limits that he chose. */
export function publicOffer(offer: ModelBudgetOffer): ModelBudgetConfirmation | null {
  const { confirmationId, goalRevision, createdAt, expiresAt, executionPolicy } = offer
  const { budget } = offer.create
  // A budget with funding passes only under a v2 execution policy. cleanOffer relies on this check
  // too, not just those who show the offer.
  if ('funding' in budget) {
    demand(executionPolicy?.schema === 'assistant-main-execution-policy-v2')
    return null
  }
  const { maxChargePoints, maxTurns } = budget
  return cleanConfirmation({
    schema: SCHEMA,
    confirmationId,
    goalRevision,
    maxChargePoints,
    maxTurns,
    createdAt,
    expiresAt,
    summary: summary(budget),
  })
}

const OFFER_KEYS = [
  'confirmationId',
  'runDigest',
  'goalRevision',
  'accountDigest',
  'capability',
  'initialContext',
  'create',
  'createdAt',
  'expiresAt',
] as const

function cleanOffer(value: unknown, record: AssistantRun, now: number): ModelBudgetOffer {
  const optionalKeys = ['processInput', 'executionPolicy', 'registryRevision'] as const
  const offer = exactRecord(value, OFFER_KEYS, fail, optionalKeys) as unknown as ModelBudgetOffer
  const { confirmationId, ...identity } = offer
  const { capability, processInput, create, createdAt, executionPolicy } = offer
  // The test is for the key, so a revision that is present but undefined still goes to the pattern
  // check.
  if ('registryRevision' in offer) matching(offer.registryRevision, REVISION_PATTERN, fail)
  const registryRevision = revisionOf(offer)
  // The initial context, the create request and the media input must equal their own cleaned form.
  // A difference is refused and not mended, because the confirmation id was computed over the
  // values as they were given.
  demand(same(harnessInitialContext(offer.initialContext, registryRevision), offer.initialContext))

  const codec = codecOf(capability)
  demand(same(codec.cleanCreateTask(create), create))
  // Where approvesCharges holds for the revision, the codec must be one for wallet tasks; under
  // other revisions either kind passes.
  demand(codec.isWalletTask || !approvesCharges(offer.registryRevision))
  // This works in both directions: a revision with execution modes needs the policy key, and one
  // without them must not have it.
  demand('executionPolicy' in offer === harnessUsesExecutionModes(registryRevision))
  if ('processInput' in offer) demand(same(cleanModelTurnMediaCapability(processInput, capability), processInput))

  hex64(offer.accountDigest, fail)
  safeInteger(createdAt, { min: 0, max: now }, fail)
  // The offer must belong to this run at its present goal revision, so an offer made before the
  // goal changed is refused. Its turn limit may equal what the capability allows but not exceed
  // it.
  const isOfRun =
    offer.runDigest === record.runDigest &&
    offer.goalRevision === record.goal.revision &&
    create.clientTaskId === harnessClientTaskId(record.runDigest) &&
    create.budget.maxTurns <= capability.limits.turnsPerTask
  demand(isOfRun && now < offer.expiresAt && confirmationId === offerIdentity(identity))
  // Called for its checks alone; the confirmation that it returns is dropped.
  publicOffer(offer)
  if (executionPolicy) {
    const { accountDigest } = offer
    cleanExecutionPolicy(executionPolicy, { record, registryRevision, accountDigest, modelBudget: create.budget })
  }
  return offer
}

export type BudgetEvent = ModelSessionEvent<'budget-offered' | 'budget-decided'>

export interface BudgetContext {
  readonly record: AssistantRun
  readonly assertActive: () => void
  readonly now: number
}

/** The session after an event of its budget. Under a task mode the offer is approved as it is written. */
export function applyBudgetEvent(
  session: HarnessModelSession,
  event: BudgetEvent,
  { record, assertActive, now }: BudgetContext,
): HarnessModelSession {
  assertActive()
  const { budgetOffer: held, authorization, dispatched } = session
  if (event.type === 'budget-offered') {
    exactRecord(event, ['type', 'offer'], fail)
    // A session takes one offer, and only before anything is authorized or dispatched; a second
    // offer is refused and does not replace the first.
    demand(!held && !authorization && !dispatched)
    const offer = cleanOffer(event.offer, record, now)
    const { confirmationId, executionPolicy } = offer
    // Without an execution policy the offer waits for a budget-decided event from the user.
    if (!executionPolicy) return { ...session, budgetOffer: offer }
    // The decision names the policy by its digest, so the record shows which policy stood in for
    // the user's answer.
    const budgetDecision: BudgetDecision = {
      type: 'budget-decided',
      confirmationId,
      decision: 'approve',
      source: 'task-mode',
      policyDigest: executionPolicy.policyDigest,
      decidedAt: now,
    }
    return { ...session, budgetOffer: offer, budgetDecision }
  }
  exactRecord(event, ['type', 'confirmationId', 'decision', 'source'], fail)
  // An offer approved by task mode already has its decision, so a later answer from the user is
  // refused here, as is a second answer to any offer.
  if (!held || session.budgetDecision || authorization) return fail()
  const isDecision = event.source === 'user' && ['approve', 'reject'].includes(event.decision)
  const isOfOffer = event.confirmationId === held.confirmationId && held.goalRevision === record.goal.revision
  // The start of the window is included and its end is not: with createdAt 1000 and expiresAt
  // 301000, a decision at 300999 counts and one at 301000 fails.
  demand(isDecision && isOfOffer && now >= held.createdAt && now < held.expiresAt)
  return { ...session, budgetDecision: { ...event, decidedAt: now } }
}

/** A task is created exactly as it was offered. A run without an offer is judged elsewhere. */
export function assertBudgetAuthorization(
  { budgetOffer: offer, budgetDecision }: HarnessModelSession,
  authorization: TaskAuthorization,
): void {
  if (!offer) return
  // The authorization must point to the offer by its confirmation id; an approval alone is not
  // enough.
  const isApproved = budgetDecision?.decision === 'approve' && authorization.authorizationRef === offer.confirmationId
  // processInput is optional, and same treats it as equal when both sides lack it; if only one
  // side has it, the authorization fails.
  const facts = ['runDigest', 'goalRevision', 'accountDigest', 'create', 'capability', 'processInput'] as const
  demand(isApproved && facts.every((fact) => same(authorization[fact], offer[fact])))
}
