import { FolderOpen, Frame, PencilLine, Trash2 } from 'lucide-react'
import { Button } from '../../ui/button.tsx'
import type { MenuItem } from '../../ui/menu.tsx'
import { Waiting } from '../../ui/progress.tsx'
import { useStore } from '../../ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { type CanvasEntry, describeTime } from '../library/entries.ts'
import type { Project } from '../library/library.ts'
import { RowWithMenu } from './row-menu.tsx'

export function CanvasList({
  status,
  entries,
}: {
  readonly status: Project['status']
  readonly entries: readonly CanvasEntry[]
}) {
  const { shown } = useStore(useApp().stage)
  if (status === 'loading') return <Waiting>正在读取画布…</Waiting>
  if (status === 'ready' && entries.length === 0) return <p className="sidebar-hint">还没有画布。</p>
  return entries.map((entry) => (
    <CanvasRow key={entry.scopeKey} entry={entry} isShown={entry.scopeKey === shown?.scopeKey} />
  ))
}

function bringIntoView(row: HTMLElement | null): void {
  row?.scrollIntoView({ block: 'nearest' })
}

function CanvasRow({ entry, isShown }: { readonly entry: CanvasEntry; readonly isShown: boolean }) {
  const { canvases, dialog } = useApp()
  const items: MenuItem[] = [
    { label: '重命名', icon: PencilLine, onSelect: () => dialog.set({ kind: 'rename', entry }) },
    ...(entry.kind === 'personal'
      ? [{ label: '在文件夹中显示', icon: FolderOpen, onSelect: () => canvases.showInFolder(entry.record.canvasId) }]
      : []),
    {
      label: '删除',
      icon: Trash2,
      danger: true,
      startsSection: true,
      onSelect: () => dialog.set({ kind: 'delete', entry }),
    },
  ]
  return (
    <RowWithMenu className="workflow-row" name={entry.title} items={items}>
      <button
        ref={isShown ? bringIntoView : undefined}
        type="button"
        className="workflow-item"
        title={entry.title}
        aria-current={isShown ? 'page' : undefined}
        onClick={() => void canvases.open(entry)}
      >
        <Frame aria-hidden />
        <span className="ui-ellipsis">{entry.title}</span>
        <small>{describeTime(entry.updatedAt)}</small>
      </button>
    </RowWithMenu>
  )
}

export function ListProblem({ error, onRetry }: { readonly error?: string; readonly onRetry: () => void }) {
  return (
    <div className="sidebar-problem" role="alert">
      <p>{error}</p>
      <Button size="small" onClick={onRetry}>
        重试
      </Button>
    </div>
  )
}
