import { CirclePlus } from 'lucide-react'
import { V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { productionNodeKind, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { useWorkspace } from '../use-workspace.ts'
import { shallowEqual, useScene } from '../../core/workspace-context.ts'
import { useCanvasTool } from './use-canvas-tool.ts'
import './dock.css'

/** A canvas with more than this is a collection, not a first try. */
const MOST_NODES = 3

const BUTTONS = { image: '用它生成新图', text: '按它生成图片' } as const

interface FirstSource {
  readonly node: RuntimeNode
  readonly kind: keyof typeof BUTTONS
}

/** The selected picture or text of a canvas on which nothing has been linked or generated yet. */
function firstSource({ nodesById, edgesById, selection }: SceneSnapshot): FirstSource | undefined {
  if (edgesById.size > 0 || nodesById.size > MOST_NODES || selection.nodeIds.size !== 1) return undefined
  const nodes = [...nodesById.values()]
  if (nodes.some((node) => productionNodeKind(node))) return undefined
  const node = nodes.find(({ id }) => selection.nodeIds.has(id))
  const kind = resolveNodeKind(node)
  const isSource = kind === 'image' || (kind === 'text' && trimmedText(node?.content.text) !== '')
  return node && isSource ? { node, kind } : undefined
}

/** Nothing else tells a newcomer how to go on from a picture or a text, and its port may lie outside the window. */
export function FirstLinkHint() {
  const { creation, focusCanvas } = useWorkspace()
  const locked = useCanvasTool('canvasLocked')
  const source = useScene(firstSource, shallowEqual)
  if (!source || locked) return null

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
        点击{CONTENT_KIND_LABELS[source.kind]}右侧的
        <CirclePlus role="img" aria-label="加号" />
        继续创作，或者直接
      </p>
      <Button variant="primary" onClick={() => createBeside(source.node)}>
        {BUTTONS[source.kind]}
      </Button>
    </div>
  )
}
