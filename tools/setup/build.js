/*
 * Keeps the built application in step with its sources: a fingerprint of them is compared with the
 * stamp that the last successful build left in `OUT`, and Vite runs only when the two differ.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { OUT, PROJECT_ROOT, stopWith } from './project.js'

export const SOURCES = ['src', 'resources', 'tools/build', 'vite.config.ts', 'package.json', 'package-lock.json']
const VITE = path.join(PROJECT_ROOT, 'node_modules', 'vite', 'bin', 'vite.js')
const STAMP = path.join(OUT, '.built-from')

/** Every file at or below a path of the project. */
export function filesBelow(source) {
  const full = path.resolve(PROJECT_ROOT, source)
  if (!existsSync(full)) return []
  return statSync(full).isDirectory() ? readdirSync(full).flatMap((name) => filesBelow(path.join(full, name))) : [full]
}

function sourceFingerprint() {
  const hash = createHash('sha256')
  const extensionKey = process.env.TESSARY_EXTENSION_KEY
  // Path, size and modification time stand for the contents, so a file that was only touched also
  // causes a build. The file that `TESSARY_EXTENSION_KEY` names counts as a source.
  for (const file of [...SOURCES, ...(extensionKey ? [extensionKey] : [])].flatMap(filesBelow)) {
    const { size, mtimeMs } = statSync(file)
    hash.update(`${file}:${size}:${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

/** Vite allows one build in a checkout at a time, whatever folder it goes to. */
async function buildInTurn() {
  for (let attempt = 0; ; attempt += 1) {
    const { status, stderr } = spawnSync(process.execPath, [VITE, 'build', '--app', '--logLevel', 'warn'], {
      cwd: PROJECT_ROOT,
      env: { ...process.env, TESSARY_OUT: OUT, NODE_ENV: 'production' },
      stdio: ['ignore', 'inherit', 'pipe'],
      encoding: 'utf8',
    })
    // The refusal is told from a failed build by its text, which is why stderr is piped and
    // printed only afterwards.
    if (!stderr.includes('Found another Vite build process')) {
      process.stderr.write(stderr)
      return status === 0
    }
    if (attempt === 0) console.log('Waiting for another build in this checkout…')
    await delay(2000)
  }
}

/** Builds pages, main process and local service, unless no source has changed since the last build. */
export async function ensureBuild() {
  const fingerprint = sourceFingerprint()
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === fingerprint) return
  console.log('Building Tessary Hub…')
  // Removed first, so that a failed or interrupted build leaves no stamp and the next call builds
  // again.
  rmSync(STAMP, { force: true })
  if (!(await buildInTurn())) stopWith('The build failed.')
  // The fingerprint was taken before the build, so a source that changed meanwhile causes another
  // one next time.
  writeFileSync(STAMP, fingerprint)
}
