// Runs before every page of the main window and of the background canvas windows.
import type { PageTransport } from '#shared/bridge/transport.ts'
import { createPageBridge } from './page-bridge.ts'

declare const hostTransport: PageTransport

for (const [name, value] of Object.entries(createPageBridge(hostTransport))) {
  // A measured page puts its own answers in place.
  Object.defineProperty(globalThis, name, { value, enumerable: true, configurable: true })
}
