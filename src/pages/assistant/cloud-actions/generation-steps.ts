import { type ClaimedEnvelope, GENERATION_CONTROL } from '#shared/assistant/formats/provider-canvas.ts'
import {
  cleanAssistantGenerationDelivery,
  isAssistantGenerationDeliverySaved,
} from '#shared/assistant/generation/delivery.ts'
import { isReservedForAssistantRun } from '#shared/assistant/generation/reservation.ts'
import type { AssistantGenerationDelivery } from '#shared/assistant/generation/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { saveWhile } from '../gateway/requests/save-steps.ts'
import { type ActionEnd, type CanvasTools, untilIdle } from './canvas-tools.ts'

// A paid generation goes through phases that the main process names. The page holds the node for it, puts the result on it
// or lets it go; it never pays.

export interface GenerationNeeds {
  readonly tools: CanvasTools
  /** The next envelope, "settled" after the last report, "refused" otherwise. */
  readonly report: (envelope: ClaimedEnvelope, report: object) => Promise<ClaimedEnvelope | 'settled' | 'refused'>
  /** The envelope as it stands now. */
  readonly look: (envelope: ClaimedEnvelope) => Promise<ClaimedEnvelope | null>
  /** The main process keeps the files of a result until it hears that they are on the canvas. */
  readonly settleResult: (commitToken: string | undefined) => Promise<void>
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

export function createGenerationSteps({ look, report, settleResult, tools }: GenerationNeeds) {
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

  /** Null when the canvas could not take the phase; it comes again with the next look. */
  async function carryOut(delivery: AssistantGenerationDelivery, isNew: boolean): Promise<string | null> {
    switch (delivery.phase) {
      case 'reserve':
        return reserve(delivery, isNew)
      case 'install':
        return (await install(delivery)) ? 'installed' : null
      case 'release':
        return (await deliver(delivery)) ? 'released' : null
      case 'reconcile':
        return 'recover'
    }
  }

  /** Nothing was paid for, and after the end of its run nothing can be any more. */
  async function letGo({ generationPlanDigest, reservation }: AssistantGenerationDelivery): Promise<ActionEnd> {
    const release = { phase: 'release', reservation, generationPlanDigest, terminal: 'rejected-before-submit' } as const
    return (await deliver(release)) ? 'settled' : 'open'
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
      if (answer !== 'refused') {
        envelope = answer
        continue
      }
      const now = delivery.phase === 'reserve' ? await look(envelope) : null
      const isOver = now?.status === 'reconcile-final' && readDelivery(now)?.phase === 'reserve'
      return isOver ? letGo(delivery) : 'open'
    }
    return 'open'
  }
}
