/*
 * Puts a question from the run to the user and sends back one answer. Choices with fixed wording
 * become buttons, while the first one that allows free text becomes a form in the card's action
 * area. Both ways end in `answer`, which names the choice and adds words only for the form.
 */
import { useState } from 'react'
import type { ClarificationChoice, RunProjection } from '#shared/bridge/assistant-projection.ts'
import { UP_AND_DOWN, walkFocus } from '#pages/ui/focus.ts'
import { TextInput } from '#pages/ui/field.tsx'
import { useSurface } from '../surface.ts'
import { DecisionButton, DecisionCard } from './decision.tsx'

/**
 * The up and down arrow keys move the focus among the choice buttons.
 */
const WALK = { steps: UP_AND_DOWN, items: 'button' }
const LONGEST_ANSWER = 1_200

/** The model asks; the last choice takes the user's own words. */
export function QuestionCard({ run }: { readonly run: RunProjection }) {
  const { tasks } = useSurface().assistant
  // The `!` makes it the caller's duty to render this card only for a run with a clarification.
  const { choices, clarificationId, question } = run.clarification!
  const [text, setText] = useState('')
  // Taken out of the button list below by identity, so a second choice with free text would show
  // up there as a plain button.
  const own = choices.find(({ allowsFreeText }) => allowsFreeText)
  // The `text` key is left out, not set to undefined, when a button is the answer.
  const answer = ({ choiceId }: ClarificationChoice, words?: string) =>
    tasks.answer(run.runId, clarificationId, { optionId: choiceId, ...(words !== undefined && { text: words }) })
  return (
    <DecisionCard
      title="助手想先确认"
      actions={
        own && (
          <form
            className="chat-own-answer"
            onSubmit={(event) => {
              // Keeps the browser from submitting the form itself, which would load the page anew.
              event.preventDefault()
              // Enter in the field arrives here and not at the disabled state of the button, so
              // blank text is checked once more.
              if (text.trim()) void answer(own, text.trim())
            }}
          >
            <TextInput
              aria-label={own.label}
              placeholder={`${own.label}…`}
              maxLength={LONGEST_ANSWER}
              value={text}
              onChange={(event) => setText(event.target.value)}
            />
            <DecisionButton label="回答" disabled={text.trim() === ''} decide={() => answer(own, text.trim())} />
          </form>
        )
      }
    >
      <p className="chat-card-text">{question}</p>
      <div className="chat-choices" onKeyDown={(event) => void walkFocus(event, WALK)}>
        {choices
          .filter((choice) => choice !== own)
          .map((choice) => (
            <DecisionButton key={choice.choiceId} label={choice.label} decide={() => answer(choice)} />
          ))}
      </div>
    </DecisionCard>
  )
}
