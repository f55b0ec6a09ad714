import { type ClaimedEnvelope, GENERATION_CONTROL } from '#shared/assistant/formats/provider-canvas.ts'
import {
  cleanAssistantGenerationDelivery,
  isAssistantGenerationDeliverySaved,
} from '#shared/assistant/generation/delivery.ts'
import { isReservedForAssistantRun } from '#shared/assistant/generation/reservation.ts'
import type { AssistantGenerationDelivery } from '#shared/assistant/generation/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import { saveWhile } from '../gateway/requests/save-steps.ts'
import { type ActionEnd, type CanvasTools, untilIdle } from './canvas-tools.ts'

// A paid generation goes through phases that the main process names. The page holds the node for it, puts the result on it
// or lets it go; it never pays.

export interface GenerationNeeds {
  readonly tools: CanvasTools
  /** The next envelope, "settled" after the last report, "uncertain" while nobody can say what came of the generation. */
  readonly report: (
    envelope: ClaimedEnvelope,
    report: object,
  ) => Promise<ClaimedEnvelope | 'settled' | 'uncertain' | 'refused'>
  /** The envelope as it stands now. */
  readonly look: (envelope: ClaimedEnvelope) => Promise<ClaimedEnvelope | null>
  /** The main process keeps the files of a result until it hears that they are on the canvas. */
  readonly settleResult: (commitToken: string | undefined) => Promise<void>
  /** Reads the prices anew, which the next question to the user names. */
  readonly refreshPrices: () => Promise<unknown>
}

type DeliveryOf<Phase extends AssistantGenerationDelivery['phase']> = Extract<
  AssistantGenerationDelivery,
  { readonly phase: Phase }
>

/** Hold, install, report: no generation has more phases than these, even when some are repeated. */
const MAX_STEPS = 8

const readDelivery = ({ delivery, deliveryDigest }: ClaimedEnvelope): AssistantGenerationDelivery | null =>
  orNull(() =>
    digest('assistant-provider-canvas-generation-delivery-v2', delivery) === deliveryDigest
      ? cleanAssistantGenerationDelivery(delivery)
      : null,
  )

export function createGenerationSteps({ look, refreshPrices, report, settleResult, tools }: GenerationNeeds) {
  const { gateway, readDraft } = tools
  const isHeld = ({ reservation }: AssistantGenerationDelivery) =>
    readDraft().nodes.some((node) => isReservedForAssistantRun(node, reservation))

  async function deliver(delivery: AssistantGenerationDelivery): Promise<boolean> {
    await untilIdle(tools)
    tools.assertCurrent()
    const outcome = await gateway.runGenerationDeliveryV2(delivery)
    if (outcome === 'rejected' || outcome === 'recovery-required') return false
    return (await saveWhile(tools, (draft) => isAssistantGenerationDeliverySaved(draft, delivery))) === 'saved'
  }

  /** The saved file decides, whatever is reported. So the node counts as held even when the save has failed. */
  async function reserve(delivery: AssistantGenerationDelivery, isNew: boolean): Promise<'reserved' | 'rejected'> {
    if (isNew) await deliver(delivery)
    else await tools.save()
    return isHeld(delivery) ? 'reserved' : 'rejected'
  }

  async function install(delivery: DeliveryOf<'install'>): Promise<boolean> {
    if (!(await deliver(delivery))) return false
    await settleResult(delivery.result.generationCommitToken)
    return true
  }

  async function release(delivery: DeliveryOf<'release'>): Promise<boolean> {
    if (!(await deliver(delivery))) return false
    // The model hears of it next, and may ask for the same again.
    if (delivery.failureMessage === COPY.GENERATION_PRICE_CHANGED.message) await refreshPrices()
    return true
  }

  /** Null when the canvas could not take the phase; it comes again with the next look. */
  async function carryOut(delivery: AssistantGenerationDelivery, isNew: boolean): Promise<string | null> {
    switch (delivery.phase) {
      case 'reserve':
        return reserve(delivery, isNew)
      case 'install':
        return (await install(delivery)) ? 'installed' : null
      case 'release':
        return (await release(delivery)) ? 'released' : null
      case 'reconcile':
        return 'recover'
    }
  }

  /**
   * After the end of its run nothing can be paid any more. A request that may have left without giving a task can never be
   * found again: its node says so, and only its user may have it run once more.
   */
  async function letGo({ generationPlanDigest, phase, reservation }: AssistantGenerationDelivery): Promise<ActionEnd> {
    const end =
      phase === 'reserve'
        ? ({ terminal: 'rejected-before-submit' } as const)
        : ({ terminal: 'failed-terminal', failureMessage: COPY.GENERATION_OUTCOME_UNKNOWN.message } as const)
    const release = { phase: 'release', reservation, generationPlanDigest, ...end } as const
    return !isHeld(release) || (await deliver(release)) ? 'settled' : 'open'
  }

  /** Whether nobody will ever bring the generation further. */
  function isLost({ phase, taskId }: AssistantGenerationDelivery, answer: 'uncertain' | 'refused'): boolean {
    return phase === 'reserve' || (phase === 'reconcile' && taskId === undefined && answer === 'uncertain')
  }

  return async function follow(first: ClaimedEnvelope): Promise<ActionEnd> {
    let envelope = first
    for (let steps = 0; steps < MAX_STEPS; steps += 1) {
      const delivery = readDelivery(envelope)
      const status = delivery && (await carryOut(delivery, envelope.status === 'dispatch'))
      if (!delivery || !status) return 'open'
      // Of a node that is held, the answer comes when its generation has ended.
      const answer = await report(envelope, {
        protocol: GENERATION_CONTROL,
        phase: delivery.phase,
        status,
        executionKey: envelope.executionKey,
        intentDigest: envelope.primitiveIntentDigest,
      })
      if (answer === 'settled') return 'settled'
      if (answer !== 'refused' && answer !== 'uncertain') {
        envelope = answer
        continue
      }
      const now = await look(envelope)
      const left = now?.status === 'reconcile-final' ? readDelivery(now) : null
      return left && isLost(left, answer) ? letGo(left) : 'open'
    }
    return 'open'
  }
}
