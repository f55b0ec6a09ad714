import { mkdirSync } from 'node:fs'
import type { HostApplication } from '#desktop/host.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { linkStatus } from '#main/platform/files/paths.ts'
import type { StartupStoragePaths } from '../personal/startup-paths.ts'

/** The engine has no switch for "none", and takes 0 for "choose yourself": nothing fits into one byte. */
const NO_HTTP_CACHE_BYTES = 1

export type CachePolicy = ReturnType<typeof applyChromiumCachePolicy>

/**
 * Before the engine starts; it holds for every session. The folder is named even when it cannot be made, so that
 * the engine never falls back to the user-data folder.
 */
export function applyChromiumCachePolicy(
  application: Pick<HostApplication, 'configure'>,
  startup: StartupStoragePaths,
) {
  const { cacheMaxBytes, chromiumCodeCacheRoot, chromiumHttpDiskCacheMode, sessionDataMoved } = startup
  if (!chromiumCodeCacheRoot) throw codedError('STORAGE_CACHE_POLICY_INVALID')
  application.configure({ diskCacheFolder: chromiumCodeCacheRoot, diskCacheBytes: NO_HTTP_CACHE_BYTES })
  const folder = orNull(() => {
    mkdirSync(chromiumCodeCacheRoot, { recursive: true })
    return linkStatus(chromiumCodeCacheRoot)
  })
  const cacheRootAvailable = folder?.isDirectory() ?? false
  return Object.freeze({
    cacheMaxBytes,
    cacheRootAvailable,
    chromiumCodeCacheRoot,
    chromiumHttpDiskCacheMode,
    sessionDataMoved,
  })
}
