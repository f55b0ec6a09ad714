/*
 * Shows the context menu while the store is in context mode and carries out the chosen entry. The
 * entries come from getActions, get icons and shortcuts from one table, and go to onAction with
 * the target and world point of the opening. While the answer is awaited the entry is busy; then
 * the menu closes, or stays open with the error. The focus goes back to the canvas after Escape, a
 * canceled action or an entry that does not place it itself.
 */
import {
  ClipboardPaste,
  Copy,
  Download,
  FileSpreadsheet,
  FileText,
  FolderSearch,
  Frame,
  Image,
  Images,
  LayoutGrid,
  type LucideIcon,
  Maximize2,
  MessageSquarePlus,
  Pencil,
  Redo2,
  Scan,
  Split,
  TextCursorInput,
  Trash2,
  Undo2,
  Unlink,
  Upload,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import type { Point } from '#shared/canvas/types.ts'
import { useStore } from '#pages/ui/use-store.ts'
import type { PointerTarget } from '../../engine/ports.ts'
import { ACTION_FAILED, actionError, type ActionResult } from '../../core/action-result.ts'
import type { NodeActionId } from './node-action-flags.ts'
import type { PointerMenuSnapshot, PointerMenuStore } from '../../core/pointer-menu-store.ts'
import { PointerMenu, type PointerMenuAction } from '#pages/ui/pointer-menu.tsx'

export interface CanvasContextMenuProps {
  readonly store: PointerMenuStore
  readonly getActions: (target: PointerTarget) => readonly PointerMenuAction[]
  readonly onAction: (actionId: string, target: PointerTarget, originWorld: Point) => Promise<ActionResult>
  readonly onRequestCanvasFocus: () => void
}

interface Look {
  readonly icon: LucideIcon
  readonly shortcut?: string
  /** The entry puts the focus somewhere itself. */
  readonly movesFocus?: true
}

/**
 * The satisfies clause demands a look for every NodeActionId, while the wider declared type lets
 * any action id be looked up.
 */
const LOOKS: Readonly<Record<string, Look>> = {
  'split-images': { icon: Split },
  'split-image-one': { icon: Image },
  'split-image-all': { icon: Images },
  'show-resource': { icon: FolderSearch, movesFocus: true },
  'upload-files': { icon: Upload },
  'blank-design': { icon: Frame, movesFocus: true },
  paste: { icon: ClipboardPaste, shortcut: 'Ctrl+V' },
  undo: { icon: Undo2, shortcut: 'Ctrl+Z' },
  redo: { icon: Redo2, shortcut: 'Ctrl+Y' },
  arrange: { icon: LayoutGrid },
  fit: { icon: Scan },
  'edit-node': { icon: Pencil, shortcut: 'F2', movesFocus: true },
  'table-fullscreen': { icon: Maximize2, movesFocus: true },
  'export-csv': { icon: FileSpreadsheet },
  'export-markdown': { icon: FileText },
  'video-fullscreen': { icon: Maximize2, movesFocus: true },
  rename: { icon: TextCursorInput, movesFocus: true },
  copy: { icon: Copy, shortcut: 'Ctrl+C' },
  'save-as': { icon: Download },
  'add-reference': { icon: MessageSquarePlus, movesFocus: true },
  delete: { icon: Trash2, shortcut: 'Delete' },
  'delete-edge': { icon: Unlink, shortcut: 'Delete' },
} satisfies Record<NodeActionId, Look>

/**
 * The action's own fields win over its look, and busy over both. Children are dressed the same
 * way, so a nested entry can show that it is running.
 */
const dressed = (action: PointerMenuAction, busyId: string): PointerMenuAction => ({
  ...LOOKS[action.id],
  ...action,
  busy: action.id === busyId,
  children: action.children?.map((child) => dressed(child, busyId)),
})

export function CanvasContextMenu(props: CanvasContextMenuProps) {
  const menu = useStore(props.store)
  // The revision as key mounts a fresh menu for each opening, so the entries, error and busy state
  // of the last one do not carry over.
  return menu.mode === 'context' && <OpenContextMenu key={menu.revision} menu={menu} {...props} />
}

function OpenContextMenu(
  props: CanvasContextMenuProps & { readonly menu: Extract<PointerMenuSnapshot, { mode: 'context' }> },
) {
  const { menu, store, onRequestCanvasFocus } = props
  // Read once per opening, so the entries stay the same while the menu is up.
  const [actions] = useState(() => props.getActions(menu.target))
  const [{ busyId, error }, setRequest] = useState({ busyId: '', error: '' })

  useEffect(() => {
    // With nothing to offer, the menu closes itself, but only after the render, as a store should
    // not change during one.
    if (actions.length > 0) return
    store.close()
    onRequestCanvasFocus()
  }, [actions, store, onRequestCanvasFocus])

  async function run(actionId: string): Promise<void> {
    if (busyId) return
    setRequest({ busyId: actionId, error: '' })
    const result = await props
      .onAction(actionId, menu.target, menu.originWorld)
      .catch((failure: unknown) => actionError(failure))
    // The menu may have been opened again during the wait; a late answer must not close the newer
    // one or move the focus.
    if (store.getSnapshot().revision !== menu.revision) return
    if (result.status === 'error') return setRequest({ busyId: '', error: result.message || ACTION_FAILED })
    store.close()
    // A canceled rename returns the focus, a successful one leaves it where the entry put it.
    if (result.status === 'canceled' || !LOOKS[actionId]?.movesFocus) onRequestCanvasFocus()
  }

  if (actions.length === 0) return null
  return (
    <PointerMenu
      actions={actions.map((action) => dressed(action, busyId))}
      anchor={menu.originLocal}
      boundary={menu.boundary}
      ariaLabel="画布操作"
      className="canvas-v3-context-menu"
      dataAttributes={{ 'data-canvas-v3-context-menu': 'true' }}
      errorMessage={error}
      onAction={(actionId) => void run(actionId)}
      onDismiss={(reason) => store.close() && reason === 'escape' && onRequestCanvasFocus()}
    />
  )
}
