/*
 * Closes the answer side of a run: open streams are canceled when a run is cut off, and a finished
 * answer is settled against the text that the conversation stored. Both functions return a run and
 * leave the given one unmodified. Reconciliation tries to settle first and falls back to canceling
 * the streams.
 */
import { appendRunEvent, settleRun, timeOfChange } from '#shared/canvas/assistant/thread-runs/run-changes.ts'
import { because, RUN_ID_PATTERN } from '#shared/canvas/assistant/thread-runs/run-fields.ts'
import { hasEnded } from '#shared/canvas/assistant/thread-runs/run-rules.ts'
import { finalAnswers } from '#shared/canvas/assistant/thread-runs/streams.ts'
import type { ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import { matches } from '#shared/kit/records.ts'

/** What a run was still saying ends here; the reason says why. */
export function cancelOpenStreams(
  run: ThreadKernelRun,
  { now, reason }: { readonly reason: string; readonly now?: number | undefined },
): ThreadKernelRun {
  if (hasEnded(run.status)) return run
  if (!matches(reason, RUN_ID_PATTERN)) return because('stream-cancel-reason-invalid')()
  // Handing back the same object matters, since reconciliation compares runs by identity to see
  // whether anything changed.
  if (!run.visibleStreams?.some(({ status }) => status === 'open')) return run
  // One time is taken for the streams, the checkpoint and the event, so all three agree.
  const updatedAt = timeOfChange(run, now)
  const { providerStreamCheckpoint: checkpoint, visibleStreams } = run
  const closed: ThreadKernelRun = {
    ...run,
    visibleStreams: visibleStreams.map((stream) =>
      stream.status === 'open' ? { ...stream, status: 'canceled', updatedAt } : stream,
    ),
    // The cloud's streams always stand as the point does that they were read up to.
    ...(checkpoint?.status === 'open' && {
      providerStreamCheckpoint: { ...checkpoint, status: 'canceled', terminalCode: reason, updatedAt },
    }),
  }
  return appendRunEvent(closed, 'stream-canceled', updatedAt, { reasonCode: reason })
}

export type SettledAnswer =
  | { readonly status: 'succeeded'; readonly run: ThreadKernelRun }
  | {
      readonly status: 'rejected'
      readonly run: ThreadKernelRun
      readonly reasonCode: 'stream-final-mismatch' | 'stream-after-terminal'
    }

/** An answer has been given once the conversation holds the very text that was shown. */
export function settleFinalAnswer(
  run: ThreadKernelRun,
  { now, persistedMessageText }: { readonly persistedMessageText: string; readonly now?: number | undefined },
): SettledAnswer {
  // Exactly one final answer may exist, and its text must equal the stored one strictly: '雨夜'
  // shown and '雨' stored is a mismatch.
  const [answer, ...others] = finalAnswers(run.visibleStreams)
  if (!answer || others.length > 0 || answer.text !== persistedMessageText) {
    return { status: 'rejected', run, reasonCode: 'stream-final-mismatch' }
  }
  // Settling twice with the same text is harmless: the run returns as it is, with no second event.
  // The text is compared before this, so another text is rejected even for a succeeded run.
  if (run.status === 'succeeded') return { status: 'succeeded', run }
  if (hasEnded(run.status)) return { status: 'rejected', run, reasonCode: 'stream-after-terminal' }
  if (run.kind !== 'bounded-assistant-task') {
    return { status: 'rejected', run, reasonCode: 'stream-final-mismatch' }
  }
  const reasonCode = 'answer-persisted'
  // The length counts UTF-16 units, so '雨夜' is recorded as 2.
  const numericEvidence = { answerCharacters: answer.text.length }
  const answered = appendRunEvent(run, 'run-succeeded', now, { reasonCode, numericEvidence })
  return { status: 'succeeded', run: settleRun(answered, 'succeeded', { now, reasonCode }) }
}
