import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createDesktopHost } from '#desktop/create-host.ts'
import { quitWhenAsked } from '#desktop/end-requests.ts'
import { readInstallation, resolveBundledAssetPath } from '#main/platform/installation.ts'
import { createUpdateWindowApp, type UpdateWindowOptions } from './update-window.ts'

/**
 * The program as nothing but the update window. It shares no folder with the application, which may run at the same
 * time, and takes no lock that the new version needs for its start.
 */
export function runUpdateWindow(options: UpdateWindowOptions): void {
  const profile = mkdtempSync(join(tmpdir(), 'tessary-update-window-'))
  const host = createDesktopHost({
    endProcess(status) {
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
      process.exit(status)
    },
  })
  host.application.setFolder('userData', profile)
  host.application.setFolder('browsingData', profile)
  quitWhenAsked(host.application, process.argv)
  const iconPath = resolveBundledAssetPath(readInstallation(import.meta.url), 'icon.png')
  createUpdateWindowApp({ ...host, iconPath, options })
}
