import { parseReplyActionBlock } from '../engine/replies/action-block.ts'
import { stripPlanBlock } from '../engine/replies/plan-block.ts'
import { parseReplyActions } from '../engine/replies/reply-actions.ts'
import { visibleReplyText } from '../engine/turns/pending-confirmation.ts'
import type { AssistantActionInput, AssistantTurnResult } from '../engine/types.ts'
import { buildUnfinishedActivity } from '../engine/words/turn-outcome.ts'

export interface PermissionAnswer {
  readonly blocked: boolean
  readonly result: AssistantTurnResult
}

/**
 * A turn that may not touch the canvas ends here: with its words alone, or blocked when it tried to act all the same.
 * It also stores no plan, and confirms nothing that waits.
 */
export function checkPermission({
  forbidCanvasActions: forbidden,
  responseBody,
}: AssistantActionInput): PermissionAnswer | undefined {
  if (!forbidden) return undefined
  const reply = stripPlanBlock(responseBody)
  const { fallbackBody: text } = forbidden
  const triesToAct = parseReplyActionBlock(reply).category !== 'absent' || parseReplyActions(reply).actions.length > 0
  if (!triesToAct) {
    return { blocked: false, result: { mutationCount: 0, visibleBody: visibleReplyText(reply) || text } }
  }
  const activity = buildUnfinishedActivity(text)
  return {
    blocked: true,
    result: { activity, feedback: text, mutationCount: 0, outcome: 'blocked', receipt: null, visibleBody: text },
  }
}
