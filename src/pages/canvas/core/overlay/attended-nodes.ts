/*
 * Works out which nodes should show their controls now, and hands out the store of a connection
 * being dragged. Both hooks reach the engine through a store that can still be empty, so each has
 * a fallback for that time.
 */
import { useMemo } from 'react'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import { createStore } from '#shared/kit/store.ts'
import { unique } from '#shared/kit/values.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { shallowEqual, useSelected, useCore } from '../workspace-context.ts'

/**
 * One shared store, so callers keep getting the same object while there is no engine.
 */
const NO_DRAG = createStore(null)

export function useConnectionDrag() {
  return useStore(useCore().engine)?.interactionController.connectionDrag ?? NO_DRAG
}

/** The nodes that show their controls: under the pointer or the keyboard, or selected alone; never one in a stack. */
export function useAttendedNodeIds(): readonly string[] {
  const { sceneStore, presentedFrames, engine: engines } = useCore()
  const engine = useStore(engines)
  const hover = engine?.interactionController.hover
  const changes = useMemo(
    () => ({
      getSnapshot: sceneStore.getSnapshot,
      // Presented frames count too, because a node can enter or leave a stack while the scene
      // stays the same.
      subscribe: (listener: () => void) =>
        releaseAll(presentedFrames.subscribe(listener), hover?.subscribe(listener) ?? (() => {})),
    }),
    [sceneStore, presentedFrames, hover],
  )
  // Ids that are not in the scene fall out in the filter, among them the blank one used when
  // nothing is hovered.
  return useSelected(
    changes,
    ({ selection, nodesById }) =>
      unique([
        ...(selectionSize(selection) === 1 ? selection.nodeIds : []),
        hover?.getHoveredNodeId() ?? '',
        hover?.getKeyboardNodeId() ?? '',
      ]).filter((id) => nodesById.has(id) && !engine?.materialNodeLayer.getPresentedSlice(id)),
    shallowEqual,
  )
}
