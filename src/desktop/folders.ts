import { homedir, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { HostApplication, HostFolder } from './host.ts'

const USER_DATA_SWITCH = '--user-data-dir='

function applicationDataFolder(): string {
  if (process.platform === 'win32') return process.env['APPDATA'] ?? join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config')
}

export function createFolders(
  folderName: string,
  launchArguments: readonly string[],
): Pick<HostApplication, 'folder' | 'setFolder'> {
  const switched = launchArguments
    .find((argument) => argument.startsWith(USER_DATA_SWITCH))
    ?.slice(USER_DATA_SWITCH.length)
  const chosen: Partial<Record<HostFolder, string>> = switched ? { userData: resolve(switched) } : {}
  const defaults: Record<HostFolder, () => string> = {
    userData: () => join(applicationDataFolder(), folderName),
    browsingData: () => join(folder('userData'), 'browsing-data'),
    appData: applicationDataFolder,
    home: homedir,
    temp: tmpdir,
    desktop: () => join(homedir(), 'Desktop'),
    documents: () => join(homedir(), 'Documents'),
    downloads: () => join(homedir(), 'Downloads'),
    pictures: () => join(homedir(), 'Pictures'),
  }
  const folder = (which: HostFolder): string => chosen[which] ?? defaults[which]()
  return { folder, setFolder: (which, path) => void (chosen[which] = resolve(path)) }
}
