/*
 * Exports, copies and imports canvases and projects through one shared dialog. Each exported
 * dialog supplies its texts and one or more choices of work; PackageDialog runs the chosen one,
 * shows its progress and error, and closes when the work answers true. The work itself is done by
 * the package commands of the canvases.
 */
import { type ReactNode, useState } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Select } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { type CanvasEntry, PERSONAL_SPACE_NAME } from '../library/entries.ts'
import type { Project } from '../library/library.ts'
import { useWork } from '../state/use-work.ts'

interface PackageDialogProps {
  readonly title: string
  readonly description: ReactNode
  /**
   * The sentence to fall back on when the work throws.
   */
  readonly failure: string
  /** The main one last. Each answers false when the user backed out of the file dialog. */
  readonly choices: readonly { readonly label: string; readonly work: () => Promise<boolean> }[]
  readonly children?: ReactNode
}

function PackageDialog({ title, description, failure, choices, children }: PackageDialogProps) {
  const { canvases, closeDialog } = useApp()
  const progress = useStore(canvases.packages.progress)
  const { busy, error, run } = useWork(failure)
  // An answer of false leaves the dialog open and shows no error, so the user can try again. A
  // thrown error is left to `run`.
  const start = (work: () => Promise<boolean>) => run(async () => (await work()) && closeDialog())
  const actions = (
    <>
      <Button disabled={busy} onClick={closeDialog}>
        取消
      </Button>
      {choices.map(({ label, work }, index) => {
        // While any choice is at work, the main button shows it, even if another one was pressed;
        // the others are only disabled.
        const isMain = index === choices.length - 1
        return (
          <Button
            key={label}
            variant={isMain ? 'primary' : undefined}
            data-autofocus={isMain || undefined}
            disabled={busy && !isMain}
            busy={busy && isMain}
            onClick={() => start(work)}
          >
            {label}
          </Button>
        )
      })}
    </>
  )
  // An unknown or zero total gives no fraction. Otherwise 30 of 120 bytes give 0.25, and a count
  // beyond the total is held at 1.
  const fraction = progress?.bytesTotal ? Math.min(1, progress.bytesDone / progress.bytesTotal) : undefined
  return (
    <Dialog title={title} description={description} onClose={busy ? undefined : closeDialog} actions={actions}>
      {children}
      {busy && progress && <ProgressBar label={title} fraction={fraction} />}
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}

/**
 * Shared by both exports and the copy, so it has to stay true for all three.
 */
const WHAT_TRAVELS = (
  <>
    会一起带走：画布的全部内容、素材、生成结果和它们的历史版本、图片的编辑图层，以及旧版本保存在画布里的对话。
    <br />
    不会带走：助手的对话和撤销记录、记忆、资源的标签与收藏、没有用到的文件，以及云端任务编号，所以对方不能继续生成
    Midjourney 图片的变体。
  </>
)

export function ExportDialog({ entry }: { readonly entry: CanvasEntry }) {
  const { canvases } = useApp()
  return (
    <PackageDialog
      title={`导出“${entry.title}”`}
      description={WHAT_TRAVELS}
      failure="画布没有导出，请重试。"
      choices={[{ label: '选择保存位置', work: () => canvases.packages.exportCanvas(entry) }]}
    />
  )
}

export function ExportProjectDialog({ project }: { readonly project: Project }) {
  const { canvases } = useApp()
  return (
    <PackageDialog
      title={`导出项目“${project.name}”`}
      description={WHAT_TRAVELS}
      failure="项目没有导出，请重试。"
      choices={[{ label: '选择保存位置', work: () => canvases.packages.exportProject(project) }]}
    />
  )
}

/** Of a personal canvas into a project, or the other way round. */
export function CopyDialog({ entry }: { readonly entry: CanvasEntry }) {
  const { canvases, library } = useApp()
  // Projects in any other state cannot be chosen as the target.
  const projects = useStore(library).projects.filter(({ status }) => status === 'ready')
  // The first ready project is chosen to begin with. The path is kept rather than the project,
  // because the list can be replaced while the dialog is open.
  const [folderPath, setFolderPath] = useState(projects[0]?.folderPath ?? '')
  // Looked up on each render, so it becomes undefined once the chosen project is no longer ready.
  const project = projects.find((each) => each.folderPath === folderPath)
  const isPersonal = entry.kind === 'personal'
  const { copyToPersonal, copyToProject } = canvases.packages
  // Without a project to copy to, this answers false: nothing is copied and the dialog stays open.
  // A personal canvas needs a project, while one from a project needs no target.
  const copy = async () => (isPersonal ? project !== undefined && copyToProject(entry, project) : copyToPersonal(entry))
  const options = projects.map(({ folderPath: value, name: label }) => ({ value, label }))
  return (
    <PackageDialog
      title={isPersonal ? `复制“${entry.title}”到项目` : `复制“${entry.title}”到“${PERSONAL_SPACE_NAME}”`}
      description={WHAT_TRAVELS}
      failure="画布没有复制，请重试。"
      choices={[{ label: '复制', work: copy }]}
    >
      {isPersonal && (
        <Select label="项目" value={folderPath} options={options} placeholder="还没有项目" onChange={setFolderPath} />
      )}
    </PackageDialog>
  )
}

/**
 * Importing a canvas comes last and is therefore the main button, with the focus on it.
 */
export function ImportDialog() {
  const { canvases } = useApp()
  return (
    <PackageDialog
      title="导入"
      description="画布文件（.kelpflow）会成为“我的画布”里的一张新画布，项目文件（.tessary）会在你选择的位置建立一个新的项目文件夹。"
      failure="没有导入，请重试。"
      choices={[
        { label: '导入项目', work: canvases.packages.importProject },
        { label: '导入画布', work: canvases.packages.importCanvas },
      ]}
    />
  )
}
