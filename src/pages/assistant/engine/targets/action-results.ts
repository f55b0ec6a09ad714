/*
 * Builds the records of what became of an action: its verification, the result of a blocked one
 * and the entry in the log. Verifications and log entries name nodes by their aliases, as a user
 * does. `resolveRecentActionTarget` later matches the targets of the log with aliases again, so
 * another kind of name there would not be found.
 */
import { canvasNodeAliases } from '#shared/assistant/nodes/node-outline.ts'
import { shortText, shortTexts } from '#shared/canvas/assistant/readers.ts'
import type { ActionLogEntry, AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { ActionApplyResult, ActionDraftState, ActionVerification } from '../types.ts'
import { nodeSelectorsOf, resolveNodeTarget } from './node-target.ts'

const MAX_LOG_ENTRIES = 12
const MAX_LOG_TARGETS = 4

/** The names by which a user calls these nodes: "图片1". */
function aliasesOf(nodes: readonly CanvasDraftNode[], ids: readonly string[]): string[] {
  const aliases = canvasNodeAliases(nodes)
  // An id without an alias is left out, so there may be fewer names than ids and the two lists
  // cannot be paired by index.
  return ids.flatMap((id) => aliases.get(id) ?? [])
}

/** What became of one action, about the nodes that its selectors name unless others are given. */
export function buildActionVerification(
  action: AssistantCanvasAction,
  status: ActionVerification['status'],
  summary: string,
  nodes: readonly CanvasDraftNode[],
  nodeIds?: readonly string[],
): ActionVerification {
  // An empty list that is given stays empty; the selectors are resolved only when the argument is
  // absent. Those that are missing or ambiguous add no target.
  const targetIds =
    nodeIds ??
    nodeSelectorsOf(action).flatMap((selector) => {
      const target = resolveNodeTarget(nodes, selector)
      return target.status === 'resolved' ? target.node.id : []
    })
  const targets = aliasesOf(nodes, targetIds)
  return withoutAbsent({
    actionType: action.type,
    status,
    summary,
    targets,
    targetIds: targetIds.length > 0 ? targetIds : undefined,
  })
}

/** An action that changes nothing, with the sentence that says why. */
export const blockedActionResult = (
  { activeEditor, assistantActionLog, createdNodes, edges, groups, nodes, viewport }: ActionDraftState,
  summary: string,
  action: AssistantCanvasAction,
): ActionApplyResult => ({
  nodes,
  edges,
  groups,
  viewport,
  activeEditor,
  assistantActionLog,
  createdNodes,
  handled: true,
  updated: false,
  summaries: [summary],
  verifications: [buildActionVerification(action, 'blocked', summary, nodes)],
})

/** The log with one more entry, oldest first. */
export function appendActionLogEntry(
  log: readonly ActionLogEntry[] | undefined,
  actionType: string,
  text: string,
  nodes: readonly CanvasDraftNode[],
  nodeIds: readonly string[] = [],
  names: readonly string[] = [],
): readonly ActionLogEntry[] {
  const summary = shortText(text, 220)
  // Without a summary there is no entry, and the log comes back as it was.
  if (!summary) return log ?? []
  // Names of nodes come first, so the limit cuts the given names before them: three aliases and
  // two names leave one name.
  const targets = [...aliasesOf(nodes, nodeIds), ...shortTexts(names, 80, MAX_LOG_TARGETS)].slice(0, MAX_LOG_TARGETS)
  const createdAt = Date.now()
  // The random part tells apart entries made within the same millisecond.
  const id = `v2-action-${createdAt}-${Math.round(Math.random() * 100_000)}`
  const entry = withoutAbsent({
    actionType,
    createdAt,
    id,
    summary,
    targets: targets.length > 0 ? targets : undefined,
  })
  // Makes room before adding: `slice(-11)` keeps the newest eleven of a full log, and the new
  // entry makes twelve.
  return [...(log ?? []).slice(1 - MAX_LOG_ENTRIES), entry]
}
