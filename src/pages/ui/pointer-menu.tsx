/*
 * Renders a context menu inside the canvas root, with entries that act at once and entries that
 * unfold a nested group. Which group is unfolded is the only state here; whether the menu exists
 * at all is up to the caller, who hears of picks through `onAction` and of closing through
 * `onDismiss`. The popup measures and positions itself through `place`, which leaves the
 * arithmetic to `placePointerMenu`.
 */
import { ChevronDown, ChevronRight, type LucideIcon } from 'lucide-react'
import { Fragment, useState } from 'react'
import type { Point, Size } from '#shared/canvas/types.ts'
import { classNames } from './class-names.ts'
import { UP_AND_DOWN } from './focus.ts'
import { placePointerMenu } from './menu-placement.ts'
import { ESCAPE_OR_TAB, Popup } from './popup.tsx'
import { Spinner } from './progress.tsx'
import './pointer-menu.css'

export interface PointerMenuAction {
  readonly id: string
  readonly label: string
  /** A line is drawn between entries of different groups. */
  readonly group: string
  readonly danger?: boolean
  /**
   * A non-empty list turns the entry into a branch: clicking it only unfolds, and its own id is
   * not sent to `onAction`. Children are drawn as plain entries, so one level of nesting is shown.
   */
  readonly children?: readonly PointerMenuAction[]
  readonly icon?: LucideIcon
  readonly shortcut?: string
  readonly disabled?: boolean
  readonly disabledReason?: string
  /**
   * Shows a spinner in place of the icon but does not block clicks; set `disabled` as well for
   * that.
   */
  readonly busy?: boolean
}

export interface PointerMenuProps {
  /**
   * Keep entries of a group next to each other: only neighbours are compared, so groups a, b, a
   * get two lines.
   */
  readonly actions: readonly PointerMenuAction[]
  /** Relative to the canvas root, which the menu lies in. */
  readonly anchor: Point
  readonly boundary: Size
  readonly ariaLabel: string
  readonly className?: string
  readonly dataAttributes?: Readonly<Record<`data-${string}`, string>>
  readonly errorMessage?: string
  readonly onAction: (actionId: string) => void
  /**
   * Derived from a single flag: a close by key counts as 'escape', and the rest as 'outside'.
   */
  readonly onDismiss: (reason: 'escape' | 'outside') => void
}

/** Give it the store's revision as its `key`, so that each opening starts afresh. */
export function PointerMenu(props: PointerMenuProps) {
  const { actions, anchor, boundary, errorMessage, onAction, onDismiss } = props
  // One id for the whole menu, so unfolding a branch folds the one that was open.
  const [openId, setOpenId] = useState('')

  function place(menu: HTMLElement): void {
    // `scrollHeight` gives the height of the whole content even when an earlier `maxHeight`
    // already cuts the box off.
    const measured = { width: menu.offsetWidth, height: menu.scrollHeight }
    // The anchor is relative to the canvas root, so the boundary starts at 0, 0. In a root of 800
    // by 600, a menu of 200 by 150 at (700, 100) goes to left 496 and top 104, with a height limit
    // of 584.
    const { left, top, maxHeight } = placePointerMenu({ ...boundary, left: 0, top: 0 }, anchor, measured)
    Object.assign(menu.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${maxHeight}px` })
  }

  return (
    <Popup
      inParent
      className={classNames('canvas-v3-pointer-menu', props.className)}
      role="menu"
      aria-label={props.ariaLabel}
      data-canvas-v3-pointer-menu="true"
      {...props.dataAttributes}
      place={place}
      closesOn={ESCAPE_OR_TAB}
      dismissOn={['pointerdown', 'resize']}
      onClose={(byKey) => onDismiss(byKey ? 'escape' : 'outside')}
      walk={{ steps: UP_AND_DOWN }}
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
    </Popup>
  )
}

interface BranchProps extends Pick<PointerMenuProps, 'onAction'> {
  readonly action: PointerMenuAction
  readonly open: boolean
  readonly onOpen: (actionId: string) => void
}

/**
 * The children are buttons within the same menu element, so once unfolded they join the arrow
 * keys' walk after their parent.
 */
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
  /**
   * Undefined marks an entry that unfolds nothing; false marks a folded branch, which still needs
   * its chevron and `aria-expanded`.
   */
  readonly expanded?: boolean
  readonly onSelect: () => void
}

function Entry({ action, expanded, onSelect }: EntryProps) {
  const Chevron = expanded ? ChevronDown : ChevronRight
  // `|| undefined` leaves an attribute out instead of writing "false", which a style sheet
  // selector on its mere presence would match.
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
