import { ChevronDown, ChevronRight, type LucideIcon } from 'lucide-react'
import { Fragment, type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { Point, Size } from '#shared/canvas/types.ts'
import { classNames, IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { moveMenuFocus } from './menu.tsx'
import { Spinner } from './progress.tsx'
import { listen, releaseAll } from './listeners.ts'
import { placePointerMenu } from './menu-placement.ts'
import './pointer-menu.css'

export interface PointerMenuAction {
  readonly id: string
  readonly label: string
  /** A line is drawn between entries of different groups. */
  readonly group: string
  readonly danger?: boolean
  readonly children?: readonly PointerMenuAction[]
  readonly icon?: LucideIcon
  readonly shortcut?: string
  readonly disabled?: boolean
  readonly disabledReason?: string
  readonly busy?: boolean
}

export interface PointerMenuProps {
  readonly actions: readonly PointerMenuAction[]
  /** Relative to the canvas root, which the menu lies in. */
  readonly anchor: Point
  readonly boundary: Size
  readonly ariaLabel: string
  readonly className?: string
  readonly dataAttributes?: Readonly<Record<`data-${string}`, string>>
  readonly errorMessage?: string
  readonly onAction: (actionId: string) => void
  readonly onDismiss: (reason: 'escape' | 'outside') => void
}

/** Give it the store's revision as its `key`, so that each opening starts afresh. */
export function PointerMenu(props: PointerMenuProps) {
  const { actions, anchor, boundary, errorMessage, onAction, onDismiss } = props
  const menu = useRef<HTMLDivElement>(null)
  const [openId, setOpenId] = useState('')
  const dismiss = useEffectEvent(() => onDismiss('outside'))

  // After every render: a sub-list or the error line changes the menu's size.
  useLayoutEffect(() => {
    const element = menu.current!
    const measured = { width: element.offsetWidth, height: element.scrollHeight }
    const { left, top, maxHeight } = placePointerMenu({ ...boundary, left: 0, top: 0 }, anchor, measured)
    Object.assign(element.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${maxHeight}px` })
  })

  useEffect(() => {
    const element = menu.current!
    element.focus({ preventScroll: true })
    const pointerdown = ({ target }: Event) => element.contains(target as Node) || dismiss()
    return releaseAll(listen(window, { pointerdown }, { capture: true }), listen(window, { resize: () => dismiss() }))
  }, [])

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    event.stopPropagation()
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveMenuFocus(event)
    event.preventDefault()
    onDismiss('escape')
  }

  return (
    <div
      ref={menu}
      className={classNames('ui-menu canvas-v3-pointer-menu', props.className)}
      role="menu"
      aria-label={props.ariaLabel}
      tabIndex={-1}
      data-canvas-v3-pointer-menu="true"
      {...IGNORE_CANVAS_GESTURE}
      {...props.dataAttributes}
      onKeyDown={onKeyDown}
      onContextMenu={(event) => event.preventDefault()}
    >
      {actions.map((action, index) => (
        <Fragment key={action.id}>
          {index > 0 && actions[index - 1]!.group !== action.group && <hr />}
          {action.children?.length ? (
            <Branch action={action} open={openId === action.id} onOpen={setOpenId} onAction={onAction} />
          ) : (
            <Entry action={action} onSelect={() => onAction(action.id)} />
          )}
        </Fragment>
      ))}
      {errorMessage && <p role="alert">{errorMessage}</p>}
    </div>
  )
}

interface BranchProps extends Pick<PointerMenuProps, 'onAction'> {
  readonly action: PointerMenuAction
  readonly open: boolean
  readonly onOpen: (actionId: string) => void
}

function Branch({ action, open, onOpen, onAction }: BranchProps) {
  return (
    <>
      <Entry action={action} expanded={open} onSelect={() => onOpen(open ? '' : action.id)} />
      {open && (
        <div role="group" aria-label={action.label}>
          {action.children?.map((child) => (
            <Entry key={child.id} action={child} onSelect={() => onAction(child.id)} />
          ))}
        </div>
      )}
    </>
  )
}

interface EntryProps {
  readonly action: PointerMenuAction
  readonly expanded?: boolean
  readonly onSelect: () => void
}

function Entry({ action, expanded, onSelect }: EntryProps) {
  const Chevron = expanded ? ChevronDown : ChevronRight
  return (
    <button
      type="button"
      role="menuitem"
      className="ui-menu-item"
      data-action-id={action.id}
      data-danger={action.danger || undefined}
      aria-expanded={expanded}
      aria-busy={action.busy || undefined}
      disabled={action.disabled}
      title={action.disabled ? action.disabledReason : undefined}
      onClick={onSelect}
    >
      {action.busy ? <Spinner /> : action.icon && <action.icon aria-hidden />}
      {action.label}
      {action.shortcut && <kbd aria-hidden>{action.shortcut}</kbd>}
      {expanded !== undefined && <Chevron className="canvas-v3-pointer-menu-chevron" aria-hidden />}
    </button>
  )
}
