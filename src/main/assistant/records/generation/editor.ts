/*
 * Builds what the edit card needs from the offer that waits for the user, or gives undefined when
 * there is nothing he may change. It looks for an open offer, demands a plan that can be edited,
 * and matches the request with the input hints of its capability. Its conditions overlap with
 * those of applyEdit, so a change in one place can leave a card whose edit is refused in the
 * other. Nothing is written here.
 */
import { clean as cleanEditor, type GenerationEditorProjection } from '#shared/assistant/formats/generation-editor.ts'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import { selectGenerationInputHints } from '#shared/models/inputs/profile-matching.ts'
import { profileOf } from '#main/generation/records/run-v2/request.ts'
import { activityId } from '../presentation/activity-ids.ts'
import type { AssistantRun } from '../runs/types.ts'
import { editablePrompt, requestBodyOf } from './edits.ts'
import { policyOf } from './plan-identity.ts'
import type { GenerationRunBindingV2 } from './run-v2.ts'
import type { MainGenerationState } from './types.ts'

/** What the user may change on the card that waits for him. */
export function generationEditor(
  { terminal, stopIntent, status, goal, scope }: AssistantRun,
  { operations, amendments = [] }: Pick<MainGenerationState, 'operations' | 'amendments'>,
): GenerationEditorProjection | undefined {
  if (terminal || stopIntent || status !== 'waiting-confirmation') return undefined
  // An amendment leaves `decision` at null, so the offer would still look open; the test against
  // the amendments is what closes its card. Offers of an earlier goal revision are passed over.
  const waiting = Object.entries(operations).find(
    ([, { decision, stage, confirmation }]) =>
      decision === null &&
      !stage &&
      confirmation.goalRevision === goal.revision &&
      !amendments.some(({ confirmationId }) => confirmationId === confirmation.confirmationId),
  )
  const [callId, operation] = waiting ?? []
  const body = operation && requestBodyOf(operation.plan)
  if (!callId || !operation || !body || policyOf(operation.plan).confirmAllGenerations !== true) return undefined
  const { plan, confirmation } = operation
  // The cast holds because requestBodyOf gave a body, which it does only for the second protocol.
  const { prepared } = plan.generationRun as GenerationRunBindingV2
  const { specId, selection, input } = body
  const { operation: name } = profileOf(prepared)
  const referenceRoles = input.references.map(({ role }) => role)
  // Only a line that the user selected is named; with automatic routing `lineId` is null.
  const hints = selectGenerationInputHints(generationInputHintsFromCapability(prepared.selection.capability), {
    specId,
    lineId: selection.mode === 'user_select' ? selection.lineId : null,
    operation: name,
    referenceRoles,
  })
  // Without known hints there is no profile to edit by, so no card is offered.
  if (hints.status !== 'known') return undefined
  return cleanEditor({
    activityId: activityId(scope, callId),
    confirmationId: confirmation.confirmationId,
    operation: name,
    profile: hints.profile,
    referenceRoles,
    selection: {
      modelId: plan.modelBinding!.modelId,
      specId,
      prompt: editablePrompt(plan, body),
      parameters: input.parameters,
    },
  })
}
