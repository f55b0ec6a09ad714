/*
 * Renders the dialog for one action on a thread: renaming, copying to another canvas, archiving or
 * deleting. Each action runs through `useRequest` as a promise of a boolean: the dialog is busy
 * meanwhile, closes on true, and stays open with the conversation's `problem` on false. Archiving
 * and deleting share one confirmation and differ in their texts, the look of the button and the
 * method called.
 */
import { useId, useState } from 'react'
import type { ThreadSummary } from '#shared/bridge/assistant-projection.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { TextField } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { type CopyTarget, useMember, useSurface } from './surface.ts'

export type ThreadDialogKind = 'rename' | 'copy' | 'archive' | 'delete'

interface ThreadDialogProps {
  readonly kind: ThreadDialogKind
  readonly thread: ThreadSummary
  readonly onClose: () => void
}

const LONGEST_TITLE = 80

const QUESTIONS = {
  archive: {
    title: '归档这个对话？',
    text: '归档后仍然可以查看，但不能再继续、恢复或删除。',
    action: '归档',
  },
  delete: { title: '删除这个对话？', text: '会从列表中移除，不能恢复。画布上的内容不受影响。', action: '删除' },
} as const

export function ThreadDialog({ kind, thread, onClose }: ThreadDialogProps) {
  if (kind === 'rename') return <RenameThread thread={thread} onClose={onClose} />
  if (kind === 'copy') return <CopyThread thread={thread} onClose={onClose} />
  // After the two returns above, `kind` is narrowed to the keys of `QUESTIONS`. A new kind does
  // not compile here until it has a branch or a question.
  return <LeaveThread kind={kind} thread={thread} onClose={onClose} />
}

/** One request under a dialog, which stays open when it fails. */
function useRequest(onClose: () => void) {
  // This text belongs to the whole conversation and may stem from something else, so it is passed
  // on only after this dialog's own request has failed.
  const problem = useMember('problem')
  const [state, setState] = useState<'idle' | 'busy' | 'failed'>('idle')
  function run(request: () => Promise<boolean>): void {
    // Leaving `failed` also hides the text of the previous attempt. A request has to report
    // failure by resolving to false, since only a resolved value ends the busy state.
    setState('busy')
    void request().then((isDone) => (isDone ? onClose() : setState('failed')))
  }
  return { busy: state === 'busy', problem: state === 'failed' ? problem : '', run }
}

type OneThread = Omit<ThreadDialogProps, 'kind'>

function RenameThread({ thread, onClose }: OneThread) {
  const { tasks } = useSurface().assistant
  const { busy, problem, run } = useRequest(onClose)
  const [title, setTitle] = useState(thread.title)
  // The submit button is handed to the dialog apart from the form, so this id ties them together;
  // a click on it and Enter in the field both arrive at `onSubmit`.
  const formId = useId()
  return (
    <Dialog
      title="重命名对话"
      busy={busy}
      onClose={onClose}
      actions={
        <>
          <Button disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button variant="primary" type="submit" form={formId} busy={busy} disabled={title.trim() === ''}>
            重命名
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          run(() => tasks.rename(thread.threadId, title.trim()))
        }}
      >
        <TextField
          label="对话名称"
          data-autofocus
          value={title}
          maxLength={LONGEST_TITLE}
          error={problem}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setTitle(event.target.value)}
        />
      </form>
    </Dialog>
  )
}

function CopyThread({ thread, onClose }: OneThread) {
  const { assistant, copyTargets } = useSurface()
  const { busy, problem, run } = useRequest(onClose)
  // The function is passed, not called: React runs it once as the initializer, so the list stays
  // the same for as long as the dialog is mounted.
  const [targets] = useState(copyTargets)
  async function copyTo({ announce, scope }: CopyTarget): Promise<boolean> {
    const isDone = await assistant.tasks.copyTo(thread.threadId, scope)
    // Announced only after a successful copy; the returned true then closes the dialog.
    if (isDone) announce()
    return isDone
  }
  return (
    <Dialog
      title="复制到其他画布"
      description={`「${thread.title}」会复制到同一项目的另一张画布，原对话保持不变。`}
      busy={busy}
      onClose={onClose}
    >
      <ul className="chat-copy-targets">
        {targets.map((target) => (
          <li key={target.scope.canvasId}>
            <button type="button" className="ui-menu-item" disabled={busy} onClick={() => run(() => copyTo(target))}>
              <span className="ui-ellipsis">{target.title}</span>
            </button>
          </li>
        ))}
      </ul>
      {problem && <Notice tone="failure">{problem}</Notice>}
    </Dialog>
  )
}

function LeaveThread({ kind, thread, onClose }: OneThread & { readonly kind: 'archive' | 'delete' }) {
  const { tasks } = useSurface().assistant
  const { busy, problem, run } = useRequest(onClose)
  const { action, text, title } = QUESTIONS[kind]
  // The method is taken off `tasks` and called without it, so neither `archive` nor `remove` may
  // rely on `this`.
  const leave = kind === 'archive' ? tasks.archive : tasks.remove
  return (
    <Dialog
      title={title}
      description={`「${thread.title}」${text}`}
      busy={busy}
      onClose={onClose}
      actions={
        <>
          <Button data-autofocus disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button
            variant={kind === 'delete' ? 'danger' : 'primary'}
            busy={busy}
            onClick={() => run(() => leave(thread.threadId))}
          >
            {action}
          </Button>
        </>
      }
    >
      {thread.activeRunId && <Notice tone="warning">这个对话里的任务还在进行，会先停止；排队的任务也会取消。</Notice>}
      {problem && <Notice tone="failure">{problem}</Notice>}
    </Dialog>
  )
}
