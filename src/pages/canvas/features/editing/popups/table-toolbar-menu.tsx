/*
 * Draws the popup of a table's toolbar and turns each click into one table command. The component
 * keeps no state of its own about the table, so selected values, counts and disabled buttons
 * follow the `state` prop. Choices and buttons alike end in `send`, which runs the command through
 * the popup's request hook and translates the edit result into closing, staying open or showing a
 * message. A lookup table decides which blocks appear, so one component serves both the single
 * sections and the combined settings view.
 */
import { TABLE_SETTING_LABELS } from '#shared/canvas/nodes/setting-labels.ts'
import { FileSpreadsheet, FileText, Maximize2, Waypoints, type LucideIcon } from 'lucide-react'
import { Fragment, type ReactNode } from 'react'
import { TABLE_TEMPLATES } from '#shared/canvas/table/templates.ts'
import { TABLE_TEMPLATE_IDS, type TableTemplateId } from '#shared/canvas/table/types.ts'
import { STRUCTURE_COMMANDS } from '../../table/editor/structure-controls.tsx'
import type { TableCommandState, TableEditorCommand } from '../../table/model/table-commands.ts'
import type { EditResult } from '../edit-result.ts'
import {
  Choices,
  EditingPopup,
  errorOutcome,
  PopupSection,
  usePopupRequests,
  type PopupAnchor,
} from './editing-popup.tsx'

/**
 * `settings` shows the same four blocks that the other sections show one at a time, in this order.
 * A name in `parts` must also be a key of the `parts` record inside the component; that record is
 * keyed by plain string, so a misspelt name would compile and render nothing.
 */
const SECTIONS = {
  template: { label: '表格模板', parts: ['template'] },
  structure: { label: '行列', parts: ['structure'] },
  display: { label: '表格显示', parts: ['display'] },
  more: { label: '更多表格操作', parts: ['more'] },
  settings: { label: '表格设置', parts: ['template', 'structure', 'display', 'more'] },
} as const

export type TableMenuSection = keyof typeof SECTIONS

const WIDTH = 292
const FAILED = '操作未完成，请重试'
/**
 * `Object.fromEntries` widens the keys to string, which is why the template choice casts the
 * labels back to template ids.
 */
const TEMPLATE_LABELS = Object.fromEntries(TABLE_TEMPLATE_IDS.map((id) => [id, TABLE_TEMPLATES[id].label]))
/**
 * The first item of a row both reads the current value from the state and names the field of the
 * settings patch, so the two must share that name.
 */
const DISPLAY_SETTINGS = [
  ['textMode', '长文本', TABLE_SETTING_LABELS.textMode],
  ['rowDensity', '行高', TABLE_SETTING_LABELS.rowDensity],
  ['textSize', '字号', TABLE_SETTING_LABELS.textSize],
  ['textAlign', '对齐', TABLE_SETTING_LABELS.textAlign],
] as const

export interface TableToolbarMenuProps extends PopupAnchor {
  readonly section: TableMenuSection
  readonly state: TableCommandState
  readonly onCommand: (command: TableEditorCommand) => Promise<EditResult>
}

export function TableToolbarMenu({ section, state, onCommand, ...anchor }: TableToolbarMenuProps) {
  const { request, ...status } = usePopupRequests(anchor.onClose)

  function send(command: TableEditorCommand): void {
    // These two commands close the popup once they succeed. Display settings, row and column edits
    // and exports leave it open, so several can follow one another.
    const closes = command.kind === 'replace-template' || command.kind === 'toggle-fullscreen'
    void request(async () => {
      const result = await onCommand(command)
      if (result.status === 'error') return errorOutcome(result.message, FAILED)
      // A result that is neither an error nor a success asks for no close and shows no message.
      return result.status === 'success' ? { close: closes, message: result.message } : {}
    }, FAILED)
  }

  // `more` is spread last, so its attributes win over the ones set here. The label doubles as the
  // React key and must be unique within its grid.
  const action = (label: string, Icon: LucideIcon, command: TableEditorCommand, more?: object) => (
    <button key={label} type="button" onClick={() => send(command)} {...more}>
      <Icon size={15} aria-hidden />
      {label}
    </button>
  )

  // The blocks are built on each render, but just those named by the section are placed in the
  // popup.
  const parts: Record<string, ReactNode> = {
    template: (
      <Choices
        title="模板"
        hint="换用模板会清空现有内容，可以撤销。"
        layout="grid"
        labels={TEMPLATE_LABELS as Record<TableTemplateId, string>}
        value={state.template}
        onChoose={(template) => send({ kind: 'replace-template', template })}
      />
    ),
    structure: (
      <PopupSection
        title={`${state.rowCount} 行 · ${state.columnCount} 列 · ${state.characterCount} 字`}
        hint={state.activeColumnIndex < 0 ? '双击表格并选中单元格后，可以删除行或列。' : undefined}
      >
        <div className="canvas-v3-editing-popup-grid">
          {STRUCTURE_COMMANDS.map(({ kind, label, icon, enabledBy }) =>
            action(label, icon, { kind }, { disabled: !state[enabledBy] }),
          )}
        </div>
      </PopupSection>
    ),
    display: DISPLAY_SETTINGS.map(([field, title, labels]) => (
      <Choices<string>
        key={field}
        title={title}
        labels={labels}
        value={state[field]}
        onChoose={(value) => send({ kind: 'patch-settings', patch: { [field]: value } })}
      />
    )),
    more: (
      <PopupSection title="更多">
        <div className="canvas-v3-editing-popup-grid">
          {action(
            '逐行输出',
            Waypoints,
            { kind: 'toggle-row-outputs' },
            { role: 'switch', 'aria-checked': state.rowOutputHandlesEnabled },
          )}
          {action(state.fullscreen ? '退出全屏' : '全屏编辑', Maximize2, { kind: 'toggle-fullscreen' })}
          {action('导出 CSV', FileSpreadsheet, { kind: 'export', format: 'csv' })}
          {action('导出 Markdown', FileText, { kind: 'export', format: 'markdown' })}
        </div>
      </PopupSection>
    ),
  }

  return (
    <EditingPopup anchor={anchor} label={SECTIONS[section].label} width={WIDTH} {...status}>
      {SECTIONS[section].parts.map((part) => (
        <Fragment key={part}>{parts[part]}</Fragment>
      ))}
    </EditingPopup>
  )
}
