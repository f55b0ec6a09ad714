import { mkdirSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'
import { linkStatusIfPresent } from './paths.ts'

export const METADATA_FOLDER = '.tessary'

/**
 * Makes a folder and what is missing above it, but never the folder that the metadata folder lies in. That one is the
 * user's: were it made anew after it has been renamed, it would hide where the old one went.
 */
export function makeFolder(path: string): void {
  try {
    mkdirSync(path)
  } catch (error) {
    if (linkStatusIfPresent(path)) return
    const parent = dirname(path)
    if (errorCode(error) !== 'ENOENT' || basename(path) === METADATA_FOLDER || parent === path) throw error
    makeFolder(parent)
    makeFolder(path)
  }
}
