/*
 * Keeps a list of run feedback and a list of running hints in step with the nodes of a scene. A
 * scene change is narrowed to the nodes whose content is another object than before, and their ids
 * go through one update step that publishes a list only when something in it changed. A closed
 * entry is remembered by its source key under the workflow's scope, so a store made later for the
 * same scope shows it closed again.
 */
import type { SceneSnapshot, SceneStore } from '#shared/canvas/scene/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { createDismissedFeedbackStorage } from './dismissed-feedback.ts'
import { deriveNodeRunFeedback, type NodeFeedback } from './node-feedback.ts'
import { describeRunningNode, type RunningHint } from './running-hints.ts'

export interface FeedbackEntry extends NodeFeedback {
  readonly key: string
  readonly dismissed: boolean
}

export interface RunFeedbackStore extends ReadableStore<readonly FeedbackEntry[]> {
  readonly running: ReadableStore<readonly RunningHint[]>
  /** Whether the picture of a node's result could not be loaded. */
  readonly setPreviewFailed: (nodeId: string, failed: boolean) => void
  readonly dismiss: (nodeId: string, key: string) => void
  readonly dispose: () => void
}

/** Feedback is derived from the nodes and never stored in them. Only nodes that changed are looked at again. */
export function createRunFeedbackStore(
  sceneStore: Pick<SceneStore, 'getSnapshot' | 'subscribe'>,
  workflowScopeKey: string,
): RunFeedbackStore {
  const memory = createDismissedFeedbackStorage(workflowScopeKey)
  const dismissals = memory.read()
  const previewFailures = new Set<string>()
  const entries = new Map<string, FeedbackEntry>()
  const hints = new Map<string, RunningHint>()
  const shownEntries = createStore<readonly FeedbackEntry[]>([])
  const running = createStore<readonly RunningHint[]>([])
  let nodes: SceneSnapshot['nodesById'] = sceneStore.getSnapshot().nodesById
  let sequence = 0

  function updateEntry(nodeId: string): boolean {
    const node = nodes.get(nodeId)
    const before = entries.get(nodeId)
    const feedback = node ? deriveNodeRunFeedback(node, previewFailures.has(nodeId)) : null
    // Without feedback a dismissal ends only if an entry was there before or the node is running.
    // A newly opened store knows of no failed previews yet, so a stored dismissal of such feedback
    // has to outlast the first pass.
    const isOver = feedback
      ? dismissals.get(nodeId) !== feedback.sourceKey
      : before !== undefined || node?.content.runStatus === 'running'
    if (isOver && dismissals.delete(nodeId)) memory.write(dismissals)
    if (!feedback) return entries.delete(nodeId)
    // The counter tells two appearances of equal feedback apart: `ab:1` that went away comes back
    // as `ab:2`, while feedback that stays keeps its key.
    const key = before?.sourceKey === feedback.sourceKey ? before.key : `${feedback.sourceKey}:${++sequence}`
    const dismissed = dismissals.has(nodeId)
    if (before?.key === key && before.dismissed === dismissed) return false
    entries.set(nodeId, { ...feedback, key, dismissed })
    return true
  }

  function updateHint(nodeId: string): boolean {
    const [before, hint] = [hints.get(nodeId), describeRunningNode(nodes.get(nodeId))]
    if (!hint) return hints.delete(nodeId)
    hints.set(nodeId, hint)
    return before?.label !== hint.label || before.startedAt !== hint.startedAt
  }

  function update(nodeIds: readonly string[]): void {
    // `filter` visits each id, whereas `some` would stop at the first change and leave the
    // remaining nodes out of date.
    if (nodeIds.filter(updateEntry).length > 0) shownEntries.set([...entries.values()])
    if (nodeIds.filter(updateHint).length > 0) running.set([...hints.values()])
  }

  update([...nodes.keys()])
  const dispose = sceneStore.subscribe(() => {
    const before = nodes
    nodes = sceneStore.getSnapshot().nodesById
    if (nodes !== before)
      update([...nodes.changedKeys(before)].filter((id) => nodes.get(id)?.content !== before.get(id)?.content))
  })

  return Object.freeze<RunFeedbackStore>({
    getSnapshot: shownEntries.getSnapshot,
    subscribe: shownEntries.subscribe,
    running,
    setPreviewFailed(nodeId, failed) {
      if (failed) previewFailures.add(nodeId)
      else previewFailures.delete(nodeId)
      update([nodeId])
    },
    dismiss(nodeId, key) {
      const entry = entries.get(nodeId)
      // A key from an earlier appearance must not close the entry that has taken its place.
      if (entry?.key !== key) return
      memory.write(dismissals.set(nodeId, entry.sourceKey))
      update([nodeId])
    },
    dispose,
  })
}
