/*
 * Asks the user to confirm a chosen folder as a project, or tells why it cannot be one. The
 * classification of the folder decides the text and the label of the confirming button. Confirming
 * opens the project when it is already listed and adds it otherwise, and the dialog closes only
 * after that has worked.
 */
import { Folder } from 'lucide-react'
import type { SelectedFolder } from '#shared/bridge/projects.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { useApp } from '../app-context.ts'
import { folderName } from '../library/library.ts'
import { FIRST_CANVAS_TITLE } from '../library/project-commands.ts'
import { useWork } from '../state/use-work.ts'

/**
 * Null stands for a folder that cannot be used, and the dialog then offers nothing but another
 * choice.
 */
function describe({
  classification,
  workflowCount,
  duplicateFolderPath,
}: SelectedFolder): { readonly text: string; readonly confirm: string } | null {
  // Comes before the classification, because a listed folder is to be opened, whatever kind it is.
  if (duplicateFolderPath) return { text: '这个项目已经在列表中，请直接切换原项目。', confirm: '切换到该项目' }
  switch (classification) {
    case 'first-empty':
      return {
        text: `将在这个文件夹中建立“${FIRST_CANVAS_TITLE}”，生成结果也会保存在这里。`,
        confirm: '添加并打开',
      }
    case 'ordinary-nonempty':
      return {
        text: `将在这个文件夹中建立“${FIRST_CANVAS_TITLE}”。文件夹里原有的文件不会被改动。`,
        confirm: '添加并打开',
      }
    case 'tessary-project':
      return { text: `这是一个已有的项目，包含 ${workflowCount} 张画布。`, confirm: '添加并打开' }
    case 'managed-personal':
      return { text: '这个文件夹属于“我的画布”，将作为个人画布打开。', confirm: '打开画布' }
    case 'blocked':
      return null
  }
}

export function AddProjectDialog({ folder }: { readonly folder: SelectedFolder }) {
  const { canvases, library, closeDialog, chooseProjectFolder } = useApp()
  const { busy, error, run } = useWork('项目没有添加，请重试。')
  const outcome = describe(folder)
  // For a blocked folder the reason is taken from the folder itself, with the sentence here as
  // fallback. Otherwise only a failed attempt to add it is shown.
  const failure = outcome ? error : userSentence(folder, '这个文件夹不能作为项目，请选择其他文件夹。')

  async function confirm() {
    // Without a duplicate path nothing matches and the folder is added. The same happens when the
    // project has left the list since the folder was chosen.
    const listed = library.getSnapshot().projects.find(({ folderPath }) => folderPath === folder.duplicateFolderPath)
    if (listed) canvases.openProject(listed)
    else await canvases.addProject(folder)
    // Not reached when adding throws: the dialog stays open and `run` supplies the error to show.
    closeDialog()
  }

  // Choosing again becomes the main button and takes the focus when there is nothing to confirm.
  const actions = (
    <>
      <Button
        variant={outcome ? 'secondary' : 'primary'}
        data-autofocus={outcome ? undefined : true}
        disabled={busy}
        onClick={chooseProjectFolder}
      >
        重新选择
      </Button>
      {outcome && (
        <Button variant="primary" busy={busy} data-autofocus onClick={() => run(confirm)}>
          {outcome.confirm}
        </Button>
      )}
    </>
  )
  return (
    <Dialog title="添加项目" width={480} onClose={busy ? undefined : closeDialog} actions={actions}>
      <div className="chosen-folder">
        <Folder aria-hidden />
        <strong className="ui-ellipsis">{folderName(folder.folderPath)}</strong>
        <small>{folder.folderPath}</small>
      </div>
      {outcome && <p className="ui-dialog-description">{outcome.text}</p>}
      {failure && <Notice tone="failure">{failure}</Notice>}
    </Dialog>
  )
}
