/*
 * Turns a tool call into a priced offer and reports whether it is ready, waits for the user or is
 * rejected. prepare first looks for an offer already held for the call and reuses it while it
 * stands. Otherwise the domain prices the node, and the result goes to a voice consent, a spending
 * pause or a confirmation. State is kept in the journal under the call id, so a repeated call
 * finds the earlier decision. Failures inside prepare come back as rejections with no effects.
 */
import {
  clean as cleanConfirmation,
  type GenerationReview,
  IMAGE_SCHEMA,
  SCHEMA,
  summary,
} from '#shared/assistant/formats/generation-confirmation.ts'
import { fromRecord as consentConfirmation } from '#shared/assistant/formats/voice-consent-confirmation.ts'
import { digest, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import { confirmationSchema, generationReview } from '../../records/generation/confirmation-review.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import { policyOf } from '../../records/generation/plan-identity.ts'
import { enabled as hasLimits } from '../../records/generation/spending/ledger.ts'
import { makePause } from '../../records/generation/spending/pauses.ts'
import { PAUSE_PREPARATION, VOICE_PREPARATION } from '../../records/generation/submission/call-evidence.ts'
import type { GenerationOperation, VoiceConsentRow } from '../../records/generation/types.ts'
import { generationCharge, planAuthorization } from '../../records/policy/execution-policy.ts'
import type { HarnessPrepareInput, HarnessToolPreparation } from '../../records/tools/types.ts'
import type { ReferenceResolvers } from '../canvas-tools/reading/types.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'
import type { HarnessGenerationDomain } from './generation-domain.ts'
import type { ToolJournal } from './generation-journal.ts'
import { type PolicyStore, readExecutionPolicy } from './run-policy.ts'

// What stands before a paid generation: a price, and somebody who takes it. That is the user, or the mode that he chose
// for the task. A limit or a voice may ask him first.

const LIFETIME_MS = 300_000
const WITHOUT_REVIEW = [SCHEMA, IMAGE_SCHEMA]
/**
 * Codes of this form may be passed on as reason codes. Other error text, such as a plain message,
 * is replaced by a general code in explain.
 */
const PUBLIC_CODE = /^(?:HARNESS_|MAIN_|ASSISTANT_|GENERATION_|VOICE_|CLIENT_)[A-Z0-9_]+$/
const DECLINED = '用户没有同意本次生成，没有提交生成任务。不要再次请求。'
/**
 * The keys are error codes and the values are the texts returned for them. A code missing here
 * gets the general text in explain.
 */
const REFUSALS: Readonly<Record<string, string>> = {
  HARNESS_GENERATION_NODE_CHANGED: '节点已变化或已锁定，未提交生成。请重新读取节点。',
  HARNESS_GENERATION_NODE_BUSY: '该节点已有生成任务，未重复提交。',
  HARNESS_GENERATION_TASK_ALLOWANCE_EXHAUSTED: '本任务的生成额度已用完，未提交生成。',
  HARNESS_GENERATION_EDIT_NOT_APPLIED: '尚未按用户修改后的内容准备生成。请先更新该节点的提示词和设置。',
  GENERATION_RUN_V2_VOICE_CONSENT_REJECTED: DECLINED,
  MAIN_GENERATION_CANVAS_BUSY: '画布正在处理其他操作，未提交生成。请稍后重试。',
}

const rejected = (content: string, reasonCode?: string): HarnessToolPreparation => ({
  status: 'rejected',
  effects: 'none',
  content,
  ...(reasonCode && { reasonCode }),
})
const NOT_APPROVED = rejected(DECLINED)

/**
 * The failure's own reason text comes first, then the table, then the general sentence. The text
 * and the code are settled apart: a GENERATION_ code that is not in the table keeps its code and
 * gets the general text. Object.hasOwn keeps inherited names such as toString from matching.
 */
function explain(failure: unknown): HarnessToolPreparation {
  const code = errorCode(failure) ?? errorMessage(failure)
  const { reason } = (failure ?? {}) as { readonly reason?: unknown }
  const known = Object.hasOwn(REFUSALS, code) ? REFUSALS[code]! : '本次生成未能准备，未提交生成。'
  return rejected(asText(reason) || known, PUBLIC_CODE.test(code) ? code : 'HARNESS_GENERATION_PREPARATION_UNAVAILABLE')
}

/** No offer outlives its price. */
function confirmationFor(plan: MainGenerationPlan, createdAt: number): GenerationReview {
  const { confirmationSummary, generationRun, source, planDigest } = plan
  const { nodeTitle, modelTitle, specLabel, cost } = confirmationSummary
  const schema = confirmationSchema(plan)
  // A plan without a quote gets Infinity, which leaves the fixed lifetime as the sole limit.
  // Created at 1,000,000 with a quote until 1,200,000, the offer ends at 1,200,000; with a quote
  // until 1,400,000 it ends at 1,300,000.
  const quoted = generationRun && 'quote' in generationRun ? Date.parse(generationRun.quote.quote.expiresAt) : Infinity
  const review = isOneOf(schema, WITHOUT_REVIEW) ? undefined : generationReview(plan)
  const shown = {
    schema,
    nodeTitle,
    modelTitle,
    specLabel,
    costPoints: 'costPoints' in cost ? cost.costPoints : Number.NaN,
    ...(review && { review }),
  }
  // The creation time is part of the id, so a new offer of the same plan at another time does not
  // inherit the answer to the old one.
  const id = digest('assistant-main-generation-confirmation-id-v1', { planDigest, createdAt }).slice(0, 48)
  return cleanConfirmation({
    ...shown,
    confirmationId: `generate-confirm-${id}`,
    goalRevision: source.goalRevision,
    createdAt,
    expiresAt: Math.min(quoted, createdAt + LIFETIME_MS),
    summary: summary(shown),
  })
}

export interface OfferNeeds {
  readonly scope: RunScope
  readonly journal: ToolJournal
  readonly domain: Pick<HarnessGenerationDomain, 'prepare'>
  readonly runStore: PolicyStore
  readonly sourceReader: HarnessToolSource
  readonly resolveNode: ReferenceResolvers['resolveNode']
}

export interface OfferInput extends HarnessPrepareInput {
  /** The user asked for a price that holds now. */
  readonly reviewRefresh?: boolean
}

export function createGenerationOffers({ scope, journal, domain, runStore, sourceReader, resolveNode }: OfferNeeds) {
  const { clock } = journal

  /** Undefined once the offer has lapsed: then a new price is due. */
  async function standing({ plan, confirmation, decision }: GenerationOperation) {
    // The order matters. A rejection holds even after the offer has lapsed, while an approval
    // counts just before expiresAt; at that very millisecond it has lapsed. An offer without a
    // decision is published again with its first creation time, so the repeat carries the same
    // facts.
    const { confirmationId, createdAt, expiresAt } = confirmation
    if (decision?.decision === 'reject') return NOT_APPROVED
    if (clock() >= expiresAt) return undefined
    const prepared = { plan: plan as unknown as JsonObject }
    if (decision) {
      const executionRef = `generation-${plan.planDigest}`
      return { status: 'ready', ...prepared, confirmationRef: confirmationId, executionRef } as const
    }
    const facts = { at: createdAt, actionIntent: confirmation, evidenceDigest: plan.planDigest }
    await journal.publish('confirmation-required', confirmationId, facts)
    return { status: 'confirmation-required', ...prepared } as const
  }

  // The prepared plan holds the digest and the consent id in place of the full generation plan,
  // since what is asked here is the use of the voice and not yet the price.
  async function askForVoice({ plan, record }: VoiceConsentRow): Promise<HarnessToolPreparation> {
    const confirmation = consentConfirmation(record, plan.source.goalRevision)
    const { planDigest: generationPlanDigest } = plan
    const facts = { at: record.createdAt, actionIntent: confirmation, evidenceDigest: generationPlanDigest }
    await journal.publish('confirmation-required', record.id, facts)
    const asked = { schema: VOICE_PREPARATION, generationPlanDigest, consentId: record.id }
    return { status: 'confirmation-required', plan: asked, confirmationRef: record.id }
  }

  async function offer(plan: MainGenerationPlan): Promise<HarnessToolPreparation> {
    const callId = plan.source.toolCallId
    const policy = await readExecutionPolicy(runStore, scope)
    // One reading of the clock serves both the pause and the confirmation.
    const now = clock()
    // A pause comes before any offer: while one is due, no offered event is written and the price
    // is not put to the user.
    const pause = hasLimits(policy) ? makePause(policy, await journal.read(), plan, now) : null
    if (pause) {
      const { confirmationId } = pause
      const held = (await journal.read()).spendingPauses?.[confirmationId]
      if (!held) await journal.write({ type: 'spending-paused', callId, plan, pause })
      // The stored pause wins over the one just made, so a repeated call shows the user the same
      // creation time.
      const actionIntent = held?.pause ?? pause
      const facts = { at: actionIntent.createdAt, actionIntent, evidenceDigest: plan.planDigest }
      await journal.publish('confirmation-required', confirmationId, facts)
      const asked = { schema: PAUSE_PREPARATION, pauseId: confirmationId }
      return { status: 'confirmation-required', plan: asked, confirmationRef: confirmationId }
    }
    // When the policy covers this charge, the offer is written together with an authorization that
    // names the policy digest. standing then reads the decision from the new state, not from this
    // flag.
    const isGiven = planAuthorization(policy, 'generation', generationCharge(plan)) === 'task-mode'
    const authorization = isGiven && policy ? { source: 'task-mode', policyDigest: policy.policyDigest } : undefined
    const confirmation = confirmationFor(plan, now)
    const event = { type: 'offered', callId, plan, confirmation } as const
    const state = await journal.write(authorization ? ({ ...event, authorization } as never) : event)
    const prepared = await standing(state.operations[callId]!)
    // Undefined here means that the quote had run out by the time the offer was written. The call
    // is rejected and not priced again in a loop.
    return prepared ?? rejected('本次费用已过期，未提交生成。', 'HARNESS_GENERATION_QUOTE_EXPIRED')
  }

  // Answers one tool call. The run and source checks come before the held offer is used, so an
  // offer cannot be reused for another run or for a changed source.
  return async function prepare({ taskId, call, state, signal, reviewRefresh }: OfferInput) {
    const nodeRef = asText(call.args.nodeRef)
    try {
      const localTurnId = state.turns.at(-1)?.id ?? ''
      if (taskId !== scope.runId) throw codedError('HARNESS_GENERATION_BINDING')
      const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
      const held = (await journal.read()).operations[call.id]
      if (held && held.plan.source.sourceDigest !== source.sourceDigest) throw codedError('HARNESS_GENERATION_BINDING')
      // reviewRefresh passes over the held offer even if it still stands, and the node is priced
      // again. Without it, an undefined answer from standing leads to the same new pricing.
      const prepared = held && (reviewRefresh ? undefined : await standing(held))
      if (prepared) return prepared
      const target = await resolveNode(state, nodeRef)
      // The scope is added to the target just for sources whose policy uses task references; for
      // others the target goes on as resolved.
      const isCurrent = policyOf({ source }).generationTargets === 'task-reference'
      const reference = isCurrent ? ({ referenceKind: 'task-node-reference-v1', scope } as const) : {}
      const priced = await domain.prepare(source, { ...target, ...reference }, signal)
      return 'voiceConsent' in priced ? await askForVoice(priced.voiceConsent) : await offer(priced)
    } catch (failure) {
      // A throw from reading, resolving, pricing or writing ends here, so the caller gets a
      // rejection to show and not an exception.
      return explain(failure)
    }
  }
}
