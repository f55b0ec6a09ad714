/*
 * Reads the commit and the dirty flag of the build from a JSON file, whose place depends on
 * whether the application is packaged, and answers null unless the content is complete and of the
 * known schema.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import type { Installation } from './installation.ts'

/** From what the running application was built. */
export interface BuildMetadata {
  readonly buildCommit: string
  /** With changes that were never committed. */
  readonly buildDirty: boolean
}

export function readPackagedBuildMetadata(
  installation: Pick<Installation, 'isPackaged' | 'resourcesFolder' | 'root'>,
): BuildMetadata | null {
  const { isPackaged, resourcesFolder, root } = installation
  const path = isPackaged
    ? join(resourcesFolder, 'build-metadata.json')
    : join(root, 'shared', 'build-metadata.generated.json')
  const { schemaVersion, buildCommit, buildDirty } = asRecord(orNull(() => JSON.parse(readFileSync(path, 'utf8'))))
  const commit = trimmedText(buildCommit)
  // There is no partial answer: without a boolean buildDirty the result is null, not a build taken
  // for unchanged.
  return schemaVersion === 1 && commit && typeof buildDirty === 'boolean' ? { buildCommit: commit, buildDirty } : null
}
