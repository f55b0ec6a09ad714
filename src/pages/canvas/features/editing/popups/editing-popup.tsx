// What the table popup and the text popup of the node toolbar share: place, keys and one request at a time.

import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { keepInside } from '#pages/ui/events.ts'
import { UP_AND_DOWN } from '#pages/ui/focus.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { fitMenuBounds } from '#pages/ui/menu-placement.ts'
import { Popup } from '#pages/ui/popup.tsx'
import { placeAtAnchor, type ToolbarAnchor } from '../../menus/popup-anchor.ts'
import { ownedByEditorOf } from '../editor-exit.ts'
import './editing-popup.css'

/**
 * The node id marks the popup as part of that node's editor, so a press inside it does not end the
 * editing.
 */
export interface PopupAnchor extends ToolbarAnchor {
  readonly nodeId: string
}

const PREFERRED_MAX_HEIGHT = 560
/** The gap to the trigger and the margin to the boundary. */
const CLEARANCE = 16
/**
 * Serves both as the fallback for the first focus and as the list that the keys walk through, so
 * disabled controls are skipped in both.
 */
const CONTROLS = 'button:not(:disabled), select:not(:disabled)'

/** It scrolls rather than cover its trigger. */
function placePopup(menu: HTMLElement, anchor: PopupAnchor, preferredWidth: number): boolean {
  return placeAtAnchor(menu, anchor, 'table-toolbar-menu', (boundary, trigger) => {
    const bounds = fitMenuBounds({ boundary, preferredWidth, preferredMaxHeight: PREFERRED_MAX_HEIGHT })
    // The larger of the spaces above and below the trigger, less the clearance. In a boundary from
    // 0 to 600 with a trigger from 10 to 42 that is max(10, 558) - 16 = 542.
    const room = Math.max(trigger.top - boundary.top, boundary.top + boundary.height - trigger.bottom) - CLEARANCE
    // Answering false tells the placement that the popup does not fit. The styles and the column
    // flag below then stay unset.
    if (!bounds || room <= 0) return false
    menu.style.setProperty('--canvas-v3-table-toolbar-menu-width', `${bounds.width}px`)
    // The smaller limit wins: with a maximum of 560 and a room of 542 the popup gets 542 pixels
    // and scrolls beyond that.
    menu.style.setProperty('--canvas-v3-table-toolbar-menu-max-height', `${Math.min(bounds.maxHeight, room)}px`)
    menu.dataset.singleColumn = String(bounds.singleColumn)
    return true
  })
}

/**
 * Both fields are optional: an empty outcome leaves the popup open without a message.
 */
export interface RequestOutcome {
  readonly close?: boolean
  readonly message?: string
}

/**
 * Runs the popup's requests one at a time and keeps the busy flag and the last message for
 * display. A request made while another runs is dropped, not queued.
 */
export function usePopupRequests(onClose: PopupAnchor['onClose']) {
  // A ref changes at once, while the busy state waits for a render, so two quick clicks cannot
  // both start a request.
  const running = useRef(false)
  const [{ busy, message }, setStatus] = useState({ busy: false, message: '' })

  async function request(work: () => Promise<RequestOutcome>, failure: string): Promise<void> {
    if (running.current) return
    running.current = true
    // Remembered only if the focus is inside an editing popup, so that the focus is not pulled
    // away from some other place afterwards.
    const focused = document.activeElement?.closest('.canvas-v3-editing-popup') ? document.activeElement : null
    setStatus({ busy: true, message: '' })
    // A rejected promise becomes an ordinary outcome with the caller's failure sentence, so the
    // lines below still release the popup.
    const outcome = await work().catch((): RequestOutcome => ({ message: failure }))
    running.current = false
    setStatus({ busy: false, message: outcome.message ?? '' })
    // When the popup stays open, the focus returns to the control that had it. The timeout lets
    // the new state render first, and the control may be gone by then, hence the test for
    // isConnected.
    if (outcome.close) onClose(true)
    else if (focused instanceof HTMLElement) setTimeout(() => focused.isConnected && focused.focus())
  }

  return { busy, message, request }
}

export const errorOutcome = (message: string, fallback: string): RequestOutcome => ({
  message: userSentence(message, fallback),
})
export const SELECTION_CHANGED: RequestOutcome = { message: '当前选择已经变化，请重新选中节点后再试' }

export interface EditingPopupProps {
  readonly anchor: PopupAnchor
  readonly label: string
  readonly width: number
  readonly busy: boolean
  readonly message: string
  readonly children: ReactNode
}

/** Enter and the space bar act on a control; a drop-down keeps all keys but the two that leave it. */
function leaveToControl(event: KeyboardEvent<HTMLElement>): void {
  const { key, target } = event
  // An arrow key on a drop-down is stopped here, while on a button it passes on and can move the
  // focus.
  const isForSelect = target instanceof HTMLSelectElement && key !== 'Tab' && key !== 'Escape'
  if (isForSelect || key === 'Enter' || key === ' ') event.stopPropagation()
}

/**
 * The label is also the key, so a popup with another label is mounted anew, with its own placement
 * and first focus. The busy flag is only announced here; disabling controls is left to the
 * children.
 */
export function EditingPopup({ anchor, label, width, busy, message, children }: EditingPopupProps) {
  return (
    <Popup
      key={label}
      className="canvas-v3-editing-popup"
      role="dialog"
      aria-label={label}
      aria-busy={busy}
      {...ownedByEditorOf(anchor.nodeId)}
      place={(popup) => placePopup(popup, anchor, width)}
      trigger={anchor.trigger}
      dismissOn={['pointerdown', 'wheel', 'resize']}
      onClose={anchor.onClose}
      firstFocus={['[aria-checked="true"]:not(:disabled)', CONTROLS]}
      walk={{ steps: { ...UP_AND_DOWN, Tab: 1 }, items: CONTROLS }}
      passesKeys
      onKeyDown={leaveToControl}
      onClick={keepInside}
      onDoubleClick={keepInside}
    >
      {children}
      {message && <p role="status">{message}</p>}
    </Popup>
  )
}

/**
 * The title names the section for assistive technology and is also its visible heading.
 */
export function PopupSection({
  title,
  hint,
  children,
}: {
  readonly title: string
  readonly hint?: string
  readonly children: ReactNode
}) {
  return (
    <section aria-label={title}>
      <h3>{title}</h3>
      {children}
      {hint && <small>{hint}</small>}
    </section>
  )
}

export interface ChoicesProps<Value extends string> {
  readonly title: string
  readonly labels: Readonly<Record<Value, string>>
  readonly value: Value
  readonly hint?: string
  /** Only the current value stays enabled. */
  readonly locked?: boolean
  /**
   * Becomes the end of the class name, with row as the default.
   */
  readonly layout?: 'row' | 'grid'
  readonly onChoose: (value: Value) => void
}

/**
 * Draws one radio button per key of labels, in the order of the object's keys. Clicking the
 * current value still calls onChoose, so the caller decides what a repeated choice means.
 */
export function Choices<Value extends string>(props: ChoicesProps<Value>) {
  const { title, labels, value, hint, locked, layout = 'row', onChoose } = props
  return (
    <PopupSection title={title} hint={hint}>
      <div className={`canvas-v3-editing-popup-${layout}`} role="radiogroup" aria-label={title}>
        {(Object.keys(labels) as Value[]).map((choice) => (
          <button
            key={choice}
            type="button"
            role="radio"
            aria-checked={choice === value}
            disabled={locked && choice !== value}
            onClick={() => onChoose(choice)}
          >
            {labels[choice]}
          </button>
        ))}
      </div>
    </PopupSection>
  )
}
