import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { PROJECT_ROOT, run, stopWith } from './project.js'

const STAMP = path.join(PROJECT_ROOT, 'node_modules', '.installed-lock')

/** Installs what the lock file names when it is missing or was installed from another lock file. */
export async function ensurePackages() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) stopWith('Tessary Hub needs Node 20.19 or newer.')

  const lock = createHash('sha256')
    .update(readFileSync(path.join(PROJECT_ROOT, 'package-lock.json')))
    .digest('hex')
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === lock) return
  console.log('Installing the packages that package-lock.json names…')
  const code = await run('npm', ['ci', '--include=dev', '--loglevel=error'], { shell: process.platform === 'win32' })
  if (code !== 0) stopWith('The packages could not be installed.')
  writeFileSync(STAMP, lock)
}
