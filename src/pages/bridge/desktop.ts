import type { DesktopBridge } from '#shared/bridge/index.ts'

/** The page's only way to the main process. Tests put their own in place with `vi.stubGlobal('tessaryDesktop', …)`. */
export function desktop(): DesktopBridge {
  const bridge = (globalThis as { tessaryDesktop?: DesktopBridge }).tessaryDesktop
  if (!bridge) throw new Error('This page runs outside the application: it has no bridge.')
  return bridge
}
