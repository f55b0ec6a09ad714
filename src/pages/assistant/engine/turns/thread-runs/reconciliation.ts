/*
 * Brings a run that was left open to a state that fits what was stored, when it is loaded again.
 * Ended runs pass through; answers are checked against the persisted message and moves against
 * receipt and canvas. Whether anything changed is told by object identity, so each path must
 * return the given run itself when it has nothing to do.
 */
import { settleForRecovery } from '#shared/canvas/assistant/thread-runs/run-changes.ts'
import { hasEnded } from '#shared/canvas/assistant/thread-runs/run-rules.ts'
import { finalAnswers } from '#shared/canvas/assistant/thread-runs/streams.ts'
import type { ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cancelOpenStreams, settleFinalAnswer } from './answers.ts'
import { reconcileMoveRun, runMatchesScope, type RunSurroundings } from './moves.ts'

/** An answer as the conversation has stored it. */
export interface PersistedAnswer {
  readonly runId: string
  readonly contentDigest: string
  readonly body: string
}

export interface ReconciledRun {
  readonly status: 'observed' | 'reconciled'
  readonly changed: boolean
  readonly run: ThreadKernelRun
}

export interface LoadedRunFacts extends RunSurroundings {
  readonly persistedAnswer: PersistedAnswer | null
}

function reconcileAnswer(run: ThreadKernelRun, facts: LoadedRunFacts): ThreadKernelRun {
  const { now, persistedAnswer } = facts
  // The streams are closed before the run is settled, because cancelOpenStreams leaves an ended
  // run alone and would skip them afterwards.
  const interrupt = (reason: string) => settleForRecovery(cancelOpenStreams(run, { now, reason }), now, reason)
  if (!runMatchesScope(run, facts)) return interrupt('scope-mismatch')
  // A run that waits for the user's reply is not interrupted, though its stream may still be open.
  if (run.status === 'waiting-clarification' && run.clarification?.status === 'waiting') return run
  const [answer, ...others] = finalAnswers(run.visibleStreams)
  if (!answer || others.length > 0) return interrupt('answer-stream-interrupted')
  // Run id and digest must both match before the text itself is compared; a null answer fails at
  // the first test.
  const isStored = persistedAnswer?.runId === run.runId && persistedAnswer.contentDigest === answer.contentDigest
  const settled = isStored && settleFinalAnswer(run, { now, persistedMessageText: persistedAnswer.body })
  return settled && settled.status === 'succeeded' ? settled.run : interrupt('final-message-missing')
}

/** Looks again at a run that was left open, as when its canvas is opened. */
export function reconcileRunOnLoad(run: ThreadKernelRun, facts: LoadedRunFacts): ReconciledRun {
  const reconcile = () => {
    if (hasEnded(run.status)) return run
    if (run.kind === 'bounded-assistant-task') return reconcileAnswer(run, facts)
    // Other open states, such as 'created', are only observed on load.
    return isOneOf(run.status, ['waiting-confirmation', 'executing', 'verifying']) ? reconcileMoveRun(run, facts) : run
  }
  const next = reconcile()
  const changed = next !== run
  return { status: changed ? 'reconciled' : 'observed', changed, run: next }
}
