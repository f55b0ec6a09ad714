import { readdirSync, realpathSync } from 'node:fs'
import path, { dirname, extname, isAbsolute, join, resolve } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { normalizeStorageSettings, type StorageSettings } from '#shared/settings/storage-settings.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { METADATA_FOLDER, PERSONAL_MARKER_FILE } from '../projects/layout.ts'

/** The user chooses a base folder; a location is always these two folders below it. */
export const TARGET_SEGMENTS = Object.freeze({
  personal: ['TessaryCorvelune', '我的画布'],
  cache: ['TessaryCorvelune', '缓存'],
} as const)

export const CODE_CACHE_FOLDER = 'chromium-code'

/** "legacy": never chosen, but the documents folder holds canvases. "unconfirmed": the first create asks. */
export type PersonalRootMode = 'configured' | 'legacy' | 'unconfirmed'

/** Worked out once: a location that is moved takes effect at the next start. */
export interface StartupStoragePaths {
  readonly cacheMaxBytes: number
  readonly cacheRoot: string
  readonly cacheRootConfirmed: boolean
  readonly chromiumCodeCacheRoot: string
  readonly chromiumHttpDiskCacheMode: 'disabled'
  readonly legacyPersonalRoot: string
  readonly personalCanvasRoot: string
  readonly personalRootConfirmed: boolean
  readonly personalRootMode: PersonalRootMode
  readonly sessionDataMoved: false
  readonly storageSettings: StorageSettings
  readonly temporaryCacheRoot: string
  readonly thumbnailCacheRoot: string
}

export interface StartupFacts {
  readonly documentsPath: string
  readonly userDataPath: string
  readonly storageSettings: unknown
  readonly defaultCacheRoot?: string
}

/** The one folder beside the program that is the user's: an update or removal of the program leaves it alone. */
export const installedUserDataBase = (executableFolder: string): string => resolve(executableFolder, 'UserData')

export interface ProgramFacts {
  readonly isPackaged: boolean
  readonly executablePath: string
  /** Started with a user-data folder of its own, or for a test or a measurement. */
  readonly isIsolated: boolean
}

/** Only an installed Windows build keeps data beside itself. */
export function installedBase({ isPackaged, executablePath, isIsolated }: ProgramFacts): string | undefined {
  const isWindowsProgram = isAbsolute(executablePath) && extname(executablePath).toLowerCase() === '.exe'
  return isPackaged && !isIsolated && isWindowsProgram ? installedUserDataBase(dirname(executablePath)) : undefined
}

export function desktopDefaultCacheRoot(program: ProgramFacts): string | undefined {
  const base = installedBase(program)
  return base && join(base, ...TARGET_SEGMENTS.cache)
}

export function resolvePersonalCanvasParentPath(configuredRoot: string): string {
  const root = configuredRoot.trim()
  if (!isAbsolute(root)) throw new Error('我的画布位置必须是绝对路径。')
  const stat = linkStatusIfPresent(resolve(root))
  if (stat && !stat.isDirectory()) throw new Error('我的画布位置不是普通目录。')
  return stat ? realpathSync.native(root) : resolve(root)
}

export function legacyPersonalRootHasCanvases(folder: string): boolean {
  const hasMarker = (name: string) =>
    orNull(() => linkStatus(join(folder, name, METADATA_FOLDER, PERSONAL_MARKER_FILE)))?.isFile()
  const entries = orNull(() => linkStatus(folder).isDirectory() && readdirSync(folder, { withFileTypes: true })) || []
  return entries.some((entry) => entry.isDirectory() && !entry.name.startsWith('.') && hasMarker(entry.name))
}

function personalRootModeOf(settings: StorageSettings, legacyPersonalRoot: string): PersonalRootMode {
  if (settings.personalCanvasRootConfirmed) return 'configured'
  return legacyPersonalRootHasCanvases(legacyPersonalRoot) ? 'legacy' : 'unconfirmed'
}

function cacheRootOf(settings: StorageSettings, facts: StartupFacts): string {
  if (settings.cacheRootConfirmed) return settings.cacheRoot
  const offered = trimmedText(facts.defaultCacheRoot)
  return isAbsolute(offered) ? resolve(offered) : resolve(facts.userDataPath, 'rebuildable-cache-v1')
}

/** Creates nothing. A confirmed root that is gone stays the root: canvases must not silently land elsewhere. */
export function resolveStartupStoragePaths(facts: StartupFacts): StartupStoragePaths {
  if (!isAbsolute(facts.documentsPath) || !isAbsolute(facts.userDataPath)) {
    throw codedError('STORAGE_STARTUP_PATH_INVALID')
  }
  const settings = normalizeStorageSettings(facts.storageSettings, path)
  const legacyPersonalRoot = resolve(facts.documentsPath, ...TARGET_SEGMENTS.personal)
  const cacheRoot = cacheRootOf(settings, facts)
  return Object.freeze({
    cacheMaxBytes: settings.cacheMaxBytes,
    cacheRoot,
    cacheRootConfirmed: settings.cacheRootConfirmed,
    chromiumCodeCacheRoot: join(cacheRoot, CODE_CACHE_FOLDER),
    chromiumHttpDiskCacheMode: 'disabled',
    legacyPersonalRoot,
    personalCanvasRoot: settings.personalCanvasRootConfirmed ? settings.personalCanvasRoot : legacyPersonalRoot,
    personalRootConfirmed: settings.personalCanvasRootConfirmed,
    personalRootMode: personalRootModeOf(settings, legacyPersonalRoot),
    sessionDataMoved: false,
    storageSettings: settings,
    temporaryCacheRoot: join(cacheRoot, 'temporary'),
    thumbnailCacheRoot: join(cacheRoot, 'canvas-image-thumbnails'),
  })
}
