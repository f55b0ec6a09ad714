/*
 * Keeps the journal of a media run before it has a price. A row goes through three kinds of event:
 * prepared creates it, quote-claimed counts a request for a price, and quoted stores the answer.
 * bindingOf then turns the row into the binding for a priced plan, and assertMediaOffer checks
 * such a plan against the row. The source of the call and the paying parent are verified again
 * along the way, since both can change between events.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { points } from '#shared/assistant/model/v1/task-budget.ts'
import { clone, exact, fail, sha } from '#shared/models/protocols/run-v1/core.ts'
import { cleanQuote } from '#shared/models/protocols/run-v1/replies.ts'
import { generationQuoteAllowance, policyFromDerived } from '../../policy/execution-policy.ts'
import type { ExecutionPolicyV1 } from '../../policy/types.ts'
import type { DerivedRunState } from '../../runs/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { isMediaRunPlan, isUnquoted, unquotedPlan } from '../plan-identity.ts'
import { cleanMainGenerationPlan } from '../plan-record.ts'
import { verifySource } from '../submission/call-evidence.ts'
import { assertMediaFundingParent } from '../submission/funding-parent.ts'
import type { GenerationDraftState, GenerationEvent, GenerationReduction } from '../types.ts'
import { assertCompiled, SCHEMA as BINDING_SCHEMA } from './run-binding.ts'
import type { MediaIntentRow, MediaRunBinding, MediaRunIntent } from './run.ts'

// What is asked a price for. It is written down before anybody is asked, and nobody is asked a third time.

export const SCHEMA = 'main-generation-run-intent-v1'

const MAX_QUOTE_CLAIMS = 2

type Context = GenerationReduction<Extract<GenerationEvent, { readonly type: 'media-intent' }>>
/**
 * Treats undefined and null as equal, and ignores differences that canonical JSON does not keep,
 * such as the order of keys.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/**
 * Rebuilds a stored intent from untrusted data. The plan must be a media run without a price, and
 * the prepared request must be what that plan and model binding compile to.
 */
export function cleanIntent(value: unknown): MediaRunIntent {
  const keys = ['schema', 'plan', 'modelBinding', 'accountDigest', 'catalogModel', 'prepared'] as const
  const stored = exact(clone(value), keys) as unknown as MediaRunIntent
  if (stored.schema !== SCHEMA) fail('INTENT')
  const accountDigest = sha(stored.accountDigest)
  const plan = cleanMainGenerationPlan(stored.plan)
  if (!isMediaRunPlan(plan) || !isUnquoted(plan)) fail('INTENT')
  exact(stored.modelBinding, ['modelItemId', 'modelId', 'appId', 'kind'])
  const prepared = assertCompiled(plan, stored.modelBinding, stored, 'INTENT')
  return Object.freeze({ ...stored, accountDigest, plan, prepared })
}

function prepare({ state, event, derived, kernel, now }: Context): MediaIntentRow {
  const { callId } = event
  // An intent is written once per call; even an identical second one is refused.
  if (state.mediaIntents?.[callId]) fail('INTENT_CHANGED')
  const intent = cleanIntent(exact(event.event, ['type', 'intent']).intent)
  verifySource({ derived, kernel, callId, plan: intent.plan })
  assertMediaFundingParent(derived.modelSession, intent, { now, newCharge: true })
  const allowance = generationQuoteAllowance(policyFromDerived(derived) as ExecutionPolicyV1 | null, state.operations)
  // The highest possible charge, not an expected one, must fit what the policy still allows beside
  // the operations in the state. A maximum equal to the allowance passes.
  if (points(intent.prepared.body.budget.maxUserChargePoints) > points(allowance)) fail('INTENT_BUDGET')
  return { intent, quoteClaims: 0, quote: null }
}

export function applyMediaIntent(context: Context): void {
  const { state, event, derived, kernel, now, live } = context
  live()
  exact(event, ['type', 'callId', 'event'])
  const { callId, event: given } = event
  // Once the call has an operation, its intent can no longer change.
  if (state.operations[callId]) fail('INTENT_CLOSED')

  // Returns the next row or throws; as the state is assigned last, a refused event leaves
  // mediaIntents as it was.
  function advance(): MediaIntentRow {
    if (given.type === 'prepared') return prepare(context)
    const row = state.mediaIntents?.[callId] ?? fail('INTENT_MISSING')
    const { intent, quoteClaims, quote } = row
    verifySource({ derived, kernel, callId, plan: intent.plan })
    if (given.type === 'quote-claimed') {
      const { ordinal } = exact(given, ['type', 'ordinal'])
      // Claims must come in order. From 0 the next ordinal is 1, from 1 it is 2, and at 2 nothing
      // more is accepted. Repeating an ordinal fails too, so one claim cannot cover two requests,
      // and a stored quote ends the claiming.
      if (ordinal !== quoteClaims + 1 || quoteClaims >= MAX_QUOTE_CLAIMS || quote) fail('QUOTE_LIMIT')
      assertMediaFundingParent(derived.modelSession, intent, { now, newCharge: true })
      return { ...row, quoteClaims: ordinal as 1 | 2 }
    }
    if (given.type !== 'quoted') return fail('INTENT_EVENT')
    exact(given, ['type', 'quote'])
    // A quote needs a claim written before it, and the first one stored is final.
    if (quoteClaims === 0 || quote) fail('QUOTE_LIMIT')
    return { ...row, quote: cleanQuote(given.quote, intent.prepared, now) }
  }
  state.mediaIntents = { ...state.mediaIntents, [callId]: advance() }
}

/** The binding that a plan must carry to be the recorded offer. */
export function bindingOf({ intent, quote }: MediaIntentRow): MediaRunBinding {
  const { accountDigest, catalogModel, prepared } = intent
  // A row that has no quote yet cannot become a binding.
  return { schema: BINDING_SCHEMA, accountDigest, catalogModel, prepared, quote: quote ?? fail('INTENT_MISSING') }
}

/** Whether a plan with a price is exactly what the journal holds for its call, and may still be confirmed. */
export function assertMediaOffer(
  { mediaIntents }: Pick<GenerationDraftState, 'mediaIntents'>,
  plan: MainGenerationPlan,
  derived: DerivedRunState,
  now: number,
): void {
  // Rows are filed by call id, so the plan's source leads to the one row it may match.
  const row = mediaIntents?.[plan.source.toolCallId] ?? fail('INTENT_MISSING')
  const binding = bindingOf(row)
  const { intent } = row
  // With its price taken off, the plan must equal the recorded one, and its run must equal the
  // binding rebuilt from the row. Either check alone would let the other half be swapped.
  const isOffer =
    same(unquotedPlan(plan), intent.plan) &&
    same(plan.modelBinding, intent.modelBinding) &&
    same(plan.generationRun, binding)
  if (!isOffer) fail('INTENT_CHANGED')
  // Matching the journal is not enough: the quote may have lapsed since, and the parent may no
  // longer be able to pay.
  cleanQuote(binding.quote, intent.prepared, now)
  assertMediaFundingParent(derived.modelSession, intent, { now, newCharge: true })
}
