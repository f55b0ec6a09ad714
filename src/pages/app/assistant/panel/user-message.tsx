/*
 * Draws a message of the user: its attachments as chips, its text, folded when long, and a footer
 * that depends on its `fate`. A taken message can be saved to memory, a moved one leads to the
 * thread that has it now, and an unanswered one can be sent again. Chips preview media and reveal
 * other kinds of attachment on the canvas.
 */
import { AudioLines, ChevronDown, FileText, Film, Group, Image, type LucideIcon, RotateCcw } from 'lucide-react'
import { memo, useState } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { type SentAttachment, sentAttachments } from '../conversation/attachments.ts'
import type { MessageFate, TranscriptEntry } from '../view/transcript.ts'
import { CopyButton } from '../text/answer-text.tsx'
import { MediaPreview } from './media-preview.tsx'
import { RememberButton } from './remember-button.tsx'
import { useMember, useSurface } from './surface.ts'

/**
 * Keyed by the full set of kinds, so a new kind of attachment does not compile until it has an
 * icon.
 */
export const ATTACHMENT_ICONS: Readonly<Record<SentAttachment['kind'], LucideIcon>> = {
  image: Image,
  video: Film,
  audio: AudioLines,
  text: FileText,
  group: Group,
  node: FileText,
}

/** A longer text is folded, so that a pasted script does not push the answer away. */
const FOLDED_LENGTH = 600
const FOLDED_LINES = 12

interface UserMessageProps {
  readonly message: Extract<TranscriptEntry, { kind: 'user' }>['message']
  readonly fate: MessageFate
}

export const UserMessage = memo(function UserMessage({ message, fate }: UserMessageProps) {
  const { conversation } = useSurface().assistant
  const { attachmentRefs, body, messageId } = message
  // Either measure is enough: 601 characters in one line fold, and so do 13 short lines. The limit
  // of 13 parts ends the split as soon as the answer is known; 12 lines give 12 parts and stay
  // open. `length` counts UTF-16 units, while the label of the button counts code points, so many
  // an emoji is two here and one there.
  const isLong = body.length > FOLDED_LENGTH || body.split('\n', FOLDED_LINES + 1).length > FOLDED_LINES
  const [isOpen, setIsOpen] = useState(false)
  return (
    <article className="chat-user" data-fate={fate} aria-label="你的消息">
      {attachmentRefs.length > 0 && (
        <div className="chat-chips">
          {sentAttachments(attachmentRefs).map((attachment) => (
            <SentChip key={attachment.id} attachment={attachment} messageId={messageId} />
          ))}
        </div>
      )}
      <div className="chat-said">
        {fate === 'taken' && <RememberButton message={message} />}
        <CopyButton text={body} label="复制消息" />
        <div className="chat-bubble">
          <p data-folded={(isLong && !isOpen) || undefined}>{body}</p>
          {isLong && (
            <button type="button" className="chat-unfold" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
              <ChevronDown aria-hidden />
              {isOpen ? '收起' : `展开全文 · ${[...body].length.toLocaleString('zh-CN')} 字`}
            </button>
          )}
        </div>
      </div>
      {fate === 'moved' && (
        <footer>
          <span>已在另一个对话中处理</span>
          <Button size="small" variant="quiet" onClick={() => conversation.openThread(message.movedToThreadId!)}>
            打开
          </Button>
        </footer>
      )}
      {fate === 'unanswered' && (
        <footer>
          <span>没有任务处理这条消息</span>
          <SendAgain message={message} />
        </footer>
      )}
    </article>
  )
})

function SendAgain({ message }: Pick<UserMessageProps, 'message'>) {
  const { sending } = useSurface().assistant
  // Without a thread this is false, and the button is not drawn at all.
  const isWritable = useMember('thread')?.state === 'active'
  // One message at a time: while the outbox holds one, the button stays visible but disabled.
  const isSending = useMember('outbox') !== null
  return (
    isWritable && (
      <Button
        size="small"
        variant="quiet"
        icon={RotateCcw}
        disabled={isSending}
        onClick={() => void sending.sendAgain(message)}
      >
        重新发送
      </Button>
    )
  )
}

function SentChip({ attachment, messageId }: { readonly attachment: SentAttachment; readonly messageId: string }) {
  const { conversation } = useSurface().assistant
  const [isOpen, setIsOpen] = useState(false)
  const { id, kind, targetId, title } = attachment
  const Icon = ATTACHMENT_ICONS[kind]
  const isMedium = isMediaKind(kind)
  // The place is read at the moment of the click, so the chip need not subscribe to it. For an
  // attachment that is no medium, a click without a place does nothing.
  function open(): void {
    if (isMedium) setIsOpen(true)
    else conversation.getSnapshot().place?.revealNode(targetId)
  }
  return (
    <>
      <button
        type="button"
        className="chat-chip"
        title={isMedium ? `预览「${title}」` : `在画布上查看「${title}」`}
        onClick={open}
      >
        <Icon aria-hidden />
        <span className="ui-ellipsis">{title}</span>
      </button>
      {isOpen && (
        <MediaPreview
          title={title}
          nodeId={targetId}
          request={() => ({ scope: conversation.threadScope(), messageId, attachmentRef: id })}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  )
}
