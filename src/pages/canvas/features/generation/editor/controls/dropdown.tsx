import { ChevronDown } from 'lucide-react'
import {
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
} from 'react'
import { useDropdownPlacement } from './use-dropdown-placement.ts'
import './controls.css'

export interface OpenState {
  /** False while the node takes no edits. */
  readonly active: boolean
  readonly open: boolean
  readonly onOpenChange: (open: boolean) => void
}

export interface DropdownProps extends OpenState {
  readonly label: string
  readonly text: string
  readonly icon: ReactNode
  readonly popup: 'listbox' | 'dialog'
  /** A click on a list's option closes the list. */
  readonly children: ReactNode
}

/** A button of the footer with the list or panel that it opens. */
export function Dropdown({ active, open, onOpenChange, label, text, icon, popup, children }: DropdownProps) {
  const triggerRef = useRef<HTMLButtonElement>(null)
  const floatingRef = useRef<HTMLDivElement>(null)
  const wantsFocus = useRef(false)
  const popupId = useId()
  const isShown = active && open
  const direction = useDropdownPlacement({ open: isShown, triggerRef, floatingRef, limitHeight: true })
  const dismiss = useEffectEvent(() => onOpenChange(false))

  function focusPopup() {
    floatingRef.current?.querySelector<HTMLElement>('[tabindex="0"], [aria-pressed="true"], input')?.focus()
  }

  function close() {
    onOpenChange(false)
    triggerRef.current?.focus({ preventScroll: true })
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Escape' && !isShown) return
    event.stopPropagation()
    if (event.key === 'Escape') close()
    if (event.key !== 'ArrowDown' || event.target !== triggerRef.current) return
    event.preventDefault()
    wantsFocus.current = !isShown
    if (isShown) focusPopup()
    else onOpenChange(true)
  }

  function onBlur({ currentTarget, relatedTarget }: FocusEvent) {
    if (relatedTarget && !currentTarget.contains(relatedTarget)) onOpenChange(false)
  }

  useLayoutEffect(() => {
    if (isShown && wantsFocus.current) focusPopup()
    wantsFocus.current = false
  }, [isShown])

  useEffect(() => {
    if (open && !active) dismiss()
    if (!isShown) return undefined
    const onPress = ({ target }: PointerEvent) => {
      if (!triggerRef.current?.parentElement?.contains(target as Node)) dismiss()
    }
    document.addEventListener('pointerdown', onPress, true)
    return () => document.removeEventListener('pointerdown', onPress, true)
  }, [open, active, isShown])

  return (
    <div className="canvas-v3-production-dropdown" onKeyDown={onKeyDown} onBlur={onBlur}>
      <button
        ref={triggerRef}
        type="button"
        aria-label={label}
        title={text}
        aria-haspopup={popup}
        aria-expanded={isShown}
        aria-controls={isShown ? popupId : undefined}
        disabled={!active}
        onClick={() => onOpenChange(!isShown)}
      >
        {icon}
        <span className="ui-ellipsis">{text}</span>
        <ChevronDown aria-hidden />
      </button>
      {isShown && (
        <div
          ref={floatingRef}
          id={popupId}
          role={popup}
          aria-label={label}
          tabIndex={-1}
          data-direction={direction}
          onClick={({ target }) => (target as Element).closest('[role="option"]') && close()}
        >
          {children}
        </div>
      )}
    </div>
  )
}
