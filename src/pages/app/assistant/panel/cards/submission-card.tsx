/*
 * Lets the user decide the fate of a message that no task has taken yet. While a task works, the
 * message can be queued or, if the run takes more, added to it; after the end it can be handled at
 * once. Taking it back and opening a new thread are offered in either case. Each button turns into
 * a call on `tasks` with the submission's id, and the card holds no state of its own.
 */
import type { ProjectedSubmission } from '#shared/bridge/assistant-projection.ts'
import { MAX_GOAL_SUMMARY_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { useSurface } from '../surface.ts'
import { DecisionButton, DecisionCard } from './decision.tsx'

/** A message that was sent while a task works: the user says what it is meant for. */
export function SubmissionCard({
  submission,
  isWorking,
  isInterrupted,
  takesMore,
}: {
  readonly submission: ProjectedSubmission
  /** False once the task has ended without it. */
  readonly isWorking: boolean
  readonly isInterrupted: boolean
  /** A run of the cloud service goes by what it was started with. */
  readonly takesMore: boolean
}) {
  const { tasks } = useSurface().assistant
  const { body, submissionId } = submission
  // A body of exactly the limit still fits. Length matters only for adding to the running task, so
  // the other ways stay open for a longer message.
  const isTooLong = codePointLength(body) > MAX_GOAL_SUMMARY_CODE_POINTS
  // An interruption decides the title before `isWorking` is looked at, but the buttons depend on
  // `isWorking` alone. Queueing is the primary action only when nothing can be added to the run.
  // Handling a message now takes two steps in order: it is put in the queue, and only if that
  // succeeds is the next task started.
  return (
    <DecisionCard
      title={
        isInterrupted
          ? '任务停在中途，这条消息怎么处理？'
          : isWorking
            ? '任务还在进行，这条消息怎么处理？'
            : '任务已经结束，这条消息还没有处理'
      }
      actions={
        <>
          <DecisionButton variant="quiet" label="撤回" decide={() => tasks.changeQueue(submissionId, 'cancel')} />
          <i />
          <DecisionButton label="新建对话" decide={() => tasks.choose(submissionId, 'new-thread')} />
          {isWorking ? (
            <>
              <DecisionButton
                variant={takesMore ? 'secondary' : 'primary'}
                label="排队"
                decide={() => tasks.choose(submissionId, 'queued-task')}
              />
              {takesMore && (
                <DecisionButton
                  variant="primary"
                  label="补充给当前任务"
                  disabled={isTooLong}
                  decide={() => tasks.choose(submissionId, 'steer')}
                />
              )}
            </>
          ) : (
            <DecisionButton
              variant="primary"
              label="现在处理"
              decide={async () => (await tasks.choose(submissionId, 'queued-task')) && tasks.startNext()}
            />
          )}
        </>
      }
    >
      <blockquote>{body}</blockquote>
      {isWorking && takesMore && isTooLong && (
        <p className="chat-card-hint">超过 2,000 字的消息不能补充给进行中的任务，可以排队或新建对话。</p>
      )}
    </DecisionCard>
  )
}
