import { cpSync, mkdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { HELPER_FILE_NAME } from '../../src/main/updates/protocol.ts'
import { PROGRAM_FILE } from '../../src/shared/updates/install-entries.ts'
import { UPDATER_SCRIPT } from '../build/updater.ts'
import { OUT } from '../setup/project.js'
import { fillFolder, productionPackages, writeHelperIdentity } from './folder.ts'
import { writeRehearsalInstaller, writeWindowsInstaller } from './installers.ts'
import { digestOf, PACKAGES, partOf, runQuietly } from './paths.ts'
import { makeProgram } from './programs.ts'
import { fetchRuntime } from './runtime.ts'

/** "rehearsal" runs on Linux and updates itself as on Windows, with that system's file names. It is for tests. */
export type PackageKind = 'linux' | 'windows' | 'rehearsal'

export interface PackageOrder {
  readonly kind: PackageKind
  readonly version: string
  readonly releaseNotes?: string
}

export interface MadePackage {
  /** As a user has it. */
  readonly folder: string
  /** What brings it there: an archive for Linux, else an installer. */
  readonly file: string
}

/** Only such a version acknowledges that it was installed, and Windows' own records have room for it. */
const PLAIN_VERSION = /^(0|[1-9]\d{0,3})\.(0|[1-9]\d{0,3})\.(0|[1-9]\d{0,3})$/
const LINUX_NAME = 'tessary-hub'
const LAUNCHER = { script: 'tools/package/launcher.cjs', title: 'Tessary Hub' }
const HELPER = { script: path.join(OUT, 'updater', UPDATER_SCRIPT), title: 'Tessary Hub Updater' }

/** Nothing in a Linux program tells its version, so one serves them all. */
async function linuxProgram({ script, title }: typeof LAUNCHER): Promise<string> {
  const { name } = path.parse(script)
  const folder = await partOf(name, [digestOf('sha256', script).toString('hex')], (draft) =>
    makeProgram('linux', { script, title, version: '' }, path.join(draft, name)),
  )
  return path.join(folder, name)
}

async function putPrograms(folder: string, { kind, version }: PackageOrder): Promise<void> {
  const program = path.join(folder, kind === 'linux' ? LINUX_NAME : PROGRAM_FILE)
  if (kind === 'windows') await makeProgram('win32', { ...LAUNCHER, version }, program)
  else cpSync(await linuxProgram(LAUNCHER), program)
  // On Linux the application updates nothing.
  if (kind === 'linux') return
  const helper = path.join(folder, 'resources', 'updater', HELPER_FILE_NAME)
  mkdirSync(path.dirname(helper))
  if (kind === 'windows') await makeProgram('win32', { ...HELPER, version }, helper)
  else cpSync(await linuxProgram(HELPER), helper)
  writeHelperIdentity(helper)
}

async function makePackage(order: PackageOrder): Promise<MadePackage> {
  const { kind, version } = order
  const top = path.join(PACKAGES, `${kind}-${version}`)
  const folder = path.join(top, kind === 'linux' ? LINUX_NAME : path.parse(PROGRAM_FILE).name)
  rmSync(top, { recursive: true, force: true })
  await fillFolder(folder, {
    ...order,
    system: kind === 'windows' ? 'win32' : 'linux',
    isRehearsal: kind === 'rehearsal',
  })
  await putPrograms(folder, order)
  const file = path.join(top, `${LINUX_NAME}-${version}-${kind === 'linux' ? 'linux-x64.tar.gz' : 'setup.exe'}`)
  if (kind === 'linux') await runQuietly('tar', ['-C', top, '-czf', file, LINUX_NAME])
  else if (kind === 'windows') await writeWindowsInstaller(folder, version, file)
  else await writeRehearsalInstaller(folder, file)
  return { folder, file }
}

/** Packages of the application that was built to `OUT`, in the order asked for. */
export async function makePackages(orders: readonly PackageOrder[]): Promise<MadePackage[]> {
  for (const { version } of orders) {
    if (!PLAIN_VERSION.test(version)) throw new Error(`A package has a version like 1.2.3, not "${version}".`)
  }
  const kinds = new Set(orders.map(({ kind }) => kind))
  const runsOnLinux = kinds.has('linux') || kinds.has('rehearsal')
  // What several packages take comes first.
  await Promise.all([fetchRuntime('linux'), kinds.has('windows') && fetchRuntime('win32')])
  await Promise.all([
    runsOnLinux && productionPackages('linux'),
    runsOnLinux && linuxProgram(LAUNCHER),
    kinds.has('rehearsal') && linuxProgram(HELPER),
    kinds.has('windows') && productionPackages('win32'),
  ])
  return Promise.all(orders.map(makePackage))
}
