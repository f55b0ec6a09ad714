/*
 * Assembles the page's view of one run from facts that were read beforehand; nothing is fetched
 * here. Events and items are first cut into process segments, which then place each item, feed the
 * timeline and form the visible groups. The newest matching event decides which intent, usage or
 * undo is shown, so the events must come oldest first. The finished projection is frozen.
 */
import type { ProjectedItem, RecoverySummary, RunProjection } from '#shared/bridge/assistant-projection.ts'
import type { MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import type { ActionIntent, UndoAction } from '#shared/assistant/undo/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { deepFreeze, type JsonObject } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { parseAssistantRuntimeClarificationItemV1 } from '../../records/clarifications/prompt.ts'
import { publicReasoningActivity } from '../../records/presentation/activity.ts'
import type { AssistantRun, RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import type { Page } from '../../store/types.ts'
import {
  assistantRuntimeProcessSegmentsV1,
  assistantRuntimeVisibleProcessGroupsV1,
  type ProcessSegment,
  type ProcessSegments,
} from './process-segments.ts'
import { assistantRuntimePublicFailureV1 } from './run-failure.ts'
import {
  assistantRuntimeCanvasOwnerCopyV1,
  assistantRuntimeToolOwnerCopyV1,
  assistantRuntimeToolRequestCopyV1,
} from './safe-copy.ts'
import { assistantRuntimeTimelineV1 } from './timeline.ts'

// A run as the page may see it: public facts and fixed sentences.

/** Runs whose action the page carries out itself. */
const PAGE_RUNS = ['deterministic-action', 'run-control'] as const

/**
 * For items of these sources, the kind of event that marks where the owner's work began.
 */
const OWNER_EVENTS = {
  'tool-owner': 'execution-started',
  'canvas-execution-owner': 'execution-reference-added',
} as const

export interface RunFacts {
  readonly run: AssistantRun
  readonly items: Page<RunItem>
  readonly events: readonly RuntimeEvent[]
  /** The open question, on whatever page it stands. */
  readonly question?: RunItem
  /** Nobody drives the run, and it waits for nobody. */
  readonly interrupted: boolean
  readonly undo: RunProjection['undo']
  readonly activities?: readonly MainActivity[]
  readonly generationRecovery?: RecoverySummary
  readonly executionRecovery?: RecoverySummary
}

/**
 * Gives the one-based place of an item in the event order. An owner's item takes the place of the
 * last owner event at or before its own start: with the owner event at index 4 and the item
 * started at index 6 the answer is 5, and without an owner event it is 7. Undefined when the
 * segment holds no start of this item.
 */
function eventOrdinalOf({ itemId, source }: RunItem, { events }: ProcessSegment): number | undefined {
  const start = events.findLast(({ event }) => event.kind === 'item-started' && event.itemId === itemId)
  if (!start) return undefined
  const ownerKind = source === 'tool-owner' || source === 'canvas-execution-owner' ? OWNER_EVENTS[source] : undefined
  const owner = events.findLast(({ event, index }) => event.kind === ownerKind && index <= start.index)
  return (owner ?? start).index + 1
}

function contentOf(item: RunItem, { run, items }: RunFacts, { itemSegments }: ProcessSegments): string {
  const segment = itemSegments.get(item.itemId)
  const place = { segment, items: items.items, itemSegments, runStatus: run.status }
  // Asked first, because an answer here replaces the stored content whatever the source. The test
  // is against undefined, so an empty answer counts too.
  const reasoning = publicReasoningActivity(item, run.terminal)
  if (reasoning !== undefined) return reasoning
  if (item.source === 'provider-tool-request') return assistantRuntimeToolRequestCopyV1(item, segment)
  if (item.source === 'tool-owner') return assistantRuntimeToolOwnerCopyV1(item, place)
  if (item.source === 'canvas-execution-owner') return assistantRuntimeCanvasOwnerCopyV1(item, place)
  return item.content
}

/**
 * An item without a segment goes out without the segment and ordinal keys. A tool owner's item
 * reports 0 deltas whatever was stored.
 */
function projectItem(item: RunItem, facts: RunFacts, segments: ProcessSegments): ProjectedItem {
  const { itemId, kind, source, state, startedAt, updatedAt, parentItemId, completion } = item
  const segment = segments.itemSegments.get(itemId)
  const ordinal = segment && eventOrdinalOf(item, segment)
  return {
    itemId,
    kind,
    source,
    state,
    content: contentOf(item, facts, segments),
    acceptedDeltaCount: source === 'tool-owner' ? 0 : item.acceptedDeltaCount,
    startedAt,
    updatedAt,
    ...(segment && {
      processSegmentId: segment.processSegmentId,
      processSegmentOrdinal: segment.processSegmentOrdinal,
    }),
    ...(ordinal !== undefined && { processEventOrdinal: ordinal }),
    ...(parentItemId !== undefined && { parentItemId }),
    ...(completion && { completion }),
  }
}

/**
 * Reads the separate question and not the item page, since the open question may stand on another
 * page.
 */
function openClarification({ run, question: item }: RunFacts): RunProjection['clarification'] {
  if (!item) return null
  const { clarificationId, question, choices } = parseAssistantRuntimeClarificationItemV1(
    item.content,
    run.scope,
    (text) => {
      // When the parser rejects the stored question, the whole projection fails; the page is not
      // told that there is no question.
      throw codedError('ASSISTANT_RUNTIME_SAFE_PROJECTION_INVALID', text)
    },
  )
  return { clarificationId, question, choices }
}

/**
 * Bound to the goal revision, so a confirmation that was asked for an earlier goal is not offered
 * again.
 */
const newestIntent = (events: readonly RuntimeEvent[], goalRevision: number): ActionIntent | null =>
  events.findLast((event) => event.kind === 'confirmation-required' && event.goalRevision === goalRevision)
    ?.actionIntent ?? null

/** First as it was estimated, then as the service has counted it. */
const newestUsage = (events: readonly RuntimeEvent[], goalRevision: number): JsonObject | null =>
  (events.findLast((event) => event.contextUsage && event.goalRevision === goalRevision)
    ?.contextUsage as unknown as JsonObject) ?? null

/** The change that a cloud run's model has asked for last. The page learns from its owner how far it has come. */
function openToolCall(events: readonly RuntimeEvent[]): ActionIntent | null {
  const intent = events.findLast(({ kind }) => kind === 'authorization-recorded')?.actionIntent
  // Only the newest authorization is considered. If its intent carries no actionRef the answer is
  // null, and no older one is tried.
  return intent && 'actionRef' in intent ? intent : null
}

function openAction({ run, events }: RunFacts): ActionIntent | UndoAction | null {
  // A requested stop or a terminal state withdraws the action even while the status still says
  // executing.
  if (run.status !== 'executing' || run.stopIntent || run.terminal) return null
  // A model task that names a runtime protocol falls through to the next test and gets null, as
  // its kind is not among the page's runs.
  if (run.kind === 'model-task' && !run.runtimeProtocol) return openToolCall(events)
  if (!isOneOf(run.kind, PAGE_RUNS)) return null
  const undo = events.findLast(({ undoAction }) => undoAction)?.undoAction
  const granted = events.findLast(({ kind }) => isOneOf(kind, ['authorization-recorded', 'confirmation-approved']))
  // An undo goes before a granted intent, and that before one that was merely put up for
  // confirmation. Only the last of the three is tied to the current goal revision.
  return undo ?? granted?.actionIntent ?? newestIntent(events, run.goal.revision)
}

export function safeAssistantRunProjectionV1(facts: RunFacts): RunProjection {
  const { run, items, events, interrupted, undo, activities, generationRecovery, executionRecovery } = facts
  const segments = assistantRuntimeProcessSegmentsV1(events, items.items)
  // The failure has to exist before the timeline, which takes it in, and the groups further down
  // need both the timeline and the projected items.
  const failure = assistantRuntimePublicFailureV1(run, events)
  const timeline = assistantRuntimeTimelineV1(run, events, segments.segments, failure)
  const projected = items.items.map((item) => projectItem(item, facts, segments))
  // Confirmation needs the status waiting-confirmation and a pending action needs executing, so
  // the page never gets both at once.
  const isAsking = run.status === 'waiting-confirmation' && !run.terminal
  return deepFreeze<RunProjection>({
    runId: run.scope.runId,
    kind: run.kind,
    status: run.status,
    goalRevision: run.goal.revision,
    stopRequested: run.stopIntent !== undefined,
    interrupted,
    items: projected,
    nextCursor: items.nextCursor ?? null,
    timeline,
    processGroups: assistantRuntimeVisibleProcessGroupsV1(segments.processGroups, timeline, projected),
    activities: activities ?? [],
    failure,
    clarification: openClarification(facts),
    confirmation: isAsking ? newestIntent(events, run.goal.revision) : null,
    pendingAction: openAction(facts),
    undo,
    generationRecovery: generationRecovery ?? null,
    executionRecovery: executionRecovery ?? null,
    contextUsage: newestUsage(events, run.goal.revision),
  })
}
