/*
 * Subscribes a component to one of the on/off canvas tools that are kept in the host's settings.
 */
import { useSelected } from '../../core/workspace-context.ts'
import { useWorkspace } from '../use-workspace.ts'

export type ToolSwitch = 'canvasLocked' | 'gridSnapEnabled' | 'miniMapVisible'

export function useCanvasTool(name: ToolSwitch): boolean {
  return useSelected(useWorkspace().host.settings, ({ canvasTools }) => canvasTools[name])
}
