import { statSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { HostSystem } from '#desktop/host.ts'
import type { OpenAnswer } from '#shared/bridge/user-files.ts'
import { errorMessage } from '#shared/kit/errors.ts'

/** Answers the canonical form of a path that a page may name, and throws a sentence with the label otherwise. */
export type PathGuard = (path: string, label: string) => string

export const isAbsolutePath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value)

export function createPathOpener(system: Pick<HostSystem, 'openPath' | 'showInFolder'>, assertSafePath: PathGuard) {
  async function open(requested: unknown, { revealFile }: { readonly revealFile: boolean }): Promise<OpenAnswer> {
    if (!isAbsolutePath(requested)) return { ok: false, error: 'Invalid path' }
    try {
      const path = assertSafePath(requested, 'filePath')
      const status = statSync(path, { throwIfNoEntry: false })
      if (!status) return { ok: false, error: 'Path not found' }
      if (revealFile && !status.isDirectory()) {
        await system.showInFolder(path)
        return { ok: true }
      }
      await system.openPath(path)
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
