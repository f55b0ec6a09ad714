/*
 * Renders the canvases of one place as rows that open them, and the box shown when a listing has a
 * problem. `CanvasList` settles the loading and empty cases first, then keeps a single row in the
 * Tab order while keys move the focus between rows; the focus event records the row, which moves
 * the tab stop along. Renaming, copying, exporting and deleting only set a dialog that carries the
 * entry.
 */
import { Copy, FolderOpen, Frame, PencilLine, Trash2, Upload } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { UP_AND_DOWN, walkFocus } from '#pages/ui/focus.ts'
import type { MenuItem } from '#pages/ui/menu.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { type CanvasEntry, describeTime, PERSONAL_SPACE_NAME } from '../library/entries.ts'
import type { Project } from '../library/library.ts'
import { useWork } from '../state/use-work.ts'
import { RowWithMenu } from './row-menu.tsx'

/**
 * The selector must match the class of the button in `CanvasRow`; the menu buttons beside it lack
 * that class and are not walked to.
 */
const ROW_WALK = { steps: UP_AND_DOWN, items: '.workflow-item', stops: true }

interface CanvasListProps {
  readonly status: Project['status']
  readonly entries: readonly CanvasEntry[]
  /** Off where a notice stands for a canvas that cannot be listed. */
  readonly tellsEmpty?: boolean
}

export function CanvasList({ status, entries, tellsEmpty = true }: CanvasListProps) {
  const { shown } = useStore(useApp().stage)
  const [focusedKey, setFocusedKey] = useState('')
  if (status === 'loading') return <Waiting>正在读取画布…</Waiting>
  // Only a finished listing may claim that there are no canvases. With another status, such as
  // missing, an empty list is drawn without the hint.
  if (status === 'ready' && entries.length === 0 && tellsEmpty) return <p className="sidebar-hint">还没有画布。</p>
  const entryOf = (key?: string) => entries.find(({ scopeKey }) => scopeKey === key)
  // The last focused row wins, then the shown canvas, then the first. With rows a, b and c and b
  // shown, b has the tab stop; focusing c moves it to c, and if c is deleted it falls back to b.
  const tabStop = entryOf(focusedKey) ?? entryOf(shown?.scopeKey) ?? entries[0]
  return (
    <ul onKeyDown={(event) => void walkFocus(event, ROW_WALK)}>
      {entries.map((entry) => (
        <li key={entry.scopeKey} onFocus={() => setFocusedKey(entry.scopeKey)}>
          <CanvasRow entry={entry} isShown={entry.scopeKey === shown?.scopeKey} tabIndex={entry === tabStop ? 0 : -1} />
        </li>
      ))}
    </ul>
  )
}

/**
 * Kept outside the component so that the ref stays the same between renders and scrolls when a row
 * becomes the shown one, not on each render. With 'nearest', a row already in view does not move.
 */
function bringIntoView(row: HTMLElement | null): void {
  row?.scrollIntoView({ block: 'nearest' })
}

interface CanvasRowProps {
  readonly entry: CanvasEntry
  readonly isShown: boolean
  readonly tabIndex: number
}

function CanvasRow({ entry, isShown, tabIndex }: CanvasRowProps) {
  const { canvases, dialog } = useApp()
  // Showing in a folder is added for personal canvases only, and the label for copying names the
  // other kind of place.
  const items: MenuItem[] = [
    { label: '重命名', icon: PencilLine, onSelect: () => dialog.set({ kind: 'rename', entry }) },
    ...(entry.kind === 'personal'
      ? [{ label: '在文件夹中显示', icon: FolderOpen, onSelect: () => canvases.showInFolder(entry.record.canvasId) }]
      : []),
    {
      label: entry.kind === 'personal' ? '复制到项目' : `复制到“${PERSONAL_SPACE_NAME}”`,
      icon: Copy,
      onSelect: () => dialog.set({ kind: 'copy', entry }),
    },
    { label: '导出', icon: Upload, onSelect: () => dialog.set({ kind: 'export', entry }) },
    {
      label: '删除',
      icon: Trash2,
      danger: true,
      startsSection: true,
      onSelect: () => dialog.set({ kind: 'delete', entry }),
    },
  ]
  // The same `tabIndex` goes to the row and its menu button, so both enter and leave the Tab order
  // together.
  return (
    <RowWithMenu className="workflow-row" name={entry.title} items={items} tabIndex={tabIndex}>
      <button
        ref={isShown ? bringIntoView : undefined}
        type="button"
        className="workflow-item"
        title={entry.title}
        tabIndex={tabIndex}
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

interface ListProblemProps {
  readonly error?: string
  readonly retry: () => Promise<unknown>
  /** A further way out. */
  readonly children?: ReactNode
}

export function ListProblem({ error, retry, children }: ListProblemProps) {
  // The retry goes through `run`, whose `busy` flag is handed to the button.
  const { busy, run } = useWork('')
  return (
    <div className="sidebar-problem" role="alert">
      <p>{error}</p>
      {children}
      <Button size="small" busy={busy} onClick={() => run(retry)}>
        重试
      </Button>
    </div>
  )
}
