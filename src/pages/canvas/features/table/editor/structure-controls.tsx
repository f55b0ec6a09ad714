/*
 * Holds the row and column commands as one table and draws them in two ways: as buttons in the
 * editor's bars and as items of a menu opened at a point. Both take their enabled state from the
 * command state and hand the chosen kind to `onCommand`, so neither changes the table itself.
 */
import { Columns3, PanelRightClose, PanelTopClose, Rows3, type LucideIcon } from 'lucide-react'
import { UP_AND_DOWN } from '#pages/ui/focus.ts'
import { placePointerMenu } from '#pages/ui/menu-placement.ts'
import { Popup } from '#pages/ui/popup.tsx'
import { ownedByEditorOf } from '../../editing/editor-exit.ts'
import type { TableCommandState, TableEditorCommand } from '../model/table-commands.ts'
import type { TablePopover } from '../model/table-editor.ts'
import { EDITOR_CONTROL, POPOVER_ATTRIBUTE } from './table-editor-handlers.ts'

export interface StructureCommand {
  readonly kind: 'add-row' | 'add-column' | 'delete-row' | 'delete-column'
  readonly label: string
  readonly icon: LucideIcon
  /**
   * Names the flag of the command state that must be true for the button to be enabled.
   */
  readonly enabledBy: keyof TableCommandState
}

/**
 * The order counts: the footer under the table takes the first two entries as its adding commands.
 */
export const STRUCTURE_COMMANDS: readonly StructureCommand[] = [
  { kind: 'add-row', label: '添加行', icon: Rows3, enabledBy: 'canAddRow' },
  { kind: 'add-column', label: '添加列', icon: Columns3, enabledBy: 'canAddColumn' },
  { kind: 'delete-row', label: '删除当前行', icon: PanelTopClose, enabledBy: 'canDeleteRow' },
  { kind: 'delete-column', label: '删除当前列', icon: PanelRightClose, enabledBy: 'canDeleteColumn' },
]

export interface StructureControlProps {
  readonly state: TableCommandState
  readonly onCommand: (command: TableEditorCommand) => void
}

export function StructureButtons({
  state,
  onCommand,
  commands,
}: StructureControlProps & { readonly commands: readonly StructureCommand[] }) {
  return commands.map(({ kind, label, icon: Icon, enabledBy }) => (
    <button
      key={kind}
      type="button"
      className="canvas-v3-table-button"
      {...EDITOR_CONTROL}
      disabled={!state[enabledBy]}
      onClick={() => onCommand({ kind })}
    >
      <Icon size={14} aria-hidden />
      {label}
    </button>
  ))
}

export function CellMenu({
  nodeId,
  popover,
  state,
  onCommand,
}: StructureControlProps & { readonly nodeId: string; readonly popover: TablePopover }) {
  const { x, y } = popover.at

  // Needs the mounted menu, whose size is measured here. The local `window` is a rectangle in
  // viewport coordinates, not the global object.
  function place(menu: HTMLElement): void {
    const window = { left: 0, top: 0, width: innerWidth, height: innerHeight }
    const { left, top } = placePointerMenu(window, popover.at, { width: menu.offsetWidth, height: menu.offsetHeight })
    Object.assign(menu.style, { left: `${left}px`, top: `${top}px` })
  }

  // A menu opened at another point gets another key, so React mounts it anew instead of keeping
  // the one placed before. The popover name in the attribute lets `handlePress` recognise a press
  // inside the menu and leave it open.
  return (
    <Popup
      key={`${x} ${y}`}
      className="canvas-v3-table-cell-menu"
      role="menu"
      aria-label="行列操作"
      {...{ ...ownedByEditorOf(nodeId), [POPOVER_ATTRIBUTE]: popover.name }}
      place={place}
      walk={{ steps: UP_AND_DOWN }}
      passesKeys
    >
      {STRUCTURE_COMMANDS.map(({ kind, label, icon: Icon, enabledBy }) => (
        <button
          key={kind}
          type="button"
          className="ui-menu-item"
          role="menuitem"
          disabled={!state[enabledBy]}
          onClick={() => onCommand({ kind })}
        >
          <Icon size={16} aria-hidden />
          {label}
        </button>
      ))}
    </Popup>
  )
}
