/*
 * Holds the dialogs that rename a canvas, move it to the recycle bin or give up its unsaved
 * changes. The first two run their work through useWork, stay open and locked while it lasts,
 * close on success and show the error otherwise. Giving up closes its dialog first and has no
 * failure to show.
 */
import { type SubmitEvent, useEffect, useId, useState } from 'react'
import type { CanvasNodeSummary } from '#shared/canvas/nodes/node-summary.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { TextField } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useApp } from '../app-context.ts'
import type { CanvasEntry } from '../library/entries.ts'
import { useWork } from '../state/use-work.ts'

/**
 * Applied by the input's maxLength, which counts UTF-16 units, so many emoji take two or more.
 */
const LONGEST_TITLE = 80

export function RenameDialog({ entry }: { readonly entry: CanvasEntry }) {
  const { canvases, closeDialog } = useApp()
  const [title, setTitle] = useState(entry.title)
  const { busy, error, run } = useWork('画布重命名失败。')
  // The submit button is passed to the dialog apart from the form, and this id ties the two
  // together. Without it, neither the button nor its disabled state would act on the form.
  const formId = useId()

  function submit(event: SubmitEvent) {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault()
    // Spaces at the ends do not count: a title that differs only by them closes the dialog without
    // touching the file.
    if (title.trim() === entry.title) closeDialog()
    else run(() => canvases.rename(entry, title.trim()).then(closeDialog))
  }

  // A blank title disables the submit button, and with it the browser's submitting on Enter.
  const actions = (
    <>
      <Button disabled={busy} onClick={closeDialog}>
        取消
      </Button>
      <Button variant="primary" type="submit" form={formId} busy={busy} disabled={title.trim() === ''}>
        重命名
      </Button>
    </>
  )
  return (
    <Dialog title="重命名画布" onClose={busy ? undefined : closeDialog} actions={actions}>
      <form id={formId} onSubmit={submit}>
        <TextField
          label="画布名称"
          data-autofocus
          value={title}
          maxLength={LONGEST_TITLE}
          readOnly={busy}
          error={error}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setTitle(event.target.value)}
        />
      </form>
    </Dialog>
  )
}

/**
 * Three nodes, two of one type and one of another, give the total 3 followed by each label with
 * its count, 2 and 1.
 */
function describeNodes({ total, types }: CanvasNodeSummary): string {
  if (total === 0) return '这张画布上还没有节点。'
  return `包含 ${total} 个节点：${types.map(({ label, count }) => `${label} ${count}`).join('、')}。`
}

export function DeleteDialog({ entry }: { readonly entry: CanvasEntry }) {
  const { bridge, canvases, closeDialog } = useApp()
  const [summary, setSummary] = useState<CanvasNodeSummary | null>(null)
  const { busy, error, run } = useWork('画布没有删除，请重试。')
  // Null for a canvas of a project. It decides both whether the nodes are counted and which
  // description is shown.
  const personalId = entry.kind === 'personal' ? entry.record.canvasId : null

  // The count is an extra. When the answer is a refusal or the call fails, the summary stays null
  // and the canvas can be deleted all the same.
  useEffect(() => {
    if (personalId)
      bridge.readCanvasInformation(personalId).then(
        (answer) => setSummary(answer.ok ? answer.summary : null),
        () => {},
      )
  }, [bridge, personalId])

  // The focus starts on the button that changes nothing, so a hasty Enter does not delete.
  const actions = (
    <>
      <Button disabled={busy} data-autofocus onClick={closeDialog}>
        取消
      </Button>
      <Button variant="danger" busy={busy} onClick={() => run(() => canvases.remove(entry).then(closeDialog))}>
        移到回收站
      </Button>
    </>
  )
  // The two kinds lose different things: a personal canvas takes its assets and results along,
  // while those of a project stay in its folder.
  const description = personalId
    ? '画布连同其中的素材和生成结果会移到系统回收站。'
    : '画布会移到系统回收站，项目中的素材和生成结果会保留。'
  return (
    <Dialog
      title={`删除“${entry.title}”？`}
      description={`${description}${summary ? describeNodes(summary) : ''}`}
      onClose={busy ? undefined : closeDialog}
      actions={actions}
    >
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}

/** The way out when a canvas cannot be saved any more, for instance because its file was changed elsewhere. */
export function GiveUpChangesDialog() {
  const { stage, library, closeDialog } = useApp()

  // The list is refreshed after the canvas is abandoned, and nothing waits for it.
  function giveUp() {
    closeDialog()
    stage.abandon()
    void library.refresh()
  }

  const actions = (
    <>
      <Button data-autofocus onClick={closeDialog}>
        留在画布
      </Button>
      <Button variant="danger" onClick={giveUp}>
        放弃改动并关闭
      </Button>
    </>
  )
  return (
    <Dialog
      title="放弃未保存的改动？"
      description="上次保存之后的改动会丢失。重新打开时，画布是它最近一次保存的样子。"
      onClose={closeDialog}
      actions={actions}
    />
  )
}
