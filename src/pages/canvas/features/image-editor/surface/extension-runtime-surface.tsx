/*
 * Draws one editing session over the whole window, as a portal into the body. A connection made on
 * mounting owns the state; the parts below read its snapshot and hand clicks back to its methods.
 * The extension itself lives in a sandboxed iframe, which is connected when it loads. A session
 * that is to be recovered gets a panel with one button in place of the iframe, so no frame is ever
 * connected there. Leaving goes through requestClose, which raises the question about unsaved
 * changes before onClose may run.
 */
import { ArrowLeft, ImageDown } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { Dialog } from '#pages/ui/dialog.tsx'
import { keepTabInside, takeFocus, wrapFocus } from '#pages/ui/focus.ts'
import { EmptyState, Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import type { EditorSurfaceProps } from '../ports.ts'
import { createFrameConnection, type FrameConnection, type SurfaceState } from './frame-connection.ts'
import { useTimeLeft } from './time-left.ts'
import './surface.css'

/** One session of an extension, over the whole window. */
export default function ExtensionRuntimeSurface(props: EditorSurfaceProps) {
  const { session, onUnsavedChange } = props
  // The state keeps one connection for the life of the mount, built from the props of that moment.
  // Another session or other callbacks passed later do not reach it; for those the surface has to
  // be mounted anew.
  const [connection] = useState(() => createFrameConnection(props))
  const state = useStore(connection)
  const surface = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLIFrameElement>(null)
  // Whoever closes it gives the focus back to the canvas.
  useEffect(() => void takeFocus(surface.current!.querySelector('[data-autofocus]') ?? surface.current), [])
  useEffect(() => connection.dispose, [connection])
  // The cleanup reports false before each new value and on unmount, so the page is not left
  // believing in unsaved changes of a surface that has gone.
  useEffect(() => {
    onUnsavedChange?.(state.dirty)
    return () => onUnsavedChange?.(false)
  }, [state.dirty, onUnsavedChange])
  // Moves the keys into the frame once it is open, and again when the question about closing has
  // been answered with staying. While the question stands the focus is left to the dialog.
  useEffect(() => {
    if (state.frame === 'open' && !state.asksBeforeClosing) frame.current?.focus()
  }, [state.frame, state.asksBeforeClosing])

  // React bubbles events along the component tree, not along the DOM, so without the stop here
  // keys would reach React handlers around the surface in spite of the portal.
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    // The canvas's shortcuts must not act under the surface.
    event.stopPropagation()
    keepTabInside(event)
  }

  return createPortal(
    <div
      ref={surface}
      className="extension-surface"
      role="dialog"
      aria-modal
      aria-label={session.title}
      aria-busy={state.busy}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      {...IGNORE_CANVAS_GESTURE}
    >
      <SurfaceHeader {...props} connection={connection} state={state} />
      {state.error && <SaveFailure connection={connection} state={state} />}
      {session.recover ? (
        <Recovery connection={connection} busy={state.busy} />
      ) : (
        <ExtensionFrame {...props} frameRef={frame} connection={connection} state={state} />
      )}
      {/* The frame's keys never reach the surface, so the Tab that leaves it is caught here. */}
      <i tabIndex={0} onFocus={wrapFocus} />
      {state.asksBeforeClosing && <CloseQuestion connection={connection} />}
    </div>,
    document.body,
  )
}

interface PartProps {
  readonly connection: FrameConnection
  readonly state: SurfaceState
}

/**
 * The order decides: a change made after a save counts as unsaved again, and a session in which
 * nothing has happened yet gives no text.
 */
function savingText({ busy, dirty, saved }: SurfaceState): string {
  if (busy) return '请稍候'
  if (dirty) return '有未保存的修改'
  return saved ? '已保存到画布' : ''
}

function SurfaceHeader({ session, displayContext, connection, state }: EditorSurfaceProps & PartProps) {
  const { imageTitle, projectTitle, canvasTitle } = displayContext
  const timeLeft = useTimeLeft(session)
  // An empty title drops out together with its separator: "A" and "" give "A", not "A / ". With
  // both empty the span is left out.
  const place = [projectTitle, canvasTitle].filter(Boolean).join(' / ')
  return (
    <header>
      <Button variant="quiet" icon={ArrowLeft} disabled={state.busy} onClick={connection.requestClose}>
        返回画布
      </Button>
      <strong>{session.title}</strong>
      <h2 className="ui-ellipsis">{imageTitle}</h2>
      {place && <span className="ui-ellipsis">{place}</span>}
      <small role="status" data-dirty={(state.dirty && !state.busy) || undefined}>
        {state.busy ? <Waiting>正在处理…</Waiting> : savingText(state)}
      </small>
      {timeLeft && !session.recover && <em role="status">{timeLeft}</em>}
    </header>
  )
}

/**
 * Shows whatever error the state holds, a failed closing included. The button appears only while
 * mayRecover is set; a recovery that fails leaves it set, so the user can try again.
 */
function SaveFailure({ connection, state }: PartProps) {
  const recover = (
    <Button size="small" busy={state.busy} onClick={() => void connection.recoverSubmission()}>
      核对原结果
    </Button>
  )
  return (
    <Notice tone="failure" actions={state.mayRecover && recover}>
      {state.error}
    </Notice>
  )
}

/**
 * The surface owns the ref, because its focus effect needs the iframe's element.
 */
interface FrameProps extends EditorSurfaceProps, PartProps {
  readonly frameRef: RefObject<HTMLIFrameElement | null>
}

/**
 * The iframe is mounted in all three states, since its load event is what starts the connection;
 * the notices stand beside it. With scripts as its only permission it runs in an opaque origin,
 * cut off from the page's DOM and storage, and the port is its way to the page.
 */
function ExtensionFrame({ session, frameRef, connection, state }: FrameProps) {
  return (
    <main>
      {state.frame === 'opening' && <Waiting>正在打开…</Waiting>}
      {state.frame === 'failed' && (
        <Notice tone="failure" actions={<Button onClick={connection.requestClose}>关闭</Button>}>
          扩展页面未能打开。
        </Notice>
      )}
      <iframe
        ref={frameRef}
        title={session.title}
        src={session.entryUrl}
        sandbox="allow-scripts"
        data-open={state.frame === 'open' || undefined}
        onLoad={(event) => connection.connect(event.currentTarget.contentWindow!)}
      />
    </main>
  )
}

/** An earlier session has finished its picture, but the canvas never got it. */
function Recovery({ connection, busy }: { readonly connection: FrameConnection; readonly busy: boolean }) {
  // No frame can report a change here, so a successful recovery goes straight on to closing the
  // session.
  return (
    <main>
      <EmptyState icon={ImageDown} title="上次编辑的图片还没有放到画布上" hint="先把它放到画布上，再继续编辑。">
        <Button
          variant="primary"
          size="large"
          data-autofocus
          busy={busy}
          onClick={() => void connection.recoverSubmission()}
        >
          放到画布上
        </Button>
      </EmptyState>
    </main>
  )
}

/**
 * Dismissing the dialog and the focused button both mean staying, so only the danger button
 * discards anything. close takes the question down itself.
 */
function CloseQuestion({ connection }: { readonly connection: FrameConnection }) {
  return (
    <Dialog
      title="放弃未保存的修改？"
      description="现在关闭，这次编辑中还没有保存的内容会丢失。原图片保持不变。"
      onClose={connection.stay}
      closeLabel="继续编辑"
      actions={
        <>
          <Button variant="danger" onClick={() => void connection.close()}>
            放弃修改
          </Button>
          <Button variant="primary" data-autofocus onClick={connection.stay}>
            继续编辑
          </Button>
        </>
      }
    />
  )
}
