/*
 * Tells the user about a personal canvas whose file is damaged or whose last operation was
 * interrupted, and offers the ways on. The kind of the notice selects the texts and choices from a
 * table. Picking a choice closes the dialog and hands the notice and the choice to the canvases,
 * which open the canvas on the stage and refresh the personal list.
 */
import type { PersonalCanvasRecovery, RecoveryChoice } from '#shared/bridge/personal-canvases.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useApp } from '../app-context.ts'

/**
 * With an empty list of choices the dialog only informs, and the buttons to check again or to wait
 * remain.
 */
interface RecoveryText {
  readonly title: string
  readonly text: string
  /** The one that loses least comes first. */
  readonly choices: readonly { readonly choice: RecoveryChoice; readonly label: string; readonly detail: string }[]
}

/**
 * The Record type demands an entry for every kind, so a new kind does not compile until it has its
 * texts. Within one entry a choice may appear only once, as it serves as the React key.
 */
export const RECOVERY_TEXTS: Record<PersonalCanvasRecovery['kind'], RecoveryText> = {
  'damaged-primary': {
    title: '有一张画布的文件已损坏',
    text: '画布文件无法读取，但它有一份经过校验的备份。无论怎样选择，损坏的文件都会保留。',
    choices: [
      { choice: 'restore-verified-backup', label: '从备份恢复', detail: '回到上一次保存之前的内容，并打开画布。' },
      { choice: 'save-copy', label: '把备份另存为新画布', detail: '原画布保持现状。' },
      { choice: 'preserve-primary', label: '保留损坏的文件', detail: '暂不恢复，之后仍可再选。' },
    ],
  },
  'prepared-delete': {
    title: '有一张画布的删除没有完成',
    text: '上次删除被中断，画布仍在原处。',
    choices: [
      { choice: 'cancel-delete', label: '保留画布', detail: '取消这次删除。' },
      { choice: 'continue-delete', label: '继续删除', detail: '把画布移到系统回收站。' },
    ],
  },
  'post-commit': {
    title: '有一张画布的操作没有完成',
    text: '上次操作被中断，画布文件仍然保留。',
    choices: [{ choice: 'preserve-primary', label: '完成并打开', detail: '核对画布文件后继续。' }],
  },
  'blocked-delete': { title: '有一次删除无法确认', text: '在确认之前，不会改动任何文件。', choices: [] },
  'deleted-awaiting-ack': { title: '画布已移到回收站', text: '无需处理。', choices: [] },
}

export function RecoveryDialog({ notice }: { readonly notice: PersonalCanvasRecovery }) {
  const { canvases, library, closeDialog } = useApp()
  const { title, text, choices } = RECOVERY_TEXTS[notice.kind]
  // Undefined when the canvas is not in the personal list, and the description then goes without a
  // name. The list is read on render and not subscribed to.
  const name = library.getSnapshot().personal.canvases.find(({ canvasId }) => canvasId === notice.canvasId)?.title

  // The dialog is gone before the work starts and nothing awaits the work, so this dialog cannot
  // show its failure. Work passed in here has to report that elsewhere.
  function closeAnd(work: () => Promise<void>) {
    closeDialog()
    void work()
  }

  // Checking again reads the personal list anew, while putting it off only closes the dialog and
  // leaves the notice unanswered.
  const actions = (
    <>
      <Button variant="quiet" onClick={() => closeAnd(library.refreshPersonal)}>
        重新检查
      </Button>
      <Button onClick={closeDialog}>稍后处理</Button>
    </>
  )
  return (
    <Dialog
      title={title}
      description={name ? `“${name}”：${text}` : text}
      width={480}
      onClose={closeDialog}
      actions={actions}
    >
      {notice.error && <Notice tone="warning">{notice.error}</Notice>}
      <div className="recovery-choices">
        {choices.map(({ choice, label, detail }) => (
          <button key={choice} type="button" onClick={() => closeAnd(() => canvases.recover(notice, choice))}>
            <strong>{label}</strong>
            <small>{detail}</small>
          </button>
        ))}
      </div>
    </Dialog>
  )
}
