/*
 * Turns a run and its events into a short list of timeline entries with a key, phase, state, label
 * and time. Each step function reads the same Steps value, and all but the completion step pick
 * the newest event of the kinds they know and return one step or nothing. The outcome therefore
 * follows the order of STEPS, not the times of the events. With segments this happens once per
 * segment, and the steps then get the segment's fields and a key of their own; without segments it
 * happens once over all events.
 */
import type { PublicFailure, TimelineEntry } from '#shared/bridge/assistant-projection.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantRun, RuntimeEvent, RuntimeEventKind } from '../../records/runs/types.ts'
import type { ProcessSegment, SegmentEntry } from './process-segments.ts'
import { assistantRuntimeFailedModelLabelV1 } from './run-failure.ts'
import { assistantRuntimeAuthorizationCopyV1, assistantRuntimeExecutionCopyV1 } from './safe-copy.ts'

// The steps of a run in fixed words: at most one of each kind for the whole run, or for each of its segments.

const MODEL_LABELS: { readonly [Kind in RuntimeEventKind]?: string } = {
  'model-request-completed': '模型响应已完成',
  'provider-start-confirmation-waiting': '正在确认本轮模型任务',
  'provider-recovery-waiting': '模型连接等待恢复',
}

/**
 * What one pass over the step functions may look at. The run and the failure are the same for
 * every segment, so a step that must show only once, or only where the run ended, has to ask
 * isLast.
 */
interface Steps {
  readonly run: AssistantRun
  readonly failure: PublicFailure | null
  readonly events: readonly SegmentEntry[]
  /** What ended the run ended in here. */
  readonly isLast: boolean
}

/**
 * The index is the zero-based place of the event behind the step. It is left out where a step
 * stands for no event, as with completion.
 */
type Step = Omit<TimelineEntry, 'processSegmentId' | 'processSegmentOrdinal' | 'processEventOrdinal'> & {
  readonly index?: number
}

/**
 * The place in the events decides, not the order in which the kinds are passed. The events must
 * therefore come oldest first.
 */
function newest({ events }: Steps, ...kinds: RuntimeEventKind[]): SegmentEntry | undefined {
  return events.findLast(({ event }) => isOneOf(event.kind, kinds))
}

const stepOf = (
  key: string,
  { event, index }: SegmentEntry,
  fields: Pick<Step, 'phase' | 'state' | 'label'>,
): Step => ({
  key,
  ...fields,
  at: event.at,
  index,
})

function clarificationStep(steps: Steps): Step | undefined {
  const { terminal, status } = steps.run
  // Shown only while the run goes on: an ended run, or one that waits for a clarification again,
  // drops the step even though an earlier answer is among the events.
  const entry = terminal || status === 'waiting-clarification' ? undefined : newest(steps, 'clarification-answered')
  const label = '已收到补充，继续当前任务'
  return entry && stepOf('clarification', entry, { phase: 'preparing', state: 'completed', label })
}

function contextStep(steps: Steps): Step | undefined {
  const entry = newest(steps, 'context-checkpoint-finalized', 'context-checkpoint-prepared', 'route-frozen')
  const kind = entry?.event.kind
  // Only a checkpoint that is prepared and not yet followed by a finalized one or a new route
  // counts as running. When no entry was found, the state and label worked out here are thrown
  // away by the return below.
  const state = kind === 'context-checkpoint-prepared' ? 'running' : 'completed'
  const label = kind === 'route-frozen' ? '已确定任务路线' : '已准备任务上下文'
  return entry && stepOf('context', entry, { phase: 'preparing', state, label })
}

function modelStep(steps: Steps): Step | undefined {
  const entry = newest(
    steps,
    'model-request-completed',
    'model-request-failed',
    'provider-recovery-waiting',
    'provider-start-confirmation-waiting',
    'model-request-accepted',
    'model-request-prepared',
  )
  if (!entry) return undefined
  const { kind } = entry.event
  const isCompleted = kind === 'model-request-completed'
  // A failed run may leave a model event behind that says nothing of failure. With
  // 'model-request-accepted' as the newest one, the last segment shows 'failed' instead of
  // 'running'. A completed request is exempt, since the failure then came from something later.
  const endedHere = steps.isLast && steps.run.terminal?.status === 'failed' && !isCompleted
  const hasFailed = kind === 'model-request-failed' || endedHere
  return stepOf('model', entry, {
    phase: 'model',
    state: hasFailed ? 'failed' : isCompleted ? 'completed' : 'running',
    label: hasFailed
      ? assistantRuntimeFailedModelLabelV1(steps.run, steps.failure)
      : (MODEL_LABELS[kind] ?? '模型正在响应'),
  })
}

function authorizationStep(steps: Steps): Step | undefined {
  const entry = newest(steps, 'authorization-recorded', 'confirmation-approved', 'confirmation-required')
  if (!entry) return undefined
  const state = entry.event.kind === 'confirmation-required' ? 'running' : 'completed'
  const label = assistantRuntimeAuthorizationCopyV1(entry.event)
  return stepOf('authorization', entry, { phase: 'authorization', state, label })
}

function executionStep(steps: Steps): Step | undefined {
  const entry = newest(steps, 'execution-reference-added', 'execution-started')
  if (!entry) return undefined
  const { terminal } = steps.run
  const isVerified = entry.event.kind === 'execution-reference-added'
  // A recorded reference outweighs the way the run ended. With only 'execution-started', a
  // terminal 'failed' gives 'failed', 'succeeded' gives 'completed', and no terminal gives
  // 'running'.
  const hasFailed = !isVerified && isOneOf(terminal?.status, ['failed', 'recovery-required'])
  const state = hasFailed ? 'failed' : isVerified || terminal ? 'completed' : 'running'
  const intent = newest(steps, 'authorization-recorded', 'confirmation-approved', 'confirmation-required')?.event
  // Only the label is told of 'recovery-required'; the state of the entry keeps to the value
  // worked out above.
  const shownState = terminal?.status === 'recovery-required' ? 'recovery-required' : state
  return stepOf('execution', entry, {
    phase: isVerified ? 'verification' : 'execution',
    state,
    label: assistantRuntimeExecutionCopyV1(entry.event, intent?.actionIntent, shownState),
  })
}

function completionStep({ run: { terminal }, isLast }: Steps): Step | undefined {
  // The end belongs to the run, so earlier segments leave it out; otherwise it would be listed
  // once per segment.
  if (!terminal || !isLast) return undefined
  // The time comes from the terminal record instead of an event, which is why these steps have no
  // index.
  const { status, settledAt: at } = terminal
  const phase = 'completion'
  if (status === 'succeeded') return { key: 'completion', phase, state: 'completed', label: '任务已完成', at }
  if (status === 'canceled') return { key: 'completion', phase, state: 'completed', label: '任务已取消', at }
  return { key: 'completion', phase, state: 'failed', label: '任务未完成', at }
}

/**
 * The order here is the order of the entries within a segment.
 */
const STEPS = [clarificationStep, contextStep, modelStep, authorizationStep, executionStep, completionStep]

/**
 * A step that has nothing to show returns undefined, which the empty list drops.
 */
const stepsOf = (steps: Steps): readonly Step[] => STEPS.flatMap((step) => step(steps) ?? [])

/** Steps of a segment carry its fields, and the ordinal of the event that they stand for. */
function placed({ index, ...step }: Step, { processSegmentId, processSegmentOrdinal }: ProcessSegment): TimelineEntry {
  // Step keys repeat from segment to segment, so the ordinal is added: 'model' in segment 2
  // becomes 'model-2'. The index is compared with undefined because 0 is a valid index and gives
  // ordinal 1.
  return {
    ...step,
    key: `${step.key}-${processSegmentOrdinal}`,
    processSegmentId,
    processSegmentOrdinal,
    ...(index !== undefined && { processEventOrdinal: index + 1 }),
  }
}

export function assistantRuntimeTimelineV1(
  run: AssistantRun,
  events: readonly RuntimeEvent[],
  segments: readonly ProcessSegment[],
  failure: PublicFailure | null,
): readonly TimelineEntry[] {
  if (segments.length === 0) {
    const all = events.map((event, index) => ({ event, index }))
    // The whole run counts as its own last part, so that failure and completion can show. The
    // index is taken off because only entries of a segment carry an event ordinal.
    return stepsOf({ run, failure, events: all, isLast: true }).map(({ index: _index, ...step }) => step)
  }
  return segments.flatMap((segment) => {
    const isLast = segment === segments.at(-1)
    return stepsOf({ run, failure, events: segment.events, isLast }).map((step) => placed(step, segment))
  })
}
