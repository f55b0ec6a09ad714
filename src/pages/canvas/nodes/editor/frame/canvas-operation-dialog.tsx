/*
 * Renders a modal dialog into the document body, with a title bar, a body and, when `actions` is
 * given, a footer. While `busy` is set, neither Escape nor the close button calls `onClose`;
 * buttons passed in `actions` have to be disabled by the caller. A press on the bare backdrop does
 * not close the dialog, and its default is prevented so that it does not pull focus out of the
 * panel.
 */
import { X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from '../../../../ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '../../../../ui/class-names.ts'
import { keepTabInside, useFocusWhileOpen } from '../../../../ui/focus.ts'
import '../../../../ui/dialog.css'

export interface CanvasOperationDialogProps {
  readonly title: string
  readonly busy?: boolean
  readonly onClose: () => void
  /** The buttons of the footer. */
  readonly actions?: ReactNode
  readonly children: ReactNode
}

export function CanvasOperationDialog({ title, busy = false, onClose, actions, children }: CanvasOperationDialogProps) {
  const panel = useRef<HTMLDivElement>(null)
  useFocusWhileOpen(panel)

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // React events bubble along the component tree even out of a portal, so without this a key
    // typed here would also reach handlers on the components around the dialog.
    event.stopPropagation()
    if (event.key === 'Escape' && !busy) onClose()
    keepTabInside(event)
  }

  return createPortal(
    <div
      className="ui-dialog-backdrop"
      {...IGNORE_CANVAS_GESTURE}
      onMouseDown={(event) => event.target === event.currentTarget && event.preventDefault()}
    >
      <div
        ref={panel}
        className="ui-dialog"
        style={{ width: 440 }}
        role="dialog"
        aria-modal
        aria-label={title}
        aria-busy={busy}
        tabIndex={-1}
        onKeyDown={onKeyDown}
      >
        <header>
          <h2>{title}</h2>
          <IconButton icon={X} label="关闭提示" size="small" disabled={busy} onClick={onClose} />
        </header>
        <div className="ui-dialog-body">{children}</div>
        {actions && <footer>{actions}</footer>}
      </div>
    </div>,
    document.body,
  )
}
