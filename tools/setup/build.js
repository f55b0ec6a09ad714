import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { OUT, PROJECT_ROOT, runTool, stopWith } from './project.js'

const SOURCES = ['src', 'resources', 'tools/build', 'vite.config.ts', 'package.json', 'package-lock.json']
const STAMP = path.join(OUT, '.built-from')

/** Every file at or below a path of the project. */
export function filesBelow(source) {
  const full = path.resolve(PROJECT_ROOT, source)
  if (!existsSync(full)) return []
  return statSync(full).isDirectory() ? readdirSync(full).flatMap((name) => filesBelow(path.join(full, name))) : [full]
}

function sourceFingerprint() {
  const hash = createHash('sha256')
  for (const file of SOURCES.flatMap(filesBelow)) {
    const { size, mtimeMs } = statSync(file)
    hash.update(`${file}:${size}:${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

/** Builds pages, main process and local service, unless no source has changed since the last build. */
export async function ensureBuild() {
  const fingerprint = sourceFingerprint()
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === fingerprint) return
  rmSync(STAMP, { force: true })
  const env = { ...process.env, TESSARY_OUT: OUT, NODE_ENV: 'production' }
  if ((await runTool('vite', ['build', '--app', '--logLevel', 'warn'], env)) !== 0) stopWith('The build failed.')
  writeFileSync(STAMP, fingerprint)
}
