import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { asRecord, asText } from '#shared/kit/values.ts'

/** Where the files of the running application are. */
export interface Installation {
  /** The application folder, which holds `dist`, `main`, `standalone` and `resources`. */
  readonly root: string
  readonly resourcesFolder: string
  readonly version: string
  /** True for the application as shipped: packaging sets `packaged` in the folder's package.json. */
  readonly isPackaged: boolean
  /**
   * The system that updates are made for. Only the package with which an update is rehearsed on another system names one
   * in its package.json: no switch or variable does.
   */
  readonly updatePlatform: string
  /** A server that stands in for the built main page; only ever set in a development run. */
  readonly devServerUrl: string
}

/** `programUrl` is the address of a file in the folder `main`. */
export function readInstallation(programUrl: string): Installation {
  // A page's address always has its drive letter in capitals, however the program was started.
  const root = fileURLToPath(new URL('..', programUrl)).replace(/^[a-z]:/, (drive) => drive.toUpperCase())
  const description = asRecord(JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')))
  const isPackaged = description['packaged'] === true
  return Object.freeze({
    root,
    resourcesFolder: join(root, 'resources'),
    version: asText(description['version']),
    isPackaged,
    updatePlatform: (isPackaged && asText(description['updatePlatform'])) || process.platform,
    devServerUrl: isPackaged ? '' : (process.env['TESSARY_DEV_SERVER_URL'] ?? ''),
  })
}

/** The file address of a document below `dist`. */
export function builtPageUrl({ root }: Pick<Installation, 'root'>, document: string): string {
  return pathToFileURL(join(root, 'dist', document)).href
}

/** A self-contained script, style sheet or hidden view, by its file name. */
export function standalonePath({ root }: Pick<Installation, 'root'>, fileName: string): string {
  return join(root, 'standalone', fileName)
}

export function resolveBundledAssetPath({ root, resourcesFolder }: Installation, fileName: string): string {
  const shipped = join(resourcesFolder, 'assets', fileName)
  return existsSync(shipped) ? shipped : join(root, 'main', 'assets', fileName)
}
