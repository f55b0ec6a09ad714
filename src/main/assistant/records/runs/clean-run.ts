/*
 * Checks the records that mark the life of a run: its creation, a stop, its end, late events and a
 * change of goal. Each cleaner takes an unknown value, reads it through shared rules and returns a
 * frozen record, or throws. Goal revisions tie these records together: a run is born with revision
 * 1, a transition moves it up by exactly one, and stops and late events name the revision that
 * they belong to. The digests at creation and transition are taken from the cleaned records.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isRecord } from '#shared/kit/values.ts'
import { MAIN_HARNESS_PROTOCOL, RUN_KINDS, TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import { MAX_GOAL_SUMMARY_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import { cleanExecutionReference, isExecutionTruth } from './clean-execution.ts'
import { type RecordRules, rulesFor, runStoreError, whenGiven } from './fields.ts'
import type {
  GoalRevisionTransition,
  LateEventEvidence,
  NumericEvidence,
  RunCreation,
  RunGoal,
  RunStopIntent,
  RunTerminal,
} from './types.ts'

/**
 * Also kept whole, because cleanNumericEvidence takes the rules of its caller.
 */
const rules = rulesFor('TRANSITION_INVALID')
const { exact, text, integer, hex64, oneOf, fail } = rules

const STOP_REASONS = ['user-stop', 'steer', 'scope-left', 'thread-archived', 'owner-lost'] as const
const LATE_REASONS = ['terminal', 'stop', 'steer', 'scope-left'] as const
/**
 * Serves both as the schema of a transition and as the label of its digest, so changing it changes
 * both.
 */
const TRANSITION_SCHEMA = 'assistant-goal-revision-transition-v1'
const MAX_REFERENCES = 256

/**
 * Shared by creation and transition. The result is not frozen here; both callers freeze the record
 * that holds it.
 */
function readGoal(value: unknown, label: string): RunGoal {
  const goal = exact(value, ['revision', 'summary', 'sourceMessageId'], label)
  return {
    revision: integer(goal.revision, `${label} revision`, 1),
    summary: text(goal.summary, MAX_GOAL_SUMMARY_CODE_POINTS, `${label} summary`),
    sourceMessageId: text(goal.sourceMessageId, 128, 'source message id'),
  }
}

export function cleanRunCreate(value: unknown): RunCreation {
  const run = exact(value, ['scope', 'kind', 'goal', 'createdAt'], 'run creation', ['runtimeProtocol'])
  const scope = runScope(run.scope)
  const kind = oneOf(run.kind, RUN_KINDS, 'run kind')
  const goal = readGoal(run.goal, 'run goal')
  // Higher revisions are reached through cleanGoalRevisionTransition, which needs the revision
  // before them.
  if (goal.revision !== 1) fail('new run goal revision must be 1')
  const createdAt = integer(run.createdAt, 'run createdAt')
  // Without a protocol the member is left out altogether, so it has no part in the digest of the
  // run's birth.
  if (run.runtimeProtocol === undefined) return deepFreeze({ scope, kind, goal, createdAt })
  // The protocol belongs to model tasks alone. This failure has its own code, unlike the other
  // checks of this method.
  if (run.runtimeProtocol !== MAIN_HARNESS_PROTOCOL || kind !== 'model-task') {
    throw runStoreError('HARNESS_PROTOCOL_INVALID', 'Main Harness journal contract failed')
  }
  return deepFreeze({ scope, kind, goal, createdAt, runtimeProtocol: MAIN_HARNESS_PROTOCOL })
}

/** Two runs of one id are the same run only with the same facts of birth. */
export const runDigestOf = (run: RunCreation): string => digest('assistant-task-run-create-v1', run)

/**
 * Requires the goal revision, so that a stop can be matched to the goal that it was meant for.
 */
export function cleanStop(value: unknown): RunStopIntent {
  const stop = exact(value, ['stopId', 'goalRevision', 'reason', 'requestedAt'], 'stop intent')
  return deepFreeze({
    stopId: text(stop.stopId, 128, 'stop id'),
    goalRevision: integer(stop.goalRevision, 'stop goal revision', 1),
    reason: oneOf(stop.reason, STOP_REASONS, 'stop reason'),
    requestedAt: integer(stop.requestedAt, 'stop request time'),
  })
}

/**
 * The optional members are checked one at a time, and none of them is required by a particular
 * status.
 */
export function cleanTerminal(value: unknown): RunTerminal {
  const optionalKeys = ['finalItemId', 'finalMessageId', 'finalMessageDigest', 'executionEvidence'] as const
  const terminal = exact(value, ['status', 'reasonCode', 'settledAt'], 'run terminal', optionalKeys)
  return deepFreeze({
    status: oneOf(terminal.status, TERMINAL_STATUSES, 'terminal status'),
    reasonCode: text(terminal.reasonCode, 256, 'terminal reason code'),
    settledAt: integer(terminal.settledAt, 'terminal settledAt'),
    ...whenGiven(terminal, 'finalItemId', (id) => text(id, 128, 'final item id')),
    ...whenGiven(terminal, 'finalMessageId', (id) => text(id, 128, 'final message id')),
    ...whenGiven(terminal, 'finalMessageDigest', (hash) => hex64(hash, 'final message digest')),
    ...whenGiven(terminal, 'executionEvidence', (evidence) =>
      oneOf(evidence, ['never-executed', 'executed-unknown'], 'terminal executionEvidence'),
    ),
  })
}

/**
 * The caller's rules decide the error code. The result is a new object, not frozen here, and an
 * empty record passes.
 */
export function cleanNumericEvidence(value: unknown, label: string, { fail: refuse }: RecordRules): NumericEvidence {
  const entries = isRecord(value) ? Object.entries(value) : refuse(`${label} is invalid`)
  // At most 16 names, each of up to 64 letters and digits with a lowercase first letter.
  // inputTokens passes, while input_tokens and Tokens do not.
  const areNamed = entries.length <= 16 && entries.every(([key]) => /^[a-z][A-Za-z0-9]{0,63}$/.test(key))
  if (!areNamed) refuse(`${label} keys are invalid`)
  // Zero is allowed. -1, 1.5, NaN, numeric strings and 2 ** 53 are refused.
  const areCounts = entries.every(([, number]) => Number.isSafeInteger(number) && (number as number) >= 0)
  return areCounts ? (Object.fromEntries(entries) as NumericEvidence) : refuse(`${label} values are invalid`)
}

/**
 * Holds a digest of the event and a few counts, not the event's content.
 */
export function cleanLateEvidence(value: unknown): LateEventEvidence {
  const keys = ['lateEventId', 'goalRevision', 'reason', 'eventDigest', 'numericEvidence', 'occurredAt'] as const
  const late = exact(value, keys, 'late event evidence')
  return deepFreeze({
    lateEventId: text(late.lateEventId, 128, 'late event id'),
    goalRevision: integer(late.goalRevision, 'late event goal revision', 1),
    reason: oneOf(late.reason, LATE_REASONS, 'late event reason'),
    eventDigest: hex64(late.eventDigest, 'late event digest'),
    numericEvidence: cleanNumericEvidence(late.numericEvidence, 'late numeric evidence', rules),
    occurredAt: integer(late.occurredAt, 'late event time'),
  })
}

/**
 * Accepts an empty list and keeps order and duplicates. The 256 passed to text limits one
 * reference, while MAX_REFERENCES limits how many there are.
 */
function readReferences(value: unknown, name: string): readonly string[] {
  if (!Array.isArray(value) || value.length > MAX_REFERENCES) return fail(`${name} is invalid`)
  return value.map((reference) => text(reference, 256, name))
}

/**
 * The three lists must be present even when nothing in them was invalidated; the plan and the
 * clarification are named only if there was one.
 */
function readInvalidated(value: unknown): GoalRevisionTransition['invalidated'] {
  const lists = ['grantRefs', 'actionIntentRefs', 'itemIds'] as const
  const invalidated = exact(value, lists, 'invalidated goal state', ['planRevision', 'clarificationRef'])
  return {
    grantRefs: readReferences(invalidated.grantRefs, 'grantRefs'),
    actionIntentRefs: readReferences(invalidated.actionIntentRefs, 'actionIntentRefs'),
    itemIds: readReferences(invalidated.itemIds, 'itemIds'),
    ...whenGiven(invalidated, 'planRevision', (revision) => integer(revision, 'invalidated plan revision', 1)),
    ...whenGiven(invalidated, 'clarificationRef', (id) => text(id, 128, 'invalidated clarification reference')),
  }
}

export function cleanGoalRevisionTransition(value: unknown): GoalRevisionTransition {
  const keys = ['schema', 'scope', 'supersededRevision', 'nextGoal', 'invalidated'] as const
  const lastKeys = ['preservedExecutionTruthRefs', 'requiresAbort', 'transitionedAt'] as const
  const transition = exact(value, [...keys, ...lastKeys], 'goal revision transition')
  // requiresAbort has to be literally true, so a goal change cannot be recorded as one that lets
  // the old work go on.
  if (transition.schema !== TRANSITION_SCHEMA || transition.requiresAbort !== true) {
    return fail('goal revision transition schema is invalid')
  }
  const scope: RunScope = runScope(transition.scope)
  const supersededRevision = integer(transition.supersededRevision, 'superseded goal revision', 1)
  const nextGoal = readGoal(transition.nextGoal, 'next goal')
  // If revision 3 is superseded, the next goal must be revision 4. A repeated or skipped number is
  // refused.
  if (nextGoal.revision !== supersededRevision + 1) fail('next goal revision is not contiguous')
  const references = transition.preservedExecutionTruthRefs
  // The return also serves the type checker: a call to the destructured fail does not end the
  // branch for it, and references would stay unknown below.
  if (!Array.isArray(references) || references.length > MAX_REFERENCES) {
    return fail('preservedExecutionTruthRefs is invalid')
  }
  // A malformed reference throws from its own cleaner, with that cleaner's error code and not
  // TRANSITION_INVALID.
  const preservedExecutionTruthRefs = references.map(cleanExecutionReference)
  // Checked after cleaning, when the state is known to be one of the listed ones. prepared and
  // authorized are refused; committed, verified, failed and recovery-required may outlive the
  // goal.
  if (!preservedExecutionTruthRefs.every(isExecutionTruth)) {
    return fail('uncommitted execution intent cannot survive a goal revision')
  }
  return deepFreeze({
    schema: TRANSITION_SCHEMA,
    scope,
    supersededRevision,
    nextGoal,
    invalidated: readInvalidated(transition.invalidated),
    preservedExecutionTruthRefs,
    requiresAbort: true,
    transitionedAt: integer(transition.transitionedAt, 'goal revision time'),
  })
}

/**
 * Takes a cleaned transition, so that equal transitions give equal digests.
 */
export const transitionDigestOf = (transition: GoalRevisionTransition): string => digest(TRANSITION_SCHEMA, transition)
