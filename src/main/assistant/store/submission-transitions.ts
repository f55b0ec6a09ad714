/*
 * Decides what one lifecycle step does to a submission and to its thread's queue. A table holds,
 * for each transition, the states and classifications it may start from, the state it leads to and
 * its effect on the queue. takeTransition checks the table, then builds new values and leaves its
 * arguments untouched; storing them is up to the caller.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { SubmissionClassification, SubmissionState } from '#shared/assistant/runtime/thread-terms.ts'
import { threadStoreError } from '../records/threads/fields.ts'
import type { AssistantSubmission, AssistantThread } from '../records/threads/types.ts'
import type { SubmissionTransition } from './types.ts'

/**
 * Both lists must match, and fits as well where it is given, before the step is allowed.
 */
interface Rule {
  readonly from: readonly SubmissionState[]
  readonly classified: readonly SubmissionClassification[]
  readonly to: SubmissionState
  /** Kept unless given. */
  readonly as?: SubmissionClassification
  /**
   * 'append' moves the id to the end, 'leave' takes it out, and without a value the queue stays as
   * it is.
   */
  readonly queue?: 'append' | 'leave'
  readonly fits?: (submission: AssistantSubmission, thread: AssistantThread) => boolean
}

export interface TransitionTargets {
  readonly targetRunId?: string
  readonly targetThreadId?: string
}

/**
 * Used by cancel, which restricts by state and not by classification.
 */
const ANY = ['pending', 'steer', 'queued-task', 'new-thread'] as const
/**
 * The classifications that take effect at once and hold no place in the queue.
 */
const CHOICES = ['steer', 'new-thread'] as const

/**
 * False for an empty queue, whose first entry is undefined.
 */
const isHead = ({ submissionId }: AssistantSubmission, { queueOrder }: AssistantThread) =>
  queueOrder[0] === submissionId
/**
 * The first test is needed because a submission without a target and a thread without an active
 * run would otherwise count as equal.
 */
const aimsAtActiveRun = ({ targetRunId }: AssistantSubmission, { activeRunId }: AssistantThread) =>
  targetRunId !== undefined && targetRunId === activeRunId

/** A choice that was interrupted while it took effect may be begun again. */
const RULES: Readonly<Record<SubmissionTransition, Rule>> = {
  'choose-queue': {
    from: ['received', 'waiting-choice'],
    classified: ['pending', 'queued-task'],
    to: 'queued',
    as: 'queued-task',
    queue: 'append',
  },
  'choose-steer': {
    from: ['received', 'waiting-choice'],
    classified: ['pending', 'steer'],
    to: 'waiting-choice',
    as: 'steer',
  },
  'choose-new-thread': {
    from: ['received', 'waiting-choice'],
    classified: ['pending', 'new-thread'],
    to: 'waiting-choice',
    as: 'new-thread',
  },
  'begin-steer': {
    from: ['waiting-choice', 'starting'],
    classified: ['pending', 'steer'],
    to: 'starting',
    as: 'steer',
    fits: aimsAtActiveRun,
  },
  'retry-steer': { from: ['starting'], classified: ['steer'], to: 'waiting-choice', as: 'pending' },
  'begin-new-thread': {
    from: ['waiting-choice', 'starting'],
    classified: ['pending', 'new-thread'],
    to: 'starting',
    as: 'new-thread',
  },
  'retry-choice': { from: ['starting'], classified: ['new-thread'], to: 'waiting-choice', as: 'pending' },
  'complete-choice': { from: ['starting'], classified: CHOICES, to: 'consumed' },
  'abort-choice': { from: ['starting'], classified: CHOICES, to: 'canceled' },
  'begin-consume': {
    from: ['queued'],
    classified: ['queued-task'],
    to: 'starting',
    // Starting leaves the id at the head, so the next task cannot overtake it; complete-consume
    // takes it out.
    fits: (submission, thread) => isHead(submission, thread) && thread.activeRunId === undefined,
  },
  'complete-consume': {
    from: ['starting'],
    classified: ['queued-task'],
    to: 'consumed',
    queue: 'leave',
    // By now the thread must have the submission's own target run as its active run, which ties
    // the consumed task to the run that took it.
    fits: (submission, thread) => isHead(submission, thread) && aimsAtActiveRun(submission, thread),
  },
  cancel: {
    from: ['received', 'waiting-choice', 'queued', 'starting'],
    classified: ANY,
    to: 'canceled',
    queue: 'leave',
    // A queued task that cannot start would otherwise hold up the queue for ever.
    fits: ({ state, classification }, { activeRunId }) =>
      state !== 'starting' || (classification === 'queued-task' && activeRunId === undefined),
  },
}

export const SUBMISSION_TRANSITIONS = Object.freeze(Object.keys(RULES) as SubmissionTransition[])

/** The submission after one step, and the whole queue with it. */
export function takeTransition(
  submission: AssistantSubmission,
  thread: AssistantThread,
  transition: SubmissionTransition,
  targets: TransitionTargets,
  now: number,
): { readonly submission: AssistantSubmission; readonly queueOrder: readonly string[] } {
  const { from, classified, to, as: classification, queue, fits } = RULES[transition]
  // The stored submission is tested, not the targets of this call. For begin-steer, targetRunId
  // must therefore have been stored by an earlier step.
  const applies = from.includes(submission.state) && classified.includes(submission.classification)
  if (!applies || (fits && !fits(submission, thread))) {
    throw threadStoreError('LIFECYCLE_CONFLICT', `submission cannot take the transition ${transition}`)
  }
  // The old position is dropped, because the step may change the order; the returned queueOrder
  // tells the place.
  const { queuePosition: _place, ...rest } = submission
  // Filtering before appending keeps an id from standing in the queue twice.
  const others = thread.queueOrder.filter((id) => id !== submission.submissionId)
  // With the queue a, b, choose-queue on c gives a, b, c, and complete-consume on a then gives b,
  // c. Targets replace stored ones only where they are given, and a rule without a classification
  // keeps the old one.
  return deepFreeze({
    submission: { ...rest, ...(classification && { classification }), ...targets, state: to, updatedAt: now },
    queueOrder: queue === 'append' ? [...others, submission.submissionId] : queue ? others : thread.queueOrder,
  })
}
