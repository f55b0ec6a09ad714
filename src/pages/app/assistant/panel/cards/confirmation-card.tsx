/*
 * Picks the card for the confirmation that a run waits on and sends the user's decision back
 * through `tasks.decide`. Generation reviews and material limit pauses go to cards of their own;
 * voice consent and all remaining intents are drawn here. Both cards drawn here compare the expiry
 * with a ticking clock and block only the agreeing button once it has passed, so refusing stays
 * possible.
 */
import { useState } from 'react'
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import { GENERATION_SCHEMAS, type GenerationReview } from '#shared/assistant/formats/generation-confirmation.ts'
import type { MaterialLimitPause } from '#shared/assistant/formats/material-limit-pause.ts'
import { SCHEMA as PAUSE_SCHEMA } from '#shared/assistant/formats/material-limit-pause.ts'
import {
  CONSENT_TEXT,
  SCHEMA as VOICE_SCHEMA,
  type VoiceConsentConfirmation,
} from '#shared/assistant/formats/voice-consent-confirmation.ts'
import type { ActionIntent } from '#shared/assistant/undo/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { useSurface } from '../surface.ts'
import { DecisionButton, DecisionCard, describeRemaining, useNow } from './decision.tsx'
import { GenerationCard } from './generation-card.tsx'
import { LimitCard } from './limit-card.tsx'

const isGeneration = (intent: ActionIntent): intent is GenerationReview => isOneOf(intent.schema, GENERATION_SCHEMAS)
const isPause = (intent: ActionIntent): intent is MaterialLimitPause => intent.schema === PAUSE_SCHEMA
const isVoiceConsent = (intent: ActionIntent): intent is VoiceConsentConfirmation => intent.schema === VOICE_SCHEMA

/**
 * Partial on purpose of lookup: a schema without an entry gets the general title for canvas
 * changes in `PlainCard`.
 */
const TITLES: Readonly<Partial<Record<ActionIntent['schema'], string>>> = {
  'assistant-model-budget-confirmation-v1': '确认本次任务的积分上限',
  'assistant-model-turn-confirmation-v1': '确认本轮调用的积分上限',
  'assistant-main-mutation-confirmation-v1': '替换文字前确认',
  'assistant-main-table-confirmation-v1': '修改表格前确认',
  'assistant-main-graph-confirmation-v1': '修改画布前确认',
}

/** A cloud run's record says of its figure that it is exact, which needs no word on a card. */
const readable = (summary: string) => summary.replace(' 积分（exact）', ' 积分')

/**
 * Stands in for intents that carry no `summary` of their own.
 */
const LAYOUT_SUMMARY = '助手想调整选中节点的位置；可通过撤销恢复。'

export function ConfirmationCard({ run }: { readonly run: RunProjection }) {
  // Render this only for a run that has a confirmation; without one the first schema check throws.
  const intent = run.confirmation!
  if (isGeneration(intent)) return <GenerationCard review={intent} run={run} />
  if (isPause(intent)) return <LimitCard pause={intent} runId={run.runId} />
  return isVoiceConsent(intent) ? (
    <VoiceConsentCard intent={intent} runId={run.runId} />
  ) : (
    <PlainCard intent={intent} runId={run.runId} />
  )
}

/**
 * Must match the checks in `ConfirmationCard`: a schema that gets its own card there is to be
 * excluded here as well.
 */
type PlainIntent = Exclude<ActionIntent, GenerationReview | MaterialLimitPause | VoiceConsentConfirmation>

function PlainCard({ intent, runId }: { readonly intent: PlainIntent; readonly runId: string }) {
  const { tasks } = useSurface().assistant
  // Not every plain intent expires. Without a time `useNow` sets no timer, the aside stays empty
  // and agreeing stays enabled.
  const expiresAt = 'expiresAt' in intent ? intent.expiresAt : undefined
  const now = useNow(expiresAt)
  // The exact moment of expiry already counts as expired. With 90,000 ms left the aside begins
  // with `1:30`.
  const hasExpired = expiresAt !== undefined && now >= expiresAt
  // Intents without a confirmation id are answered by their `actionRef`; the runtime gets either
  // in the same field.
  const id = 'confirmationId' in intent ? intent.confirmationId : intent.actionRef
  // A charge limit decides the labels of both buttons, even for a generation, which then keeps
  // only its title. The agreeing label names the most that can be charged.
  const isPaid = 'maxChargePoints' in intent
  const generates = 'toolName' in intent && intent.toolName === 'tessary_canvas_run_generation'
  const [title, refuse, agree] = generates
    ? ['生成前确认', '不生成', '同意生成']
    : [TITLES[intent.schema] ?? '修改画布前确认', '不修改', '同意修改']
  return (
    <DecisionCard
      title={title}
      aside={expiresAt !== undefined && (hasExpired ? '已失效' : describeRemaining(expiresAt - now))}
      actions={
        <>
          <DecisionButton label={isPaid ? '不继续' : refuse} decide={() => tasks.decide(runId, id, 'reject')} />
          <DecisionButton
            isGrave
            variant="primary"
            label={isPaid ? `同意，最多 ${intent.maxChargePoints} 积分` : agree}
            disabled={hasExpired}
            decide={() => tasks.decide(runId, id, 'approve')}
          />
        </>
      }
    >
      <p className="chat-card-text">{'summary' in intent ? readable(intent.summary) : LAYOUT_SUMMARY}</p>
    </DecisionCard>
  )
}

interface VoiceConsentCardProps {
  readonly intent: VoiceConsentConfirmation
  readonly runId: string
}

function VoiceConsentCard({ intent, runId }: VoiceConsentCardProps) {
  const { tasks } = useSurface().assistant
  // Starts unticked and lives only in this card, so a card that is mounted anew asks for the
  // consent again.
  const [agrees, setAgrees] = useState(false)
  const now = useNow(intent.expiresAt)
  // Consent needs both the tick and time left: a box ticked earlier does not keep the button
  // enabled past the expiry.
  const hasExpired = now >= intent.expiresAt
  return (
    <DecisionCard
      title="确认声音授权"
      aside={hasExpired ? '已失效' : describeRemaining(intent.expiresAt - now)}
      actions={
        <>
          <DecisionButton label="不授权" decide={() => tasks.decide(runId, intent.confirmationId, 'reject')} />
          <DecisionButton
            isGrave
            variant="primary"
            label="确认授权"
            disabled={!agrees || hasExpired}
            decide={() => tasks.decide(runId, intent.confirmationId, 'approve')}
          />
        </>
      }
    >
      <p className="chat-card-text">{intent.summary}</p>
      <label className="chat-consent">
        <input type="checkbox" checked={agrees} onChange={(event) => setAgrees(event.target.checked)} />
        {CONSENT_TEXT}
      </label>
    </DecisionCard>
  )
}
