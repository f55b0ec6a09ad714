/*
 * Traces a node reference back to the call that gave it to the model, and completes it if too
 * little is known. `publishedNodeReference` goes through the journal from the newest call to the
 * oldest, and `targetIn` looks for the reference in each completed one. The target found is either
 * full, with title and facts digest, or marked `needsObservation`; `observeKnownGraphNodes` then
 * fills the marked ones from a current capture and passes the others through.
 */
import type { GraphTarget, ResolvedGraphTarget, UnobservedNodeTarget } from '#shared/assistant/plans/graph-objects.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { VisibleGraphRef } from '#shared/assistant/formats/references.ts'
import type { HarnessJournalState, HarnessToolCallState } from '#main/assistant/records/journal/types.ts'
import { harnessRegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import type { HarnessQueryCapture, NodeReadSnapshot, ReadNodeBinding } from './types.ts'

export interface PublishedNode {
  readonly record: HarnessToolCallState
  /** The node came from a change of the canvas. */
  readonly graphResult: boolean
  /**
   * May still lack title and facts digest, which the presence of `needsObservation` shows.
   */
  readonly target: ResolvedGraphTarget
}

/** What a completed call said of objects, as the journal keeps it. */
export interface PublishedObjects {
  readonly graphBindings?: readonly GraphTarget[]
  readonly nodeBinding?: { readonly nodeRef: string; readonly nodeIdentity: string }
}

/**
 * A call that is unfinished or failed counts as having published nothing, so callers can
 * destructure the answer without a null check.
 */
export const publishedBy = ({ result }: HarnessToolCallState): PublishedObjects =>
  result?.status === 'completed' ? (result as unknown as PublishedObjects) : {}

export const snapshotOfRead = (
  { prepared }: HarnessToolCallState,
  readSchema: string,
): NodeReadSnapshot | undefined => {
  const snapshot = prepared?.readSnapshot as unknown as NodeReadSnapshot | undefined
  // The schema tag is what justifies the cast: a snapshot of another schema is treated as absent.
  return snapshot?.schema === readSchema ? snapshot : undefined
}

function targetIn(record: HarnessToolCallState, ref: string, readSchema: string): Omit<PublishedNode, 'record'> | null {
  const { callId: sourceCallId } = record
  const { graphBindings = [], nodeBinding } = publishedBy(record)
  const isNamed = (binding: { readonly kind: string; readonly ref: string }) =>
    binding.kind === 'node' && binding.ref === ref
  // The order goes from most to least known. Change results and the objects of a graph page carry
  // complete bindings, while a bare id needs another look at the canvas.
  const changed = graphBindings.find(isNamed)
  if (changed) return { graphResult: true, target: { ...changed, sourceCallId } }

  const page = snapshotOfRead(record, readSchema)?.page
  const observed = page && 'objectBindings' in page ? page.objectBindings.find(isNamed) : undefined
  if (observed) return { graphResult: false, target: { ...observed, sourceCallId } }

  // Nodes that a page only mentions, such as group members or the ends of a connection, are found
  // here and not among `objectBindings`.
  const read = page?.nodeBindings.find(({ nodeRef }: ReadNodeBinding) => nodeRef === ref)?.nodeId
  const id = read ?? (nodeBinding?.nodeRef === ref ? nodeBinding.nodeIdentity : undefined)
  if (id === undefined) return null
  const target: UnobservedNodeTarget = {
    kind: 'node',
    id,
    ref: ref as VisibleGraphRef<'node'>,
    sourceCallId,
    needsObservation: true,
  }
  return { graphResult: false, target }
}

/** Whether the model was really given this reference in the task, and by which call; the latest counts. */
export function publishedNodeReference(
  { turns, toolCalls }: HarnessJournalState,
  ref: string,
  readSchema: string,
): PublishedNode | null {
  for (const { response } of turns.toReversed()) {
    for (const { id } of response?.toolCalls.toReversed() ?? []) {
      const record = toolCalls[id]
      // A turn may name a call that has no record or did not complete; the search then goes on to
      // older calls.
      if (record?.result?.status !== 'completed') continue
      const found = targetIn(record, ref, readSchema)
      if (found) return { record, ...found }
    }
  }
  return null
}

/** Completes nodes that are known only by name from what the canvas shows now. */
export function observeKnownGraphNodes(
  { registryRevision }: ToolSource,
  { source, graphFacts }: Pick<HarnessQueryCapture, 'source' | 'graphFacts'>,
  targets: readonly ResolvedGraphTarget[],
): readonly GraphTarget[] {
  return targets.map((target) => {
    if (!('needsObservation' in target)) return target
    const { id, ref, sourceCallId } = target
    // Asked only once a target needs completing, so full targets pass under any registry revision.
    if (!harnessRegistryPolicy(registryRevision).knownGraphNodeReferences) {
      throw new Error('MAIN_GRAPH_REFERENCE_UNAVAILABLE')
    }
    const entry = source.nodes.find(({ privateId }) => privateId === id)
    const queryRef = entry?.descriptor.nodeRef
    const facts = graphFacts?.find((fact) => fact.kind === 'node' && fact.queryRef === queryRef)
    // Fails if the node has left the canvas or its facts weren't captured. Otherwise title and
    // digest are the current ones, while `ref` and `sourceCallId` still point to the call that
    // named the node.
    if (!entry || !facts) throw new Error('MAIN_GRAPH_TARGET_UNAVAILABLE')
    const { title } = entry.descriptor
    return { kind: 'node', id, ref, title, factsDigest: facts.factsDigest, sourceCallId }
  })
}
