/*
 * Shows one past image, video or audio in a dialog, with a way to its node if that is still on the
 * canvas. The bytes are read once on mounting and turned into an object URL, which lives exactly
 * as long as the effect that made it.
 */
import { LocateFixed } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { HistoryMediaAnswer, HistoryMediaRequest } from '#shared/bridge/assistant-runtime.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useSurface } from './surface.ts'

interface MediaPreviewProps {
  readonly title: string
  /** Empty when the medium belongs to no node. */
  readonly nodeId: string
  /**
   * A function, so the request is built only when the read starts.
   */
  readonly request: () => HistoryMediaRequest
  readonly onClose: () => void
}

/**
 * null means the read is still under way.
 */
type Loaded = { readonly type: 'image' | 'video' | 'audio'; readonly url: string } | 'unavailable' | null

function Medium({ loaded, title }: { readonly loaded: Loaded; readonly title: string }) {
  if (loaded === null) return <Waiting>正在读取素材…</Waiting>
  if (loaded === 'unavailable') return <Notice tone="warning">这份素材暂时无法预览。</Notice>
  if (loaded.type === 'image') return <img src={loaded.url} alt={title} />
  if (loaded.type === 'audio') return <audio src={loaded.url} controls aria-label={title} />
  return <video src={loaded.url} controls aria-label={title} />
}

/** A medium as it was when the message was sent or the step was done. */
export function MediaPreview({ title, nodeId, request, onClose }: MediaPreviewProps) {
  const { assistant } = useSurface()
  // A plain read without a subscription: changes in the conversation do not render the dialog
  // again.
  const { place } = assistant.conversation.getSnapshot()
  const [loaded, setLoaded] = useState<Loaded>(null)
  // As an effect event it sees the current request without being a dependency, so a parent passing
  // a new function on each render does not start another read.
  const read = useEffectEvent(() => assistant.readMedia(request()))

  useEffect(() => {
    let url = ''
    let isWanted = true
    function take(answer: HistoryMediaAnswer): void {
      // An answer arriving after cleanup is dropped before an object URL is made, since nobody
      // would be left to revoke it.
      if (!isWanted) return
      if (!answer.ok) return setLoaded('unavailable')
      url = URL.createObjectURL(new Blob([new Uint8Array(answer.bytes)], { type: answer.mimeType }))
      setLoaded({ type: answer.type, url })
    }
    read().then(take, () => isWanted && setLoaded('unavailable'))
    return () => {
      isWanted = false
      // The browser keeps the blob in memory until its URL is revoked or the page goes away.
      URL.revokeObjectURL(url)
    }
  }, [])

  function reveal(): void {
    onClose()
    place?.revealNode(nodeId)
  }

  // Without a place the comparison is with undefined and fails, so the button is left out.
  const isOnCanvas = nodeId !== '' && place?.describe([nodeId]).length === 1
  return (
    <Dialog
      title={title}
      className="chat-media"
      width={720}
      onClose={onClose}
      actions={
        isOnCanvas && (
          <Button icon={LocateFixed} onClick={reveal}>
            在画布上查看
          </Button>
        )
      }
    >
      <Medium loaded={loaded} title={title} />
    </Dialog>
  )
}
