// What runs on Windows: the package, and a stand-in for the application with the installers of its next versions.
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { build } from 'vite'
import { PROGRAM_FILE } from '../../src/shared/updates/install-entries.ts'
import { writeWindowsInstaller } from '../package/installers.ts'
import { type MadePackage, makePackages } from '../package/packages.ts'
import { digestOf, PACKAGES, partOf, runQuietly } from '../package/paths.ts'

const TRIAL = path.join(PACKAGES, 'windows-trial')
const STAND_IN = 'tests/windows/stand-in.ts'
const UPDATES = ['1.0.1', '1.0.2']

/** The programs of the package, with the stand-in's script. */
function putStandIn({ folder }: MadePackage, script: string, to: string, version: string): void {
  cpSync(path.join(folder, PROGRAM_FILE), path.join(to, PROGRAM_FILE))
  cpSync(script, path.join(to, 'main', 'start.js'))
  for (const name of ['build-metadata.json', 'updater']) {
    cpSync(path.join(folder, 'resources', name), path.join(to, 'resources', name), { recursive: true })
  }
  // Only the version differs from the packaged description, so one script can pose as several
  // versions.
  const description = JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8')) as object
  writeFileSync(path.join(to, 'package.json'), JSON.stringify({ ...description, version }))
}

export async function prepareTrial() {
  const { version } = JSON.parse(readFileSync('package.json', 'utf8')) as { version: string }
  const [made] = (await makePackages([{ kind: 'windows', version }])) as [MadePackage]
  rmSync(TRIAL, { recursive: true, force: true })
  // One file under a fixed name, because `putStandIn` copies just start.js; the dependencies are
  // bundled into it for the same reason.
  const output = { format: 'esm', entryFileNames: 'start.js', codeSplitting: false } as const
  await build({
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: { ssr: STAND_IN, outDir: path.join(TRIAL, 'script'), target: 'node22', rolldownOptions: { output } },
  })
  const script = path.join(TRIAL, 'script', 'start.js')
  const standIn = path.join(TRIAL, 'stand-in')
  putStandIn(made, script, standIn, '1.0.0')
  // The versions are made side by side, each in its own folder, and come out as pairs: 1.0.1 leads
  // to 1.0.1.exe beside its folder.
  const updates = UPDATES.map(async (next) => {
    const folder = path.join(TRIAL, next)
    putStandIn(made, script, folder, next)
    await writeWindowsInstaller(folder, next, `${folder}.exe`)
    return [next, `${folder}.exe`] as const
  })
  return { installer: made.file, standIn, updates: Object.fromEntries(await Promise.all(updates)) }
}

/** The sources with the packages that developers have, those for Windows. */
export async function prepareSources(): Promise<string> {
  const lock = digestOf('sha256', 'package-lock.json').toString('hex')
  const folder = await partOf('sources-win32', [lock], async (draft) => {
    for (const file of ['package.json', 'package-lock.json']) cpSync(file, path.join(draft, file))
    const options = ['--ignore-scripts', '--no-bin-links', '--no-audit', '--no-fund', '--loglevel=error']
    // npm runs on this system but picks the Windows x64 variants of packages; install scripts are
    // skipped, as they would run here and not there.
    await runQuietly('npm', ['ci', '--os=win32', '--cpu=x64', ...options], { cwd: draft })
  })
  // Sources change without the lock file, so they are copied afresh at each call. The old copy is
  // removed first because copying only adds and overwrites, and deleted files would linger.
  for (const name of ['src', 'tests', 'tools', 'resources', 'package.json', 'tsconfig.base.json']) {
    rmSync(path.join(folder, name), { recursive: true, force: true })
    cpSync(name, path.join(folder, name), { recursive: true })
  }
  return folder
}
