// What the desktop host gives to the script that runs before a page.
//
// The host runs that script's source text in the top frame of each document, before any script of the page, as
//
//   (function (hostTransport) { 'use strict'; <source> })(transport)
//
// so the script reads it as a free variable (`declare const hostTransport: PageTransport`). It is on no global
// object: the page reaches only what the script itself publishes. Child frames get neither script nor transport.

export interface PageTransport {
  /**
   * Values travel as JSON does, and besides keep `undefined`, numbers that are not finite and bytes (any typed
   * array or `ArrayBuffer` arrives as a `Uint8Array`, in the page with a buffer of its own). A failure arrives as an
   * `Error` with its message and `code`.
   */
  readonly request: (name: string, ...args: unknown[]) => Promise<unknown>
  readonly send: (name: string, ...args: unknown[]) => void
  /** Blocks the page until the main process has answered. Throws while the page is unloading. */
  readonly callSync: (name: string, ...args: unknown[]) => unknown
  readonly subscribe: (name: string, listener: (payload: unknown) => void) => () => void
  /** The native path of a `File` that the user dropped, picked or pasted; the empty text for anything else. */
  readonly pathOfFile: (file: unknown) => string
  /** The `launchArguments` with which the window was opened. */
  readonly launchArguments: readonly string[]
}

/**
 * The host keeps this attribute on the page's root element: "system" while the system draws the window's frame and
 * buttons, "none" while the page has to. Without a frame, elements styled `app-region: drag` move the window (a double
 * click maximises it); controls inside them and elements styled `app-region: no-drag` do not.
 */
export const WINDOW_FRAME_ATTRIBUTE = 'data-window-frame'
