/*
 * Checks after a cache move that the promised folder is in use and writable, and empties the cache
 * folders on request, adding up the freed bytes. The check compares paths first and then writes a
 * probe file. Clearing measures each folder before and after its entries are removed and leaves
 * the folders themselves in place.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Result } from '#shared/bridge/channel.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { writeFileDurable } from '#main/platform/files/atomic-publish.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { directorySize, ordinaryDirectoryAvailable } from './directory-size.ts'
import { CODE_CACHE_FOLDER, type StartupStoragePaths } from '../personal/startup-paths.ts'

/** What a cache move promises about the next start. */
export const cacheBusinessOf = (cacheRoot: string) => ({
  chromiumCodeCacheRoot: join(cacheRoot, CODE_CACHE_FOLDER),
  chromiumHttpDiskCacheMode: 'disabled',
})

/** Whether the page engine of this start was pointed at the promised folder, and that folder can be written. */
export function cacheBusinessVerified({ chromiumCodeCacheRoot }: StartupStoragePaths, snapshot: unknown): boolean {
  const promised = asRecord(snapshot)
  const isInUse = samePath(asText(promised.chromiumCodeCacheRoot), chromiumCodeCacheRoot)
  if (promised.chromiumHttpDiskCacheMode !== 'disabled' || !isInUse) return false
  // A random name with the `wx` flag, which refuses an existing file, keeps the probe from
  // overwriting anything. Its removal in `finally` may fail without changing the result.
  const probePath = join(chromiumCodeCacheRoot, `.tessary-cache-reopen-${randomUUID()}`)
  try {
    mkdirSync(chromiumCodeCacheRoot, { recursive: true })
    writeFileDurable(probePath, 'cache-reopen-proof', 'wx')
    return true
  } catch {
    return false
  } finally {
    ignoringFailure(() => rmSync(probePath))
  }
}

async function emptyFolder(folder: string): Promise<{ releasedBytes: number; isEmptied: boolean }> {
  const before = await directorySize(folder)
  const removals = (await readdir(folder)).map((name) => rm(join(folder, name), { recursive: true, force: true }))
  // Waits for all removals to settle, so one locked entry does not keep the others from being
  // deleted.
  const isEmptied = (await Promise.allSettled(removals)).every(({ status }) => status === 'fulfilled')
  // Files may be added while the folder is emptied, so the difference is held at zero or above:
  // 100 bytes before and 120 after count as 0.
  return { releasedBytes: Math.max(0, before.bytes - (await directorySize(folder)).bytes), isEmptied }
}

/** Empties the three rebuildable folders only: the manifest of the last cache move lies beside them. */
export async function clearCache(startup: StartupStoragePaths): Promise<Result<{ readonly releasedBytes: number }>> {
  const folders = [startup.chromiumCodeCacheRoot, startup.temporaryCacheRoot, startup.thumbnailCacheRoot]
  // A missing folder is skipped, and so is a link in a folder's place, whose target is therefore
  // not emptied.
  const outcomes = await Promise.all(folders.filter(ordinaryDirectoryAvailable).map(emptyFolder))
  if (!outcomes.every(({ isEmptied }) => isEmptied)) {
    return { ok: false, error: '部分缓存正在使用，没有全部清理。可以重新启动后再试。' }
  }
  return { ok: true, releasedBytes: outcomes.reduce((sum, { releasedBytes }) => sum + releasedBytes, 0) }
}
