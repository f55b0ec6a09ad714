/*
 * Resolves a path and walks its prefixes, refusing it as soon as one is not itself a directory.
 * Callers get the resolved path with the status of the folder.
 */
import { type BigIntStats, realpathSync } from 'node:fs'
import { parse, resolve } from 'node:path'
import { fileError } from '#main/platform/files/failures.ts'
import { linkStatus, pathPrefixes, samePath } from '#main/platform/files/paths.ts'

export interface OrdinaryFolder {
  readonly resolved: string
  readonly stat: BigIntStats
}

/** A folder that is reached through folders only. */
export function assertOrdinaryDirectoryPath(directory: string): OrdinaryFolder {
  const resolved = resolve(directory)
  let stat = linkStatus(parse(resolved).root)
  if (!stat.isDirectory()) throw fileError('PORTABLE_TARGET_PARENT_INVALID')
  for (const prefix of pathPrefixes(resolved)) {
    stat = linkStatus(prefix)
    if (!stat.isDirectory()) throw fileError('PORTABLE_TARGET_PARENT_REPARSE_INVALID')
  }
  // The system's own resolution has to agree, which also catches redirections that the walk did
  // not show.
  if (!samePath(realpathSync.native(resolved), resolved)) throw fileError('PORTABLE_TARGET_PARENT_REPARSE_INVALID')
  return { resolved, stat }
}
