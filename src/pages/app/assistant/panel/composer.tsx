/*
 * Holds the message field with its attachments, mode controls and the send and stop buttons. Text
 * and attachments live in the drafts store under the key that sending gives, not in component
 * state, so typing goes to sending and comes back through useDraft. Sending, by Enter or button,
 * passes no text along: sending.send takes no arguments. The stop button and the cloud controls
 * follow the thread's runs, and an archived thread gets a notice in place of the whole field.
 */
import { ArrowUp, Plus, Square, X } from 'lucide-react'
import { type ClipboardEvent, type KeyboardEvent, useRef, useState, useSyncExternalStore } from 'react'
import { MAX_MESSAGE_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import { codePointLength, isFiniteNumber } from '#shared/kit/values.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import type { Attachment } from '../conversation/attachments.ts'
import { AttachmentPicker } from './attachment-picker.tsx'
import { ExecutionModeButton } from './execution-mode.tsx'
import { useMember, useSurface } from './surface.ts'
import { ATTACHMENT_ICONS } from './user-message.tsx'

/** From here on the field tells how much is left. */
const TELLS_LENGTH_FROM = 90_000

function useDraft() {
  const { drafts, sending } = useSurface().assistant
  // Another thread has another text.
  useMember('threadId')
  // The key is worked out anew at each read, so a change of thread shows the other draft.
  // drafts.get must return the same object while a draft is unchanged, or React would keep
  // rendering.
  return useSyncExternalStore(drafts.subscribe, () => drafts.get(sending.draftKey()))
}

export function Composer({ importFiles }: { readonly importFiles: (files: readonly File[]) => void }) {
  const { assistant, settings } = useSurface()
  const { sending, tasks } = assistant
  const { displayName } = useStore(settings).coreAssistant
  const outbox = useMember('outbox')
  const phase = useMember('phase')
  const place = useMember('place')
  const thread = useMember('thread')
  const canvas = useMember('canvas')
  const { attachments, text } = useDraft()
  // The pressed button doubles as the open flag and as the anchor the picker is placed by.
  const [pickerAt, setPickerAt] = useState<Element | null>(null)
  const activeRunId = thread?.activeRunId
  // No thread yet does not count as closed, so a first message can be written before a thread
  // exists.
  const isClosed = thread !== null && thread.state !== 'active'
  // Governs sending, the picker and the modes. The field itself needs only a place, so typing can
  // go on while the conversation is still loading.
  const isReady = place !== null && phase === 'ready' && !isClosed
  const canSend = isReady && text.trim() !== ''
  const isNext = useStore(sending.nextThreadId) !== ''
  const field = useRef<HTMLTextAreaElement>(null)
  // Counting code points walks the whole text, so it is put off until it can matter. UTF-16 length
  // is never below the code point count, so a short length rules out a long message; 0 hides the
  // counter. 60,000 emoji of two units each have a length of 120,000 and are shown as 60,000.
  const length = text.length < TELLS_LENGTH_FROM ? 0 : codePointLength(text)

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): void {
    // While an input method composes, Enter belongs to it.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || event.keyCode === 229) return
    // Comes before the test for sending, so Enter adds no line break even when nothing can be
    // sent. Shift+Enter has already returned above and breaks the line as usual.
    event.preventDefault()
    // A held key repeats keydown; ignoring repeats keeps one press from sending more than once.
    if (canSend && !event.repeat) void sending.send()
  }

  function onPaste(event: ClipboardEvent): void {
    const files = [...event.clipboardData.files]
    // Returning before preventDefault leaves ordinary text to the browser's own paste.
    if (files.length === 0 || !place?.importFiles) return
    event.preventDefault()
    importFiles(files)
  }

  function closePicker(isDone: boolean): void {
    setPickerAt(null)
    // What was chosen is now to be written about.
    if (isDone) field.current?.focus()
  }

  // Placed after all hooks, since a thread can become archived while the composer is mounted.
  if (isClosed) {
    return (
      <div className="chat-closed">
        <span>这个对话已归档，只能查看。</span>
        <Button size="small" onClick={assistant.conversation.newThread}>
          新建对话
        </Button>
      </div>
    )
  }
  // With an active run and a blank field only the stop button shows; once there is text, send
  // appears beside it. Without a run, send is always there. It stays enabled while an outbox
  // exists even if nothing new can be sent, and shows as busy then. Keying the stop button by run
  // gives each run a fresh one.
  return (
    <div className="chat-composer" data-disabled={!isReady || undefined}>
      {attachments.length > 0 && (
        <ul className="chat-chips" aria-label="添加的内容">
          {attachments.map((attachment) => (
            <AttachedChip key={attachment.id} attachment={attachment} />
          ))}
        </ul>
      )}
      <textarea
        ref={field}
        aria-label={`发给 ${displayName} 的消息`}
        placeholder={
          place
            ? activeRunId
              ? '继续补充，或交代下一件事…'
              : `想让 ${displayName} 做什么？`
            : '打开一张画布后就可以开始对话'
        }
        rows={1}
        spellCheck={false}
        disabled={!place}
        value={text}
        onChange={(event) => sending.type(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
      />
      <footer>
        <IconButton
          icon={Plus}
          label="添加画布内容或文件"
          aria-haspopup="dialog"
          aria-expanded={pickerAt !== null}
          disabled={!isReady}
          onClick={(event) => setPickerAt(event.currentTarget)}
        />
        <ExecutionModeButton disabled={!isReady} />
        {canvas?.routesNewTasks === false && <CloudControls />}
        <i />
        {isNext && <small role="status">上一条送达后发出</small>}
        {length > 0 && (
          <small role="status" data-over={length > MAX_MESSAGE_CODE_POINTS || undefined}>
            {length.toLocaleString('zh-CN')} / 100,000
          </small>
        )}
        {activeRunId && <StopButton key={activeRunId} stop={() => tasks.stop(activeRunId)} />}
        {(!activeRunId || text.trim() !== '') && (
          <IconButton
            className="chat-send"
            variant="primary"
            icon={ArrowUp}
            label="发送"
            title="发送（Enter）"
            busy={outbox !== null && (isNext || !canSend)}
            disabled={!canSend && !outbox}
            onClick={() => void sending.send()}
          />
        )}
      </footer>
      {pickerAt && <AttachmentPicker trigger={pickerAt} importFiles={importFiles} onClose={closePicker} />}
    </div>
  )
}

/** The application's own agent loop heeds no such mode and reports no use of its context. */
function CloudControls() {
  const { sending } = useSurface().assistant
  const { assistantMode } = useStore(sending.modes)
  const runs = useMember('runs')
  const thread = useMember('thread')
  // Reads the thread's latest run, active or not. Any gap on the way ends in an empty object, so
  // percent is undefined and the figure is left out. usedTokens falls back to admissionTokens only
  // when it is undefined.
  const {
    admissionTokens,
    percent,
    usedTokens = admissionTokens,
  } = runs[thread?.runIds.at(-1) ?? '']?.contextUsage ?? {}
  // The button is a toggle between two modes: pressed means asking at each step, and pressing it
  // again goes back to 'low-risk-auto'.
  const asks = assistantMode === 'ask-each-step'
  return (
    <>
      <Button
        size="small"
        variant="quiet"
        className="chat-mode"
        aria-pressed={asks}
        title="每次修改画布前先问我"
        onClick={() => sending.setAssistantMode(asks ? 'low-risk-auto' : 'ask-each-step')}
      >
        逐步确认
      </Button>
      {isFiniteNumber(percent) && (
        <small title={isFiniteNumber(usedTokens) ? `已用 ${usedTokens.toLocaleString('zh-CN')} 个词元` : undefined}>
          上下文 {Math.round(percent)}%
        </small>
      )}
    </>
  )
}

function StopButton({ stop }: { readonly stop: () => Promise<boolean> }) {
  const [isStopping, setIsStopping] = useState(false)
  return (
    <IconButton
      className="chat-stop"
      variant="secondary"
      icon={Square}
      label={isStopping ? '正在停止' : '停止任务'}
      busy={isStopping}
      onClick={() => {
        setIsStopping(true)
        // If stop resolves to true the button stays busy until the run is no longer active and the
        // button unmounts. False makes it available for another try.
        void stop().then((wasTaken) => wasTaken || setIsStopping(false))
      }}
    />
  )
}

function AttachedChip({ attachment }: { readonly attachment: Attachment }) {
  const { sending } = useSurface().assistant
  const { id, kind, previewPath, title } = attachment
  const Icon = ATTACHMENT_ICONS[kind]
  // An image without a preview path falls back to the icon of its kind, as the other kinds do.
  return (
    <li className="chat-chip">
      {previewPath && kind === 'image' ? <img src={previewPath} alt="" /> : <Icon aria-hidden />}
      <span className="ui-ellipsis">{title}</span>
      <button type="button" aria-label={`移除「${title}」`} title="移除" onClick={() => sending.detach(id)}>
        <X aria-hidden />
      </button>
    </li>
  )
}
