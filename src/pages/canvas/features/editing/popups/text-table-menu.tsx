/*
 * Draws the popup that switches a node between text and table or adjusts its text layout. Both
 * kinds of choice go through the popup's request hook, call the parent's handler and turn its
 * result into closing, staying open or a notice. The current mode and layout come from the props,
 * so a choice shows as selected once the parent passes the new value down.
 */
import { TEXT_SETTING_LABELS } from '#shared/canvas/nodes/setting-labels.ts'
import type { TextTableModeName } from '#shared/canvas/table/mode-switch-plan.ts'
import type { TextLayoutPatch } from '../../text/text-node-controller.ts'
import type { EditResult } from '../edit-result.ts'
import {
  Choices,
  EditingPopup,
  errorOutcome,
  SELECTION_CHANGED,
  usePopupRequests,
  type PopupAnchor,
} from './editing-popup.tsx'

const SECTION_LABELS = {
  mode: '文字或表格',
  fontSize: '字号',
  lineSpacing: '行距',
  textAlign: '对齐',
  layout: '排版',
} as const
/**
 * These names index the section labels, the setting labels and `textLayout` alike, so a new field
 * needs an entry in each of them.
 */
const LAYOUT_FIELDS = ['fontSize', 'lineSpacing', 'textAlign'] as const
const WIDTH = 248

/** One field of the layout, or "layout" for all three, which stays open for further adjustment. */
export type TextMenuSection = keyof typeof SECTION_LABELS

export interface TextTableMenuProps extends PopupAnchor {
  readonly section: TextMenuSection
  readonly mode: TextTableModeName
  /**
   * A non-empty reason locks the mode choice and replaces its hint; an empty string counts as no
   * reason.
   */
  readonly modeDisabledReason?: string
  readonly textLayout: Required<TextLayoutPatch>
  readonly onModeSelect: (mode: TextTableModeName) => EditResult | Promise<EditResult>
  readonly onTextLayoutPatch: (patch: TextLayoutPatch) => EditResult | Promise<EditResult>
}

export function TextTableMenu(props: TextTableMenuProps) {
  const { section, mode, modeDisabledReason, textLayout, onModeSelect, onTextLayoutPatch, ...anchor } = props
  const { request, ...status } = usePopupRequests(anchor.onClose)

  function chooseMode(next: TextTableModeName): void {
    void request(async () => {
      // Picking the mode already in use closes the popup without calling the handler, so no edit
      // is made.
      if (next === mode) return { close: true }
      const result = await onModeSelect(next)
      if (result.status === 'error') return errorOutcome(result.message, '模式切换未完成')
      return result.status === 'success' ? { close: true } : SELECTION_CHANGED
    }, '模式切换未完成，请重试')
  }

  function patchLayout(patch: TextLayoutPatch): void {
    void request(async () => {
      const result = await onTextLayoutPatch(patch)
      if (result.status === 'error') return errorOutcome(result.message, '排版调整未完成')
      // A single-field section closes after one choice, while `layout` stays open. A result that
      // is neither success nor error gives the selection-changed notice instead of closing
      // silently.
      return result.status === 'success' ? { close: section !== 'layout' } : SELECTION_CHANGED
    }, '排版调整未完成，请重试')
  }

  return (
    <EditingPopup anchor={anchor} label={SECTION_LABELS[section]} width={WIDTH} {...status}>
      {section === 'mode' && (
        <Choices
          title="模式"
          hint={modeDisabledReason || '两种模式的内容都会保留。'}
          labels={{ text: '文字', table: '表格' }}
          value={mode}
          locked={!!modeDisabledReason}
          onChoose={chooseMode}
        />
      )}
      {LAYOUT_FIELDS.filter((field) => section === field || section === 'layout').map((field) => (
        <Choices<string>
          key={field}
          title={SECTION_LABELS[field]}
          labels={TEXT_SETTING_LABELS[field]}
          value={textLayout[field]}
          onChoose={(value) => patchLayout({ [field]: value })}
        />
      ))}
    </EditingPopup>
  )
}
