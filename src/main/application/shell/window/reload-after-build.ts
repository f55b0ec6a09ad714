import { watchFile } from 'node:fs'
import { join } from 'node:path'
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import type { Installation } from '#main/platform/installation.ts'
import { createRendererResourceHandler } from '../built-pages/resource-handler.ts'
import type { CloseSave } from '../close-save/close-save.ts'

export interface ReloadNeeds {
  readonly host: { readonly schemes: DesktopHost['schemes'] }
  readonly installation: Pick<Installation, 'root' | 'devServerUrl'>
  readonly getMainWindow: () => HostWindow | null
  readonly requestRendererSaveBeforeClose: CloseSave['requestRendererSaveBeforeClose']
}

/** Written by the tools after each build of the pages. */
const BUILD_STAMP = '.pages-built'
const LOOK_EVERY_MS = 200
/** A page that the last change has broken does not answer. */
const SAVE_LIMIT_MS = 3000

/** In a development run on built pages: loads them anew whenever they were built. */
export function reloadAfterBuild(needs: ReloadNeeds): void {
  const { root, devServerUrl } = needs.installation
  if (!devServerUrl.startsWith('file:')) return
  watchFile(join(root, BUILD_STAMP), { interval: LOOK_EVERY_MS, persistent: false }, () => void loadNewPages(needs))
}

/** Saves the shown canvas first. */
export async function loadNewPages({
  host,
  installation,
  getMainWindow,
  requestRendererSaveBeforeClose,
}: ReloadNeeds): Promise<void> {
  const window = getMainWindow()
  if (!window) return
  const { reason } = await requestRendererSaveBeforeClose(window, SAVE_LIMIT_MS)
  if (reason === 'close-in-progress') return
  if (reason === 'save-failed') return console.error('The canvas could not be saved, so the old page stays.')
  // The earlier handler serves the bytes that it has read, whatever is on the disk.
  host.schemes.handle('tessary-bundle', createRendererResourceHandler(installation))
  window.page.reload()
}
