// Which nodes the assistant is reading or writing, and which of these marks the user has waved away.

import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { ReadableStore } from '#shared/kit/store.ts'

/**
 * Interruptions go by activityId and not by nodeId, so a later activity on the same node can be
 * marked again.
 */
export interface AttentionTarget {
  readonly activityId: string
  readonly nodeId: string
  readonly kind: 'reading' | 'writing' | 'generating'
  /** The canvas's user interaction revision at which the assistant read the node. */
  readonly userInteractionRevision: number | null
}

/**
 * Scope, thread and run together identify a run; interruptions last while all three stay the same.
 */
export interface AssistantCanvasAttention {
  readonly workflowScopeKey: string
  readonly threadId: string
  readonly runId: string
  readonly targets: readonly AttentionTarget[]
}

/** As much of the assistant's state in the page as the marks need. */
export interface AssistantAttentionState {
  readonly assistantCanvasAttention: AssistantCanvasAttention | null
  readonly conversationSurfaceState: string
  readonly conversationSurfaceScopeKey: string
  readonly activeConversationThreadId: string
  readonly assistantRuntimeProcess: { readonly runId: string } | null
}

/**
 * Attention counts when the conversation surface is ready in this scope and shows the same thread,
 * and the running process has the same run id. Without attention or a process the comparison meets
 * undefined and fails, which gives null.
 */
function attentionInForce(state: AssistantAttentionState, scopeKey: string): AssistantCanvasAttention | null {
  const attention = state.assistantCanvasAttention
  const counts =
    attention?.workflowScopeKey === scopeKey &&
    state.conversationSurfaceState === 'ready' &&
    state.conversationSurfaceScopeKey === scopeKey &&
    attention.threadId === state.activeConversationThreadId &&
    attention.runId === state.assistantRuntimeProcess?.runId
  return counts ? attention : null
}

/** The snapshot stays the same object until the marks change. */
export function createAttentionSource(
  state: ReadableStore<AssistantAttentionState> | undefined,
  workflowScopeKey: string,
): ReadableStore<AssistantCanvasAttention | null> {
  let last: AssistantCanvasAttention | null = null
  return Object.freeze({
    subscribe: state?.subscribe ?? (() => () => {}),
    getSnapshot() {
      const next = state ? attentionInForce(state.getSnapshot(), workflowScopeKey) : null
      // Compares by content, since the state may hold a new but equal object. Passing that on
      // would rerender the marks and attach their listeners again.
      if (!equalValues(next, last)) last = next
      return last
    },
  })
}

export interface AttentionInterruptions {
  readonly interrupt: (attention: AssistantCanvasAttention) => void
  /** `userRevision` is null without an interaction controller, and nothing is shown then. */
  readonly visible: (
    attention: AssistantCanvasAttention | null,
    workflowScopeKey: string,
    userRevision: number | null,
  ) => readonly AttentionTarget[]
}

/**
 * Holds the interrupted activities of one run at a time. Both methods first call follow, so they
 * may be called in any order, but one instance should serve one view: asking about another run
 * drops what was remembered.
 */
export function createAttentionInterruptions(): AttentionInterruptions {
  let run = ''
  let interrupted = new Set<string>()

  // Starts afresh for another run and otherwise forgets activities no longer listed. With a and b
  // interrupted and targets a and c, a alone remains. An activity that leaves the list and comes
  // back later is therefore shown again.
  function follow({ workflowScopeKey, threadId, runId, targets }: AssistantCanvasAttention): void {
    // As JSON the three parts stay distinct whatever characters they contain, which plain joining
    // would not ensure.
    const current = JSON.stringify([workflowScopeKey, threadId, runId])
    const listed = current === run ? targets.map(({ activityId }) => activityId) : []
    interrupted = new Set(listed.filter((id) => interrupted.has(id)))
    run = current
  }

  return Object.freeze<AttentionInterruptions>({
    interrupt(attention) {
      // Must come before the additions, because following a new run replaces the set and would
      // discard them.
      follow(attention)
      for (const { activityId } of attention.targets) interrupted.add(activityId)
    },
    visible(attention, workflowScopeKey, userRevision) {
      // Also covers null attention. It returns before follow, so a gap in the attention leaves the
      // interruptions in place.
      if (attention?.workflowScopeKey !== workflowScopeKey) return []
      follow(attention)
      for (const { activityId, userInteractionRevision: readAt } of attention.targets) {
        // A target without a revision is not tied to one. For the others a mismatch is recorded
        // for good: read at 3 and asked at 4, the target stays away even when asked at 3 again.
        if (userRevision === null || (readAt !== null && readAt !== userRevision)) interrupted.add(activityId)
      }
      return attention.targets.filter(({ activityId }) => !interrupted.has(activityId))
    },
  })
}
