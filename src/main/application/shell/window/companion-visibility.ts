import type { HostWindow } from '#desktop/host.ts'
import { BRIDGE_OWN_CHANNELS, SHELL_CHANNELS } from '#shared/bridge/shell.ts'
import { pushEvent, type Registrar } from '#main/platform/requests/trusted-ipc.ts'

export const VISIBILITY_EVENTS = ['shown', 'hidden', 'minimized', 'restored'] as const

export function isOnScreen(window: HostWindow | null): boolean {
  return window !== null && !window.isDestroyed() && window.isVisible() && !window.isMinimized()
}

/** The page cannot tell by itself whether the user sees it: it is never throttled, so it always feels visible. */
export function attachAssistantCompanionVisibility(registrar: Pick<Registrar, 'on'>, window: HostWindow): void {
  const publish = (): void =>
    void pushEvent(window.page, SHELL_CHANNELS.onAssistantCompanionVisibility, isOnScreen(window))
  const stopAnswering = registrar.on(BRIDGE_OWN_CHANNELS.askCompanionVisibility, ({ sender }) => {
    if (sender === window.page) publish()
  })
  for (const event of VISIBILITY_EVENTS) window.on(event, publish)
  window.on('closed', stopAnswering)
}
