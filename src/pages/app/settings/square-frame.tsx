/*
 * Embeds a square in an iframe and exchanges messages with it. The frame speaks first: its ready
 * message is answered with the remembered preferences, and its first intent marks it as listening.
 * From then on content is posted whenever it changes, and also on request. Requests for content,
 * for remembering a value and for closing are settled here; other intents go to `onIntent`.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { toVirtualAddress } from '#shared/bridge/private-schemes.ts'
import {
  type SquareContent,
  type SquareContentMessage,
  type SquareIntent,
  type SquareIntentMessage,
  type SquareKind,
  type SquareReadyMessage,
  type SquareStateMessage,
  squareUrl,
} from '#shared/bridge/squares.ts'
import { asRecord } from '#shared/kit/values.ts'
import { Waiting } from '#pages/ui/progress.tsx'
import { useApp } from '../app-context.ts'
import { createRemembered } from '../state/remembered.ts'

interface SquareFrameProps<Item> {
  readonly kind: SquareKind
  readonly title: string
  readonly content: SquareContent<Item>
  readonly onIntent: (intent: SquareIntent) => void
}

/** The main page's side of a square: it hears only its own frame, and speaks only to that frame's origin. */
export function SquareFrame<Item>({ kind, title, content, onIntent }: SquareFrameProps<Item>) {
  const { storage, closeDialog } = useApp()
  const frame = useRef<HTMLIFrameElement>(null)
  const [isListening, setIsListening] = useState(false)
  const origin = toVirtualAddress(squareUrl(kind))

  const post = useEffectEvent((message: SquareStateMessage | SquareContentMessage<Item>) =>
    frame.current?.contentWindow?.postMessage(message, origin),
  )

  const hear = useEffectEvent(
    ({ source, data }: MessageEvent<SquareReadyMessage | SquareIntentMessage | undefined>) => {
      // Both the sending window and the kind have to match. A message may carry no data at all,
      // hence the optional access.
      if (source !== frame.current?.contentWindow || data?.kind !== kind) return
      const preferences = createRemembered(
        storage,
        'tessary.shell.squares.v1',
        (stored) => asRecord(stored) as Record<string, string>,
      )
      if (data.type === 'square-bootstrap-ready')
        return post({ type: 'square-bootstrap-state', kind, preferences: preferences.getSnapshot() })
      const { intent } = data
      setIsListening(true)
      // To remember one key, the current snapshot is spread first, so the other keys keep their
      // values.
      if (intent.action === 'send-content') post({ type: 'square-content', content })
      else if (intent.action === 'remember')
        preferences.set({ ...preferences.getSnapshot(), [intent.key]: intent.value })
      else if (intent.action === 'close') closeDialog()
      else onIntent(intent)
    },
  )

  // The listener is added once. `hear` is an effect event, so it still reads the latest `content`
  // and `onIntent`.
  useEffect(() => {
    addEventListener('message', hear)
    return () => removeEventListener('message', hear)
  }, [])

  // Nothing is pushed before the frame has sent an intent, since a message posted earlier could
  // find no one listening.
  useEffect(() => {
    if (isListening) post({ type: 'square-content', content })
  }, [isListening, content])

  return (
    <div className="settings-square">
      <iframe ref={frame} title={title} src={`${origin}/`} />
      {!isListening && <Waiting>{`正在打开${title}…`}</Waiting>}
    </div>
  )
}
