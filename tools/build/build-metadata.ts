import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** Of a source folder that git does not know. */
const NO_COMMIT = '0'.repeat(40)

/** What git answers, or nothing where there is no git or no repository. */
function git(...args: string[]): string | undefined {
  const { status, stdout } = spawnSync('git', args, { encoding: 'utf8' })
  return status === 0 ? stdout.trim() : undefined
}

/** From what the application was built. A user's exports of diagnostics carry it. */
export function writeBuildMetadata(out: string): void {
  const buildCommit = git('rev-parse', '--verify', 'HEAD') ?? NO_COMMIT
  const buildDirty = buildCommit === NO_COMMIT || git('status', '--porcelain') !== ''
  const folder = path.join(out, 'shared')
  mkdirSync(folder, { recursive: true })
  const metadata = { schemaVersion: 1, buildCommit, buildDirty }
  writeFileSync(path.join(folder, 'build-metadata.generated.json'), `${JSON.stringify(metadata, null, 2)}\n`)
}
