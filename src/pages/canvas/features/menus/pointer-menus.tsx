/*
 * Mounts both pointer menus on one shared store, whose mode decides which of them draws, and wires
 * their choices to the workspace's actions, node creation and canvas focus.
 */
import { useWorkspace } from '../use-workspace.ts'
import { CanvasContextMenu } from './canvas-context-menu.tsx'
import { QuickCreateMenu } from './quick-create-menu.tsx'

export function PointerMenus() {
  const { pointerMenuStore: store, slots, creation, focusCanvas } = useWorkspace()
  return (
    <>
      <CanvasContextMenu
        store={store}
        getActions={slots.getMenuActions}
        onAction={slots.runMenuAction}
        onRequestCanvasFocus={focusCanvas}
      />
      <QuickCreateMenu store={store} onCreate={creation.createFromMenu} onRequestCanvasFocus={focusCanvas} />
    </>
  )
}
