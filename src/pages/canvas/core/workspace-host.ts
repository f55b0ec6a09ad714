import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { ReadableStore, Store } from '#shared/kit/store.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import type { RendererAhead } from '../engine/renderer/renderer-ahead.ts'
import type { ImageReports } from '../document/presentation-confirmation.ts'
import type { AssistantFocusCueController } from './focus/focus-cue-controller.ts'
import type { WorkspaceCore } from './workspace-core.ts'

export interface SettingsAccess extends ReadableStore<PublicDesktopSettings> {
  /** Applies `change` to the settings as they are on disk now. A failure is told to the user and answers false. */
  readonly update: (change: (settings: PublicDesktopSettings) => Partial<PublicDesktopSettings>) => Promise<boolean>
}

export interface CanvasIdentity {
  readonly storageKind: 'project' | 'personal'
  /** Of a project canvas this is its workflow id. */
  readonly canvasId: string
  readonly rootPath: string
  readonly workflowId: string
  readonly workflowFileName: string
}

export interface WorkspaceRuntime {
  readonly activeWorkflowScopeKey: string
  readonly safeDiagnosticsScopeKey: string
  /** New for each opening, also of the same canvas. */
  readonly mountKey: string
  /** These two answer for the canvas that is shown now, or "". */
  readonly getCurrentMountKey: () => string
  readonly getCurrentScopeKey: () => string
  /** True only once the saved file holds the current draft; false for a canvas that has been left. */
  readonly persistCanvasArtifacts: (scopeKey: string) => Promise<boolean>
  readonly persistCanvasArtifactsAvailable: boolean
  readonly editorProjectTitle: string
  readonly activeWorkflowTitle: string
  readonly onV2GenerationWorkflowActivity?: (activity: {
    readonly scopeKey: string
    readonly workflowTitle: string
    readonly status: 'running' | 'settled'
  }) => void
}

/** Each writes what open editors hold into the scene. */
export interface EditorFlushes {
  /** Before the canvas is left or the window closes. It may close the editors, and ends a composition. */
  readonly leave: () => void
  /** Before a save. The user goes on typing; false when something was left out, as during a composition. */
  readonly write: () => boolean
  /** The same before the assistant changes the canvas: answers the nodes whose editor could not write. */
  readonly writeBeside: () => readonly string[]
}

/** What the chat beside the canvas may do on it. */
export interface ChatCanvas {
  readonly revealNode: (nodeId: string) => void
  /** Answers the new nodes; a file that failed is told by the canvas. */
  readonly importFiles: (files: readonly File[]) => Promise<readonly string[]>
}

/** What the application gives the workspace: one record for as long as one canvas is shown. */
export interface WorkspaceHost {
  /** Every change of its draft is saved by the host. */
  readonly session: CanvasSceneSession
  readonly canvas: CanvasIdentity
  readonly runtime: WorkspaceRuntime
  readonly settings: SettingsAccess
  readonly toasts: Toasts
  readonly resourcePanelOpen: Store<boolean>
  /** Whether a picture is being edited whose changes are not saved. The canvas tells it. */
  readonly unsavedPicture?: Store<boolean>
  /** True during a change of canvas: an edit made after the last save would be lost. */
  readonly navigationSuspended?: ReadableStore<boolean>
  readonly registerDraftFlush: (editors: EditorFlushes) => () => void
  /** An open editor holds something that the scene does not: the canvas is not saved. */
  readonly onTyping?: () => void
  /** When the user asked for this canvas, in the page's time. */
  readonly askedAt?: number
  /** Has begun the renderer of this canvas while that was fetched. */
  readonly rendererAhead?: Pick<RendererAhead, 'take'>
  readonly onRegisterCanvasSurfaceReadiness: (ready: Promise<unknown>) => void
  /** Answers the function that takes the registration back. */
  readonly registerAssistantAttention?: (controller: AssistantFocusCueController) => () => void
  /** The same for what is told of the assistant's images. */
  readonly registerImageReports?: (reports: ImageReports) => () => void
  /** The same for the chat. */
  readonly registerChatCanvas?: (canvas: ChatCanvas) => () => void
  /** Absent as long as there is no chat, so it may be a getter. */
  readonly addNodeToChatReference?: ((nodeId: string) => void) | undefined
  readonly openModelSettings: () => void
  /** Reads the service's catalogue into the model pool again; false when it could not be read. */
  readonly refreshModels: () => Promise<boolean>
  /** Points may have been spent: the balance is read again. */
  readonly refreshBalance: () => void
  /** Only while the canvas is measured. */
  readonly measuring?: MeasuringHooks
  readonly registerMeasured?: (workspace: WorkspaceCore) => void
}
