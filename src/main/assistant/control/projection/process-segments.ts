/*
 * Cuts a run's events into numbered segments and groups in two passes. The first opens a segment
 * at a user boundary, at a new task call of the model or where the model goes on after a tool
 * request, and notes the events whose place it knows. The second gives the remaining events to a
 * neighbouring segment by position and fills the event lists, which are empty until then. Ids come
 * from counting, so the events must start at the beginning of the run.
 */
import type { ProcessGroup, ProjectedItem, TimelineEntry } from '#shared/bridge/assistant-projection.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { RunItem, RuntimeEvent } from '../../records/runs/types.ts'

// The events of a run, cut where the user saw a new step begin: one segment for each call of the model, one group for
// each thing that the user said. Journals only grow, so what has an id keeps it.

export type BoundaryKind = 'clarification-answered' | 'goal-revised' | 'provider-tool-continuation'

export interface SegmentEntry {
  readonly event: RuntimeEvent
  /** In the whole run, from 0. */
  readonly index: number
  readonly itemSource?: RunItem['source']
}

export interface ProcessSegment {
  readonly processSegmentId: string
  readonly processSegmentOrdinal: number
  readonly goalRevision: number
  readonly anchorIndex: number
  readonly boundaryKind?: BoundaryKind
  modelCallRef?: string
  /**
   * Set together with modelCallRef. It lies after anchorIndex when a boundary opened the segment
   * before its call was known.
   */
  modelBindIndex?: number
  hasProviderToolBoundary?: true
  readonly events: SegmentEntry[]
}

export interface ProcessSegments {
  readonly segments: readonly ProcessSegment[]
  /** By item id, where the item was started last. */
  readonly itemSegments: ReadonlyMap<string, ProcessSegment>
  readonly processGroups: readonly ProcessGroup[]
}

/**
 * Steps that lead up to a model call, so they count towards the segment that follows unless a
 * boundary has already opened one.
 */
const PRELUDE = ['route-frozen', 'context-checkpoint-prepared', 'context-checkpoint-finalized'] as const
const REASONING = ['provider-reasoning-content', 'provider-reasoning-summary'] as const
const NONE: ProcessSegments = Object.freeze({ segments: [], itemSegments: new Map(), processGroups: [] })

/**
 * The boundaries that start a group. A tool continuation only cuts a segment and stays in the
 * current group.
 */
export const isAssistantRuntimeProcessGroupBoundaryKind = (
  kind: unknown,
): kind is 'clarification-answered' | 'goal-revised' => kind === 'clarification-answered' || kind === 'goal-revised'

interface OpenGroup extends Omit<ProcessGroup, 'processSegmentIds'> {
  readonly processSegmentIds: string[]
}

/** Pass 1: the events that open a segment or belong to a known one. */
function openSegments(events: readonly RuntimeEvent[], sources: ReadonlyMap<string, RunItem['source']>) {
  const segments: ProcessSegment[] = []
  const groups: OpenGroup[] = []
  // By event index. It overrides position in pass 2: a late completion of call a returns to
  // segment 1 even after call b opened segment 2.
  const placed = new Map<number, ProcessSegment>()
  const firstMessage = events.find(({ kind }) => kind === 'run-created')?.sourceMessageId

  function openGroup(anchor: string | undefined): OpenGroup {
    const processGroupOrdinal = groups.length + 1
    // A blank or missing message id leaves the group without an anchor.
    const group = {
      processGroupId: `process-group-${processGroupOrdinal}`,
      processGroupOrdinal,
      ...(anchor?.trim() && { anchorMessageId: anchor }),
      processSegmentIds: [],
    }
    groups.push(group)
    return group
  }

  function openSegment(anchorIndex: number, boundaryKind?: BoundaryKind): ProcessSegment {
    const { goalRevision, sourceMessageId } = events[anchorIndex]!
    const opensGroup = isAssistantRuntimeProcessGroupBoundaryKind(boundaryKind)
    // A first segment opened by a model call has no user boundary before it, so its group stands
    // at the message that created the run.
    const group = opensGroup ? openGroup(sourceMessageId) : (groups.at(-1) ?? openGroup(firstMessage))
    const processSegmentOrdinal = segments.length + 1
    const segment: ProcessSegment = {
      processSegmentId: `process-segment-${processSegmentOrdinal}`,
      processSegmentOrdinal,
      goalRevision,
      anchorIndex,
      ...(boundaryKind && { boundaryKind }),
      events: [],
    }
    segments.push(segment)
    group.processSegmentIds.push(segment.processSegmentId)
    return segment
  }

  function placeItemEvent(kind: RuntimeEvent['kind'], source: RunItem['source'] | undefined, index: number): void {
    const startsTool = kind === 'item-started' && source === 'provider-tool-request'
    const isAnswerText = kind === 'item-delta' && source === 'provider-answer'
    const continues = isOneOf(source, REASONING) || startsTool || isAnswerText
    // After a tool request, reasoning, answer text or a further request means that the model went
    // on, which needs a new segment. Two requests in a row thus give two segments, while items
    // from other sources stay in the last one.
    const needsOwn = continues && segments.at(-1)?.hasProviderToolBoundary
    const segment = needsOwn ? openSegment(index, 'provider-tool-continuation') : segments.at(-1)
    // With no segment open yet, the event is left for pass 2 to place by position.
    if (!segment) return
    if (startsTool) segment.hasProviderToolBoundary = true
    placed.set(index, segment)
  }

  function segmentOfCall(modelCallRef: string, index: number): ProcessSegment {
    const known = segments.find((segment) => segment.modelCallRef === modelCallRef)
    if (known) return known
    const current = segments.at(-1)
    // A segment opened by a boundary takes the next new call as its own. Without this,
    // goal-revised followed by its call would make two segments instead of one.
    const isWaiting = current?.boundaryKind && !current.modelCallRef
    const segment = isWaiting ? current : openSegment(index)
    segment.modelCallRef = modelCallRef
    segment.modelBindIndex = index
    return segment
  }

  // The order of the branches counts: an item event that also carries a modelCallRef is placed as
  // an item and binds no call.
  for (const [index, { kind, itemId, modelPurpose, modelCallRef }] of events.entries()) {
    if (isAssistantRuntimeProcessGroupBoundaryKind(kind)) placed.set(index, openSegment(index, kind))
    else if (isOneOf(kind, ['item-started', 'item-delta']) && itemId) placeItemEvent(kind, sources.get(itemId), index)
    else if (modelPurpose === 'task' && modelCallRef) placed.set(index, segmentOfCall(modelCallRef, index))
  }
  return { segments, groups, placed }
}

export function assistantRuntimeProcessSegmentsV1(
  events: readonly RuntimeEvent[],
  items: readonly RunItem[] = [],
): ProcessSegments {
  const sources = new Map(items.map(({ itemId, source }) => [itemId, source]))
  const { segments, groups, placed } = openSegments(events, sources)
  if (segments.length === 0) return NONE

  const itemSegments = new Map<string, ProcessSegment>()
  /** The segments in the order of their anchors, which is that of their creation. */
  let next = 0
  for (const [index, event] of events.entries()) {
    // Leaves next at the first segment anchored after this event, so the one before it is the
    // latest already open.
    while (segments[next] && segments[next]!.anchorIndex <= index) next += 1
    const previous = segments[next - 1]
    const following = previous?.anchorIndex === index ? previous : segments[next]
    // A boundary segment whose call comes later still collects the steps leading to it. With
    // goal-revised at 6 and its call at 8, a checkpoint at 7 stays in that segment; one at 9 looks
    // ahead and, if no segment follows, is dropped.
    const isPending =
      previous?.boundaryKind !== undefined && (previous.modelCallRef === undefined || previous.modelBindIndex! > index)
    const isPrelude = isOneOf(event.kind, PRELUDE) && !isPending
    const segment = placed.get(index) ?? (isPrelude ? following : (previous ?? following))
    if (!segment) continue
    const itemSource = event.itemId === undefined ? undefined : sources.get(event.itemId)
    segment.events.push({ event, index, ...(itemSource && { itemSource }) })
    if (event.kind === 'item-started' && event.itemId) itemSegments.set(event.itemId, segment)
  }
  return Object.freeze({ segments, itemSegments, processGroups: groups })
}

/** None at all when one group would have nothing to show. */
export function assistantRuntimeVisibleProcessGroupsV1(
  processGroups: readonly ProcessGroup[],
  timeline: readonly TimelineEntry[],
  items: readonly ProjectedItem[],
): readonly ProcessGroup[] {
  // A mention in either list is enough for a segment to count as shown.
  const shown = new Set([...timeline, ...items].map(({ processSegmentId }) => processSegmentId))
  const visible = processGroups.map((group) => ({
    ...group,
    processSegmentIds: group.processSegmentIds.filter((id) => shown.has(id)),
  }))
  return visible.every(({ processSegmentIds }) => processSegmentIds.length > 0) ? visible : []
}
