import { randomBytes } from 'node:crypto'
import type { PageSettings } from '../page-side/contract.ts'
import { watchFilePaths } from '../page-side/file-paths.ts'
import { guardBrowserGestures, guardNavigation, removePeerConnections } from '../page-side/guards.ts'
import { createHandOver } from '../page-side/hand-over.ts'
import { createPageLink } from '../page-side/link.ts'
import { reportWindow, standInForFrame } from '../page-side/window-chrome.ts'
import { createPageBase64, createWire } from '../page-side/wire.ts'

export interface PageScript {
  readonly source: string
  /** The global function through which the page's side posts; the script removes it from every frame. */
  readonly bindingName: string
  /** A top-level constant, which no page can enumerate or guess: the main process's way in. */
  readonly entranceName: string
}

/** The time for posting a text grows faster than its length: a tenth of a second for 160,000 Chinese characters. */
const PAGE_TEXT_PIECE = 12_000

const secretName = () => `_${randomBytes(16).toString('hex')}`

/** For frames in processes of their own, which the page script does not reach. */
export const FRAME_SCRIPT = `(${String(guardBrowserGestures)})();(${String(removePeerConnections)})()`

export function buildPageScript(settings: PageSettings, bridgeScript = ''): PageScript {
  const bindingName = secretName()
  const entranceName = secretName()
  // The bridge script is an argument, not a part of the body, so that it sees none of the host's own variables.
  const source = `const ${entranceName} = ((runBridgeScript) => {
    'use strict'
    const post = globalThis.${bindingName}
    delete globalThis.${bindingName}
    ;(${String(guardBrowserGestures)})()
    if (top !== self) (${String(removePeerConnections)})()
    if (top !== self || typeof post !== 'function' || !/^(file|http):$/.test(location.protocol)) return
    const settings = ${JSON.stringify(settings)}
    const wire = (${String(createWire)})((${String(createPageBase64)})(), ${PAGE_TEXT_PIECE})
    const { transport, host, receive } = (${String(createPageLink)})(post, wire, settings)
    const { pathOfFile, heldFile } = (${String(watchFilePaths)})(host)
    const { fileInput, receiveFile } = (${String(createHandOver)})(receive)
    ;(${String(guardNavigation)})(host)
    ;(${String(reportWindow)})(host, settings)
    ;(${String(standInForFrame)})(host, settings)
    host.call('send', 'hello', location.href)
    try {
      runBridgeScript(Object.freeze({ ...transport, pathOfFile }))
    } catch (error) {
      console.error(error)
    }
    return { receive, heldFile, fileInput, receiveFile }
  })(function (hostTransport) {
    'use strict';
${bridgeScript}
  })`
  return { source, bindingName, entranceName }
}
