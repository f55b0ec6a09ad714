import type { ReactNode } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { CanvasEntry } from '../library/entries.ts'
import { useWork } from '../state/use-work.ts'

interface PackageDialogProps {
  readonly title: string
  readonly description: ReactNode
  readonly choose: string
  readonly failure: string
  /** False when the user backed out of the file dialog. */
  readonly work: () => Promise<boolean>
}

function PackageDialog({ title, description, choose, failure, work }: PackageDialogProps) {
  const { canvases, closeDialog } = useApp()
  const progress = useStore(canvases.packages.progress)
  const { busy, error, run } = useWork(failure)
  const start = async () => {
    if (await work()) closeDialog()
  }
  const actions = (
    <>
      <Button disabled={busy} onClick={closeDialog}>
        取消
      </Button>
      <Button variant="primary" data-autofocus busy={busy} onClick={() => run(start)}>
        {choose}
      </Button>
    </>
  )
  const fraction = progress?.bytesTotal ? Math.min(1, progress.bytesDone / progress.bytesTotal) : undefined
  return (
    <Dialog title={title} description={description} onClose={busy ? undefined : closeDialog} actions={actions}>
      {busy && progress && <ProgressBar label={title} fraction={fraction} />}
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}

export function ExportDialog({ entry }: { readonly entry: CanvasEntry }) {
  const { canvases } = useApp()
  const description = (
    <>
      文件里有画布的全部内容：素材、生成结果和它们的历史版本、图片的编辑图层，以及旧版本保存在画布里的对话。
      <br />
      不会带走：助手的对话和撤销记录、记忆、资源的标签与收藏、没有用到的文件，以及云端任务编号，所以对方不能继续生成
      Midjourney 图片的变体。
    </>
  )
  return (
    <PackageDialog
      title={`导出“${entry.title}”`}
      description={description}
      choose="选择保存位置"
      failure="画布没有导出，请重试。"
      work={() => canvases.packages.exportCanvas(entry)}
    />
  )
}

export function ImportDialog() {
  const { canvases } = useApp()
  return (
    <PackageDialog
      title="导入画布"
      description="选择别人导出的画布文件（.kelpflow），它会成为“我的画布”里的一张新画布。"
      choose="选择文件"
      failure="画布没有导入，请重试。"
      work={canvases.packages.importCanvas}
    />
  )
}
