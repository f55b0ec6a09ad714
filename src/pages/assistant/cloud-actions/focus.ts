/*
 * Points the canvas view at the nodes of a claimed focus intent and reports whether it worked.
 * reportFocus checks the digests and the status, focusNodes asks the view's controller and tries
 * again after a paint when the obstacle may pass, and presentationOf reduces the controller's
 * answer to one word. The canvas content is not touched, so the mutation count is 0.
 */
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, asText, isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { FocusOutcome } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import type { FocusCue } from '#pages/canvas/core/focus/focus-cue.ts'
import { waitForPaint } from '../gateway/requests/frame-waits.ts'
import type { CanvasTools } from './canvas-tools.ts'

type Presentation = 'started' | 'already-visible' | 'discarded' | 'unavailable'

const INTENT = 'assistant-provider-canvas-focus-intent-v2'
/**
 * Three attempts with two waits between them; a target still missing at the third is reported as
 * unavailable.
 */
const MAX_ATTEMPTS = 3
/** The view may be able to show the nodes as soon as it has been drawn. */
const PASSING = ['presentation-pending', 'viewport-unavailable', 'target-missing'] as const

const presentationOf = (outcome: FocusOutcome): Presentation => {
  if (outcome.status !== 'rejected') return outcome.status
  return outcome.reason.startsWith('user-interaction') ? 'discarded' : 'unavailable'
}

async function focusNodes(
  { getController }: CanvasTools,
  { actionRef, intent, scope }: ClaimedEnvelope,
): Promise<Presentation> {
  const targetNodeIds = asList(asRecord(intent).targets).map((target) => asText(asRecord(target).nodeId))
  for (let attempt = 1; ; attempt += 1) {
    // Read anew for each attempt, so that a view or user interaction that changed during the wait
    // is taken into account.
    const controller = getController()
    const userInteractionRevision = controller?.getUserInteractionRevision()
    // Undefined means there is no controller to ask; null, handled next, means that there is one
    // but the user is busy with it.
    if (!controller || userInteractionRevision === undefined) return 'unavailable'
    // The user looks at something just now.
    if (userInteractionRevision === null) return 'discarded'
    const canvas = pickMembers(scope as RunScope, ['workspaceId', 'projectId', 'canvasId', 'threadId'])
    const cue: FocusCue = {
      cueId: asText(actionRef),
      // The view compares the page's own key of the canvas.
      scope: { ...canvas, workflowScopeKey: controller.workflowScopeKey },
      actionKind: 'focus-request',
      behavior: targetNodeIds.length === 1 ? 'center-single' : 'fit-affected',
      targetNodeIds,
      userInteractionRevision,
    }
    const outcome = controller.focusVerifiedTargets(cue)
    const isPassing = outcome.status === 'rejected' && isOneOf(outcome.reason, PASSING)
    // An outcome that is not in PASSING ends the loop at once, whether it is a success or a
    // lasting rejection.
    if (!isPassing || attempt === MAX_ATTEMPTS) return presentationOf(outcome)
    await waitForPaint()
  }
}

/** Moves the view once. After a reload nobody waits for it any more, so it is dropped. */
export async function reportFocus(tools: CanvasTools, envelope: ClaimedEnvelope) {
  const { intentDigest, ...body } = asRecord(envelope.intent)
  // The digest is taken over the intent without its own intentDigest member. It has to match that
  // member, and the member has to match the envelope, or the view stays where it is.
  const isPermitted = intentDigest === envelope.primitiveIntentDigest && intentDigest === digest(INTENT, body)
  // Any status but dispatch ends as discarded, which is reported as cancelled.
  const isNew = envelope.status === 'dispatch' && isPermitted
  const presentation = isNew ? await focusNodes(tools, envelope) : 'discarded'
  return {
    protocol: 'assistant-provider-canvas-focus-report-v2',
    tool: 'tessary_canvas_focus_nodes',
    status: isOneOf(presentation, ['started', 'already-visible']) ? 'verified' : 'cancelled',
    executionKey: envelope.executionKey,
    intentDigest: envelope.primitiveIntentDigest,
    mutationCount: 0,
    presentation,
  }
}
