import { type CSSProperties, type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import type { RenderFailureRecord } from './engine/renderer/render-failure-report.ts'
import { useCanvasInputGuard } from './core/input-guard.ts'
import { mountEngine } from './mount-engine.ts'
import { RendererFailureOverlay } from './core/overlay/renderer-failure-overlay.tsx'
import { useActivityRecorder } from './features/tools/diagnostics/use-activity-recorder.ts'
import { useWorkspace } from './features/use-workspace.ts'

/** The wait began with the user's click, and may have shown itself before the canvas was there. */
function OpeningSign({ askedAt }: { readonly askedAt: number | undefined }) {
  const [waited] = useState(() => (askedAt === undefined ? 0 : Math.round(performance.now() - askedAt)))
  return (
    <div className="canvas-v3-opening" style={{ '--waited': `${waited}ms` } as CSSProperties}>
      <Waiting>正在打开画布…</Waiting>
    </div>
  )
}

/** The element that the engine draws in, with the page elements that lie over the drawing. */
export function CanvasSurface({ children }: { readonly children?: ReactNode }) {
  const workspace = useWorkspace()
  const { host, rootRef, blocked, shortcuts, creation } = workspace
  const isBlocked = useStore(blocked)
  const guard = useCanvasInputGuard(isBlocked)
  const [failure, setFailure] = useState<RenderFailureRecord | null>(null)
  const [attempt, setAttempt] = useState({ withoutWebgl: false })
  const [isAwaited, setAwaited] = useState(() => workspace.sceneStore.getSnapshot().nodesById.size > 0)

  const recordFailure = useActivityRecorder(workspace)
  useLayoutEffect(() => {
    const onRendererFailure = (changed: RenderFailureRecord | null) => {
      recordFailure(changed)
      // A browser that has refused a graphics context goes on refusing, so the canvas is drawn without one.
      if (changed?.phase === 'initialize' && !attempt.withoutWebgl) setAttempt({ withoutWebgl: true })
      else setFailure(changed)
    }
    // At once, so that the sign does not lie over the drawn canvas for a moment.
    const onFirstFrame = () => flushSync(() => setAwaited(false))
    return mountEngine(workspace, rootRef.current!, { ...attempt, onRendererFailure, onFirstFrame })
  }, [workspace, rootRef, attempt, recordFailure])
  // The keys belong to a canvas that has just been opened, unless the user is in a field or a dialog.
  useEffect(() => {
    if (!isBlocked && !document.activeElement?.closest('input, textarea, [role="dialog"]')) workspace.focusCanvas()
  }, [workspace, isBlocked])

  return (
    <div className="canvas-v3-workspace" data-scope-key={host.runtime.activeWorkflowScopeKey} {...guard.events}>
      <div
        ref={rootRef}
        className="canvas-v3-root"
        role="application"
        aria-label="画布工作区"
        tabIndex={0}
        onKeyDown={shortcuts.handleKeyDown}
        onKeyUp={shortcuts.handleKeyUp}
        onDoubleClick={creation.handleCanvasDoubleClick}
      >
        {children}
        {isAwaited && !failure && <OpeningSign askedAt={host.askedAt} />}
        {failure && (
          <RendererFailureOverlay
            rootRef={rootRef}
            failure={failure}
            onRetry={() => setAttempt({ withoutWebgl: false })}
          />
        )}
      </div>
    </div>
  )
}
