/*
 * Shows a starting message on a canvas without nodes, with one button for each kind that can be
 * created. A button creates its node at the free centre that the camera reports. The hint
 * disappears as soon as the scene holds a node.
 */
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { CREATABLE_KINDS, type CreatableKind } from '../commands/manual-node-record.ts'
import { KIND_ICONS } from '../menus/quick-create-menu.tsx'
import { useWorkspace } from '../use-workspace.ts'
import { useScene } from '../../core/workspace-context.ts'
import { useCanvasTool } from './use-canvas-tool.ts'
import './dock.css'

export function EmptyCanvasHint() {
  const { creation, camera, focusCanvas } = useWorkspace()
  const locked = useCanvasTool('canvasLocked')
  // The early return stands after the last hook, so the order of hooks is the same with and
  // without nodes.
  if (useScene(({ nodesById }) => nodesById.size > 0)) return null

  function create(kind: CreatableKind) {
    // The pressed button goes away with the hint, so the focus moves to the canvas before the node
    // is created.
    focusCanvas()
    creation.createFromMenu(kind, camera.getFreeCentre())
  }

  return (
    <div className="canvas-v3-empty-hint">
      <h2>从一个想法开始</h2>
      <p>
        {locked
          ? '画布已锁定，在左下角解锁后即可添加节点。'
          : '双击空白处新建节点，或把图片、视频、音频和文档拖到这里。'}
      </p>
      <div role="group" aria-label="新建节点" {...IGNORE_CANVAS_GESTURE}>
        {CREATABLE_KINDS.map((kind) => (
          <Button key={kind} icon={KIND_ICONS[kind]} disabled={locked} onClick={() => create(kind)}>
            {CONTENT_KIND_LABELS[kind]}
          </Button>
        ))}
      </div>
      <small>
        <kbd>空格</kbd> + 拖动平移
        <kbd>Ctrl</kbd> + 滚轮缩放
      </small>
    </div>
  )
}
