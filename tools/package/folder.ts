// Puts together the folder that a user gets.
import { cpSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { HELPER_BUILD_FILE_NAME, HELPER_FILE_NAME } from '../../src/main/updates/protocol.ts'
import { OUT } from '../setup/project.js'
import { digestOf, partOf, runQuietly, type System } from './paths.ts'
import { fetchRuntime } from './runtime.ts'

export interface FolderContent {
  readonly system: System
  readonly version: string
  readonly releaseNotes?: string
  readonly isRehearsal: boolean
}

/** Helps developers, and takes as much room as the rest. */
const isForDevelopers = (file: string): boolean => /\.(map|d\.[cm]?ts)$/.test(file)
const copyShipped = (from: string, to: string): void =>
  cpSync(from, to, { recursive: true, filter: (file) => !isForDevelopers(file) })

const writeJson = (file: string, content: object): void => writeFileSync(file, `${JSON.stringify(content, null, 2)}\n`)

/** The packages that are loaded from their folders, with the native parts of the other system. */
export function productionPackages(system: System): Promise<string> {
  const lock = digestOf('sha256', 'package-lock.json').toString('hex')
  return partOf(`packages-${system}`, [lock], async (folder) => {
    for (const file of ['package.json', 'package-lock.json']) cpSync(file, path.join(folder, file))
    const only = [`--os=${system}`, '--cpu=x64', ...(system === 'linux' ? ['--libc=glibc'] : [])]
    const options = ['--omit=dev', '--ignore-scripts', '--no-bin-links', '--no-audit', '--no-fund', '--loglevel=error']
    await runQuietly('npm', ['ci', ...only, ...options], { cwd: folder })
  })
}

/** All but the programs. */
export async function fillFolder(folder: string, content: FolderContent): Promise<void> {
  const { system, version, releaseNotes = '', isRehearsal } = content
  const resources = path.join(folder, 'resources')
  for (const name of ['main', 'dist', 'standalone', 'resources']) {
    copyShipped(path.join(OUT, name), path.join(folder, name))
  }
  copyShipped(path.join(await productionPackages(system), 'node_modules'), path.join(folder, 'node_modules'))

  const { name, type } = JSON.parse(readFileSync(path.join(OUT, 'package.json'), 'utf8')) as Record<string, string>
  const description = { name, version, type, packaged: true, ...(isRehearsal && { updatePlatform: 'win32' }) }
  writeJson(path.join(folder, 'package.json'), description)
  cpSync(path.join(OUT, 'shared', 'build-metadata.generated.json'), path.join(resources, 'build-metadata.json'))
  writeJson(path.join(resources, 'package-channel.json'), { appVersion: version, channel: 'unified', releaseNotes })
  // Only the package for Linux brings the licence, which holds for both.
  const runtime = await fetchRuntime('linux')
  cpSync(path.join(runtime.folder, 'LICENSE'), path.join(resources, 'runtime.LICENSE'))
}

/** The application starts only a helper that has these facts. */
export function writeHelperIdentity(helper: string): void {
  writeJson(path.join(path.dirname(helper), HELPER_BUILD_FILE_NAME), {
    schemaVersion: 1,
    fileName: HELPER_FILE_NAME,
    architecture: 'x64',
    signingStatus: 'unsigned',
    sha256: digestOf('sha256', helper).toString('hex'),
    sizeBytes: statSync(helper).size,
  })
}
