/*
 * Ties the press gesture to one workspace: it refuses nodes that cannot be edited and selects the
 * target just before the menu opens. The core owns the gesture.
 */
import type { PointerTarget } from '../../engine/ports.ts'
import { isSelected } from '#shared/canvas/scene/selection.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { createContextPressGesture, type ContextPressGesture } from './context-press.ts'

export function createContextMenuPress(core: WorkspaceCore): ContextPressGesture {
  /** "复制" and "删除" act on the selection, so the target has to be in it. */
  function selectTarget(target: PointerTarget): void {
    // A target already in the selection leaves it whole, so a menu opened on one of five selected
    // nodes still acts on all five.
    if (target.kind === 'blank' || isSelected(core.sceneStore.getSnapshot().selection, target)) return
    const transactionId = core.session.nextTransactionId('context-select')
    core.getController()?.dispatchIntent({ type: 'selection.single', target, mode: 'replace', transactionId })
  }

  return core.owned.own(
    createContextPressGesture({
      store: core.pointerMenuStore,
      canOpenContext: (target) => target.kind !== 'node' || core.canEditNode(target.id),
      onBeforeOpenContext: selectTarget,
    }),
  )
}
