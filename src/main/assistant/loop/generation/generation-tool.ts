/*
 * Builds the canvas_generate tool and handles what the user decides about its cost. Preparing a
 * call yields an offer with a confirmationId; confirm journals the answer, authorize compares it
 * with the prepared plan, and the stages then execute or recover the call. Offers, stages and the
 * methods here share one journal, which is read afresh at each entry, so nothing about a call is
 * held in memory between them. Spending pauses, voice consents, edits, quote refreshes and
 * recovery permits go through that same journal.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import { policyOf } from '../../records/generation/plan-identity.ts'
import type { GenerationOperation } from '../../records/generation/types.ts'
import type { GenerationMethods, JournalMethods } from '../../records/harness/run-methods.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { HarnessToolPreparation } from '../../records/tools/types.ts'
import type { CanvasTool, RunTools } from '../canvas-tools/types.ts'
import type { HarnessGenerationDomain } from './generation-domain.ts'
import { createToolJournal, type ToolJournalNeeds } from './generation-journal.ts'
import { createGenerationOffers, type OfferNeeds } from './generation-offers.ts'
import { createGenerationStages } from './generation-stages.ts'
import type { PolicyStore } from './run-policy.ts'
import type { GenerationAmendmentInput, RecoveryRecord } from './types.ts'

export const GENERATION_TOOL = 'canvas_generate'

const NODE_REFERENCE = '^node-[a-f0-9]{64}$'
/**
 * Phases in which work may have reached the service but the result is not yet verified on the
 * canvas. Earlier phases have nothing to recover, and ended ones are closed.
 */
const RECOVERABLE = ['dispatched', 'accepted', 'materialized'] as const

export interface GenerationToolNeeds extends Pick<OfferNeeds, 'scope' | 'sourceReader' | 'resolveNode'> {
  readonly runStore: PolicyStore & GenerationMethods & ToolJournalNeeds['runStore'] & JournalMethods
  readonly domain: HarnessGenerationDomain
  readonly clock: () => number
  readonly addReference: (reference: ExecutionReference) => Promise<unknown>
  readonly notify?: () => void
}

export interface GenerationTool
  extends
    CanvasTool,
    Pick<RunTools, 'amendGeneration' | 'refreshGenerationQuote' | 'authorizeImageRecovery' | 'finishImageRecovery'> {
  readonly authorize: (input: {
    readonly call: { readonly id: string }
    readonly prepared: HarnessToolPreparation
  }) => Promise<boolean>
  readonly amendSpending: RunTools['amendMaterialLimit']
  readonly verifyExecutionReference: (reference: ExecutionReference) => Promise<ExecutionReference | undefined>
}

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** The one tool that spends the user's points on media. */
export function createHarnessGenerationTool(needs: GenerationToolNeeds): GenerationTool {
  const { scope, runStore, domain, clock } = needs
  const journal = createToolJournal(needs)
  const stages = createGenerationStages({ ...needs, journal })
  const prepare = createGenerationOffers({ ...needs, journal })

  // The user's side knows a confirmationId, while operations are keyed by call id. The pair gives
  // callers both, or undefined when nothing matches.
  async function operationFor(confirmationId: string): Promise<[string, GenerationOperation] | undefined> {
    const { operations } = await journal.read()
    return Object.entries(operations).find(([, { confirmation }]) => confirmation.confirmationId === confirmationId)
  }

  const answered = (decision: 'approve' | 'reject') =>
    decision === 'approve' ? ('confirmation-approved' as const) : ('confirmation-rejected' as const)

  const confirm: NonNullable<CanvasTool['confirm']> = async ({ confirmationId, decision, source }) => {
    if (source !== 'user' || !isOneOf(decision, ['approve', 'reject'])) return undefined
    // One confirmationId may belong to a spending pause, a voice consent or a generation, and they
    // are tried in that order. An id found in none of them gives undefined.
    const { spendingPauses = {}, voiceConsents = {} } = await journal.read()
    const pause = spendingPauses[confirmationId]
    if (pause) {
      // A pause can only be declined here, which stops the task. To go on, the user sets a new
      // limit through amendSpending, and a pause that was so amended can no longer be declined.
      if (decision === 'approve' || pause.amendment) return undefined
      await journal.publish('confirmation-rejected', confirmationId, { at: clock() })
      return { stopTask: true }
    }
    const consent = Object.values(voiceConsents).find(({ record }) => record.id === confirmationId)
    if (consent) {
      const { record } = await domain.confirmVoiceConsent(consent, decision)
      // Uses the time stored with the consent when there is one, so the published event agrees
      // with the record.
      await journal.publish(answered(decision), confirmationId, { at: record.decision?.at ?? clock() })
      return { stopTask: false }
    }
    const [callId, operation] = (await operationFor(confirmationId)) ?? []
    if (!callId || !operation) return undefined
    const { confirmation, stage, plan } = operation
    // The limit is exclusive: with expiresAt 5000 the price holds at 4999 and has lapsed at 5000.
    // This applies before a stage exists and under taskSpending; a rejection is still journaled
    // after the lapse.
    const hasLapsed = !stage && clock() >= confirmation.expiresAt && policyOf(plan).taskSpending === true
    // Nobody pays a price that he did not see: the call is prepared again and asks anew.
    if (decision === 'approve' && hasLapsed) return { stopTask: false }
    const state = await journal.write({ type: 'decided', callId, confirmationId, decision, source })
    // Published after the write, with the time that the journal gave the decision, so both show
    // the same moment.
    await journal.publish(answered(decision), confirmationId, { at: state.operations[callId]!.decision!.at })
    return { stopTask: false }
  }

  const amendSpending: RunTools['amendMaterialLimit'] = async ({ pauseId, limitPoints, source }) => {
    const row = (await journal.read()).spendingPauses?.[pauseId]
    if (!row || source !== 'user') return false
    // Repeating the same limit succeeds without a second write; a different limit for a pause
    // already amended is refused. After 200 was set, 200 gives true and 300 gives false.
    if (row.amendment) return row.amendment.limitPoints === limitPoints
    await journal.write({ type: 'spending-amended', pauseId, limitPoints, source })
    await journal.publish('confirmation-approved', pauseId, { at: clock() })
    return true
  }

  async function amendGeneration(input: GenerationAmendmentInput): Promise<void> {
    const { confirmationId, messageId } = input
    const change = 'supplement' in input ? { supplement: input.supplement } : { selection: input.selection }
    const [callId] = (await operationFor(confirmationId)) ?? []
    const refuse = () => codedError('HARNESS_GENERATION_EDIT_CONFLICT')
    if (!callId) throw refuse()
    // One edit is allowed per confirmation. A repeat with the same content returns quietly, and
    // different content throws the conflict.
    const held = (await journal.read()).amendments?.find((row) => row.confirmationId === confirmationId)
    if (!held) {
      await journal.write({ type: 'user-amended', callId, confirmationId, messageId, ...change } as never)
      return
    }
    const stored = 'supplement' in held ? { supplement: held.supplement } : { selection: held.selection }
    if (!same(stored, change)) throw refuse()
  }

  async function refreshGenerationQuote(confirmationId: string): Promise<boolean> {
    const refuse = () => codedError('HARNESS_GENERATION_QUOTE_REFRESH_CONFLICT')
    const [callId, operation] = (await operationFor(confirmationId)) ?? []
    if (!callId || !operation) throw refuse()
    const { stage, decision, plan, confirmation } = operation
    const isEdited = (await journal.read()).amendments?.some((row) => row.confirmationId === confirmationId)
    // A quote may be renewed while the call is untouched: no stage, no decision and no edit. The
    // policy must also ask for confirmation of all generations.
    if (stage || decision || isEdited || policyOf(plan).confirmAllGenerations !== true) throw refuse()
    // A price that still holds is left alone, and false tells the caller that no new one was made.
    if (clock() < confirmation.expiresAt) return false
    const state = replayHarnessJournal((await runStore.readHarnessJournal({ scope })).state, scope.runId)
    // Looks in the last turn alone, so a call from an earlier turn is refused even if its quote
    // has expired.
    const call = state.turns.at(-1)?.response?.toolCalls.find(({ id }) => id === callId)
    const { started, result } = state.toolCalls[callId] ?? {}
    if (!call || started || result) throw refuse()
    // The signal of a fresh controller that is not kept, so a refresh cannot be aborted from
    // outside.
    const { signal } = new AbortController()
    const prepared = await prepare({ taskId: scope.runId, call, state, signal, reviewRefresh: true })
    // Another status means that no new offer stands; its reasonCode is thrown, or a general code
    // when that text is empty.
    if (prepared.status === 'confirmation-required') return true
    throw codedError(asText(prepared.reasonCode) || 'HARNESS_GENERATION_QUOTE_REFRESH_UNAVAILABLE')
  }

  /** Lets the files of a task reach the canvas although its run was stopped. */
  async function authorizeImageRecovery({ recoveryId }: RecoveryRecord): Promise<void> {
    if (recoveryId === undefined) return
    const { operations } = await journal.read()
    for (const [callId, { plan, stage }] of Object.entries(operations)) {
      const type = plan.imageRun ? 'image' : plan.generationRun ? 'media' : undefined
      // Plans without a run of their own are passed over, as mayDeliver lets them through without
      // a permit.
      if (!type || !isOneOf(stage?.phase, RECOVERABLE)) continue
      const event = { type: 'recovery-authorized', recoveryId, source: 'user' } as const
      await journal.write({ type, callId, event } as never)
    }
  }

  async function finishImageRecovery({ recoveryId }: RecoveryRecord): Promise<void> {
    if (recoveryId === undefined) return
    const { operations } = await journal.read()
    for (const [callId, { imageTransport, mediaTransport }] of Object.entries(operations)) {
      const type = imageTransport ? 'image' : 'media'
      // With neither transport present, active is undefined and nothing is written, so the media
      // default above does no harm.
      const { active, id } = (imageTransport ?? mediaTransport)?.recovery ?? {}
      const event = { type: 'recovery-ended', recoveryId } as const
      // Ends just the recovery with this id; one that was begun later under another id stays
      // active.
      if (active && id === recoveryId) await journal.write({ type, callId, event } as never)
    }
  }

  return Object.freeze<GenerationTool>({
    name: GENERATION_TOOL,
    description: '运行已创建媒体节点的生成任务。先确认本次生成费用，结果显示并保存后才算完成。',
    risk: 'paid',
    parameters: {
      type: 'object',
      properties: { nodeRef: { type: 'string', pattern: NODE_REFERENCE } },
      required: ['nodeRef'],
      additionalProperties: false,
    },
    // Exactly one key is allowed, and it must be nodeRef: node- followed by 64 lowercase hex
    // digits. A second key fails even when nodeRef is right.
    validateArguments: (args) => Object.keys(args).length === 1 && matches(args.nodeRef, new RegExp(NODE_REFERENCE)),
    prepare,
    execute: stages.execute,
    recover: stages.recover,
    reconcile: stages.reconcile,
    confirm,
    amendSpending,
    amendGeneration,
    refreshGenerationQuote,
    authorizeImageRecovery,
    finishImageRecovery,
    verifyExecutionReference: stages.verifyReference,

    // An approval counts for the plan and confirmation it was given for. If the call was prepared
    // again with another digest or confirmationRef, the old approval does not carry over.
    async authorize({ call, prepared }) {
      const operation = (await journal.read()).operations[call.id]
      const plan = prepared.plan as { readonly planDigest?: unknown } | undefined
      return (
        operation?.decision?.decision === 'approve' &&
        operation.plan.planDigest === plan?.planDigest &&
        operation.confirmation.confirmationId === prepared.confirmationRef
      )
    },

    // Finding the receipt among the references is not enough; it is proven again from the canvas,
    // so a result that has since gone from there fails.
    async verifyResult(_prepared, result, references) {
      const held = references.find(({ receiptId }) => receiptId === result.receiptRef)
      return held !== undefined && (await stages.verifyReference(held)) !== undefined
    },
  })
}
