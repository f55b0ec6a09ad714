/*
 * Sorts activity phases into three kinds and checks a list of canvas nodes to be marked against
 * the activities it is said to come from. A target passes when its activity is in the given list
 * and that activity's phase belongs to the kind the target claims. The phase table is the one
 * source: the type, the list of kinds and the reverse lookup all derive from it.
 */
import { isAssistantReceiptTargetId } from '#shared/canvas/assistant/receipt-targets.ts'
import { exactRecord, list, matching, nullable, oneOf, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { asList, asRecord } from '#shared/kit/values.ts'

// The nodes that the assistant is reading, writing or generating right now, which the page marks on the canvas.

const PHASES_OF_KIND = {
  reading: ['reading-node', 'reading-prompt', 'reading-media-source', 'media-reading', 'extracting-frames'],
  writing: [
    'writing',
    'replacing',
    'writing-prompt',
    'arranging',
    'creating',
    'changing-settings',
    'switching-text',
    'switching-table',
    'editing-table',
    'adding-rows',
    'adding-columns',
    'editing-cells',
    'renaming-columns',
    'removing-rows',
    'removing-columns',
    'replacing-table',
    'grouping',
    'connecting',
    'disconnecting',
    'deleting-graph',
  ],
  generating: ['submitting', 'generating', 'transcribing', 'saving'],
} as const

export type AttentionKind = keyof typeof PHASES_OF_KIND
const KINDS = Object.keys(PHASES_OF_KIND) as readonly AttentionKind[]

/**
 * A phase listed under two kinds would keep the later one, so each phase must stand under a single
 * kind.
 */
export const PHASE_KIND: ReadonlyMap<string, AttentionKind> = new Map(
  KINDS.flatMap((kind) => PHASES_OF_KIND[kind].map((phase) => [phase, kind] as const)),
)

export interface CanvasAttentionTarget {
  readonly activityId: string
  readonly nodeId: string
  readonly kind: AttentionKind
  /** What the page had counted when the assistant looked at the node; null when unknown. */
  readonly userInteractionRevision: number | null
}

const MAX_TARGETS = 32
const fail = refuseBare('MAIN_CANVAS_ATTENTION_INVALID')

/** Undefined for a phase that draws no attention to a node. */
export const activityKind = (phase: unknown): AttentionKind | undefined => PHASE_KIND.get(phase as string)

/**
 * The result is a list of frozen targets; one bad target refuses the whole list.
 */
export function clean(value: unknown, activities: unknown): readonly CanvasAttentionTarget[] {
  if (!Array.isArray(activities)) return fail()
  // If two activities share an id, the later phase counts.
  const phases = new Map(asList(activities).map((activity) => [asRecord(activity).id, asRecord(activity).phase]))
  const nodeIds = new Set<string>()
  const readTarget = (item: unknown): CanvasAttentionTarget => {
    const target = exactRecord(item, ['activityId', 'nodeId', 'kind', 'userInteractionRevision'], fail)
    const activityId = matching(target.activityId, /^main-activity-[a-f0-9]{32}$/, fail)
    const { nodeId } = target
    // The set lives for one call, so a node may come once per list, even when two activities name
    // it.
    if (!isAssistantReceiptTargetId(nodeId) || nodeIds.has(nodeId)) return fail()
    nodeIds.add(nodeId)
    const kind = oneOf(target.kind, KINDS, fail)
    // An unknown activity has no phase and so no kind, which refuses it here too. For example,
    // "adding-rows" passes with "writing" and fails with "reading".
    if (activityKind(phases.get(activityId)) !== kind) fail()
    const readRevision = (revision: unknown) => safeInteger(revision, { min: 0 }, fail)
    const userInteractionRevision = nullable(target.userInteractionRevision, readRevision)
    return Object.freeze({ activityId, nodeId, kind, userInteractionRevision })
  }
  return list(value, { max: MAX_TARGETS }, readTarget, fail)
}
