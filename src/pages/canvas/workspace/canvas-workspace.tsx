import { useEffect, useState } from 'react'
import { NodeFeedbackLayer } from '../nodes/feedback/feedback-layer.tsx'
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
        <NodeFeedbackLayer />
        {/* Around the selection */}
        {/* Over the whole canvas */}
      </CanvasSurface>
    </WorkspaceContext>
  )
}
