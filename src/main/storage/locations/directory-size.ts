/*
 * Adds up the file sizes below a folder while giving other work its turn. Folders still to be read
 * wait on a stack, and the walk stops early at the entry limit or when its signal is aborted. The
 * answer carries the bytes counted so far and the reason for the end, so a failed walk is returned
 * as a result and not thrown.
 */
import { lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DirectorySize } from '#shared/bridge/storage-locations.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'

export interface SizeOptions {
  readonly limit?: number
  readonly batchSize?: number
  readonly signal?: AbortSignal
}

/**
 * `lstatSync` looks at the link itself, so a link to a folder gives false, as does a missing path.
 */
export const ordinaryDirectoryAvailable = (path: string): boolean =>
  orNull(() => lstatSync(path).isDirectory()) === true

/** Links count as entries, but are neither followed nor sized. */
export async function directorySize(root: string, options: SizeOptions = {}): Promise<DirectorySize> {
  const { limit = 200_000, batchSize = 128, signal } = options
  if (!ordinaryDirectoryAvailable(root)) return { available: false, bytes: 0, complete: true, reason: 'unavailable' }
  const folders = [root]
  let bytes = 0
  let count = 0

  async function walk(): Promise<'complete' | 'limit' | 'canceled'> {
    for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
      if (signal?.aborted) return 'canceled'
      for (const entry of await readdir(folder, { withFileTypes: true })) {
        // Checked before counting, so with the default limit a tree of exactly 200,000 entries is
        // complete, and one more entry ends the walk.
        if (count >= limit) return 'limit'
        count += 1
        const path = join(folder, entry.name)
        if (entry.isDirectory()) folders.push(path)
        // Temporary files come and go while the application works here.
        else if (entry.isFile()) bytes += lstatSync(path, { throwIfNoEntry: false })?.size ?? 0
        // Sizes are read synchronously; a pause after each batch, 128 entries by default, lets
        // other work run.
        if (count % batchSize === 0) await nextTurn()
        if (signal?.aborted) return 'canceled'
      }
    }
    return 'complete'
  }

  try {
    const reason = await walk()
    return { available: true, bytes, complete: reason === 'complete', reason }
  } catch (error) {
    // An error that arrives after an abort is reported as the cancellation.
    if (signal?.aborted) return { available: false, bytes, complete: false, reason: 'canceled' }
    const reason = isOneOf(errorCode(error), ['EACCES', 'EPERM']) ? 'permission' : 'unavailable'
    return { available: false, bytes, complete: true, reason }
  }
}
