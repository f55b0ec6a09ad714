import { X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useId, useRef } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './button.tsx'
import { classNames, IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { keepTabInside, useFocusRescue, useFocusWhileOpen } from './focus.ts'
import './dialog.css'

export interface DialogProps {
  readonly title: string
  readonly description?: ReactNode
  /** Without it the dialog cannot be dismissed: while work runs, or where a choice must be made. */
  readonly onClose?: () => void
  readonly closeLabel?: string
  /** The close button stays, but neither it nor Escape acts. */
  readonly busy?: boolean
  /** The buttons, the main one last. Give `data-autofocus` to what should have the focus first. */
  readonly actions?: ReactNode
  readonly width?: number
  readonly className?: string
  readonly children?: ReactNode
}

/** A modal dialog. A click beside it does not close it, so nothing typed is lost by accident. */
export function Dialog(props: DialogProps) {
  const { title, description, onClose, closeLabel = '关闭', busy, actions, width = 440, className, children } = props
  const panel = useRef<HTMLDivElement>(null)
  const titleId = useId()
  useFocusWhileOpen(panel)
  useFocusRescue(panel)

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // The canvas's shortcuts must not act behind the dialog.
    event.stopPropagation()
    if (event.key === 'Escape' && !busy && !event.nativeEvent.isComposing && onClose) {
      // A field that saves when it is left is left now: once it is gone, it hears of nothing.
      panel.current?.focus()
      onClose()
    }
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
        className={classNames('ui-dialog', className)}
        style={{ width }}
        role="dialog"
        aria-modal
        aria-labelledby={titleId}
        aria-busy={busy}
        tabIndex={-1}
        onKeyDown={onKeyDown}
      >
        <header>
          <h2 id={titleId}>{title}</h2>
          {onClose && <IconButton icon={X} label={closeLabel} size="small" disabled={busy} onClick={onClose} />}
        </header>
        <div className="ui-dialog-body">
          {description && <p className="ui-dialog-description">{description}</p>}
          {children}
        </div>
        {actions && <footer>{actions}</footer>}
      </div>
    </div>,
    document.body,
  )
}
