/*
 * Starts the real shell on a fake host for tests. It prepares a temporary installation folder,
 * registers the shell, awaits `run` and returns the parts a test works with. Window and tray are
 * read only after `run`, which creates them.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { readLaunch } from '../launch/launch.ts'
import { registerShell } from '../register.ts'

/** The whole shell on the stand-in desktop, with its main window shown. */
export async function startShell({ args = [] as string[], closeToTrayOnWindowClose = true } = {}) {
  const root = temporaryFolder()
  mkdirSync(join(root, 'standalone'))
  writeFileSync(join(root, 'standalone', 'bridge.js'), '')
  const host = createFakeHost({ root })
  const shell = registerShell({
    host,
    installation: {
      root,
      resourcesFolder: root,
      version: '1.2.3',
      isPackaged: true,
      updatePlatform: process.platform,
      devServerUrl: '',
    },
    launch: readLaunch(args),
    readSettingsFromDisk: () => ({ closeToTrayOnWindowClose }),
    allowsResource: () => false,
    readPackageChannel: () => ({ channel: 'unified' }),
  })
  await shell.run(() => {})
  // The lifecycle catches a failed start, so `run` resolves all the same. A failure before the
  // window was made shows up as undefined here, and the next line throws.
  const window = host.machine.windows[0]!
  window.paintFirstFrame()
  return { root, host, shell, window, page: window.page, machine: host.machine, tray: host.machine.trays[0]! }
}
