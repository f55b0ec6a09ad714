/*
 * Combines a trigger button with a floating list or dialog that the caller opens and closes
 * through `open` and `onOpenChange`. The component itself remembers just whether the popup was
 * opened by key, which decides if focus moves into it. The placement hook measures trigger and
 * popup through their refs and returns the side to open on. Keys on the trigger, clicks on options
 * and the popup's own dismissal end in the same `close`.
 */
import { ChevronDown } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { UP_AND_DOWN } from '#pages/ui/focus.ts'
import { Popup } from '#pages/ui/popup.tsx'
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

const OPTION_WALK = { steps: UP_AND_DOWN, items: '[role="option"]:not(:disabled)', stops: true }
/**
 * A selector list matches in document order, not in the order written here: an input that precedes
 * the pressed button in a panel is found first.
 */
const CURRENT_CHOICE = '[tabindex="0"], [aria-pressed="true"], input'

/** A button of the footer with the list or panel that it opens. */
export function Dropdown({ active, open, onOpenChange, label, text, icon, popup, children }: DropdownProps) {
  const triggerRef = useRef<HTMLButtonElement>(null)
  const floatingRef = useRef<HTMLDivElement>(null)
  // Held in state rather than in a ref, so that the popup is rendered again with the element once
  // it exists.
  const [wrapper, setWrapper] = useState<HTMLElement | null>(null)
  const [openedByKey, setOpenedByKey] = useState(false)
  const popupId = useId()
  // An inactive dropdown is hidden in the same render, before the effect below has told the owner
  // to close it.
  const isShown = active && open
  const direction = useDropdownPlacement({ open: isShown, triggerRef, floatingRef, limitHeight: true })
  // An effect event, so that a new `onOpenChange` from the caller does not run the effect again.
  const dismiss = useEffectEvent(() => onOpenChange(false))

  // Without this the owner would still hold `open` as true, and the popup would reappear as soon
  // as the node took edits again.
  useEffect(() => {
    if (open && !active) dismiss()
  }, [open, active])

  function show(byKey: boolean) {
    setOpenedByKey(byKey)
    onOpenChange(true)
  }

  function close(restoreFocus: boolean) {
    onOpenChange(false)
    // Focus returns without scrolling, which would otherwise move the surroundings to the trigger.
    if (restoreFocus) triggerRef.current?.focus({ preventScroll: true })
  }

  function onTriggerKey(event: KeyboardEvent) {
    // Escape on a closed dropdown is let through to whatever encloses it; other keys stop here,
    // handled or not.
    if (event.key === 'Escape' && !isShown) return
    event.stopPropagation()
    if (event.key === 'Escape') close(true)
    if (event.key !== 'ArrowDown') return
    event.preventDefault()
    // With the popup already open by mouse, the arrow moves focus into it; otherwise it opens the
    // popup, which then focuses the current choice itself.
    if (isShown) floatingRef.current?.querySelector<HTMLElement>(CURRENT_CHOICE)?.focus()
    else show(true)
  }

  // Clicks bubble from the children to the popup, where one inside an option closes the list and
  // restores focus. Buttons in a dialog lack that role, so a panel stays open for further
  // settings.
  return (
    <div ref={setWrapper} className="canvas-v3-production-dropdown">
      <button
        ref={triggerRef}
        type="button"
        aria-label={label}
        title={text}
        aria-haspopup={popup}
        aria-expanded={isShown}
        aria-controls={isShown ? popupId : undefined}
        disabled={!active}
        onKeyDown={onTriggerKey}
        onClick={() => (isShown ? close(false) : show(false))}
      >
        {icon}
        <span className="ui-ellipsis">{text}</span>
        <ChevronDown aria-hidden />
      </button>
      {isShown && (
        <Popup
          ref={floatingRef}
          inParent
          id={popupId}
          role={popup}
          aria-label={label}
          data-direction={direction}
          trigger={wrapper}
          dismissOn={['pointerdown', 'focusin']}
          onClose={close}
          firstFocus={openedByKey ? [CURRENT_CHOICE] : null}
          walk={popup === 'listbox' ? OPTION_WALK : undefined}
          onClick={({ target }) => (target as Element).closest('[role="option"]') && close(true)}
        >
          {children}
        </Popup>
      )}
    </div>
  )
}
