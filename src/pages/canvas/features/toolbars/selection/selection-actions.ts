/*
 * Builds the models of both toolbars from a scene snapshot and carries out their actions. Each
 * factory pairs getModel with run, and the caller hands run the key of the model that it was
 * showing. Run builds the model anew, compares the keys and checks that the action is still
 * offered before it calls the command. A click on an outdated toolbar therefore ends as canceled
 * instead of acting on a different selection.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { groupSurfaceColor, normalizeGroupSurfaceColorId } from '#shared/canvas/group-palette.ts'
import { isUsableFrame, unionFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { ARRANGE_MODES } from '#shared/canvas/layout/selected-layout.ts'
import { groupFrameAround } from '#shared/canvas/nodes/size-policies.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import { canGroup } from '#shared/canvas/scene/session/group-commands.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { multiSelectionKey } from '#pages/canvas/engine/constants.ts'
import { actionError, CANCELED, type ActionResult } from '#pages/canvas/core/action-result.ts'
import {
  batchDownloadsOf,
  downloadArtifactBatch,
  type BatchDownloads,
  type BatchResult,
} from '../commands/downloads.ts'
import type { ToolbarAction } from '../node/toolbar-actions.ts'

// What the toolbars of a selected group and of several selected nodes offer and do.

export type GroupActionId = 'color' | 'toggle-collapse' | 'arrange' | 'batch-download' | 'ungroup'
export type MultiSelectionActionId = 'group' | 'batch-download' | 'batch-duplicate'

interface SelectionModel<Id extends string> extends BatchDownloads {
  readonly selectionKey: string
  readonly actions: readonly ToolbarAction<Id>[]
  readonly actionCount: number
}

export interface GroupToolbarModel extends SelectionModel<GroupActionId> {
  readonly groupId: string
  readonly memberIds: readonly string[]
  readonly activeMemberId?: string
  readonly collapsed: boolean
  readonly surfaceColorId?: string
  readonly frame: Frame
  /** A request made with an older key is refused. */
  readonly actionKey: string
}

export interface MultiSelectionToolbarModel extends SelectionModel<MultiSelectionActionId> {
  readonly nodeIds: readonly string[]
}

export interface SelectionActionNeeds {
  readonly session: CanvasSceneSession
  /**
   * Without it the batch download is not offered, since both factories derive canSave from its
   * presence.
   */
  readonly saveArtifactsAs?: DesktopBridge['saveArtifactsAs']
  readonly focusCanvas: () => void
}

export const ARRANGE_NAMES = Object.freeze({ grid: '宫格', horizontal: '水平', vertical: '垂直' })

const succeeded = (message: string): ActionResult => ({ status: 'success', message })
const offers = (model: SelectionModel<string>, actionId: string) => model.actions.some(({ id }) => id === actionId)
/**
 * Returns a list of one or none, so that callers can spread it into their actions in place.
 */
const downloadAction = ({ downloadDescriptors }: BatchDownloads, canSave: boolean) =>
  canSave && downloadDescriptors.length > 0 ? [{ id: 'batch-download', label: '批量下载' } as const] : []

export function buildGroupToolbarModel(snapshot: SceneSnapshot, canSave: boolean): GroupToolbarModel | null {
  const { selection, groupsById, nodesById } = snapshot
  // As with a single node, a size of one may also mean the other sort of selection, in which case
  // groupIds is empty and the id falls back to ''.
  const [groupId = ''] = selectionSize(selection) === 1 ? selection.groupIds : []
  const group = groupsById.get(groupId)
  // Member ids without a node in the scene drop out here, which the next check relies on.
  const members = group?.memberIds.flatMap((id) => nodesById.get(id) ?? []) ?? []
  // Refuses a group with missing members: three ids but two nodes give null. It covers a missing
  // group as well, because 0 differs from undefined.
  if (members.length !== group?.memberIds.length) return null
  const { memberIds, activeMemberId, collapsed, frame } = group
  const surfaceColorId = normalizeGroupSurfaceColorId(group.surfaceColorId)
  const downloads = batchDownloadsOf(members)
  // Ties the key to one revision of the selection, not just to the group.
  const selectionKey = `${groupId}:${selection.selectionRevision}`
  const actions: ToolbarAction<GroupActionId>[] = [
    { id: 'color', label: `编组颜色：${groupSurfaceColor(surfaceColorId).label}`, hasPopup: 'menu' },
    collapsed
      ? { id: 'toggle-collapse', label: '展开编组', icon: 'expand' }
      : { id: 'toggle-collapse', label: '折叠编组' },
    { id: 'arrange', label: '组内排列', hasPopup: 'menu' },
    ...downloadAction(downloads, canSave),
    { id: 'ungroup', label: '解除编组' },
  ]
  // Holds what a request depends on and becomes the action key below. The frame is left out on
  // purpose of the key's use: moving or resizing the group does not make a click outdated, while
  // collapsing, recoloring or changing members does.
  const keyed = { activeMemberId, collapsed, memberIds, selectionKey, surfaceColorId, ...downloads }
  return Object.freeze({
    ...keyed,
    groupId,
    frame,
    actions,
    actionCount: actions.length,
    actionKey: JSON.stringify(keyed),
  })
}

/**
 * Ungrouping goes through deleteSelection. That fits because run has just confirmed that the group
 * is the sole thing selected.
 */
export function createGroupToolbarActions(needs: SelectionActionNeeds & { readonly deleteSelection: () => boolean }) {
  const { session, saveArtifactsAs } = needs
  const getModel = () => buildGroupToolbarModel(session.sceneStore.getSnapshot(), !!saveArtifactsAs)

  // For commands after which work goes on in the canvas. Setting a color does not use it and
  // leaves the focus where it is.
  function backOnCanvas(message: string): ActionResult {
    needs.focusCanvas()
    return succeeded(message)
  }

  // The value matters to 'color' and 'arrange'; the other commands ignore it.
  type Command = (model: GroupToolbarModel, value?: string | null) => BatchResult | Promise<BatchResult>
  const commands: Record<GroupActionId, Command> = {
    'batch-download': (model) =>
      downloadArtifactBatch(model.downloadDescriptors, saveArtifactsAs, model.skippedDownloadCount),
    color({ groupId }, colorId) {
      // Undefined means that no color was given and cancels, whereas null is a real choice, the
      // default color. An id that does not normalize to a known color cancels before the session
      // is touched.
      if (colorId === undefined || (colorId !== null && !normalizeGroupSurfaceColorId(colorId))) return CANCELED
      return session.setBasicGroupSurfaceColor(groupId, colorId)
        ? succeeded(`编组颜色已设为${groupSurfaceColor(colorId).label}`)
        : actionError('编组颜色未更新，请重新选择后再试')
    },
    'toggle-collapse': ({ groupId, collapsed }) =>
      session.setBasicGroupCollapsed(groupId, !collapsed)
        ? backOnCanvas(collapsed ? '已展开编组' : '已折叠编组')
        : actionError(collapsed ? '展开编组未完成，请重新选择后再试' : '折叠编组未完成，请重新选择后再试'),
    arrange({ groupId }, mode) {
      // Turns away a missing or unknown mode, and narrows the type for the calls below.
      if (!isOneOf(mode, ARRANGE_MODES)) return CANCELED
      return session.arrangeBasicGroup(groupId, mode)
        ? backOnCanvas(`已按${ARRANGE_NAMES[mode]}方式整理组内节点`)
        : actionError('组内排列未完成，请重新选择后再试')
    },
    ungroup: () =>
      needs.deleteSelection() ? backOnCanvas('已解除编组') : actionError('解除编组未完成，请重新选择后再试'),
  }

  return Object.freeze({
    getModel,
    // Being async, it gives a promise for the commands that finish at once as well as for the
    // download.
    async run(actionKey: string, actionId: GroupActionId, value?: string | null): Promise<BatchResult> {
      const model = getModel()
      return model?.actionKey === actionKey && offers(model, actionId) ? commands[actionId](model, value) : CANCELED
    },
  })
}

/**
 * A selection that mixes nodes with a group does not count, however many nodes it has.
 */
const isMultiSelection = ({ selection }: SceneSnapshot) => selection.nodeIds.size >= 2 && selection.groupIds.size === 0

export function measureSelectionFrame(
  snapshot: SceneSnapshot,
  getPresentedFrame?: (nodeId: string) => Frame | null,
): Frame | null {
  if (!isMultiSelection(snapshot)) return null
  const frames = [...snapshot.selection.nodeIds].map((id) => {
    const node = snapshot.nodesById.get(id)
    // A presented frame, if there is one, goes before the frame worked out from the node. An id
    // without either yields no frame.
    return getPresentedFrame?.(id) ?? (node && visibleNodeFrame(node))
  })
  // One unusable frame spoils the whole result: with three nodes of which one has no frame, the
  // answer is null and not the union of the other two.
  const union = frames.every(isUsableFrame) ? unionFrames(frames) : null
  return isUsableFrame(union) ? union : null
}

export function buildMultiSelectionToolbarModel(
  snapshot: SceneSnapshot,
  canSave: boolean,
): MultiSelectionToolbarModel | null {
  if (!isMultiSelection(snapshot)) return null
  const nodeIds = [...snapshot.selection.nodeIds]
  // Unlike in a group, ids without a node are skipped here and do not cost the whole toolbar.
  const downloads = batchDownloadsOf(nodeIds.flatMap((id) => snapshot.nodesById.get(id) ?? []))
  const actions: ToolbarAction<MultiSelectionActionId>[] = [
    ...(canGroup(snapshot, nodeIds) ? [{ id: 'group', label: '编组' } as const] : []),
    ...downloadAction(downloads, canSave),
    { id: 'batch-duplicate', label: '批量复制' },
  ]
  // Made from the node ids alone, so moving or editing the nodes does not make a click outdated.
  const selectionKey = multiSelectionKey(nodeIds)
  return Object.freeze({ ...downloads, nodeIds, selectionKey, actions, actionCount: actions.length })
}

export function createMultiSelectionToolbarActions(
  needs: SelectionActionNeeds & { readonly duplicateSelectionBelow: () => boolean },
) {
  const { session, saveArtifactsAs } = needs
  // Called apart from its store, so getSnapshot must not depend on being called as a method.
  const scene = session.sceneStore.getSnapshot
  const getModel = () => buildMultiSelectionToolbarModel(scene(), !!saveArtifactsAs)

  type Command = (model: MultiSelectionToolbarModel) => BatchResult | Promise<BatchResult>
  const commands: Record<MultiSelectionActionId, Command> = {
    group({ nodeIds }) {
      // Measured when the command runs, because the key says nothing of positions. No presented
      // frames are passed, so the nodes' own frames count.
      const frame = measureSelectionFrame(scene())
      if (!frame) return actionError('当前选区无法创建编组')
      // Without its padding the plate would lie hidden under the members, and its title on the first one's.
      if (!session.createBasicGroup(nodeIds, groupFrameAround(frame)))
        return actionError('编组未创建，选区可能已经发生变化')
      needs.focusCanvas()
      return succeeded('已创建基础编组')
    },
    'batch-duplicate': () =>
      needs.duplicateSelectionBelow() ? succeeded('已批量复制到下方') : actionError('复制未完成，请重新选择后再试'),
    'batch-download': (model) =>
      downloadArtifactBatch(model.downloadDescriptors, saveArtifactsAs, model.skippedDownloadCount),
  }

  return Object.freeze({
    getModel,
    // Works like the group's run, but compares the selection key, as there is no separate action
    // key here.
    async run(selectionKey: string, actionId: MultiSelectionActionId): Promise<BatchResult> {
      const model = getModel()
      return model?.selectionKey === selectionKey && offers(model, actionId) ? commands[actionId](model) : CANCELED
    },
  })
}
