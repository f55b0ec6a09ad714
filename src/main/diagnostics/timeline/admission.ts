import { choiceOr, pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import type { RefFor } from '../ledger/types.ts'
import { validateEvent } from './schema.ts'
import {
  type AssistantDiagnosticsEvent,
  type AssistantDiagnosticsTimeline,
  CODES,
  EVENT_KEYS,
  MAX_CANVAS_EVENTS,
  MAX_RUN_EVENTS,
  MAX_RUNS,
  type TimelineInput,
  type TimelineRun,
} from './types.ts'

/** An observed event with the moment at which it was observed. */
export interface ObservedEvent {
  readonly input: TimelineInput
  readonly at: number
  readonly mainMonotonicMs: number
  readonly processId: string
}

/** What names the process: later events belong to the same one. */
const BEGINNINGS: readonly TimelineInput['stage'][] = ['run-start', 'canvas-mount']

type Growing<Record, Lists extends keyof Record> = { -readonly [Key in Exclude<keyof Record, Lists>]: Record[Key] }

interface GrowingRun extends Growing<TimelineRun, 'events'> {
  events: AssistantDiagnosticsEvent[]
}

/** A timeline as it is kept in memory. */
export interface GrowingTimeline extends Growing<AssistantDiagnosticsTimeline, 'runs' | 'canvasEvents'> {
  runs: GrowingRun[]
  canvasEvents: AssistantDiagnosticsEvent[]
}

export const growing = ({ runs, canvasEvents, ...facts }: AssistantDiagnosticsTimeline): GrowingTimeline => ({
  ...facts,
  runs: runs.map((run) => ({ ...run, events: [...run.events] })),
  canvasEvents: [...canvasEvents],
})

export function noteDropped(timeline: GrowingTimeline, count: number): void {
  if (count === 0) return
  timeline.droppedEventCount += count
  timeline.evidenceTruncated = true
}

/** Without any identity that could be read. */
function storedEvent(
  { input, processId, ...when }: ObservedEvent,
  sequence: number,
  refFor: RefFor,
): AssistantDiagnosticsEvent {
  const { code, taskId, turnId, parentTurnId, nodeIds } = input
  const facts = pickMembers(input as Partial<AssistantDiagnosticsEvent>, EVENT_KEYS)
  return validateEvent(
    withoutAbsent({
      ...facts,
      ...when,
      sequence,
      code: code === undefined ? undefined : choiceOr(code, CODES, 'UNKNOWN'),
      processRef: BEGINNINGS.includes(input.stage) ? refFor('request', processId) : undefined,
      taskRef: taskId ? refFor('task', taskId) : undefined,
      turnRef: turnId ? refFor('request', turnId) : undefined,
      parentTurnRef: parentTurnId ? refFor('request', parentTurnId) : undefined,
      nodeRefs: nodeIds?.length ? nodeIds.map((id) => refFor('node', id)) : undefined,
    }),
  )
}

/** A run that still works is the last to go. */
function dropOldestRun(timeline: GrowingTimeline): GrowingRun {
  const ended = timeline.runs.findIndex(({ terminal }) => terminal)
  const [dropped] = timeline.runs.splice(Math.max(0, ended), 1)
  noteDropped(timeline, dropped!.events.length)
  return dropped!
}

function runOf(timeline: GrowingTimeline, runRef: TimelineRun['runRef'], at: number): GrowingRun {
  const known = timeline.runs.find((run) => run.runRef === runRef)
  if (known) return known
  if (timeline.runs.length >= MAX_RUNS) dropOldestRun(timeline)
  const run: GrowingRun = { runRef, firstObservedAt: at, updatedAt: at, terminal: false, events: [] }
  timeline.runs.push(run)
  return run
}

function append(
  timeline: GrowingTimeline,
  events: AssistantDiagnosticsEvent[],
  max: number,
  event: AssistantDiagnosticsEvent,
): void {
  if (events.length >= max) noteDropped(timeline, events.splice(0, events.length - max + 1).length)
  events.push(event)
}

/** Gives the event its number and its place. One that breaks the form is counted as dropped. */
export function admitEvent(timeline: GrowingTimeline, observed: ObservedEvent, refFor: RefFor): void {
  const { input, at } = observed
  let event: AssistantDiagnosticsEvent
  let runRef: TimelineRun['runRef'] | undefined
  try {
    event = storedEvent(observed, timeline.nextSequence, refFor)
    runRef = input.runId ? refFor('run', input.runId) : undefined
  } catch {
    return noteDropped(timeline, 1)
  }
  timeline.nextSequence += 1
  timeline.updatedAt = at
  timeline.availability = 'recorded'
  noteDropped(timeline, event.droppedEventCount ?? 0)
  if (!runRef) return append(timeline, timeline.canvasEvents, MAX_CANVAS_EVENTS, event)
  const run = runOf(timeline, runRef, at)
  append(timeline, run.events, MAX_RUN_EVENTS, event)
  run.updatedAt = at
  run.terminal ||= event.stage === 'run-terminal'
}

const bytesOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value)) + 1

/**
 * The timeline's text, of `maxBytes` at most. The oldest events of the canvas go first, then the oldest ended runs, and
 * some room is made at once, so that the next events do not come to the same limit.
 */
export function fittingText(timeline: GrowingTimeline, maxBytes: number): string {
  const text = JSON.stringify(timeline)
  let surplus = Buffer.byteLength(text) - maxBytes
  if (surplus <= 0) return text
  surplus += Math.floor(maxBytes / 16)
  let count = 0
  while (surplus > 0 && count < timeline.canvasEvents.length) {
    surplus -= bytesOf(timeline.canvasEvents[count])
    count += 1
  }
  noteDropped(timeline, timeline.canvasEvents.splice(0, count).length)
  while (surplus > 0 && timeline.runs.length > 1) surplus -= bytesOf(dropOldestRun(timeline))
  return JSON.stringify(timeline)
}
