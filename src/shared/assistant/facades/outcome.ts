/*
 * Follows a paid run on the saved canvas: it derives a reservation from the action plan, checks
 * that the draft holds it on a running node, and builds what the finished run is expected to
 * leave. Check and expectation derive the reservation anew from the plan, so neither needs a
 * stored one.
 */
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { cleanAssistantGenerationReservation, isReservedForAssistantRun } from '../generation/reservation.ts'
import {
  buildSavedExpectation,
  currentInputSignature,
  isAssistantGenerationInstalled,
} from '../generation/saved-expectation.ts'
import { RESERVATION_SCHEMA, type AssistantGenerationReservation } from '../generation/types.ts'
import type { GenerationActionPlan, OutcomeFacade } from './types.ts'

/**
 * Takes just two ids from the execution identity, and a result policy only when the request has a
 * commit binding.
 */
function reservationOf({ primitiveIntent }: GenerationActionPlan, startedAt: number): AssistantGenerationReservation {
  const { generationPlan, inputSignature, workflowScopeKey } = primitiveIntent
  const { executionIdentity, kind, nodeId, planDigest, request, workflowPlacement } = generationPlan
  const { executionRequestId, generationAttemptId } = executionIdentity
  return cleanAssistantGenerationReservation(
    withoutAbsent<AssistantGenerationReservation>({
      schema: RESERVATION_SCHEMA,
      planDigest,
      nodeId,
      kind,
      workflowScopeKey,
      inputSignature,
      executionIdentity: { executionRequestId, generationAttemptId },
      startedAt,
      resultPolicy: request.generationCommitBinding?.resultPolicy,
      workflowPlacement,
    }),
  )
}

/** What a paid run must leave on the saved canvas, from its reservation to its result. */
export const outcomeFacade: OutcomeFacade = Object.freeze<OutcomeFacade>({
  canvasV3GenerationReservationFromPlanV2: reservationOf,
  verifyCanvasV3AssistantGenerationReservedSavedV2({ draft, actionPlan }) {
    const reservation = reservationOf(actionPlan, 1)
    // The id must be unique in the draft: no match leaves node undefined and a second match lands
    // in namesakes, and both give false.
    const [node, ...namesakes] = draft.nodes.filter(({ id }) => id === reservation.nodeId)
    return (
      !!node &&
      isGenerationNode(node) &&
      namesakes.length === 0 &&
      node.data.runStatus === 'running' &&
      isReservedForAssistantRun(node, reservation) &&
      currentInputSignature(node, draft) === reservation.inputSignature
    )
  },
  // actionPlan is split off, and buildSavedExpectation gets the derived reservation in its place.
  buildCanvasV3AssistantGenerationSavedExpectationV2: ({ actionPlan, ...outcome }) =>
    buildSavedExpectation({ ...outcome, reservation: reservationOf(actionPlan, 1) }),
  verifyCanvasV3AssistantGenerationSavedOutcomeV2: isAssistantGenerationInstalled,
})
