import { desktop } from '../../bridge/desktop.ts'
import { createGenerationNodes } from '../nodes/generation-nodes.ts'
import { createWorkspaceCore } from './core/workspace-core.ts'
import type { WorkspaceHost } from './workspace-host.ts'

/** The core and the features of one shown canvas, in the order in which they need each other. */
export function createWorkspace(host: WorkspaceHost) {
  const core = createWorkspaceCore(host)
  const generation = createGenerationNodes(core, desktop())
  return Object.freeze({
    ...core,
    generation,
  })
}

export type Workspace = ReturnType<typeof createWorkspace>
