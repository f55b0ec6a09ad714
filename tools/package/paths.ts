import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { filesBelow } from '../setup/build.js'
import { OUT } from '../setup/project.js'

export type System = 'linux' | 'win32'

/** Packages, and the parts that the next one uses again. */
export const PACKAGES = path.join(OUT, 'packages')

/** What is downloaded serves every checkout. */
export const DOWNLOADS = path.join(process.env['XDG_CACHE_HOME'] || path.join(homedir(), '.cache'), 'tessary-hub-build')

/** Runs a tool silently. When it fails, its output is in the error. */
export const runQuietly = promisify(execFile)

export const digestOf = (algorithm: 'sha256' | 'sha512', file: string) =>
  createHash(algorithm).update(readFileSync(file)).digest()

/** Two changes of the packaging must not share a part. */
const packagingSources = (): string[] =>
  filesBelow('tools/package').map((file: string) => digestOf('sha256', file).toString('hex'))

/** Fills the folder `PACKAGES/parts/NAME`, unless it was made from the same things. */
export async function partOf(
  name: string,
  madeFrom: readonly string[],
  make: (folder: string) => Promise<unknown>,
): Promise<string> {
  const folder = path.join(PACKAGES, 'parts', name)
  const record = `${folder}.made-from`
  const source = JSON.stringify([...madeFrom, ...packagingSources()])
  if (existsSync(folder) && existsSync(record) && readFileSync(record, 'utf8') === source) return folder
  const draft = `${folder}.draft`
  for (const old of [record, folder, draft]) rmSync(old, { recursive: true, force: true })
  mkdirSync(draft, { recursive: true })
  await make(draft)
  renameSync(draft, folder)
  writeFileSync(record, source)
  return folder
}
