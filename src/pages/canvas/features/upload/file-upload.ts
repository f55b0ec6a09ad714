import type { CanvasDraftNode, Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { uploadSentence, type UploadOutcome } from './import-upload-files.ts'

/** The world point from which the files are to lie; null for wherever there is room for all of them. */
export type UploadOrigin = Point | null

export interface FileUploadNeeds {
  readonly canImport: () => boolean
  /** Shows the system's file picker; false when there is none. */
  readonly showPicker: () => boolean
  readonly onStart: () => void
  readonly storeFiles: (files: readonly File[], origin: UploadOrigin) => Promise<UploadOutcome>
  readonly insertNodes: (nodes: readonly CanvasDraftNode[]) => boolean
  readonly onImported: (nodeIds: readonly string[]) => void
}

export interface UploadState {
  /** How many files are being imported; 0 at rest. */
  readonly busyCount: number
  /** What went wrong in the last import, until the user has read it. */
  readonly message: string
}

type TakeNodes = (nodeIds: readonly string[]) => void

/** One import at a time. */
export interface FileUpload extends ReadableStore<UploadState> {
  readonly canUpload: () => boolean
  /** Opens the system's file picker. */
  readonly open: (origin: UploadOrigin) => boolean
  /** The picker's answer; no files when it was cancelled. */
  readonly onPicked: (files: readonly File[]) => void
  readonly importFiles: (files: readonly File[], origin: UploadOrigin, onInserted?: TakeNodes) => boolean
  readonly dismissMessage: () => void
}

function failureReport({ nodes, importFailures }: UploadOutcome): string {
  if (importFailures.length === 0) return ''
  const summary = nodes.length > 0 ? '部分文件未能导入，成功导入的文件已保留。' : '文件未能保存到当前画布。'
  return [summary, ...importFailures.map(({ fileName, message }) => `${fileName}：${message}`)].join('\n')
}

export function createFileUpload(needs: FileUploadNeeds): FileUpload {
  const { getSnapshot, subscribe, set } = createStore<UploadState>({ busyCount: 0, message: '' })
  const canUpload = () => getSnapshot().busyCount === 0 && needs.canImport()
  let picking: { readonly origin: UploadOrigin } | null = null

  /** Answers what is to be told. An outcome that arrives after the canvas was left changes nothing. */
  async function run(files: readonly File[], origin: UploadOrigin, onInserted?: TakeNodes): Promise<string> {
    try {
      needs.onStart()
      const outcome = await needs.storeFiles(files, origin)
      if (!needs.canImport()) return ''
      if (outcome.nodes.length > 0) {
        if (!needs.insertNodes(outcome.nodes)) return '文件未能加入画布，请重试上传。'
        const nodeIds = outcome.nodes.map(({ id }) => id)
        needs.onImported(nodeIds)
        onInserted?.(nodeIds)
      }
      return failureReport(outcome)
    } catch (failure) {
      return uploadSentence(failure, '上传文件失败，请重试。')
    }
  }

  function importFiles(files: readonly File[], origin: UploadOrigin, onInserted?: TakeNodes): boolean {
    if (files.length === 0 || !canUpload()) return false
    set({ busyCount: files.length, message: '' })
    void run(files, origin, onInserted).then((message) => set({ busyCount: 0, message }))
    return true
  }

  return Object.freeze<FileUpload>({
    getSnapshot,
    subscribe,
    canUpload,
    importFiles,
    open(origin) {
      if (!canUpload()) return false
      picking = { origin }
      return needs.showPicker()
    },
    onPicked(files) {
      if (picking) importFiles(files, picking.origin)
      picking = null
    },
    dismissMessage: () => set({ ...getSnapshot(), message: '' }),
  })
}
