/*
 * Covers the app while it saves before exiting or hiding, and asks what to do when the save was
 * not confirmed. A view without a reason shows progress; one with a reason offers to stay or to go
 * on, and closeSave receives the decision.
 */
import { useEffect } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'

const TEXTS = {
  exit: {
    saving: '保存完成后会自动退出。',
    unconfirmed: '关闭前没有确认保存完成',
    goOn: '仍然退出',
    risk: '现在退出，最近的改动可能会丢失。',
  },
  hide: {
    saving: '保存完成后会隐藏到托盘。',
    unconfirmed: '隐藏到托盘前没有确认保存完成',
    goOn: '仍然隐藏',
    risk: '最近的改动还没有写入文件。',
  },
}

export function CloseSaveOverlay() {
  const { closeSave, unsavedPicture } = useApp()
  const view = useStore(closeSave)
  const isEditingPicture = useStore(unsavedPicture)

  // Runs after the dialog is rendered, and again for each new view, so the report never comes
  // before there is something to see.
  useEffect(() => {
    if (view) closeSave.reportDisplayed()
  }, [view, closeSave])

  if (!view) return null
  const texts = TEXTS[view.action]
  // No buttons and no way to close here: there is nothing to decide yet.
  if (!view.reason) {
    return (
      <Dialog title="正在保存画布" description={texts.saving} width={380}>
        <ProgressBar label="正在保存画布" />
      </Dialog>
    )
  }

  // Hiding keeps the usual texts even while a picture is being edited; only exiting warns of
  // losing that edit.
  const losesPicture = isEditingPicture && view.action === 'exit'
  const stay = () => closeSave.decide('stay')
  const actions = (
    <>
      <Button variant="danger" onClick={() => closeSave.decide('continue')}>
        {texts.goOn}
      </Button>
      <Button variant="primary" data-autofocus onClick={stay}>
        留在应用
      </Button>
    </>
  )
  return (
    <Dialog
      key="decision"
      title={losesPicture ? '正在编辑的图片还没有保存' : '保存没有完成'}
      description={losesPicture ? '现在退出，这次编辑中的修改会丢失。' : `${texts.unconfirmed}。${texts.risk}`}
      onClose={stay}
      actions={actions}
    />
  )
}
