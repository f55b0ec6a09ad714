import { ArchiveRestore, Folder, FolderOpen, FolderX, Plus } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '../../ui/button.tsx'
import type { MenuItem } from '../../ui/menu.tsx'
import { useApp } from '../app-context.ts'
import { projectEntry } from '../library/entries.ts'
import type { Project } from '../library/library.ts'
import { CanvasList, ListProblem } from './canvas-list.tsx'
import { RowWithMenu } from './row-menu.tsx'

export function ProjectSection({ project }: { readonly project: Project }) {
  const { canvases, library } = useApp()
  const [expanded, setExpanded] = useState(true)
  const missing = project.status === 'missing'
  const Icon = missing ? FolderX : expanded ? FolderOpen : Folder

  function createCanvas() {
    setExpanded(true)
    canvases.createInProject(project)
  }

  const items: MenuItem[] = [
    { label: '新建画布', icon: Plus, disabled: missing, onSelect: createCanvas },
    ...(project.hasArchivedCanvases
      ? [{ label: '恢复归档画布', icon: ArchiveRestore, onSelect: () => canvases.restoreArchived(project) }]
      : []),
  ]

  return (
    <div className="sidebar-project">
      <RowWithMenu className="project-folder-row" name={project.name} items={items}>
        <button
          type="button"
          title={project.folderPath}
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        >
          <Icon aria-hidden />
          <span className="ui-ellipsis">{project.name}</span>
        </button>
        {!missing && (
          <IconButton
            icon={Plus}
            label={`在“${project.name}”中新建画布`}
            title="新建画布"
            size="small"
            onClick={createCanvas}
          />
        )}
      </RowWithMenu>
      {expanded && project.error && (
        <ListProblem error={project.error} onRetry={() => void library.refreshProject(project)} />
      )}
      {expanded && (
        <CanvasList
          status={project.status}
          entries={project.canvases.map((workflow) => projectEntry(project, workflow))}
        />
      )}
    </div>
  )
}
