import { useEffect, useState } from 'react'
import { CanvasSurface } from './canvas-surface.tsx'
import { WorkspaceContext } from './workspace-context.ts'
import type { WorkspaceHost } from './workspace-host.ts'
import { createWorkspace } from './workspace.ts'
import './workspace.css'

export function CanvasWorkspace({ host }: { readonly host: WorkspaceHost }) {
  const [workspace] = useState(() => createWorkspace(host))
  useEffect(() => workspace.owned.dispose, [workspace])
  return (
    <WorkspaceContext value={workspace}>
      <CanvasSurface>
        {/* Over single nodes */}
        {/* Around the selection */}
        {/* Over the whole canvas */}
      </CanvasSurface>
    </WorkspaceContext>
  )
}
