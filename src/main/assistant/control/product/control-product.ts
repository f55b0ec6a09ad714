/*
 * Joins the receiver of messages, the choices, the answers to questions and the run controls into
 * one frozen object. All four work on one context, so they share its checked ports, clock and id
 * maker.
 */
import { createActiveSubmissionReceiver } from '../../tasks/submissions/active-submission.ts'
import { createClarificationAnswers } from './clarification-answers.ts'
import { type ControlProductNeeds, createProductContext, failProduct } from './product-context.ts'
import { createRunControls } from './run-controls.ts'
import { createSubmissionChoices } from './submission-choices.ts'

/** Everything that the user can do about a thread that is at work. */
export function createAssistantRuntimeControlProductV1(needs: ControlProductNeeds) {
  const context = createProductContext(needs)
  const { runtimeStore, modelTaskRuntime, newId, now } = context
  // Later spreads win, so an operation's name must be unique among the four groups.
  return Object.freeze({
    ...createActiveSubmissionReceiver({ runtimeStore, modelTaskRuntime, createId: newId, now, fail: failProduct }),
    ...createSubmissionChoices(context),
    ...createClarificationAnswers(context),
    ...createRunControls(context),
  })
}

export type ControlProduct = ReturnType<typeof createAssistantRuntimeControlProductV1>
