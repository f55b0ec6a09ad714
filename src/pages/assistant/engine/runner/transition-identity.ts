import { cutText } from '#shared/canvas/draft/fields.ts'
import { hashText } from '#shared/canvas/assistant/post-state.ts'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { orNull } from '#shared/kit/records.ts'
import type { ExpectedCanvasAction } from '../types.ts'

export interface TransitionIdentity {
  readonly executionKey: string
  readonly proposalId: string
  readonly transactionId: string
}

export interface IdentifiedBatch {
  readonly actions: readonly AssistantCanvasAction[]
  readonly beforeDraft: CanvasDraft
  readonly userMessage: string
  readonly expectedCanvasAction?: ExpectedCanvasAction | undefined
}

/** Receipts keep no more of a key or a proposal's id. With the rest of it a receipt would never be found again. */
const MAX_ID_LENGTH = 160
export const ledgerId = (id: string | undefined): string => cutText(id?.trim() ?? '', MAX_ID_LENGTH)

function basisOf({ actions, beforeDraft, userMessage }: IdentifiedBatch): string {
  const { edges, groups, nodes } = beforeDraft
  const message = userMessage.trim()
  const basis = () =>
    JSON.stringify({
      actions,
      edges: edges.map(({ id, source, target }) => [id, source, target]),
      groups: groups.map(({ id, nodeIds, collapsed, title }) => [id, nodeIds, collapsed, title]),
      nodes: nodes.map(({ id, type, position }) => [id, type, position]),
      userMessage: message,
    })
  return orNull(basis) ?? `${actions.map(({ type }) => type).join(',')}:${message}`
}

/**
 * The same for the same batch on the same canvas, so that it is not carried out twice. A confirmed step keeps the
 * identity of its proposal. `attempt` tells apart work that is asked for again after it was undone.
 */
export function deriveTransitionIdentity(batch: IdentifiedBatch, attempt = ''): TransitionIdentity {
  const expected = batch.expectedCanvasAction
  const executionKey = ledgerId(expected?.executionKey)
  const token = hashText((executionKey || basisOf(batch)) + attempt)
  return {
    executionKey: executionKey || `assistant-execution:v3:direct:${token}`,
    proposalId: ledgerId(expected?.proposalId) || `assistant-proposal:v3:direct:${token}`,
    transactionId: `canvas-v3:assistant:${token}`,
  }
}
