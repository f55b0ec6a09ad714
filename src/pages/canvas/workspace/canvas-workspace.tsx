import type { WorkspaceHost } from './workspace-host.ts'

export function CanvasWorkspace({ host }: { readonly host: WorkspaceHost }) {
  return <div className="canvas-v3-workspace" data-scope-key={host.runtime.activeWorkflowScopeKey} />
}
