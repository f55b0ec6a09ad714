/*
 * Lets files be dropped on the canvas root and hands them on with the world point under the
 * pointer, until the returned release is called.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { listen } from '#pages/ui/listeners.ts'
import { localPoint } from '../interaction/pointer.ts'

export interface FileDropNeeds {
  readonly root: HTMLElement
  readonly getSnapshot: () => SceneSnapshot
  readonly markUserInteractionStarted: () => void
  readonly onDropFiles: (files: readonly File[], worldPoint: Point) => void
}

export function acceptDroppedFiles({
  root,
  getSnapshot,
  markUserInteractionStarted,
  onDropFiles,
}: FileDropNeeds): Release {
  return listen(root, {
    dragover(event) {
      // The browser fires drop only where dragover was cancelled; drags without files stay
      // untouched.
      if (event.dataTransfer?.types.includes('Files')) event.preventDefault()
    },
    drop(event) {
      const files = [...(event.dataTransfer?.files ?? [])]
      // A drop that another handler has already cancelled counts as taken.
      if (files.length === 0 || event.defaultPrevented) return
      markUserInteractionStarted()
      event.preventDefault()
      onDropFiles(files, screenToWorld(localPoint(event, root.getBoundingClientRect()), getSnapshot().viewport))
    },
  })
}
