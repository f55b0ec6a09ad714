/*
 * Opens the reference picker for one node and runs uploads into that node through the composer.
 * Opening and uploading both write the editor's pending fields first, so the composer works on the
 * node with the latest input. Each upload holds a ticket from the tracker; closing the dialog or
 * unmounting invalidates it, and a late result then changes no state here.
 */
import { useEffect, useState } from 'react'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { ReferenceContext } from '../references/composer/types.ts'
import { ReferencePicker } from '../references/views/reference-picker.tsx'
import { createReferenceUploadTracker } from './shell/upload-tracker.ts'
import type { NodeEditor } from './use-node-editor.ts'

const UPLOAD_REFUSALS: Readonly<Record<MediaKind, string>> = {
  image: '上传失败，文件不是可用的图片，或超出了当前模型的参考数量。',
  video: '上传失败，文件不符合当前模型的视频参考能力。',
  audio: '上传失败，当前用途只接受一段音频。',
}

/** The picker's dialog, and uploads from it and from the clipboard. */
export function useReferencePicker<Kind extends MediaKind>({ kind, nodeId, composer, write }: NodeEditor<Kind>) {
  const [tracker] = useState(() => createReferenceUploadTracker(nodeId))
  const [context, setContext] = useState<ReferenceContext | null>(null)
  const [uploading, setUploading] = useState(false)
  const [message, setMessage] = useState('')
  useEffect(() => () => tracker.invalidate(), [tracker])

  function close(): void {
    tracker.invalidate()
    setContext(null)
    setUploading(false)
    setMessage('')
  }

  function open(): void {
    write()
    setMessage('')
    setContext(composer.getContext(nodeId))
  }

  async function upload(files: readonly File[]): Promise<void> {
    const ticket = tracker.begin(nodeId)
    const isCurrent = () => tracker.isCurrent(ticket, nodeId)
    let failure = ''
    write()
    setMessage('')
    setUploading(true)
    const wasTaken = await composer.upload(nodeId, files, {
      isCurrent,
      reportFailure: (sentence) => (failure = sentence),
    })
    // A stale ticket must leave everything alone: close has already reset the state, and a dialog
    // opened since then would be closed or would show this upload's message.
    if (!isCurrent()) return
    if (wasTaken) close()
    setUploading(false)
    // Set after close has cleared the message, so a failure reported for an upload that was still
    // taken stays visible. With the dialog gone it comes out as the notice.
    setMessage(failure || (wasTaken ? '' : UPLOAD_REFUSALS[kind]))
  }

  const dialog = context && (
    <ReferencePicker
      context={context}
      uploading={uploading}
      uploadMessage={message}
      onUpload={(files) => void upload(files)}
      onClose={close}
      onConfirm={(selections) => {
        // Every answer but 'failed' closes the dialog; after a failure it stays open with its
        // context.
        const isTaken = composer.setSelections(nodeId, selections) !== 'failed'
        if (isTaken) close()
        return isTaken
      }}
    />
  )
  return { open, upload, dialog, notice: context ? '' : message, setNotice: setMessage }
}
