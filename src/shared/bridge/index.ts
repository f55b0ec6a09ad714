import type { BridgeMethods } from './channel.ts'

/** Every channel that the bridge passes on as a method of the same name: one line for each capability. */
export const BRIDGE_CHANNELS = Object.freeze({})

/** The one frozen object that a page sees, as `tessaryDesktop`. */
export type DesktopBridge = BridgeMethods<typeof BRIDGE_CHANNELS>
