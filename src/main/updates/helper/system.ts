import { spawn, type SpawnOptions } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isSea } from 'node:sea'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { defer, pause, within } from '#shared/kit/waiting.ts'
import { silentInstallArguments } from '#shared/updates/install-entries.ts'
import { IS_WINDOWS } from '#main/platform/files/paths.ts'

// All that differs by system: running an installer, ending programs, and what the system runs after a power cut.
// Elsewhere than on Windows an update is only rehearsed: the installer is a shell script, and nothing runs by itself.

const RUN_ONCE = String.raw`Software\Microsoft\Windows\CurrentVersion\RunOnce`
const RUN_ONCE_KEY = `HKCU\\${RUN_ONCE}`

/** This program. While it is developed, it is a script that Node runs. */
export const OWN_COMMAND: readonly string[] = [process.execPath, ...(isSea() ? [] : process.argv.slice(1, 2))]

/** One that hangs must not keep the old version from coming back. */
const SYSTEM_PROGRAM_LIMIT_MS = 30_000
const KILL_LIMIT_MS = 5000
const KILL_POLL_MS = 50

export interface StartedProgram {
  /** Undefined when the system could not start it. */
  readonly pid: number | undefined
  /** The exit status. Whatever is not 0 is a failure; a kill and a failed start count as 1. */
  readonly ended: Promise<number>
  /** Ends it with all that it started. With patience it is asked first, and may save. */
  readonly end: (patienceMs?: number) => Promise<void>
}

const FAILED_START: StartedProgram = Object.freeze({ pid: undefined, ended: Promise.resolve(1), end: async () => {} })

function start(program: string, args: readonly string[], options: SpawnOptions = {}): StartedProgram {
  // What is no program at all fails at once, a missing file later.
  const child = orNull(() => spawn(program, args, { stdio: 'ignore', windowsHide: true, ...options }))
  child?.on('error', () => {})
  if (child?.pid === undefined) return FAILED_START
  const { pid } = child
  const ended = defer<number>()
  let isOver = false
  child.on('exit', (status) => {
    isOver = true
    ended.resolve(status ?? 1)
  })
  child.stdin?.on('error', () => {})

  return Object.freeze<StartedProgram>({
    pid,
    ended: ended.promise,
    async end(patienceMs = 0) {
      if (!isOver && patienceMs > 0) {
        await endTree(pid, 'SIGTERM')
        await within(patienceMs, ended.promise)
      }
      // Once it is over, the number may be a stranger's.
      if (isOver) return
      await endTree(pid, 'SIGKILL')
      child.kill('SIGKILL')
      await within(KILL_LIMIT_MS, ended.promise)
    },
  })
}

/** On Windows a detached program outlives this process, and only such a one. */
export const startDetached = (program: string, args: readonly string[], options: SpawnOptions = {}): StartedProgram =>
  start(program, args, { detached: true, ...options })

export function startInstaller(installer: string, installRoot: string): StartedProgram {
  const args = silentInstallArguments(installRoot)
  if (!IS_WINDOWS) return startDetached('sh', [installer, ...args])
  return start(installer, args, { argv0: `"${installer}"`, windowsVerbatimArguments: true })
}

/** The exit status of a program of Windows. */
async function runSystemProgram(name: string, args: readonly string[], env?: Record<string, string>): Promise<number> {
  const program = join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', name)
  const { ended } = start(program, args, { env: { ...process.env, ...env } })
  return (await within(SYSTEM_PROGRAM_LIMIT_MS, ended)) ?? 1
}

const runPowerShell = (command: string, env: Record<string, string>): Promise<number> =>
  runSystemProgram(
    'WindowsPowerShell\\v1.0\\powershell.exe',
    ['-NoProfile', '-NonInteractive', '-Command', command],
    env,
  )

async function endTree(pid: number, signal: 'SIGTERM' | 'SIGKILL'): Promise<void> {
  if (IS_WINDOWS) {
    const force = signal === 'SIGKILL' ? ['/F'] : []
    await runSystemProgram('taskkill.exe', ['/PID', String(pid), '/T', ...force])
  } else {
    // Every program that is started here leads a group of its own.
    orNull(() => process.kill(-pid, signal))
  }
}

export function isRunning(pid: number): boolean {
  if (!IS_WINDOWS) {
    // A process that has ended is still there until somebody has asked how it ended.
    const state = orNull(() => readFileSync(`/proc/${pid}/stat`, 'utf8'))
    return state !== null && !state.includes(') Z ')
  }
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return errorCode(error) === 'EPERM'
  }
}

const WINDOWS_END_MARKED = [
  String.raw`$marks = $env:TESSARY_MARKS -split '\|';`,
  '$isMarked = { $line = $_.CommandLine; $line -and ($marks | Where-Object { $line.Contains($_) }) };',
  'Get-CimInstance Win32_Process | Where-Object $isMarked | ForEach-Object { Stop-Process -Id $_.ProcessId -Force }',
].join(' ')

/**
 * Ends every program with an argument that begins with one of `marks`: what a helper started that has been killed. Its
 * process ids would not do, since after a restart of the system they may be a stranger's.
 */
export async function endMarked(marks: readonly string[]): Promise<void> {
  if (IS_WINDOWS) {
    await runPowerShell(WINDOWS_END_MARKED, { TESSARY_MARKS: marks.join('|') })
    return
  }
  const deadline = performance.now() + KILL_LIMIT_MS
  for (let found = findMarked(marks); found.length > 0 && performance.now() < deadline; found = findMarked(marks)) {
    for (const pid of found) for (const target of [-pid, pid]) orNull(() => process.kill(target, 'SIGKILL'))
    await pause(KILL_POLL_MS)
  }
}

function findMarked(marks: readonly string[]): number[] {
  const isMarked = (argument: string) => marks.some((mark) => argument.startsWith(mark))
  return (orNull(() => readdirSync('/proc')) ?? [])
    .filter((name) => /^\d+$/.test(name) && name !== String(process.pid))
    .filter((name) => orNull(() => readFileSync(`/proc/${name}/cmdline`, 'utf8').split('\0').some(isMarked)))
    .map(Number)
}

/** The system forgets the command just before it runs it, at the user's next sign-in. */
export async function runAtNextSignIn(name: string, command: string): Promise<void> {
  if (!IS_WINDOWS) return
  const value = ['/v', name, '/t', 'REG_SZ', '/d', command]
  const status = await runSystemProgram('reg.exe', ['add', RUN_ONCE_KEY, ...value, '/f'])
  if (status !== 0) throw new Error('The recovery command could not be registered.')
}

/** The registry reaches the disk only at some later time, unless a key is flushed that has just been written to. */
const WINDOWS_FLUSH_RUN_ONCE = [
  `$key = [Microsoft.Win32.Registry]::CurrentUser.OpenSubKey('${RUN_ONCE}', $true);`,
  '$key.SetValue($env:TESSARY_NAME, $key.GetValue($env:TESSARY_NAME)); $key.Flush()',
].join(' ')

/** A power cut can no longer take the command, as far as the system can be told so. */
export async function flushAtNextSignIn(name: string): Promise<void> {
  if (IS_WINDOWS) await runPowerShell(WINDOWS_FLUSH_RUN_ONCE, { TESSARY_NAME: name })
}

export async function forgetAtNextSignIn(name: string): Promise<void> {
  if (IS_WINDOWS) await runSystemProgram('reg.exe', ['delete', RUN_ONCE_KEY, '/v', name, '/f'])
}
