import { CirclePlus } from 'lucide-react'
import { V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { productionNodeKind, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { useWorkspace } from '../use-workspace.ts'
import { useScene } from '../../core/workspace-context.ts'
import { useCanvasTool } from './viewport-dock.tsx'
import './dock.css'

/** A canvas with more than this is a collection, not a first try. */
const MOST_NODES = 3

/** The selected picture of a canvas on which nothing has been linked or generated yet. */
function firstPicture({ nodesById, edgesById, selection }: SceneSnapshot): RuntimeNode | undefined {
  if (edgesById.size > 0 || nodesById.size > MOST_NODES || selection.nodeIds.size !== 1) return undefined
  const nodes = [...nodesById.values()]
  if (nodes.some((node) => productionNodeKind(node))) return undefined
  return nodes.find((node) => selection.nodeIds.has(node.id) && resolveNodeKind(node) === 'image')
}

/** Nothing else tells a newcomer how to go on from a picture, and its port may lie outside the window. */
export function FirstLinkHint() {
  const { creation, focusCanvas } = useWorkspace()
  const locked = useCanvasTool('canvasLocked')
  const picture = useScene(firstPicture)
  if (!picture || locked) return null

  function createBeside({ id, frame }: RuntimeNode) {
    focusCanvas()
    creation.createFromMenu(
      'image',
      { x: frame.x + frame.width, y: frame.y + frame.height / 2 },
      { sourceNodeId: id, sourcePortId: V2_OUTPUT_HANDLE_ID, sourceRole: 'source' },
    )
  }

  return (
    <div className="canvas-v3-link-hint" {...IGNORE_CANVAS_GESTURE}>
      <p>
        把图片右侧的
        <CirclePlus role="img" aria-label="加号" />
        拖到空白处，或者直接
      </p>
      <Button variant="primary" onClick={() => createBeside(picture)}>
        用它生成新图
      </Button>
    </div>
  )
}
