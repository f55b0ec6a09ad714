import { statSync } from 'node:fs'
import { join } from 'node:path'
import { type ProjectResourcePreferences, RESOURCE_ROLES, type ResourceRole } from '#shared/bridge/project-resources.ts'
import { orNull } from '#shared/kit/records.ts'
import { normalizeScanDirectories, normalizeScanDirectory } from '../library-record.ts'

/** The first role that any folder on the way to a file names is the file's role. */
const ROLE_FOLDERS: Readonly<Record<ResourceRole, ReadonlySet<string>>> = {
  output: new Set('artifacts export exports out output outputs 生成 成品 成片 导出 输出'.split(' ')),
  reference: new Set('ref refs reference references 参考 参考图 风格参考 角色参考'.split(' ')),
  material: new Set('asset assets input inputs material materials source sources 素材 原始素材 项目素材'.split(' ')),
}

export function directoryMatchesRelativePath(relativePath: string, folder: unknown): boolean {
  const wanted = normalizeScanDirectory(folder).toLowerCase()
  const path = relativePath.toLowerCase()
  return wanted !== '' && (path === wanted || path.startsWith(`${wanted}/`))
}

/** The longest folder that the user gave a role wins. */
export function preferredDirectoryRoleForPath(
  relativePath: string,
  roles: ProjectResourcePreferences['directoryRoles'],
): ResourceRole | '' {
  const folders = RESOURCE_ROLES.flatMap((role) => roles[role].map((folder) => ({ role, folder })))
  const matching = folders.filter(({ folder }) => directoryMatchesRelativePath(relativePath, folder))
  return matching.sort((a, b) => b.folder.length - a.folder.length)[0]?.role ?? ''
}

export function inferredDirectoryRoleForPath(relativePath: string): ResourceRole | 'uncategorized' {
  const folders = relativePath.split('/').slice(0, -1)
  const names = folders.map((name) => name.trim().toLowerCase())
  return RESOURCE_ROLES.find((role) => names.some((name) => ROLE_FOLDERS[role].has(name))) ?? 'uncategorized'
}

/** The folders that the user chose and that are there, or else the whole project. */
export function scanRootsForProject(projectRoot: string, scanDirectories: unknown): string[] {
  const chosen = normalizeScanDirectories(scanDirectories).map((folder) => join(projectRoot, folder))
  const present = chosen.filter((folder) => orNull(() => statSync(folder).isDirectory()) === true)
  return present.length > 0 ? present : [projectRoot]
}
