/*
 * Shows the feedback form and exports what was written, alone or with the diagnostics of the
 * canvas. The caller owns the draft: a field sends a whole new draft through `onChange`, and the
 * dialog keeps only the two choices about the attachment. Submitting makes a report of the draft,
 * waits for the export and gives the sentence to `onExported`. After a failure the dialog stays
 * open with its text, and if diagnostics were to be attached it offers an export without them.
 */
import { type SubmitEvent, useId, useState } from 'react'
import {
  CATEGORIES,
  DESCRIPTION_LIMIT,
  type FeedbackCategory,
  type LocalFeedbackReport,
  STEPS_LIMIT,
  withoutControls,
} from '#shared/diagnostics/feedback.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Segmented, Switch, TextArea, TextField } from '#pages/ui/field.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../../app-context.ts'
import { useWork } from '../../state/use-work.ts'
import { exportCanvasDiagnostics } from './canvas-diagnostics.ts'
import { archiveSentence, exported } from './sentences.ts'
import './diagnostics.css'

/**
 * Holds the fields just as typed. Control characters are dealt with and the time is converted only
 * in `reportOf`, so typing is not disturbed.
 */
export interface FeedbackDraft {
  readonly category: FeedbackCategory
  /** As the field writes it, in local time. */
  readonly occurredAt: string
  readonly description: string
  readonly steps: string
}

export const EMPTY_FEEDBACK: FeedbackDraft = { category: 'assistant', occurredAt: '', description: '', steps: '' }

/**
 * The choices follow the order of `CATEGORIES`. The cast is needed because `Object.entries` types
 * its keys as plain strings.
 */
const OPTIONS = Object.entries(CATEGORIES).map(([value, label]) => ({ value: value as FeedbackCategory, label }))

/**
 * A time that was not filled in is passed on as it is, since `toISOString` throws on an invalid
 * date. A filled one is read as local time and written in UTC: 10:00 typed at UTC+8 becomes
 * 02:00Z.
 */
const reportOf = ({ category, occurredAt, description, steps }: FeedbackDraft): LocalFeedbackReport => ({
  schemaVersion: 1,
  category,
  description: withoutControls(description),
  steps: withoutControls(steps),
  occurredAt: occurredAt && new Date(occurredAt).toISOString(),
})

/** In a small window the fields fill the dialog. */
const reveal = (notice: HTMLElement | null): void => notice?.scrollIntoView({ block: 'nearest' })

interface FeedbackDialogProps {
  readonly draft: FeedbackDraft
  readonly onChange: (draft: FeedbackDraft) => void
  /**
   * Called only after a successful export. Closing the dialog is then up to the caller.
   */
  readonly onExported: (sentence: string) => void
  readonly onClose: () => void
}

export function FeedbackDialog({ draft, onChange, onExported, onClose }: FeedbackDialogProps) {
  const app = useApp()
  const { shown } = useStore(app.stage)
  const { busy, error, run } = useWork('反馈包没有导出，请重试。')
  // Starts switched on if a canvas is shown when the dialog opens.
  const [attaches, setAttaches] = useState(shown !== null)
  const [includesIds, setIncludesIds] = useState(false)
  const formId = useId()
  // Lays the changed field over the draft of this render, because the caller replaces the draft as
  // a whole.
  const change = (part: Partial<FeedbackDraft>) => onChange({ ...draft, ...part })

  // The parameter decides, not `attaches`, so that the button in the failure notice can export
  // without diagnostics while the switch stays on.
  async function exportFeedback(withDiagnostics: boolean) {
    const feedback = reportOf(draft)
    // Spreading `false` adds nothing, so without consent the field for service correlations is
    // absent from the request.
    const answer = withDiagnostics
      ? await exportCanvasDiagnostics(app, { feedback, ...(includesIds && { includeServiceCorrelations: true }) })
      : await app.bridge.exportFeedback(feedback)
    // `exported` throws on a failed answer, so the caller does not clear the draft or close the
    // dialog unless a package was made.
    onExported(archiveSentence(exported(answer)))
  }

  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    run(() => exportFeedback(attaches))
  }

  // These buttons are handed to the dialog apart from the form, so `form={formId}` ties the submit
  // button to it. A description of nothing but blanks keeps that button disabled.
  const actions = (
    <>
      <Button disabled={busy} onClick={onClose}>
        取消
      </Button>
      <Button variant="primary" type="submit" form={formId} busy={busy} disabled={draft.description.trim() === ''}>
        导出反馈包
      </Button>
    </>
  )
  // While an export runs the text fields are read-only and the other inputs disabled, so the form
  // keeps showing what is being exported.
  return (
    <Dialog
      title="反馈问题"
      description="反馈包只保存在这台电脑上，不会自动发送，请手动交给技术支持。描述和步骤按您填写的原样写入，请不要填写密码等敏感内容。"
      width={600}
      busy={busy}
      onClose={onClose}
      actions={actions}
    >
      <form id={formId} className="feedback-form" onSubmit={submit}>
        <Segmented
          label="问题类型"
          value={draft.category}
          options={OPTIONS}
          disabled={busy}
          onChange={(category) => change({ category })}
        />
        <ProseField
          label="问题描述"
          placeholder="发生了什么？您原本期望看到什么？"
          limit={DESCRIPTION_LIMIT}
          rows={5}
          value={draft.description}
          readOnly={busy}
          data-autofocus
          onWrite={(description) => change({ description })}
        />
        <ProseField
          label="复现步骤（可选）"
          limit={STEPS_LIMIT}
          rows={3}
          value={draft.steps}
          readOnly={busy}
          onWrite={(steps) => change({ steps })}
        />
        <TextField
          label="发生时间（可选）"
          type="datetime-local"
          min="2000-01-02T00:00"
          max="2099-12-30T00:00"
          value={draft.occurredAt}
          readOnly={busy}
          onChange={({ target }) => change({ occurredAt: target.value })}
        />
      </form>
      <ListRow
        title="附上画布诊断"
        description={shown ? '当前画布的运行状态与时间，不含内容、标题和路径。' : '打开画布后才能附上。'}
      >
        <Switch
          label="附上画布诊断"
          value={attaches && shown !== null}
          disabled={busy || !shown}
          onChange={setAttaches}
        />
      </ListRow>
      {attaches && shown && <ServiceIdsConsent value={includesIds} disabled={busy} onChange={setIncludesIds} />}
      {error && (
        <div ref={reveal} className="feedback-failure">
          <Notice
            tone="failure"
            actions={
              attaches && (
                <Button size="small" onClick={() => run(() => exportFeedback(false))}>
                  不附诊断，继续导出
                </Button>
              )
            }
          >
            {error}
          </Notice>
        </div>
      )}
    </Dialog>
  )
}

/** Never ticked in advance. */
export function ServiceIdsConsent(props: {
  readonly value: boolean
  readonly disabled?: boolean
  readonly onChange: (value: boolean) => void
}) {
  return (
    <ListRow title="同意包含云端任务编号" description="技术支持可以据此在云端找到同一次生成。">
      <Switch label="同意包含云端任务编号" {...props} />
    </ListRow>
  )
}

/**
 * The textarea's own `value` is left out and declared again as a string, because the counter reads
 * its length.
 */
interface ProseFieldProps extends Omit<React.ComponentProps<'textarea'>, 'value'> {
  readonly label: string
  readonly limit: number
  readonly value: string
  readonly onWrite: (text: string) => void
}

/**
 * `rest` is spread first, so that the id, limit and value set here win over it. The counter
 * appears above nine tenths of the limit: with a limit of 1000, from the 901st character on.
 */
function ProseField({ label, limit, value, onWrite, ...rest }: ProseFieldProps) {
  const id = useId()
  return (
    <div className="ui-field">
      <label htmlFor={id}>{label}</label>
      <TextArea {...rest} id={id} maxLength={limit} value={value} onChange={({ target }) => onWrite(target.value)} />
      {value.length > limit * 0.9 && <p>{`${value.length} / ${limit}`}</p>}
    </div>
  )
}
