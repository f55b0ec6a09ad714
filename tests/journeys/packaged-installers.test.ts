import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdirSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import {
  INSTALLER_FOLDERS,
  INSTALLER_STATUS,
  PROGRAM_FILE,
  silentInstallArguments,
} from '#shared/updates/install-entries.ts'
import { MAX_INSTALLER_BYTES, MIN_INSTALLER_BYTES } from '#shared/updates/installer-checks.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { assertWindowsPortableExecutable } from '#main/updates/files/installer-files.ts'
import { copyVerifiedHelper } from '#main/updates/handoff/helper-copy.ts'
import { HELPER_BUILD_FILE_NAME, HELPER_FILE_NAME } from '#main/updates/protocol.ts'
import { writeRehearsalInstaller } from '../../tools/package/installers.ts'
import { packageFor } from '../support/packages.ts'

it('the application accepts the Windows installer and the helper in it', async () => {
  const { file, folder } = await packageFor('windows')
  const { size } = statSync(file)
  expect(size).toBeGreaterThan(MIN_INSTALLER_BYTES)
  expect(size).toBeLessThan(MAX_INSTALLER_BYTES)
  await assertWindowsPortableExecutable(file, size)
  const updater = path.join(folder, 'resources', 'updater')
  const source = {
    helperPath: path.join(updater, HELPER_FILE_NAME),
    buildIdentityPath: path.join(updater, HELPER_BUILD_FILE_NAME),
  }
  // The helper goes through the same verified copy that an update uses, and it is the copy that is
  // examined below, not the original in the package.
  const { helperPath } = await copyVerifiedHelper(source, temporaryFolder())
  for (const program of [helperPath, path.join(folder, PROGRAM_FILE)]) {
    await assertWindowsPortableExecutable(program, statSync(program).size)
  }
})

type Files = Readonly<Record<string, string>>

function write(folder: string, files: Files): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), content)
  }
}

/**
 * Gives a folder back in the form that `write` takes, so that both can be compared directly.
 * Folders without files do not appear in it.
 */
function read(folder: string): Files {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' })
  const files = names.filter((name) => statSync(path.join(folder, name)).isFile())
  return Object.fromEntries(files.map((name) => [name, readFileSync(path.join(folder, name), 'utf8')]))
}

/**
 * Puts files one folder deeper: `main/new.js` below `x` becomes `x/main/new.js`.
 */
const below = (folder: string, files: Files): Files =>
  Object.fromEntries(Object.entries(files).map(([name, content]) => [`${folder}/${name}`, content]))

/**
 * Each version has a file that the other lacks. A result equal to NEW therefore proves that
 * `main/old.js` was removed, and not merely that the new files were written over the old ones.
 */
const OLD = { [PROGRAM_FILE]: 'old', 'main/old.js': 'old', 'package.json': 'old' }
const NEW = { [PROGRAM_FILE]: 'new', 'main/new.js': 'new', 'package.json': 'new' }
const USERS = { 'UserData/画布.json': 'mine', 'notes.txt': 'mine' }
const { incoming, outgoing } = INSTALLER_FOLDERS
const { installed, failed } = INSTALLER_STATUS

/**
 * Only the last 20 bytes go, so the beginning of the file still runs as a script and has to notice
 * the damage itself.
 */
const cutOff = (installer: string) => truncateSync(installer, statSync(installer).size - 20)

// A row holds the title, the files before, the expected status, the files after and, if wanted, a
// way to damage the installer. The third row is the state of an interrupted run: the old program
// already moved out, its package.json still in place, the new files waiting. The last row has a
// package.json but no program file, so the folder must be refused and left as it was.
it.each<[string, Files, number, Files, ((installer: string) => void)?]>([
  ['a folder with files of the user', USERS, installed, { ...USERS, ...NEW }],
  ['an older version', { ...USERS, ...OLD }, installed, { ...USERS, ...NEW }],
  [
    'what was cut off while the old version made room',
    { ...USERS, 'package.json': 'old', ...below(outgoing, { [PROGRAM_FILE]: 'old' }), ...below(incoming, NEW) },
    installed,
    { ...USERS, ...NEW },
  ],
  ['an older version, from a damaged file', { ...USERS, ...OLD }, failed, { ...USERS, ...OLD }, cutOff],
  ['a project of somebody else', { 'package.json': '{}' }, failed, { 'package.json': '{}' }],
])('the installer over %s', async (_title, before, status, after, damage) => {
  const [source, folder] = [temporaryFolder(), temporaryFolder()]
  const [root, installer] = [path.join(folder, '程序 文件'), path.join(folder, 'setup.exe')]
  write(source, NEW)
  write(root, before)
  await writeRehearsalInstaller(source, installer)
  damage?.(installer)
  expect(spawnSync('sh', [installer, ...silentInstallArguments(root)]).status).toBe(status)
  // The whole folder is compared, so a file left behind in the incoming or outgoing folder fails
  // the case too.
  expect(read(root)).toEqual(after)
})

/** Removes one file of the program, and ends whoever asked for the removal of all. */
const REMOVES_HALF = `#!/bin/sh
for folder; do
  if [ -e "$folder/package.json" ]; then /bin/rm "$folder/package.json"; kill -9 $PPID; exit; fi
done
exec /bin/rm "$@"
`

it('the next installer takes nothing back that the last one was removing when it was killed', async () => {
  const [source, root, folder] = [temporaryFolder(), temporaryFolder(), temporaryFolder()]
  write(source, NEW)
  write(root, OLD)
  const installer = path.join(folder, 'setup.exe')
  await writeRehearsalInstaller(source, installer)
  const install = (env?: NodeJS.ProcessEnv) => spawnSync('sh', [installer, ...silentInstallArguments(root)], { env })
  writeFileSync(path.join(folder, 'rm'), REMOVES_HALF, { mode: 0o755 })
  // The folder with the false `rm` comes first in the PATH and so wins over the real one. That
  // script calls `/bin/rm` by its full path, or it would start itself again. The signal shows that
  // the installer's own shell was killed in the middle of the removal.
  expect(install({ PATH: `${folder}:${process.env['PATH']}` }).signal).toBe('SIGKILL')
  // With a damaged file the second run can install nothing, so the complete NEW found below must
  // come from the first run. Were the half-removed old version taken back, `main/old.js` would be
  // there again.
  cutOff(installer)
  expect(install().status).toBe(failed)
  expect(read(root)).toEqual(NEW)
})

it('the installer leaves a running program alone', async () => {
  const [source, root] = [temporaryFolder(), temporaryFolder()]
  write(source, NEW)
  const installer = path.join(temporaryFolder(), 'setup.exe')
  await writeRehearsalInstaller(source, installer)
  const program = path.join(root, PROGRAM_FILE)
  // A copy of `sleep` under the program's name gives a real process that runs from the folder to
  // be installed into.
  copyFileSync('/bin/sleep', program)
  const running = spawn(program, ['60'])
  // Registered before the first check, so that the process ends even when an expectation fails.
  onTestFinished(() => void running.kill())
  // Without this wait the installer could look before the process exists.
  await once(running, 'spawn')
  expect(spawnSync('sh', [installer, ...silentInstallArguments(root)]).status).toBe(failed)
  // This listing shows folders too, so not even an empty working folder of the installer may
  // remain.
  expect(readdirSync(root)).toEqual([PROGRAM_FILE])
})
