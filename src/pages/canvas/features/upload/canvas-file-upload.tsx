/*
 * Renders the hidden file input behind the upload feature, together with a progress line and a
 * dialog for failures. The upload object clicks the input through inputRef, so its picker can open
 * only while this component is mounted. Picked files go to upload.onPicked, and the store's
 * busyCount and message then decide what is shown.
 */
import type { ChangeEvent } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { Spinner } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { CanvasOperationDialog } from '../generation/editor/frame/canvas-operation-dialog.tsx'
import { useWorkspace } from '../use-workspace.ts'
import { UPLOAD_ACCEPT } from './import-upload-files.ts'
import './upload.css'

export function CanvasFileUpload() {
  const { upload } = useWorkspace()
  const { inputRef, dismissMessage } = upload
  const { busyCount, message } = useStore(upload)

  function onChange({ currentTarget: input }: ChangeEvent<HTMLInputElement>) {
    // Copied into an array before the input is cleared, because clearing the value also empties
    // the input's own file list.
    const files = [...(input.files ?? [])]
    // Or the same file could not be picked again.
    input.value = ''
    upload.onPicked(files)
  }

  const acknowledge = (
    <Button variant="primary" data-autofocus onClick={dismissMessage}>
      知道了
    </Button>
  )
  return (
    <>
      <input
        ref={inputRef}
        className="canvas-v3-upload-input"
        type="file"
        accept={UPLOAD_ACCEPT}
        multiple
        hidden
        onChange={onChange}
      />
      {busyCount > 0 && (
        <p className="canvas-v3-upload-progress" role="status" {...IGNORE_CANVAS_GESTURE}>
          <Spinner />
          正在导入 {busyCount} 个文件…
        </p>
      )}
      {message && (
        <CanvasOperationDialog title="上传文件未完成" onClose={dismissMessage} actions={acknowledge}>
          <p className="canvas-v3-upload-message">{message}</p>
        </CanvasOperationDialog>
      )}
    </>
  )
}
