// Makes a program of the runtime and one script. The script is kept in the program, in the form that the runtime finds.
import { chmodSync, copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import * as resedit from 'resedit'
import { windowsIcon } from './icon.ts'
import { runQuietly, type System } from './paths.ts'
import { fetchRuntime } from './runtime.ts'

const RESOURCE_NAME = 'NODE_SEA_BLOB'
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2'
const RAW_DATA = 10
const WINDOW_PROGRAM = 2
const ENGLISH = 1033
const UNICODE = 1200

export interface Program {
  /** One CommonJS file that needs nothing from beside it. */
  readonly script: string
  readonly title: string
  readonly version: string
}

/**
 * Without code cache and snapshot, what the Linux runtime prepares serves every system. The script is named from its own
 * folder, since the program keeps that name.
 */
async function prepareScript(script: string, prepared: string): Promise<Buffer> {
  const settings = `${prepared}.json`
  const options = { disableExperimentalSEAWarning: true, useSnapshot: false, useCodeCache: false }
  writeFileSync(settings, JSON.stringify({ main: path.basename(script), output: prepared, ...options }))
  const { program } = await fetchRuntime('linux')
  await runQuietly(program, ['--experimental-sea-config', settings], { cwd: path.dirname(script) })
  const bytes = readFileSync(prepared)
  for (const file of [settings, prepared]) rmSync(file)
  return bytes
}

async function makeLinuxProgram(prepared: Buffer, output: string): Promise<void> {
  const { program } = await fetchRuntime('linux')
  copyFileSync(program, output)
  chmodSync(output, 0o755)
  const resource = `${output}.resource`
  writeFileSync(resource, prepared)
  const inject = path.resolve('node_modules/postject/dist/cli.js')
  // In a process of its own: it computes for ten seconds.
  await runQuietly(process.execPath, [inject, output, RESOURCE_NAME, resource, '--sentinel-fuse', FUSE])
  rmSync(resource)
}

/** The runtime's signature would no longer hold, so it is left out, and the program opens no console. */
async function makeWindowsProgram(prepared: Buffer, output: string, { title, version }: Program): Promise<void> {
  const { program } = await fetchRuntime('win32')
  const executable = resedit.NtExecutable.from(readFileSync(program), { ignoreCert: true })
  const resources = resedit.NtExecutableResource.from(executable)
  resources.entries.push({
    type: RAW_DATA,
    id: RESOURCE_NAME,
    lang: ENGLISH,
    codepage: UNICODE,
    bin: new Uint8Array(prepared).buffer,
  })
  const icon = resedit.Data.IconFile.from(await windowsIcon('resources/assets/icon.png'))
  const [group] = resedit.Resource.IconGroupEntry.fromEntries(resources.entries)
  resedit.Resource.IconGroupEntry.replaceIconsForResource(
    resources.entries,
    group?.id ?? 1,
    group?.lang ?? ENGLISH,
    icon.icons.map(({ data }) => data),
  )
  const names = resedit.Resource.VersionInfo.createEmpty()
  names.setFileVersion(version, ENGLISH)
  names.setProductVersion(version, ENGLISH)
  const texts = { FileDescription: title, ProductName: 'Tessary Hub' }
  names.setStringValues({ lang: ENGLISH, codepage: UNICODE }, texts)
  resources.entries = resources.entries.filter(({ type }) => type !== 16)
  names.outputToResourceEntries(resources.entries)
  resources.outputResource(executable)
  executable.newHeader.optionalHeader.subsystem = WINDOW_PROGRAM
  const bytes = Buffer.from(executable.generate())
  const fuse = bytes.indexOf(`${FUSE}:0`)
  if (fuse === -1) throw new Error('The Windows runtime cannot hold a script.')
  bytes.write('1', fuse + FUSE.length + 1)
  writeFileSync(output, bytes)
}

export async function makeProgram(system: System, program: Program, output: string): Promise<void> {
  const prepared = await prepareScript(program.script, `${output}.prepared`)
  await (system === 'linux' ? makeLinuxProgram(prepared, output) : makeWindowsProgram(prepared, output, program))
}
