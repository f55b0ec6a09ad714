/*
 * Rebuilds a stored run from an unknown value, or throws a reason code at the first rule it
 * breaks. Identity, scope and times are settled first because the later readers check against
 * them; then come status, terminal, stop intent, events, plan, question and streams. At the end
 * the run's kind decides which further fields must or must not be there, and a move run gets its
 * own from move-run.ts. The result is put together from checked parts, so members of the run that
 * no reader asks for are not carried over.
 */
import { orNull } from '#shared/kit/records.ts'
import { runScope, type CanvasScope, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, isFiniteNumber, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { readMoveFields } from './move-run.ts'
import { boundedContextDigest } from './run-digests.ts'
import { because, count, demand, id, oneLine, oneOf, optionalFields, record, time } from './run-fields.ts'
import { finalAnswers, readCheckpoint, readVisibleStreams } from './streams.ts'
import {
  ENDED_RUN_STATUSES,
  RUN_STATUSES,
  type EndedRunStatus,
  type RunClarification,
  type RunContext,
  type RunEvent,
  type RunPlan,
  type RunTerminal,
  type StopIntent,
  type StoredRunStatus,
  type ThreadKernelRun,
} from './types.ts'

/**
 * Shared with appendRunEvent, which cuts the list to its newest 128 entries. A larger limit there
 * than here would make a run unreadable after its next event.
 */
export const MAX_EVENTS = 128
const MOVE_FIELDS = ['action', 'confirmation', 'receiptRef', 'verification', 'undo'] as const
const CONVERSATION_FIELDS = ['plan', 'clarification', 'visibleStreams', 'providerStreamCheckpoint'] as const
const BOUNDED_STATUSES: readonly StoredRunStatus[] = [
  'answering',
  'planning',
  'waiting-clarification',
  ...ENDED_RUN_STATUSES,
]

export const hasEnded = (status: StoredRunStatus): status is EndedRunStatus => isOneOf(status, ENDED_RUN_STATUSES)
/**
 * A field that is undefined counts as lacking; null or an empty list does not.
 */
const lacks = (run: UnknownRecord, fields: readonly string[]) => fields.every((field) => run[field] === undefined)

/**
 * A key that both sides lack matches, so two scopes without a workflowId agree, while one that has
 * it and one that has not do not. The thread and the run are left out because a canvas scope names
 * neither; validateStoredRun compares the run id itself.
 */
export function isWithin(scope: RunScope, canvas: CanvasScope): boolean {
  const keys = ['workspaceId', 'projectId', 'canvasId', 'workflowScopeKey', 'workflowId'] as const
  return keys.every((key) => scope[key] === canvas[key])
}

function readTerminal(value: unknown, status: StoredRunStatus): RunTerminal | undefined {
  // Holds both ways: an ended run must have a terminal record, and a run still going on must not.
  demand(hasEnded(status) === (value !== undefined), 'terminal-binding-invalid')
  if (!hasEnded(status)) return undefined
  const terminal = record(value, 'terminal-binding-invalid')
  const fail = because('terminal-binding-invalid')
  demand(terminal.status === status, 'terminal-binding-invalid')
  return { status, reasonCode: id(terminal.reasonCode, fail), settledAt: time(terminal.settledAt, fail) }
}

function readStopIntent(value: unknown, createdAt: number, terminal: RunTerminal | undefined): StopIntent | undefined {
  if (value === undefined) return undefined
  const fail = because('stop-binding-invalid')
  const stop = record(value, 'stop-binding-invalid')
  const requestedAt = time(stop.requestedAt, fail)
  const wasStopped = terminal?.status === 'canceled' || terminal?.status === 'recovery-required'
  // wasStopped can be true only with a terminal record, which is why settledAt can be read after
  // it. For a run created at 1 and settled at 9, a request from 1 up to and including 9 fits.
  demand(wasStopped && requestedAt >= createdAt && requestedAt <= terminal.settledAt, 'stop-binding-invalid')
  return { stopId: id(stop.stopId, fail), reason: id(stop.reason, fail), requestedAt }
}

function readNumbers(value: unknown): Readonly<Record<string, number>> {
  const numbers = record(value, 'event-binding-invalid')
  demand(Object.values(numbers).every(isFiniteNumber), 'event-binding-invalid')
  return numbers as Readonly<Record<string, number>>
}

/**
 * An empty list is refused, so a run needs at least one event to be read.
 */
function readEvents(value: unknown, runId: string, createdAt: number, updatedAt: number): readonly RunEvent[] {
  demand(Array.isArray(value) && value.length >= 1 && value.length <= MAX_EVENTS, 'events-invalid')
  const fail = because('event-binding-invalid')
  let lastSequence = 0
  return asList(value).map((stored) => {
    const event = record(stored, 'event-invalid')
    // The minimum is one above the last sequence, so the numbers rise strictly but may start above
    // 1 or leave gaps. A list that was cut needs this: after 130 events it holds 3 to 130.
    const sequence = count(event.sequence, lastSequence + 1, fail)
    const at = time(event.at, fail)
    const kind = id(event.kind, fail)
    // Has to be built just as appendRunEvent builds it: run r, sequence 2 and kind created give
    // r:event:2:created.
    const eventId = `${runId}:event:${sequence}:${kind}`
    demand(event.eventId === eventId && at >= createdAt && at <= updatedAt, 'event-binding-invalid')
    lastSequence = sequence
    return {
      sequence,
      at,
      kind,
      eventId,
      ...optionalFields(event, { reasonCode: id, numericEvidence: readNumbers }, fail),
    }
  })
}

function readPlan(value: unknown): RunPlan {
  const plan = record(value, 'plan-invalid')
  demand(Array.isArray(plan.steps) && plan.steps.length >= 1 && plan.steps.length <= 8, 'plan-invalid')
  const fail = because('plan-step-invalid')
  const steps = asList(plan.steps).map((stored) => {
    const step = record(stored, 'plan-step-invalid')
    return {
      stepId: id(step.stepId, fail),
      summary: oneLine(step.summary, 180, fail),
      status: oneOf(step.status, ['pending', 'in-progress', 'completed', 'failed', 'canceled'] as const, fail),
    }
  })
  // The set drops repeated ids, so a smaller size means that two steps share one.
  demand(new Set(steps.map(({ stepId }) => stepId)).size === steps.length, 'plan-step-invalid')
  return {
    revision: count(plan.revision, 1, because('plan-revision-invalid')),
    steps,
    updatedAt: time(plan.updatedAt, because('plan-invalid')),
  }
}

function readClarification(value: unknown, plan: RunPlan | undefined): RunClarification {
  // A question refers to a revision of the plan, so it cannot stand without one.
  demand(plan, 'clarification-invalid')
  const fail = because('clarification-invalid')
  const stored = record(value, 'clarification-invalid')
  const { options: storedOptions } = stored
  demand(
    Array.isArray(storedOptions) && storedOptions.length >= 2 && storedOptions.length <= 4,
    'clarification-option-invalid',
  )
  const refuseOption = because('clarification-option-invalid')
  const options = storedOptions.map((each: unknown, index) => {
    const option = record(each, 'clarification-option-invalid')
    const isLast = index === storedOptions.length - 1
    // Of three options the third must say true and the first two must not have the member at all;
    // an explicit false is refused there too.
    demand(option.acceptsFreeText === (isLast || undefined), 'clarification-option-invalid')
    const named = { optionId: id(option.optionId, refuseOption), label: oneLine(option.label, 120, refuseOption) }
    return isLast ? { ...named, acceptsFreeText: true as const } : named
  })
  demand(new Set(options.map(({ optionId }) => optionId)).size === options.length, 'clarification-option-invalid')

  const planRevision = count(stored.planRevision, 1, because('clarification-binding-invalid'))
  // A question may come from an earlier revision: revision 2 fits a plan now at 3, but not a plan
  // at 1.
  demand(planRevision <= plan.revision, 'clarification-binding-invalid')
  const status = oneOf(
    stored.status,
    ['waiting', 'answered', 'expired'] as const,
    because('clarification-binding-invalid'),
  )
  const answer = optionalFields(
    stored,
    { answeredAt: time, answeredOptionId: id, answerText: (each, refuse) => oneLine(each, 500, refuse) },
    because('clarification-answer-invalid'),
  )
  const isAnswered = status === 'answered'
  // The time and the chosen option are there exactly when the question is answered, and the choice
  // must be one of the options offered. A waiting or expired question with either of them is
  // refused.
  const fits =
    (answer.answeredAt !== undefined) === isAnswered &&
    (answer.answeredOptionId !== undefined) === isAnswered &&
    (!isAnswered || options.some(({ optionId }) => optionId === answer.answeredOptionId))
  demand(fits, 'clarification-answer-invalid')
  return {
    clarificationId: id(stored.clarificationId, fail),
    prompt: oneLine(stored.prompt, 240, fail),
    options,
    planRevision,
    status,
    ...answer,
  }
}

/** The context of a run that has no target on the canvas. */
function readPlainContext(value: unknown, scope: RunScope, reasonCode: string): RunContext {
  // The digest is checked for its form alone in this reader; the bounded task compares it with the
  // expected value afterwards.
  const fail = because(reasonCode)
  const context = record(value, reasonCode)
  const { selectedNodeIds } = context
  const isEmpty = Array.isArray(selectedNodeIds) && selectedNodeIds.length === 0 && context.target === undefined
  demand(isEmpty && context.workflowScopeKey === scope.workflowScopeKey, reasonCode)
  return {
    workflowScopeKey: scope.workflowScopeKey,
    capturedAt: time(context.capturedAt, fail),
    selectedNodeIds: [],
    contextDigest: id(context.contextDigest, fail),
  }
}

/** Gives back a run that keeps every rule of the store, or throws the reason why it does not. */
export function validateStoredRun(value: unknown, runId: string, canvas: CanvasScope): ThreadKernelRun {
  const run = record(value, 'run-invalid')
  const fail = because('run-invalid')
  demand(run.version === 2 && run.runId === runId, 'run-invalid')
  // When orNull gives null, the optional chaining below makes the demand fail, so the run is
  // refused with run-scope-mismatch.
  const scope = orNull(() => runScope(run.scope))
  demand(scope?.runId === runId && isWithin(scope, canvas), 'run-scope-mismatch')
  const [createdAt, updatedAt] = [time(run.createdAt, fail), time(run.updatedAt, fail)]
  demand(updatedAt >= createdAt, 'run-time-invalid')

  const status = oneOf(run.status, RUN_STATUSES, because('terminal-binding-invalid'))
  // The stop intent is checked against the terminal record, so that record has to be read before
  // it.
  const terminal = readTerminal(run.terminal, status)
  const stopIntent = readStopIntent(run.stopIntent, createdAt, terminal)
  const events = readEvents(run.events, runId, createdAt, updatedAt)

  const sourceRequestId = id(run.sourceRequestId, fail)
  const plan = run.plan === undefined ? undefined : readPlan(run.plan)
  const clarification = run.clarification === undefined ? undefined : readClarification(run.clarification, plan)
  // Read ahead of the streams because readVisibleStreams takes the checkpoint as an argument.
  const checkpoint =
    run.providerStreamCheckpoint === undefined
      ? undefined
      : readCheckpoint(run.providerStreamCheckpoint, sourceRequestId)
  const streams =
    run.visibleStreams === undefined
      ? undefined
      : readVisibleStreams(run.visibleStreams, scope, sourceRequestId, checkpoint)

  const kind = oneOf(
    run.kind,
    ['bounded-assistant-task', 'capability-unavailable', 'move-selected-text-right-40'] as const,
    because('run-kind-invalid'),
  )
  // Called as the last member of the result, so a fault in the parts common to all kinds is
  // reported before one in the fields of a kind.
  const fieldsOfKind = () => {
    if (kind === 'move-selected-text-right-40') return readMoveFields(run, scope, status)
    if (kind === 'capability-unavailable') {
      const isUnavailable = status === 'failed' && terminal?.reasonCode === 'capability-unavailable'
      // Such a run did nothing, so it may hold neither move fields nor conversation fields, and it
      // is stored only as failed with this one reason.
      demand(isUnavailable && lacks(run, [...MOVE_FIELDS, ...CONVERSATION_FIELDS]), 'unavailable-run-invalid')
      return { context: readPlainContext(run.context, scope, 'unavailable-context-invalid') }
    }
    demand(lacks(run, MOVE_FIELDS), 'bounded-run-invalid')
    demand(BOUNDED_STATUSES.includes(status), 'bounded-status-invalid')
    const waits = clarification?.status === 'waiting'
    // Holds both ways: a waiting question needs this status, and this status needs a waiting
    // question. settleRun turns a waiting question into an expired one, and without that the
    // settled run would be refused here.
    demand((status === 'waiting-clarification') === waits, 'clarification-status-invalid')
    // A succeeded task needs exactly one final answer; two are refused just as none is.
    demand(status !== 'succeeded' || finalAnswers(streams).length === 1, 'stream-final-mismatch')
    const context = readPlainContext(run.context, scope, 'bounded-context-invalid')
    // The digest covers the scope, so a context copied over from another run does not fit.
    demand(context.contextDigest === boundedContextDigest(scope), 'bounded-context-digest-invalid')
    return { context }
  }

  // Absent parts are left out instead of being set to undefined, so the keys of the result show
  // what the run really has.
  return {
    version: 2,
    runId,
    scope,
    kind,
    status,
    createdAt,
    updatedAt,
    events,
    goalSummary: oneLine(run.goalSummary, 2000, fail),
    sourceRequestId,
    ...optionalFields(run, { supersedesRunId: id }, fail),
    ...(terminal && { terminal }),
    ...(stopIntent && { stopIntent }),
    ...(plan && { plan }),
    ...(clarification && { clarification }),
    ...(streams && { visibleStreams: streams }),
    ...(checkpoint && { providerStreamCheckpoint: checkpoint }),
    ...fieldsOfKind(),
  }
}
