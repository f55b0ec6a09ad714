/*
 * Draws a row of action buttons in an envelope that the canvas engine positions, and tells when
 * such toolbars should step aside. Each action is plain data; its button looks up an icon, shows
 * state through aria attributes and hands the action with the clicked element back to the owner.
 * The bar runs nothing itself. It marks the selection dirty when its anchor or its set of actions
 * changes, because either may call for a new place.
 */
import {
  AArrowUp,
  ArrowLeftRight,
  AudioLines,
  CopyPlus,
  Download,
  Ellipsis,
  ExternalLink,
  Film,
  FoldHorizontal,
  Grid2x2Plus,
  Group,
  Image,
  Images,
  LayoutGrid,
  LayoutTemplate,
  ListChevronsUpDown,
  type LucideIcon,
  Maximize2,
  Settings2,
  SlidersHorizontal,
  Sparkles,
  TextAlignStart,
  Type,
  UnfoldHorizontal,
  Ungroup,
  Video,
  WandSparkles,
} from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, type ReactNode, useLayoutEffect } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { classNames, IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepInside } from '#pages/ui/events.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { useSelected } from '#pages/canvas/core/workspace-context.ts'
import type { ToolbarAction } from '../node/toolbar-actions.ts'
import './toolbars.css'

/**
 * Looked up by an action's icon name if it has one, else by its id. A name that is not listed
 * gives the button no icon.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  'node-kind-text': Type,
  'node-kind-image': Image,
  'node-kind-video': Video,
  'node-kind-audio': AudioLines,
  'frame-capture': Film,
  'image-extensions': WandSparkles,
  download: Download,
  'fullscreen-preview': Maximize2,
  'open-address': ExternalLink,
  'mj-candidates': Images,
  midjourney: Sparkles,
  'table-display': SlidersHorizontal,
  'table-fullscreen': Maximize2,
  'table-more': Ellipsis,
  'table-settings': Settings2,
  'table-structure': Grid2x2Plus,
  'table-template': LayoutTemplate,
  'text-align': TextAlignStart,
  'text-layout': SlidersHorizontal,
  'text-line-spacing': ListChevronsUpDown,
  'text-size': AArrowUp,
  'text-table-mode': ArrowLeftRight,
  'toggle-collapse': FoldHorizontal,
  expand: UnfoldHorizontal,
  arrange: LayoutGrid,
  'batch-download': Download,
  'batch-duplicate': CopyPlus,
  group: Group,
  ungroup: Ungroup,
}

/** The toolbars give way to a pointer menu, to a name being typed and to a change of canvas. */
export function useToolbarsSuppressed(): boolean {
  const { pointerMenuStore, openEditors, blocked } = useWorkspace()
  const menuOpen = useSelected(pointerMenuStore, ({ mode }) => mode !== 'closed')
  const renaming = useSelected(openEditors, ({ rename }) => rename !== '')
  // The hook must stay first in this expression: after an `||` it would be skipped whenever an
  // earlier operand was true, and React needs the same hooks in each render.
  return useStore(blocked) || menuOpen || renaming
}

export interface FloatingToolbarProps<Action extends ToolbarAction> extends ComponentProps<'div'> {
  readonly label: string
  readonly actions: readonly Action[]
  /** The toolbar asks to be placed again whenever this changes. */
  readonly anchorKey: string
  /**
   * Id of the action that is running; its button is marked busy but stays clickable, so the owner
   * has to ignore further clicks.
   */
  readonly busyId: string
  /**
   * Id of the action whose popup is open; it sets aria-expanded on buttons that have a popup.
   */
  readonly openPopupId?: string
  /**
   * Shows the label of each action, not just of those with visibleLabel.
   */
  readonly showsLabels?: boolean
  /** Keys do not reach the canvas. */
  readonly keepsKeys?: boolean
  /** Shown in place of an action's icon. */
  readonly marks?: Readonly<Record<string, ReactNode>>
  /**
   * The trigger is the button itself, even when the click landed on the icon within it.
   */
  readonly onAction: (action: Action, trigger: HTMLElement) => void
}

/** The engine moves this envelope in its frames; the bar is centred in it. */
export function FloatingToolbar<Action extends ToolbarAction>(props: FloatingToolbarProps<Action>) {
  const { label, actions, anchorKey, busyId, openPopupId, showsLabels, keepsKeys, marks, onAction, ...envelope } = props
  const { markDirty } = useWorkspace()
  // Joined to a string so that a new array with the same ids in the same order does not run the
  // effect again: download and group give 'download,group'.
  const actionIds = actions.map(({ id }) => id).join()
  // A layout effect marks the change before the browser paints, once the new buttons are in the
  // document and can be measured.
  useLayoutEffect(() => markDirty('selection'), [markDirty, anchorKey, actionIds])

  function onKeyDown(event: KeyboardEvent): void {
    event.stopPropagation()
    // Escape takes the focus from the control in which it was pressed, so that the next key is no
    // longer caught here.
    if (event.key === 'Escape' && event.target instanceof HTMLElement) event.target.blur()
  }

  function buttonOf(action: Action) {
    // A button without a visible label gets the icon class and its label as a tooltip. A disabled
    // button shows its reason as the tooltip in either case.
    const isLabelled = showsLabels || action.visibleLabel
    return (
      <Button
        key={action.id}
        variant="quiet"
        className={isLabelled ? undefined : 'ui-icon-button'}
        icon={ICONS[action.icon ?? action.id]}
        // Not `disabled`: that would take the focus from the button while its action runs.
        aria-busy={action.id === busyId}
        data-action-id={action.id}
        aria-label={action.label}
        aria-pressed={action.pressed}
        aria-haspopup={action.hasPopup}
        aria-expanded={action.hasPopup && action.id === openPopupId}
        disabled={action.disabled}
        title={action.disabled ? action.disabledReason : isLabelled ? undefined : action.label}
        onClick={({ currentTarget }) => onAction(action, currentTarget)}
      >
        {marks?.[action.id]}
        {isLabelled && action.label}
      </Button>
    )
  }

  // The order of the attributes matters: those after the spread replace the owner's, so an owner's
  // onClick, onDoubleClick or onKeyDown does not run. The owner's className is merged, and its
  // children are placed after the bar.
  return (
    <div
      {...envelope}
      className={classNames('canvas-v3-node-toolbar', envelope.className)}
      data-action-count={actions.length}
      {...IGNORE_CANVAS_GESTURE}
      onClick={keepInside}
      onDoubleClick={keepInside}
      onKeyDown={keepsKeys ? onKeyDown : undefined}
    >
      <div role="toolbar" aria-label={label}>
        {actions.map(buttonOf)}
      </div>
      {envelope.children}
    </div>
  )
}
