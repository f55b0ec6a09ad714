import { createHash } from 'node:crypto'
import { closeSync, existsSync, fstatSync, lstatSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { PROJECT_ROOT, run, stopWith } from './project.js'

/** Some Node versions on Windows give a file another volume number by its path than by its handle. */
function namesVolumesAlike(file) {
  const handle = openSync(file, 'r')
  try {
    return lstatSync(file, { bigint: true }).dev === fstatSync(handle, { bigint: true }).dev
  } finally {
    closeSync(handle)
  }
}

const STAMP = path.join(PROJECT_ROOT, 'node_modules', '.installed-lock')

/** Installs what the lock file names when it is missing or was installed from another lock file. */
export async function ensurePackages() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) stopWith('Tessary Hub needs Node 20.19 or newer.')
  if (!namesVolumesAlike(path.join(PROJECT_ROOT, 'package.json'))) {
    stopWith(
      `Node ${process.version} cannot tell files apart on this system, so nothing could be saved. Please install Node 22.17 or 24.2, or newer.`,
    )
  }

  const lock = createHash('sha256')
    .update(readFileSync(path.join(PROJECT_ROOT, 'package-lock.json')))
    .digest('hex')
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === lock) return
  console.log('Installing the packages that package-lock.json names…')
  const code = await run('npm', ['ci', '--include=dev', '--loglevel=error'], { shell: process.platform === 'win32' })
  if (code !== 0) stopWith('The packages could not be installed.')
  writeFileSync(STAMP, lock)
}
