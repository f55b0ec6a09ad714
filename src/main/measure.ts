// The main process of a measurement. It may run beside the application, on the same folders: so nothing of storage,
// generations, assistant, account or updates is registered here, nothing is recovered, cleaned up or asked of the
// service, and a page that sends any such request gets a failure.
import { createDesktopHost } from '#desktop/create-host.ts'
import { quitWhenAsked } from '#desktop/end-requests.ts'
import { getPackageChannelInfo } from './account/settings/package-channel.ts'
import { applyHardwareAcceleration } from './account/settings/register.ts'
import { createDesktopSettingsStore } from './account/settings/settings-store.ts'
import { type Launch, prepareLaunch } from './application/shell/launch/launch.ts'
import { registerShell } from './application/shell/register.ts'
import { createWebAccess } from './application/shell/window/web-access.ts'
import type { CanvasPerformanceOptions } from './measuring/launch/options.ts'
import { createMeasurement } from './measuring/register.ts'
import { readInstallation } from './platform/installation.ts'

export async function measure(launch: Launch, options: CanvasPerformanceOptions): Promise<void> {
  const host = createDesktopHost()
  const { application } = host
  const installation = readInstallation(import.meta.url)
  await prepareLaunch(application, process.argv, launch)
  quitWhenAsked(application, process.argv)
  const settings = createDesktopSettingsStore({ userDataPath: application.folder('userData'), secrets: host.secrets })
  applyHardwareAcceleration(application, settings)

  const measurement = createMeasurement({ host, installation, options })
  const webAccess = createWebAccess({
    readServiceAddress: () => '',
    listOwnFolders: () => [application.folder('home'), ...measurement.listCanvasFolders()],
  })
  const shell = registerShell({
    host,
    installation,
    launch,
    allowsResource: webAccess.allows,
    readSettingsFromDisk: settings.readStoredSettingsFromDisk,
    readPackageChannel: () => getPackageChannelInfo([installation.resourcesFolder, installation.root]),
    loadPerformanceSource: measurement.prepare,
    applyWindowProfile: measurement.placeWindow,
  })
  await shell.run(() => measurement.registerRequests(shell))
}
