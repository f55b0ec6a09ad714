/*
 * Puts two buttons on a dock bar: one opens the quick-create menu, the other starts an upload into
 * free space. The menu is not drawn here. The button writes to the shared pointer menu store and
 * reads back from it whether its own menu is open. The lock disables the first button, a running
 * import the second.
 */
import { Plus, Upload } from 'lucide-react'
import type { MouseEvent } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { useWorkspace } from '../use-workspace.ts'
import { useSelected } from '../../core/workspace-context.ts'
import { DockBar } from './dock-bar.tsx'
import { useCanvasTool } from './use-canvas-tool.ts'

export function AddBar() {
  const { rootRef, pointerMenuStore, camera, upload } = useWorkspace()
  const locked = useCanvasTool('canvasLocked')
  const importing = useSelected(upload, ({ busyCount }) => busyCount > 0)
  // Both fields must match, so a quick-create menu with another entry does not mark this button as
  // expanded.
  const menuOpen = useSelected(pointerMenuStore, (menu) => menu.mode === 'quick-create' && menu.entry === 'dock')

  function openMenu({ currentTarget: button }: MouseEvent<HTMLElement>) {
    const [boundary, bar] = [rootRef.current!.getBoundingClientRect(), button.parentElement!.getBoundingClientRect()]
    // Subtracting the boundary's corner makes window coordinates local to the workspace: a bar at
    // 20 in a workspace at 8 gives x = 20 - 8 - 4 = 8.
    const originLocal = { x: bar.left - boundary.left - 4, y: bar.bottom - boundary.top + 2 }
    pointerMenuStore.openQuickCreate({ entry: 'dock', boundary, originLocal, originWorld: camera.getFreeCentre() })
  }

  return (
    <div className="canvas-v3-add-bar" {...IGNORE_CANVAS_GESTURE}>
      <DockBar label="添加到画布">
        <Button
          variant="quiet"
          icon={Plus}
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          disabled={locked}
          title={locked ? '画布已锁定，解锁后可以添加节点' : undefined}
          onClick={openMenu}
        >
          添加节点
        </Button>
        <Button variant="quiet" icon={Upload} disabled={importing} onClick={upload.openInFreeSpace}>
          上传
        </Button>
      </DockBar>
    </div>
  )
}
