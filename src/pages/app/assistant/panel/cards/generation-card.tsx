/*
 * Shows a quoted generation for confirmation and swaps itself for a form when the user wants to
 * change it. `mode` picks what is drawn: the review, the parameter editor or the free-text
 * supplement, and both forms get an `onClose` that sets it back to the review. Price and facts are
 * derived from the projection on each render, so no part of the quote is held in state. Expiry is
 * measured against the clock from `useNow`, and turns the approve button into a quote refresh
 * where the run allows one.
 */
import { PencilLine } from 'lucide-react'
import { useState } from 'react'
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import type { GenerationReview } from '#shared/assistant/formats/generation-confirmation.ts'
import type { AudioSettings } from '#shared/assistant/formats/generation-review.ts'
import { withoutReferenceExplanation } from '#shared/generation/requests/reference-explanation.ts'
import { Button } from '#pages/ui/button.tsx'
import { TextArea } from '#pages/ui/field.tsx'
import { useSurface } from '../surface.ts'
import { DecisionButton, DecisionCard, describeRemaining, useNow } from './decision.tsx'
import { GenerationEditor } from './generation-editor.tsx'

const KINDS = { image: '图片', video: '视频', audio: '音频', 'audio-transcription': '转写' }

/**
 * A review that carries `countMin` is shown as a range unless both ends agree: 2 and 4 images read
 * "2 至 4 张", 4 and 4 read "4 张". Without `countMin` the count stands for both ends.
 */
function countText(review: NonNullable<GenerationReview['review']>): string {
  const unit = review.kind === 'image' ? '张' : '个'
  const min = 'countMin' in review ? review.countMin : review.count
  return min === review.count ? `${review.count} ${unit}` : `${min} 至 ${review.count} ${unit}`
}

/**
 * Settings that are null stay in the list here; `factsOf` drops them together with its own.
 */
function audioFacts(settings: AudioSettings): readonly (readonly [string, string | null])[] {
  return [
    ['声音', settings.voiceLabel],
    ['声音描述', settings.voiceDescription],
    ['格式', settings.format],
    ['语言', settings.language],
  ]
}

/**
 * Without a review only node, model and specification are left to show. A transcription has no
 * count, so its entry is null.
 */
function factsOf({ modelTitle, nodeTitle, review, specLabel }: GenerationReview) {
  const facts: readonly (readonly [string, string | null])[] = [
    ['节点', nodeTitle],
    ['模型', modelTitle],
    ['规格', specLabel],
    ...(review
      ? ([
          ['数量', review.kind === 'audio-transcription' ? null : countText(review)],
          ['比例', review.aspectRatio],
          ['时长', review.durationSeconds === null ? null : `${review.durationSeconds} 秒`],
        ] as const)
      : []),
    ...(review && 'audioSettings' in review ? audioFacts(review.audioSettings) : []),
  ]
  // Only null hides a row; an empty string would still be shown. The type predicate lets the card
  // render the values without checking them again.
  return facts.filter((fact): fact is readonly [string, string] => fact[1] !== null)
}

/** A paid generation. Nothing is spent before this card's own button is pressed. */
export function GenerationCard({
  review: intent,
  run,
}: {
  readonly review: GenerationReview
  readonly run: RunProjection
}) {
  const { tasks } = useSurface().assistant
  // Kept in the card, so a card that is mounted anew starts with the review.
  const [mode, setMode] = useState<'review' | 'edit' | 'supplement'>('review')
  const now = useNow(intent.expiresAt)
  // The moment of expiry itself already counts as expired, so approval is disabled from then on.
  const hasExpired = now >= intent.expiresAt
  const { confirmationId, costPoints, review } = intent
  const { canRefreshGenerationQuote, canSupplement, generationEditor, runId } = run
  // A missing review gives an empty prompt here, and then no quotation is rendered below.
  const prompt = withoutReferenceExplanation(review?.prompt ?? '')
  // `quoteKind` exists on some kinds of review only, hence the `in` check before it is read.
  const isUpperBound = !!review && 'quoteKind' in review && review.quoteKind === 'upper_bound'
  const price = `${isUpperBound ? '最多 ' : ''}${costPoints} 积分`
  // The run's editor may belong to another confirmation, so its id has to match this card's. With
  // no editor the comparison is with undefined and fails.
  const canEdit = generationEditor?.confirmationId === confirmationId
  const title = `${review?.kind === 'audio-transcription' ? '转写' : `生成${KINDS[review?.kind ?? 'image']}`}前确认`
  // If the editor disappears from the run while `mode` is still "edit", the card falls through to
  // the review instead of rendering a form without data.
  if (mode === 'edit' && generationEditor) {
    return <GenerationEditor editor={generationEditor} runId={runId} onClose={() => setMode('review')} />
  }
  if (mode === 'supplement') {
    return <SupplementCard runId={runId} confirmationId={confirmationId} onClose={() => setMode('review')} />
  }
  // The keys "refresh" and "approve" make React mount a new button when one takes the place of the
  // other, so state held by the first does not pass to the second. An expired quote that cannot be
  // refreshed keeps the approve button, disabled.
  return (
    <DecisionCard
      title={title}
      aside={hasExpired ? '报价已失效' : describeRemaining(intent.expiresAt - now)}
      actions={
        <>
          {canEdit && (
            <Button variant="quiet" icon={PencilLine} onClick={() => setMode('edit')}>
              修改
            </Button>
          )}
          {canSupplement && (
            <Button variant="quiet" onClick={() => setMode('supplement')}>
              补充要求
            </Button>
          )}
          <i />
          <DecisionButton label="不生成" decide={() => tasks.decide(runId, confirmationId, 'reject')} />
          {hasExpired && canRefreshGenerationQuote ? (
            <DecisionButton
              key="refresh"
              variant="primary"
              label="重新报价"
              decide={() => tasks.refreshQuote(runId, confirmationId)}
            />
          ) : (
            <DecisionButton
              isGrave
              key="approve"
              variant="primary"
              label={`生成 · ${price}`}
              disabled={hasExpired}
              decide={() => tasks.decide(runId, confirmationId, 'approve')}
            />
          )}
        </>
      }
    >
      <p className="chat-card-text">{intent.summary}</p>
      <dl>
        {factsOf(intent).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {prompt && <blockquote tabIndex={0}>{prompt}</blockquote>}
    </DecisionCard>
  )
}

interface SupplementCardProps {
  readonly runId: string
  readonly confirmationId: string
  readonly onClose: () => void
}

const LONGEST_SUPPLEMENT = 2000

/**
 * The text lives in this card alone, so going back drops what was typed. It closes after sending
 * only if `supplement` resolves to something truthy; otherwise it stays open with the text intact.
 * Spaces around the text are cut before it is sent, and text of nothing but spaces keeps the
 * button disabled.
 */
function SupplementCard({ runId, confirmationId, onClose }: SupplementCardProps) {
  const { tasks } = useSurface().assistant
  const [text, setText] = useState('')
  return (
    <DecisionCard
      title="补充要求"
      actions={
        <>
          <Button onClick={onClose}>返回</Button>
          <DecisionButton
            variant="primary"
            label="按补充重新准备"
            disabled={text.trim() === ''}
            decide={async () => (await tasks.supplement(runId, confirmationId, text.trim())) && onClose()}
          />
        </>
      }
    >
      <TextArea
        autoFocus
        rows={3}
        aria-label="补充要求"
        placeholder="比如：改成黄昏的光线，人物看向镜头"
        maxLength={LONGEST_SUPPLEMENT}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
    </DecisionCard>
  )
}
