/*
 * Shows the submissions waiting in a thread and lets the user reorder, withdraw or start them.
 * Nothing is changed locally: each button calls tasks, and the list follows the thread it is
 * given.
 */
import { ArrowDown, ArrowUp, ListOrdered, X } from 'lucide-react'
import type { OpenThread, ProjectedSubmission } from '#shared/bridge/assistant-projection.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { useSurface } from './surface.ts'

/**
 * queueOrder decides both membership and order. An id with no matching submission is skipped:
 * order b, x, a with only a and b known gives b, a.
 */
export function queuedOf({ queueOrder, submissions }: OpenThread): readonly ProjectedSubmission[] {
  return queueOrder.flatMap((id) => submissions.find(({ submissionId }) => submissionId === id) ?? [])
}

export function QueueList({ thread }: { readonly thread: OpenThread }) {
  const { tasks } = useSurface().assistant
  const queued = queuedOf(thread)
  if (queued.length === 0) return null
  // Starting by hand is offered only while no run is active. A submission already starting can no
  // longer be moved, but can still be withdrawn. The ends are judged by the filtered list, so
  // skipped ids do not count.
  return (
    <section className="chat-queue" aria-label="排队的任务">
      <header>
        <ListOrdered aria-hidden />
        <h3>排队 {queued.length}</h3>
        {!thread.activeRunId && (
          <Button size="small" onClick={() => void tasks.startNext()}>
            开始下一个
          </Button>
        )}
      </header>
      <ol>
        {queued.map(({ body, state, submissionId }, index) => (
          <li key={submissionId}>
            <span className="ui-ellipsis" title={body.slice(0, 400)}>
              {body}
            </span>
            <IconButton
              size="small"
              icon={ArrowUp}
              label="上移"
              disabled={index === 0 || state === 'starting'}
              onClick={() => void tasks.changeQueue(submissionId, 'move-up')}
            />
            <IconButton
              size="small"
              icon={ArrowDown}
              label="下移"
              disabled={index === queued.length - 1 || state === 'starting'}
              onClick={() => void tasks.changeQueue(submissionId, 'move-down')}
            />
            <IconButton
              size="small"
              icon={X}
              label="撤回"
              onClick={() => void tasks.changeQueue(submissionId, 'cancel')}
            />
          </li>
        ))}
      </ol>
    </section>
  )
}
