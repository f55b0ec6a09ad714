/*
 * Runs the real installer, the installed program and its uninstaller as processes, and judges them
 * by exit status and by the files they leave. `run` blocks until the process it started has ended;
 * `until` polls for work that goes on in other processes after that. The packages come from
 * `PACKAGES`, and each test works in a temporary folder of its own. A canvas file placed under
 * `UserData` shows whether the user's data outlives removal and updates.
 */
import { spawn, spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs'
import { cp } from 'node:fs/promises'
import { join, normalize } from 'node:path'
import { expect, it } from 'vitest'
import { defaultUserDataFolder } from '#desktop/folders.ts'
import { pause } from '#shared/kit/waiting.ts'
import {
  INSTALLER_FOLDERS,
  INSTALLER_STATUS,
  PROGRAM_ENTRIES,
  PROGRAM_FILE,
  silentInstallArguments,
  UNINSTALLER_FILE,
} from '#shared/updates/install-entries.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { UPDATE_FILES } from '#main/updates/protocol.ts'
import { PACKAGES } from './packages.ts'

const MINUTES = 60_000

/**
 * Probes before it looks at the clock, so a condition that holds already costs no pause. An error
 * from the probe is not caught and ends the wait.
 */
async function until(what: string, probe: () => boolean): Promise<void> {
  const deadline = performance.now() + 3 * MINUTES
  while (!probe()) {
    if (performance.now() > deadline) throw new Error(`Waited in vain for ${what}.`)
    await pause(100)
  }
}

/** Its output goes to a file: a program without a console has no pipes under Wine. */
function run(program: string, args: readonly string[] = [], verbatim = false) {
  const log = join(temporaryFolder(), 'output')
  const output = openSync(log, 'w')
  // With `verbatim`, Node passes the arguments on without adding quotes. The program's own path
  // then has to be quoted by hand, since "Tessary Hub" has a space in it.
  const { error, status } = spawnSync(program, args, {
    stdio: ['ignore', output, output],
    windowsVerbatimArguments: verbatim,
    ...(verbatim && { argv0: `"${program}"` }),
  })
  closeSync(output)
  // Set when the program could not be run at all. A failing exit status is no error here and goes
  // back to the caller.
  if (error) throw error
  return { status, output: readFileSync(log, 'utf8') }
}

/** A running program cannot be written to. */
function isUnused(program: string): boolean {
  try {
    // "r+" asks for write access without emptying the file. A missing file throws too and so
    // counts as in use.
    closeSync(openSync(program, 'r+'))
    return true
  } catch {
    return false
  }
}

function userFile(root: string): string {
  const file = join(root, 'UserData', 'TessaryCorvelune', '我的画布', '画布.json')
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, 'a canvas')
  return file
}

it(
  'the program is installed, starts as far as its browser, and leaves the canvases when it is removed',
  async () => {
    const root = join(temporaryFolder(), '程序 文件', 'Tessary Hub')
    expect(run(PACKAGES.installer, silentInstallArguments(root), true).status).toBe(0)
    expect(readdirSync(root).toSorted()).toEqual([...PROGRAM_ENTRIES].toSorted())
    const canvas = userFile(root)
    // Status 1 is the expected end: the message about Chrome shows that the program got as far as
    // looking for its browser.
    expect(run(join(root, PROGRAM_FILE))).toEqual({ status: 1, output: expect.stringContaining('Install Chrome') })

    expect(run(join(root, UNINSTALLER_FILE), ['/S']).status).toBe(0)
    // It goes on in a copy of itself, since it removes itself too.
    await until('the program to be gone', () => PROGRAM_ENTRIES.every((entry) => !existsSync(join(root, entry))))
    // In the order in which it renames and removes them.
    const { outgoing, incoming } = INSTALLER_FOLDERS
    await until(
      'its working folders to be gone',
      () => ![outgoing, incoming].some((name) => existsSync(join(root, name))),
    )
    // An exact list, so one leftover beside the user's data fails the test.
    expect(readdirSync(root)).toEqual(['UserData'])
    expect(readFileSync(canvas, 'utf8')).toBe('a canvas')
  },
  5 * MINUTES,
)

// In the first case a copy of Node under the program's name runs from the root. In the second,
// Node runs from its own place, and only its working folder lies in the installation, which is
// enough for Windows to refuse to move that folder.
it.each([
  ['the program runs', PROGRAM_FILE, '.'],
  ['another program works in one of its folders', 'node.exe', 'main'],
])('the installer changes nothing while %s', async (_title, name, workingFolder) => {
  const root = temporaryFolder()
  // The contents matter little, but the program file must really run, so it is a copy of Node. The
  // bare "package.json" is read from the folder the tests are started in.
  const old = { [PROGRAM_FILE]: process.execPath, 'main/old.js': import.meta.filename, 'package.json': 'package.json' }
  mkdirSync(join(root, 'main'))
  for (const [file, source] of Object.entries(old)) copyFileSync(source, join(root, file))
  const program = name === PROGRAM_FILE ? join(root, name) : process.execPath
  const running = spawn(program, ['-e', 'setInterval(() => {}, 1000)'], {
    cwd: join(root, workingFolder),
    stdio: 'ignore',
  })
  // The installer must not start before the process that is to hold it up exists.
  await once(running, 'spawn')
  const { status } = run(PACKAGES.updates['1.0.1']!, silentInstallArguments(root), true)
  running.kill()
  await once(running, 'exit')
  expect(status).toBe(INSTALLER_STATUS.failed)
  // Compares names, not contents: `main` and the three files, with no working folder of the
  // installer beside them. `normalize` gives "main\old.js", as the recursive listing does on
  // Windows.
  expect(readdirSync(root, { recursive: true, encoding: 'utf8' }).toSorted()).toEqual(
    ['main', ...Object.keys(old).map(normalize)].toSorted(),
  )
})

it(
  'an update is handed over, installed and proven, and the next one is taken back',
  async () => {
    const root = join(temporaryFolder(), '程序 文件', 'Tessary Hub')
    // Its synchronous form spoils Chinese names on Windows.
    await cp(PACKAGES.standIn, root, { recursive: true })
    const canvas = userFile(root)
    const versionIn = (folder: string) =>
      (JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { version: string }).version

    // The order counts: the second round starts from the 1.0.1 that the first one installed, and
    // has to end there again.
    for (const [version, status, left] of [
      ['1.0.1', 'committed', '1.0.1'],
      ['1.0.2', 'rolled_back', '1.0.1'],
    ] as const) {
      const attemptId = randomUUID()
      // Status 0 says only that the update was handed over. The installation goes on after this
      // process has ended, so the outcome is awaited below, under an id that no earlier round has
      // used.
      expect(run(join(root, PROGRAM_FILE), [PACKAGES.updates[version]!, version, attemptId])).toEqual({
        status: 0,
        output: '',
      })
      const outcome = join(defaultUserDataFolder(), 'updates', 'transactions', attemptId, UPDATE_FILES.outcome)
      await until('the outcome of the update', () => existsSync(outcome))
      expect(JSON.parse(readFileSync(outcome, 'utf8'))).toMatchObject({ status })
      expect(versionIn(root)).toBe(left)
    }
    expect(readFileSync(canvas, 'utf8')).toBe('a canvas')
    const started = () =>
      readFileSync(join(root, 'UserData', 'started'), 'utf8')
        .trim()
        .split('\n')
    // The last one is the version that works, started for the user.
    await until('the old version to be back', () => started().length === 5)
    // 1.0.0 hands over, 1.0.1 proves itself, 1.0.1 hands over in the second round, 1.0.2 fails its
    // proof, and 1.0.1 is started again.
    expect(started()).toEqual(['1.0.0', '1.0.1', '1.0.1', '1.0.2', '1.0.1'])
    await until('the old version to end', () => isUnused(join(root, PROGRAM_FILE)))
  },
  10 * MINUTES,
)
