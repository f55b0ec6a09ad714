/*
 * Reduces the events of a generation run into one submission row per call. A first event stores
 * the intent, and later ones go to a reducer chosen by whether the run has spending limits. That
 * reducer calls back into the guard, which checks the journal, the tool call, the funding and the
 * run record before a step counts. The same row later yields the binding that a priced plan must
 * carry, and stands in as the operation's transport for readers.
 */
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { cleanQuote, sameJson } from '#main/generation/records/run-v2/request.ts'
import { advance as advanceBase, type GuardKind } from '#main/generation/records/run-v2/submission-events.ts'
import * as base from '#main/generation/records/run-v2/submission-state.ts'
import { policyFromDerived } from '../../policy/execution-policy.ts'
import type { ExecutionPolicy } from '../../policy/types.ts'
import type { DerivedRunState } from '../../runs/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { unquotedPlan } from '../plan-identity.ts'
import type { AnySubmissionState, GenerationRunBindingV2, GenerationV2Event, SubmissionRow } from '../run-v2.ts'
import { assertAllowed, enabled as hasLimits } from '../spending/ledger.ts'
import type { GenerationDraftState, GenerationReduction, MainGenerationState } from '../types.ts'
import { SCHEMA } from './binding.ts'
import { assertMediaFundingParent } from './funding-parent.ts'
import { cleanIntent } from './intent.ts'
import { assertChargeable, assertNewIntent } from './intent-evidence.ts'
import { applyRevision } from './preparation-revision.ts'
import * as quoteState from './quote-state.ts'
import { assertIntentReferences } from './reference-events.ts'
import { assertIntentConsent } from './voice-events.ts'

// A generation run, from its request to its saved result. Every step says who may take it: the loop for a call that
// runs, the user for a recovery, the service for what it observed.

interface V2Event {
  readonly type: 'generation-v2' | 'media'
  readonly callId: string
  readonly event: { readonly type: string }
}
type Context = GenerationReduction<V2Event>

interface Guarded {
  readonly context: Context
  readonly policy: ExecutionPolicy | null
  readonly row: SubmissionRow
  readonly isLimited: boolean
}

function guardPreparation({ context, row, isLimited }: Guarded): void {
  const { state, kernel, event, live } = context
  live()
  const operation = state.operations[event.callId]
  // Without an operation the preparation is open. In a limited run it stays open beside an
  // operation that has no stage and whose call has not started, so a price can still be refreshed
  // while the user decides.
  const isOpen = !operation || (isLimited && !operation.stage && !kernel.toolCalls[event.callId]?.started)
  if (!isOpen) fail('INTENT_CLOSED')
  assertChargeable(context, event.callId, row.intent)
}

/**
 * Runs for approval as well as for dispatch, so limits, consent, references and funding are
 * checked at both. What held at approval may have changed by the time of dispatch.
 */
function guardCharge({ context, policy, row }: Guarded): void {
  const { state, derived, event, now, live } = context
  live()
  // The operation surely exists: the guard has already refused a call without an approved one.
  const { plan, confirmation, stage } = state.operations[event.callId]!
  assertAllowed(policy, state as MainGenerationState, plan)
  assertIntentConsent(state, row.intent)
  assertIntentReferences(state, row.intent, now)
  // The confirmation ends strictly: with expiry at 5000, 4999 passes and 5000 fails. A plan made
  // for goal revision 3 is refused once the goal is at 4.
  const isCurrent =
    stage?.phase === 'dispatched' &&
    now < confirmation.expiresAt &&
    plan.source.goalRevision === derived.record.goal.revision
  if (!isCurrent) fail('DISPATCH')
  assertMediaFundingParent(derived.modelSession, row.intent, { now, newCharge: true })
}

/**
 * Delivery goes on while the run is live, or under an active recovery whose id the event names. A
 * run that waits for recovery has a terminal record but does not count as ended, so only such a
 * recovery can deliver for it. Any other terminal status refuses both.
 */
function guardDelivery({ context }: Guarded, submission: AnySubmissionState, event: unknown): void {
  const { stopIntent, terminal } = context.derived.record
  const { recoveryId } = asRecord(event)
  const isRecovery =
    recoveryId !== undefined && submission.recovery?.active === true && submission.recovery.id === recoveryId
  const isLive = !stopIntent && !terminal && !submission.stop
  const isEnded = terminal && terminal.status !== 'recovery-required'
  if (isEnded || (!isLive && !isRecovery)) fail('DELIVERY_OWNER')
}

/** Throws to refuse. */
function guard(guarded: Guarded, kind: GuardKind, submission: AnySubmissionState, event: unknown): void {
  const { context, row, isLimited } = guarded
  const { state, derived, kernel, event: outer } = context
  const { type, ack, outcomeDigest } = asRecord(event)
  const operation = state.operations[outer.callId]
  const call = kernel.toolCalls[outer.callId]
  const isFencing = kind === 'stop' || (kind === 'observe' && type === 'stop-ack')
  // A refused request is fenced before any operation was approved, so the checks further down
  // would turn its stop away. It passes here instead, provided that no operation, started call,
  // dispatch or acknowledgement exists.
  if (isLimited && row.reprepare && isFencing) {
    return operation || call?.started || submission.dispatched || submission.ack
      ? fail('PREPARATION_REVISION')
      : undefined
  }
  if (kind === 'prepare') return guardPreparation(guarded)
  // From here on each step needs an approved operation and a tool call that has started.
  // Preparation has returned above, since it comes before both.
  if (operation?.decision?.decision !== 'approve' || !call?.started) return fail('JOURNAL_OWNER')
  const { stage, materialized } = operation
  if (kind === 'approve' || kind === 'dispatch') guardCharge(guarded)
  else if (kind === 'stop') {
    if (!derived.record.stopIntent && !kernel.stopped) fail('STOP_OWNER')
  } else if (kind === 'recover') {
    // The source is read from the outer event, because it was removed from the one handed to the
    // reducer. Recovery also needs a run that ended as requiring it.
    const isAsked = asRecord(outer.event).source === 'user' && derived.record.terminal?.status === 'recovery-required'
    if (!isAsked) fail('RECOVERY_OWNER')
  } else if (kind === 'deliver') guardDelivery(guarded, submission, event)
  else if (kind === 'saved') {
    // The result counts as saved only if the operation was verified and its materialized outcome
    // has the same digest.
    if (stage?.phase !== 'verified' || materialized?.outcomeDigest !== outcomeDigest) fail('SAVED_OWNER')
  }
  // Once the operation's stage knows a task, an acknowledgement that names another is refused.
  // While none is known, the first one is taken as it comes.
  const known = stage && 'taskId' in stage ? stage.taskId : undefined
  if (type === 'task-ack' && known !== undefined && asRecord(ack).taskId !== known) fail('IDENTITY')
}

function prepare(context: Context, given: unknown, isLimited: boolean): void {
  const { state, event, live } = context
  const { callId } = event
  live()
  const { intent: raw } = exact(given, ['type', 'intent'])
  // A call is prepared once, and before it has an operation. Replacing the intent goes through the
  // revision events instead.
  if (state.submissions?.[callId] || state.operations[callId]) fail('INTENT_CHANGED')
  const intent = cleanIntent(raw)
  // A first intent must not claim a revision, or the count from 0 would no longer match the
  // retired rows.
  if (intent.preparationRevision !== undefined) fail('PREPARATION_REVISION')
  assertNewIntent(context, callId, intent)
  const submission = isLimited ? quoteState.initial(intent) : base.initial(intent.prepared, intent.accountDigest)
  state.submissions = { ...state.submissions, [callId]: { intent, submission } }
}

/** The core knows whose recovery it is; the journal says who asked for it. */
function coreEvent(given: { readonly type: string }): unknown {
  if (given.type !== 'recovery-authorized') return given
  const { source: _source, ...event } = exact(given, ['type', 'recoveryId', 'source'])
  return event
}

export function applyMainGenerationV2(context: Context): void {
  const { state, event, derived, now } = context
  exact(event, ['type', 'callId', 'event'])
  const { callId, event: given } = event
  const policy = policyFromDerived(derived)
  const isLimited = hasLimits(policy)
  // Revisions replace the whole row, so they are settled before the ordinary reducer. Runs without
  // limits have none.
  if (isOneOf(given.type, ['reprepare-requested', 'reprepared'])) {
    return isLimited ? applyRevision(context, callId, given) : fail('PREPARATION_REVISION')
  }
  if (given.type === 'prepared') return prepare(context, given, isLimited)
  const row = state.submissions?.[callId]
  if (!row) return fail('INTENT_MISSING')
  // The stored intent is checked again on every event, and the guard sees the checked one. The row
  // is written back with its stored intent.
  const intent = cleanIntent(row.intent)
  assertMediaFundingParent(derived.modelSession, intent)
  const guarded = { context, policy, row: { ...row, intent }, isLimited }
  // The limited reducer wraps the base one and keeps the refresh fields. Which one applies must
  // agree with how the submission was first made in the preparation step.
  const { advance } = isLimited ? quoteState : { advance: advanceBase }
  const submission = advance(row.submission, coreEvent(given), {
    now,
    guard: (kind, held, step) => guard(guarded, kind, held, step),
  })
  state.submissions = { ...state.submissions, [callId]: { ...row, submission } }
}

/** The binding that a plan must carry to be the recorded offer. */
export function bindingOf({ intent, submission }: SubmissionRow): GenerationRunBindingV2 {
  const { accountDigest, catalogModel, prepared, referencePreparation, voiceConsent, preparationRevision } = intent
  // Optional fields are left out when absent, not set to undefined. Without a quote there is no
  // binding, and the call fails.
  return {
    schema: SCHEMA,
    accountDigest,
    catalogModel,
    prepared,
    quote: submission.quote ?? fail('INTENT_MISSING'),
    ...(referencePreparation && { referencePreparation }),
    ...(voiceConsent && { voiceConsent }),
    ...(preparationRevision !== undefined && { preparationRevision }),
  }
}

/** Whether a plan with a price is exactly what the journal holds for its call, and may still be confirmed. */
export function assertMainGenerationV2Offer(
  { submissions }: Pick<GenerationDraftState, 'submissions'>,
  plan: MainGenerationPlan,
  derived: DerivedRunState,
  now: number,
): void {
  const row = submissions?.[plan.source.toolCallId]
  if (!row?.submission.quote) return fail('INTENT_MISSING')
  const { intent, submission } = row
  const { dispatched, approvedQuoteDigest, quote, prepared } = submission
  // Only submissions of limited runs have the refresh fields. An offer whose price is being
  // replaced cannot be confirmed.
  const awaitsQuote = 'refreshPending' in submission && (submission.refreshPending || submission.refreshRequired)
  if (dispatched || approvedQuoteDigest !== null || awaitsQuote) fail('INTENT_MISSING')
  // Three parts must agree: the plan without its price, the model binding, and the run binding
  // rebuilt from the row. That last one contains the quote, so a plan that still shows a retired
  // price no longer matches.
  const isOffer =
    canonicalJson(unquotedPlan(plan)) === canonicalJson(intent.plan) &&
    sameJson(plan.modelBinding ?? null, intent.modelBinding) &&
    sameJson(plan.generationRun ?? null, bindingOf(row))
  if (!isOffer) fail('INTENT_CHANGED')
  // Checked against the time now, since a quote can match the journal exactly and have lapsed
  // since.
  cleanQuote(quote, prepared, now)
  assertMediaFundingParent(derived.modelSession, intent, { now, newCharge: true })
}

/** For everybody who reads a generation: the transport of a run of this protocol is its submission. */
export function projectMainGenerationV2(state: MainGenerationState): MainGenerationState {
  const { submissions, operations } = state
  if (!submissions) return state
  const shown = Object.entries(operations).map(([callId, operation]) => {
    // Operations of other protocols are shown as they are. For this one a stored transport is
    // dropped even if no submission is found, so readers never see two versions of it. The given
    // state is left unchanged.
    if (operation.plan.generationRun?.schema !== SCHEMA) return [callId, operation]
    const { mediaTransport: _stored, ...rest } = operation
    const submission = submissions[callId]?.submission
    return [callId, { ...rest, ...(submission && { mediaTransport: submission }) }]
  })
  return { ...state, operations: Object.fromEntries(shown) as MainGenerationState['operations'] }
}

export type { GenerationV2Event }
