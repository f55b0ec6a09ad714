import { boolean, refuse } from '#shared/kit/records.ts'
import { message, pushedEvent, request, syncCall } from './channel.ts'

export interface AppInfo {
  readonly appName: string
  readonly version: string
  readonly mode: 'packaged' | 'desktop-dev'
  readonly packageChannel: 'unified' | 'cocreator' | 'public'
  readonly releaseNotes: string
  readonly userDataPath: string
  readonly versions: { readonly runtime: string; readonly webEngine: string; readonly scriptEngine: string }
  readonly hardwareAccelerationEnabled: boolean
}

export const SHELL_CHANNELS = Object.freeze({
  getAppInfo: request<[], AppInfo>('desktop:get-app-info'),
  /** Answers whether the window is maximized afterwards. */
  toggleMaximizeWindow: request<[], boolean>('desktop:toggle-maximize-window'),
  /** Answers once the window fills its work area, or has stopped trying. */
  maximizeWindow: request<[], boolean>('desktop:maximize-window'),
  /** Hides to the tray or closes, after the page has saved. False: the window stays. */
  closeWindow: request<[], boolean>('desktop:close-window'),
  /** Whether the window is shown and not minimized; a new listener is told at once. */
  onAssistantCompanionVisibility: pushedEvent('desktop:assistant-companion-visibility', (raw) =>
    boolean(raw, refuse('COMPANION_VISIBILITY_INVALID')),
  ),
})

export type BackgroundCanvasAction = 'bootstrap' | 'ready' | 'failed'

/** Spoken by the bridge itself; a page has no method for them. */
export const BRIDGE_OWN_CHANNELS = Object.freeze({
  isTrustedDocument: syncCall<[], boolean>('desktop:is-trusted-document'),
  askCompanionVisibility: message<[]>('desktop:request-assistant-companion-visibility'),
  backgroundCanvas: request<[{ readonly nonce: string; readonly action: BackgroundCanvasAction }], unknown>(
    'desktop:assistant-background-canvas-v1',
  ),
})
