/*
 * Lays out the assistant panel and owns its geometry: list, transcript, open question, queue,
 * notices and composer sit inside one aside that is docked, floating, expanded or hidden. Sizes
 * are kept in the panel layout store; during a drag the handlers write styles straight to the
 * elements and call change once at the end, after which the layout effects apply the stored values
 * again. Files dropped on the panel and files handed over by the composer go through the same
 * importFiles, whose failure text comes back through the conversation's problem member and is
 * shown above the composer.
 */
import {
  type DragEvent,
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { classNames, IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { X } from 'lucide-react'
import { awaitsChoice, hasEnded } from '../conversation/projection-state.ts'
import { ConfirmationCard } from './cards/confirmation-card.tsx'
import { QuestionCard } from './cards/question-card.tsx'
import { SubmissionCard } from './cards/submission-card.tsx'
import { ChatHeader } from './chat-header.tsx'
import { Composer } from './composer.tsx'
import { QueueList } from './queue-list.tsx'
import { useMember, useSurface } from './surface.ts'
import { ThreadList } from './thread-list.tsx'
import { Transcript } from './transcript.tsx'
import { applyBounds, boundsInside, followPointer, shellOfPanel, usePanelLayout } from './use-panel-layout.ts'
import './chat-panel.css'
import './chat-messages.css'
import './chat-composer.css'

/** One question at a time, the one that holds up paid work first. */
function OpenQuestion() {
  const runs = useMember('runs')
  const harnessRuns = useMember('harnessRuns')
  const thread = useMember('thread')
  const run = runs[thread?.activeRunId ?? '']
  // A run that has ended or was interrupted no longer asks anything itself, so control falls
  // through to a submission that awaits a choice.
  if (run && !hasEnded(run) && !run.interrupted) {
    if (run.confirmation) {
      // The two kinds of confirmation carry different ids. Using the id as key remounts the card
      // for the next confirmation, so local state of the last one cannot leak into it.
      const { confirmation } = run
      const id = 'confirmationId' in confirmation ? confirmation.confirmationId : confirmation.actionRef
      return <ConfirmationCard key={id} run={run} />
    }
    if (run.clarification) return <QuestionCard key={run.clarification.clarificationId} run={run} />
  }
  const waiting = thread?.submissions.find(awaitsChoice)
  // An interrupted run can still be the active one here, which is why the card is told about both
  // separately. With no run at all it takes more; otherwise only if the run is in harnessRuns.
  return waiting ? (
    <SubmissionCard
      key={waiting.submissionId}
      submission={waiting}
      isWorking={!!thread?.activeRunId}
      isInterrupted={run?.interrupted === true}
      takesMore={!run || harnessRuns.has(run.runId)}
    />
  ) : null
}

function Problem() {
  const { assistant } = useSurface()
  const canvas = useMember('canvas')
  const phase = useMember('phase')
  const problem = useMember('problem')
  const [isMoving, setIsMoving] = useState(false)
  const { patch, refresh } = assistant.conversation
  // A failed read replaces the other two notices, since this return comes before them. It must
  // stay below the hooks, which have to run in the same order on each render.
  if (phase === 'failed') {
    return (
      <Notice
        tone="failure"
        actions={
          <button type="button" className="chat-link" onClick={refresh}>
            重试
          </button>
        }
      >
        暂时读不到这张画布的对话，画布不受影响。
      </Notice>
    )
  }
  return (
    <>
      {canvas?.migrationRequired && (
        <Notice
          tone="warning"
          waiting={isMoving}
          actions={
            <Button
              size="small"
              busy={isMoving}
              onClick={() => {
                setIsMoving(true)
                // finally ends the busy state after success and failure alike, so the button can
                // be pressed again if the notice is still there.
                void assistant.moveOldRecords().finally(() => setIsMoving(false))
              }}
            >
              迁移
            </Button>
          }
        >
          这张画布的旧对话还在以前的位置，迁移后就能继续使用。
        </Notice>
      )}
      {problem && (
        <Notice
          tone="failure"
          actions={<IconButton size="small" icon={X} label="关闭提示" onClick={() => patch({ problem: '' })} />}
        >
          {problem}
        </Notice>
      )}
    </>
  )
}

export function ChatPanel() {
  const { assistant } = useSurface()
  const canvas = useMember('canvas')
  const place = useMember('place')
  const thread = useMember('thread')
  const layout = usePanelLayout()
  const { change, isExpanded, isFloating, isListCollapsed, stored } = layout
  const isHidden = stored.displayMode === 'tray'
  const hasSeveral = (canvas?.threads.length ?? 0) > 1
  const panel = useRef<HTMLElement>(null)
  const [isDropTarget, setIsDropTarget] = useState(false)

  // A hidden panel stays mounted, so being watched has to be reported from the display mode and
  // not from mounting.
  useEffect(() => assistant.isWatched.set(!isHidden), [assistant, isHidden])
  // The width goes on the shell, outside this component's own markup, before the browser paints.
  // Expanding uses 1120 without touching the stored width, so collapsing returns to it.
  useLayoutEffect(() => {
    const shell = shellOfPanel(panel) as HTMLElement
    shell.style.setProperty('--agent-chat-width', `${isExpanded ? 1120 : stored.panelWidth}px`)
  }, [isExpanded, stored.panelWidth])
  useLayoutEffect(() => {
    const element = panel.current!
    // Docking must clear the inline bounds, or the panel would keep the place and size it had
    // while floating.
    if (!isFloating) {
      Object.assign(element.style, { left: '', top: '', width: '', height: '' })
      return undefined
    }
    // Refitting on each resize of the shell changes only the styles. The stored bounds stay as
    // they were, so a shell that grows again gives the panel its former place back.
    const fit = () => applyBounds(element, boundsInside(shellOfPanel(panel), stored.floatingBounds))
    fit()
    const observer = new ResizeObserver(fit)
    observer.observe(shellOfPanel(panel))
    return () => observer.disconnect()
  }, [isFloating, stored.floatingBounds])

  // Serves both the header, which moves the panel, and the corner, which sizes it. Presses on a
  // button inside the header are left alone so that they still click.
  function changeBounds(event: PointerEvent, kind: 'move' | 'size'): void {
    if (event.button !== 0 || (event.target as Element).closest('button')) return
    // Starts from the fitted bounds, which are what is on screen, as the stored ones may not fit
    // the present shell.
    const from = boundsInside(shellOfPanel(panel), stored.floatingBounds)
    let next = from
    followPointer(
      event,
      (deltaX, deltaY) => {
        // The deltas are added to the fixed start, so they have to be totals since the press, not
        // steps. Sizing from a width of 400 by -100 gives 300, which is raised to 360 before the
        // bounds are fitted to the shell.
        next = boundsInside(shellOfPanel(panel), {
          x: from.x + (kind === 'move' ? deltaX : 0),
          y: from.y + (kind === 'move' ? deltaY : 0),
          width: Math.max(360, from.width + (kind === 'size' ? deltaX : 0)),
          height: Math.max(360, from.height + (kind === 'size' ? deltaY : 0)),
        })
        applyBounds(panel.current!, next)
      },
      () => next !== from && change({ floatingBounds: next }),
    )
  }

  // Does nothing without files or where the place cannot import. What the import resolves to is
  // passed on to attach; a rejected import becomes the problem text.
  function importFiles(files: readonly File[]): void {
    if (files.length === 0 || !place?.importFiles) return
    void place
      .importFiles(files)
      .then(assistant.sending.attach, () => assistant.conversation.patch({ problem: '文件没有加入画布，请重试。' }))
  }

  // While a drag is still under way the browser reveals the types but not the files themselves, so
  // the test can only look for 'Files'.
  const takesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files') && !!place?.importFiles
  function onDragOver(event: DragEvent): void {
    if (!takesFiles(event)) return
    // Without this the browser refuses the drop and onDrop is not called.
    event.preventDefault()
    setIsDropTarget(true)
  }
  function onDrop(event: DragEvent): void {
    if (!takesFiles(event)) return
    event.preventDefault()
    // Keeps handlers further out from taking the same files a second time.
    event.stopPropagation()
    // A drop ends the drag without a dragleave, so the mark has to be removed here.
    setIsDropTarget(false)
    importFiles([...event.dataTransfer.files])
  }

  // dragleave also fires when the pointer passes from one child to another, hence the contains
  // test: the mark goes only when the pointer enters something outside the panel, or nothing at
  // all.
  return (
    <aside
      ref={panel}
      className={classNames('agent-chat-panel', isHidden && 'tray-hidden')}
      aria-label="助手"
      data-placement={isFloating ? 'floating' : 'docked'}
      data-expanded={isExpanded || undefined}
      data-glass={stored.panelGlassEnabled || undefined}
      style={
        {
          '--chat-font-size': `${stored.contentFontSize}px`,
          '--chat-opacity': stored.panelGlassEnabled ? stored.panelGlassOpacity : stored.panelBackgroundOpacity,
        } as object
      }
      {...IGNORE_CANVAS_GESTURE}
      // The canvas's shortcuts must not act on what is typed here.
      onKeyDown={(event: KeyboardEvent) => event.stopPropagation()}
      onDragOver={onDragOver}
      onDragLeave={({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget as Node | null) || setIsDropTarget(false)
      }
      onDrop={onDrop}
    >
      <ChatHeader layout={layout} {...(isFloating && { onPointerDown: (event) => changeBounds(event, 'move') })} />
      <div className="chat-columns">
        {!isListCollapsed && hasSeveral && (
          <nav aria-label="对话列表">
            <ThreadList />
          </nav>
        )}
        <div className="chat-main">
          <Transcript />
          <div className="chat-dock">
            <OpenQuestion />
            {thread && <QueueList thread={thread} />}
            <Problem />
            <Composer importFiles={importFiles} />
          </div>
        </div>
      </div>
      {isDropTarget && <div className="chat-drop">松开即可添加到消息</div>}
      {isFloating ? (
        <i className="chat-corner" onPointerDown={(event) => changeBounds(event, 'size')} />
      ) : (
        !isExpanded && <WidthHandle width={stored.panelWidth} onChange={(panelWidth) => change({ panelWidth })} />
      )}
    </aside>
  )
}

interface WidthHandleProps {
  readonly width: number
  readonly onChange: (width: number) => void
}

/**
 * Pixels per arrow key press: from 400, ArrowLeft asks for 368 and ArrowRight for 432.
 */
const KEY_STEP = 32

function WidthHandle({ width, onChange }: WidthHandleProps) {
  function resize(event: PointerEvent): void {
    // Both elements are looked up during the event, because React clears currentTarget once the
    // handler has returned.
    const shell = event.currentTarget.closest<HTMLElement>('.app-shell')!
    // Measures the panel as rendered, which can differ from the stored width.
    const from = event.currentTarget.parentElement!.offsetWidth
    let next = from
    followPointer(
      event,
      (deltaX) => {
        next = from + deltaX
        // Only the style follows the pointer; onChange runs once at the end, and not at all if the
        // width is unchanged.
        shell.style.setProperty('--agent-chat-width', `${next}px`)
      },
      () => next !== from && onChange(next),
    )
  }
  function onKeyDown({ key }: KeyboardEvent): void {
    if (key === 'ArrowLeft') onChange(width - KEY_STEP)
    if (key === 'ArrowRight') onChange(width + KEY_STEP)
  }
  return (
    <div
      className="chat-width"
      role="separator"
      aria-orientation="vertical"
      aria-label="助手面板的宽度"
      aria-valuenow={width}
      aria-valuemin={360}
      aria-valuemax={1120}
      tabIndex={0}
      onPointerDown={resize}
      onKeyDown={onKeyDown}
    />
  )
}
