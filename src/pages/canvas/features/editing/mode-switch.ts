/*
 * Turns a text node into a table node or back. The switcher checks edit permission, revision and
 * selection, flushes pending drafts and hands the flushed draft to the controller. The controller
 * plans the change on that draft and writes nodes and edges in one call. After that the switcher
 * closes the node's editors and opens the one for the new mode. Both compare the scene revision
 * with the caller's, so that a switch is not applied to a scene the caller has not seen.
 */
import { resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import {
  planTextTableModeSwitch,
  type ModeSwitchPlan,
  type ModeSwitchReceipt,
  type TextTableModeName,
} from '#shared/canvas/table/mode-switch-plan.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { CANCELED, SUCCESS, type ActionResult } from '../../core/action-result.ts'
import type { DraftFlushCoordinator } from '../../core/draft-flush.ts'

/**
 * The size is taken of the whole selection, not of nodeIds alone, before the node itself is looked
 * for.
 */
export const isOnlySelected = ({ selection }: SceneSnapshot, nodeId: string): boolean =>
  selectionSize(selection) === 1 && selection.nodeIds.has(nodeId)

/**
 * The planner's refusals pass through unchanged. Its ready plan is left out, because the
 * controller turns it into a changed or a failed outcome.
 */
export type ModeSwitchOutcome =
  | Exclude<ModeSwitchPlan, { status: 'ready' }>
  | { readonly status: 'changed'; readonly receipt: ModeSwitchReceipt }
  | { readonly status: 'failed'; readonly message: string }

export interface TextTableModeController {
  /** Checks and writes one switch, as one undo step. */
  readonly switchMode: (
    nodeId: string,
    mode: TextTableModeName,
    flushedDraft?: CanvasDraft,
    expectedRevision?: number,
  ) => ModeSwitchOutcome
}

const failed = (message: string): ModeSwitchOutcome => Object.freeze({ status: 'failed', message })

export function createTextTableModeController(needs: {
  readonly bridge: CanvasSceneSession
  readonly onSceneChange?: (changedIds: readonly string[]) => void
}): TextTableModeController {
  const { bridge, onSceneChange } = needs
  return Object.freeze<TextTableModeController>({
    switchMode(givenId, mode, flushedDraft, expectedRevision) {
      const nodeId = givenId.trim()
      const snapshot = bridge.sceneStore.getSnapshot()
      // Compared with undefined, so revision 0 is still checked; a caller that omits the revision
      // skips this test.
      const stale = expectedRevision !== undefined && expectedRevision !== snapshot.sceneRevision
      if (stale || !isOnlySelected(snapshot, nodeId)) return failed('当前选择已经变化，本次模式切换已取消。')
      const draft = flushedDraft ?? bridge.flushDraft()
      const node = draft.nodes.find(({ id }) => id === nodeId)
      if (!node) return failed('当前节点已经不存在，无法切换文字或表格。')
      const plan = planTextTableModeSwitch({ edges: draft.edges, node, mode })
      if (plan.status !== 'ready') return plan
      // Comparing by identity works because the node was found in this same array. The other nodes
      // keep their identity.
      const nodes = draft.nodes.map((each) => (each === node ? plan.nextNode : each))
      // The draft and the snapshot that the plan rests on go along with the write. On a false
      // answer the switch is reported as failed, and onSceneChange is not called.
      if (!bridge.applyReferenceGraph(nodes, draft.edges, { draft, snapshot }))
        return failed('画布刚刚发生了变化，本次模式切换没有写入，请重试。')
      onSceneChange?.([nodeId])
      return Object.freeze({ status: 'changed', receipt: plan.receipt })
    },
  })
}

export interface ModeSwitcherNeeds {
  readonly bridge: Pick<CanvasSceneSession, 'sceneStore'>
  readonly controller: TextTableModeController
  readonly draftFlushCoordinator: Pick<DraftFlushCoordinator, 'tryFlush'>
  readonly canEditNode: (nodeId: string) => boolean
  readonly closeTableEditor: (nodeId: string) => void
  readonly closeTextEditor: (nodeId: string) => void
  readonly openTableEditor: (nodeId: string) => boolean
  readonly openTextEditor: (nodeId: string) => boolean
}

/** What the toolbar calls, with the scene revision that it showed. It reopens the editor in the new mode. */
export function createTextTableModeSwitcher(needs: ModeSwitcherNeeds) {
  const { canEditNode, controller } = needs
  const scene = needs.bridge.sceneStore.getSnapshot
  // Holds a node's id while its switch is on the stack. The work is synchronous, so this stops a
  // call that comes back in through a flush or an editor callback.
  const underWay = new Set<string>()
  const mayGoOn = (nodeId: string, revision: number) => canEditNode(nodeId) && scene().sceneRevision === revision

  function flushAndSwitch(nodeId: string, mode: TextTableModeName, revision: number): ActionResult {
    const flushed = needs.draftFlushCoordinator.tryFlush()
    // The checks are repeated because the flush may itself write an edit. If the toolbar showed
    // revision 12 and the flush makes it 13, the switch is canceled.
    if (flushed.status === 'blocked' || !mayGoOn(nodeId, revision) || !isOnlySelected(scene(), nodeId)) return CANCELED
    const outcome = controller.switchMode(nodeId, mode, flushed.draft, revision)
    // An outcome with a message ends here, before an editor is closed, so the user can go on
    // editing in the old mode.
    if ('message' in outcome) return { status: 'error', message: outcome.message }
    needs.closeTextEditor(nodeId)
    needs.closeTableEditor(nodeId)
    // The mode has already been written at this point. A refusal to open is reported, but does not
    // undo the switch.
    if (mode === 'text' ? needs.openTextEditor(nodeId) : needs.openTableEditor(nodeId)) return SUCCESS
    return { status: 'error', message: '模式已经切换，但编辑器没有打开。请重新选中节点后继续编辑。' }
  }

  function switchMode(nodeId: string, mode: TextTableModeName, revision: number): ActionResult {
    if (underWay.has(nodeId) || !mayGoOn(nodeId, revision)) return CANCELED
    // A node that already has the wanted kind counts as success, without a flush or an undo step.
    if (isOnlySelected(scene(), nodeId) && resolveNodeKind(scene().nodesById.get(nodeId)) === mode) return SUCCESS
    underWay.add(nodeId)
    try {
      // The finally block releases the id even if a flush or an editor throws; otherwise the node
      // could not be switched again.
      return flushAndSwitch(nodeId, mode, revision)
    } finally {
      underWay.delete(nodeId)
    }
  }

  return Object.freeze({ switchMode })
}
