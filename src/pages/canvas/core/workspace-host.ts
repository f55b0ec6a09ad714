import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { ReadableStore, Store } from '#shared/kit/store.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import type { AssistantFocusCueController } from './focus/focus-cue-controller.ts'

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

/** What the application gives the workspace: one record for as long as one canvas is shown. */
export interface WorkspaceHost {
  /** Every change of its draft is saved by the host. */
  readonly session: CanvasSceneSession
  readonly canvas: CanvasIdentity
  readonly runtime: WorkspaceRuntime
  readonly settings: SettingsAccess
  readonly toasts: Toasts
  readonly resourcePanelOpen: Store<boolean>
  /** True during a change of canvas: an edit made after the last save would be lost. */
  readonly navigationSuspended?: ReadableStore<boolean>
  /** `flush` writes what open editors still hold into the scene; it runs before leaving, closing and Ctrl+S. */
  readonly registerDraftFlush: (flush: () => void) => () => void
  readonly onRegisterCanvasSurfaceReadiness: (ready: Promise<unknown>) => void
  /** Answers the function that takes the registration back. */
  readonly registerAssistantAttention?: (controller: AssistantFocusCueController) => () => void
  readonly openModelSettings: () => void
  /** Reads the service's catalogue into the model pool again; false when it could not be read. */
  readonly refreshModels: () => Promise<boolean>
  /** Points may have been spent: the balance is read again. */
  readonly refreshBalance: () => void
}
