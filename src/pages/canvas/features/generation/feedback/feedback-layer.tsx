/*
 * Draws feedback banners and elapsed-time hints for canvas nodes in one world layer. The feedback
 * store supplies the banners and its running store the hints, and each is mounted only while its
 * node is presented. The zoom reaches them as a CSS property on the shared wrapper, outside
 * React's rendering, while a single interval drives the clocks of all hints. Closing a banner is
 * reported to the store, and entries marked as dismissed are filtered out here.
 */
import { CircleAlert, Info, X } from 'lucide-react'
import {
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { IconButton } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { WorldLayer } from '#pages/canvas/core/overlay/world-layer.tsx'
import { useWorkspace } from '../../use-workspace.ts'
import { useNodeElement } from '#pages/canvas/core/workspace-context.ts'
import type { FeedbackEntry } from './feedback-store.ts'
import { formatElapsed, type RunningHint } from './running-hints.ts'
import './feedback.css'

/**
 * The banner uses this for presses, double clicks, wheel and keys, so that React handlers further
 * up do not take them for canvas input.
 */
const keepFromCanvas = (event: SyntheticEvent) => event.stopPropagation()

/** Whether the node is drawn as a card of its own, and not hidden or a slice of a collapsed group. */
function useIsPresented(nodeId: string): boolean {
  const { engine, presentedFrames } = useWorkspace()
  return useSyncExternalStore(presentedFrames.subscribe, () => {
    // Until the engine has a snapshot there is no layer, and the node counts as not presented. The
    // result is a plain boolean, so frame notifications cause a render only when the answer flips.
    const layer = engine.getSnapshot()?.materialNodeLayer
    return layer !== undefined && layer.isNodePresented(nodeId) && layer.getPresentedSlice(nodeId)?.role !== 'slice'
  })
}

/** Banners and hints keep their size on screen while their nodes are zoomed. */
function useZoomProperty() {
  const { nodeElements } = useWorkspace()
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    // No zoom is 0, so the first one reported is written; after that only changes are. Writing to
    // the element directly spares a render of every banner at each zoom step.
    let written = 0
    return nodeElements.subscribeViewport(({ zoom }) => {
      if (zoom !== written) ref.current?.style.setProperty('--node-feedback-zoom', String((written = zoom)))
    })
  }, [nodeElements])
  return ref
}

export function NodeFeedbackLayer() {
  const { feedback } = useWorkspace().generation
  const entries = useStore(feedback).filter(({ dismissed }) => !dismissed)
  // The hint list is mounted only while there are hints, so its interval does not run for an empty
  // list.
  const hints = useStore(feedback.running)
  return (
    <WorldLayer className="canvas-v3-node-feedback-layer">
      <div ref={useZoomProperty()}>
        {entries.map((entry) => (
          <Presented key={entry.key} nodeId={entry.nodeId}>
            <NodeFeedbackBanner entry={entry} />
          </Presented>
        ))}
        {hints.length > 0 && <RunningStatusHints hints={hints} />}
      </div>
    </WorldLayer>
  )
}

/**
 * A component of its own, because the hook has to run once per node and cannot be called inside
 * the loops that draw the lists. The children unmount while the node is not presented.
 */
function Presented({ nodeId, children }: { readonly nodeId: string; readonly children: ReactNode }) {
  return useIsPresented(nodeId) ? children : null
}

function NodeFeedbackBanner({
  entry: { nodeId, key, tone, title, message, diagnostic },
}: {
  readonly entry: FeedbackEntry
}) {
  const { generation, focusCanvas } = useWorkspace()
  // Any tone but 'error' gets the info icon, and below it the quieter status role instead of
  // alert.
  const Icon = tone === 'error' ? CircleAlert : Info

  function close() {
    // Focus moves to the canvas first: the close button disappears with the banner, and focus left
    // on it would be lost.
    focusCanvas()
    generation.feedback.dismiss(nodeId, key)
  }

  return (
    <div
      ref={useNodeElement(nodeId, { occlusion: true })}
      className="canvas-v3-node-feedback-frame"
      data-canvas-v3-feedback={nodeId}
      data-tone={tone}
      {...IGNORE_CANVAS_GESTURE}
      onPointerDown={keepFromCanvas}
      onDoubleClick={keepFromCanvas}
    >
      <div className="canvas-v3-node-feedback-chrome">
        <div
          className="canvas-v3-node-feedback-banner"
          role={tone === 'error' ? 'alert' : 'status'}
          onWheel={keepFromCanvas}
          onKeyDown={keepFromCanvas}
        >
          <Icon aria-hidden />
          <div tabIndex={0} role="group" aria-label="节点错误原因">
            <strong>{title}</strong>
            <p>{message}</p>
            {diagnostic && (
              <small>
                故障原因：{diagnostic.message}
                <br />
                发生阶段：{diagnostic.stage}
              </small>
            )}
          </div>
          <IconButton icon={X} label="关闭错误提示" title="关闭提示" size="small" onClick={close} />
        </div>
      </div>
    </div>
  )
}

function RunningStatusHints({ hints }: { readonly hints: readonly RunningHint[] }) {
  // One clock shared by all hints, so they tick together. Date.now is passed as the initializer
  // and is called only at mounting.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  return hints.map((hint) => (
    <Presented key={hint.nodeId} nodeId={hint.nodeId}>
      <RunningStatusHint hint={hint} now={now} />
    </Presented>
  ))
}

function RunningStatusHint({
  hint: { nodeId, label, startedAt },
  now,
}: {
  readonly hint: RunningHint
  readonly now: number
}) {
  // The difference is in milliseconds and moves with the shared clock, so it can trail the real
  // time by about a second.
  const elapsed = `已用 ${formatElapsed(now - startedAt)}`
  return (
    <div
      ref={useNodeElement(nodeId, { occlusion: true })}
      className="canvas-v3-production-status-hint"
      data-canvas-v3-node-id={nodeId}
      role="timer"
      aria-label={`${label}，${elapsed}`}
    >
      <span>{elapsed}</span>
    </div>
  )
}
