/*
 * Binds the general file upload to one canvas: where files land, how their nodes enter the scene
 * and what the view does afterwards. Picked, dropped and chat files all pass through the same
 * upload store, so they share its limit of one import at a time. A given origin is kept, while a
 * null origin makes the finished nodes move together to a free place near the middle of the view.
 */
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { findFreeFrame } from '#shared/canvas/layout/free-placement.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { centredPosition, normalizeDraftPosition } from '#shared/canvas/nodes/size-policies.ts'
import { runtimeNodeFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { CanvasDraftNode, Point } from '#shared/canvas/types.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { createFileUpload, type FileUpload } from './file-upload.ts'
import { importCanvasUploadFiles, type UploadBridge } from './import-upload-files.ts'

export interface CanvasUpload extends FileUpload {
  readonly inputRef: { current: HTMLInputElement | null }
  /** Opens the picker for files that go where they cover nothing, near the middle of the view. */
  readonly openInFreeSpace: () => boolean
  /** The same place for files that come from the chat; answers the new nodes. */
  readonly importInFreeSpace: (files: readonly File[]) => Promise<readonly string[]>
  readonly onDropFiles: (files: readonly File[], origin: Point) => void
}

export function createCanvasUpload(core: WorkspaceCore, bridge: UploadBridge): CanvasUpload {
  const { host, session, camera } = core
  const inputRef: CanvasUpload['inputRef'] = { current: null }
  const upload = createFileUpload({
    canImport: () => core.isCurrent() && !core.blocked.getSnapshot(),
    showPicker() {
      // The input exists only while its component is mounted; without it the answer is false and
      // no picker opens.
      inputRef.current?.click()
      return inputRef.current !== null
    },
    onStart: core.draftFlush.flush,
    async storeFiles(files, origin) {
      // The import needs a real point even when none was chosen, so the free centre serves for the
      // first layout. The search for room follows the import, because it needs the finished nodes'
      // sizes and the scene as it is by then.
      const from = origin ?? camera.getFreeCentre()
      const outcome = await importCanvasUploadFiles(files, from, host.canvas.rootPath, bridge)
      return origin ? outcome : { ...outcome, nodes: inFreeSpace(outcome.nodes) }
    },
    insertNodes: (nodes) => session.insertDraftGraph(nodes, []),
    onImported: camera.revealSelectedNodes,
  })

  function onDropFiles(files: readonly File[], origin: Point): void {
    // Focus moves to the canvas only if the import was accepted. An empty drop or a blocked canvas
    // is refused without a toast.
    if (upload.getSnapshot().busyCount > 0) host.toasts.show({ text: '上一批文件还在导入，请稍后再拖入。' })
    else if (upload.importFiles(files, origin)) core.focusCanvas()
  }

  /** The nodes keep their places among each other. */
  function inFreeSpace(nodes: readonly CanvasDraftNode[]): CanvasDraftNode[] {
    const block = unionFrames(nodes.map((node) => visibleNodeFrame(runtimeNodeFromDraft(node, 0)!)))
    if (!block) return []
    const { nodesById, groupsById } = core.sceneStore.getSnapshot()
    const obstacles = [
      ...[...nodesById.values()].map((node) => visibleNodeFrame(node)),
      ...[...groupsById.values()].map(({ frame }) => frame),
    ]
    const { x, y } = findFreeFrame({ ...block, ...centredPosition(camera.getFreeCentre(), block) }, obstacles)
    return nodes.map((node) => {
      // Each node shifts by the distance the whole block moved: with the block at x 100 and room
      // found at x 500, a node at x 552 goes to 952.
      const position = { x: node.position.x + x - block.x, y: node.position.y + y - block.y }
      return { ...node, position: normalizeDraftPosition(position) }
    })
  }

  return Object.freeze<CanvasUpload>({
    ...upload,
    inputRef,
    openInFreeSpace: () => upload.open(null),
    importInFreeSpace: (files) =>
      new Promise((resolve) => {
        // A refused import never calls back, so the promise is settled here with no ids.
        if (!upload.importFiles(files, null, resolve)) resolve([])
      }),
    onDropFiles,
  })
}
