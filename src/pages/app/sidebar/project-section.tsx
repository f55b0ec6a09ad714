/*
 * Draws one project in the sidebar: a folder row that folds, its menu, and below it the problem
 * box and the canvases. Folding lives in a store shared by all projects as a list of folder paths,
 * and the row is redrawn from it. A project whose folder is missing keeps its row but loses its
 * menu and create button, and its problem box offers other ways out.
 */
import { ArchiveRestore, Folder, FolderOpen, FolderX, Plus, Upload } from 'lucide-react'
import { Button, IconButton } from '#pages/ui/button.tsx'
import type { MenuItem } from '#pages/ui/menu.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { projectEntry } from '../library/entries.ts'
import type { Project } from '../library/library.ts'
import { CanvasList, ListProblem } from './canvas-list.tsx'
import { RowWithMenu } from './row-menu.tsx'

export function ProjectSection({ project }: { readonly project: Project }) {
  const { canvases, dialog, foldedProjects } = useApp()
  const folded = useStore(foldedProjects)
  // The store lists the folded projects, not the open ones, so a project it has never seen starts
  // expanded.
  const expanded = !folded.includes(project.folderPath)
  const missing = project.status === 'missing'
  const Icon = missing ? FolderX : expanded ? FolderOpen : Folder

  function setExpanded(expand: boolean) {
    // Taking the own path out first prevents duplicates. From [A, B], folding A gives [B, A], and
    // expanding it then gives [B].
    const others = folded.filter((folderPath) => folderPath !== project.folderPath)
    foldedProjects.set(expand ? others : [...others, project.folderPath])
  }

  function createCanvas() {
    // Unfolds the project first, so that the new canvas gets its row in a visible list.
    setExpanded(true)
    canvases.createInProject(project)
  }

  const items: MenuItem[] = [
    { label: '新建画布', icon: Plus, onSelect: createCanvas },
    { label: '导出', icon: Upload, onSelect: () => dialog.set({ kind: 'export-project', project }) },
    ...(project.hasArchivedCanvases
      ? [{ label: '恢复归档画布', icon: ArchiveRestore, onSelect: () => canvases.restoreArchived(project) }]
      : []),
  ]

  // Handed over for a missing project too, but `RowWithMenu` leaves the action out when the item
  // list is empty.
  const createButton = (
    <IconButton
      icon={Plus}
      label={`在“${project.name}”中新建画布`}
      title="新建画布"
      size="small"
      onClick={createCanvas}
    />
  )

  return (
    <div className="sidebar-project">
      <RowWithMenu
        className="project-folder-row"
        name={project.name}
        items={missing ? [] : items}
        action={createButton}
      >
        <button
          type="button"
          title={project.folderPath}
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        >
          <Icon aria-hidden />
          <span className="ui-ellipsis">{project.name}</span>
        </button>
      </RowWithMenu>
      {expanded && project.error && <ProjectProblem project={project} />}
      {expanded && (
        <CanvasList
          status={project.status}
          entries={project.canvases.map((workflow) => projectEntry(project, workflow))}
        />
      )}
    </div>
  )
}

function ProjectProblem({ project }: { readonly project: Project }) {
  const { canvases, chooseProjectFolder } = useApp()
  // Retrying is offered in both cases. The second button depends on the status: a missing folder
  // cannot be opened, so the user may choose one instead.
  return (
    <ListProblem error={project.error} retry={() => canvases.listAgain(project)}>
      {project.status === 'missing' ? (
        <Button size="small" onClick={chooseProjectFolder}>
          添加项目
        </Button>
      ) : (
        <Button size="small" onClick={() => canvases.openProjectFolder(project)}>
          打开文件夹
        </Button>
      )}
    </ListProblem>
  )
}
