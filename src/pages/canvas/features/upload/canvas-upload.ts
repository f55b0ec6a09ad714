import { findFreeFrame } from '#shared/canvas/layout/free-placement.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { centredPosition, defaultNodeFrames } from '#shared/canvas/nodes/size-policies.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { createFileUpload, type FileUpload } from './file-upload.ts'
import { importCanvasUploadFiles, type UploadBridge } from './import-upload-files.ts'

export interface CanvasUpload extends FileUpload {
  readonly inputRef: { current: HTMLInputElement | null }
  /** Opens the picker for a place near the middle of the view where a first file covers nothing. */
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
      inputRef.current?.click()
      return inputRef.current !== null
    },
    onStart: core.draftFlush.flush,
    storeFiles: (files, origin) => importCanvasUploadFiles(files, origin, host.canvas.rootPath, bridge),
    insertNodes: (nodes) => session.insertDraftGraph(nodes, []),
    onImported: camera.revealSelectedNodes,
  })

  function onDropFiles(files: readonly File[], origin: Point): void {
    if (upload.getSnapshot().busyCount > 0) host.toasts.show({ text: '上一批文件还在导入，请稍后再拖入。' })
    else if (upload.importFiles(files, origin)) core.focusCanvas()
  }

  function freeOrigin(): Point {
    const { nodesById, groupsById } = core.sceneStore.getSnapshot()
    const obstacles = [
      ...[...nodesById.values()].map((node) => visibleNodeFrame(node)),
      ...[...groupsById.values()].map(({ frame }) => frame),
    ]
    const size = defaultNodeFrames.media
    const { x, y } = findFreeFrame({ ...centredPosition(camera.getFreeCentre(), size), ...size }, obstacles)
    return { x, y }
  }

  return Object.freeze<CanvasUpload>({
    ...upload,
    inputRef,
    openInFreeSpace: () => upload.open(freeOrigin()),
    importInFreeSpace: (files) =>
      new Promise((resolve) => {
        if (!upload.importFiles(files, freeOrigin(), resolve)) resolve([])
      }),
    onDropFiles,
  })
}
