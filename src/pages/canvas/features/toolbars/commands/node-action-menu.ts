/*
 * Decides which entries the context menu offers for a blank spot, an edge or a node, and runs the
 * one chosen. `getActions` works out flags from the current state and filters a fixed catalogue
 * with them. `runAction` finds the command by its id and looks the node up again, since the scene
 * can change while the menu is open. The menu keeps no state of its own and acts through the
 * functions in `needs`, with each outcome returned as an `ActionResult`.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { resolveNodeDisplayName } from '#shared/canvas/nodes/display-names.ts'
import { isTableNode, isTextNode } from '#shared/canvas/nodes/node-types.ts'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import type { RuntimeNode, SceneStore } from '#shared/canvas/scene/types.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { PointerTarget } from '#pages/canvas/engine/ports.ts'
import { actionError, CANCELED, SUCCESS, successIf, type ActionResult } from '#pages/canvas/core/action-result.ts'
import type { WorkspaceSlots } from '#pages/canvas/core/slots.ts'
import { isNodeActionEnabled, type NodeActionFlags, type NodeActionId } from '../../menus/node-action-flags.ts'
import type { PointerMenuAction } from '#pages/ui/pointer-menu.tsx'
import { exportTableFile, type TableExportFormat } from '../../table/model/table-export.ts'
import { artifactDownloadDescriptor, saveArtifact } from './downloads.ts'
import {
  isReadyForFullscreen,
  matchesMediaPresentation,
  openVideoFullscreenPreview,
  type FullscreenSessions,
} from './node-media.ts'

export interface NodeActionMenuNeeds extends Pick<WorkspaceSlots, 'openTableEditor' | 'openTextEditor'> {
  readonly sceneStore: Pick<SceneStore, 'getSnapshot' | 'canUndo' | 'canRedo'>
  /**
   * Either function may be absent; the entries that depend on it are then not offered.
   */
  readonly files: Partial<Pick<DesktopBridge, 'saveArtifactAs' | 'saveTextFileAs'>>
  readonly workflowScopeKey: string
  readonly getMediaPresentation: (nodeId: string) => MediaPresentation | null
  readonly mediaSessionStore: FullscreenSessions
  readonly canEditNode: (nodeId: string) => boolean
  readonly canUploadFiles: () => boolean
  readonly uploadFiles: (origin: Point) => boolean
  readonly hasClipboard: () => boolean
  readonly pasteSelection: (origin: Point) => boolean
  /**
   * Like `deleteSelection`, this takes no node id. The commands act on whatever is selected when
   * they run, so the node under the menu must be part of the selection by then.
   */
  readonly copySelection: () => boolean
  readonly runHistory: (step: 'undo' | 'redo') => boolean
  readonly arrangeScene: () => void
  readonly fitScene: () => void
  readonly renameNode: (nodeId: string) => boolean
  readonly deleteSelection: () => boolean
  readonly deleteEdge: (edgeId: string) => boolean
  // An entry is offered only where what it needs is given.
  readonly canCreateBlankDesign?: () => boolean
  /**
   * May reject; the menu turns the rejection into an error result.
   */
  readonly createBlankDesign?: (origin: Point) => Promise<void>
  readonly canShowResource?: (nodeId: string) => boolean
  readonly showResource?: (nodeId: string) => boolean
  readonly canSplitImages?: (nodeId: string) => boolean
  /**
   * `all` chooses between every candidate and only the one that is shown.
   */
  readonly splitImages?: (nodeId: string, all: boolean) => boolean
  readonly addNodeToChatReference?: ((nodeId: string) => void) | undefined
}

export interface NodeActionMenu {
  readonly getActions: WorkspaceSlots['getMenuActions']
  readonly runAction: WorkspaceSlots['runMenuAction']
}

/**
 * Narrows the id to those known to the flag check. Entries under `children` keep the wider type,
 * as they are not checked one by one.
 */
type MenuEntry = PointerMenuAction & { readonly id: NodeActionId }
/**
 * Keyed by plain strings because action ids arrive as such. An id without a command yields
 * undefined, which `runAction` turns into `CANCELED`.
 */
type Commands<Subject> = Readonly<Record<string, (subject: Subject) => ActionResult | Promise<ActionResult>>>

/**
 * Entries appear in the order written here, because filtering keeps it. Only the top level is
 * filtered: the two split entries come and go with their parent. A new kind of target needs a key
 * here, and an empty list means that it has no menu entries.
 */
const CATALOGUE: Readonly<Record<PointerTarget['kind'], readonly MenuEntry[]>> = {
  blank: [
    { id: 'upload-files', label: '上传文件', group: 'add' },
    { id: 'blank-design', label: '空白设计', group: 'add' },
    { id: 'paste', label: '粘贴', group: 'add' },
    { id: 'undo', label: '撤销', group: 'history' },
    { id: 'redo', label: '重做', group: 'history' },
    { id: 'arrange', label: '整理画布', group: 'view' },
    { id: 'fit', label: '显示全部', group: 'view' },
  ],
  edge: [{ id: 'delete-edge', label: '删除连线', group: 'delete', danger: true }],
  group: [],
  node: [
    { id: 'edit-node', label: '编辑', group: 'open' },
    { id: 'table-fullscreen', label: '全屏编辑', group: 'open' },
    { id: 'video-fullscreen', label: '全屏播放', group: 'open' },
    { id: 'add-reference', label: '添加到对话', group: 'open' },
    { id: 'rename', label: '重命名', group: 'edit' },
    { id: 'copy', label: '复制', group: 'edit' },
    {
      id: 'split-images',
      label: '拆分图片',
      group: 'edit',
      children: [
        { id: 'split-image-one', label: '拆出当前图片', group: 'split' },
        { id: 'split-image-all', label: '拆出全部图片', group: 'split' },
      ],
    },
    { id: 'save-as', label: '另存为…', group: 'file' },
    { id: 'export-csv', label: '导出 CSV', group: 'file' },
    { id: 'export-markdown', label: '导出 Markdown', group: 'file' },
    { id: 'show-resource', label: '在资源中查看', group: 'file' },
    { id: 'delete', label: '删除', group: 'delete', danger: true },
  ],
}

export function createNodeActionMenu(needs: NodeActionMenuNeeds): NodeActionMenu {
  const { sceneStore, files, mediaSessionStore } = needs
  const scene = sceneStore.getSnapshot
  // Undefined both for a node that may not be edited and for one that is gone. Everything on a
  // node hangs on this, so a node that may not be edited offers not even copying or saving.
  const editableNode = (nodeId: string) => (needs.canEditNode(nodeId) ? scene().nodesById.get(nodeId) : undefined)

  // Gives an empty string unless the node has a video presentation that matches it in this
  // workflow scope. The flag and the command share this lookup, so they judge by the same rule.
  function videoSessionOf(node: RuntimeNode): string {
    const media = needs.getMediaPresentation(node.id)
    return media?.kind === 'video' && matchesMediaPresentation(node, media, needs.workflowScopeKey)
      ? media.sessionKey
      : ''
  }

  // Asked anew for each menu. Arranging needs at least two nodes and fitting one, so a canvas with
  // a single node offers only 显示全部 of the two.
  const blankFlags = (): NodeActionFlags => ({
    canUploadFiles: needs.canUploadFiles(),
    canCreateBlankDesign: needs.canCreateBlankDesign?.(),
    canPaste: needs.hasClipboard(),
    canUndo: sceneStore.canUndo(),
    canRedo: sceneStore.canRedo(),
    canArrange: scene().nodesById.size > 1,
    canFit: scene().nodesById.size > 0,
  })

  // Called only for a node that passed `editableNode`, which is why copying and deleting need no
  // further test. An optional check that was not given leaves its flag undefined.
  function nodeFlags(node: RuntimeNode): NodeActionFlags {
    const isTable = isTableNode(node)
    // Both export formats go through the same save function, so one condition covers them.
    const canExport = isTable && !!files.saveTextFileAs
    return {
      canSplitImages: needs.canSplitImages?.(node.id),
      canShowResource: needs.canShowResource?.(node.id),
      canAddReference: !!needs.addNodeToChatReference,
      canCopy: true,
      canDelete: true,
      canEditNode: isTable || isTextNode(node),
      canExportCsv: canExport,
      canExportMarkdown: canExport,
      canRename: resolveNodeDisplayName(node) !== null,
      canSaveAs: !!files.saveArtifactAs && artifactDownloadDescriptor(node) !== null,
      canTableFullscreen: isTable,
      canVideoFullscreen: isReadyForFullscreen(videoSessionOf(node), mediaSessionStore),
    }
  }

  function flagsOf(target: PointerTarget): NodeActionFlags {
    if (target.kind === 'blank') return blankFlags()
    if (target.kind === 'edge') return { canDeleteEdge: scene().edgesById.has(target.id) }
    // A group also comes this way, but its catalogue is empty, so the flags make no difference
    // there.
    const node = editableNode(target.id)
    return node ? nodeFlags(node) : {}
  }

  async function exportTable(node: RuntimeNode, format: TableExportFormat): Promise<ActionResult> {
    if (!isTableNode(node)) return CANCELED
    const outcome = await exportTableFile(node.content, format, files.saveTextFileAs)
    // Three outcomes are kept apart: an error carries its message, a saved file is a success, and
    // anything else, such as a closed dialog, is neither.
    return outcome.status === 'error' ? actionError(outcome, '表格导出失败') : successIf(outcome.status === 'saved')
  }

  // For commands that return nothing: unless they throw, they count as done. The function is taken
  // from `needs` when the menu is created, while the other commands look theirs up when they run.
  const succeeding = (command: () => void) => () => {
    command()
    return SUCCESS
  }

  // Each command gets the world point where the menu was opened. Uploading and the blank design
  // ask for permission again, as the answer may have changed since the menu was drawn.
  const blankCommands: Commands<Point> = {
    'upload-files': (origin) => successIf(needs.canUploadFiles() && needs.uploadFiles(origin)),
    'blank-design': (origin) =>
      needs.canCreateBlankDesign?.() && needs.createBlankDesign
        ? needs.createBlankDesign(origin).then(
            () => SUCCESS,
            (failure: unknown) => actionError(failure, '空白设计未能打开。'),
          )
        : CANCELED,
    paste: (origin) => successIf(needs.pasteSelection(origin)),
    undo: () => successIf(needs.runHistory('undo')),
    redo: () => successIf(needs.runHistory('redo')),
    arrange: succeeding(needs.arrangeScene),
    fit: succeeding(needs.fitScene),
  }

  // Comparing with `true` turns the undefined of a missing optional function into a plain false.
  // 编辑 tries the table editor first and goes on to the text editor only if that one did not open.
  const nodeCommands: Commands<RuntimeNode> = {
    'show-resource': ({ id }) => successIf(needs.showResource?.(id) === true),
    'split-image-one': ({ id }) => successIf(needs.splitImages?.(id, false) === true),
    'split-image-all': ({ id }) => successIf(needs.splitImages?.(id, true) === true),
    'edit-node': ({ id }) => successIf(needs.openTableEditor(id) || needs.openTextEditor(id)),
    'table-fullscreen': ({ id }) => successIf(needs.openTableEditor(id, { fullscreen: true })),
    'export-csv': (node) => exportTable(node, 'csv'),
    'export-markdown': (node) => exportTable(node, 'markdown'),
    'video-fullscreen'(node) {
      // Looked up again when the command runs, so a session that no longer matches the node is not
      // played.
      const sessionKey = videoSessionOf(node)
      return sessionKey ? openVideoFullscreenPreview(sessionKey, mediaSessionStore) : CANCELED
    },
    rename: ({ id }) => successIf(needs.renameNode(id)),
    'save-as': (node) => saveArtifact(artifactDownloadDescriptor(node), files.saveArtifactAs),
    'add-reference'({ id }) {
      // The function returns nothing, so success can only mean that there was one to call.
      needs.addNodeToChatReference?.(id)
      return successIf(!!needs.addNodeToChatReference)
    },
    copy: () => successIf(needs.copySelection()),
    delete: () => successIf(needs.deleteSelection()),
  }

  return Object.freeze<NodeActionMenu>({
    getActions(target) {
      const flags = flagsOf(target)
      // Reads the flags once and filters with them, so all entries of one menu are judged by the
      // same state.
      return CATALOGUE[target.kind].filter(({ id }) => isNodeActionEnabled(id, flags))
    },
    async runAction(actionId, target, originWorld) {
      if (target.kind === 'blank') return blankCommands[actionId]?.(originWorld) ?? CANCELED
      if (target.kind === 'edge') return successIf(actionId === 'delete-edge' && needs.deleteEdge(target.id))
      const node = editableNode(target.id)
      // Covers both a node that is gone or locked by now and an id without a command. The method
      // is async, so callers await immediate and delayed results alike.
      return (node && nodeCommands[actionId]?.(node)) ?? CANCELED
    },
  })
}
