import { win32 } from 'node:path'
import { trimmedText } from '#shared/kit/values.ts'
import { TARGET_SEGMENTS } from '#main/storage/personal/startup-paths.ts'
import { AppUpdatePathBoundaryError } from './failures.ts'

// Only Windows installs updates, so paths follow its rules wherever this runs.

export const PERSONAL_CANVAS_RELATIVE_SEGMENTS = TARGET_SEGMENTS.personal

const SAME_BUT_FOR_CASE = new Intl.Collator('en', { sensitivity: 'accent' })

function normalizedFolder(path: string, label: string): string {
  const text = trimmedText(path)
  if (!win32.isAbsolute(text)) throw new AppUpdatePathBoundaryError(`${label}无法解析，已停止更新。`)
  return win32.resolve(text)
}

export function isSameOrAncestorWindowsPath(parent: string, candidate: string): boolean {
  const [outer, inner] = [parent, candidate].map((path) => normalizedFolder(path, '目录边界')) as [string, string]
  if (SAME_BUT_FOR_CASE.compare(outer, inner) === 0) return true
  const prefix = outer.endsWith('\\') ? outer : `${outer}\\`
  return inner.toLocaleLowerCase('en').startsWith(prefix.toLocaleLowerCase('en'))
}

/** Where canvases lie by default when the user has chosen no other place. */
export function resolvePersonalCanvasParent(documentsPath: string): string {
  const documents = normalizedFolder(documentsPath, '系统文档目录')
  return normalizedFolder(win32.join(documents, ...PERSONAL_CANVAS_RELATIVE_SEGMENTS), '我的画布目录')
}

export interface SeparateFolders {
  readonly installRoot: string
  readonly personalCanvasParent: string
}

/**
 * The canvases of an installed copy lie in its own folder, in `UserData`, and must not be refused here: installer and
 * helper touch only the program's own entries.
 */
export function assertInstallRootOutsidePersonalCanvases(
  documentsPath: string,
  installFolder: string,
): SeparateFolders {
  const installRoot = normalizedFolder(installFolder, '程序安装目录')
  const personalCanvasParent = resolvePersonalCanvasParent(documentsPath)
  if (
    isSameOrAncestorWindowsPath(installRoot, personalCanvasParent) ||
    isSameOrAncestorWindowsPath(personalCanvasParent, installRoot)
  ) {
    throw new AppUpdatePathBoundaryError(
      '程序安装目录与“我的画布”作品目录重叠。请先把程序安装到其它目录，作品不会被更新或卸载流程处理。',
    )
  }
  return Object.freeze({ installRoot, personalCanvasParent })
}
