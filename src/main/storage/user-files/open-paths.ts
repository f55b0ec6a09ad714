import { realpathSync, statSync } from 'node:fs'
import { extname, isAbsolute } from 'node:path'
import type { HostSystem } from '#desktop/host.ts'
import type { OpenAnswer } from '#shared/bridge/user-files.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { DOCUMENT_EXTENSIONS } from '#shared/media/document-extensions.ts'
import { MEDIA_EXTENSIONS } from '#shared/media/media-types.ts'

/** Answers the canonical form of a path that a page may name, and throws a sentence with the label otherwise. */
export type PathGuard = (path: string, label: string) => string

export const isAbsolutePath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value)

const FURTHER_MEDIA = 'aif aiff flv heic heif m2ts mpeg mpg ogv psd tif tiff wma wmv'.split(' ')
const FURTHER_DOCUMENTS = 'doc epub odp ods odt pdf ppt pptx xls xlsx'.split(' ')
/** What opens in a viewer or an editor. A canvas may come from a stranger, and any other file could be a program. */
const OPENABLE_EXTENSIONS: ReadonlySet<string> = new Set([
  ...MEDIA_EXTENSIONS,
  ...DOCUMENT_EXTENSIONS,
  ...FURTHER_MEDIA,
  ...FURTHER_DOCUMENTS,
])
/** Folders that macOS runs, installs or loads when they are opened. */
const BUNDLE =
  /\.(?:action|app|appex|bundle|component|framework|kext|mpkg|pkg|plugin|prefpane|qlgenerator|saver|scptd|service|workflow|xpc)$/i

function isOpenable(path: string, isDirectory: boolean): boolean {
  return isDirectory ? !BUNDLE.test(path) : OPENABLE_EXTENSIONS.has(extname(path).slice(1).toLowerCase())
}

export function createPathOpener(system: Pick<HostSystem, 'openPath' | 'showInFolder'>, assertSafePath: PathGuard) {
  async function open(requested: unknown, { revealFile }: { readonly revealFile: boolean }): Promise<OpenAnswer> {
    if (!isAbsolutePath(requested)) return { ok: false, error: 'Invalid path' }
    try {
      const path = assertSafePath(requested, 'filePath')
      const status = statSync(path, { throwIfNoEntry: false })
      if (!status) return { ok: false, error: 'Path not found' }
      // Behind a harmless name may stand a link to something else.
      const realPath = realpathSync(path)
      const isDirectory = status.isDirectory()
      if ((revealFile && !isDirectory) || !isOpenable(realPath, isDirectory)) {
        await system.showInFolder(path)
        return { ok: true }
      }
      await system.openPath(realPath)
      return { ok: true, error: '' }
    } catch (error) {
      return { ok: false, error: errorMessage(error) }
    }
  }

  return Object.freeze({
    openPath: (path: unknown) => open(path, { revealFile: false }),
    showInFolder: (path: unknown) => open(path, { revealFile: true }),
  })
}
