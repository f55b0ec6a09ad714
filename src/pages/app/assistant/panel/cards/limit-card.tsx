/*
 * Asks what to do with a task that has hit a limit: end it, or go on with a higher amount or none.
 * The choice in `chosen` and the text in `typed` are reduced to one `amount`, which decides the
 * button's label, whether it can be pressed and what `setLimit` receives. For a limit on the
 * number of requests no amount would help, so only ending the task is offered.
 */
import { useId, useState } from 'react'
import type { MaterialLimitPause } from '#shared/assistant/formats/material-limit-pause.ts'
import { orNull } from '#shared/kit/records.ts'
import { parseAmount, PRESETS } from '#shared/settings/task-spending.ts'
import { Segmented, TextInput } from '#pages/ui/field.tsx'
import { useSurface } from '../surface.ts'
import { DecisionButton, DecisionCard } from './decision.tsx'

interface LimitCardProps {
  readonly pause: MaterialLimitPause
  readonly runId: string
}

/**
 * Both share the control's value space with the presets, which are amounts written as strings.
 */
const OWN = 'own'
const UNLIMITED = '0'

/** A task that has reached its limit goes on only with a new one. */
export function LimitCard({ pause, runId }: LimitCardProps) {
  const { tasks } = useSurface().assistant
  const { confirmationId, kind, limitPoints, reason, summary } = pause
  // Strictly greater: at a limit of 20, a preset of 20 is dropped and one of 50 stays.
  const presets = PRESETS[kind].filter((amount) => Number(amount) > Number(limitPoints))
  // Starts at the first preset left, or at the field for an own amount if none is.
  const [chosen, setChosen] = useState(presets[0] ?? OWN)
  const [typed, setTyped] = useState('')
  const fieldId = useId()
  // "0" stands for no limit at all, which is a choice of its own and no number to type.
  const isUnlimited = chosen === UNLIMITED
  // Null while the typed text gives no amount, and null is not enough below.
  const amount = chosen === OWN ? orNull(() => parseAmount(typed)) : chosen
  // "0" would fail the comparison with the old limit, so unlimited is let through before it. The
  // button is disabled unless this holds, which is why `amount!` cannot be null when it is
  // pressed.
  const isEnough = isUnlimited || (amount !== null && Number(amount) > Number(limitPoints))
  const canGoOn = reason !== 'request-limit'
  return (
    <DecisionCard
      title={canGoOn ? '任务额度不够了' : '任务达到了生成次数上限'}
      actions={
        <>
          <DecisionButton label="结束任务" decide={() => tasks.decide(runId, confirmationId, 'reject')} />
          {canGoOn && (
            <DecisionButton
              isGrave
              variant="primary"
              label={isUnlimited ? '不限额度并继续' : isEnough ? `改为 ${amount} 积分并继续` : '调整额度并继续'}
              disabled={!isEnough}
              decide={() => tasks.setLimit(runId, confirmationId, amount!)}
            />
          )}
        </>
      }
    >
      <p className="chat-card-text">{summary}</p>
      {canGoOn && (
        <div className="chat-limit">
          <Segmented
            label="新的任务额度"
            value={chosen}
            onChange={setChosen}
            options={[
              ...presets.map((value) => ({ value, label: value })),
              { value: UNLIMITED, label: '不限' },
              { value: OWN, label: '自定' },
            ]}
          />
          {chosen === OWN && (
            <label htmlFor={fieldId}>
              <TextInput
                id={fieldId}
                inputMode="decimal"
                aria-label="自定额度"
                placeholder={`大于 ${limitPoints}`}
                value={typed}
                aria-invalid={(typed !== '' && !isEnough) || undefined}
                onChange={(event) => setTyped(event.target.value)}
              />
              积分
            </label>
          )}
        </div>
      )}
    </DecisionCard>
  )
}
