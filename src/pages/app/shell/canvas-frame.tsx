/*
 * Puts one shown canvas on the screen and ties it to the assistant and the app's stores.
 * `CanvasFrame` builds three objects in order: the assistant's canvas, the chat seat that uses its
 * access, host and undo, and the host handed to `CanvasWorkspace`, which takes functions from
 * both. Effects then start listening, seat the assistant and follow cloud actions. The objects are
 * built once per mount, so a different canvas needs a new mount; the shell gets one by keying the
 * frame with the mount key. Notices stand outside the error boundary and stay visible when the
 * canvas display fails.
 */
import { CircleAlert } from 'lucide-react'
import { Component, type ReactNode, useEffect, useState } from 'react'
import { CanvasWorkspace } from '#pages/canvas/canvas-workspace.tsx'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import type { ChatCanvas, WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import { Button } from '#pages/ui/button.tsx'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { EmptyState, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'
import { followCloudActions } from '../assistant/cloud-actions.ts'
import { createAssistantPlace } from '../assistant/place.ts'
import { PERSONAL_SPACE_NAME } from '../library/entries.ts'
import { folderName } from '../library/library.ts'
import { type AssistantCanvas, createAssistantCanvas } from '../stage/assistant-canvas.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'
import { SESSION_ENDED } from '../state/account.ts'

/** Unlike the scope key of a project canvas, this one holds no path. */
const diagnosticsScopeOf = (canvas: ShownCanvas | null) =>
  canvas ? `${canvas.identity.storageKind}:${canvas.identity.canvasId}` : ''

/**
 * Searches the current project list on each call and gives '' while no project in it has this
 * folder path.
 */
const projectKeyOf = ({ library }: App, { identity }: ShownCanvas) =>
  library.getSnapshot().projects.find(({ folderPath }) => folderPath === identity.rootPath)?.identityKey ?? ''

function assistantCanvas(app: App, canvas: ShownCanvas): AssistantCanvas {
  const { bridge, settings, stage } = app
  return createAssistantCanvas({
    bridge,
    canvas,
    // A function rather than a value, so a project key that arrives after the canvas was opened is
    // still found.
    getProjectKey: () => projectKeyOf(app, canvas),
    getModels: createModelCatalog(settings).getSnapshot,
    // Compares object identity: the same canvas opened again as a new object does not count as
    // this one.
    isShown: () => stage.getSnapshot().shown === canvas,
  })
}

/** Shows the assistant which canvas it stands beside, for as long as that is shown. */
function createChatSeat(app: App, canvas: ShownCanvas, { access, host, undo }: AssistantCanvas) {
  const { assistant, library, settings } = app
  const { conversation, sending } = assistant
  // Read through the getter given to the place, so the place may be created before the canvas
  // registers itself. It is null until then.
  let chatCanvas: ChatCanvas | null = null

  /** The key of a new project arrives with the list of its canvases. */
  function sit(): void {
    // `sit` runs again on library changes; a place already set is kept rather than replaced by a
    // new one.
    if (conversation.getSnapshot().place) return
    const place = createAssistantPlace({
      canvas,
      host,
      undo,
      settle: access.reader.saveAndSettle,
      projectKey: projectKeyOf(app, canvas),
      getChatCanvas: () => chatCanvas,
    })
    // Without a place nothing is shown yet, and the next library change tries again.
    if (place) conversation.show(place)
  }

  return {
    registerChatCanvas(registered: ChatCanvas) {
      chatCanvas = registered
      return () => {
        // Clears only its own registration. If A registers, then B, and A's cleanup runs last, B
        // stays in place.
        if (chatCanvas === registered) chatCanvas = null
      }
    },
    addNode(nodeId: string) {
      sending.attach([nodeId])
      // Spreads the current layout so that only the display mode changes and the other layout
      // settings survive.
      void settings.update(({ agentChatLayout }) => ({
        agentChatLayout: { ...agentChatLayout, displayMode: 'panel' },
      }))
    },
    take() {
      // A place left from before would make `sit` return early, so it is cleared first.
      conversation.show(null)
      sit()
      const stop = library.subscribe(sit)
      return () => {
        // Unsubscribes before clearing: with the subscription still live, a library change could
        // seat this canvas again.
        stop()
        conversation.show(null)
      }
    },
  }
}

function workspaceHost(
  app: App,
  canvas: ShownCanvas,
  assistant: AssistantCanvas,
  chat: ReturnType<typeof createChatSeat>,
  rendererAhead: WorkspaceHost['rendererAhead'],
): WorkspaceHost {
  const { identity, scopeKey } = canvas
  // The canvas on the stage at the time of the call, which may no longer be the `canvas` this host
  // was built for.
  const shown = () => app.stage.getSnapshot().shown
  // The freeze is shallow and fixes the properties, not what getters and functions return.
  // `askedAt` and the spread of `app.measured` are read once here, while the getters follow later
  // changes.
  return Object.freeze<WorkspaceHost>({
    session: canvas.session,
    canvas: identity,
    runtime: {
      activeWorkflowScopeKey: scopeKey,
      safeDiagnosticsScopeKey: diagnosticsScopeOf(canvas),
      mountKey: canvas.mountKey,
      getCurrentMountKey: () => shown()?.mountKey ?? '',
      getCurrentScopeKey: () => diagnosticsScopeOf(shown()),
      // A request for another scope resolves to false without saving. The comparison uses the full
      // scope key, not the diagnostics one.
      persistCanvasArtifacts: async (asked) => asked === scopeKey && canvas.autosave.save(),
      persistCanvasArtifactsAvailable: true,
      editorProjectTitle: identity.storageKind === 'personal' ? PERSONAL_SPACE_NAME : folderName(identity.rootPath),
      // A getter, so that a title changed after the host was built is still seen.
      get activeWorkflowTitle() {
        return canvas.title()
      },
    },
    settings: app.settings,
    toasts: app.toasts,
    resourcePanelOpen: app.resourcePanelOpen,
    unsavedPicture: app.unsavedPicture,
    navigationSuspended: {
      subscribe: app.stage.subscribe,
      // Reduced to a boolean, so stage changes that do not start or end an entry compare as equal.
      getSnapshot: () => app.stage.getSnapshot().entering !== null,
    },
    registerDraftFlush: assistant.registerDraftFlush,
    registerAssistantAttention: assistant.registerAttention,
    registerImageReports: assistant.registerImageReports,
    registerChatCanvas: chat.registerChatCanvas,
    // Evaluated at each access: undefined unless the conversation is ready. Copying the host by
    // spread would fix the value of that moment.
    get addNodeToChatReference() {
      return app.assistant.conversation.getSnapshot().phase === 'ready' ? chat.addNode : undefined
    },
    onTyping: canvas.autosave.markTyped,
    askedAt: app.stage.getSnapshot().askedAt,
    rendererAhead,
    onRegisterCanvasSurfaceReadiness: canvas.registerSurface,
    openModelSettings: () => app.openSettings('models'),
    refreshModels: app.modelCatalog.refresh,
    refreshBalance: () => void app.account.refresh(),
    ...app.measured,
  })
}

export interface CanvasFrameProps extends Pick<WorkspaceHost, 'rendererAhead'> {
  readonly canvas: ShownCanvas
}

export function CanvasFrame({ canvas, rendererAhead }: CanvasFrameProps) {
  const app = useApp()
  // State initializers run on the first render only, each using the results above it. Later values
  // of `canvas` or `rendererAhead` do not rebuild these objects.
  const [assistant] = useState(() => assistantCanvas(app, canvas))
  const [chat] = useState(() => createChatSeat(app, canvas, assistant))
  const [host] = useState(() => workspaceHost(app, canvas, assistant, chat, rendererAhead))
  useEffect(() => assistant.listen(), [assistant])
  useEffect(() => chat.take(), [chat])
  useEffect(() => {
    const { bridge, assistant: panel, modelCatalog } = app
    const { conversation } = panel
    return followCloudActions({ assistant, autosave: canvas.autosave, bridge, conversation, modelCatalog })
  }, [app, assistant, canvas])
  return (
    <main className="canvas-frame" aria-label="画布">
      <DisplayFailureBoundary>
        <CanvasWorkspace host={host} attention={app.assistant.attention} />
      </DisplayFailureBoundary>
      <FrameNotices canvas={canvas} />
    </main>
  )
}

function FrameNotices({ canvas }: { readonly canvas: ShownCanvas }) {
  const { account, canvases, dialog } = useApp()
  const save = useStore(canvas.autosave)
  const { phase } = useStore(account)
  // Saving to the personal space is offered for project canvases only. Giving up changes opens a
  // dialog instead of acting at once.
  const saveActions = (
    <div className="canvas-frame-save-actions">
      <Button size="small" onClick={() => void canvas.saveAll()}>
        重试保存
      </Button>
      {canvas.identity.storageKind === 'project' && (
        <Button size="small" onClick={() => void canvases.moveToPersonal()}>
          另存到“{PERSONAL_SPACE_NAME}”
        </Button>
      )}
      <Button size="small" variant="quiet" onClick={() => dialog.set({ kind: 'give-up-changes' })}>
        放弃改动…
      </Button>
    </div>
  )
  // The two conditions are independent, so a failed save and an ended session can show together.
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

  /**
   * React calls this when an element below throws while rendering or in its lifecycle; errors in
   * event handlers or async work do not arrive here.
   */
  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    if (!this.state.failed) return this.props.children
    // Resetting the flag mounts the children afresh with the same host, which `CanvasFrame` holds
    // above this boundary. If they throw again, this view returns.
    return (
      <EmptyState icon={CircleAlert} title="画布暂时无法显示" hint="画布内容没有丢失，可以重新显示。">
        <Button variant="primary" onClick={() => this.setState({ failed: false })}>
          重新显示
        </Button>
      </EmptyState>
    )
  }
}
