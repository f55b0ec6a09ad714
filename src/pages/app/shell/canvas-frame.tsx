import { CircleAlert } from 'lucide-react'
import { Component, type ReactNode, useEffect, useState } from 'react'
import { CanvasWorkspace } from '#pages/canvas/canvas-workspace.tsx'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import type { WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { EmptyState, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'
import { PERSONAL_SPACE_NAME } from '../library/entries.ts'
import { folderName } from '../library/library.ts'
import { type AssistantCanvas, createAssistantCanvas } from '../stage/assistant-canvas.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'
import { SESSION_ENDED } from '../state/account.ts'

/** Unlike the scope key of a project canvas, this one holds no path. */
const diagnosticsScopeOf = (canvas: ShownCanvas | null) =>
  canvas ? `${canvas.identity.storageKind}:${canvas.identity.canvasId}` : ''

function assistantCanvas({ bridge, library, settings, stage }: App, canvas: ShownCanvas): AssistantCanvas {
  const { rootPath } = canvas.identity
  return createAssistantCanvas({
    bridge,
    canvas,
    getProjectKey: () =>
      library.getSnapshot().projects.find(({ folderPath }) => folderPath === rootPath)?.identityKey ?? '',
    getModels: createModelCatalog(settings).getSnapshot,
    isShown: () => stage.getSnapshot().shown === canvas,
  })
}

function workspaceHost(app: App, canvas: ShownCanvas, assistant: AssistantCanvas): WorkspaceHost {
  const { identity, scopeKey } = canvas
  const shown = () => app.stage.getSnapshot().shown
  return Object.freeze<WorkspaceHost>({
    session: canvas.session,
    canvas: identity,
    runtime: {
      activeWorkflowScopeKey: scopeKey,
      safeDiagnosticsScopeKey: diagnosticsScopeOf(canvas),
      mountKey: canvas.mountKey,
      getCurrentMountKey: () => shown()?.mountKey ?? '',
      getCurrentScopeKey: () => diagnosticsScopeOf(shown()),
      persistCanvasArtifacts: async (asked) => asked === scopeKey && canvas.autosave.save(),
      persistCanvasArtifactsAvailable: true,
      editorProjectTitle: identity.storageKind === 'personal' ? PERSONAL_SPACE_NAME : folderName(identity.rootPath),
      get activeWorkflowTitle() {
        return canvas.title()
      },
    },
    settings: app.settings,
    toasts: app.toasts,
    resourcePanelOpen: app.resourcePanelOpen,
    navigationSuspended: {
      subscribe: app.stage.subscribe,
      getSnapshot: () => app.stage.getSnapshot().entering !== null,
    },
    registerDraftFlush: assistant.registerDraftFlush,
    registerAssistantAttention: assistant.registerAttention,
    onTyping: canvas.autosave.markTyped,
    onRegisterCanvasSurfaceReadiness: canvas.registerSurface,
    openModelSettings: () => app.openSettings('models'),
    refreshModels: app.modelCatalog.refresh,
    refreshBalance: () => void app.account.refresh(),
  })
}

export function CanvasFrame({ canvas }: { readonly canvas: ShownCanvas }) {
  const app = useApp()
  const [assistant] = useState(() => assistantCanvas(app, canvas))
  const [host] = useState(() => workspaceHost(app, canvas, assistant))
  useEffect(() => assistant.listen(), [assistant])
  return (
    <main className="canvas-frame" aria-label="画布">
      <DisplayFailureBoundary>
        <CanvasWorkspace host={host} />
      </DisplayFailureBoundary>
      <FrameNotices canvas={canvas} />
    </main>
  )
}

function FrameNotices({ canvas }: { readonly canvas: ShownCanvas }) {
  const { account, dialog } = useApp()
  const save = useStore(canvas.autosave)
  const { phase } = useStore(account)
  const saveActions = (
    <>
      <Button size="small" onClick={() => void canvas.saveAll()}>
        重试保存
      </Button>
      <Button size="small" variant="quiet" onClick={() => dialog.set({ kind: 'give-up-changes' })}>
        放弃改动…
      </Button>
    </>
  )
  return (
    <div className="canvas-frame-notices" {...IGNORE_CANVAS_GESTURE}>
      {save.status === 'failed' && (
        <Notice tone="failure" actions={saveActions}>
          {save.error}
        </Notice>
      )}
      {phase === 'expired' && (
        <Notice
          tone="warning"
          actions={
            <Button size="small" onClick={() => void account.signOut()}>
              重新登录
            </Button>
          }
        >
          {SESSION_ENDED}
        </Notice>
      )}
    </div>
  )
}

/** The document and its saving live outside the elements, so a fault in them costs no work. */
class DisplayFailureBoundary extends Component<{ readonly children: ReactNode }, { readonly failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    if (!this.state.failed) return this.props.children
    return (
      <EmptyState icon={CircleAlert} title="画布暂时无法显示" hint="画布内容没有丢失，可以重新显示。">
        <Button variant="primary" onClick={() => this.setState({ failed: false })}>
          重新显示
        </Button>
      </EmptyState>
    )
  }
}
