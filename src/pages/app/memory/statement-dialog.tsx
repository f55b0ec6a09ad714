/*
 * Lets the user word a text and save it through onSave. The typed text lives here, is trimmed for
 * checking and for saving, and useWork supplies the busy flag and the error around the save.
 */
import { type SubmitEvent, useId, useState } from 'react'
import { MAX_PROJECT_MEMORY_CONTENT_CHARS } from '#shared/bridge/memory.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { TextArea } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useWork } from '../state/use-work.ts'

interface StatementDialogProps {
  readonly title: string
  readonly description?: string
  readonly text: string
  readonly onSave: (text: string) => Promise<unknown>
  readonly onClose: () => void
}

/** A statement of the memory, to be worded and saved. It closes itself once that is done. */
export function StatementDialog({ title, description, text, onSave, onClose }: StatementDialogProps) {
  // The text prop is only the starting value; a later change of it does not replace what was
  // typed.
  const [typed, setTyped] = useState(text)
  const { busy, error, run } = useWork('记忆没有保存，请重试。')
  const formId = useId()
  // Zero or less fits. Three characters over the limit give 3, the number the warning asks the
  // user to delete.
  const excess = typed.trim().length - MAX_PROJECT_MEMORY_CONTENT_CHARS

  function save(event: SubmitEvent): void {
    event.preventDefault()
    // onClose runs only after the save resolves, so a failure leaves the dialog open with its
    // text.
    run(() => onSave(typed.trim()).then(onClose))
  }

  // These buttons are handed to Dialog apart from the form, so the form id is what makes the
  // second one submit it.
  const actions = (
    <>
      <Button variant="quiet" disabled={busy} onClick={onClose}>
        取消
      </Button>
      <Button variant="primary" type="submit" form={formId} busy={busy} disabled={typed.trim() === '' || excess > 0}>
        保存
      </Button>
    </>
  )
  // onClose is withheld during a save, just as the cancel button is disabled.
  return (
    <Dialog title={title} description={description} onClose={busy ? undefined : onClose} actions={actions}>
      <form id={formId} className="ui-field" onSubmit={save}>
        <TextArea
          aria-label="内容"
          rows={8}
          data-autofocus
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
        />
      </form>
      {excess > 0 && (
        <Notice tone="warning">
          最多 {MAX_PROJECT_MEMORY_CONTENT_CHARS} 个字，还需要删去 {excess} 个。
        </Notice>
      )}
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}
