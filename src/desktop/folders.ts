import { mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import type { HostApplication, HostFolder } from './host.ts'

export const USER_DATA_SWITCH = '--user-data-dir='

/** Of this application, among those of other programs. */
export const APPLICATION_FOLDER = 'TessaryCorvelune'

function applicationDataFolder(): string {
  if (process.platform === 'win32') return process.env['APPDATA'] ?? join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config')
}

/** Where the application keeps its data unless it is started with another folder. */
export const defaultUserDataFolder = (folderName = APPLICATION_FOLDER): string =>
  join(applicationDataFolder(), folderName)

/** Linux desktops name these folders in the user's language, and keep the names in a file. */
function userFolder(key: string, usualName: string): string {
  const names = orNull(() => readFileSync(join(applicationDataFolder(), 'user-dirs.dirs'), 'utf8'))
  const named = names?.match(new RegExp(`^XDG_${key}_DIR="(.+)"`, 'm'))?.[1]?.replace(/^\$HOME/, homedir)
  return named && isAbsolute(named) ? resolve(named) : join(homedir(), usualName)
}

/** Durable writes refuse a path with a link in it, and two spellings of one folder must be one instance. */
function createRealFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  return realpathSync.native(path)
}

export function createFolders(
  folderName: string,
  launchArguments: readonly string[],
): Pick<HostApplication, 'folder' | 'setFolder'> {
  const switched = launchArguments
    .find((argument) => argument.startsWith(USER_DATA_SWITCH))
    ?.slice(USER_DATA_SWITCH.length)
  const chosen: Partial<Record<HostFolder, string>> = {}
  const defaults: Record<HostFolder, () => string> = {
    userData: () => (chosen.userData = createRealFolder(switched || defaultUserDataFolder(folderName))),
    browsingData: () => join(folder('userData'), 'browsing-data'),
    appData: applicationDataFolder,
    home: homedir,
    temp: tmpdir,
    desktop: () => userFolder('DESKTOP', 'Desktop'),
    documents: () => userFolder('DOCUMENTS', 'Documents'),
    downloads: () => userFolder('DOWNLOAD', 'Downloads'),
    pictures: () => userFolder('PICTURES', 'Pictures'),
  }
  const folder = (which: HostFolder): string => chosen[which] ?? defaults[which]()
  return { folder, setFolder: (which, path) => void (chosen[which] = resolve(path)) }
}
