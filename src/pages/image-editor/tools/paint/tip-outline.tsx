/*
 * Draws a circle of the brush's size around the pointer, converted from document to stage
 * coordinates, and nothing while there is no pointer position.
 */
import type { ReadableStore } from '#shared/kit/store.ts'
import { useStore } from '../../../ui/use-store.ts'
import type { Point } from '../../document/geometry.ts'
import { stagePoint } from '../../drawing/view.ts'
import type { ToolProps } from '../../editor/types.ts'

interface OutlineProps extends ToolProps {
  /** In the document's pixels. */
  readonly size: number
  readonly pointer: ReadableStore<Point | null>
}

/** A brush's size under the pointer. */
export function TipOutline({ editor, size, pointer }: OutlineProps) {
  const view = useStore(editor.view)
  const at = useStore(pointer)
  if (!at) return null
  const { x, y } = stagePoint(view, at)
  // At least 2, so that a small brush stays visible when zoomed out: size 4 at scale 0.5 would
  // give a radius of 1.
  const radius = Math.max(2, (size * view.scale) / 2)
  return (
    <svg className="editor-overlay">
      <circle className="editor-tip" data-under cx={x} cy={y} r={radius} />
      <circle className="editor-tip" cx={x} cy={y} r={radius} />
    </svg>
  )
}
