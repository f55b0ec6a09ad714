// The main process from top to bottom. A capability joins with one call in `registerCapabilities`.
import { createDesktopHost } from '../desktop/create-host.ts'
import { getPackageChannelInfo } from './settings/package-channel.ts'
import { readInstallation } from './shell/installation.ts'
import { prepareLaunch } from './shell/launch/launch.ts'
import { registerShell } from './shell/register.ts'

const host = createDesktopHost()
const installation = readInstallation(import.meta.url)
// When the application runs already, it has been asked to come forward and this process has nothing to do.
const launch = (await prepareLaunch(host.application, process.argv)) ?? process.exit(0)

const shell = registerShell({
  host,
  installation,
  launch,
  readSettingsFromDisk: () => ({ closeToTrayOnWindowClose: true }),
  readPackageChannel: () => getPackageChannelInfo([installation.resourcesFolder, installation.root]),
})

/** Runs once the host is ready and before the first page loads. Each line may use the ones above it. */
function registerCapabilities(): void {}

await shell.run(registerCapabilities)
