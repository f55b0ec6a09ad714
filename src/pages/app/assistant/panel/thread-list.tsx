/*
 * Lists the threads of the current canvas, active ones before archived ones, and opens the one
 * that is clicked. The menu of a row does not act by itself: it reports a kind to the list, which
 * holds the state of a single dialog and mounts it with that kind and thread. The threads come
 * from the store's `canvas`, while the marks for the shown thread and for unread replies come from
 * members of their own.
 */
import { Archive, CopyPlus, PencilLine, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ThreadSummary } from '#shared/bridge/assistant-projection.ts'
import { UP_AND_DOWN, walkFocus } from '#pages/ui/focus.ts'
import type { MenuItem } from '#pages/ui/menu.tsx'
import { Spinner } from '#pages/ui/progress.tsx'
import { describeTime } from '../../library/entries.ts'
import { RowWithMenu } from '../../sidebar/row-menu.tsx'
import { useMember, useSurface } from './surface.ts'
import { ThreadDialog, type ThreadDialogKind } from './thread-dialogs.tsx'

/**
 * The selector has to match the class of the button in `ThreadRow`; otherwise the key handling
 * finds no rows to walk through.
 */
const WALK = { steps: UP_AND_DOWN, items: '.chat-thread-open', stops: true }

export function ThreadList({ onChosen }: { readonly onChosen?: () => void }) {
  const canvas = useMember('canvas')
  // Keeps the thread as it was when the menu entry was chosen, so the dialog neither changes nor
  // vanishes when the list is updated under it.
  const [dialog, setDialog] = useState<{ readonly kind: ThreadDialogKind; readonly thread: ThreadSummary } | null>(null)
  // Without a canvas the list is empty, and the sentence for no threads is shown.
  const threads = canvas?.threads ?? []
  const active = threads.filter(({ state }) => state === 'active')
  const archived = threads.filter(({ state }) => state === 'archived')
  const row = (thread: ThreadSummary) => (
    <ThreadRow
      key={thread.threadId}
      thread={thread}
      onChosen={onChosen}
      onDialog={(kind) => setDialog({ kind, thread })}
    />
  )
  return (
    <div className="chat-threads" onKeyDown={(event) => void walkFocus(event, WALK)}>
      {active.length === 0 && <p>这张画布还没有对话。</p>}
      <ul>{active.map(row)}</ul>
      {archived.length > 0 && (
        <>
          <h3>已归档</h3>
          <ul>{archived.map(row)}</ul>
        </>
      )}
      {!!canvas?.unreadableThreadCount && (
        <p>有 {canvas.unreadableThreadCount} 个对话暂时无法读取，其他对话不受影响。</p>
      )}
      {dialog && <ThreadDialog {...dialog} onClose={() => setDialog(null)} />}
    </div>
  )
}

interface ThreadRowProps {
  readonly thread: ThreadSummary
  readonly onChosen: (() => void) | undefined
  readonly onDialog: (kind: ThreadDialogKind) => void
}

function ThreadRow({ thread, onChosen, onDialog }: ThreadRowProps) {
  const { assistant, copyTargets } = useSurface()
  const shown = useMember('threadId')
  const unread = useMember('unread')
  const { activeRunId, state, threadId, title, updatedAt } = thread
  const copy = { label: '复制到其他画布…', icon: CopyPlus, onSelect: () => onDialog('copy') }
  // Asked again on each render, so the entry for copying follows the targets there are at that
  // time. Without a target, an archived thread has an empty menu.
  const canBeCopied = copyTargets().length > 0
  // An archived thread stays as it is.
  const items: MenuItem[] =
    state === 'active'
      ? [
          { label: '重命名', icon: PencilLine, onSelect: () => onDialog('rename') },
          ...(canBeCopied ? [copy] : []),
          { label: '归档', icon: Archive, onSelect: () => onDialog('archive') },
          { label: '删除', icon: Trash2, danger: true, startsSection: true, onSelect: () => onDialog('delete') },
        ]
      : canBeCopied
        ? [copy]
        : []

  // `onChosen` is called right after the request to open, without waiting for a result.
  function open(): void {
    assistant.conversation.openThread(threadId)
    onChosen?.()
  }

  // An active run goes before the unread mark, and that before the time: a thread that is both
  // running and unread shows just the spinner.
  return (
    <li>
      <RowWithMenu className="chat-thread" name={title} items={items}>
        <button
          type="button"
          className="chat-thread-open"
          aria-current={threadId === shown || undefined}
          title={title}
          onClick={open}
        >
          <span className="ui-ellipsis">{title}</span>
          {activeRunId ? (
            <Spinner />
          ) : unread.has(threadId) ? (
            <i aria-label="有新回复" />
          ) : (
            <small>{describeTime(updatedAt)}</small>
          )}
        </button>
      </RowWithMenu>
    </li>
  )
}
