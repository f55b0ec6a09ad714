/*
 * Writes build metadata in several shapes and checks what is read back, once from the development
 * path and once from the packaged one. A version of the wrong type, a blank commit, a missing
 * buildDirty and a missing file all give null.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { readPackagedBuildMetadata } from './build-metadata.ts'
import { temporaryFolder } from './files/testing.ts'

const commit = 'ab12'.repeat(10)

it.each([
  [
    { schemaVersion: 1, buildCommit: ` ${commit}\n`, buildDirty: false },
    { buildCommit: commit, buildDirty: false },
  ],
  [{ schemaVersion: '1', buildCommit: commit, buildDirty: false }, null],
  [{ schemaVersion: 1, buildCommit: ' ', buildDirty: false }, null],
  [{ schemaVersion: 1, buildCommit: commit }, null],
  [undefined, null],
])('%j tells %j', (written, told) => {
  const root = temporaryFolder()
  const resourcesFolder = join(root, 'resources')
  for (const folder of ['shared', 'resources']) mkdirSync(join(root, folder))
  const files = [join(root, 'shared/build-metadata.generated.json'), join(resourcesFolder, 'build-metadata.json')]
  for (const isPackaged of [false, true]) {
    // false picks index 0, the file under shared, and true index 1; undefined writes nothing,
    // which tests the missing file.
    if (written) writeFileSync(files[Number(isPackaged)]!, JSON.stringify(written))
    expect(readPackagedBuildMetadata({ root, resourcesFolder, isPackaged })).toEqual(told)
  }
})
